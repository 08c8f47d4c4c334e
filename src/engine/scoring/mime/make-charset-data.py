#!/usr/bin/env python3
"""Writes CharsetData.cpp: the code pages, and the table that folds Unicode to Windows-1252.

Run it without arguments after a change here; it needs ICU's library (libicu-dev) for the look-alikes.
The Unicode table is made of the groups below, in this order; the first group that has a character wins:

  typographic   dashes, quotes and blanks become ASCII
  own           the characters of Windows-1252 above U+00FF keep their byte
  marks         Latin letters lose the accents, strokes and hooks that Windows-1252 can't hold
  look-alikes   Greek, Cyrillic and Armenian letters that are drawn like a Latin one, as listed in
                Unicode's table of confusable characters
  plain forms   raised and lowered digits, letterlike symbols

What isn't in the table is marked by its script when a text is converted (see Charset.h).
"""
import collections
import ctypes
import ctypes.util
import re
import unicodedata
from pathlib import Path

FIRST, LAST = 0x100, 0x2AF0
ROWS = 711

TYPOGRAPHIC = {
    "-": "2010 2011 2012 2013 2014 2015 2043 2212",
    "'": "2018 2019 201A 201B 2032 2035 02B9 02BB 02BC 02BD 02C8",
    '"': "201C 201D 201E 201F 2033 2036 02BA 02EE",
    " ": "2000 2001 2002 2003 2004 2005 2006 2007 2008 2009 200A 202F 205F",
    "/": "2044 2215",
    "*": "2217",
    ":": "2236",
    "|": "2223",
    "~": "223C",
    "!": "01C3 2AF0",
    "i": "0131",
}
# Greek, Cyrillic and Armenian.
LETTERS_DRAWN_ALIKE = range(0x370, 0x590)
# Raised and lowered digits, letterlike symbols.
PLAIN_FORMS = [*range(0x2070, 0x208A), *range(0x2100, 0x2150)]
OTHER_PAGES = "koi8_r", "cp437", "cp850", "mac_roman"
WINDOWS_PAGES = (1250, 1251, 1253, 1254, 1255, 1256, 1257, 1258)


class Confusables:
    """Unicode's look-alikes: two characters are drawn alike when their skeletons are equal."""

    def __init__(self):
        name = ctypes.util.find_library("icui18n")
        version = name.rsplit(".", 1)[1]
        self.library = ctypes.CDLL(name)
        opener = getattr(self.library, f"uspoof_open_{version}")
        opener.restype = ctypes.c_void_p
        self.reader = getattr(self.library, f"uspoof_getSkeleton_{version}")
        self.checker = ctypes.c_void_p(opener(ctypes.byref(ctypes.c_int(0))))
        self.latin = collections.defaultdict(list)
        for code in range(0x21, 0x7F):
            self.latin[self.skeleton(chr(code))].append(chr(code))

    def skeleton(self, text):
        raw, out, error = text.encode("utf-16le"), ctypes.create_string_buffer(256), ctypes.c_int(0)
        length = self.reader(self.checker, 0, raw, len(raw) // 2, out, 128, ctypes.byref(error))
        return out.raw[:2 * length].decode("utf-16le")

    def find(self, char):
        """The ASCII character drawn like this one; a capital for a capital where there are several."""
        alike = self.latin.get(self.skeleton(char), [])
        same_case = [c for c in alike if unicodedata.category(c) == unicodedata.category(char)]
        return next(iter(same_case or alike), None)


def without_marks(char):
    """The Latin letter under accents, strokes and hooks."""
    name = unicodedata.name(char, "")
    if not re.match(r"LATIN (CAPITAL|SMALL) LETTER", name):
        return None
    base = [c for c in unicodedata.normalize("NFKD", char) if not unicodedata.combining(c)]
    if len(base) == 1 and ord(base[0]) < 0x100:
        return base[0]
    letter = re.fullmatch(r"LATIN (CAPITAL|SMALL) LETTER ([A-Z])(| WITH .*)", name)
    if letter and ord(char) < 0x250:
        return letter[2] if letter[1] == "CAPITAL" else letter[2].lower()
    return None


def plain_form(char):
    """The character that a raised, lowered or ornamental one stands for."""
    plain = unicodedata.normalize("NFKD", char)
    return plain if len(plain) == 1 and plain.isascii() and plain.isalnum() else None


def fold_table():
    rows = {}
    for char, codes in TYPOGRAPHIC.items():
        rows.update({int(code, 16): ord(char) for code in codes.split()})
    for byte in range(0x80, 0xA0):
        char = bytes([byte]).decode("cp1252", "ignore")
        if char:
            rows.setdefault(ord(char), byte)
    confusables = Confusables()
    for code in range(FIRST, LAST + 1):
        char = chr(code)
        folded = without_marks(char)
        if not folded and code in LETTERS_DRAWN_ALIKE and char.isalpha():
            folded = confusables.find(char)
            if folded and not folded.isalpha():
                folded = None
        if not folded and code in PLAIN_FORMS:
            folded = plain_form(char)
        if folded:
            rows.setdefault(code, ord(folded.encode("cp1252")))
    return sorted(rows.items())


def page(codec, first):
    """The code points of the bytes from `first` to 255, 0xFFFF where the page leaves a byte undefined."""
    try:
        return [ord(bytes([b]).decode(codec, "ignore") or "\uffff") for b in range(first, 256)]
    except LookupError:  # ISO-8859-12 was never published
        return [0xFFFF] * (256 - first)


def table(name, comment, type_name, rows, per_line):
    lines = [", ".join(rows[i:i + per_line]) for i in range(0, len(rows), per_line)]
    return f"// {comment}\ninline constexpr {type_name} {name}[] = {{\n  " + ",\n  ".join(lines) + "};\n"


def pages(name, comment, all_pages):
    body = ",\n".join("  {" + ",\n   ".join(", ".join(f"0x{c:04X}" for c in codes[i:i + 16])
                                           for i in range(0, len(codes), 16)) + "}" for codes in all_pages)
    return f"// {comment}\ninline constexpr uint16_t {name}[][{len(all_pages[0])}] = {{\n{body}}};\n"


def main():
    folds = fold_table()
    assert len(folds) == ROWS and folds[0][0] == FIRST and folds[-1][0] == LAST, len(folds)
    text = "\n".join([
        "// Written by make-charset-data.py: change that and run it.\n#pragma once\n"
        "// clang-format off: tables read best as they stand\n#include <cstdint>\n",
        pages("WindowsPages", "Bytes 0x80-0xFF of Windows-" + ", -".join(map(str, WINDOWS_PAGES)),
              [page(f"cp{number}", 0x80) for number in WINDOWS_PAGES]),
        pages("IsoPages", "Bytes 0xA0-0xFF of ISO-8859-2 to -16", [page(f"iso8859_{n}", 0xA0) for n in range(2, 17)]),
        pages("OtherPages", "Bytes 0x80-0xFF of " + ", ".join(OTHER_PAGES), [page(name, 0x80) for name in OTHER_PAGES]),
        "struct TFoldRow {\n  uint16_t Code;\n  uint8_t Byte;\n};\n",
        table("UnicodeFolds", "The byte of Windows-1252 that stands for a character above U+00FF, sorted by character",
              "TFoldRow", [f"{{0x{code:04X}, 0x{byte:02X}}}" for code, byte in folds], 7),
    ])
    Path(__file__).with_name("CharsetData.h").write_text(text, encoding="ascii")


if __name__ == "__main__":
    main()
