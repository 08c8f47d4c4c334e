#!/usr/bin/env python3
"""The readers of campaigns over three months, and a second count of what they did.

  readers.py read FOLDER DATABASE PHASE   they open, click, unsubscribe and complain; programs of mail servers click too
  readers.py count FOLDER                 what a report has to say, from nothing but their requests and mails

FOLDER/sent/CAMPAIGN/ has the messages as they were delivered, and "date" when. Requests go to the service as they come; as
it knows no other time than now, each hit gets the time of its request in the database. FOLDER/requests.tsv notes them,
FOLDER/returned/ gets mails."""
import email
import email.policy
import html
import http.client
import random
import re
import sqlite3
import sys
import urllib.parse
from collections import defaultdict
from datetime import datetime, timedelta, timezone
from pathlib import Path
from zoneinfo import ZoneInfo

HERE = ZoneInfo("Europe/Paris")
TRACKED = re.compile(r"https?://[^\s\"'<>]+\?3&([^&\s]+)&(-?\d+)&([^&\s\"'<>]+)")
MINUTE = timedelta(minutes=1)


class Message:
    """A delivered mail and the addresses in it."""

    def __init__(self, path):
        self.address, self.text = path.stem, path.read_bytes()
        mail = email.message_from_bytes(self.text, policy=email.policy.default)
        page = html.unescape(mail.get_body(("html",)).get_content())
        self.links = {int(m[2]): m[0] for m in TRACKED.finditer(page)}
        self.campaign, self.key = TRACKED.search(page).group(1, 3)
        self.unsubscribe = int(TRACKED.search(mail["List-Unsubscribe"])[2])
        self.others = [link for link in self.links if link not in (-1, self.unsubscribe)]


def sent(folder, campaign):
    return datetime.fromisoformat((folder / "sent" / campaign / "date").read_text()).replace(tzinfo=timezone.utc)


def messages(folder):
    for campaign in sorted((folder / "sent").iterdir()):
        yield campaign.name, [Message(path) for path in sorted(campaign.glob("*.eml"))]


# Reading

def behaviour(message, start):
    """What somebody does: the times of requests, and of a mail that comes back."""
    chance = random.Random(f"{message.address} {start}")
    kind = chance.random()
    if kind < 0.1:
        return [], "bounce"
    if kind < 0.2:
        at = start + chance.randint(1, 30) * MINUTE
        return [(at, link) for link in (*message.others, message.unsubscribe)], None
    requests = [(start + timedelta(minutes=5 + chance.expovariate(1 / 12000)), -1) for _ in range(chance.randint(0, 3))]
    for link in message.others:
        if chance.random() < 0.3:
            requests.append((start + timedelta(minutes=5 + chance.expovariate(1 / 20000)), link))
    if kind > 0.93:
        requests.append((start + timedelta(days=chance.randint(1, 40)), message.unsubscribe))
    return requests, "complaint" if kind < 0.25 else None


def quoted(message, whole):
    header, body = re.split(rb"\r?\n\r?\n", message.text, maxsplit=1)
    return header + b"\r\n\r\n" + (body if whole else b"")


def returned_mail(message, kind, time):
    head = (f"Date: {time:%a, %d %b %Y %H:%M:%S} +0000\r\nTo: shop@example.org\r\nMIME-Version: 1.0\r\n"
            "Content-Type: multipart/report; report-type={}; boundary=b\r\n")
    if kind == "bounce":
        report = (f"Reporting-MTA: dns; mx.example\r\n\r\nFinal-Recipient: rfc822; {message.address}\r\n"
                  "Action: failed\r\nStatus: 5.1.1\r\n")
        return (f"From: MAILER-DAEMON@mx.example\r\nSubject: Undelivered Mail Returned to Sender\r\n"
                f"{head.format('delivery-status')}\r\n--b\r\nContent-Type: message/delivery-status\r\n\r\n{report}\r\n"
                "--b\r\nContent-Type: text/rfc822-headers\r\n\r\n").encode() + quoted(message, False) + b"\r\n--b--\r\n"
    hidden = re.sub(rb"(?im)^(to: ).*$", rb"\1undisclosed-recipients:;", quoted(message, True), count=1)
    return (f"From: feedback@provider.example\r\nSubject: FW: offer\r\n{head.format('feedback-report')}\r\n"
            "--b\r\nContent-Type: message/feedback-report\r\n\r\nFeedback-Type: abuse\r\nVersion: 1\r\n\r\n"
            "--b\r\nContent-Type: message/rfc822\r\n\r\n").encode() + hidden + b"\r\n--b--\r\n"


