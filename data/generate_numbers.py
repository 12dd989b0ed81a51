"""Writes the headers with the named numbers: generate_numbers.py <folder>."""

import re
import sys
from itertools import groupby
from pathlib import Path

from tables import OTHER_TYPE_CODES, TYPES, read_tables, write_if_changed

HEAD = """// Made by the build from data/{table}: change the table, not this file.
#pragma once

#include <cstdint>

"""


def constants(kind, rows):
    """One constant a row. The texts stay in the tables, so that a change of a text compiles nothing anew."""
    return "".join(f"inline constexpr {kind} {name} = {number};\n" for name, number in rows)


def parameter_ids(tables):
    rows = [(row.constant, row.key) for row in tables.parameters]
    return (HEAD.format(table="parameters.tsv")
            + "/// Parameters of the drives.\nnamespace parid\n{\n" + constants("std::uint16_t", rows) + "}  // namespace parid\n")


def parid_type(tables):
    codes = {name: code for name, (code, _) in TYPES.items()} | OTHER_TYPE_CODES
    return (HEAD.format(table="tables.py")
            + "/// Type codes of parameters, as drives, the manager and the library know them; data/README.md tells what they mean.\n"
            + "enum class parid_type : std::uint8_t\n{\n"
            + "".join(f"    {name} = {code},\n" for name, code in codes.items()) + "};\n")


def error_numbers(tables):
    errors = [(row.constant, row.key) for row in tables.errors if row.constant]
    results = [(row.constant, row.key) for row in tables.results]
    return (HEAD.format(table="error_texts.tsv and result_numbers.tsv")
            + "/// Numbers of the errors that an axis, the manager or a function block reports.\nnamespace error\n{\n"
            + constants("std::uint16_t", errors)
            + "\n// Results of the manager's entries and its numbers in the logbook.\n"
            + constants("std::uint16_t", results) + "}  // namespace error\n")


def function_block_ids(tables):
    rows = [(row.name.removeprefix("FB_"), row.key) for row in tables.function_blocks]
    return (HEAD.format(table="function_block_names.tsv")
            + "/// Function blocks as the info of their errors names them.\nnamespace fb_id\n{\n"
            + constants("std::uint32_t", rows) + "}  // namespace fb_id\n")


def function_block_names(tables):
    """For tests and benchmarks that treat all blocks alike."""
    names = [row.name.removeprefix("FB_") for row in tables.function_blocks if row.block == "yes"]
    return (HEAD.format(table="function_block_names.tsv").replace("#include <cstdint>\n\n", "")
            + "/// Every function block that the motion library exports.\ninline constexpr const char* function_block_names[] = {\n"
            + "".join(f'    "{name}",\n' for name in names) + "};\n")


def drive_block_parameters(tables):
    text = HEAD.format(table="drive_block_parameters.tsv")
    text += "/// Function blocks that run in the drive, and the places of their parameters.\nnamespace drive_block\n{\n"
    blocks = [(name, list(rows)) for name, rows in groupby(tables.drive_block_parameters, lambda row: row.block.lower())]
    text += "enum class Type : std::uint8_t\n{\n"
    text += "".join(f"    {name} = {rows[0].type_index},\n" for name, rows in blocks) + "};\n"
    for name, rows in blocks:
        places = [(re.sub(f"^fb_{name}_", "", row.constant), row.index) for row in rows]
        text += f"\nnamespace {name}\n{{\n" + constants("std::uint8_t", places) + f"}}  // namespace {name}\n"
    return text + "}  // namespace drive_block\n"


POOL_PARAMETER = """/// Parameters of the drive function blocks as the motion library names them, each with the type of its value.
namespace dfx
{
template <class Value>
struct Parameter
{
    std::uint16_t base;   ///< its number for the drive's first instance
    std::uint8_t nth = 0; ///< which of the caller's instances of this kind is meant

    /// Returns the same parameter of the caller's instance `n`.
    constexpr Parameter operator[](int n) const { return {base, static_cast<std::uint8_t>(n)}; }
    /// Returns a later parameter of a series: `parid_input1 + 2` is input 3.
    constexpr Parameter operator+(int steps) const { return {static_cast<std::uint16_t>(base + 8 * steps), nth}; }
};
"""


def pool_parameters(tables):
    types = {"u8": "std::uint8_t", "u16": "std::uint16_t", "u32": "std::uint32_t",
             "i16": "std::int16_t", "i32": "std::int32_t", "f32": "float"}
    text = HEAD.format(table="drive_block_parameters.tsv") + POOL_PARAMETER
    for name, rows in groupby(tables.drive_block_parameters, lambda row: row.block.lower()):
        text += f"\nnamespace {name}\n{{\n"
        text += "".join(f"inline constexpr Parameter<{types[row.type]}> {row.constant.removeprefix(f'fb_{name}_')}{{{row.key}}};\n"
                        for row in rows if row.type in types)
        text += f"}}  // namespace {name}\n"
    return text + "}  // namespace dfx\n"


