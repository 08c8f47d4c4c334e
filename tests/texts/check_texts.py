#!/usr/bin/env python3
"""Finds texts that people would miss: a key used in code, forms or pages that the tables lack, format
places that differ between the languages, characters that Windows-1252 lacks, French signs that a line could begin with.
Also texts that nobody would ever see, since nothing names their key; texts/waiting.txt lists those that wait for it.

usage: check_texts.py REPOSITORY [--strict]     texts without a name are faults with --strict only, since a feature's
texts may come before its code"""
import itertools
import re
import sys
import xml.etree.ElementTree as ElementTree
from pathlib import Path

sys.dont_write_bytecode = True
sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "cmake"))
from texts import LANGUAGES, read_texts

PLACE = re.compile(r"%%|%[-0+]*\d*(?:\.\d+)?([sduxXfg])")
FRENCH_BREAK = re.compile(r" [:;?!»]|« ")  # with a no-break space, U+00A0, they stay together
KEY = re.compile(r"(?<![\w~.-])(?:qs[A-Za-z]\w*(?:-\d+)?|~[A-Za-z@]\w*)(?![\w.]*\.\.\.)")
CODE_TOKEN = re.compile(r'''//[^\n]*|/\*.*?\*/|R"(?P<mark>\w*)\((?P<raw>.*?)\)(?P=mark)"|"(?P<text>(?:\\.|[^"\\\n])*)"|'(?:\\.|[^'\\\n])+\'''', re.S)
PAGE_STRING = re.compile(r'''"([^"\n]*)"|'([^'\n]*)\'''')

SOURCES = (".cpp", ".h", ".ui", ".html", ".htm", ".js", ".py", ".ini", ".txt", ".dat")

# Where a form keeps a text, and the property under which the tables have it.
FORM_PROPERTIES = {"text": "Caption", "title": "Caption", "windowTitle": "Caption", "toolTip": "Hint",
                   "placeholderText": "Placeholder"}
FIELDS = ("QLineEdit", "QPlainTextEdit", "QTextEdit")


def places(text):
    return [kind for kind in PLACE.findall(text) if kind]


def faults_of_rows(rows):
    for row in rows.values():
        first = places(row.texts[0])
        if FRENCH_BREAK.search(row.texts[0]):
            yield f"{row.place}: {row.key}: French needs no-break spaces before : ; ? ! and inside « »"
        for language, text in zip(LANGUAGES, row.texts):
            if text and row.texts[0] and places(text) != first:
                yield f"{row.place}: {row.key}: {language} has the places {places(text)}, {LANGUAGES[0]} has {first}"
            try:
                text.encode("cp1252")
            except UnicodeEncodeError as error:
                yield f"{row.place}: {row.key}: Windows-1252 has no {text[error.start]!r} ({language})"


def members(braces):
    for part in braces.split(","):
        numbers = re.fullmatch(r"(\d+)\.\.(\d+)", part)
        if numbers:
            yield from (str(n).zfill(len(numbers[1])) for n in range(int(numbers[1]), int(numbers[2]) + 1))
        else:
            yield part


def read_families(path):
    """The prefixes that code may name alone, and the keys that must exist."""
    prefixes, keys = set(), {}
    for number, line in enumerate(path.read_text(encoding="utf-8").splitlines(), 1):
        if not line or line.startswith("#"):
            continue
        parts = re.split(r"\{([^}]*)\}", line.rstrip("*"))
        prefixes.add(parts[0].lower())
        if not line.endswith("*"):
            choices = [members(part) if i % 2 else [part] for i, part in enumerate(parts)]
            keys.update({"".join(chosen): f"texts/{path.name}:{number}" for chosen in itertools.product(*choices)})
    return prefixes, keys


def keys_in_code(text):
    for token in CODE_TOKEN.finditer(text):
        literal = token["text"] if token["text"] is not None else token["raw"]
        for key in KEY.findall(literal or ""):
            yield token.start(), key


def keys_in_page(text):
    for token in PAGE_STRING.finditer(text):
        for key in KEY.findall(token[1] or token[2] or ""):
            yield token.start(), key


def keys_in_form(text):
    root = ElementTree.fromstring(text)
    form = re.sub(r"^T(?=[A-Z])", "", root.findtext("class") or "")
    top = root.find("widget")

    def visible(holder, tag, name):
        string = holder.find(f"{tag}[@name='{name}']/string")
        return string is not None and string.text and string.get("notr") != "true"

    for component in itertools.chain(root.iter("widget"), root.iter("action")):
        path = form if component is top else f"{form}.{component.get('name')}"
        for name, property_ in FORM_PROPERTIES.items():
            if visible(component, "property", name):
                yield 0, f"{path}.{'Text' if name == 'text' and component.get('class') in FIELDS else property_}"
        if visible(component, "attribute", "title"):
            yield 0, f"{path}.Tab"
        for child, property_ in (("item", "Items.Text"), ("column", "Columns")):
            if any(visible(each, "property", "text") for each in component.findall(child)):
                yield 0, f"{path}.{property_}"


