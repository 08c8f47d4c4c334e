#!/usr/bin/env python3
"""Sends a campaign through a postfix of its own, with a login behind STARTTLS, and reads what was delivered. Then
again without a login, through a strict one that puts off whom it doesn't know. Then through others that refuse in
their own words: the program must say what each means.

    send-through-postfix.py SEND_CAMPAIGN [COUNT]

Every recipient must have his own message, once. Needs postfix, postgrey, dovecot and root; exits with 77 without them.
"""
import email
import os
import pathlib
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import time
from email import policy

tool, count = sys.argv[1], int(sys.argv[2]) if len(sys.argv) > 2 else 60
if os.geteuid() != 0 or not all(map(shutil.which, ("postfix", "postgrey", "dovecot", "openssl"))):
    sys.exit(77)

people = [("zoé", "Zoé", "Besançon"), ("jurgen", "Jürgen \"J\"", "München"), ("al", "Al", ".Paris")]
root = pathlib.Path(tempfile.mkdtemp(dir="/tmp"))  # where the servers' own users get too
root.chmod(0o755)


def write(name, text):
    path = root / name
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_text(text, encoding="utf-8")
    return path


def free_port():
    with socket.socket() as probe:
        probe.bind(("127.0.0.1", 0))
        return probe.getsockname()[1]


def make_certificates():
    write("names", "subjectAltName=DNS:localhost")
    for command in (
            "req -x509 -newkey rsa:2048 -nodes -keyout ca.key -out ca.pem -days 2 -subj /CN=Authority",
            "req -newkey rsa:2048 -nodes -keyout server.key -out server.csr -subj /CN=localhost",
            "x509 -req -in server.csr -CA ca.pem -CAkey ca.key -CAcreateserial -out server.pem -days 2 -extfile names"):
        subprocess.run(["openssl", *command.split()], cwd=root, check=True, capture_output=True)


def start_logins():
    config = write("dovecot.conf", f"""
protocols =
base_dir = {root}/dovecot
state_dir = {root}/dovecot
log_path = {root}/dovecot.log
ssl = no
auth_mechanisms = login plain
passdb {{
  driver = static
  args = password=secret
}}
userdb {{
  driver = static
  args = uid=nobody gid=nogroup home=/
}}
service auth {{
  unix_listener {root}/logins {{
    mode = 0666
  }}
}}
service anvil {{
  unix_listener anvil-auth-penalty {{
    mode = 0
  }}
}}
""")
    return subprocess.Popen(["dovecot", "-F", "-c", config])


def start_greylist():
    shutil.chown(root / "greylist", "postgrey")
    return subprocess.Popen(["postgrey", "--unix", root / "greylist/socket", "--dbdir", root / "greylist", "--delay=4",
                             "--user=postgrey", "--group=postgrey"], stderr=subprocess.DEVNULL)


# How the server is set up, what the program does, and the text that it tells then; none when everybody is reached.
REFUSALS = [
    ({"smtpd_relay_restrictions": "reject_unauth_destination"}, ["outside"], "qsAnswerNeedsLogin"),
    ({"smtpd_client_restrictions": "permit_sasl_authenticated,reject"}, ["campaign"], "qsAnswerNeedsLogin"),
    ({"smtpd_client_restrictions": "reject", "smtpd_delay_reject": "no"}, ["campaign"], "qsAnswerNeedsLogin"),
    ({"smtpd_relay_restrictions": "reject_unauth_destination"}, ["outside", "me", "secret"], "qsAnswerNoRelay"),
    ({}, ["campaign", "me", "wrong"], "qsSmtpAuthError"),
    ({"smtpd_sasl_auth_enable": "no"}, ["campaign", "me", "secret"], "qsAnswerNoLogin"),
    ({"smtpd_sender_login_maps": "static:anna", "smtpd_sender_restrictions": "reject_sender_login_mismatch"},
     ["campaign", "me", "secret"], "qsAnswerSender"),
    ({"smtpd_client_message_rate_limit": "1", "smtpd_client_event_limit_exceptions": ""}, ["campaign"], "qsAnswerQuota"),
    ({"message_size_limit": "9000"}, ["campaign"], "qsAnswerTooLarge"),
    ({"smtpd_tls_wrappermode": "yes"}, ["campaign", "me", "secret"], None),
]


