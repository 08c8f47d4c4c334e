"""People who get the mails of SecondMailingTest: they open and click, and count a second time what the report says.

people.py FOLDER act KIND FROM TO COUNT     that many requests of people with mails "*.KIND", in that time (Paris)
people.py FOLDER click PERSON WHAT [VALUES] one of them; what web analytics read in the address that it leads to
people.py FOLDER count KIND                 what became of mails "*.KIND": people written to, then people who opened,
                                            clicked and unsubscribed, openings, clicks, what came later, all hits
people.py FOLDER cells KIND WORKBOOK         whether each exported number is what the person of its row has done
people.py FOLDER check [FILE...]            compares the report with what was done; texts of other forms may follow"""
import email
import email.policy
import html
import os
import random
import re
import sys
import urllib.parse
import urllib.request
import zipfile
from collections import Counter, defaultdict
from datetime import datetime, timedelta, timezone
from pathlib import Path
from zoneinfo import ZoneInfo

PARIS, NEW_YORK = ZoneInfo("Europe/Paris"), ZoneInfo("America/New_York")
SENT, FIRST_DOWNLOAD = datetime(2026, 10, 20, 8, 0, tzinfo=PARIS), datetime(2026, 10, 21, 11, 30, tzinfo=PARIS)
TESTER = "a1@x.example"
MINUTE = timedelta(minutes=1)


class NoRedirect(urllib.request.HTTPRedirectHandler):
    def redirect_request(self, *_):
        return None


def addresses(mail):
    """What can be asked for in a mail, by the words on the links."""
    message = email.message_from_bytes(mail.read_bytes(), policy=email.policy.default)
    page = message.get_body(("html",)).get_content()
    found = {text: html.unescape(url) for url, text in re.findall(r"<a [^>]*href=['\"]([^'\"]+)['\"][^>]*>(\w+)</a>", page)}
    found["open"] = html.unescape(re.findall(r"<img [^>]*src=['\"]([^'\"]+)['\"]", page, re.I)[-1])
    return found


def ask(address):
    """Where it leads to."""
    try:
        return urllib.request.build_opener(NoRedirect).open(address).geturl()
    except urllib.error.HTTPError as answer:
        if answer.code not in (301, 302, 303, 307):
            raise
        return answer.headers["Location"]


