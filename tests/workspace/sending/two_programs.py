"""Three colleagues work on one folder for a while, by chance: they type, save, rename, copy, archive, delete, send, plan, and
their programs are killed. Their share goes and comes back, a backup brings older lists, a computer is off for good, and one
clock is wrong. Afterwards nobody may have got a campaign twice, nobody may be left out and not named, no text and no picture
lost. Who may not mount anything has a share that stays.

two_programs.py CONSOLE STEPS [SEED]     CONSOLE is the program campaign_console"""
import glob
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
campaigns, archives = disk / "server/CampaignPath", disk / "server/ArchivePath"
campaigns.mkdir(parents=True)
may_mount = os.geteuid() == 0 and subprocess.run(["unshare", "-m", "true"], capture_output=True).returncode == 0
faketime = next(iter(glob.glob("/usr/lib/*/faketime/libfaketimeMT.so.1")), None)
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
                time.sleep(0.02)  # a program may be killed amid its send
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

    def handle_error(self, *_):
        """A killed program hangs up."""


server = Server(("127.0.0.1", 0), Mail)
threading.Thread(target=server.serve_forever, daemon=True).start()


class Program:
    """One colleague, on a computer of his own where that can be had."""

    def __init__(self, name, clock=""):
        self.name, self.clock, self.starts, self.log = name, clock, 0, []
        self.own = disk / name
        self.share = self.own / "share" if may_mount else disk / "server"
        self.new_computer()
        self.start()

    def new_computer(self):
        self.own.mkdir()
        self.share.mkdir(exist_ok=True)
        (self.own / "machine-id").write_text(f"{chance.getrandbits(128):032x}\n")

    def start(self):
        self.starts += 1
        self.is_away = False
        command = [CONSOLE, str(SEED + self.starts), f"{self.name}{self.starts}x", f"{self.own}/", f"{self.share}/"]
        if may_mount:
            mounts = f'mount --bind "{self.own}/machine-id" /etc/machine-id && mount --bind "{disk}/server" "{self.share}"'
            command = ["unshare", "-m", "sh", "-c", mounts + ' && exec "$@"', "sh", *command]
        environment = dict(os.environ)
        if self.clock and faketime:
            environment |= dict(LD_PRELOAD=faketime, FAKETIME=self.clock, NO_FAKE_STAT="1", DONT_FAKE_MONOTONIC="1")
        self.process = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True, errors="replace",
                                        env=environment, stderr=open(self.own / "errors", "a"))
        self.answer()

    def set_away(self, is_away):
        if not may_mount or is_away == self.is_away:
            return
        self.is_away = is_away
        change = ["umount", "-l", self.share] if is_away else ["mount", "--bind", disk / "server", self.share]
        subprocess.run(["nsenter", "-t", str(self.process.pid), "-m", *change], check=True)

    def campaign(self, name):
        return f"{self.share}/CampaignPath/{name}/"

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
    for name in ("Text/Content.txt", "Html/Content.html", "Html/Included.ini", "Header.ini", "Recipients/Recipients.txt"):
        if (folder / name).exists():
            found.update(re.findall(r"\bT\d+\b", (folder / name).read_text(errors="replace")))
    return found


class World:
    """What was typed, and which text took the place of which."""

    def __init__(self):
        self.tokens = 0
        self.after = defaultdict(set)  # the words that somebody has typed in the place of one that he saw
        self.stored = set()
        self.named = set()  # people of whom somebody was told that they may not have it
        self.awaited = set()  # the same, until a computer is on again: some are off for good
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
faults = []
people = [Program("Ann"), Program("Bob", "+7m"), Program("Cid")]


def look(questions):
    """Once two versions have met, or a folder was gone, a person has decided about all texts there."""
    for question in questions:
        if " version of " in question:
            world.decided.update(re.findall(r"\bT\d+\b", question))
        if "twice: two computers" in question:
            faults.append(f"nobody got it twice: {question}")
        people_named = re.findall(r"\|\t(\S+?@x\.example)", question)
        (world.awaited if "Another computer" in question else world.named).update(people_named)


