// What a person waits for in the contact manager with a million contacts and five million hits: each step until the
// window is painted again. The same steps as on the recipients page stand in its own benchmark.
// Run by hand: build/benchmarks/contact_manager_benchmark [contacts]
#include "base/Files.h"
#include "crm/CRM.h"
#include "crm/windows/ContactPanel.h"
#include "crm/windows/ContactsGrid.h"
#include "crm/windows/MainCRM.h"
#include "support/OffscreenProgram.h"
#include "support/WindowWorkspace.h"
#include "ui/grids/SeekBar.h"
#include <QAction>
#include <QKeyEvent>
#include <QLineEdit>
#include <chrono>
#include <cstdio>

namespace {

// Fills the store with SQL statements instead of one call per contact, so that a million rows are
// made quickly. The TCRM here is local and is gone before main builds the window on the same
// workspace.
void MakeStore(TWorkspace &workspace, int contacts) {
  ForcePath(workspace.Folders.Crm);
  TCRM crm(workspace.Ask);
  EXPECT_TRUE(crm.OpenDatabase(workspace.Folders.Crm + TCRM::FileName));
  const std::string all = std::to_string(contacts), hits = std::to_string(contacts * 5);
  // Gives a table of the numbers from 0 to count - 1: for "3" it yields 0, 1 and 2. The first row
  // has no condition, so even a count of 0 gives one row.
  const auto numbers = [](const std::string &count) {
    return "WITH RECURSIVE Numbers(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM Numbers WHERE i + 1 < " + count + ") ";
  };
  EXPECT_TRUE(crm.Change([&] {
    crm.Database().Execute(
        "INSERT INTO CONTACT " + numbers(all) +
        "SELECT i, 'person' || (i * 7919 % 1000003) || '@example' || (i % 5000) || '.com', 'Family' || (i * 31 % "
        "50000), "
        "'Anne', 'Mme', '198502280000', i % 90 || ' High Street', '', '67000', 'City' || (i % 900), 'France', '0388', "
        "'', '06', 'Company', 7777777, '' FROM Numbers;"
        "INSERT INTO CAMPAGNE VALUES(0, '07D90A0E0C1E', 'Spring', '200910141230', -2, '202606150900', 0);"
        "INSERT INTO LIEN VALUES(0, -1, '');"
        "INSERT INTO CAMPAGNEASS SELECT IDCo, 0 FROM CONTACT;"
        "INSERT INTO ACTIVITE " +
        numbers(hits) + "SELECT i * 104729 % " + all + ", 0, '202606151000', -1 FROM Numbers;");
  })) << crm.LastError();
}

} // namespace

int main(int argc, char **argv) {
  const int contacts = argc > 1 ? std::atoi(argv[1]) : 1'000'000;
  const TOffscreenProgram program(argc, argv);
  TWindowWorkspace windows(program.Home.Path());
  MakeStore(windows.workspace, contacts);
  TContactHistory history;
  TMainCRM window(windows.workspace, history);
  // The clock is read again only after grab, which renders the window, so painting counts as part
  // of each step.
  const auto step = [&](const char *name, const std::function<void()> &work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    QCoreApplication::processEvents();
    QCoreApplication::processEvents(); // commands are posted
    window.grab();
    std::printf("  %-28s %6.0f ms\n", name,
                std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  };
  const auto run = [&](const char *name) { return [&window, name] { window.findChild<QAction *>(name)->trigger(); }; };
  std::printf("%d contacts\n", contacts);
  step("open", [&] {
    EXPECT_TRUE(window.Open());
    window.show();
  });
  auto &grid = *window.findChild<TContactsGrid *>();
  step("choose a row", [&] { grid.SetSelectedRow(contacts / 2); });
  step("edit a company",
       [&] { grid.SetCellText(*grid.getColByField(static_cast<int>(ContactField::Company)), 7, "Another"); });
  step("insert a contact", run("AcInsert"));
  step("take it back", run("AcUndo"));
  // 31 * 16281 is 504711, which leaves 4711 when divided by 50000: contact 16281 is the first
  // Family4711, and another follows every 50,000 contacts, twenty in a million.
  step("find a name", [&] {
    auto &bar = *window.findChild<TSeekBar *>();
    bar.findChild<QLineEdit *>()->setText("Family4711");
    bar.SeekDest(true);
  });
  step("mark all", run("AcMarkAll"));
  step("invert the marks", run("AcInvertMarks"));
  step("sort by a column", [&] { grid.DoColSort(*grid.getColByField(static_cast<int>(ContactField::LastName))); });
  // Each press has its own round of events, so that work queued by one press is not merged with
  // that of the next.
  step("1,000 times down", [&] {
    grid.SetSelectedRow(0);
    for (int press = 0; press < 1000; ++press) {
      QKeyEvent key(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
      QApplication::sendEvent(&grid, &key);
      QCoreApplication::processEvents();
    }
  });
  auto &panel = *window.findChild<TContactPanel *>();
  step("the hits of one, at first", [&] { panel.setCurrentIndex(1); });
  step("of the next", [&] {
    grid.SetSelectedRow(9);
    panel.Show(grid.GetCurrentRow());
  });
  panel.setCurrentIndex(0);
  // With a million contacts this marks the first 300,000 rows in the current order of the grid.
  for (int row = 0; row < contacts * 3 / 10; ++row) grid.GetRow(row).SetFlag(RowFlag::Marked, true);
  // The answer is laid ready before the command starts, as nobody is there to reply to a question.
  windows.ask.Answer(Modal::Yes);
  window.findChild<QAction *>("AcRemoveMarked")->setEnabled(true); // these marks came without a command
  step("delete three of ten", run("AcRemoveMarked"));
  std::printf("%d contacts left\n", grid.GetRowCount());
}
