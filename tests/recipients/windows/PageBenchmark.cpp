// What a person waits for on the recipients page with a long list: each step until the page is painted again.
// Run by hand: build/benchmarks/recipients_page_benchmark [rows]
#include "base/Files.h"
#include "recipients/ListImport.h"
#include "recipients/Recipients.h"
#include "recipients/windows/FormDock.h"
#include "recipients/windows/RecipientCommands.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsPage.h"
#include "recipients/windows/RecipientsView.h"
#include "support/LargeList.h"
#include "support/OffscreenProgram.h"
#include "support/WindowWorkspace.h"
#include "ui/grids/KeyView.h"
#include "ui/grids/SeekBar.h"
#include "workspace/Campaigns.h"
#include <QAction>
#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <chrono>
#include <cstdio>
#include <utility>

// The steps build on one another: redo needs the deletion that was just undone, and deleting the
// marked rows needs the marks set earlier. Moving a step changes what the later ones measure.
int main(int argc, char **argv) {
  // Later steps address rows up to 999, so a smaller number than a thousand doesn't suit them.
  // atoi gives 0 for a text that is no number.
  const int rows = argc > 1 ? std::atoi(argv[1]) : 1'000'000;
  const TOffscreenProgram program(argc, argv);
  const TTemporaryFolder &home = program.Home;
  WriteFile(home / "list.txt", MakeLargeList(rows));
  TWindowWorkspace windows(home.Path());
  TWorkspace &workspace = windows.workspace;
  workspace.Campaigns.NewCampaign(home / "Test/");
  TRecipientsPage page(workspace);
  page.resize(1000, 700);
  page.show();
  auto &view = *page.findChild<TRecipientsView *>();
  TRecipientsGrid &grid = view.Grid();
  TDataList &list = workspace.Campaign.Recipients;

  // Handling the posted events and grabbing the page inside the measured span includes delayed
  // updates and the painting, not just the call itself. The milliseconds are returned so that two
  // steps can be compared.
  const auto step = [&](const char *name, const std::function<void()> &work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    QCoreApplication::processEvents();
    page.grab();
    const double took = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    std::printf("  %-28s %6.0f ms\n", name, took);
    return took;
  };
  // The action is looked up when the step runs, not here. Its name has to exist on the page, since
  // findChild gives null otherwise.
  const auto run = [&](const char *name) { return [&page, name] { page.findChild<QAction *>(name)->trigger(); }; };
  std::printf("%d rows\n", rows);
  const auto import = [&] { workspace.Recipients.SrcSelectText(home / "list.txt"); };
  const double imported = step("import", import);
  // Written outside a step, so that making the test data isn't timed.
  WriteFile(home / "more.txt", MakeLargeList(rows / 10));
  TRecipientDialogs *dialogs = std::exchange(workspace.Recipients.Dialogs, nullptr); // the proposed pairs are taken
  const double added = step("add a tenth as many", [&] {
    workspace.Recipients.Complete(ReadListFile(home / "more.txt", "", windows.ask).value());
  });
  workspace.Recipients.Dialogs = dialogs;
  // With an import of 2000 ms and 300 ms for the adding this prints 0.15; 0.10 would mean the same
  // cost per row.
  std::printf("  adding them took %.2f of the time of the import\n", added / imported);
  step("import again", import);
  step("choose a row", [&] { grid.SetSelectedRow(rows / 2); });
  step("edit an address", [&] { grid.SetCellText(*grid.EmailCol(), 7, "somebody@example.com"); });
  step("edit a thousand addresses", [&] {
    for (int row = 0; row < 1000; ++row)
      grid.SetCellText(*grid.EmailCol(), row, "somebody" + std::to_string(row) + "@example.com");
  });
  step("insert a row", run("Insrerundestinataire1"));
  step("delete a row", [&] { workspace.Recipients.DeleteRows({grid.GetRow(5)}); });
  step("take it back", run("TBXUndo"));
  step("delete it again", run("TBXRedo"));
  step("find a name", [&] {
    view.SeekBar().findChild<QLineEdit *>()->setText("Family4711");
    view.SeekBar().SeekDest(true);
  });
  step("mark duplicates and invalid", run("TBXMarkAllRules"));
  step("invert the marks", run("Inverserlemarquage1"));
  step("group by domain", [&] { view.IndexationBtnClick(Indexation::Domains); });
  step("show one group", [&] { view.Keys().SelectKey(3); });
  step("show all", [&] { view.HideKeyView(); });
  step("sort by a column", [&] { grid.DoColSort(*grid.GetCol(2)); });
  step("leave the page and return", [&] {
    page.hide();
    page.show();
  });
  // Events are handled after each press, as with a key held down, so that the repaints can't
  // collapse into a single one at the end. Starting from row 0 lets both runs cover the same way,
  // once without the form and once with it.
  const auto holdDown = [&] {
    grid.SetSelectedRow(0);
    for (int press = 0; press < 10'000; ++press) {
      QKeyEvent key(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
      QApplication::sendEvent(&grid, &key);
      QCoreApplication::processEvents();
    }
  };
  step("10,000 times down", holdDown);
  step("open the form", [&] { page.findChild<TFormDock *>()->Show(FormPlace::Top); });
  step("10,000 times down with it", holdDown);
  page.findChild<TFormDock *>()->Show(FormPlace::Hidden);
  // The answer has to be ready before the deletion asks.
  windows.ask.Answer(Modal::Yes);
  step("delete the marked rows", [&] { workspace.Recipients.DeleteMarked(workspace.Recipients.View); });
  std::printf("%d rows left\n", list.GetCount());
  // The current count makes the name: with 7 fields the next is Column7, and the last one is
  // Column999.
  while (list.GetfieldCount() < 1000)
    list.InsertColumn(-1, FieldType::Str, ContentKind::None, "Column" + std::to_string(list.GetfieldCount()));
  // What the inserts have posted is handled here, outside the step, which then measures the
  // opening of the form.
  QCoreApplication::processEvents();
  step("open it with 1,000 columns", [&] { page.findChild<TFormDock *>()->Show(FormPlace::Left); });
}
