#!/usr/bin/env python3
"""Turns the table of record layouts into a source file that proves each offset and type when it is compiled.

prove_layout.py <table> <output>

The table has a line for each field: record, offset, type, field. Types are those of the records, with short names for
numbers (u8 ... f32) and `ptr` for any address. Lines that begin with # are comments."""
import pathlib
import re
import sys

NUMBERS = {"u8": "uint8_t", "u16": "uint16_t", "u32": "uint32_t", "i8": "int8_t", "i16": "int16_t", "i32": "int32_t",
           "f32": "float"}

HEAD = """#include <cstddef>
#include <type_traits>

#define FIELD_AT(record, offset, type, field) \\
    static_assert(offsetof(record, field) == offset && std::is_same_v<decltype(record::field), type>)
#define ADDRESS_AT(record, offset, field) \\
    static_assert(offsetof(record, field) == offset && std::is_pointer_v<decltype(record::field)>)
"""


def c_type(name):
    base, array = re.fullmatch(r"(\w+\*?)((?:\[\d+\])?)", name).groups()
    return NUMBERS.get(base, base) + array


def proof(line):
    record, offset, kind, field = line.split("\t")
    if kind == "ptr":
        return f"ADDRESS_AT({record}, {int(offset)}, {field});"
    return f"FIELD_AT({record}, {int(offset)}, {c_type(kind)}, {field});"


def main(table, output):
    table = pathlib.Path(table)
    text = [f'#include "{header.name}"' for header in sorted(table.parent.glob("*.h"))] + [HEAD]
    for number, line in enumerate(table.read_text().splitlines(), 1):
        if not line or line.startswith("#"):
            continue
        try:
            text += [f'#line {number} "{table.name}"', proof(line)]
        except (ValueError, AttributeError):
            sys.exit(f"{table}:{number}: expected record, offset, type and field with tabs between them")
    pathlib.Path(output).write_text("\n".join(text) + "\n")


main(*sys.argv[1:])
