/*
 * Tests the windows that mark and export people from the results page, on a small campaign with
 * three people and two links. The set-up writes the recipients and their hits as files and then
 * opens the page on them. Each test goes through Run, which triggers a command, lets a simulated
 * person use the window and returns once it has closed. Results are read from the marks of the
 * list, the written file, or the messages collected in ask. Marks and criteria carry over from one
 * window to the next within a test, so the order of the runs matters.
 */
#include "exchange/lists/windows/MarkExport.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ReachedPeople.h"
#include "exchange/lists/ExportWindow.h"
#include "recipients/Recipients.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/windows/ResultsPage.h"
#include "support/WindowWorkspace.h"
#include <QAction>
#include <QDialog>
#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

/// Ann did nothing, Bob opened the message, Cid clicked the first link twice.
class MarkExport : public TWindowTest {
protected:
  void SetUp() override {
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(folder));
    workspace.Campaign.Content.SetSource("<a href=\"http://a.example/\">A</a> <a href=\"http://b.example/\">B</a>");
    ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
    WriteFile(folder + CampaignFile::Recipients,
              "Email\tNom\tNote;x\r\nann@x.example\tAnn\t1\r\nbob@x.example\tBob\t2\r\ncid@x.example\tCid\t3\r\n");
    // Reads in the list just written to disk; the open campaign does not have these people yet.
    ASSERT_TRUE(workspace.Campaigns.LoadCampaign(folder));
    ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
    const TTrackedLinks &links = workspace.Campaign.Content.Links;
    // The campaign gives out the ids of links, so the id is looked up instead of assumed.
    link = std::to_string(links.Find("http://a.example/")->LinkId);
    std::string hits;
    // Four hits: an opening by Bob, an opening by Cid and two clicks by Cid on the first link. Ann
    // has none.
    for (const auto &[person, hit] : {std::pair("bob", std::string("-1")), {"cid", "-1"}, {"cid", link}, {"cid", link}})
      hits +=
          "202412240830\t" + KeyOfAddress(person + std::string("@x.example"), List()) + "\t" + hit + "\t\t\t\t\t\t\r\n";
    ForcePath(folder + "Tracking/");
    WriteFile(folder + "Tracking/Results.txt", hits);
    // The column of a link has its id as caption. It gets 1 while the hits hold two clicks, so an
    // export shows whether it took the stored field or counted the hits.
    const int clicked = List().Fields().FindByCaption(link);
    List().Get(2).SetField(clicked, "1");
    page = std::make_unique<TResultsPage>(workspace);
    page->resize(1100, 650);
    page->show();
    // Forgets what was asked during the set-up, so that tests can count messages from 0.
    ask.Asked.clear();
  }
  TDataList &List() const { return workspace.Campaign.Recipients; }
  TRecipientsView &View() const { return *page->findChild<TRecipientsView *>(); }
  // Joins the names of the marked people in the order of the list, so Ann and Cid give AnnCid.
  std::string Marked() const {
    std::string marked;
    for (const TRow &row : workspace.Recipients.ResultsView.MarkedRows()) marked += row.GetField(1);
    return marked;
  }
  /// Runs a command of the page, whose window a person then uses.
  void Run(const char *command, std::function<void(QWidget &)> use) {
    TPerson person;
    bool isOpen = true;
    person.Then([&](QWidget &window) {
      // The cast relies on the command opening a QDialog; another kind of window must not be used
      // with Run.
      connection = QObject::connect(static_cast<QDialog *>(&window), &QDialog::finished, [&] { isOpen = false; });
      use(window);
    });
    page->findChild<QAction *>(command)->trigger();
    // The trigger may return while the window is still open. The closing is awaited, for up to ten
    // seconds, because the lambdas refer to variables of this call.
    EXPECT_TRUE(WaitUntil([&] { return !isOpen; }, 10000));
    QCoreApplication::processEvents();
  }
  // Sets one criterion, whose boxes are named after the id of its link. The list of counts begins
  // with 1 at index 0, so two hits choose index 1.
  void Tick(QWidget &window, const std::string &id, int kind, int hits = 1) const {
    const std::string name = "Link" + id;
    static_cast<QCheckBox *>(Find(window, (name + "_cbOnOff").c_str()))->setChecked(true);
    Choose(window, (name + "_ckCrit").c_str(), kind);
    Choose(window, (name + "_ckVal").c_str(), hits - 1);
  }
  const std::string folder = disk / "Spring/";
  std::string link;
  std::unique_ptr<TResultsPage> page;
  QMetaObject::Connection connection;
};

