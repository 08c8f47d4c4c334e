/*
 * Draws the statistics window offscreen, language by language, and leaves its pages as pictures,
 * PDF and RTF files beside a copy of the report folder; with "--times" it measures a large report
 * instead. For each language main builds fresh settings and a workspace under a temporary home,
 * opens a campaign with results, and hands the workspace to TakePictures or TellTimes. Both of
 * these show a TStatisticsView, enter it and then wait in the event loop, because the report is
 * made after Entered has returned. Nothing is asserted: when a wait runs out, the program goes on
 * with what is there.
 */
#include "reports/statistics/ClickedExample.h"
#include "reports/statistics/ReportDocument.h"
#include "reports/statistics/windows/ChartPainter.h"
#include "reports/statistics/windows/FormPrintMoreStats.h"
#include "reports/statistics/windows/ReportingForm.h"
#include "reports/statistics/windows/StatisticsPrint.h"
#include "reports/statistics/windows/StatisticsView.h"
#include "shared/FileTrees.h"
#include "support/OffscreenProgram.h"
#include "support/WaitUntil.h"
#include "ui/BoxAsk.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <QElapsedTimer>
#include <cstdio>

namespace {

// Lets ExportPages run without a window to report to: each step is answered with true and the
// words are dropped.
struct TNoProgress : TProgress {
  bool Step(int64_t, int64_t) override { return true; }
  void Say(std::string_view) override {}
};

void TakePictures(TWorkspace &workspace, const std::string &folder) {
  TStatisticsView view(workspace);
  view.resize(1000, 1000);
  view.show();
  view.Entered();
  const auto reporting = view.findChild<TReportingForm *>();
  const auto browser = view.findChild<TIE4WebBrowser *>("wbTrackingStats");
  // The pages come from the finished report, and the RTF export further down dereferences
  // Report(), so the work has to end first.
  WaitUntil([&] { return !reporting->IsRunning(); }, 15000);
  for (const ReportPage page : HtmlPages) {
    view.ShowPage(page);
    WaitUntil([&] { return !browser->Busy(); });
    // A condition that is never met turns WaitUntil into a plain pause of 400 ms during which
    // events still run. A browser that is no longer busy may still have to paint.
    WaitUntil([] { return false; }, 400);
    view.grab().save(QString::fromStdString(folder + TTrackingReport::FileOf(page) + ".png"));
  }
  SetScheme(Scheme::Dark);
  WaitUntil([] { return false; }, 400);
  view.grab().save(QString::fromStdString(folder + "dark.png"));
  // The scheme belongs to the whole program and not to this view, so it is set back before the
  // documents and the next language.
  SetScheme(Scheme::Light);
  const std::vector<TDocumentPage> pages{{ReportPage::Global},
                                         {ReportPage::Clicks, 7},
                                         {ReportPage::Opens, 1},
                                         {ReportPage::Links},
                                         {ReportPage::LinksList}};
  // The first pair gives the list its element type; the second, in bare braces, is converted to
  // it.
  for (const auto &[printed, name] : {std::pair(pages, "printed.pdf"), {{{ReportPage::Links}}, "links.pdf"}}) {
    view.Print(printed, folder + name);
    // Printing goes on after Print has returned. Its TStatisticsPrint is a child of the view while
    // it works, so its absence means that the file is done and the next print may begin.
    WaitUntil([&] { return !view.findChild<TStatisticsPrint *>(); }, 15000);
  }
  TNoProgress progress;
  for (const auto &[form, name] : {std::pair(RtfForm::Word, "word.rtf"), std::pair(RtfForm::Simple, "simple.rtf")})
    WriteFile(folder + name, ExportPages(*reporting->Report(), pages, form, TChartPainter(), progress));
  CopyTree(workspace.Campaign.Folder + "Tracking/Report", folder + "Report");
  QWebEngineView elsewhere; // the pages as somebody sees them who was sent the folder
  elsewhere.resize(900, 900);
  elsewhere.show();
  // Loaded from the copy, so whatever the page needs has to be found from there and not from the
  // campaign's own folder.
  elsewhere.load(QUrl::fromLocalFile(QString::fromStdString(folder + "Report/clicks.htm")));
  WaitUntil([] { return false; }, 1500);
  elsewhere.grab().save(QString::fromStdString(folder + "elsewhere.png"));
  for (const auto purpose : {TFormPrintMoreStats::Purpose::Print, TFormPrintMoreStats::Purpose::Export}) {
    TFormPrintMoreStats form(purpose, {{ReportPage::Clicks, 2}}, {});
    form.show();
    form.grab().save(QString::fromStdString(
        folder + (purpose == TFormPrintMoreStats::Purpose::Print ? "print" : "export") + "-more.png"));
  }
}

/// How long people wait for a report of two million hits of half a million people.
void TellTimes(TWorkspace &workspace) {
  const std::string file = workspace.Campaign.Folder + CampaignFile::TrackingResults, results = ReadFile(file);
  std::string more;
  int hits = 0;
  // TakeLine shortens the view from the front, while results keeps the text itself alive until the
  // loop ends.
  for (std::string_view lines = results; !lines.empty();) {
    const std::string line = std::string(TakeLine(lines)) + "\r\n";
    // Each line behind the header is written five times. With three such lines hits becomes 1 + 3
    // * 5 = 16, and the header is taken off again when 15 is printed.
    const int times = more.empty() ? 1 : 5; // the first line is the header
    for (int i = 0; i < times; ++i) more += line;
    hits += times;
  }
  WriteFile(file, more);
  TStatisticsView view(workspace);
  view.resize(1000, 800);
  view.show();
  const auto browser = view.findChild<TIE4WebBrowser *>("wbTrackingStats");
  QElapsedTimer clock;
  // Started once the window is shown, so building it isn't counted. The three times are all
  // measured from here and are not to be added up.
  clock.start();
  view.Entered();
  std::printf("%d hits: %lld ms until the work began, ", hits - 1, static_cast<long long>(clock.elapsed()));
  // A hidden browser may be idle too, so being visible is asked for as well.
  WaitUntil([&] { return browser->isVisible() && !browser->Busy(); }, 60000);
  std::printf("%lld ms until the first page, ", static_cast<long long>(clock.elapsed()));
  WaitUntil([&] { return !view.findChild<TReportingForm *>()->IsRunning(); }, 60000);
  std::printf("%lld ms until all\n", static_cast<long long>(clock.elapsed()));
}

} // namespace

