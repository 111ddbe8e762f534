"""Arrows point one way: a room includes only from itself and from the rooms that it links."""

import pathlib
import re
import sys

ROOT = pathlib.Path(__file__).resolve().parent.parent
ROOM = re.compile(r"tervox_room\((\w+)([^)]*)\)|tervox_program\([^)]*ROOM (\w+)([^)]*)\)")

tops = re.findall(r"add_subdirectory\((.*)\)", (ROOT / "CMakeLists.txt").read_text())
names, links = {}, {}
for top in set(tops) - {"tests", "bench"}:
    for path in (ROOT / top).rglob("CMakeLists.txt"):
        if match := ROOM.search(path.read_text()):
            names[path.parent] = name = match[1] or match[3]
            links[name] = (match[2] or match[4] or "").split()


def reach(name, way=()):
    if name in way:
        sys.exit("Rooms link each other: " + " -> ".join((*way, name)))
    if name not in reached:
        reached[name] = {name}.union(*(reach(link, (*way, name)) for link in links.get(name, ())))
    return reached[name]


reached = {}
faults = [
    f"{source.relative_to(ROOT)} includes {header}, whose room {name} doesn't link"
    for folder, name in names.items()
    for source in (*folder.glob("*.h"), *folder.glob("*.cpp"))
    for header in re.findall(r'#include "(.*)"', source.read_text())
    if names.get((ROOT / header).parent) not in reach(name)
]
sys.exit("\n".join(faults) or (None if names else "No room was found."))
