"""Reads the tables of this folder and checks that they add up.

Whatever is wrong stops the build with the file and the line that are to be mended.
"""

import keyword
import re
import sys
from dataclasses import dataclass, field
from pathlib import Path

FOLDER = Path(__file__).parent

# Type codes that the drive, the manager and the emulated drive share, and the bytes of a value.
# None: the length stands in the table.
TYPES = {
    "none": (0, 0),
    "byte": (1, 1),
    "i8": (2, 1),
    "i16": (3, 2),
    "i32": (4, 4),
    "u8": (5, 1),
    "u16": (6, 2),
    "u32": (7, 4),
    "f32": (8, 4),
    "time": (9, 5),
    "text": (10, None),
    "function": (11, None),
    "record": (12, None),
    "block": (13, 4),
}

INTEGER_TYPES = {"byte", "i8", "i16", "i32", "u8", "u16", "u32"}

# Further type codes, which no row of the tables has.
OTHER_TYPE_CODES = {"big_block": 14, "unknown": 15, "eight_bytes": 17}

# Types of the value that comes with an error.
INFO_TYPES = {0, 2, 3, 4, 5, 6, 7, 8, 15, 16}
INFO_IN_TYPE_OF_PARAMETER = 15

LAST_KEY = 65535
ACCESS = {"r", "w", "rw", "source_only"}
MARKS = {"target", "off_only", "pair", "module", "callback"}

CPP_KEYWORDS = {
    "alignas", "auto", "bool", "case", "catch", "char", "const", "default", "delete", "do", "double", "enum",
    "explicit", "export", "extern", "float", "friend", "goto", "inline", "int", "long", "mutable", "namespace",
    "new", "operator", "private", "protected", "public", "register", "short", "signed", "sizeof", "static",
    "struct", "switch", "template", "this", "throw", "typedef", "typename", "union", "unsigned", "using",
    "virtual", "void", "volatile",
} | set(keyword.kwlist)


class Row:
    """One line of a table; its columns are attributes."""

    def __init__(self, file, line, columns, values):
        self.file, self.line = file, line
        self.__dict__.update(zip(columns, values))

    def fail(self, message):
        sys.exit(f"{self.file}:{self.line}: error: {message}")

    def check(self, condition, message):
        if not condition:
            self.fail(message)

    def integer(self, column, limit=LAST_KEY):
        text = getattr(self, column)
        self.check(text.isdecimal() and int(text) <= limit, f"{column} '{text}' is not a number up to {limit}")
        return int(text)


def read(name):
    """The rows of a table. Blanks at the end of a text are part of it, so nothing is stripped."""
    path = FOLDER / name
    lines = path.read_text(encoding="ascii").split("\n")
    if lines[-1] == "":
        lines.pop()
    columns = lines[0].split("\t")
    rows = []
    for at, line in enumerate(lines[1:], start=2):
        values = line.split("\t")
        row = Row(path, at, columns, values)
        row.check(len(values) == len(columns), f"{len(values)} columns instead of {len(columns)}")
        rows.append(row)
    return rows


def check_ascending(rows, column):
    last = -1
    for row in rows:
        row.check(row.key != last, f"{column} {row.key} stands here twice")
        row.check(row.key > last, f"{column} {row.key} comes after {last}: the order is ascending")
        last = row.key


def check_constants(rows, *others):
    seen = {row.constant: f"{row.file.name}:{row.line}" for other in others for row in other if row.constant}
    for row in rows:
        if not row.constant:
            continue
        row.check(re.fullmatch(r"[a-z][a-z0-9_]*", row.constant) and row.constant not in CPP_KEYWORDS,
                  f"'{row.constant}' is no name for a constant")
        row.check(row.constant not in seen,
                  f"the constant {row.constant} stands in {seen.get(row.constant)} already")
        seen[row.constant] = f"{row.file.name}:{row.line}"


def check_access(row, access, marks):
    row.check(access in ACCESS, f"unknown access '{access}'")
    for mark in marks:
        row.check(mark in MARKS, f"unknown mark '{mark}'")


def read_type(row):
    row.check(row.type in TYPES, f"unknown type '{row.type}'")
    row.type_code, row.fixed_length = TYPES[row.type]


@dataclass
class Tables:
    parameters: list = field(default_factory=list)
    records: dict = field(default_factory=dict)  # parameter -> members
    errors: list = field(default_factory=list)
    results: list = field(default_factory=list)
    function_blocks: list = field(default_factory=list)
    drive_block_parameters: list = field(default_factory=list)


def read_parameters(tables):
    rows = tables.parameters = read("parameters.tsv")
    for row in rows:
        row.key = row.integer("parid")
        read_type(row)
        row.width = row.integer("length", 63)
        row.check(row.fixed_length in (None, row.width),
                  f"a value of type {row.type} has {row.fixed_length} bytes, not {row.width}")
        row.check(row.type_fixed in ("yes", "no"), f"type_fixed is yes or no, not '{row.type_fixed}'")
        row.check(0 < len(row.name), "the name is missing")
        row.access, *row.marks = row.emulated.split() or [""]
        if row.emulated:
            check_access(row, row.access, row.marks)
    check_ascending(rows, "parid")
    check_constants(rows)
    rows[-1].check(rows[-1].key == LAST_KEY, f"the last row is {LAST_KEY}, which also fills up the descriptors")


