"""Lists where a module or a program touches memory: memory_steps.py <objdump> <file> <list> [<part of the names of functions>]"""

import re
import subprocess
import sys

FUNCTION = re.compile(r"[0-9a-f]+ <([^.].*)>:")  # a name with a point in front is a label inside of one
INSTRUCTION = re.compile(r" *([0-9a-f]+):\t(\w+) *(.*)")
BRANCH = re.compile(r"j|call|ret")
# There lies what belongs to the task itself. Only in functions with a frame %ebp points to it.
ON_STACK = re.compile(r"\(%esp")
IN_FRAME = re.compile(r"\(%esp|-0x\w+\(%ebp")
BEGIN_OF_FRAME = "%esp,%ebp"
WITHOUT_ACCESS = {"lea", "nop", "nopw", "nopl"}


def steps(lines, part_of_name):
    """Yields the addresses of the instructions. Functions return real numbers in the coprocessor, and the x86 emulator loses
    them when a signal comes, so nothing is a step between two branches that have such a number between them."""
    wanted, own_memory, stretch, has_real_number = False, ON_STACK, [], False
    for line in lines:
        if function := FUNCTION.match(line):
            wanted, own_memory = part_of_name in function[1], ON_STACK
        elif wanted and (instruction := INSTRUCTION.match(line)):
            address, operation, operands = instruction.groups()
            has_real_number |= operation.startswith("f")
            if operands == BEGIN_OF_FRAME:
                own_memory = IN_FRAME
            if "(" in operands and not own_memory.search(operands) and operation not in WITHOUT_ACCESS:
                stretch.append(address)
            if BRANCH.match(operation):
                if not has_real_number:
                    yield from stretch
                stretch, has_real_number = [], False


if __name__ == "__main__":
    objdump, file, result, *part_of_name = sys.argv[1:]
    listing = subprocess.run([objdump, "-d", "--no-show-raw-insn", file], check=True, capture_output=True, text=True).stdout
    with open(result, "w") as output:
        output.writelines(f"{address}\n" for address in steps(listing.splitlines(), "".join(part_of_name)))
