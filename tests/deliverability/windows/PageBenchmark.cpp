// How long a person waits with a million blacklisted addresses, and with a million bounces. Run by hand:
// build/benchmarks/lists_page_benchmark
#include "base/Files.h"
#include "deliverability/Blacklists.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/windows/ListGrid.h"
#include "deliverability/windows/ListView.h"
#include "deliverability/windows/ListsPage.h"
#include "support/OffscreenProgram.h"
#include "support/WindowWorkspace.h"
#include "workspace/Campaigns.h"
#include <QAction>
#include <chrono>
#include <cstdio>

namespace {

constexpr int Count = 1'000'000;

std::string Address(int i) {
  return "person" + std::to_string(i * 7919LL % 10'000'019) + "@example" + std::to_string(i % 5000) + ".com";
}

/// Until the window has drawn what came of it.
void Time(const char *name, const std::function<void()> &work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  // What is handled in the first round can post events of its own, such as a repaint; the second
  // round brings these into the measured time.
  QCoreApplication::processEvents();
  QCoreApplication::processEvents();
  std::printf("  %-32s %6.3f s\n", name,
              std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  std::fflush(stdout);
}

// Each step starts from what the one before left behind, so figures of two runs compare only while
// the order stays the same. The edit and the deletion work on the selected row.
void Use(TListsPage &page, const char *tab, const char *group) {
  std::printf("%s\n", tab);
  Time("show the tab", [&] { page.ShowTab(tab); });
  TListView *view = nullptr;
  // The view is told by being visible, so the tab has to be shown before this search.
  for (TListView *each : page.findChildren<TListView *>())
    if (each->isVisible()) view = each;
  TListGrid &grid = view->Grid();
  const auto run = [&](const char *action) { Time(action, [&] { view->Action(action)->trigger(); }); };
  Time("scroll to the end", [&] { grid.SetSelectedRow(grid.GetRowCount() - 1); });
  Time("search", [&] { grid.FullSearch({.Text = "person4711@", .Match = SearchMatch::Contains}); });
  Time("edit an address", [&] { grid.SetCellText(*grid.GetCol(0), grid.GetSelectedRow(), "new@x.example"); });
  run("aLineDelete");
  run(group);
  run("aIndexNone");
  Time("mark all", [&] { view->Action("aMarkAll")->trigger(); });
  run("aEditSave");
}

} // namespace

int main(int argc, char **argv) {
  const TOffscreenProgram program(argc, argv);
  const TTemporaryFolder &home = program.Home;
  TWindowWorkspace windows(home.Path());
  TWorkspace &workspace = windows.workspace;
  workspace.CopyDataFiles();
  workspace.Campaigns.NewCampaign(home / "Test/");
  const std::string folder = workspace.Folders.Blacklists;
  std::string emails = "Email\r\n", bounces = "Email\tCID\tBounceCause\tBounceDate\r\n";
  const char *const codes[] = {"550", "452", "5.7.1", "", "999"};
  for (int i = 0; i < Count; ++i) {
    emails += Address(i) + "\r\n";
    // Odd rows have a campaign number and a cause, even ones a POP mark in the column CID and an
    // empty cause. As i % 5 runs through all its values for odd i too, each code occurs: row 1
    // gets 452, row 3 the empty one, row 7 gets 5.7.1.
    bounces +=
        Address(i) + (i % 2 ? "\t07E8031409\t" + std::string(codes[i % 5]) : "\t\xA4POP\xA4\t") + "\t20261120\r\n";
  }
  // Both files have to be there before the page is entered, which is the step timed as loading.
  WriteFile(folder + ListName::DefaultEmails, emails);
  WriteFile(folder + ListName::Bounces, bounces);

  TListsPage page(workspace);
  page.resize(960, 640);
  page.show();
  Time("load both", [&] { page.Entered(); });
  Use(page, "tsSelLists", "aIndexDomain");
  Use(page, "tsBounces", "aIndexCampaign");
  Use(page, "tsRoutingBounces", "aIndexDomain");
  Time("look-ups for a send", [&] { workspace.Blacklists.CreateRowlists(true); });
}