def read_records(tables):
    parameters = {row.key: row for row in tables.parameters}
    rows = read("record_parameters.tsv")
    for row in rows:
        row.key = row.integer("parid")
        owner = parameters.get(row.key)
        row.check(owner and owner.type == "record", f"parameter {row.key} is no record")
        members = []
        for column in ("member1", "member2", "member3", "member4"):
            if getattr(row, column):
                row.check(len(members) == int(column[-1]) - 1, "an empty member stands before another one")
                members.append(row.integer(column))
        row.check(members, "a record has at least one member")
        for member in members:
            row.check(member in parameters, f"member {member} is no parameter")
            row.check(parameters[member].type != "record", f"member {member} is a record itself")
        width = sum(parameters[member].width for member in members)
        row.check(width == owner.width,
                  f"the members have {width} bytes, parameter {row.key} has {owner.width} (parameters.tsv:{owner.line})")
        tables.records[row.key] = members
    check_ascending(rows, "parid")
    for row in tables.parameters:
        row.check(row.type != "record" or row.key in tables.records, "its members are missing in record_parameters.tsv")


def read_errors(tables):
    rows = tables.errors = read("error_texts.tsv")
    for row in rows:
        row.key = row.integer("number")
        row.info = row.integer("info_type")
        row.check(row.info in INFO_TYPES, f"unknown type {row.info} of the info")
        row.text = row.text or f"Drive error {row.key}"
        # The index keeps the length of the text with its terminator in one byte.
        row.check(len(row.text) < 255, f"the text has {len(row.text)} characters, at most 254 fit")
        row.check(len(row.info_text) < 255, f"the info text has {len(row.info_text)} characters, at most 254 fit")
        row.check((row.info == 0) == (row.info_text == ""), "an info text and the type of its value belong together")
    check_ascending(rows, "number")
    check_constants(rows)
    rows[-1].check(rows[-1].key == LAST_KEY, f"the last row is {LAST_KEY}, which also fills up the descriptors")


def read_results(tables):
    """Results of the manager's entries and its numbers in the logbook: they enter no error record and have no text."""
    errors = {row.key for row in tables.errors}
    rows = tables.results = read("result_numbers.tsv")
    for row in rows:
        row.key = row.integer("number")
        row.check(row.key not in errors, f"{row.key} stands in error_texts.tsv")
    check_ascending(rows, "number")
    check_constants(rows, tables.errors)


def read_function_blocks(tables):
    rows = tables.function_blocks = read("function_block_names.tsv")
    lines = {}
    for row in rows:
        row.key = row.integer("id")
        row.check(re.fullmatch(r"[A-Za-z]\w*", row.name), f"'{row.name}' is no name")
        constant = row.name.removeprefix("FB_")
        row.check(constant not in lines, f"{constant} stands in line {lines.get(constant)} already")
        lines[constant] = row.line
        row.check(len(row.name) < 40, f"the name has {len(row.name)} characters, at most 39 fit")
        row.check(row.block in ("yes", "no"), f"block is yes or no, not '{row.block}'")
    check_ascending(rows, "id")
    rows[-1].check(len(rows) <= 256, "the table of the names holds 256 blocks")


def read_drive_block_parameters(tables):
    parameters = {row.key: row for row in tables.parameters}
    rows = tables.drive_block_parameters = read("drive_block_parameters.tsv")
    for row in rows:
        row.type_index = row.integer("type_number", 29)
        row.index = row.integer("parameter_index", 63)
        row.key = row.integer("parid_base")
        row.check(row.key == 512 * row.type_index + 8 * row.index,
                  f"parameter {row.index} of type {row.type_index} is {512 * row.type_index + 8 * row.index}")
        read_type(row)
        row.marks = row.marks.split()
        check_access(row, row.access, row.marks)
        start = f"FB {row.block}: "
        row.check(row.name.startswith(start), f"the name begins with '{start}'")
        described = parameters.get(row.key)
        row.check(described, "the parameter is missing in parameters.tsv")
        row.check(described.name == row.name, f"its name differs from parameters.tsv:{described.line}")
        row.check(described.type_fixed == "no" or described.width == TYPES[row.type][1],
                  f"its width differs from parameters.tsv:{described.line}")
        row.constant = described.constant
    check_ascending(rows, "parid_base")


def read_tables():
    tables = Tables()
    read_parameters(tables)
    read_records(tables)
    read_errors(tables)
    read_results(tables)
    read_function_blocks(tables)
    read_drive_block_parameters(tables)
    return tables


def write_if_changed(path, text):
    """An unchanged file keeps its date, so that nothing is compiled anew."""
    if not path.exists() or path.read_text() != text:
        path.write_text(text)
