"""Two colleagues work on one folder for a while, by chance: they type, save, rename, archive, delete, send, plan, and their
programs are killed. Afterwards nobody may have got a campaign twice, nobody may be left out, no text and no picture lost.

two_programs.py CONSOLE STEPS [SEED]     CONSOLE is the program campaign_console"""
import os
import random
import re
import shutil
import socketserver
import subprocess
import sys
import tempfile
import threading
import time
from collections import defaultdict
from pathlib import Path

CONSOLE, STEPS = sys.argv[1], int(sys.argv[2])
SEED = int(sys.argv[3]) if len(sys.argv) > 3 else int(time.time())
chance = random.Random(SEED)
disk = Path(tempfile.mkdtemp(prefix="two-"))
campaigns, archives = disk / "shared/CampaignPath", disk / "shared/ArchivePath"
mails = []  # (address, campaign): renamed ones stay the same


class Mail(socketserver.StreamRequestHandler):
    def handle(self):
        def say(text):
            self.wfile.write(text.encode() + b"\r\n")

        say("220 test")
        people = []
        while line := self.rfile.readline():
            word = line[:4].upper()
            if word == b"RCPT":
                people.append(re.search(rb"<(.*?)>", line)[1].decode())
            elif word == b"DATA":
                say("354 go")
                text = b""
                while (line := self.rfile.readline()) not in (b".\r\n", b""):
                    text += line
                if not line:
                    return
                name = re.search(rb"(?:none|T\d+) (\w+(?: \(\d+\))?)", text)[1].decode()
                mails.extend((address, world.identity.get(name, name)) for address in people)
                people = []
            elif word == b"QUIT":
                say("221 bye")
                return
            say("250 ok")


class Server(socketserver.ThreadingTCPServer):
    daemon_threads = allow_reuse_address = True


server = Server(("127.0.0.1", 0), Mail)
threading.Thread(target=server.serve_forever, daemon=True).start()


class Program:
    """One colleague."""

    def __init__(self, name):
        self.name, self.starts, self.log = name, 0, []
        self.own = disk / name
        self.own.mkdir()
        self.start()

    def start(self):
        self.starts += 1
        command = [CONSOLE, str(SEED + self.starts), f"{self.name}{self.starts}x", f"{self.own}/", f"{disk}/shared/"]
        self.process = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True, errors="replace",
                                        stderr=open(self.own / "errors", "a"))
        self.answer()

    def answer(self):
        """The next one, with the questions that came before."""
        questions = []
        for line in self.process.stdout:
            self.log.append(line.rstrip())
            if line.startswith("?"):
                questions.append(line)
            if line.startswith("="):
                return line[2:].strip(), questions
        raise SystemExit(f"SEED={SEED}: {self.name} ended by itself\n" + "\n".join(self.log[-20:]) + f"\n{disk}")

    def do(self, command):
        self.log.append(f"> {command}")
        self.process.stdin.write(command + "\n")
        self.process.stdin.flush()
        return self.answer()

    def state(self):
        text, questions = self.do("state")
        fields = dict(re.findall(r"(\w+)=(\S*)", text))
        fields["folder"] = text.split(" ")[0].rstrip("/").rpartition("/")[2]
        return fields, questions

    def kill(self):
        self.process.kill()
        self.process.wait()


def names():
    return sorted(path.name for path in campaigns.iterdir() if path.name[0] != "." and (path / "Html").exists())


def texts_in(folder):
    """The typed words that a campaign's files hold."""
    found = set()
    for name in ("Text/Content.txt", "Html/Content.html", "Header.ini", "Recipients/Recipients.txt"):
        if (folder / name).exists():
            found.update(re.findall(r"\bT\d+\b", (folder / name).read_text(errors="replace")))
    return found


class World:
    """What was typed, and which text took the place of which."""

    def __init__(self):
        self.tokens = 0
        self.after = defaultdict(set)  # the words that somebody has typed in the place of one that he saw
        self.stored = set()
        self.decided = set()  # a person was asked about these, or has deleted them
        self.unsaved = defaultdict(set)  # by program
        self.kills = 0
        self.identity = {}  # of names
        self.begun, self.beside = {}, {}  # of identities: how many mails had left then, and whose people a copy knows

    def notice(self, from_archive=False):
        """Campaigns that are new: made, copied, or back from the archive in the state of that day."""
        known = names()
        for name in known:
            if name not in self.identity:
                is_copy = not from_archive and re.fullmatch(r"[A-Z][a-z]+\d+x\d+|.* \(\d+\)", name)  # two had met
                self.identity[name] = f"{name}.{len(self.begun)}"
                own = self.identity[name]
                others = {self.identity.get(other) for other in known} - {own} if is_copy else set()
                self.begun[own], self.beside[own] = len(mails), others
        return known

    def is_there(self, word, held):
        return word in held or word in self.decided or any(self.is_there(next, held) for next in self.after[word])


world = World()
people = [Program("Ann"), Program("Bob")]


