// A grid of a million rows: how long a person waits for it. Run by hand: build/benchmarks/large_grid_benchmark [rows]
#include "support/LargeList.h"
#include "ui/grids/KeyView.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QScrollBar>
#include <QTest>
#include <cstdio>

// The steps share one grid and run in order, so each works on what the earlier ones left: the
// sorts run with a row selected, and the edit comes after all rows were chosen.
int main(int argc, char **argv) {
  // QApplication reads the platform when it is built, so it must be set before. A value already in
  // the environment wins, which lets a person run this on a real screen.
  if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
  QApplication application(argc, argv);
  TDataView grid;
  grid.resize(1600, 1000);
  grid.SetOptions(grid.GetOptions() | goTag | goIndex | goCellEdit);
  // The work, and the picture that shows it.
  const auto timed = [&grid](const char *name, const std::function<void()> &work) {
    // The timer isn't restarted between the two readings, so the second holds the work and the
    // grab together. Nanoseconds divided by 1e6 give milliseconds: 2500000 becomes 2.5.
    QElapsedTimer timer;
    timer.start();
    work();
    const double done = static_cast<double>(timer.nsecsElapsed()) / 1e6;
    grid.grab();
    std::printf("%-26s %8.1f ms, with its picture %8.1f ms\n", name, done,
                static_cast<double>(timer.nsecsElapsed()) / 1e6);
  };
  {
    // The inner block frees the text before anything is timed.
    const std::string text = MakeLargeList(argc > 1 ? std::atoi(argv[1]) : 1000000);
    grid.Table().LoadFromText(text);
    grid.RecreateCols();
  }
  std::printf("%d rows\n", grid.GetRowCount());
  timed("first picture", [&] { grid.show(); });
  timed("scroll to the end", [&] { grid.verticalScrollBar()->setValue(grid.verticalScrollBar()->maximum()); });
  timed("a page up", [&] { QTest::keyClick(&grid, Qt::Key_PageUp); });
  grid.SetSelectedRow(grid.GetRowCount() / 2);
  timed("sort by a column", [&] { grid.DoColSort(*grid.getColByCaption("Nom")); });
  timed("sort by two columns", [&] {
    grid.DoMultiColSort({grid.getColByCaption("Ville"), grid.getColByCaption("Email")});
  });
  TSearchOptions search;
  search.Text = "no such text";
  // Without a match, the search can't end early at one.
  timed("search in vain", [&] { grid.FullSearch(search); });
  timed("choose all rows", [&] { grid.SelectAll(); });
  timed("edit a cell", [&] { grid.SetCellText(*grid.GetCol(0), 5, "edited"); });
  timed("insert a row", [&] { grid.InsertRow(5); });
  timed("fit a column", [&] { grid.FitCol(*grid.GetCol(0)); });
  TKeyView keys;
  keys.Bind(grid);
  timed("group by domain", [&] { keys.ChangeKeyField(0, {KeyKind::Domain}); });
  timed("choose a key", [&] { keys.SelectKey(5); });
  timed("show all again", [&] { keys.SelectKey(0); });
  return 0;
}
