"""Writes the headers with the named numbers: generate_numbers.py <folder>."""

import re
import sys
from itertools import groupby
from pathlib import Path

from tables import read_tables

HEAD = """// Made by the build from data/{table}: change the table, not this file.
#pragma once

#include <cstdint>

"""


def constants(kind, rows):
    """One constant a row, with the text of the table beside it."""
    return "".join(f"inline constexpr {kind} {name} = {number};  ///< {text.strip()}\n" for name, number, text in rows)


def parameter_ids(tables):
    rows = [(row.constant, row.key, row.name) for row in tables.parameters]
    return (HEAD.format(table="parameters.tsv")
            + "/// Parameters of the drives.\nnamespace parid\n{\n" + constants("std::uint16_t", rows) + "}  // namespace parid\n")


def error_numbers(tables):
    rows = [(row.constant, row.key, row.text) for row in tables.errors if row.constant]
    return (HEAD.format(table="error_texts.tsv")
            + "/// Numbers of the errors that an axis, the manager or a function block reports.\nnamespace error\n{\n"
            + constants("std::uint16_t", rows) + "}  // namespace error\n")


def function_block_ids(tables):
    rows = [(row.name.removeprefix("FB_"), row.key, row.name) for row in tables.function_blocks]
    return (HEAD.format(table="function_block_names.tsv")
            + "/// Function blocks as the info of their errors names them.\nnamespace fb_id\n{\n"
            + constants("std::uint32_t", rows) + "}  // namespace fb_id\n")


def drive_block_parameters(tables):
    text = HEAD.format(table="drive_block_parameters.tsv")
    text += "/// Function blocks that run in the drive, and the places of their parameters.\nnamespace drive_block\n{\n"
    blocks = [(name, list(rows)) for name, rows in groupby(tables.drive_block_parameters, lambda row: row.block.lower())]
    text += "enum class Type : std::uint8_t\n{\n"
    text += "".join(f"    {name} = {rows[0].type_index},\n" for name, rows in blocks) + "};\n"
    for name, rows in blocks:
        places = [(re.sub(f"^fb_{name}_", "", row.constant), row.index, f"{row.type}, {row.name}") for row in rows]
        text += f"\nnamespace {name}\n{{\n" + constants("std::uint8_t", places) + f"}}  // namespace {name}\n"
    return text + "}  // namespace drive_block\n"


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


HEADERS = {
    "parameter_ids.h": parameter_ids,
    "error_numbers.h": error_numbers,
    "function_block_ids.h": function_block_ids,
    "drive_block_parameters.h": drive_block_parameters,
    "parameter_lengths.h": parameter_lengths,
}


def main(folder):
    tables = read_tables()
    for name, header in HEADERS.items():
        path, text = Path(folder, name), header(tables)
        # An unchanged header keeps its date: a new text in a table compiles nothing anew.
        if not path.exists() or path.read_text() != text:
            path.write_text(text)


if __name__ == "__main__":
    main(sys.argv[1])
