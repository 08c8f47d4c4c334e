/*
 * Builds RTF documents by filling templates in which named marks enclose the parts to repeat, move
 * or delete. TPageExport makes one page: it reads the template, removes what doesn't apply, takes
 * out the sample row of the table, fills the remaining markers, and puts the finished rows in at
 * their mark. ExportPages makes its pages the same way and inserts the bodies of the later ones
 * into the first. The texts are changed in place, so the order of the steps matters.
 */
#include "reports/statistics/ReportDocument.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "reports/statistics/RtfText.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/Strings.h"

namespace {

// A group that begins with \* is skipped by RTF readers that don't know its name, so marks that
// stay in the document don't show.
std::string Mark(std::string_view name) { return "{\\*\\" + std::string(name) + "}"; }

/// Takes the block between two marks out of the text, and the marks out of the block.
std::string TakeBlock(std::string &text, std::string_view start, std::string_view end) {
  std::string block = GetIn(text, Mark(start), Mark(end), true);
  DeleteFirstPositioningTag(block, Mark(start));
  DeleteFirstPositioningTag(block, Mark(end));
  return block;
}

// The mark goes after the content is in, since it is what shows the place.
void PutInPlace(std::string &text, std::string_view mark, std::string_view content) {
  AddTextBefore(text, Mark(mark), content);
  DeleteFirstPositioningTag(text, Mark(mark));
}

/// A break in a paragraph of its own would leave an empty page behind a full one.
std::string OnNewPage(std::string page) {
  // \pard resets the properties of a paragraph, so \pagebb has to follow it: "\pard\qc" becomes
  // "\pard\pagebb\qc". A page without \pard stays as it is.
  constexpr std::string_view Paragraph = "\\pard";
  const size_t first = page.find(Paragraph);
  return first == page.npos ? page : page.insert(first + Paragraph.size(), "\\pagebb");
}

// Fills one copy of the sample row. Values pass through RtfText here, so callers give plain text;
// a name without a value leaves its marker in the row.
std::string FillRow(const std::string &row,
                    const std::function<std::optional<std::string>(std::string_view)> &valueOf) {
  return ParseTemplate(row, [&](const std::string &name, const std::vector<std::string> &) {
    const auto value = valueOf(name);
    return value ? RtfText(*value) : std::optional<std::string>();
  });
}

class TPageExport {
public:
  TPageExport(const TTrackingReport &report, const TDocumentPage &page, const TReportPainter &painter)
      : report_(report), page_(page), period_(ChartPeriods.at(page.Period)), painter_(painter) {}

  std::string Run(RtfForm form, bool alone) {
    std::string file = ExtractFilenameNoExt(TTrackingReport::FileOf(page_.Page)) + ".rtf";
    if (form == RtfForm::Simple) file = "_" + file;
    std::string text = ReadFile(report_.Setup().TemplatePath + file);
    if (!alone) DeleteInformation(text, form);
    DeleteUnknown(text);
    const bool hasHits = page_.Page == ReportPage::Clicks || page_.Page == ReportPage::Opens;
    // The rows are taken out and filled before the rest of the text is parsed and put back only
    // afterwards. So the general values don't touch the row's markers, and a link title that
    // happens to contain "<%" isn't parsed again.
    const std::string rows = hasHits ? TakeHitRows(text) : TakeLinkRows(text);
    text = ParseTemplate(text, [&](const std::string &name, const auto &) { return ValueOf(name); });
    PutInPlace(text, !hasHits ? "LineInsert" : period_.IsHourly() ? "LineDayInsert" : "LineWeekInsert", rows);
    return text;
  }

private:
  static void DeleteInformation(std::string &text, RtfForm form) {
    DeleteIn(text, Mark("TableInfos"), Mark("TableInfosEnd"));
    const std::vector<const char *> rows =
        form == RtfForm::Simple ? std::vector{"RowCmpName", "RowStartDate", "RowAppName", "RowExportDate"}
                                : std::vector{"RowCmpName", "RowStartDate", "RowExportDate", "RowAppName"};
    // The rows share the end mark RowEnd and are told apart by their start marks alone.
    for (const char *row : rows) DeleteIn(text, Mark(row), Mark("RowEnd"));
  }

