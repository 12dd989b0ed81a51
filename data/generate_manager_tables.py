"""Writes the manager's binary tables as source code: generate_manager_tables.py <folder>.

Descriptors and texts come from the same rows, so the text of a descriptor stands at its position in the index.
"""

import struct
import sys
from pathlib import Path

from tables import INTEGER_TYPES, read_tables, write_if_changed

FUNCTION_BLOCKS = 256
FUNCTION_BLOCK_NAME = 40
NO_FUNCTION_BLOCK = 0xFFFFFFFF


def power_of_two(count):
    return 1 << (count - 1).bit_length()


def padded(rows):
    """The search halves the table, so its length is a power of two: copies of the last row fill it up."""
    return rows + [rows[-1]] * (power_of_two(len(rows)) - len(rows))


def parameter_descriptors(tables):
    """u16 count, {u16 parameter, u8 type, u8 detail}, then the members of the records.
    The detail is the length of a text, the index of a record, or 1 for an integer whose type is only assumed."""
    position = {row.key: at for at, row in enumerate(tables.parameters)}
    members = sorted({tuple(position[member] for member in record) for record in tables.records.values()})
    descriptors = []
    for row in tables.parameters:
        detail = 0
        if row.type in ("text", "function"):
            detail = row.width
        elif row.type == "record":
            detail = members.index(tuple(position[member] for member in tables.records[row.key]))
        elif row.type in INTEGER_TYPES:
            detail = int(row.type_fixed == "no")
        descriptors.append(struct.pack("<HBB", row.key, row.type_code, detail))
    descriptors = padded(descriptors)
    records = [struct.pack("<4H", *record, *[0] * (4 - len(record))) for record in members]
    return struct.pack("<H", len(descriptors)) + b"".join(descriptors) + b"".join(records)


def error_descriptors(tables):
    """u16 count, {u16 error, u8 type of its info, u8 0}."""
    descriptors = padded([struct.pack("<HBB", row.key, row.info, 0) for row in tables.errors])
    return struct.pack("<H", len(descriptors)) + b"".join(descriptors)


def index_and_pool(rows):
    """Rows are (number, text, info text). The index holds {u16 count, u32 length of the pool} and
    {u16 number, u24 place in the pool, u8 length of the text with its terminator, 0 = no info text behind it}."""
    records, pool = [], b""
    for number, text, info_text in rows:
        text = text.encode("ascii") + b"\0"
        records.append(struct.pack("<HI", number, len(pool) | (len(text) if info_text else 0) << 24))
        pool += text
        if info_text:
            pool += info_text.encode("ascii") + b"\0"
    return struct.pack("<HI", len(records), len(pool)) + b"".join(records), pool


def function_block_names(tables):
    """u32 capacity, {u32 id, char[40] name}, the unused ones behind the others."""
    names = [struct.pack(f"<I{FUNCTION_BLOCK_NAME}s", row.key, row.name.encode("ascii")) for row in tables.function_blocks]
    names += [struct.pack(f"<I{FUNCTION_BLOCK_NAME}s", NO_FUNCTION_BLOCK, b"")] * (FUNCTION_BLOCKS - len(names))
    return struct.pack("<I", FUNCTION_BLOCKS) + b"".join(names)


def build(tables):
    """(name, what it is, bytes) of each table."""
    error_index, error_pool = index_and_pool([(row.key, row.text, row.info_text) for row in tables.errors])
    name_index, name_pool = index_and_pool([(row.key, row.name, "") for row in tables.parameters])
    return [
        ("par_desc", "Types and lengths of the parameters.", parameter_descriptors(tables)),
        ("errinf_desc", "Types of the values that come with errors.", error_descriptors(tables)),
        ("etx_001_01", "Index of the English error texts.", error_index),
        ("etx_001_02", "English error texts.", error_pool),
        ("etx_001_03", "Index of the English parameter names.", name_index),
        ("etx_001_04", "English parameter names.", name_pool),
        ("MC_FB_INFO_BIN_DAT", "Names of the function blocks.", function_block_names(tables)),
    ]


def array(name, data):
    lines = [", ".join(map(str, data[at:at + 32])) for at in range(0, len(data), 32)]
    return f"alignas(4) const std::uint8_t {name}[{len(data)}] = {{\n" + ",\n".join(lines) + "};\n\n"


def main(folder):
    arrays = build(read_tables())
    head = "// Made by the build from the tables in data/: change them, not this file.\n"
    write_if_changed(
        Path(folder, "manager_tables.h"),
        head + "#pragma once\n\n#include <cstdint>\n\n/// Binary tables of the NC manager, little-endian.\nnamespace nc_manager\n{\n"
        + "".join(f"/// {what}\nextern const std::uint8_t {name}[{len(data)}];\n" for name, what, data in arrays)
        + "}  // namespace nc_manager\n")
    write_if_changed(
        Path(folder, "manager_tables.cpp"),
        head + '#include "manager_tables.h"\n\nnamespace nc_manager\n{\n'
        + "".join(array(name, data) for name, _, data in arrays) + "}  // namespace nc_manager\n")


if __name__ == "__main__":
    main(sys.argv[1])
