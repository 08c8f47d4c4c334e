/*
 * Counts the hits of a campaign and turns them into HTML pages, chart pictures and the small frame
 * pages that show a chart with its table. The constructor takes the setup, AnalyzeHits fills
 * figures_, and the const methods after it only read both. Initialize has to come before
 * BuildPage, because it deletes the pages and pictures in the output folder. Every page goes
 * through Expand, which answers the markers of a template from the figures, the setup, the
 * language texts and a TPageState that lives for that page alone.
 */
#include "reports/statistics/TrackingReport.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "reports/Unsubscribed.h"
#include "session/Session.h"
#include "shared/Entities.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>
#include <cstdio>

namespace {

constexpr uint32_t ClicksColour = 0xFF680E, OpensColour = 0x0079D5;
constexpr const char *White = "#FFFFFF", *EvenRow = "TABLE_EVEN_ROW", *OddRow = "TABLE_ODD_ROW";
constexpr std::string_view ColourNames[] = {
    "PIE_FIRST_COLOR",   "PIE_LAST_COLOR", "TABLE_BORDER", "TABLE_HEADER_BACKGROUND",
    "TABLE_HEADER_FONT", EvenRow,          OddRow};

// Rows count from 0, so the first has the even colour. Without a setting from the template, rows
// are white.
std::string RowColour(const TTrackingReport::TPageState &state, size_t row) {
  const auto colour = state.Colours.find(row % 2 == 0 ? EvenRow : OddRow);
  return colour == state.Colours.end() ? White : colour->second;
}

/// Gives what stands in the page in its place: nothing when it went well.
std::string SetColour(const std::vector<std::string> &parameters, TTrackingReport::TPageState &state) {
  // The value needs two characters at least, so a lone "#" or a single digit also ends here.
  if (parameters.size() < 2 || parameters[1].size() < 2) return "#EMPTY#";
  const std::string name = Trim(parameters[0]);
  if (std::ranges::find(ColourNames, name) == std::end(ColourNames)) return StringToHtml(name);
  const std::string &value = parameters[1];
  const bool isHex = value[0] == '#';
  const char *const begin = value.data() + isHex, *const end = value.data() + value.size();
  uint32_t colour = 0;
  // The number must fill the whole value: "#0079D5" is read as hexadecimal, "255" as decimal and
  // stored as "#0000FF", while "12px" is refused and shown in the page.
  if (const auto [at, error] = std::from_chars(begin, end, colour, isHex ? 16 : 10); error != std::errc() || at != end)
    return StringToHtml(isHex ? "$" + value.substr(1) : value);
  // Holds "#", six digits and the closing zero. The mask cuts larger numbers down to the six
  // digits.
  char text[8];
  std::snprintf(text, sizeof text, "#%06X", colour & 0xFFFFFF);
  state.Colours[name] = text;
  return "";
}

/// The key between "<title>" and "</title>"; empty without one.
std::string_view TitleKey(std::string_view page) {
  // The result points into the page, which must outlive it and stay unchanged while it is used.
  constexpr std::string_view Begin = "<title>";
  const size_t begin = PosFromNoCase(Begin, page), end = PosFromNoCase("</title>", page);
  return begin == page.npos || end == page.npos || end < begin
             ? ""
             : page.substr(begin + Begin.size(), end - begin - Begin.size());
}

// Months are asked before weeks, so a period that counts as whole months is named by them. One
// month or one week has a sentence of its own without a number.
std::string TitleOfChart(const std::string &word, const TChartPeriod &period) {
  if (period.IsHourly()) return LocFormat("qsReportHoursChartTitle", word, period.Hours);
  if (period.Months() == 1) return LocFormat("qsReportFirstMonthChartTitle", word);
  if (period.Months() > 1) return LocFormat("qsReportMonthsChartTitle", word, period.Months());
  if (period.Weeks() == 1) return LocFormat("qsReportFirstWeekChartTitle", word);
  return LocFormat("qsReportWeeksChartTitle", word, period.Weeks());
}

} // namespace

// Initialize clears old charts by the masks "click_*" and "open_*", so a changed beginning has to
// be changed there too.
std::string ChartName(ChartKind kind, const TChartPeriod &period) {
  return (kind == ChartKind::Clicks ? "click_" : "open_") + period.Name();
}

// The prefix keeps misspelt variables from being looked up as texts: without "qs" in front, the
// marker stays visible in the page.
std::optional<std::string> TextOfTemplate(const std::string &name) {
  if (!BeginsNoCase(name, "qs")) return {};
  return Loc(name);
}

