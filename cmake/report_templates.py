"""Writes the RTF templates of the report's pages, "Loc/trktpl/*.rtf": a form for word processors, and a simple one whose
names begin with "_". Markers between "<%" and "%>" are filled by src/reports/statistics; groups such as "{\\*\\LineStart}"
bound what it takes out, repeats or removes. Word processors leave both alone."""

TEXT_WIDTH = 9638  # twentieths of a point: A4 without margins of 2 cm
COLOURS = ((30, 36, 50), (92, 102, 120), (219, 220, 227), (239, 240, 244))
TEXT, MUTED, LINE, PANEL = range(1, 5)


def mark(name):
    return rf"{{\*\{name}}}"


def text(key):
    return f"<%{key}%>"


class Form:
    """One of the two forms. Simple readers get neither colours nor shaded cells."""

    def __init__(self, simple):
        self.simple = simple

    def colour(self, index):
        return "" if self.simple else rf"\cf{index}"

    def heading(self, content):
        return rf"\pard\sb0\sa80{self.colour(TEXT)}\b\fs36 {content}\b0\par" + "\n"

    def section(self, key):
        return rf"\pard\keepn\sb280\sa80{self.colour(TEXT)}\b\fs24 {text(key)}\b0\par" + "\n"

    def note(self, key):
        return rf"\pard\sb160\sa0{self.colour(MUTED)}\fs18 {text(key)}\par" + "\n"

    def picture(self, name):
        return rf"\pard\sb120\sa120\qc {text(name)}\par" + "\n"

    def row(self, cells, widths, *, head=False, size=20, align=("l",), gap=80):
        """`align` holds a letter for each cell; the last one holds for all that follow."""
        lines = [rf"\trowd\trgaph{gap}\trkeep" + (r"\trhdr" if head else "")]
        edge = 0
        for width in widths:
            edge += width
            if self.simple:
                border = "".join(rf"\clbrdr{side}\brdrs\brdrw10" for side in "tlbr")
            else:
                border = rf"\clbrdrb\brdrs\brdrw10\brdrcf{LINE}" + (rf"\clcbpat{PANEL}" if head else "")
            lines.append(rf"{border}\clvertalc\cellx{edge}")
        for i, cell in enumerate(cells):
            weight = r"\b " if head else " "
            lines.append(rf"\pard\intbl\sb40\sa40\q{align[min(i, len(align) - 1)]}{self.colour(TEXT)}\fs{size}{weight}"
                         rf"{cell}" + (r"\b0" if head else "") + r"\cell")
        return "\n".join(lines) + "\n\\row\n"

    def information(self, whole):
        """Which campaign it is about. `whole` is taken out as one block, else row by row."""
        rows = {"RowCmpName": ("qsReportCampaign", "CAMPAIGN_NAME"), "RowStartDate": ("qsReportSentOn", "CAMPAIGN_START_DATE")}
        rest = {"RowExportDate": ("qsReportMadeOn", "EXPORT_DATE"), "RowAppName": ("qsReportMadeWith", "APPLICATION_NAME")}
        rows |= dict(reversed(rest.items())) if self.simple else rest
        table = "".join(mark(name) + "\n" + self.row((text(key), text(value)), (2600, TEXT_WIDTH - 2600)) + mark("RowEnd") + "\n"
                        for name, (key, value) in rows.items())
        return mark("TableInfos") + table + "\\pard\\par\n" + mark("TableInfosEnd") if whole else table

    def values(self, rows, unless=""):
        """Texts with a number, and perhaps what share of all people that is. Rows that only some campaigns know stand
        between marks with the name `unless`."""
        widths = (4438, 1800, 3400)
        table = "".join(self.row((text(key), *(text(value) if value else "" for value in values)), widths, align="lrr")
                        for key, *values in rows)
        return mark(unless + "Start") + table + mark(unless + "End") + "\n" if unless else table

    def hits(self, letter):
        """The tables by hours and by days, of which a page keeps one."""
        def half(first):
            hours, widths = range(first, first + 12), [TEXT_WIDTH // 12] * 12
            return (self.row([f"+{hour}h" if hour else "0h" for hour in hours], widths, head=True, size=16, align="r", gap=40)
                    + self.row([text(f"{letter}D{hour}") for hour in hours], widths, size=16, align="r", gap=40))
        days = (mark("TableDay") + "\n" + mark("LineDayStart")
                + rf"\pard\keepn\sb120\sa40{self.colour(TEXT)}\b\fs20 {text(letter + 'DDef')}\b0\par" + "\n" + half(0) + half(12)
                + mark("LineDayEnd") + mark("LineDayInsert") + "\n\\pard\\par\n" + mark("TableDayEnd") + "\n")
        week_widths = (2638, *[1000] * 7)
        weeks = (mark("TableWeek") + "\n" + mark("LineHeadTabStart")
                 + self.row((text("qsReportHrdWeeksDays"), *(text(f"J{day}") for day in range(1, 8))), week_widths, head=True, align="lr")
                 + mark("LineHeadTabEnd") + mark("LineHeadTabInsert") + "\n" + mark("LineWeekStart")
                 + self.row((text(f"{letter}WDef"), *(text(f"{letter}W{day}") for day in range(1, 8))), week_widths, align="lr")
                 + mark("LineWeekEnd") + mark("LineWeekInsert") + "\n\\pard\\par\n" + mark("TableWeekEnd") + "\n")
        return self.section("qsReportByTime") + days + weeks

    def links(self, head, cells, widths):
        return (self.row([text(key) for key in head], widths, head=True, align="lr")
                + mark("LineStart") + self.row(cells, widths, align="lr") + mark("LineEnd")
                + mark("LineInsert") + "\n\\pard\\par\n")

    def page(self, content):
        colours = "".join(rf"\red{r}\green{g}\blue{b};" for r, g, b in COLOURS)
        return (r"{\rtf1\ansi\ansicpg1252\deff0\uc1{\fonttbl{\f0\fswiss\fcharset0 Arial;}}{\colortbl;" + colours + "}\n"
                r"\paperw11906\paperh16838\margl1134\margr1134\margt1134\margb1134\f0\fs20" + "\n"
                + mark("PageBegin") + "\n" + content + mark("PageEnd") + "\n" + mark("PageInsert") + "\n}\n")

    def pages(self):
        yield "global", self.page(
            self.heading(text("qsReportPageGlobal")) + self.information(False) + self.section("qsReportFigures")
            + self.values((
                ("qsReportSent", "CAMPAIGN_EMAIL_COUNT", ""),
                ("qsReportOpeners", "OPEN_DISTINCT_COUNT", "OPENERS_SHARE"),
                ("qsReportClickers", "CLICK_DISTINCT_COUNT", "CLICKERS_SHARE"),
                ("qsReportUnsubscribed", "CAMPAIGN_UNSUBSCRIBE_COUNT", "UNSUBSCRIBED_SHARE")))
            + self.values((("qsReportDelivered", "CAMPAIGN_SUCCESSFULLY_COUNT", ""),), "DELIVERY")
            + self.values((("qsReportBounced", "CAMPAIGN_NPAI_COUNT", "NPAI_SHARE"),), "NPAI")
            + self.values((("qsReportComplaints", "CAMPAIGN_ABUSES_COUNT", "ABUSES_SHARE"),), "ABUSES")
            + self.values((
                ("qsReportAllOpens", "OPEN_TOTAL_COUNT", ""),
                ("qsReportAllClicks", "CLICK_TOTAL_COUNT", ""),
                ("qsReportReaction", "REACT_RATIO", "")))
            + self.note("PERIOD_NOTE")
            + self.picture("RECAP_GRAPHIC")
            + mark("Delete4Multipages") + self.note("qsReportOpensNote") + mark("End") + "\n")
        for name, title, letter, graphic, share, rows in (
                ("clicks", "qsReportPageClicks", "C", "CLICK_GRAPHIC",
                 ("qsReportOfDeliveredClickers", "CLICK_DISTINCT_SUCCESS_RATIO", ""), (
                     ("qsReportSent", "CAMPAIGN_EMAIL_COUNT", ""),
                     ("qsReportClickers", "CLICK_DISTINCT_COUNT", "CLICKERS_SHARE"),
                     ("qsReportAllClicks", "CLICK_TOTAL_COUNT", ""),
                     ("qsReportReaction", "REACT_RATIO", ""),
                     ("qsReportClicksEach", "AVERAGE_CLICK_RECIPIENT", ""))),
                ("opens", "qsReportPageOpens", "O", "OPEN_GRAPHIC",
                 ("qsReportOfDeliveredOpeners", "OPEN_DISTINCT_SUCCESS_RATIO", ""), (
                     ("qsReportSent", "CAMPAIGN_EMAIL_COUNT", ""),
                     ("qsReportOpeners", "OPEN_DISTINCT_COUNT", "OPENERS_SHARE"),
                     ("qsReportAllOpens", "OPEN_TOTAL_COUNT", ""),
                     ("qsReportOpensEach", "AVERAGE_OPEN_RECIPIENT", "")))):
            note = self.note("qsReportOpensNote") if name == "opens" else ""
            yield name, self.page(self.heading(text(title)) + self.information(False) + self.section("qsReportFigures")
                                  + self.values(rows)
                                  + self.values((("qsReportDelivered", "CAMPAIGN_SUCCESSFULLY_COUNT", ""), share), "DELIVERY")
                                  + self.note("PERIOD_NOTE") + self.picture(graphic) + self.hits(letter) + note)
        yield "links", self.page(
            self.heading(text("qsReportPageLinks")) + self.information(True)
            + self.links(("qsReportLink", "qsReportAllClicks", "qsReportClickers"),
                         (text("LINK_URL") + r"\line{\fs16" + self.colour(MUTED) + " " + text("LINK_ADDRESS") + "}",
                          text("LINK_CUMULATED"), text("LINK_DISTINCT")), (5638, 1800, 2200))
            + self.note("PERIOD_NOTE")
            + self.picture("LINK_GRAPHIC") + self.section("qsReportHotZones") + self.picture("HOTZONE_GRAPHIC"))
        yield "linkslist", self.page(
            self.heading(text("qsTrackedLinksList")) + self.information(True)
            + self.links(("qsReportLink", "qsReportNumber", "qsReportHits"),
                         (text("LINK_URL"), text("LINK_NUM"), text("LINK_EVENTS")), (7038, 1000, 1600))
            + self.note("qsReportSinceFirst"))


def templates():
    """Names of files with their content."""
    for simple in (False, True):
        for name, content in Form(simple).pages():
            yield ("_" if simple else "") + name + ".rtf", content
