#!/usr/bin/env python3
"""Fails when a source includes a header of a room that its own room doesn't name in USES, or when a room names one that it
doesn't use. The compiler can't tell: a room hands on the headers of all the rooms that it stands on.

usage: check_rooms.py REPOSITORY [--mend]     --mend corrects USES, where that is what you want"""
import re
import sys
from pathlib import Path


def read_rooms(src):
    """The rooms by folder: target name and the names in USES."""
    rooms = {}
    for file in src.rglob("CMakeLists.txt"):
        call = re.search(r"^Room\(([^)]*)\)", file.read_text(), re.M)
        if not call:
            continue
        name, _, *arguments = call[1].split()
        uses, inside = set(), False
        for argument in arguments:
            if argument.isupper():
                inside = argument == "USES"
            elif inside:
                uses.add(argument)
        rooms[file.parent] = (name, uses)
    return rooms


def room_of(header, rooms, src):
    folder = (src / header).parent
    while folder != src and folder not in rooms:
        folder = folder.parent
    return rooms.get(folder, (None,))[0]


def faults(src):
    rooms = read_rooms(src)
    for folder, (name, uses) in sorted(rooms.items()):
        uses = {name, *uses}  # each lacking room is told once
        for source in sorted([*folder.glob("*.cpp"), *folder.glob("*.h")]):
            for number, line in enumerate(source.read_text().splitlines(), 1):
                included = re.match(r'\s*#\s*include "(.+/.+)"', line)
                other = included and room_of(included[1], rooms, src)
                if other and other not in uses:
                    uses.add(other)
                    mend(folder, r"(Room\([^)]*?\bUSES\b[^)A-Z]*?)(?=\s*(?:\)|LIBS|PRIVATE_LIBS))", rf"\1 {other}")
                    yield f"{source.relative_to(src.parent)}:{number}: {name} doesn't name {other} in its USES"


def idle_arrows(src):
    rooms = read_rooms(src)
    for folder, (name, uses) in sorted(rooms.items()):
        sources = [*folder.glob("*.cpp"), *folder.glob("*.h"), *folder.glob("*.ui")]
        headers = {header for source in sources
                   for header in re.findall(r'(?:#\s*include "|<header>)([^"<]+/[^"<]+)["<]', source.read_text())}
        for idle in sorted(uses - {room_of(header, rooms, src) for header in headers}):
            mend(folder, rf"(Room\([^)]*?)\s+{idle}\b(?!/)", r"\1")
            yield f"{folder.relative_to(src.parent)}/CMakeLists.txt: {name} names {idle} in its USES and uses nothing of it"


def mend(folder, pattern, better):
    if "--mend" in sys.argv:
        lists = folder / "CMakeLists.txt"
        lists.write_text(re.sub(pattern, better, lists.read_text(), count=1))


def lost_files(src):
    """What src/README.md names and isn't there."""
    for number, line in enumerate((src / "README.md").read_text().splitlines(), 1):
        for name in re.findall(r"`([\w/]+\.(?:h|cpp))`", line):
            if not (src / name).is_file():
                yield f"src/README.md:{number}: there is no {name}"


if __name__ == "__main__":
    source_folder = Path(sys.argv[1]) / "src"
    found = [*faults(source_folder), *idle_arrows(source_folder), *lost_files(source_folder)]
    print("\n".join(found))
    sys.exit(bool(found))
