#!/usr/bin/env python3
"""Lists every question that the program asks, for pictures of them all:

  python3 tests/ui/gallery/questions.py . >/tmp/questions.tsv
  build/tests/gallery --questions /tmp/questions.tsv FOLDER

One line for each: place, keys of its texts, buttons, their captions, whether it destroys something, the default button."""
import re
import sys
from pathlib import Path

CALL = re.compile(r"\bConfirmAct\(|\.acts = ")
KEY = re.compile(r'"(qs\w+)"')


def statement(text, position):
    """From the end of the statement before to the end of this one; a lambda's body counts as its own."""
    start = max(text.rfind(sign, 0, position) for sign in (";\n", "{\n", "}\n")) + 2
    end = text.find(";", position)
    return text[start:end]


def named_acts(body):
    """The buttons and their captions."""
    listed = re.search(r"\.acts = \{([^}]*)\}", body)
    acts = re.findall(r'"([\w.]+)"', listed[1]) if listed else re.findall(r'ConfirmAct\(.*"([\w.]+)"', body, re.S)
    if not acts:
        return None
    leave = re.search(r'\.leave = "([\w.]+)"', body)
    names = [*["YesBut", "NoBut", "AbortBut"][:len(acts)], "CancelBut" if len(acts) > 1 else "NoBut"]
    captions = " ".join(f"{name}={key}" for name, key in zip(names, acts + [leave[1] if leave else "qsCancel"]))
    return "YesNoCancel" if len(acts) > 1 else "YesNo", captions


def question(text, position):
    body = statement(text, position)
    acts = named_acts(body)
    if not acts:
        return None
    own = {part.split("=")[1] for part in acts[1].split()}
    keys = [key for key in KEY.findall(body) if key not in own and not key.startswith("qsDialogCaption")]
    if not keys:  # the text was made a few lines above
        keys = [key for key in KEY.findall(text[max(0, position - 900):position]) if key not in own][-1:]
    destroys = "destroys = true" in body or re.search(r"ConfirmAct\(.*, true\)", body, re.S) is not None
    return [" ".join(dict.fromkeys(keys)), *acts, "1" if destroys else "0", "None"]


if __name__ == "__main__":
    root = Path(sys.argv[1])
    seen = set()
    for path in sorted((root / "src").rglob("*.cpp")):
        code = path.read_text(encoding="utf-8")
        for call in CALL.finditer(code):
            found = question(code, call.start())
            if found and found[1] not in ("Ok", "Cancel") and tuple(found) not in seen:
                seen.add(tuple(found))
                print(f"{path.relative_to(root)}:{code.count(chr(10), 0, call.start()) + 1}", *found, sep="\t")
