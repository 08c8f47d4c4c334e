#!/usr/bin/python3
"""Writes sources/suffixes.kws and sources/names.kws from Debian's lists.

Needs the packages publicsuffix and python3-fake-factory. What is decided here: how much an ending says about a link,
and which endings make a domain of two words in a text.
"""
import importlib
import re
import sys
import unicodedata
from pathlib import Path

SOURCES = Path(__file__).parent / "sources"

# Endings that cost next to nothing, so that they are used for a day and thrown away.
CHEAP = {40: "top icu click buzz cyou cfd sbs rest bond monster quest beauty hair skin makeup mom lol autos boats homes "
             "yachts motorcycles gq cf ga ml tk",
         25: "xyz shop live pro help club online site website space store fun today life world work best vip win bid "
             "loan date racing review trade party science stream download men accountant faith cricket casa surf uno "
             "digital email link guru rocks biz info"}
TRUSTED = {-10: "edu gov mil int", -3: "org"}
# Behind a dot in a text these mean a domain; "it", "is", "me", "sh" or "py" may be anything.
IN_TEXT = ("com net org info biz edu gov eu de fr es ch uk ca au nl pl se dk fi cz hu pt gr ie ru ua jp kr cn tw br mx "
           "ar cl co.uk org.uk ac.uk com.au com.br com.mx com.ar co.jp co.kr co.nz co.za top xyz icu shop club online site "
           "store click buzz")


def scores(table):
    return {ending: score for score, endings in table.items() for ending in endings.split()}


def suffixes():
    known = scores(CHEAP) | scores(TRUSTED)
    listed = set()
    for line in open("/usr/share/publicsuffix/public_suffix_list.dat", encoding="utf-8"):
        if "===END ICANN DOMAINS===" in line:
            break
        line = line.strip()
        if line and not line.startswith(("//", "!")):
            line = line.removeprefix("*.")
            if line.isascii() and line.count(".") < 2:
                listed.add(line)
    listed.add("example")  # sample campaigns and tests
    # A place in front of a country's ending is too rare to be worth its line.
    second = {"co", "com", "net", "org", "ac", "gov", "edu", "gob", "gouv", "or", "ne", "go", "ltd", "plc", "me", "nom"}
    kept = sorted(s for s in listed if "." not in s or s.split(".")[0] in second)
    out = ["; What domains end with, and how much it says about a link. Written by make-lists.py.", "", "=== TLD: values hashed",
           "<20>unknown"]
    out += [(f"<{known[s]}>" if s in known else "") + s for s in kept]
    out += ["", "; Endings that make a domain of a word in a text.", "=== Tld2: values hashed"] + sorted(IN_TEXT.split())
    return out


def names():
    found = set()
    for place in ("en_US", "en_GB", "fr_FR", "de_DE", "de_AT", "es_ES", "es_MX"):
        provider = importlib.import_module(f"faker.providers.person.{place}").Provider
        for attribute in dir(provider):
            if attribute.startswith("first_names"):
                found.update(getattr(provider, attribute))
    plain = set()
    for name in found:
        for part in re.split(r"[^\w]+", unicodedata.normalize("NFKD", name).encode("ascii", "ignore").decode().lower()):
            if len(part) > 2:
                plain.add(part)
    return ["; First names, in English, French, German and Spanish. Written by make-lists.py.", "", "=== EmailNames: values hashed"] + sorted(plain)


if __name__ == "__main__":
    sys.path.append("/usr/lib/python3/dist-packages")
    for name, lines in (("suffixes", suffixes()), ("names", names())):
        (SOURCES / f"{name}.kws").write_text("\n".join(lines) + "\n", encoding="utf-8")
