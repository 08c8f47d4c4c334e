#!/usr/bin/env python3
"""Writes TrigramData.h: which groups of three letters occur in ordinary words.

Run it after a change here. It reads Debian's word lists (wamerican, wfrench, wngerman, wspanish) and keeps the
7,725 groups that occur most, each language having the same weight.
"""
import re
from collections import Counter
from pathlib import Path

LISTS = "american-english", "french", "ngerman", "spanish"
MARKED = 7725


def main():
    shares = Counter()
    for name in LISTS:
        words = Path("/usr/share/dict", name).read_text(encoding="utf-8").split()
        for word in words:
            for letters in re.findall("[a-z]+", word.lower()):
                for i in range(len(letters) - 2):
                    shares[letters[i : i + 3]] += 1 / len(words)
    bits = bytearray(26**3 // 8)
    for group in sorted(shares, key=lambda group: (-shares[group], group))[:MARKED]:
        a, b, c = (ord(letter) - ord("a") for letter in group)
        number = (a * 26 + b) * 26 + c
        bits[number // 8] |= 1 << number % 8
    rows = (", ".join(f"0x{byte:02X}" for byte in bits[i : i + 19]) for i in range(0, len(bits), 19))
    Path(__file__).with_name("TrigramData.h").write_text(
        "// Written by make-trigram-data.py: change that and run it.\n"
        "#pragma once\n"
        "// clang-format off: tables read best as they stand\n"
        "#include <array>\n"
        "#include <cstdint>\n\n"
        "inline constexpr std::array<uint8_t, 26 * 26 * 26 / 8> TrigramBits = {\n    "
        + ",\n    ".join(rows)
        + "};\n"
    )


main()