def read(folder, database, phase):
    (folder / "returned").mkdir(exist_ok=True)
    log = open(folder / "requests.tsv", "a")
    for name, received in messages(folder):
        start = sent(folder, name)
        middle = start + timedelta(days=12)
        requests = []
        for message in received:
            own, mail = behaviour(message, start)
            requests += [(time, message, link) for time, link in own if (time < middle) == (phase == "1")]
            if mail and phase == "1":
                (folder / "returned" / f"{name}-{message.address}.eml").write_bytes(
                    returned_mail(message, mail, start + timedelta(days=1)))
        requests.sort(key=lambda request: request[0])
        for time, message, link in requests:
            address = urllib.parse.urlsplit(message.links[link])
            connection = http.client.HTTPConnection(address.netloc, timeout=10)
            connection.request("GET", f"{address.path}?{address.query}")
            assert connection.getresponse().status < 400, message.links[link]
            connection.close()
            print(f"{time:%Y-%m-%dT%H:%M}", name, message.address, link, message.unsubscribe,
                  ",".join(map(str, message.others)), sep="\t", file=log)
        with sqlite3.connect(database, timeout=30) as store:
            number, = store.execute("SELECT number FROM campaigns WHERE id = ?", (received[0].campaign,)).fetchone()
            hits = store.execute("SELECT hit FROM hits WHERE campaign = ? ORDER BY hit DESC LIMIT ?",
                                 (number, len(requests))).fetchall()
            assert len(hits) == len(requests)
            for (hit,), (time, _, _) in zip(reversed(hits), requests):
                store.execute("UPDATE hits SET time = ? WHERE campaign = ? AND hit = ?",
                              (int(time.timestamp()), number, hit))


# Counting

def quoted_message(path):
    """Kind of a mail, and campaign and key of the message that it quotes."""
    text = path.read_text(errors="replace")
    kind = "Complaints" if "feedback-report" in text else "Returned"
    unfolded = html.unescape(re.sub(r"=\r?\n|\r?\n[ \t]", "", text))
    found = TRACKED.search(unfolded)
    return kind, found and found.group(1, 3)


def count(folder):
    figures = defaultdict(int)
    ids = {}
    for name, received in messages(folder):
        figures[name, "Sent"] = len(received)
        ids[received[0].campaign] = name
    mails = {quoted_message(path) for path in (folder / "returned").glob("*.eml")}
    for kind, (campaign, _) in mails:
        figures[ids[campaign], kind] += 1

    people = defaultdict(list)
    for line in (folder / "requests.tsv").read_text().splitlines():
        time, name, person, link, unsubscribe, others = line.split("\t")
        at = datetime.fromisoformat(time).replace(tzinfo=timezone.utc)
        people[name, person].append((at, int(link), int(unsubscribe), set(map(int, others.split(",")))))
    for (name, person), requests in people.items():
        start = sent(folder, name).astimezone(HERE)
        in_time = lambda at: (at.astimezone(HERE).date() - start.date()).days <= 62
        requests.sort(key=lambda request: request[0])
        unsubscribe, others = requests[0][2:]
        at_once = lambda at: {link for time, link, _, _ in requests if abs(time - at) <= 2 * MINUTE}
        programs = [at for at, link, _, _ in requests if link == unsubscribe and others <= at_once(at)]
        requests = [(at, link) for at, link, _, _ in requests
                    if link == -1 or all(abs(at - program) > 2 * MINUTE for program in programs)]
        opens, clicks, left, meant = [at for at, link in requests if link == -1], defaultdict(int), False, []
        for at, link in requests:
            if link == -1:
                continue
            if not any(at - 120 * MINUTE <= opening <= at + 10 * MINUTE for opening in opens):
                opens.append(at)
            if link == unsubscribe:
                left |= in_time(at)
            meant.append(link)
            if in_time(at):
                clicks[link] += 1
        for link in [-1] * len(opens) + meant:
            figures[name, f"{person} {link}"] += 1  # whenever
            figures[name, f"ever {link}"] += 1
        figures[name, "All opens"] += sum(map(in_time, opens))
        figures[name, "Opened"] += any(map(in_time, opens))
        figures[name, "All clicks"] += sum(number for link, number in clicks.items() if link != unsubscribe)
        figures[name, "Clicked"] += any(link != unsubscribe for link in clicks)
        figures[name, "Unsubscribed"] += left
        for link, number in clicks.items():
            figures[name, f"link {link} clicks"] += number
            figures[name, f"link {link} people"] += 1
    return figures


if __name__ == "__main__":
    command, root = sys.argv[1], Path(sys.argv[2])
    if command == "read":
        read(root, sys.argv[3], sys.argv[4])
    else:
        for (campaign, figure), number in sorted(count(root).items()):
            print(campaign, figure, number, sep="\t")
