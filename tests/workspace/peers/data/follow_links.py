"""Reads messages as a mail program does, follows all their links as a person does, and tells where each led:

message TAB link TAB status TAB address of the page, or the text of a page of the online service

follow_links.py FOLDER SERVICE     the messages are 0.eml, 1.eml ...; only the service at the address is visited
"""
import concurrent.futures
import email
import html.parser
import http.client
import os
import re
import sys
import urllib.parse
from email import policy

folder, service = sys.argv[1:]


class Links(html.parser.HTMLParser):
    """Links bear the name that stands in their id."""
    def __init__(self):
        super().__init__()
        self.found = []

    def handle_starttag(self, tag, attributes):
        attributes = dict(attributes)
        if tag in ("a", "area"):
            self.found.append((attributes["id"], attributes["href"]))
        if tag == "img":
            self.found.append(("picture", attributes["src"]))


class Visitor:
    def __init__(self):
        self.connection = http.client.HTTPConnection(service.removeprefix("http://"))

    def ask(self, method, address):
        """Status, and the next address or the body."""
        address = address.strip().replace(" ", "%20")
        if not address.startswith(service + "/"):
            return 0, address
        for _ in range(3):  # the service ends idle connections
            try:
                self.connection.request(method, address.removeprefix(service))
                answer = self.connection.getresponse()
                break
            except (http.client.HTTPException, ConnectionError):
                self.connection.close()
        body = answer.read()
        if answer.status in (301, 302, 303, 307):
            return answer.status, answer.headers["Location"]
        return answer.status, body.decode("latin-1" if body.startswith(b"GIF") else "utf-8")

    def follow(self, address):
        status, found = self.ask("GET", address)
        if status == 302 and found.startswith(service):
            status, found = self.ask("GET", found)
        if form := re.search('<form method="post" action="([^"]*)"', found):
            status, found = self.ask("POST", urllib.parse.urljoin(address, html.unescape(form[1])))
        if status != 200:
            return status, found
        text = re.sub("<(style|title).*?</\\1>|<[^>]*>", " ", found, flags=re.S)
        return status, "GIF" if found.startswith("GIF") else html.unescape(" ".join(text.split()))


def read(numbers):
    visitor, lines = Visitor(), []
    for number in numbers:
        with open(f"{folder}/{number}.eml", "rb") as file:
            message = email.message_from_binary_file(file, policy=policy.default)
        links = Links()
        links.feed(message.get_body(("html",)).get_content())
        if header := message["List-Unsubscribe"]:
            links.found.append(("header", "".join(header.split()).strip("<>")))
        for name, address in links.found:
            status, found = visitor.follow(address)
            lines.append(f"{number}\t{name}\t{status}\t{found}")
    return lines


count = len(os.listdir(folder))
if count < 1000:
    print("\n".join(read(range(count))))
else:
    parts = 4
    with concurrent.futures.ProcessPoolExecutor(parts) as readers:
        for lines in readers.map(read, [range(first, count, parts) for first in range(parts)]):
            print("\n".join(lines))
