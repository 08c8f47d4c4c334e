#!/usr/bin/env python3
"""Copies the delivered "Services.ini", unless somebody has named his company's server in the one that is there: his stays.
(New ones write into /etc/tovarelle/Services.ini, which nothing replaces.)

usage: copy_services.py DELIVERED TARGET"""
import re
import shutil
import sys
from pathlib import Path


def server_in(file):
    found = re.search(r"(?mi)^\s*Server\s*=\s*(.*?)\s*$", file.read_text(encoding="utf-8", errors="replace"))
    return found[1] if found else ""


def copy_services(delivered, target):
    if target.is_file() and server_in(target) != server_in(delivered):
        print(f'{target} names the server of a company and stays as it is.')
        return
    target.parent.mkdir(parents=True, exist_ok=True)
    shutil.copy2(delivered, target)


if __name__ == "__main__":
    copy_services(Path(sys.argv[1]), Path(sys.argv[2]))