def act(folder, kind, begin, end, count):
    source = random.Random(begin)
    mails = {mail.stem: addresses(mail) for mail in sorted((folder / "mails").glob("*." + kind))}
    begin, end = (datetime.fromisoformat(time) for time in (begin, end))
    moments = sorted(begin + source.random() ** 3 * (end - begin) for _ in range(60)) + [begin, begin + MINUTE]
    with open(folder / "done", "a") as log:
        for moment in sorted(moments):
            Path(os.environ["FAKETIME_TIMESTAMP_FILE"]).write_text(f"{moment:%Y-%m-%d %H:%M}:30\n")
            for _ in range(count // len(moments) + 1):
                person = source.choice(list(mails))
                what = source.choices(("open", "offer", "news", "bye"), (6, 3, 2, 0.2))[0]
                ask(mails[person][what])
                utc = moment.replace(tzinfo=PARIS).astimezone(timezone.utc)
                log.write(f"{utc:%Y-%m-%dT%H:%M}+00:00 {person} {what} {kind}\n")


def hits(folder, kinds=("test", "eml")):
    """What counts, with an opening for each click that had none in the two hours before it or the ten minutes after."""
    done = defaultdict(list)
    for line in (folder / "done").read_text().splitlines():
        time, person, what, kind = line.split()
        time = datetime.fromisoformat(time)
        if kind in kinds and person != TESTER:  # whoever got a mail counts, also when his row is gone
            done[person].append((time, what))
    for person, own in done.items():
        opened = [time for time, what in own if what == "open"]
        for time, what in own:
            if what != "open" and not any(time - 120 * MINUTE <= opening <= time + 10 * MINUTE for opening in opened):
                opened.append(time)
                yield person, time, "open"
            yield person, time, what


def sent_to(folder, kind="eml"):
    """When each person got the mail: the time that counts begins there."""
    mails = {mail.stem: email.message_from_bytes(mail.read_bytes(), policy=email.policy.default) for mail in (folder / "mails").glob("*." + kind)}
    return {person: mail["Date"].datetime for person, mail in mails.items()}


def in_period(time, sent, zone=NEW_YORK):
    begin = sent.astimezone(zone).replace(minute=0)
    local = time.astimezone(zone)
    return time >= begin and (local.date() - begin.date()).days <= 62


def count(folder, kind):
    begins, people, times = sent_to(folder, kind), defaultdict(set), Counter()
    for person, time, what in hits(folder, (kind,)):
        times["all"] += 1
        if not in_period(time, begins[person], PARIS):
            times["later"] += time > begins[person]
            continue
        group = "click" if what in ("offer", "news") else what
        times[group] += 1
        people[group].add(person)
    print(len(begins), *(len(people[group]) for group in ("open", "click", "bye")), times["open"], times["click"],
          times["later"], times["all"])


def cells(folder, kind, workbook):
    """Rows have an address, and how often their people did what the heading says, as numbers."""
    done = Counter((person, what) for person, _, what in hits(folder, (kind,)))
    rows = re.findall(r"<row .*?</row>", zipfile.ZipFile(workbook).read("xl/worksheets/sheet1.xml").decode())
    texts = [re.findall(r"<c r=\"[A-Z]+\d+\"[^>]*>(?:<is><t[^>]*>([^<]*)</t></is>|<v>(\d+)</v>)</c>", row) for row in rows]
    heading = [text for text, _ in texts[0]]
    wrong = [(person, what, value) for (person, _), *values in texts[1:]
             for what, (_, value) in zip(heading[1:], values) if value != str(done[person, what])]
    print(len(rows) - 1, "rows", wrong)
    return len(wrong) + (len(rows) < 2)


def number(value):
    return f"{value:,}".replace(",", ".")


def share(part, whole):
    return f"{100 * part / whole:.1f} %".replace(".", ",")


def check(folder, texts):
    sent = len(list((folder / "mails").glob("*.eml")))
    people, count, ever, begins = defaultdict(set), Counter(), Counter(), sent_to(folder)
    for person, time, what in hits(folder):
        ever[what] += 1
        if in_period(time, begins[person]):
            count[what] += 1
            people[what].add(person)
        elif time > begins[person]:
            count["later"] += 1
    clickers, clicks = people["offer"] | people["news"], count["offer"] + count["news"]
    recipients = " der Empfänger"
    expected = {
        "global": {"Gesendete Nachrichten": number(sent),
                   "Personen, die geöffnet haben": number(len(people["open"])) + share(len(people["open"]), sent) + recipients,
                   "Personen, die geklickt haben": number(len(clickers)) + share(len(clickers), sent) + recipients,
                   "Abmeldungen": number(len(people["bye"])) + share(len(people["bye"]), sent) + recipients,
                   "Öffnungen": number(count["open"]), "Klicks": number(clicks),
                   "Haben nach dem Öffnen geklickt": share(len(clickers), len(people["open"]))},
        "links": {what: number(count[what]) + " " + number(len(people[what])) for what in ("offer", "news", "bye")},
        "linkslist": {what: number(ever[what]) for what in ("offer", "news", "bye")} | {"Nachricht geöffnet": number(ever["open"])}}
    wrong = 0
    for page, values in expected.items():
        text = (folder / "report" / (page + ".htm")).read_text()
        assert number(count["later"]) in text or page == "linkslist", (page, "later", count["later"])
        rows = [re.sub(r"<[^>]+>", "\t", row) for row in re.split(r'<tr|<div class="card', text)]
        rows = [re.sub(r"\s*\t\s*", "\t", html.unescape(row.split(">", 1)[-1])).strip("\t\n ") for row in rows]
        for label, value in values.items():
            named = re.compile(r"[/·] ?" + label + r"\b[^\t]*\t(?:\D[^\t]*\t)?" if label in ("offer", "news", "bye") else re.escape(label) + r"\t")
            said = [row[found.end():] for row in rows if (found := named.search(row))]
            is_right = any(re.match(re.escape(re.sub(r"\s", "", value)) + r"(?!\d)", re.sub(r"\s", "", row)) for row in said)
            wrong += not is_right
            print(page, label, value, "" if is_right else f"WRONG: {said}")
    for path in texts:  # every main number stands there, too
        text = re.sub(r"\s+", " ", Path(path).read_text().replace("\u00a0", " "))
        for label, value in expected["global"].items():
            first = re.split(r"(?<=\d)(?=\d+,\d %)", value)[0] if recipients not in value else number(
                {"Personen, die geöffnet haben": len(people["open"]), "Personen, die geklickt haben": len(clickers)}.get(label, len(people["bye"])))
            is_right = re.search(re.escape(label) + r"\W{0,3}" + re.escape(first), text) is not None
            wrong += not is_right
            print(Path(path).name, label, first, "" if is_right else "WRONG")
    return wrong


if __name__ == "__main__":
    base, command, *rest = sys.argv[1:]
    if command == "click":
        target = ask(addresses(Path(base, "mails", rest[0] + ".eml"))[rest[1]])
        read = dict(urllib.parse.parse_qsl(urllib.parse.urlsplit(target).query))
        found = "|".join(read.get("utm_" + name, "") for name in ("source", "medium", "campaign"))
        if rest[2:] and found != rest[2]:
            sys.exit(f"{target} says {found}")
    elif command == "act":
        act(Path(base), rest[0], rest[1], rest[2], int(rest[3]))
    elif command == "cells":
        sys.exit(min(cells(Path(base), *rest), 1))
    elif command == "count":
        count(Path(base), rest[0])
    else:
        sys.exit(min(check(Path(base), rest), 1))
