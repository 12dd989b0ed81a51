"""A table that does not add up stops the build and names its line. The guide to the blocks has all of them."""

import re
import shutil
import sys
import tempfile
import unittest
from pathlib import Path

DATA = Path(__file__).resolve().parents[2] / "data"
sys.path.insert(0, str(DATA))

import tables

# table, row that is changed (by its first column), column, new value, what the message says
WRONG = [
    ("parameters.tsv", "96", "parid", "93", "stands here twice"),
    ("parameters.tsv", "96", "parid", "50", "the order is ascending"),
    ("parameters.tsv", "93", "type", "u64", "unknown type 'u64'"),
    ("parameters.tsv", "93", "length", "4", "has 2 bytes, not 4"),
    ("parameters.tsv", "93", "constant", "controller command", "is no name for a constant"),
    ("parameters.tsv", "93", "constant", "delete", "is no name for a constant"),
    ("parameters.tsv", "96", "constant", "controller_command", "stands in parameters.tsv"),
    ("parameters.tsv", "93", "emulated", "w traget", "unknown mark 'traget'"),
    ("record_parameters.tsv", "115", "member2", "159", "the members have 8 bytes, parameter 115 has 5"),
    ("record_parameters.tsv", "115", "member1", "1999", "member 1999 is no parameter"),
    ("error_texts.tsv", "32185", "text", "x" * 255, "at most 254 fit"),
    ("error_texts.tsv", "32185", "info_type", "9", "unknown type 9"),
    ("error_texts.tsv", "32185", "info_text", "", "belong together"),
    ("result_numbers.tsv", "10530", "constant", "response_error", "stands in error_texts.tsv"),
    ("function_block_names.tsv", "32", "name", "F" * 40, "at most 39 fit"),
    ("function_block_names.tsv", "32", "name", "MC_AbortTrigger", "stands in line 3 already"),
    ("function_block_names.tsv", "32", "block", "maybe", "block is yes or no"),
    ("drive_block_parameters.tsv", "LOGIC", "parid_base", "3073", "parameter 0 of type 6 is 3072"),
]


class TableChecks(unittest.TestCase):
    def setUp(self):
        self.folder = tempfile.TemporaryDirectory()
        self.addCleanup(self.folder.cleanup)
        self.addCleanup(setattr, tables, "FOLDER", tables.FOLDER)
        tables.FOLDER = Path(self.folder.name)

    def change(self, table, key, column, value):
        """Writes all tables, one of them with the changed cell, and gives the number of its line."""
        for source in DATA.glob("*.tsv"):
            shutil.copyfile(source, tables.FOLDER / source.name)
        path = tables.FOLDER / table
        rows = [line.split("\t") for line in path.read_text().split("\n")]
        line = next(at for at, row in enumerate(rows) if row[0] == key)
        rows[line][rows[0].index(column)] = value
        path.write_text("\n".join("\t".join(row) for row in rows))
        return line + 1

    def test_wrong_line_is_named(self):
        for table, key, column, value, message in WRONG:
            with self.subTest(table=table, key=key, column=column, value=value):
                line = self.change(table, key, column, value)
                with self.assertRaises(SystemExit) as stopped:
                    tables.read_tables()
                self.assertIn(f"{table}:{line}: error: ", stopped.exception.code)
                self.assertIn(message, stopped.exception.code)


class BlockGuide(unittest.TestCase):
    def test_names_every_block_once(self):
        guide = (DATA.parent / "docs" / "blocks.md").read_text()
        blocks = [row.name.removeprefix("FB_") for row in tables.read_tables().function_blocks if row.block == "yes"]
        self.assertEqual(sorted(re.findall(r"^\| `(MC_\w+)`", guide, re.MULTILINE)), sorted(blocks))


if __name__ == "__main__":
    unittest.main()
