"""Lists where a module or a program touches memory: memory_steps.py <objdump> <file> <list> [<part of the names of functions>]"""

import re
import subprocess
import sys

FUNCTION = re.compile(r"[0-9a-f]+ <(.+)>:")
INSTRUCTION = re.compile(r" *([0-9a-f]+):\t(\w+) *(.*)")
BRANCH = re.compile(r"j|call|ret")
ON_STACK = re.compile(r"\(%esp|-0x\w+\(%ebp")  # there lies what belongs to the task itself
WITHOUT_ACCESS = {"lea", "nop", "nopw", "nopl"}


def steps(lines, part_of_name):
    """Yields the addresses of the instructions. Functions return real numbers in the coprocessor, and the x86 emulator loses
    them when a signal comes, so nothing is a step between two branches that have such a number between them."""
    wanted, stretch, has_real_number = False, [], False
    for line in lines:
        if function := FUNCTION.match(line):
            wanted = part_of_name in function[1]
        elif wanted and (instruction := INSTRUCTION.match(line)):
            address, operation, operands = instruction.groups()
            has_real_number |= operation.startswith("f")
            if "(" in operands and not ON_STACK.search(operands) and operation not in WITHOUT_ACCESS:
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
