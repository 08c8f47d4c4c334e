"""Makes the templates of messages, "Templates/" of the program and "OnlineTemplates/" of the service, from designs/: each
is a layout in a few elements of our own and a table of texts. They become pages that mail programs show right: tables,
styles on each element, 600 wide, in one column on telephones. designs/README.md describes the elements."""
import csv
import re
from pathlib import Path
from html import escape
from xml.etree import ElementTree

from texts import LANGUAGES

CODES = {"fr": "fr", "us": "en", "de": "de", "es": "es"}
UNSUBSCRIBE = "http://YourUnsubscribeLink"  # the program asks for the real one before it sends, or puts its own there
SITE = "https://www.example.com/"

FONTS = {
    "sans": "Arial,Helvetica,sans-serif",
    "round": "'Trebuchet MS',Inter,Arial,sans-serif",
    "modern": "'Segoe UI',Inter,Roboto,Arial,sans-serif",
    "serif": "'Times New Roman',Times,serif",
    "book": "'Palatino Linotype',Palatino,'Book Antiqua','Times New Roman',serif",
    "poster": "'Arial Black',Inter,Arial,sans-serif",
}

# Any word of a design wraps on a narrow page. Tables that people add have no role: there words and times stay whole, and one
# with many columns moves below the finger, within a page that is no wider for it. Their rules have an element of their own:
# mail programs may drop a whole one for a selector that they don't know.
PAGE = """<!DOCTYPE html>
<html lang="{language}">
<head>
<meta http-equiv="Content-Type" content="text/html; charset=utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<style type="text/css">
td {{ word-break: break-word; }}
@media only screen and (max-width: 620px) {{
  .whole {{ table-layout: fixed; }}
  img {{ max-width: 100%; height: auto !important; }}
  .side {{ padding-left: 20px !important; padding-right: 20px !important; }}
  .column {{ display: block !important; width: 100% !important; box-sizing: border-box !important; }}
  .half {{ width: 47% !important; }}
  .gap {{ display: block !important; width: 100% !important; height: 16px !important; }}
  .title {{ font-size: {small}px !important; line-height: 1.2 !important; }}
}}
</style>
<style type="text/css">
table:not([role]) td, table:not([role]) th {{ word-break: normal; overflow-wrap: break-word; max-width: 520px; }}
@media only screen and (max-width: 620px) {{
  table:not([role]) {{ display: block; width: fit-content !important; max-width: 100% !important; overflow-x: auto; }}
  table:not([role]) td, table:not([role]) th {{ max-width: 200px; }}
  table:not([role]) td:only-child {{ max-width: none; overflow-wrap: anywhere; }}
}}
</style>
</head>
<body bgcolor="{back}" style="margin:0;padding:0;background-color:{back};">
<table class="whole" role="presentation" width="100%" cellpadding="0" cellspacing="0" border="0" bgcolor="{back}">
<tr><td align="center" style="padding:{around};">
<!--[if mso]><table role="presentation" width="600" align="center" cellpadding="0" cellspacing="0" border="0"><tr><td><![endif]-->
<div style="max-width:600px;margin:0 auto;">
<table class="whole" role="presentation" width="100%" cellpadding="0" cellspacing="0" border="0" bgcolor="{paper}" style="background-color:{paper};{frame}">
{rows}</table>
{footer}</div>
<!--[if mso]></td></tr></table><![endif]--></td></tr>
</table>
</body>
</html>
"""


