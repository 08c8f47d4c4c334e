#!/usr/bin/env python3
"""Compares the parts of messages with what Python's email package makes of them.

    compare-with-python.py PROGRAM FOLDER...

PROGRAM is engine_scoring_mime_parts, the folders hold .eml files. Each part must have the same type, file name
and bytes after the transfer decoding. Blanks at both ends don't count, since parts are trimmed here, and of
"application/..." only the beginning is compared, since no more is decoded. The other differences that are meant
stand in EXPLAINED; each is counted. A difference that none of them explains is printed and makes the run fail.
"""
import collections
import email
import io
import re
import subprocess
import sys
from email.generator import BytesGenerator
from email.header import decode_header
from email.utils import collapse_rfc2231_value
from pathlib import Path

BLANKS = b"\0\t\r\n "
Part = collections.namedtuple("Part", "type name content source")


def encoding_is(name):
    return lambda part: part.get("content-transfer-encoding", "").strip().lower() == name


def bare_equal_sign(part):
    """Neither "=XX" nor a line that ends with "="."""
    text = part.get_payload()
    return encoding_is("quoted-printable")(part) and re.search(r"=(?![0-9A-Fa-f]{2}|\r?\n|$)", text) is not None


def is_uuencoded(part):
    return "content-type" not in part and re.search(r"^begin [0-7]+ ", str(part.get_payload()), re.M) is not None


EXPLAINED = [
    # What is seen, why it is meant, and when it can happen
    ("attached message", "Python takes it apart and writes it anew, with other blanks and every closing boundary",
     lambda part: part.get_content_maintype() == "message"),
    ("uuencoded file", "Python leaves it as it is; here it is decoded, or cut off when text stands before it",
     is_uuencoded),
    ("no Content-Type", "uuencoded files are sought then, and the text is trimmed",
     lambda part: "content-type" not in part),
    ("boundary beside another type", "its parts are read here all the same",
     lambda part: part.get_param("boundary") is not None and part.get_content_maintype() != "multipart"),
    ("incomplete Base64", "Python decodes nothing of it, here all that is there",
     lambda part: encoding_is("base64")(part) and bool(part.defects)),
    ("\"=\" without a code", "it stays as it is; Python takes \"==\" for one",
     bare_equal_sign),
    ("header line without a colon", "it belongs to the header; Python begins the body there",
     lambda part: any("MissingHeaderBodySeparator" in type(d).__name__ for d in part.defects)),
]


def theirs(message):
    """The leaf parts, as Python sees them."""
    if message.get_content_maintype() == "multipart" and message.is_multipart():
        for part in message.get_payload():
            yield from theirs(part)
        # A part behind the closing boundary counts when it has a type.
        epilogue = message.epilogue or ""
        if re.match(r"\s*content-type:", epilogue, re.I):
            yield from theirs(email.message_from_string(epilogue.lstrip()))
        return
    kind = message.get_content_type() if "content-type" in message else ""
    name = message.get_param("filename", header="content-disposition") or message.get_param("name") or ""
    pieces = decode_header(name) if isinstance(name, str) else [(collapse_rfc2231_value(name), None)]
    name = "".join(p if isinstance(p, str) else p.decode(charset or "latin-1") for p, charset in pieces)
    content = source(message) if message.is_multipart() else message.get_payload(decode=True) or b""
    if kind or message.keys() or content.strip(BLANKS):  # nothing between two boundaries is no part
        yield Part(kind, name, content.strip(BLANKS), message)


def source(message):
    text = io.BytesIO()
    for part in message.get_payload():
        BytesGenerator(text, mangle_from_=False, maxheaderlen=0).flatten(part)
    return text.getvalue()


class Reader:
    """The program to compare with; it answers a file name with the parts of that message."""

    def __init__(self, program):
        self.process = subprocess.Popen([program], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)

    def parts(self, file):
        self.process.stdin.write(f"{file}\n")
        self.process.stdin.flush()
        for line in iter(self.process.stdout.readline, "\n"):
            kind, name, _, content = line.rstrip("\n").split("\t")
            yield Part(bytes.fromhex(kind).decode("latin-1").lower(), bytes.fromhex(name).decode("cp1252", "replace"),
                       bytes.fromhex(content).strip(BLANKS), None)


def same(here, there):
    if here.type.startswith("application/"):
        there = there._replace(content=there.content[:len(here.content)])
    return here[:3] == there[:3]


def words(message):
    return [word for word in message.split() if not (word.startswith(b"--") and word.endswith(b"--"))]


def explanation(here, there):
    if here.type != there.type or (here.name != there.name and not is_uuencoded(there.source)):
        return None
    if here.type.startswith("message/") and words(here.content) != words(there.content):
        return None
    return next((name for name, _, applies in EXPLAINED if applies(there.source)), None)


def main():
    if len(sys.argv) < 3:
        sys.exit(__doc__)
    reader = Reader(sys.argv[1])
    messages = unexplained = 0
    counts = collections.Counter()
    for file in sorted(f for folder in sys.argv[2:] for f in Path(folder).rglob("*.eml")):
        messages += 1
        ours, expected = list(reader.parts(file)), list(theirs(email.message_from_bytes(file.read_bytes())))
        if len(ours) != len(expected):
            unexplained += 1
            print(f"{file}: {[p.type for p in ours]} here, {[p.type for p in expected]} there")
            continue
        for here, there in zip(ours, expected):
            counts["parts"] += 1
            if same(here, there):
                continue
            reason = explanation(here, there)
            if reason:
                counts[reason] += 1
                continue
            unexplained += 1
            print(f"{file}: {here[:2]} {here.content[:60]} here, {there[:2]} {there.content[:60]} there")
    print(f"{messages} messages, {counts['parts']} parts, {unexplained} unexplained differences")
    for name, why, _ in EXPLAINED:
        print(f"{counts[name]:5} {name}: {why}")
    return 1 if unexplained or not messages else 0


if __name__ == "__main__":
    sys.exit(main())