  /// Rows of what nobody knows of this campaign.
  void DeleteUnknown(std::string &text) const {
    // The value is read without a test for its presence, so the report has to know
    // DELIVERY_VISIBLE, NPAI_VISIBLE and ABUSES_VISIBLE. Only the exact text "false" removes a
    // row.
    for (const char *row : {"DELIVERY", "NPAI", "ABUSES"})
      if (report_.GetVariableValue(row + std::string("_VISIBLE"), {})->Text == "false")
        DeleteIn(text, Mark(row + std::string("Start")), Mark(row + std::string("End")));
  }

  // Asks three sources in turn: the pictures, the variables of the report, and the texts of the
  // template; the first that knows the name wins. Values whose form isn't Plain go in unchanged,
  // the others through RtfText. If none knows it, the marker stays.
  std::optional<std::string> ValueOf(const std::string &name) const {
    using TResult = std::optional<std::string>;
    if (const std::string picture = PictureOf(name); !picture.empty())
      return TResult(Bitmap2RTF(painter_.Read(report_.Setup().OutputPath + picture)));
    if (const auto value = report_.GetVariableValue(name, {}))
      return TResult(value->Form == TTrackingReport::TValue::Plain ? RtfText(value->Text) : value->Text);
    const auto own = TextOfTemplate(name);
    return own ? RtfText(*own) : TResult();
  }
  std::string PictureOf(std::string_view name) const {
    if (EqualNoCase(name, "RECAP_GRAPHIC")) return BoardName(period_);
    if (EqualNoCase(name, "CLICK_GRAPHIC")) return ChartName(ChartKind::Clicks, period_);
    if (EqualNoCase(name, "OPEN_GRAPHIC")) return ChartName(ChartKind::Opens, period_);
    if (EqualNoCase(name, "LINK_GRAPHIC")) return "LinkPie";
    return EqualNoCase(name, "HOTZONE_GRAPHIC") ? "HotZones" : "";
  }

  /// Of the two tables, by hours and by days, the one that doesn't fit the period goes.
  std::string TakeHitRows(std::string &text) const {
    const bool isHourly = period_.IsHourly();
    // The marks named "Day" belong to the table with a row for 24 hours, those named "Week" to the
    // one with a row for seven days. The sample row is taken from the table that stays.
    const std::string row =
        isHourly ? TakeBlock(text, "LineDayStart", "LineDayEnd") : TakeBlock(text, "LineWeekStart", "LineWeekEnd");
    if (isHourly) DeleteIn(text, Mark("TableWeek"), Mark("TableWeekEnd"));
    else {
      const std::string head = TakeBlock(text, "LineHeadTabStart", "LineHeadTabEnd");
      PutInPlace(text, "LineHeadTabInsert", FillRow(head, [&](std::string_view name) { return WeekDay(name); }));
      DeleteIn(text, Mark("TableDay"), Mark("TableDayEnd"));
    }
    const ChartKind kind = page_.Page == ReportPage::Clicks ? ChartKind::Clicks : ChartKind::Opens;
    // Markers in the row are made of C or O, D or W, and a number or "Def": CD0 to CD23 for clicks
    // by the hour, OW1 to OW7 for opens by the day.
    const std::string prefix = std::string(kind == ChartKind::Clicks ? "C" : "O") + (isHourly ? "D" : "W");
    const int64_t first = isHourly ? 0 : 1; // the number of the first value's place
    std::string rows;
    for (const TReportFigures::TRow &values : report_.Figures().Rows(kind, period_))
      rows += FillRow(row, [&](std::string_view name) -> std::optional<std::string> {
        if (!BeginsNoCase(name, prefix)) return {};
        if (EqualNoCase(name.substr(2), "Def")) return values.Label;
        // CW3 gives 3 - 1 = 2, the third value. A number below the first turns into a huge one as
        // size_t, so the one comparison covers both ends, and places that a short last row lacks
        // show "/".
        const auto place = static_cast<size_t>(converttoint(name.substr(2)) - first);
        return place < values.Values.size() ? NumberText(values.Values[place]) : "/";
      });
    return rows;
  }
  /// "J1" to "J7"
  std::optional<std::string> WeekDay(std::string_view name) const {
    const int64_t place = name.size() == 2 && BeginsNoCase(name, "J") ? converttoint(name.substr(1)) : 0;
    if (place < 1 || place > 7) return {};
    const int first = report_.Setup().FirstDate.Fields().dayOfWeek;
    // J1 is the weekday of the first date, and the others follow round the week. With a first day
    // of 6, J3 gives (5 + 2) % 7 + 1 = 1.
    return Loc("DayNameAbr_" + std::to_string((first - 1 + place - 1) % 7 + 1));
  }