def look(questions):
    """Once two versions have met, or a folder was gone, a person has decided about all texts there."""
    for question in questions:
        if " version of " in question:
            world.decided.update(re.findall(r"\bT\d+\b", question))


def step(program):
    action = chance.choices(["type", "save", "open", "new", "rename", "archive", "restore", "delete", "send", "plan", "kill",
                             "wait", "person"], [30, 22, 10, 4, 3, 2, 2, 1, 8, 3, 3, 8, 4])[0]
    known = world.notice()
    name = chance.choice(known) if known else ""
    if action == "new" or not known:
        world.tokens += 1
        _, questions = program.do(f"new {campaigns}/C{world.tokens}/ {chance.randint(1, 12)} {server.server_address[1]}")
    elif action == "type":
        world.tokens += 1
        token = f"T{world.tokens}"
        answer, questions = program.do(f"type {chance.choice(['text', 'subject', 'name', 'column', 'picture'])} {token}")
        if answer.startswith("replaced"):
            world.after[answer.split()[1]].add(token)
            world.unsaved[program.name].add(token)
    elif action == "save":
        answer, questions = program.do("save")
        if answer == "ok":
            world.stored |= world.unsaved[program.name]
            world.unsaved[program.name].clear()
    elif action == "open":
        _, questions = program.do(f"open {campaigns}/{name}/")
        world.unsaved[program.name].clear()
    elif action == "rename":
        world.tokens += 1
        world.identity[f"R{world.tokens}"] = world.identity[name]
        os.rename(campaigns / name, campaigns / f"R{world.tokens}")
        return
    elif action in ("archive", "delete"):
        if action == "delete":
            world.decided |= texts_in(campaigns / name)
        argument = name if action == "archive" else f"{campaigns}/{name}/"
        _, questions = program.do(f"{action} {argument}")
        world.unsaved[program.name].clear()  # the open one may have gone
    elif action == "restore":
        stored = list(archives.glob("*.tvz"))
        if not stored:
            return
        archive = chance.choice(stored)
        if archive.stem not in known:  # an older state of a campaign that may be there under another name
            world.identity.pop(archive.stem, None)
        _, questions = program.do(f"restore {archive}")
        world.notice(from_archive=True)
    elif action in ("send", "plan"):
        _, questions = program.do(f"{action} {chance.randint(1, 2)}")
    elif action == "person":
        world.tokens += 1
        _, questions = program.do(f"person new{world.tokens}@x.example")
    elif action == "kill":
        world.kills += 1
        program.kill()
        world.unsaved[program.name].clear()
        program.start()
        return
    else:
        time.sleep(chance.random())
        return
    look(questions)


def settle(program):
    """Until no send runs."""
    for _ in range(600):
        fields, questions = program.state()
        look(questions)
        if fields.get("sending") != "1":
            return fields
        time.sleep(0.05)
    raise SystemExit(f"SEED={SEED}: {program.name} sends for ever")


faults = []
for number in range(STEPS):
    step(chance.choice(people))
    if number % 200 == 199:
        print(f"{number + 1} steps, {len(mails)} mails, {len(names())} campaigns, {world.kills} kills", flush=True)
for program in people:
    settle(program)
    program.kill()

# What is left, in the archive too, goes to everybody who hasn't got it, and is looked at.
last = Program("Eve")
world.notice()
for archive in archives.glob("*.tvz"):
    if archive.stem not in names():
        world.identity.pop(archive.stem, None)
        last.do(f"restore {archive}")
held, reached = set(), set()
for name in world.notice(from_archive=True):
    last.do(f"open {campaigns}/{name}/")
    for _ in range(3):
        last.do("send")
        time.sleep(0.1)
        fields = settle(last)
        if fields.get("sent") == fields.get("people"):
            break
    held |= texts_in(campaigns / name)
    reached.update(last.do("reached")[0].split())
    if fields.get("missing") != "0":
        faults.append(f"{name}: a picture is missing")
    has_message = fields.get("pictures") != "0"  # else nobody has written one, and the program refuses to send it
    if has_message and fields.get("sent") != fields.get("people"):
        faults.append(f"{name}: {fields.get('sent')} of {fields.get('people')} reached")

last.kill()
got = defaultdict(list)
for index, (address, own) in enumerate(mails):
    for former, other in got[address]:
        if other == own or (former < world.begun[own] and other in world.beside[own]):
            faults.append(f"{address} got {own} after {other}")
    got[address].append((index, own))
left_out = sorted(reached - set(got))
if len(left_out) > world.kills:  # who was on the line when a program was killed may have it
    faults.append(f"{len(left_out)} count as reached and got nothing: {left_out[:20]}")
faults += [f"{word} is lost" for word in sorted(world.stored) if not world.is_there(word, held)]
print(f"SEED={SEED}: {STEPS} steps, {len(mails)} mails, {world.kills} kills, {len(held)} texts in {len(names())} campaigns")
print("\n".join(faults) or "no fault")
for program in (*people, last):
    (disk / f"{program.name}.log").write_text("\n".join(program.log))
if not faults:
    shutil.rmtree(disk)
else:
    print(disk)
sys.exit(bool(faults))