def check_refusals(ports, environment):
    runs = [subprocess.Popen([tool, root / folder, str(port), "6", *login], env=environment, stderr=subprocess.PIPE, text=True)
            for port, (_, (folder, *login), _) in zip(ports, REFUSALS)]
    for run, (settings, _, key) in zip(runs, REFUSALS):
        told = run.communicate()[1]
        # The tool loads no language: it tells the names of texts.
        assert key in told if key else run.returncode == 0, f"{settings}: {told}"


def start_postfix(port, strict_port, refusing_ports):
    for folder in ("queue", "data", "mail", "greylist"):
        (root / folder).mkdir()
    shutil.chown(root / "data", "postfix")
    shutil.chown(root / "mail", "nobody")
    write("postfix/main.cf", f"""
compatibility_level = 3.6
queue_directory = {root}/queue
data_directory = {root}/data
maillog_file = {root}/postfix.log
maillog_file_prefixes = {root}
myhostname = mail.example.org
mydestination =
smtpd_tls_security_level = may
smtpd_tls_auth_only = yes
smtpd_tls_cert_file = {root}/server.pem
smtpd_tls_key_file = {root}/server.key
smtpd_sasl_auth_enable = yes
smtpd_sasl_type = dovecot
smtpd_sasl_path = {root}/logins
smtpd_client_restrictions = permit_sasl_authenticated, reject
virtual_mailbox_domains = example.org
virtual_mailbox_base = {root}/mail
virtual_mailbox_maps = static:all/
virtual_uid_maps = static:65534
virtual_gid_maps = static:65534
smtputf8_enable = no
""")
    services = [f"127.0.0.1:{port} inet n - n - - smtpd", "pickup unix n - n 60 1 pickup", "qmgr unix n - n 300 1 qmgr", "cleanup unix n - n - 0 cleanup", "flush unix n - n 1000? 0 flush",
                "postlog unix-dgram n - n - 1 postlogd",
                "proxywrite unix - - n - 1 proxymap", "tlsmgr unix - - n 1000? 1 tlsmgr", "anvil unix - - n - 1 anvil",
                "virtual unix - n n - - virtual"]
    strict = {"smtpd_helo_required": "yes", "strict_rfc821_envelopes": "yes", "smtpd_sasl_auth_enable": "no",
              "smtpd_delay_reject": "no", "smtpd_error_sleep_time": "0", "smtpd_client_restrictions": "reject_unauth_pipelining",
              "smtpd_helo_restrictions": "reject_invalid_helo_hostname,reject_non_fqdn_helo_hostname",
              "smtpd_sender_restrictions": "reject_non_fqdn_sender",
              "smtpd_recipient_restrictions": f"reject_non_fqdn_recipient,check_policy_service,unix:{root}/greylist/socket"}
    services.append(f"127.0.0.1:{strict_port} inet n - n - - smtpd" + "".join(
        f" -o {name}={value}" for name, value in strict.items()))
    for refusing_port, (settings, _, _) in zip(refusing_ports, REFUSALS):
        settings = {"smtpd_client_restrictions": "", "smtpd_error_sleep_time": "0", **settings}
        services.append(f"127.0.0.1:{refusing_port} inet n - n - - smtpd" + "".join(
            f" -o {name}={value}" for name, value in settings.items()))
    services += [f"{name} unix - - n - - {program}" for name, program in (
        ("rewrite", "trivial-rewrite"), ("bounce", "bounce"), ("defer", "bounce"),
        ("trace", "bounce"), ("proxymap", "proxymap"), ("error", "error"), ("retry", "error"))]
    write("postfix/master.cf", "\n".join(services) + "\n")
    subprocess.run(["postfix", "-c", root / "postfix", "start"], check=True, stderr=subprocess.DEVNULL)


