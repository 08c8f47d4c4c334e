"""Reads texts/*.tsv, the tables of the texts that people see: key, one text a language, fallback key."""
from pathlib import Path
from typing import NamedTuple

LANGUAGES = ("fr", "us", "de", "es")


class Row(NamedTuple):
    place: str  # "texts/shared.tsv:12", as compilers write it
    key: str
    texts: tuple
    fallback: str


def read_texts(folder):
    """All rows by lower-case key, and the faults found: a key or a text that is missing or there twice."""
    rows, faults = {}, []
    for path in sorted(Path(folder).glob("*.tsv")):
        for number, line in enumerate(path.read_text(encoding="utf-8").splitlines(), 1):
            place = f"{path.parent.name}/{path.name}:{number}"
            if not line.strip():
                continue
            columns = line.split("\t")
            if len(columns) not in (5, 6):
                faults.append(f"{place}: {len(columns)} columns instead of key, fr, us, de, es and perhaps a fallback key")
                continue
            row = Row(place, columns[0], tuple(columns[1:5]), "".join(columns[5:]))
            if not row.key or row.key != row.key.strip():
                faults.append(f"{place}: the key is empty or has blanks around it")
            elif row.key.lower() in rows:
                faults.append(f"{place}: {row.key} is also in {rows[row.key.lower()].place}")
            else:
                rows[row.key.lower()] = row
    for row in rows.values():
        lacking = [language for language, text in zip(LANGUAGES, row.texts) if not text]
        if lacking and not row.fallback:
            faults.append(f"{row.place}: {row.key} has no text for {', '.join(lacking)}")
        if row.fallback and row.fallback.lower() not in rows:
            faults.append(f"{row.place}: {row.key} falls back to {row.fallback}, which no table has")
    return rows, faults