class Page:
    def __init__(self, root, texts, language):
        self.root, self.texts, self.language = root, texts, language
        self.folds = False  # inside columns that telephones show below one another

    def own(self, section):
        """What people type beside the texts that are there looks like them."""
        return f"font-family:{FONTS[self.theme('font', 'sans')]};font-size:16px;line-height:1.55;{self.colours(section)}"

    def colours(self, section):
        """Sections with a colour of their own may be dark: new letters there are as those of the first text."""
        back = section.get("back")
        texts = section.iter("p") if back else ()
        colour = next((text.get("colour") for text in texts if text.get("colour")), self.theme("text"))
        return f"color:{colour};" + (f"background-color:{back};" if back else "")

    def words(self, text):
        """Plain text with the places "{key}" filled; those may hold <b>, and "|" for a line break."""
        def fill(match):
            if match[1] not in self.texts:
                raise KeyError(f"no text {match[1]}")
            return self.texts[match[1]].replace("|", "<br>")
        return re.sub(r"\{(\w+)\}", fill, escape(text or "", quote=False)).strip()

    def theme(self, name, default=""):
        return self.root.get(name, default)

    def font(self, element, role):
        return FONTS[element.get("font", self.theme(role, self.theme("font", "sans")))]

    def text(self, element, size, colour, role="font", bold=False, tag="p"):
        size = int(element.get("size", size))
        height = element.get("line", 1.15 if size > 26 else 1.55)  # without a unit it follows letters that become larger
        style = f"margin:0 0 {element.get('below', 12)}px 0;font-family:{self.font(element, role)};font-size:{size}px;line-height:{height};color:{element.get('colour', colour)};"
        if bold or element.get("bold"):
            style += "font-weight:bold;"
        elif tag != "p":
            style += "font-weight:normal;"
        for name, css in (("spaced", "letter-spacing:{}px;"), ("case", "text-transform:{};"), ("align", "text-align:{};"), ("strike", "text-decoration:line-through;"), ("slant", "font-style:italic;")):
            if element.get(name):
                style += css.format(element.get(name))
        klass = ' class="title"' if size >= 34 else ""
        if size >= 60:
            style += "overflow-wrap:anywhere;"  # a longer word than ours would push a narrow page apart
        words = self.words(element.text)
        if element.get("to"):
            words = f'<a href="{SITE}{element.get("to")}" style="color:{element.get("colour", colour)};{"text-decoration:none;" if element.get("plain") else ""}">{words}</a>'
        return f'<{tag}{klass} style="{style}">{words}</{tag}>\n'

    def draw(self, element):
        return getattr(self, "draw_" + element.tag)(element)

    def inside(self, element):
        return "".join(self.draw(child) for child in element)

    def draw_title(self, element):
        return self.text(element, 30, self.theme("accent"), "titles", element.get("light") is None, "h1")

    def draw_p(self, element):
        return self.text(element, 16, self.theme("text"))

    def draw_small(self, element):
        return self.text(element, 13, self.theme("muted"))

    def draw_button(self, element):
        back, colour = element.get("back", self.theme("accent")), element.get("colour", "#ffffff")
        radius = element.get("radius", self.theme("radius", "6"))
        place = ' align="center"' if element.get("align") == "center" else ""  # beside "left" the text that follows would float
        pad = element.get("pad", "14px 28px")  # Outlook heeds the one on the cell only
        edge = f"border:2px solid {element.get('edge')};" if element.get("edge") else ""
        return (f'<table role="presentation" cellpadding="0" cellspacing="0" border="0"{place} style="margin:{element.get("above", 8)}px {"auto" if element.get("align") == "center" else 0} {element.get("below", 8)}px;">'
                f'<tr><td align="center" bgcolor="{back}" style="background-color:{back};color:{colour};border-radius:{radius}px;{edge}mso-padding-alt:{pad};"><a href="{SITE}{element.get("to", "")}" '
                f'style="display:inline-block;padding:{pad};font-family:{self.font(element, "font")};font-size:{element.get("size", 16)}px;line-height:1.25;font-weight:bold;color:{colour};text-decoration:none;">'
                f'{self.words(element.text)}</a></td></tr></table>\n')

    def draw_picture(self, element):
        width = element.get("width", "600")
        radius = f"border-radius:{element.get('radius')};" if element.get("radius") else ""
        # The file is twice as large as the place, and on telephones a column is as wide as the page.
        most = int(width) * 2 if self.folds else width
        style = f"display:block;width:{width + 'px' if element.get('fixed') else '100%'};max-width:{most}px;height:auto;{radius}"
        if element.get("align") == "center":
            style += "margin:0 auto;"
        style += f"font-family:{self.font(element, 'font')};font-size:14px;line-height:1.4;color:{self.theme('muted')};"  # of the description
        picture = f'<img src="Files/{element.get("file")}.png" width="{width}" alt="" border="0" style="{style}">'
        return f'<div style="margin:0 0 {element.get("below", 0)}px;">{picture}</div>\n'

    def draw_line(self, element):
        return (f'<table role="presentation" width="{element.get("width", "100%")}" align="{element.get("align", "left")}" cellpadding="0" cellspacing="0" border="0" style="margin:{element.get("above", 0)}px {"auto" if element.get("align") == "center" else 0} {element.get("below", 20)}px;"><tr>'
                f'<td height="{element.get("height", 1)}" bgcolor="{element.get("colour", "#dddddd")}" style="font-size:0;line-height:0;">&nbsp;</td></tr></table>\n')

    def draw_columns(self, element):
        """The widths are pixels; what is left lies between the columns."""
        columns = list(element)
        total = int(element.get("width", 520))
        gap = (total - sum(int(column.get("width")) for column in columns)) // max(1, len(columns) - 1)
        cells = []
        self.folds = not element.get("fixed") and not element.get("halves")
        for column in columns:
            back = f' bgcolor="{column.get("back")}"' if column.get("back") else ""
            style = f"width:{column.get('width')}px;padding:{column.get('pad', '0')};"
            style += self.colours(column) if column.get("back") else ""
            style += f"border-radius:{column.get('radius')}px;" if column.get("radius") else ""
            style += f"border:{column.get('border')};" if column.get("border") else ""
            kept = ' class="half"' if element.get("halves") else "" if element.get("fixed") else ' class="column"'
            cells.append(f'<td{kept} width="{column.get("width")}" valign="{column.get("valign", "top")}" align="{column.get("align", "left")}"{back} style="{style}">\n{self.inside(column)}</td>')
        self.folds = False
        folds = "" if element.get("fixed") else ' class="gap"'
        between = f'<td{folds} width="{gap}" style="width:{gap}px;font-size:0;line-height:0;">&nbsp;</td>\n' if gap > 0 else ""
        mirrored = ' dir="rtl"' if element.get("mirrored") else ""
        cells = [cell.replace("<td", '<td dir="ltr"', 1) if mirrored else cell for cell in cells]
        whole = "" if element.get("fixed") or element.get("halves") else ' class="whole"'
        return (f'<table{whole} role="presentation"{mirrored} width="100%" cellpadding="0" cellspacing="0" border="0" style="margin-bottom:{element.get("below", 0)}px;"><tr>\n'
                + between.join(cell + "\n" for cell in cells) + "</tr></table>\n")

    def draw_box(self, element):
        style = f"padding:{element.get('pad', '20px 24px')};border-radius:{element.get('radius', self.theme('radius', '6'))}px;"
        style += self.colours(element) if element.get("back") else ""
        style += f"border:{element.get('border')};" if element.get("border") else ""
        return (f'<table class="whole" role="presentation" width="100%" cellpadding="0" cellspacing="0" border="0" style="margin-bottom:{element.get("below", 0)}px;"><tr>'
                f'<td align="{element.get("align", "left")}" bgcolor="{element.get("back", "")}" style="{style}">\n{self.inside(element)}</td></tr></table>\n')

    def draw_row(self, element):
        pad, back = element.get("pad", "32px 40px"), element.get("back")
        colour = f' bgcolor="{back}"' if back else ""
        style = f"padding:{pad};{self.own(element)}"
        klass = "" if pad == "0" else ' class="side"'
        return f'<tr><td{klass} align="{element.get("align", "left")}"{colour} style="{style}">\n{self.inside(element)}</td></tr>\n'

    def footer(self):
        muted, font = self.theme("under", self.theme("muted")), FONTS[self.theme("font", "sans")]
        return ('<table class="whole" role="presentation" width="100%" cellpadding="0" cellspacing="0" border="0"><tr>'
                f'<td class="side" align="center" style="padding:24px 40px;font-family:{font};font-size:13px;line-height:1.55;color:{muted};">'
                f'{self.words("{address}")}<br>{self.words("{why}")}<br><a href="{UNSUBSCRIBE}" style="color:{muted};">{self.words("{unsubscribe}")}</a></td></tr></table>\n')

    def html(self):
        radius = self.theme("round")
        frame = f"border-radius:{radius}px;overflow:hidden;" if radius else ""
        frame += f"border:{self.theme('frame')};" if self.theme("frame") else ""
        return PAGE.format(language=CODES[self.language], back=self.theme("back"), paper=self.theme("paper", "#ffffff"), around=self.theme("around", "24px 8px"), frame=frame,
                           small=self.theme("small", "30"), rows=self.inside(self.root), footer=self.footer())