def step(program):
    action = chance.choices(["type", "save", "open", "new", "rename", "archive", "restore", "delete", "send", "plan", "kill",
                             "wait", "person", "share", "backup", "copy", "off"],
                            [30, 22, 10, 4, 3, 2, 2, 1, 14, 3, 3, 8, 4, 4, 2, 1, 0.2])[0]
    if program.process.poll() is not None:
        program.start()
    if program.is_away and chance.random() < 0.5:
        program.set_away(False)
    known = world.notice()
    name = chance.choice(known) if known else ""
    if action == "new" or not known:
        world.tokens += 1
        _, questions = program.do(f"new {program.campaign(f'C{world.tokens}')} {chance.randint(1, 12)} {server.server_address[1]}")
    elif action == "type":
        world.tokens += 1
        token = f"T{world.tokens}"
        answer, questions = program.do(f"type {chance.choice(['text', 'subject', 'name', 'column', 'picture', 'attachment'])} {token}")
        if answer.startswith("replaced"):
            world.after[answer.split()[1]].add(token)
            world.unsaved[program.name].add(token)
    elif action == "save":
        answer, questions = program.do("save")
        if answer == "ok":
            world.stored |= world.unsaved[program.name]
            world.unsaved[program.name].clear()
    elif action == "open":
        _, questions = program.do(f"open {program.campaign(name)}")
        world.unsaved[program.name].clear()
    elif action == "rename":
        world.tokens += 1
        world.identity[f"R{world.tokens}"] = world.identity[name]
        os.rename(campaigns / name, campaigns / f"R{world.tokens}")
        return
    elif action in ("archive", "delete"):
        if action == "delete":
            world.decided |= texts_in(campaigns / name)
        argument = name if action == "archive" else program.campaign(name)
        _, questions = program.do(f"{action} {argument}")
        world.unsaved[program.name].clear()  # the open one may have gone
    elif action == "restore":
        stored = list(archives.glob("*.tvz"))
        if not stored:
            return
        archive = chance.choice(stored)
        if archive.stem not in known:  # an older state of a campaign that may be there under another name
            world.identity.pop(archive.stem, None)
        _, questions = program.do(f"restore {program.share}/ArchivePath/{archive.name}")
        world.notice(from_archive=True)
    elif action in ("send", "plan"):
        _, questions = program.do(f"{action} {chance.randint(1, 2)}")
    elif action == "person":
        world.tokens += 1
        _, questions = program.do(f"person new{world.tokens}@x.example")
    elif action == "share":
        return program.set_away(not program.is_away)
    elif action == "backup":  # or a sync tool that brings what another computer had
        there, kept = campaigns / name / "Recipients", disk / f"backup/{world.identity[name]}"
        if kept.exists():
            world.decided |= texts_in(campaigns / name)
            shutil.copytree(kept, there, dirs_exist_ok=True)
        elif there.exists():
            shutil.copytree(there, kept)
        return
    elif action == "copy":  # in a file manager: it was sent to whom the original was sent
        world.tokens += 1
        try:
            shutil.copytree(campaigns / name, campaigns / f"K{world.tokens}", ignore=shutil.ignore_patterns(".*"))
            world.identity[f"K{world.tokens}"] = world.identity[name]
        except (shutil.Error, OSError):  # somebody saves it just now
            shutil.rmtree(campaigns / f"K{world.tokens}", ignore_errors=True)
        return
    elif action == "off":  # for good
        program.kill()
        world.unsaved[program.name].clear()
        os.rename(program.own, disk / f"{program.name}.off{program.starts}")
        program.new_computer()
        return program.start()
    elif action == "kill":
        world.kills += 1
        if chance.random() < 0.7:  # amid a send
            look(program.do("send 1")[1])
            time.sleep(chance.random() * 0.3)
        program.kill()  # until it is his turn again
        world.unsaved[program.name].clear()
        return
    else:
        time.sleep(chance.random())
        return
    look(questions)


def settle(program):
    """Until no send runs."""
    for _ in range(1500):  # it waits half a minute for one that was killed
        fields, questions = program.state()
        look(questions)
        if fields.get("sending") != "1":
            return fields
        time.sleep(0.05)
    raise SystemExit(f"SEED={SEED}: {program.name} sends for ever")


for number in range(STEPS):
    step(chance.choice(people))
    if number % 200 == 199:
        print(f"{number + 1} steps, {len(mails)} mails, {len(names())} campaigns, {world.kills} kills", flush=True)
for program in people:
    if program.process.poll() is not None:
        program.start()
    program.set_away(False)
for program in people:
    settle(program)
for program in people:  # each tells what it knows of its killed sends
    for name in names():
        look(program.do(f"open {program.campaign(name)}")[1])
    program.kill()

# What is left, in the archive too, goes to everybody who hasn't got it, and is looked at.
last = Program("Eve")
world.notice()
for archive in archives.glob("*.tvz"):
    if archive.stem not in names():
        world.identity.pop(archive.stem, None)
        last.do(f"restore {last.share}/ArchivePath/{archive.name}")
held, reached = set(), set()
for name in world.notice(from_archive=True):
    look(last.do(f"open {last.campaign(name)}")[1])
    for _ in range(3):
        last.do("send")
        time.sleep(0.1)
        fields = settle(last)
        if fields.get("sent") == fields.get("people"):
            break
    held |= texts_in(campaigns / name)
    reached.update(last.do("reached")[0].split())
    if fields.get("missing") != "0":
        faults.append(f"{name}: a picture or an attachment is missing")
    # A campaign that began empty has no sender, or no message, and the program refuses to send it.
    has_message = fields.get("pictures") != "0" and "shop@" in (campaigns / name / "Header.ini").read_text(errors="replace")
    if has_message and fields.get("sent") != fields.get("people"):
        faults.append(f"{name}: {fields.get('sent')} of {fields.get('people')} reached")

last.kill()
got = defaultdict(list)
for index, (address, own) in enumerate(mails):
    for former, other in got[address]:
        if other == own or (former < world.begun[own] and other in world.beside[own]):
            faults.append(f"{address} got {own} after {other}")
    got[address].append((index, own))
is_one_off = any(disk.glob("*.off*"))
left_out = sorted(reached - set(got) - world.named - (world.awaited if is_one_off else set()))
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