std::string ReportTemplates() { return AssetsFolder() + "Loc/trktpl/"; }

TTrackingReport::TTrackingReport(TReportSetup setup) : setup_(std::move(setup)) {
  // Counts.Links is read by the same index as this list in BuildLinkPie and LinkTable, so its
  // order mustn't change after the hits are counted.
  figures_.Links = setup_.Links;
  // Without a known date the period stays as it is by default until AnalyzeHits.
  if (setup_.FirstDate) figures_.Period = TReportPeriod(setup_.FirstDate);
}

// Both lists of links come from one call of LinksOf, so they describe the same state. NPAI and
// Abuses keep their defaults; whoever knows them sets them before the report is made, as the
// report gives its setup out only for reading.
TReportSetup SetupOf(TSession &session) {
  const TCampaign &campaign = session.Campaign;
  const std::vector<TLinkResult> links = LinksOf(session);
  const TRecord *record = campaign.LetterRecord();
  return {.ResultsFile = campaign.Folder + CampaignFile::TrackingResults,
          .TemplatePath = ReportTemplates(),
          .OutputPath = campaign.Folder + CampaignFolder::Tracking + "Report/",
          .CampaignName = campaign.Name(),
          .LinksList = links,
          .Links = ActiveHits(links, campaign.Content.Links),
          .FirstDate = FirstSending(campaign.Preferences),
          .CampaignEmailCount = campaign.ReachedCount(),
          .People = record ? record->CopyPeople() : nullptr,
          .Unsubscribing = UnsubscribeJudgeOf(session),
          .IsRouted = campaign.Preferences.Routing.Use};
}

// The run

void TTrackingReport::Initialize() const {
  // The folder is made first, so that the search for old files and the later writing have a place
  // to work on.
  ForcePath(setup_.OutputPath);
  for (const char *mask : {"global.htm", "clicks.htm", "opens.htm", "links.htm", "click_*", "open_*", "board_*",
                           "LinkPie.*", "HotZones.*"})
    for (const std::string &file : GetFiles(setup_.OutputPath, mask)) DeleteFile(file);
  ForcePath(setup_.OutputPath + "Images/");
  CopyPath(setup_.OutputPath + "Images/", setup_.TemplatePath + "Images/");
}

void TTrackingReport::AnalyzeHits(TProgress &progress) {
  figures_.Counts = CountHits(setup_.ResultsFile, figures_.Links, figures_.Period, setup_.CampaignEmailCount, progress,
                              setup_.Unsubscribing, setup_.People.get());
  // Taken back from the period, so that CAMPAIGN_START_DATE names the day the figures start from
  // even when the setup had none.
  setup_.FirstDate = figures_.Period.FirstDate();
}

void TTrackingReport::BuildPage(ReportPage page, const TReportPainter &painter) const {
  // Only the page of openings shows openings; the others take clicks, which matters just for
  // markers that depend on the kind.
  TPageState state{.Kind = page == ReportPage::Opens ? ChartKind::Opens : ChartKind::Clicks};
  // The page is written before its charts, so a missing template throws before anything is drawn.
  WriteFile(GetHtmlPage(page), Expand(ReadFile(setup_.TemplatePath + FileOf(page)), state));
  switch (page) {
  case ReportPage::Global: return BuildBoardChart(painter);
  case ReportPage::Links: return BuildLinkPie(painter);
  case ReportPage::LinksList: return;
  default: BuildCharts(state.Kind, painter); return BuildChartFrames(state.Kind);
  }
}

// Both curves share the labels of the clicks, which fits because the two series are asked for the
// same period.
void TTrackingReport::BuildBoardChart(const TReportPainter &painter) const {
  for (const TChartPeriod &period : ChartPeriods) {
    auto clicks = figures_.Series(ChartKind::Clicks, period);
    painter.Draw(
        {.Title = TitleOfChart(Loc("qsReportEvents"), period),
         .LeftTitle = Loc("qsReportLeftAxisBoardGraphe"),
         .Labels = std::move(clicks.Labels),
         .Series = {{Loc("qsReportBoardClicTitle"), ClicksColour, std::move(clicks.Values)},
                    {Loc("qsReportBoardOpenTitle"), OpensColour, figures_.Series(ChartKind::Opens, period).Values}}},
        setup_.OutputPath + BoardName(period));
  }
}