int main(int argc, char **argv) {
  if (argc < 2) return 1;
  const TOffscreenProgram program(argc, argv);
  const TTemporaryFolder &home = program.Home;
  for (const std::string language : {"fr", "us", "de", "es"}) {
    // The second argument, when given, limits the run to one language.
    if (argc > 2 && language != argv[2]) continue;
    SetLanguage(language);
    LoadLanguage();
    const std::string own = home / language, folder = std::string(argv[1]) + "/" + language + "/";
    TSettings settings(own + ".ini");
    // Set before the workspace is built from these settings, so that its data goes to the
    // temporary home, apart for each language.
    settings.Write("\\Paths", "AppData", own + "/");
    TBoxAsk ask;
    TCampaignWindows dialogs;
    TWorkspace workspace(settings, ask, dialogs);
    // The workspace needs the dialogs in order to be built, so they learn which workspace they
    // serve afterwards.
    dialogs.Serve(workspace);
    workspace.CheckWorkFolders();
    workspace.CopyExampleCampaign();
    // Compared as a std::string, since two plain char pointers would compare their addresses. The
    // times are taken for the first language let through, then the program ends.
    if (argv[1] == std::string("--times")) {
      OpenClickedExample(workspace, 500'000);
      TellTimes(workspace);
      return 0;
    }
    // A third argument names a campaign to show in place of the example. LINKS counts as 0 when it
    // is unset or not a number.
    if (argc > 3) workspace.Campaigns.LoadCampaign(argv[3]);
    else OpenClickedExample(workspace, 3000, qEnvironmentVariableIntValue("LINKS"));
    // Emptied first, so that no picture of an earlier run stays among the new ones; other
    // languages' folders are left alone.
    DelTree(folder);
    ForcePath(folder);
    TakePictures(workspace, folder);
  }
}