def used_keys(repository):
    readers = {".cpp": keys_in_code, ".h": keys_in_code, ".ui": keys_in_form, ".html": keys_in_page, ".htm": keys_in_page, ".js": keys_in_page}
    for folder in ("src", "service", "assets/pages"):
        for path in sorted((repository / folder).rglob("*")):
            if path.suffix in readers and path.is_file():
                text = path.read_text(encoding="utf-8")
                for position, key in readers[path.suffix](text):
                    yield f"{path.relative_to(repository)}:{text.count(chr(10), 0, position) + 1}", key


def service_keys(repository):
    path = repository / "assets/Services.ini"
    return {"~" + line.split("=")[0].lower() for line in path.read_text(encoding="utf-8").splitlines() if "=" in line}


def all_words(repository):
    """Every name in sources, pages and scripts, in lower case."""
    words = set()
    for folder in ("src", "service", "assets", "cmake"):
        for path in (repository / folder).rglob("*"):
            if path.suffix in SOURCES and path.is_file():
                text = path.read_text(encoding="utf-8", errors="replace").lower()
                words.update(re.findall(r"[\w@]+(?:-[\w@]+)*", text), re.findall(r"\w+", text))
    return words


def is_named(key, words):
    """Whether the program may ask for it: by the whole key, or by the names of a form and its component, which code may put
    together from two ("lbl" + name)."""
    if key in words or re.sub(r"[-_]?\d+$", "", key) in words:
        return True
    *components, _ = key.split(".")
    return bool(components) and all(
        part in words or "t" + part in words or any(part[:i] in words and part[i:] in words for i in range(1, len(part))) for part in components)


def needless_texts(repository, rows, families):
    waiting = repository / "texts/waiting.txt"
    lines = waiting.read_text(encoding="utf-8").splitlines() if waiting.exists() else []
    kept = {line.split("#")[0].strip().lower(): number for number, line in enumerate(lines, 1)}
    stars = tuple(line.rstrip("*").lower() for line in (repository / "texts/families.txt").read_text(encoding="utf-8").splitlines()
                  if line.endswith("*"))
    named = {key.lower() for key in families} | {row.fallback.lower() for row in rows.values()}
    words = all_words(repository)

    def covers(entry, key):
        return key.startswith(entry[:-1]) if entry.endswith("*") else key == entry

    needless = {key: row for key, row in rows.items()
                if key not in named and not (stars and key.startswith(stars)) and not is_named(key, words)}
    yield from (f"{row.place}: nothing names {row.key}: delete it, or say in texts/waiting.txt why it waits"
                for key, row in needless.items() if not any(covers(entry, key) for entry in kept))
    yield from (f"texts/waiting.txt:{number}: {key} is named now, or gone: take the line out"
                for key, number in kept.items() if key and not any(covers(key, needed) for needed in needless))


def unnamed_acts(repository):
    """Questions whose buttons would say "Yes", "No" or "OK" instead of what they do."""
    for path in sorted((repository / "src").rglob("*.cpp")):
        text = path.read_text(encoding="utf-8")
        for match in re.finditer(r"Buttons::YesNo(Cancel)?\b|\.buttons = Buttons::OkCancel\b", text):
            statement = text[text.rfind(";", 0, match.start()) + 1:text.find(";", match.end())]
            if "YesBut=" in statement and "NoBut=" not in statement:
                yield f"{path.relative_to(repository)}:{text.count(chr(10), 0, match.start()) + 1}: a question with a button \"No\""
            if "YesBut=" not in statement and "OkBut=" not in statement and "buttonCaptions" not in text[match.end():match.end() + 200]:
                yield f"{path.relative_to(repository)}:{text.count(chr(10), 0, match.start()) + 1}: a question without the captions of its buttons"


def find_faults(repository):
    rows, faults = read_texts(repository / "texts")
    faults += faults_of_rows(rows)
    prefixes, families = read_families(repository / "texts/families.txt")
    known = rows.keys() | service_keys(repository)
    used = [(place, key) for key, place in families.items()]
    used += [(place, key) for place, key in used_keys(repository) if key.lower() not in prefixes]
    faults += [f"{place}: no table has the text {key}" for place, key in used if key.lower() not in known]
    return faults + list(unnamed_acts(repository)), list(needless_texts(repository, rows, families))


if __name__ == "__main__":
    found, needless = find_faults(Path(sys.argv[1]))
    print("\n".join(found + needless))
    sys.exit(1 if found or (needless and "--strict" in sys.argv) else 0)
