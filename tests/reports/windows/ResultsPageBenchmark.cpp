// What a person waits for on the results page of a large campaign: each step until the page is painted again.
// Run by hand: build/benchmarks/results_page_benchmark [hits]
#include "base/Files.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/ManyHits.h"
#include "reports/ResultsMerge.h"
#include "reports/windows/ResultsPage.h"
#include "support/OffscreenProgram.h"
#include "support/Person.h"
#include "support/WindowWorkspace.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include <chrono>

// Prepares the campaign and the page untimed, then runs the steps in the order a person meets
// them. Each step builds on the state left by the one before, so their order is part of what is
// measured.
int main(int argc, char **argv) {
  // Text that is no number counts as 0 hits.
  const int hits = argc > 1 ? std::atoi(argv[1]) : 2'000'000;
  // The Qt application has to exist before any window is made, and it goes last.
  const TOffscreenProgram program(argc, argv);
  const TTemporaryFolder &home = program.Home;
  TWindowWorkspace windows(home.Path());
  TWorkspace &workspace = windows.workspace;
  const std::string folder = home / "Test/";
  workspace.Campaigns.NewCampaign(folder);
  workspace.Campaign.Content.SetSource("<a href=\"http://a.example/\">A</a> <a href=\"http://b.example/\">B</a> "
                                       "<a href=\"http://c.example/\">C</a> <a href=\"http://d.example/\">D</a>");
  TFilesOfCampaign files = MakeFiles(hits, hits / 4);
  workspace.Recipients.ImportText(files.recipients);
  workspace.Campaigns.SaveCampaign();
  TResultsPage page(workspace);
  page.resize(1000, 700);
  page.show();
  // The time covers the work itself, the events it left waiting and a full painting of the page.
  // Without the last two, work that is merely put off would seem to cost nothing.
  const auto step = [&](const char *name, const std::function<void()> &work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    QCoreApplication::processEvents();
    page.grab();
    std::printf("  %-28s %6.0f ms\n", name,
                std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  };
  const TRecipientsGrid &grid = page.findChild<TRecipientsView *>()->Grid();
  std::printf("%d hits, %d people\n", hits, workspace.Campaign.Recipients.GetCount());
  ForcePath(folder + "Tracking/");
  // The hits are written outside of a step, so the time for writing them is not counted as
  // merging.
  WriteFile(folder + ResultsFile::Delivered, files.delivered);
  step("merge", [&] { MergeNewResults(folder, {workspace.Folders.Blacklists}); });
  // Has to follow the merge, whose files it reads.
  step("read the merged files", [&] { workspace.Watch.Look(); });
  step("come back to the page", [&] { page.Entered(); });
  step("first dates", [&] { Click(page, "BtnFirstDates"); });
  step("last dates", [&] { Click(page, "BtnLastDates"); });
  step("who reacted", [&] { Click(page, "BtnHits"); });
  // Acts as if the mouse stood on the column of openings, in the middle row of the grid.
  step("a hint", [&] {
    emit page.findChild<TRecipientsView *>()->Grid().MouseOverCell(
        grid.getColByField(workspace.Campaign.Recipients.Fields().FindByCaption("-1")), grid.GetRowCount() / 2);
  });
  step("group by who opened",
       [&] { page.findChild<TRecipientsView *>()->IndexationBtnClick(Indexation::Link, TTrackedLinks::OpeningId); });
}