  std::string TakeLinkRows(std::string &text) const {
    // Taken out for each page without hits, even one that fills no rows, so that the sample row
    // doesn't stay in the document.
    const std::string row = TakeBlock(text, "LineStart", "LineEnd");
    std::string rows;
    if (page_.Page == ReportPage::LinksList)
      for (const TLinkResult &link : report_.Setup().LinksList)
        rows += FillRow(row, [&](std::string_view name) -> std::optional<std::string> {
          if (EqualNoCase(name, "LINK_URL")) return link.Title();
          if (EqualNoCase(name, "LINK_EVENTS")) return NumberText(link.Hits);
          if (!EqualNoCase(name, "LINK_NUM")) return {};
          // Other kinds get an empty text rather than no value: that clears the marker, where no
          // value would leave it standing.
          return link.Kind == LinkKind::Link ? std::to_string(link.Number) : "";
        });
    if (page_.Page != ReportPage::Links) return rows;
    const TReportFigures &figures = report_.Figures();
    // The order is that of LinksByClicks, and i is an index into both the links and their counts.
    // Kinds other than ordinary links and the unsubscribing one get no row.
    for (const size_t i : figures.LinksByClicks())
      if (const LinkKind kind = figures.Links[i].Kind; kind == LinkKind::Link || kind == LinkKind::Unsubscribe)
        rows += FillRow(row, [&](std::string_view name) -> std::optional<std::string> {
          if (EqualNoCase(name, "LINK_URL")) return figures.Links[i].Title();
          if (EqualNoCase(name, "LINK_ADDRESS")) return figures.Links[i].Short + figures.Links[i].Note;
          if (EqualNoCase(name, "LINK_CUMULATED")) return NumberText(figures.Counts.Links[i].Hits);
          if (EqualNoCase(name, "LINK_DISTINCT")) return NumberText(figures.Counts.Links[i].People);
          return {};
        });
    return rows;
  }

  // Report and painter are only referred to and must outlive this object, which lives for a single
  // call of ExportPage.
  const TTrackingReport &report_;
  TDocumentPage page_;
  TChartPeriod period_;
  const TReportPainter &painter_;
};

} // namespace

std::string ExportPage(const TTrackingReport &report, const TDocumentPage &page, RtfForm form,
                       const TReportPainter &painter, bool alone) {
  return TPageExport(report, page, painter).Run(form, alone);
}

std::string ExportPages(const TTrackingReport &report, const std::vector<TDocumentPage> &pages, RtfForm form,
                        const TReportPainter &painter, TProgress &progress) {
  std::string document;
  const auto total = static_cast<int64_t>(pages.size());
  for (int64_t done = 0; done < total; ++done) {
    // A refusal by the progress ends the whole export with EAbort; the pages made so far are lost.
    if (!progress.Step(done, total)) throw EAbort();
    std::string page = ExportPage(report, pages[static_cast<size_t>(done)], form, painter, done == 0);
    if (done == 0) {
      document = std::move(page);
      continue;
    }
    // Reached only from the second page on, so a document of one page keeps this part.
    DeleteIn(document, Mark("Delete4Multipages"), Mark("End"));
    // The mark PageInsert stays in the document and each page goes in before it, which keeps the
    // pages in order. Only what lies between PageBegin and PageEnd is taken over; for everything
    // outside, the first page serves all.
    AddTextBefore(document, Mark("PageInsert"),
                  "\r\n" + OnNewPage(GetIn(page, Mark("PageBegin"), Mark("PageEnd"), false)));
  }
  return document;
}
