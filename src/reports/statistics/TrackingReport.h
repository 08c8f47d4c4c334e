// The report of a campaign that a company shows its customer: what came of it in numbers, charts and tables. It is made of
// templates ("assets/Loc/trktpl/") and lies in the campaign's folder, where pages and pictures can be taken from:
//
//   Tracking/Report/
//     global.htm clicks.htm opens.htm links.htm      the pages
//     click_24h.htm ... open_8w.htm                  chart and table of a period, inside the pages
//     board_24h.bmp click_24h.bmp open_24h.bmp ...   a chart for each period
//     LinkPie.bmp HotZones.bmp                       people by link; the message with its clicked places
//     Images/                                        what else the pages use, as it lies beside the templates
//
// Beside each picture stands a sharper form of it, which the pages show. A report is made on a worker:
//
//   TTrackingReport report(setup);
//   report.AnalyzeHits(progress);
//   report.BuildPage(ReportPage::Global, painter);
//
// Afterwards it doesn't change, and gives the pages of documents (see ReportDocument.h).
#pragma once
#include "reports/statistics/ReportCharts.h"
#include "reports/statistics/ReportFigures.h"
#include "reports/statistics/ReportTemplate.h"
#include <map>
#include <string>
#include <vector>

enum class ReportPage { Global = 0, Clicks = 1, Opens = 2, Links = 3, LinksList = 255 };
constexpr ReportPage HtmlPages[] = {ReportPage::Global, ReportPage::Clicks, ReportPage::Opens, ReportPage::Links};

/// The folder of the templates.
std::string ReportTemplates();

struct TReportSetup {
  std::string ResultsFile;
  std::string TemplatePath, OutputPath; // folders
  std::string CampaignName;
  std::vector<TLinkResult> LinksList = {}; // as the results page lists them
  TReportHits Links = {};                  // the same with their addresses
  TDateTime FirstDate = {}; // local, when the campaign was first sent; the first hit's when that isn't known
  int64_t CampaignEmailCount = 0;
  std::shared_ptr<const TKeyCounts> People = {}; // when each got the letter; without, all with the first ones
  TUnsubscribeJudge Unsubscribing = {};
  // Only the routing platform knows what became of each message.
  bool IsRouted = false;
  int64_t NPAI = 0;                   // people whose message came back
  std::optional<int64_t> Abuses = {}; // people who complained; none when nobody would tell
};

class TSession;
/// All that the open campaign knows; what came back and who complained stands in the lists of its owner.
TReportSetup SetupOf(TSession &session);

/// A place of the message's picture that leads to a followed link.
struct THotspotRect {
  struct TRect {
    int Left, Top, Right, Bottom;
  };
  std::vector<TRect> Rects;
  std::string Address, Caption;
  int Percent = 0; // of all people who clicked
  int Heat = 0;    // percent of those who clicked the favourite link
};

class TTrackingReport {
public:
  explicit TTrackingReport(TReportSetup setup);

  /// What an earlier report has left goes first, so that nothing old is taken for new.
  void Initialize() const;
  /// Throws EFileError, and EAbort when it was stopped.
  void AnalyzeHits(TProgress &progress);
  /// Writes a page with its charts. Throws EFileError when its template is missing.
  void BuildPage(ReportPage page, const TReportPainter &painter) const;
  std::vector<THotspotRect> HotSpots; // for the page of the links
  /// The list of the links as a page.
  std::string LinksList() const;
  /// What stands at the foot of each printed sheet, as one page with a sheet for each.
  std::string Footers(int sheets) const;

  const TReportSetup &Setup() const { return setup_; }
  const TReportFigures &Figures() const { return figures_; }
  const TReportCounters &Counters() const { return figures_.Counts.Counters; }

  std::string GetHtmlPage(ReportPage page) const { return setup_.OutputPath + FileOf(page); }
  /// "clicks.htm"
  static std::string FileOf(ReportPage page);
  /// The name of the page for people, as its template says.
  static std::string GetHtmlPageTitle(ReportPage page);

  // For the templates
  struct TPageState {
    ChartKind Kind = ChartKind::Clicks;
    TChartPeriod Period = ChartPeriods[0];
    std::string Sheet = {};                          // "2 / 3"
    std::map<std::string, std::string> Colours = {}; // "#RRGGBB" by the name of the setting
  };
  /// How a value is written: a plain text for the caller to escape, or ready for one of both kinds of pages.
  struct TValue {
    std::string Text;
    enum TForm { Plain, Html, Rtf } Form = Plain;
  };
  /// None for a name that templates don't know.
  std::optional<TValue> GetVariableValue(std::string_view name, const TPageState &state) const;

private:
  std::string Expand(std::string_view text, TPageState &state) const;
  std::string ListTable(const std::string &row) const;
  std::string LinkTable(const std::string &row, const TPageState &state) const;
  std::string FrameTable(const std::vector<std::string> &parts, const TPageState &state) const;
  void BuildBoardChart(const TReportPainter &painter) const;
  void BuildCharts(ChartKind kind, const TReportPainter &painter) const;
  void BuildChartFrames(ChartKind kind) const;
  void BuildLinkPie(const TReportPainter &painter) const;

  TReportSetup setup_;
  TReportFigures figures_;
};

/// "click_24h" and so on.
std::string ChartName(ChartKind kind, const TChartPeriod &period);
inline std::string BoardName(const TChartPeriod &period) { return "board_" + period.Name(); }
/// The text of a language key that a template names; none for another name.
std::optional<std::string> TextOfTemplate(const std::string &name);