TEST_F(MarkExport, MarksWhoeverMeetsTheCriteriaAndRemembersThem) {
  // Positions in the list of conditions, not numbers of hits.
  constexpr int never = 5, atLeast = 0;
  workspace.Recipients.ResultsView.Mark(List().Get(1), true);
  Run("TBXItem34", [&](QWidget &window) {
    Tick(window, "-1", never);
    Tick(window, link, atLeast, 2);
    Click(window, "BtnPrevious"); // all must hold: nobody
    // Nobody both never opened and clicked twice. Bob's earlier mark goes as well, so marking
    // replaces the marks of the people shown.
    EXPECT_TRUE(WaitUntil([&] { return Marked().empty(); }));
    // Now one criterion is enough: Ann never opened the message and Cid clicked twice.
    Choose(window, "cbOperatorCriteria", 1);
    Click(window, "BtnOK");
  });
  EXPECT_EQ(Marked(), "AnnCid");
  Run("TBXItem34", [&](QWidget &window) {
    EXPECT_EQ(static_cast<QComboBox *>(Find(window, "cbOperatorCriteria"))->currentIndex(), 1);
    EXPECT_EQ(static_cast<QComboBox *>(Find(window, ("Link" + link + "_ckVal").c_str()))->currentIndex(), 1);
    Tick(window, "-1", atLeast);
    // The change made before cancelling must be neither applied nor remembered; the next window
    // still shows never.
    Click(window, "BtnCancel");
  });
  EXPECT_EQ(Marked(), "AnnCid");
  // Who is hidden keeps his mark; marking shows all again when the marks themselves hide them.
  List().Get(0).SetFlag(workspace.Recipients.ResultsView.Shown, false);
  View().Grid().UpdateRows();
  Run("TBXItem34", [&](QWidget &window) {
    EXPECT_EQ(static_cast<QComboBox *>(Find(window, "Link-1_ckCrit"))->currentIndex(), never);
    Tick(window, "-1", atLeast);
    Click(window, "BtnOK");
  });
  EXPECT_EQ(Marked(), "AnnBobCid");
  View().IndexationBtnClick(Indexation::Marks);
  Run("TBXItem34", [&](QWidget &window) {
    Tick(window, "-1", never);
    // Shows the marked people alone after marking, which leaves two rows in the grid.
    static_cast<QCheckBox *>(Find(window, "cbIndexOnMark"))->setChecked(true);
    Click(window, "BtnOK");
  });
  EXPECT_EQ(Marked(), "AnnCid");
  EXPECT_EQ(View().Grid().GetRowCount(), 2); // those alone are seen now
}

TEST_F(MarkExport, WritesTheColumnsOfThePage) {
  const std::string file = disk / "list.csv";
  // Exports to a file and returns its text. Only a command that asks for criteria first is given
  // that function; an empty one skips the step. The name ends in an underscore because export is a
  // C++ keyword.
  const auto export_ = [&](const char *command, int events, const std::function<void(QWidget &)> &criteria = {}) {
    Run(command, [&](QWidget &window) {
      if (criteria) {
        criteria(window);
        Click(window, "BtnOK");
        // Lets the window go on from the criteria before the next boxes are used.
        QCoreApplication::processEvents();
      }
      Choose(window, "ExportEvtCombo", events);
      ExportCsv(window, file);
    });
    return ExportedText(file);
  };
  // The caption Note;x contains the separator and therefore stands in quotes.
  const std::string header = "Email;Nom;\"Note;x\";Sent;Opened;Link 1;Link 2\r\n";
  EXPECT_EQ(export_("aExportAll", 0),
            header + "ann@x.example;Ann;1;;;;\r\nbob@x.example;Bob;2;;;;\r\ncid@x.example;Cid;3;;;1;\r\n");
  // The events come from the hits this time: one opening, two clicks on the first link and none on
  // the second. Choice 0 above wrote the stored field, which is 1.
  EXPECT_EQ(export_("aExportMore", 1, [&](QWidget &window) { Tick(window, link, 0); }),
            header + "cid@x.example;Cid;3;No;1;2;0\r\n");
  workspace.Recipients.ResultsView.Mark(List().Get(0), true);
  EXPECT_EQ(export_("aExportMarked", 0), header + "ann@x.example;Ann;1;;;;\r\n");
  View().Grid().SetSelectedRow(1);
  EXPECT_EQ(export_("aExportSelected", 0), header + "bob@x.example;Bob;2;;;;\r\n");
}

TEST_F(MarkExport, SaysWhyNothingWasWrittenAndStaysOpen) {
  // A file with other columns already stands there, and it must keep its content.
  WriteFile(disk / "other.txt", "Nom\r\n");
  Run("aExportAll", [&](QWidget &window) {
    Choose(window, "FormatCombo", 0);
    Choose(window, "CBSepCol", 9);
    // The columns get the same separator as the rows, which could not be told apart when reading.
    TypeInto(window, "CBSepColOther", "\\r\\n");
    Click(window, "BtnOK");
    EXPECT_TRUE(WaitUntil([&] { return !ask.Asked.empty(); }));
    EXPECT_EQ(ask.Asked.at(0), Loc("qsMessCSRowAndCol"));
    // Takes away the first conflict, so that the next message can only come from the dates.
    Choose(window, "CBSepCol", 1);
    Choose(window, "ExportEvtCombo", 4); // whose dates stand between commas, too
    EXPECT_TRUE(WaitUntil([&] { return ask.Asked.size() == 2; }));
    EXPECT_EQ(ask.Asked.at(1), Loc("qsMessCSDateLikeField"));
    EXPECT_NE(static_cast<QComboBox *>(Find(window, "CBSepDates"))->currentData().toInt(), 1);
    // Without dates there is nothing left to clash, and the window goes on to the file name.
    Choose(window, "ExportEvtCombo", 0);
    Click(window, "BtnOK");
    EXPECT_TRUE(WaitUntil([&] { return Find(window, "FileNameEdit")->isVisible(); }));
    TypeInto(window, "FileNameEdit", (disk / "other.txt").c_str());
    Click(window, "BtnOK");
    EXPECT_TRUE(WaitUntil([&] { return ask.Asked.size() == 3; }));
    EXPECT_THAT(ask.Asked.at(2), HasSubstr("other.txt"));
    // After the refusal the window is back at the file name, where another could be typed.
    EXPECT_TRUE(WaitUntil([&] { return Find(window, "FileNameEdit")->isVisible(); }));
    Click(window, "BtnCancel");
  });
  EXPECT_EQ(ReadFile(disk / "other.txt"), "Nom\r\n");
}

} // namespace
