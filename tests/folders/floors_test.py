"""The folders of a module stand on floors: each includes only those below it."""

import re
import unittest
from collections import defaultdict
from graphlib import CycleError, TopologicalSorter
from pathlib import Path

ROOT = Path(__file__).resolve().parents[2]

# module, and how deep its folders are
MODULES = {
    "motion_library": 1,
    "nc_manager": 2,
    "drive_emulation": 1,
    "component_base": 1,
    "view_server": 1,
    "com_library": 1,
    "platform": 1,
}


def included_folders(module, depth):
    """Gives for each folder of the module those that its files include."""
    base = ROOT / module
    folder_of = lambda file: "/".join(file.relative_to(base).parts[:-1][:depth])
    included = defaultdict(set)
    for file in base.rglob("*.[ch]*"):
        for name in re.findall(r'^#include "([^"]+)"', file.read_text(), re.M):
            if (base / name).is_file():
                included[folder_of(file)].add(folder_of(base / name))
    for folder in included:
        included[folder].discard(folder)
    return included


class FolderFloors(unittest.TestCase):
    def test_folders_include_only_those_below(self):
        for module, depth in MODULES.items():
            for level in range(1, depth + 1):
                with self.subTest(module=module, level=level):
                    included = included_folders(module, level)
                    self.assertGreater(len(included), 1)
                    try:
                        TopologicalSorter(included).prepare()
                    except CycleError as error:
                        self.fail("These folders include each other in a ring: " + " <- ".join(error.args[1]))


if __name__ == "__main__":
    unittest.main()
