"""A message is known by its identifier alone: no two in the rooms' lists share one."""

import pathlib
import re
import sys

ROOT = pathlib.Path(__file__).resolve().parent.parent
LINE = re.compile(r"^MESSAGE\((0x\w+), (\w+)", re.MULTILINE)

names, faults = {}, []
for path in ROOT.rglob("*.def"):
    if path.relative_to(ROOT).parts[0] == "build":
        continue
    for text, name in LINE.findall(path.read_text()):
        other = names.setdefault(int(text, 16), name)
        if other != name:
            faults.append((int(text, 16), f"{name} and {other} are both {text}"))


def next_free(number):
    while number in names:
        number += 1
    return hex(number)


faults = [f"{fault}; {next_free(number)} is free" for number, fault in faults]
sys.exit("\n".join(faults) or (None if names else "No message was found."))
