"""Reads the message that MsgBuilderTest built and tells whether every part came through."""
import sys
from email import message_from_binary_file, policy

with open(sys.argv[1], "rb") as file:
    message = message_from_binary_file(file, policy=policy.default)


def tree(part):
    return [part.get_content_type()] + [tree(child) for child in part.iter_parts()]


parts = [part for part in message.walk() if not part.is_multipart()]
text, html, picture, price, other = parts
checks = {
    "structure": tree(message) == ["multipart/mixed", ["multipart/related", ["multipart/alternative", ["text/plain"], ["text/html"]],
                                                       ["image/png"]], ["application/pdf"], ["application/pdf"]],
    "no defects": not any(part.defects for part in message.walk()),
    "subject": message["subject"] == "Bonjour Zoé",
    "text": text.get_content().rstrip() == "Bonjour Zoé, {inconnu}",
    "html": html.get_content().rstrip().endswith(">" + "x" * 200 + " Zoé </body>\n."),
    "reference": "cid:" + picture["content-id"].strip("<>") in html.get_content(),
    "picture": picture.get_content() == b"\x89PNG\r\n\0\xff",
    "attachment": price.get_filename() == "Prix d'été.pdf" and price.get_content() == b"p" * 100,
    "long name": other.get_filename() == "Prix d'été" + "x" * 80 + " – 2.pdf",
}
failed = [name for name, passed in checks.items() if not passed]
if failed:
    print("not as built:", failed, tree(message), [part.defects for part in message.walk()], repr(html.get_content()[-60:]), price.get_filename())
sys.exit(1 if failed else 0)
