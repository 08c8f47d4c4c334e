#!/usr/bin/python3
"""Writes sources/suffixes.kws, names.kws and hosts.kws from Debian's lists.

Needs the packages publicsuffix and python3-fake-factory. What is decided here: how much an ending says about a link,
and which endings make a domain of two words in a text. mailboxes.kws is written only when the path of "domains.json" of
the npm package "free-email-domains" (MIT) is given; "npm pack free-email-domains" fetches it.
"""
import importlib
import json
import re
import sys
import unicodedata
from pathlib import Path

SOURCES = Path(__file__).parent / "sources"
PUBLIC_SUFFIXES = Path("/usr/share/publicsuffix/public_suffix_list.dat")
REGISTERED_UNDER = Path(__file__).parents[2] / "suffixes/DomainSuffixes.tsv"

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
# Web space that the list of suffixes lacks, or has only in its parts.
MORE_HOSTS = ("amazonaws.com windows.net azureedge.net weebly.com wixsite.com webflow.io strikingly.com godaddysites.com "
              "square.site 000webhostapp.com ipfs.io dweb.link surge.sh render.com translate.goog notion.site wordpress.com "
              "jimdofree.com jimdosite.com mystrikingly.com webnode.page ucoz.net tumblr.com")
# Letter types, pictures and files of honest pages lie there too.
FILE_HOSTS = ("googleapis.com cloudfront.net akamai.net akamaiedge.net akamaihd.net akamaized.net edgekey.net edgesuite.net "
              "fastly.net fastlylb.net githubusercontent.com googleusercontent.com")


def scores(table):
    return {ending: score for score, endings in table.items() for ending in endings.split()}


def suffixes():
    known = scores(CHEAP) | scores(TRUSTED)
    listed = set()
    for line in PUBLIC_SUFFIXES.open(encoding="utf-8"):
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


def hosts():
    """What companies list as theirs to give away. Where names are sold like a country's own, owners answer for them."""
    companies = PUBLIC_SUFFIXES.read_text(encoding="utf-8").split("// ===BEGIN PRIVATE DOMAINS===")[1]
    sold = {line.split("\t")[0] for line in REGISTERED_UNDER.read_text(encoding="ascii").splitlines()}
    rules = {line.strip().removeprefix("*.") for line in companies.splitlines() if line.strip()[:1] not in ("", "/", "!")}
    # A link is looked up by the domain that was registered.
    given = {rule for rule in rules - sold if rule.isascii() and (rule.count(".") == 1 or rule.startswith("blogspot."))}
    return ["; Where anybody gets web space under the name of a company. Written by make-lists.py.", "",
            "=== FreeHosts: values hashed"] + sorted((given | set(MORE_HOSTS.split())) - set(FILE_HOSTS.split()))


def mailboxes(path):
    found = {domain.lower() for domain in json.loads(Path(path).read_text(encoding="utf-8"))}
    return ["; Where anybody gets a mailbox, from the npm package \"free-email-domains\" (MIT licence). Written by make-lists.py.",
            "", "=== FreeMail: values hashed"] + sorted(domain for domain in found if domain.isascii())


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
    written = {"suffixes": suffixes(), "names": names(), "hosts": hosts()}
    if len(sys.argv) > 1:
        written["mailboxes"] = mailboxes(sys.argv[1])
    for name, lines in written.items():
        (SOURCES / f"{name}.kws").write_text("\n".join(lines) + "\n", encoding="utf-8")