def make_campaign(folder, domain):
    write(f"{folder}/Header.ini", "[From]\nName=Boutique Élégance\nEmail=shop@example.org\n[Recipient]\nName={Prénom}\nEmail={Email}\n"
                                 "[Others]\nSubject={Prénom}, nos offres d'été sont arrivées à {Ville}, venez les découvrir\nCharset=UTF-8\n")
    write(f"{folder}/Preferences.ini", "[Others]\nVersion=3\n[Tracking]\nActive=0\n")
    write(f"{folder}/Text/Content.txt", "Bonjour {Prénom}\r\n.\r\n{Ville}\r\n")
    write(f"{folder}/Html/Content.html", "<p>Bonjour {Prénom} de {Ville}</p>" + "<p>une offre</p>\r\n" * 5000)
    write(f"{folder}/Recipients/Recipients.txt", "Email\tPrénom\tVille\n" + "".join(
        f"{name.replace('é', 'e')}@{domain}\t{first}\t{city}\n" for name, first, city in people))


def check_messages():
    seen = set()
    for file in (root / "mail/all/new").iterdir():
        message = email.message_from_bytes(file.read_bytes(), policy=policy.default)
        address = message["To"].addresses[0].addr_spec
        assert address not in seen, f"{address} has it twice"
        seen.add(address)
        number = int(address.split(".")[0])
        _, first, city = people[number % len(people)]
        assert message["X-Original-To"] == address, f"{address} has the message of another"
        assert message["To"].addresses[0].display_name == first, message["To"]
        assert message["Subject"] == f"{first}, nos offres d'été sont arrivées à {city}, venez les découvrir", message["Subject"]
        text = message.get_body(("plain",)).get_content().replace("\r", "").rstrip()
        assert text == f"Bonjour {first}\n.\n{city}", text
        html = message.get_body(("html",)).get_content()
        assert f"<p>Bonjour {first} de {city}</p>" in html and html.count("une offre") == 5000
        assert not [part for part in message.walk() if part.defects]
    assert len(seen) == count, f"{len(seen)} messages arrived"


def wait_for_messages():
    delivered, arrived, patience = root / "mail/all/new", 0, 100
    while arrived < count and patience > 0:
        time.sleep(0.1)
        now = len(os.listdir(delivered)) if delivered.exists() else 0
        patience = patience - 1 if now == arrived else 100
        arrived = now
    time.sleep(0.5)  # one too many would come now


servers = []
signal.signal(signal.SIGTERM, lambda *_: sys.exit("stopped"))
try:
    make_certificates()
    make_campaign("campaign", "example.org")
    make_campaign("outside", "example.com")
    port, strict_port = free_port(), free_port()
    refusing_ports = [free_port() for _ in REFUSALS]
    servers.append(start_logins())
    start_postfix(port, strict_port, refusing_ports)
    servers.append(start_greylist())
    time.sleep(1)
    environment = dict(os.environ, SSL_CERT_FILE=str(root / "ca.pem"))
    command = [tool, root / "campaign", str(port), str(count), "me"]
    refused = subprocess.run([*command, "wrong"], env=environment, capture_output=True)
    assert refused.returncode == 1, "a wrong password was taken"
    subprocess.run([*command, "secret"], env=environment, check=True)
    wait_for_messages()
    check_messages()
    shutil.rmtree(root / "mail/all/new")
    subprocess.run([tool, root / "campaign", str(strict_port), str(count)], check=True)
    wait_for_messages()
    check_messages()
    log = (root / "postfix.log").read_text()
    assert log.count("Greylisted") == count, "nobody was put off"
    check_refusals(refusing_ports, environment)
except Exception:
    for log in ("postfix.log", "dovecot.log"):
        if (root / log).exists():
            print((root / log).read_text()[-3000:])
    raise
finally:
    subprocess.run(["postfix", "-c", root / "postfix", "stop"], stderr=subprocess.DEVNULL)
    for server in servers:
        server.terminate()
        server.wait()
    shutil.rmtree(root, ignore_errors=True)
