#!/usr/bin/env python3
"""Makes the folder "assets" beside the program: a copy of the repository's assets/, the language tables
"Loc/<language>.dat" (key, text, fallback key), the report's RTF templates, and the templates of messages with their
pictures, from designs/. Copies only what changed; removes what is gone.

usage: assemble-assets.py REPOSITORY TARGET"""
import os
import shutil
import sys
from pathlib import Path

sys.dont_write_bytecode = True
from copy_services import copy_services
from message_templates import message_templates
from report_templates import templates
from texts import LANGUAGES, read_texts


def files_below(folder):
    return {Path(at, name).relative_to(folder): Path(at, name) for at, _, names in os.walk(folder) for name in names}


def same_file(source, target):
    a, b = source.stat(), target.stat()
    return (a.st_size, a.st_mtime_ns) == (b.st_size, b.st_mtime_ns)


def made_files(rows, designs):
    """What is written here, by its path."""
    yield from message_templates(designs)
    for index, language in enumerate(LANGUAGES):
        yield Path("Loc", f"{language}.dat"), "".join(
            f"{row.key}\t{row.texts[index]}\t{row.fallback}\n" for row in rows.values()).encode()
    for name, content in templates():
        yield Path("Loc/trktpl", name), content.encode("ascii")


def write_files(files, folder):
    """The paths, relative to `folder`."""
    written = set()
    for name, content in files:
        target = folder / name
        if not target.is_file() or target.read_bytes() != content:
            target.parent.mkdir(parents=True, exist_ok=True)
            beside = target.with_suffix(".new")
            beside.write_bytes(content)
            beside.replace(target)
        written.add(name)
    return written


def main(repository, target):
    rows, faults = read_texts(repository / "texts")
    if faults:
        print("\n".join(f"{fault.replace(': ', ': error: ', 1)}" for fault in faults), file=sys.stderr)
        return 1
    designs = repository / "designs"
    wanted = files_below(repository / "assets")
    wanted |= {name: file for name, file in files_below(designs).items() if name.suffix == ".png"}
    present = files_below(target)
    for name, source in wanted.items():
        copy = target / name
        if name not in present or not same_file(source, copy):
            copy.parent.mkdir(parents=True, exist_ok=True)
            (copy_services if name == Path("Services.ini") else shutil.copy2)(source, copy)
    for gone in present.keys() - wanted.keys() - write_files(made_files(rows, designs), target):
        (target / gone).unlink()
    return 0


if __name__ == "__main__":
    sys.exit(main(Path(sys.argv[1]), Path(sys.argv[2])))
