#!/usr/bin/env python3
"""Writes DomainSuffixes.tsv from the public suffix list of Debian's package "publicsuffix".

Run it without arguments when the package has a new version, and build again. A host is looked up by its last
two labels, so only suffixes of two labels are taken:

  - all that registries publish. Where a registry says "*.ck", the usual names under it stand for the star.
  - of those that companies ask for, the ones that are sold like a country's own domains ("uk.com", "com.de").
    Web space given to customers is left out: a page there is answered for by the company.

Each line is a suffix, a TAB and the day it was first listed; a suffix that stays keeps its day.
"""
import datetime
import subprocess
from pathlib import Path

LIST = Path("/usr/share/publicsuffix/public_suffix_list.dat")
TARGET = Path(__file__).with_name("DomainSuffixes.tsv")
USUAL = "ac co com edu gov info mil net nom org".split()
CATEGORIES = {*USUAL, "asso", "biz", "int", "pp"}
RESELLERS = ("CentralNic", "No longer operated by CentralNic", "FAITID", "ZaNiC", ".pl domains")


def rules(section):
    """Each rule with the comment above its group."""
    group, previous = "", ""
    for line in section.splitlines():
        if line.startswith("//"):
            if not previous:
                group = line[2:].strip()
        elif line.strip():
            yield line.strip(), group
        previous = line.strip()


def suffixes():
    registries, companies = LIST.read_text(encoding="utf-8").split("// ===BEGIN PRIVATE DOMAINS===")
    top = {rule for rule, _ in rules(registries) if "." not in rule}
    countries = {rule for rule in top if len(rule) == 2}
    for rule, _ in rules(registries):
        if rule.startswith("*.") and rule.count(".") == 1:
            yield from (f"{name}.{rule[2:]}" for name in USUAL)
        elif not rule.startswith("!"):
            yield rule.removeprefix("*.")
    for rule, group in rules(companies):
        if rule.split(".")[0] in countries | CATEGORIES or group.startswith(RESELLERS):
            yield rule


def listed_before():
    if not TARGET.exists():
        return {}
    return dict(line.split("\t") for line in TARGET.read_text(encoding="ascii").splitlines())


def main():
    version = subprocess.run(["dpkg-query", "-W", "-f=${Version}", "publicsuffix"], check=True, capture_output=True,
                             text=True).stdout
    today = datetime.datetime.strptime(version[:8], "%Y%m%d").date().isoformat()
    before = listed_before()
    names = {suffix.encode("idna").decode("ascii").lower() for suffix in suffixes() if suffix.count(".") == 1}
    lines = [f"{name}\t{before.get(name, today)}\n" for name in sorted(names)]
    TARGET.write_text(f"<last update>\t{today}\n" + "".join(lines), encoding="ascii")


if __name__ == "__main__":
    main()