void TTrackingReport::BuildCharts(ChartKind kind, const TReportPainter &painter) const {
  const bool isClicks = kind == ChartKind::Clicks;
  const std::string word = Loc(isClicks ? "qsReportCumulatedClicks" : "qsReportOpenings");
  for (const TChartPeriod &period : ChartPeriods) {
    auto series = figures_.Series(kind, period);
    painter.Draw({.Title = TitleOfChart(word, period),
                  .LeftTitle = Loc(isClicks ? "qsReportClicksNumber" : "qsReportOpeningNumber"),
                  .Labels = std::move(series.Labels),
                  .Series = {{word, isClicks ? ClicksColour : OpensColour, std::move(series.Values)}}},
                 setup_.OutputPath + ChartName(kind, period));
  }
}

// The template is read once, but each period gets a new state: colours set while one frame is
// expanded don't reach the next, and every frame sets its own.
void TTrackingReport::BuildChartFrames(ChartKind kind) const {
  const std::string frame = ReadFile(setup_.TemplatePath + "framechart.htm");
  for (const TChartPeriod &period : ChartPeriods) {
    TPageState state{.Kind = kind, .Period = period};
    WriteFile(setup_.OutputPath + ChartName(kind, period) + ".htm", Expand(frame, state));
  }
}

// Slices are people, not hits, so somebody who clicked a link five times counts once in it.
// Openings are left out, as they aren't links; the index still runs over all entries, because the
// counts do too.
void TTrackingReport::BuildLinkPie(const TReportPainter &painter) const {
  TPieChart pie{.Title = Loc("qsReportPieTitle"), .Slices = {}};
  for (size_t i = 0; i < figures_.Links.size(); ++i) {
    const TMapHitRec &link = figures_.Links[i];
    const bool isUnnamed = link.Kind == LinkKind::Link && link.Text.empty(); // one that has left the message
    if (link.Kind != LinkKind::Opening)
      pie.Slices.push_back(
          {isUnnamed ? link.Caption + " · " + link.Short : link.Title(), figures_.Counts.Links[i].People});
  }
  painter.Draw(pie, setup_.OutputPath + "LinkPie");
}

// Pages

std::string TTrackingReport::FileOf(ReportPage page) {
  switch (page) {
  case ReportPage::Global: return "global.htm";
  case ReportPage::Clicks: return "clicks.htm";
  case ReportPage::Opens: return "opens.htm";
  case ReportPage::Links: return "links.htm";
  default: return "linkslist.htm";
  }
}

// Needs no report and so looks in the general template folder, not in that of a setup. A missing
// template or title gives the file name instead of an error.
std::string TTrackingReport::GetHtmlPageTitle(ReportPage page) {
  const std::string file = FileOf(page), text = ReadFileIfExists(ReportTemplates() + file).value_or("");
  const std::string_view key = TitleKey(text);
  return key.empty() ? file : Loc(key);
}

// The order of the questions decides who answers a name: commands first, then variables, then
// language texts. The state changes on the way, as SETCOLOR stores colours in it; a colour must be
// set before the table that uses it is built.
std::string TTrackingReport::Expand(std::string_view text, TPageState &state) const {
  std::string page = ParseTemplate(text, [&](const std::string &name, const std::vector<std::string> &parameters) {
    using TResult = std::optional<std::string>;
    if (EqualNoCase(name, "SETCOLOR")) return TResult(SetColour(parameters, state));
    if (EqualNoCase(name, "LINK_TABLE")) return TResult(LinkTable(parameters.empty() ? "" : parameters[0], state));
    if (EqualNoCase(name, "TRACKED_LINKS")) return TResult(ListTable(parameters.empty() ? "" : parameters[0]));
    if (EqualNoCase(name, "FRAME_TABLE")) return TResult(FrameTable(parameters, state));
    // Plain values are escaped here and nowhere before, so a campaign name with "<" shows as
    // typed. Values that carry markup pass unchanged.
    if (const auto value = GetVariableValue(name, state))
      return TResult(value->Form == TValue::Plain ? StringToHtml(value->Text) : value->Text);
    const auto own = TextOfTemplate(name);
    return own ? StringToHtml(*own) : TResult();
  });
  // Looks at the finished page, so the key in the title may itself have come from a marker.
  if (const std::string key(TitleKey(page)); !key.empty())
    page.replace(page.find("<title>" + key) + 7, key.size(), StringToHtml(Loc(key)));
  return page;
}

