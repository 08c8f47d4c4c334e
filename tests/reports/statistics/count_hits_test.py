#!/usr/bin/env python3
"""Counts made-up hits a second time, in another way, and compares: people are gathered in a table, not by their order in the
file.

usage: count_hits_test.py COUNT_HITS [HITS]"""
import base64
import random
import subprocess
import sys
import tempfile
from collections import Counter, defaultdict
from datetime import datetime, timedelta, timezone
from pathlib import Path
from zoneinfo import ZoneInfo

ZONE = ZoneInfo("Europe/Paris")
START = datetime(2024, 9, 12, 10, 25, tzinfo=ZONE)  # the clocks change within the period
OPENING, UNSUBSCRIBE, LINKS = -1, 3, (1, 2)


def order(key):
    return ["/ 0123456789abcdefghijklmnopqrstuvwxyz".index(c) if c != "+" else -1 for c in key.lower()]


def make_hits(count):
    """In the order of the file: by key, time and link."""
    source = random.Random(5)
    people = sorted((base64.b64encode(source.randbytes(16)).decode()[:22] for _ in range(count // 3 + 1)), key=order)
    begin = START.astimezone(timezone.utc) - timedelta(days=2)
    hits = []
    for person in people:
        own = sorted((begin + timedelta(minutes=source.randrange(67 * 24 * 60)), source.choice((OPENING, OPENING, *LINKS, UNSUBSCRIBE, 9)))
                     for _ in range(source.randint(1, 7)))
        hits += [(time, person, link, link == OPENING and source.random() < 0.2) for time, link in own]
        if len(hits) >= count:
            break
    return hits


def expected(hits, emails):
    first_day = START.date()
    count, cells, people = Counter(Hits=len(hits)), Counter(), defaultdict(Counter)
    for time, person, link, virtual in hits:
        local = time.astimezone(ZONE)
        day = (local.date() - first_day).days
        if not 0 <= day <= 62 or (day == 0 and local.hour < START.hour):
            continue
        count["HitsInPeriod"] += 1
        people[person]["virtual" if virtual else link] += 1
        if link in (OPENING, UNSUBSCRIBE, *LINKS):
            cells[day * 24 + local.hour - START.hour, link] += 1
    for did in people.values():
        clicks, opened = sum(did[link] for link in LINKS), did[OPENING] > 0
        count += Counter(People=1, Openers=opened or did["virtual"] > 0, RealOpeners=opened, Clickers=clicks > 0, Clicks=clicks,
                         ClickersWithOpen=clicks > 0 and opened, ClickersWithoutOpen=clicks > 0 and not opened,
                         RealOpens=did[OPENING], VirtualOpens=did["virtual"], Unsubscribers=did[UNSUBSCRIBE] > 0)
    estimate = round((count["ClickersWithOpen"] + count["ClickersWithoutOpen"]) * count["RealOpeners"] / count["ClickersWithOpen"])
    count["EstimatedOpeners"] = estimate if estimate <= emails else 0
    return {name: value for name, value in count.items() if value} | {
        f"{hour} {link}": value for (hour, link), value in cells.items()}


def main(program, count):
    hits = make_hits(count)
    emails = count
    with tempfile.TemporaryDirectory() as folder:
        results = Path(folder, "Results.txt")
        results.write_text("DT\tMD5\tUID\tVirtual\tCC\tRC\tCity\tLat\tLon\r\n" + "".join(
            f"{time:%Y%m%d%H%M}\t{person}\t{link}\t{'1' if virtual else ''}\t\t\t\t\t\r\n"
            for time, person, link, virtual in hits), newline="")
        answer = subprocess.run([program, results, f"{START:%Y%m%d%H%M}", str(emails)], env={"TZ": "Europe/Paris"},
                                capture_output=True, text=True, check=True)
    print(answer.stderr, end="")
    lines = [line.split("=") for line in answer.stdout.splitlines()]
    found = {name: int(value) for name, value in lines if value != "0"}
    awaited = expected(hits, emails)
    wrong = [(name, found.get(name), awaited.get(name)) for name in found.keys() | awaited if found.get(name) != awaited.get(name)]
    print(f"{len(hits)} hits, {len(awaited)} numbers, {len(wrong)} wrong", *wrong[:10], sep="\n")
    return bool(wrong)


if __name__ == "__main__":
    sys.exit(main(sys.argv[1], int(sys.argv[2]) if len(sys.argv) > 2 else 20_000))