def parameter_lengths(tables):
    """Widths of the parameters whose type is fixed, for tables of code that pair parameters with fields."""
    fixed = [row for row in tables.parameters if row.type_fixed == "yes"]
    text = HEAD.format(table="parameters.tsv").replace("<cstdint>", "<algorithm>\n#include <array>\n#include <cstdint>")
    text += f"""/// Bytes of a parameter's value, known when the code is compiled: a table that pairs parameters with fields
/// proves its widths with this. 0 = the drive decides, or no value.
namespace parid
{{
struct length_of_parameter
{{
    std::uint16_t par_id;
    std::uint8_t length;
}};

inline constexpr std::array<length_of_parameter, {len(fixed)}> fixed_lengths{{{{
"""
    text += "".join(f"    {{{row.key}, {row.width}}},\n" for row in fixed)
    return text + """}};

constexpr std::uint8_t length(std::uint16_t par_id)
{
    const auto found = std::lower_bound(fixed_lengths.begin(), fixed_lengths.end(), par_id,
                                        [](const length_of_parameter& row, std::uint16_t id) { return row.par_id < id; });
    return found != fixed_lengths.end() && found->par_id == par_id ? found->length : 0;
}
}  // namespace parid
"""


def drive_parameters(tables):
    """All parameters that a drive may have."""
    rows = "".join(f"    {{{row.key}, {row.width}}},\n" for row in tables.parameters)
    return HEAD.format(table="parameters.tsv") + f"""/// Every parameter that a drive may have, by number, with the bytes of its value; for some the drive decides otherwise.
namespace parid
{{
struct drive_parameter
{{
    std::uint16_t par_id;
    std::uint8_t length;
}};

inline constexpr drive_parameter drive_parameters[] = {{
{rows}}};
}}  // namespace parid
"""


def row_flags(access, marks, type_code, segment_length=0):
    """The flags of a row of the emulated drive; whether its variable belongs to an axis is for the code to say."""
    readable, writable = access in ("r", "rw"), access in ("w", "rw")
    return (readable | writable << 1 | type_code << 2 | segment_length << 8 | ("callback" in marks) << 14
            | (writable and "off_only" not in marks) << 15 | ("target" in marks) << 16 | ("pair" in marks) << 18)


def emulated_parameters(tables):
    rows = []
    for row in tables.parameters:
        if row.emulated:
            flags = row_flags(row.access, row.marks, row.type_code, row.width if row.type == "function" else 0)
            members = "".join(f", {member}" for member in tables.records.get(row.key, []))
            rows.append(f"    {{{row.key}, {flags:#x}{', {' + members[2:] + '}' if members else ''}}},\n")
    blocks = [f"    {{{row.type_index}, {row.index}, {row_flags(row.access, row.marks, row.type_code):#x}}},\n"
              for row in tables.drive_block_parameters]
    return (HEAD.format(table="parameters.tsv, record_parameters.tsv and drive_block_parameters.tsv") + """/// What the emulated drive allows with its parameters. Flags: bit 0 readable, 1 writable, 2 to 7 type, 8 to 13 length of
/// a data segment, 14 read through the row's function, 15 writable while the controller is on, 16 may be a target of
/// cyclic data and of function blocks, 18 position with a fraction behind it.
namespace emulated_drive
{
struct row
{
    std::uint16_t par_id;
    std::uint32_t flags;
    std::uint16_t member[4];  ///< parameters of a record, 0 = no further one
};

inline constexpr row rows[] = {
""" + "".join(rows) + """};

struct block_row
{
    std::uint8_t type;
    std::uint8_t parameter;
    std::uint32_t flags;
};

/// Parameters of the function blocks, in the order of types and parameters.
inline constexpr block_row block_rows[] = {
""" + "".join(blocks) + """};
}  // namespace emulated_drive
""")


HEADERS = {
    "emulated_parameters.h": emulated_parameters,
    "parameter_ids.h": parameter_ids,
    "parid_type.h": parid_type,
    "error_numbers.h": error_numbers,
    "function_block_ids.h": function_block_ids,
    "function_block_names.h": function_block_names,
    "drive_block_parameters.h": drive_block_parameters,
    "pool_parameters.h": pool_parameters,
    "parameter_lengths.h": parameter_lengths,
    "drive_parameters.h": drive_parameters,
}


def main(folder):
    tables = read_tables()
    for name, header in HEADERS.items():
        write_if_changed(Path(folder, name), header(tables))


if __name__ == "__main__":
    main(sys.argv[1])