std::string TTrackingReport::LinksList() const {
  TPageState state;
  return Expand(ReadFile(setup_.TemplatePath + FileOf(ReportPage::LinksList)), state);
}

std::string TTrackingReport::Footers(int sheets) const {
  const std::string footer = ReadFile(setup_.TemplatePath + "footer.htm");
  std::string page; // of several documents one behind the other browsers make one
  for (int sheet = 1; sheet <= sheets; ++sheet) {
    // PAGE reads this text, "2 / 3" on the second of three sheets. No sheets give an empty page.
    TPageState state{.Sheet = std::to_string(sheet) + " / " + std::to_string(sheets)};
    page += Expand(footer, state);
  }
  return page;
}

// The row's "$1" is the style class, "$2" the number, "$3" the title and "$4" the hits. Entries
// that aren't ordinary links have an empty number.
std::string TTrackingReport::ListTable(const std::string &row) const {
  std::string table;
  for (size_t i = 0; i < setup_.LinksList.size(); ++i) {
    const TLinkResult &link = setup_.LinksList[i];
    // Room for the longest int, eleven characters with its sign, and the closing zero.
    char number[12] = "";
    if (link.Kind == LinkKind::Link) std::snprintf(number, sizeof number, "%02d", link.Number);
    table += FormatRowTemplate(row, {i % 2 == 0 ? "TD_data_color1" : "TD_data_color2", number,
                                     StringToHtml(link.Title()), NumberText(link.Hits)});
  }
  return table;
}

// In the row, "$1" is the colour, "$2" the title, "$3" the hits, "$4" the people and "$5" the
// short address with its note. Colours follow the counter of rows instead of the index, so they
// still alternate after sorting.
std::string TTrackingReport::LinkTable(const std::string &row, const TPageState &state) const {
  std::string table;
  size_t rows = 0;
  for (const size_t i : figures_.LinksByClicks()) {
    const TMapHitRec &link = figures_.Links[i];
    const auto &total = figures_.Counts.Links[i];
    table += FormatRowTemplate(row, {RowColour(state, rows++), StringToHtml(link.Title()), NumberText(total.Hits),
                                     NumberText(total.People), StringToHtml(link.Short + link.Note)});
  }
  return table;
}

// The parts are templates by position: 0 the corner, 1 a column's heading, 2 the end of the
// headings, 3 the start of a row with its label, 4 a cell, 5 the end of a row that has all
// columns. Parts the marker doesn't give are left out.
std::string TTrackingReport::FrameTable(const std::vector<std::string> &parts, const TPageState &state) const {
  const auto add = [&](std::string &table, size_t part, const std::vector<std::string> &arguments) {
    if (part < parts.size()) table += FormatRowTemplate(parts[part], arguments);
  };
  const bool isHourly = state.Period.IsHourly();
  const size_t length = TReportFigures::RowLength(state.Period);
  const int firstWeekDay = figures_.Period.FirstDate().Fields().dayOfWeek; // 1 is Sunday
  // Columns begin with the weekday of the first date. When that is a Wednesday, 4, Sunday stands
  // in column (8 - 4) % 7 = 4. For hours the value lies behind the last column, so no cell is
  // marked.
  const size_t sunday = isHourly ? length : static_cast<size_t>(8 - firstWeekDay) % 7;
  std::string table;
  add(table, 0, {StringToHtml(Loc(isHourly ? "qsReportHrdDaysHours" : "qsReportHrdWeeksDays"))});
  for (size_t i = 0; i < length; ++i) {
    // Runs on past Saturday to 1: from Wednesday, column 4 gives (3 + 4) % 7 + 1 = 1, the same
    // Sunday as above.
    const int weekDay = (firstWeekDay - 1 + static_cast<int>(i)) % 7 + 1;
    add(table, 1,
        {isHourly ? HourText(static_cast<int>(i)) : StringToHtml(Loc("DayNameAbr_" + std::to_string(weekDay)))});
  }
  add(table, 2, {});
  size_t rows = 0;
  for (const TReportFigures::TRow &row : figures_.Rows(state.Kind, state.Period)) {
    add(table, 3, {RowColour(state, rows++), StringToHtml(row.Label)});
    for (size_t i = 0; i < row.Values.size(); ++i)
      add(table, 4, {i == sunday ? "titreDim" : "titre1", NumberText(row.Values[i])});
    if (row.Values.size() == length) add(table, 5, {});
  }
  return table;
}