def read_table(path):
    with open(path, encoding="utf-8", newline="") as file:
        rows = [row for row in csv.reader(file, delimiter="\t", quoting=csv.QUOTE_NONE) if row]
    for row in rows:
        if len(row) != 1 + len(LANGUAGES) or not all(row):
            raise ValueError(f"{path}: {row[0]}: a text in each language is wanted")
    return {row[0]: dict(zip(LANGUAGES, row[1:])) for row in rows}


def split_table(path):
    """The texts, and among them those that are invented: their keys begin with "!"."""
    table = read_table(path)
    invented = [text for key, row in table.items() if key[0] == "!" for text in row.values()]
    return {key.lstrip("!"): row for key, row in table.items()}, invented


def message_templates(designs):
    """The path below the assets and the bytes of each page, and of the list of all invented texts."""
    common, invented = split_table(designs / "common.tsv")
    for layout in sorted(designs.rglob("page.xml")):
        folder = layout.parent
        own, its_invented = split_table(folder / "texts.tsv")
        texts, invented = {**common, **own}, invented + its_invented
        root = ElementTree.parse(layout).getroot()
        for language in LANGUAGES:
            words = {key: text[language] for key, text in texts.items()}
            try:
                html = Page(root, words, language).html()
            except KeyError as error:
                raise ValueError(f"{layout}: {error.args[0]}") from None
            yield folder.relative_to(designs) / f"{language}_{folder.name}.html", html.encode()
    # Who has put their name before the address may still have the address.
    invented += [row["address"].removeprefix(row["company"] + ", ") for row in (
        {key: common[key][language] for key in ("address", "company")} for language in LANGUAGES)]
    parts = {part.strip(" ,.") for text in invented for part in re.split(r"[|]|</?b>", text)}
    yield Path("Invented.txt"), "".join(f"{part}\n" for part in sorted(parts) if len(part) > 2).encode()
