/*
 * Drives the recipients page of a campaign the way a person does, through clicks, keys, drops, the
 * clipboard and menu commands, and checks the list, the grid, the marks and the questions asked. A
 * test usually opens a tab-separated list as a campaign, acts on the page, and reads the visible
 * cells back by column caption. Answers to dialogs are queued in ask before the action that brings
 * the dialogs up, and ask.Asked keeps the texts of the questions for later checks. Work that ends
 * in the event loop is awaited with WaitUntil, processEvents or a short wait before anything is
 * checked. The tests share only the fixture's page, workspace and folders, and the sample list
 * People.
 */
#include "campaign/Pen.h"
#include "deliverability/Blacklists.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "recipients/ListImport.h"
#include "recipients/Recipients.h"
#include "recipients/windows/ImportFileName.h"
#include "recipients/windows/PageFixture.h"
#include "shared/Loc.h"
#include "support/CutOff.h"
#include "ui/DrawHintZone.h"
#include "ui/Look.h"
#include "ui/grids/KeyView.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include <QClipboard>
#include <QComboBox>
#include <QContextMenuEvent>
#include <QCursor>
#include <QDropEvent>
#include <QHeaderView>
#include <QLineEdit>
#include <QMimeData>
#include <QStackedWidget>
#include <QToolButton>
#include <filesystem>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// Many tests count on this layout: Ann and Carl share the domain x.example while Bob is alone at
// y.example, and only Ann is flagged as sent. So grouping by domain shows rows 0 and 2 of the
// list, and a question about people who already received something can only be due to Ann.
constexpr const char *People =
    "Email\tNom\tEnvoyé\r\na@x.example\tAnn\t1\r\nb@y.example\tBob\t\r\nc@x.example\tCarl\t\r\n";

// The texts hold accents and dashes, such as "Sofía" or "–", so they are decoded as UTF-8
// explicitly. Whatever the clipboard held before is replaced.
void Copy(const char *text) { QApplication::clipboard()->setText(QString::fromUtf8(text)); }

} // namespace

// The page starts without a visible list, and an import through the button for the empty page has
// to bring the list up and clear the importing flag again.
TEST_F(RecipientsPage, AFileIsPickedAndThereIsAList) {
  EXPECT_FALSE(View().isVisible());
  // Three lines leave one person: the second has the first address in another letter case, and
  // "nobody" is no address.
  WriteFile(disk / "list.csv", "Email;Nom\na@x.example;Ann\nA@x.example;Ann\nnobody;X\n");
  // File and answers are queued in the order in which the dialogs appear, and before the click,
  // because nobody can answer once the import runs.
  ask.AnswerFile(disk / "list.csv");
  ask.Answer(Modal::Ok);  // the result
  ask.Answer(Modal::Yes); // marks
  ask.Answer(Modal::Yes); // and deletes
  Click(*page, "BtnEmptyImport");
  ASSERT_TRUE(WaitUntil([&] { return View().isVisible(); }));
  EXPECT_THAT(Shown("Email"), ElementsAre("a@x.example"));
  EXPECT_FALSE(workspace.Flags.GetAppFlag(AppFlag::Importing));
}

// Two lists are opened one after the other, so the tip must change from {Nom} to {Ort} and can't
// keep the column of the first list.
TEST_F(RecipientsPage, TheTipNamesAColumnOfThisList) {
  for (const char *column : {"Nom", "Ort"}) {
    Open("Email\t" + std::string(column) + "\r\na@x.example\tX\r\n");
    EXPECT_TRUE(WaitUntil(
        [&] { return page->findChild<TDrawHintZone *>("hzDest")->Caption().contains(QString("{%1}").arg(column)); }));
  }
}

/// A file was added to customers who are refreshed.
TEST_F(RecipientsPage, TheDatabaseThatAListIsRefreshedFromIsNamed) {
  Open(People);
  // One source is known by its database, "shop", and the other by its connection, "Members". Both
  // belong to the same list file, so both must be named after the name of the file that was added.
  workspace.Campaign.ChangePreferences([](TCampaignPreferences &settings) {
    settings.LastImportFile = "fair.csv";
    settings.AutoUpdate = {{.List = "Recipients.txt", .Place = {.Server = "db.example", .Database = "shop"}},
                           {.List = "Recipients.txt", .Connection = "Members"}};
  });
  // The signal is emitted by hand once the preferences are set, so that the page has an occasion
  // to compose its text from them.
  emit workspace.Recipients.DestFileChanged();
  const auto &source = *page->findChild<TImportFileName *>();
  EXPECT_TRUE(WaitUntil([&] { return source.Text().contains("fair.csv. "); }));
  // The settings have "shop" first, yet the text is expected to name "Members" before it.
  EXPECT_THAT(source.Text().toStdString(), HasSubstr(LocFormat("qsRefreshedSource", "Members, shop")));
}

// Two files are dropped at once. The first is imported, and the person is told by name which one
// it was.
TEST_F(RecipientsPage, AFileIsDropped) {
  WriteFile(disk / "list.csv", "Email;Nom\na@x.example;Ann\n");
  ask.Answer(Modal::Ok); // the other one isn't read
  ask.Answer(Modal::Ok);
  ask.Answer(Modal::No);
  // Both events only point to this data, so it has to outlive them.
  QMimeData data;
  data.setUrls({QUrl::fromLocalFile(QString::fromStdString(disk / "list.csv")), QUrl("file:///other.csv")});
  QDropEvent drop({10, 10}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
  // The page has to accept the drag when it enters; in real use a widget that refuses it gets no
  // drop.
  QDragEnterEvent enter({10, 10}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
  QApplication::sendEvent(page.get(), &enter);
  EXPECT_TRUE(enter.isAccepted());
  QApplication::sendEvent(page.get(), &drop);
  ASSERT_TRUE(WaitUntil([&] { return List().GetCount() == 1; }));
  EXPECT_THAT(ask.Asked.at(0), HasSubstr("only the first file, \"list.csv\""));
}

// Reading comes first, so that the question can already say how many people were found. The check
// inside the reader proves the order: at that moment nothing may have been asked.
TEST_F(RecipientsPage, AFileIsChosenBeforeTheQuestionWhetherItReplacesTheList) {
  Open(People);
  workspace.Sources.Add(RecipientSource::Text, {.Read = [&](const TListRequest &) {
                          EXPECT_THAT(ask.Asked, IsEmpty());
                          return std::optional(RecipientsTextImport("Email\na@x.example\nb@x.example\n", "July"));
                        }});
  ask.Asked.clear();
  ask.Answer(Modal::Cancel);
  page->DestImportAddOrReplace(RecipientSource::Text);
  // The number and the choice come in a single question, here with 2 for the two addresses that
  // were read.
  EXPECT_THAT(ask.Asked, ElementsAre(LocFormat("qsRecipientsToImport", 2) + "|" + Loc("qsReplaceOrAddDests")));
}

// The source is asked twice. The first time nothing is chosen, which ends the matter without a
// question; the second time a list is chosen, and only then comes the question whether it replaces
// the other.
TEST_F(RecipientsPage, AnOnlineListIsChosenBeforeTheQuestionWhetherItReplacesTheOther) {
  Open(People);
  bool isChosen = false;
  const auto choose = [&](const TListRequest &) {
    EXPECT_THAT(ask.Asked, IsEmpty());
    // An empty optional means that nobody chose a list, whereas an empty list counts as chosen and
    // leads to the question.
    return isChosen ? std::optional(TImportedList()) : std::nullopt;
  };
  workspace.Sources.Add(RecipientSource::MailingLists, {.Read = choose});
  ask.Asked.clear();
  page->DestImportAddOrReplace(RecipientSource::MailingLists);
  EXPECT_THAT(ask.Asked, IsEmpty());
  isChosen = true;
  ask.Answer(Modal::Cancel);
  page->DestImportAddOrReplace(RecipientSource::MailingLists);
  EXPECT_THAT(ask.Asked, ElementsAre(Loc("qsReplaceOrAddDests")));
  // Cancelling the question leaves the three people of the list as they were.
  EXPECT_EQ(List().GetCount(), 3);
}

/// To the company of another campaign, whose people are taken for the next one.
TEST_F(RecipientsPage, WhoHasSaidNoDoesSoInTheCampaignThatTakesHim) {
  const std::string zoe = "zoe@x.example", beta = "news@beta.example";
  // Asks tells whether a question naming Zoe is expected, and Writes whether she may be written to
  // afterwards. The two archive rows differ only in the answer; the campaign folder asks nothing
  // about her and keeps her blocked.
  const struct {
    const char *From;
    bool Asks, Writes;
  } rows[] = {
      {"/archives/July.tvz", true, true}, {"/archives/July.tvz", true, false}, {"/campaigns/July", false, false}};
  for (const auto &row : rows) {
    // The reader refers to this round's row, so it is registered anew in each round.
    workspace.Sources.Add(RecipientSource::Archive, {.Read = [&](const TListRequest &) {
                            TImportedList list = RecipientsTextImport("Email\na@x.example\n" + zoe + "\n", "July");
                            // Her refusal is tied to the sender beta, the same address that the
                            // campaign gets as its own sender below.
                            list.SaidNo = WithSender(BlockedElsewhereText({&zoe, 1}), beta);
                            list.Source = row.From;
                            return std::optional(std::move(list));
                          }});
    Open("Email\r\n");
    // The second round leaves Zoe blocked. Without a fresh start the third would find her on the
    // blacklist even if the import had done nothing.
    DeleteFile(folder + std::string(BlockedElsewhereFile));
    workspace.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = beta; });
    ask.Asked.clear();
    ask.Answer(Modal::Ok); // the result
    // No lets her be written to in spite of her refusal, while Cancel keeps her blocked and leads
    // to one more question, about her row.
    if (row.Asks) ask.Answer(row.Writes ? Modal::No : Modal::Cancel);
    if (!row.Writes) ask.Answer(Modal::No); // her row stays
    page->DestImportAddOrReplace(RecipientSource::Archive);
    // The flags count as 0 or 1: the result alone makes 1, so the rows expect 1+1+0 = 2, 1+1+1 = 3
    // and 1+0+1 = 2 questions. At least two are thus expected each time, which is why the next
    // line looks at index 1.
    EXPECT_EQ(ask.Asked.size(), 1u + row.Asks + !row.Writes) << testing::PrintToString(ask.Asked);
    EXPECT_EQ(row.Asks, ask.Asked.at(1).find(zoe) != std::string::npos);
    EXPECT_EQ(workspace.Blacklists.CreateRowlists(true).Lists->IsInBlackList(zoe), !row.Writes);
  }
}

// The campaign is saved while the editor is still open and no Return was pressed. The typed name
// has to reach the file all the same, or it would be lost without notice.
TEST_F(RecipientsPage, ACellThatIsBeingEditedIsSaved) {
  Open(People);
  Grid().SetSelectedRow(0);
  Grid().SetSelectedCol(*Grid().getColByCaption("Nom"));
  Grid().Edit();
  ASSERT_TRUE(QApplication::focusWidget());
  QTest::keyClicks(QApplication::focusWidget(), "Zoe");
  // Makes sure that the cell is really still being edited; otherwise the test would pass without
  // checking what it is for.
  ASSERT_EQ(Grid().GetSelectMode(), SelectMode::Editing);
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  EXPECT_THAT(ReadFile(folder + CampaignFile::Recipients), HasSubstr("Zoe"));
}

// The recipients page hides the sent flag, so two of the three columns of People are visible. A
// view made with true as its second argument adds the sent flag and the openings.
TEST_F(RecipientsPage, ThePersonSeesHisOwnColumnsOnly) {
  Open(People);
  EXPECT_EQ(Grid().GetVisibleCount(), 2);
  TRecipientsView results(workspace, true);
  EXPECT_EQ(results.Grid().GetVisibleCount(), 4); // the sent flag, and who opened the message
  // Joins the captions of the columns that leave with an export, which need not be the ones on the
  // screen.
  const auto exported = [](const TRecipientsGrid &grid) {
    std::string captions;
    for (const TCol *col : grid.GetDVDestHeaderLine()) captions += col->Caption + ";";
    return captions;
  };
  EXPECT_EQ(exported(Grid()), "Email;Nom;");
  // Changing how the tracked links are displayed must add no column to the export.
  results.Grid().SetTrackedLinksColVisible(TrackingView::FirstDate);
  EXPECT_EQ(exported(results.Grid()), "Email;Nom;Sent;Opened;"); // hits leave, whatever the page shows of them
}

// Whether somebody is written to again depends on the address, not on the edit: another letter
// case is still the same mailbox and keeps the flag, a different address clears it.
TEST_F(RecipientsPage, AnEditedOrPastedAddressIsSentToAgain) {
  Open(People);
  Grid().SetSelectedRow(0);
  Grid().SetSelectedCol(*Grid().EmailCol());
  QTest::keyClick(&Grid(), Qt::Key_F2);
  const auto editor = Grid().findChild<QLineEdit *>();
  ASSERT_NE(editor, nullptr);
  editor->setText("A@X.example");
  QTest::keyClick(editor, Qt::Key_Return);
  // Lets everything that Return has set off come to its end before the cells are read.
  QCoreApplication::processEvents();
  EXPECT_THAT(Shown("Envoyé"), ElementsAre("1", "", ""));
  Grid().SetSelectedRow(0);
  Grid().SetSelectedCol(*Grid().EmailCol());
  Copy("new@x.example");
  QTest::keyClick(&Grid(), Qt::Key_V, Qt::ControlModifier);
  QCoreApplication::processEvents();
  EXPECT_THAT(Shown("Email"), ElementsAre("new@x.example", "b@y.example", "c@x.example"));
  EXPECT_THAT(Shown("Envoyé"), ElementsAre("", "", ""));
}

// The same text is pasted twice into the same list. As notes it fills two cells and the list stays
// at 2 people; otherwise its two addresses become people, which makes 4. The list isn't opened
// again in between, so the second round starts from the first one's result.
TEST_F(RecipientsPage, AddressesInPastedNotesAreNobodyUnlessSomebodySaysSo) {
  Open("Email\tNotes\r\na@x.example\t\r\nb@x.example\t\r\n");
  for (const bool areNotes : {true, false}) {
    Grid().SetSelectedRow(0);
    // A column's position in the grid and the index of its field are two things, so the column is
    // found by comparing its field.
    for (int i = 0; i < Grid().GetColCount(); ++i)
      if (Grid().GetCol(i)->Field == workspace.Campaign.Recipients.Fields().FindByCaption("Notes"))
        Grid().SetSelectedCol(*Grid().GetCol(i));
    Copy("Ann: ann.old@x.example\nBob: bob.old@x.example");
    ask.Answer(areNotes ? Modal::Yes : Modal::No);
    QTest::keyClick(&Grid(), Qt::Key_V, Qt::ControlModifier);
    QCoreApplication::processEvents();
    EXPECT_THAT(Shown("Notes"), testing::IsSupersetOf({"Ann: ann.old@x.example", "Bob: bob.old@x.example"}));
    EXPECT_EQ(Shown("Email").size(), areNotes ? 2u : 4u);
  }
}

// The underline exists only as paint, so the picture of the grid is searched for the colour of
// danger. The first check, with correct addresses, proves that nothing else in the grid has this
// colour.
TEST_F(RecipientsPage, AnAddressWithATypoIsUnderlined) {
  Open(People);
  const auto isUnderlined = [this] {
    const QImage picture = Grid().viewport()->grab().toImage();
    for (int y = 0; y < picture.height(); ++y)
      for (int x = 0; x < picture.width(); ++x)
        if (picture.pixelColor(x, y) == Colors().danger) return true;
    return false;
  };
  EXPECT_FALSE(isUnderlined());
  // The wrong address comes first, so that the second round also shows that the underline goes
  // away once the address is complete.
  for (const char *address : {"nadia@web", "nadia@web.example"}) {
    workspace.Recipients.SetCell(Grid().GetRow(1), Grid().EmailCol()->Field, address);
    EXPECT_EQ(isUnderlined(), std::string(address) == "nadia@web");
  }
}

// Cut rows come back in their order, before the chosen row and with their sent flags, because
// within one campaign they are still the same people.
TEST_F(RecipientsPage, RowsAreCutAndPastedInTheirOrder) {
  Open(People);
  Grid().SelectRows(0, 1);
  // Ann was already sent to, so cutting her has to be confirmed.
  ask.Answer(Modal::Yes);
  Run("TBXCut");
  EXPECT_THAT(Shown("Nom"), ElementsAre("Carl"));
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("already received")));
  Grid().SelectRows(0, 0);
  Run("TBXPaste");
  EXPECT_THAT(Shown("Nom"), ElementsAre("Ann", "Bob", "Carl"));
  EXPECT_THAT(Shown("Envoyé"), ElementsAre("1", "", ""));
  // The selection ends on the last pasted row, Bob at index 1, and not on Carl, who has moved to
  // 2.
  EXPECT_EQ(Grid().GetSelectedRow(), 1);
}

// The text for other programs has no header, no sent flag and no line break at its end, though
// Ann's flag is set.
TEST_F(RecipientsPage, OtherProgramsGetWhatTheListShows) {
  Open(People);
  Grid().SelectRows(0, 1);
  Run("TBXCopy");
  EXPECT_EQ(QApplication::clipboard()->text().toStdString(), "a@x.example\tAnn\r\nb@y.example\tBob");
}

// The counterpart to pasting within one campaign: Ann's flag says that she got the mail of the
// first campaign, which means nothing for the second, so it is dropped on the way.
TEST_F(RecipientsPage, RowsOfAnotherCampaignAreStillToBeSentTo) {
  Open(People);
  Grid().SelectRows(0, 0);
  Run("TBXCopy");
  ASSERT_TRUE(workspace.Campaigns.NewCampaign(disk / "Other/"));
  // The list is written into the new campaign's folder before that campaign is loaded, so that the
  // paste meets a list that already has somebody.
  WriteFile(disk / "Other/Recipients/Recipients.txt", "Email\tNom\tEnvoyé\r\nz@x.example\tZoe\t\r\n");
  ASSERT_TRUE(workspace.Campaigns.LoadCampaign(disk / "Other/"));
  Grid().SelectRows(0, 0);
  Run("TBXPaste");
  EXPECT_THAT(Shown("Email"), ElementsAre("a@x.example", "z@x.example"));
  EXPECT_THAT(Shown("Envoyé"), ElementsAre("", ""));
}

// First a header gives the order of the columns, with the name before the address. Then a line
// without a header is pasted, and its address still has to land in the right column.
TEST_F(RecipientsPage, RowsOfASpreadsheetFillAnEmptyList) {
  Copy("Nom\tE-mail\nAnn\ta@x.example\n");
  ask.Answer(Modal::Ok);
  Click(*page, "BtnEmptyPaste");
  ASSERT_TRUE(WaitUntil([&] { return List().GetCount() == 1; }));
  EXPECT_THAT(Shown("Email"), ElementsAre("a@x.example"));
  Copy("Bob\tb@x.example\tLyon\n");
  // The paste goes before the chosen row, so Bob comes first.
  Grid().SelectRows(0, 0);
  Run("TBXPaste");
  EXPECT_THAT(Shown("Email"), ElementsAre("b@x.example", "a@x.example"));
  EXPECT_THAT(Shown("Envoyé"), ElementsAre("", ""));
}

// Pasted cells spread right and down from the chosen cell: "Anna" and "Lyon" fill Nom and Ville of
// row 0, "Rob" and "Nice" those of row 1. Mailboxes as written in a mail's address line are new
// people instead and push the others down.
TEST_F(RecipientsPage, CellsFillCellsAndMailboxesArePeople) {
  Open("Email\tNom\tVille\r\na@x.example\tAnn\t\r\nb@x.example\tBob\t\r\n");
  Grid().SetSelectedRow(0);
  Grid().SetSelectedCol(*Grid().getColByCaption("Nom"));
  Copy("Anna\tLyon\nRob\tNice\n");
  ask.Answer(Modal::Yes); // replace
  Run("TBXPaste");
  EXPECT_THAT(Shown("Nom"), ElementsAre("Anna", "Rob"));
  EXPECT_THAT(Shown("Ville"), ElementsAre("Lyon", "Nice"));
  Grid().SetSelectedRow(0);
  Grid().SetSelectedCol(*Grid().EmailCol());
  Copy("a@new.example\nb@new.example\n");
  ask.Answer(Modal::Yes); // replace
  Run("TBXPaste");
  EXPECT_THAT(Shown("Email"), ElementsAre("a@new.example", "b@new.example"));
  // The comma has two meanings here: within "Martin, Zoe" it belongs to the name, after Dan's
  // address it divides two people. Quotes around a name are dropped, and an address without a name
  // leaves the name empty.
  Copy("Martin, Zoe <zoe@x.example>; \"Dan\" <dan@x.example>, eve@x.example");
  Run("TBXPaste");
  EXPECT_THAT(Shown("Email"),
              ElementsAre("zoe@x.example", "dan@x.example", "eve@x.example", "a@new.example", "b@new.example"));
  EXPECT_THAT(Shown("Nom"), ElementsAre("Martin, Zoe", "Dan", "", "Anna", "Rob"));
}

// Two names for a list of three could be new people or corrections, so the person is asked. A
// plain column of values, such as towns for Ville or three names for the three rows, goes into the
// cells without a question.
TEST_F(RecipientsPage, PastedPeopleWithoutAddressesTakeNobodysPlaceUnasked) {
  const std::string list =
      "Email\tNom\tVille\r\na@x.example\tAnn\tUlm\r\nb@x.example\tBob\tUlm\r\nc@x.example\tCem\t\r\n";
  // Whether the chosen cell is in Email or in Nom, the names have to end up under Nom, with the
  // address left empty.
  for (const char *column : {"Email", "Nom"})
    for (const char *text : {"Anne Martin\tParis\nMarc Roy\tLyon", "Anne Martin\nMarc Roy"}) {
      SCOPED_TRACE(std::string(column) + text);
      Open(list);
      Grid().SetSelectedRow(0);
      Grid().SetSelectedCol(*Grid().getColByCaption(column));
      Copy(text);
      // No adds the people as new rows at the top, where Yes would write over the cells.
      ask.Answer(Modal::No); // add
      Run("TBXPaste");
      EXPECT_THAT(Shown("Nom"), ElementsAre("Anne Martin", "Marc Roy", "Ann", "Bob", "Cem"));
      EXPECT_THAT(Shown("Email"), ElementsAre("", "", "a@x.example", "b@x.example", "c@x.example"));
    }
  for (const auto &[column, text] : {std::pair("Ville", "Bonn\nRome"), {"Nom", "Anna\nRob\nJim"}}) {
    Open(list);
    ask.Asked.clear();
    Grid().SetSelectedRow(0);
    Grid().SetSelectedCol(*Grid().getColByCaption(column));
    Copy(text);
    Run("TBXPaste");
    EXPECT_THAT(ask.Asked, testing::IsEmpty()) << "a column of values";
    // The count stays at 3, so the values went into existing rows and made no new ones.
    EXPECT_EQ(List().GetCount(), 3);
    EXPECT_THAT(Shown(column)[0], testing::AnyOf("Bonn", "Anna"));
  }
}

// The people are picked out of a letter, whatever greeting or closing surrounds them. The title
// "Mme" is left out, and the rest is divided into first and last name.
TEST_F(RecipientsPage, PeopleAreFoundInALetterAndTheirNamesDivided) {
  const std::string people = "Anne Martin <anne@x.example>\nMme Zoe Roy <zoe@x.example>";
  for (const std::string &letter :
       {people, "Hello,\n" + people, "Hello\r\n\r\n" + people + "\r\n\r\nKind regards\r\nPaul"})
    for (const bool isOnCell : {true, false}) {
      Open("Email\tPrénom\tNom\r\na@x.example\tAnn\tLee\r\n");
      // Nothing may depend on whether a single cell or the whole row was chosen.
      isOnCell ? Grid().SetSelectedRow(0) : Grid().SelectRows(0, 0);
      Copy(letter.c_str());
      Run("TBXPaste");
      EXPECT_THAT(Shown("Email"), ElementsAre("anne@x.example", "zoe@x.example", "a@x.example")) << letter;
      EXPECT_THAT(Shown("Prénom"), ElementsAre("Anne", "Zoe", "Ann"));
      EXPECT_THAT(Shown("Nom"), ElementsAre("Martin", "Roy", "Lee"));
    }
  // A single mailbox has to work as well. The list of the last round is still open, and the new
  // person goes to its top.
  Copy("Bob Hill <bob@x.example>");
  Grid().SelectRows(0, 0);
  Run("TBXPaste");
  EXPECT_EQ(Shown("Email")[0] + Shown("Nom")[0], "bob@x.exampleHill");
}

TEST_F(RecipientsPage, NamesBesideAddressesArePeopleHoweverTheyAreWritten) {
  const std::string list = "Email\tPrénom\tNom\r\na@x.example\tAnn\tLee\r\nb@x.example\tBob\tRay\r\n";
  for (const char *text :
       {"Marcos Gil marcos.gil@x.example\nSofía Ramos info@x.example",
        "Marcos Gil: marcos.gil@x.example\nSofía Ramos: info@x.example\n",
        "Marcos Gil – marcos.gil@x.example\nSofía Ramos (info@x.example)",
        "Marcos Gil, marcos.gil@x.example\nSofía Ramos, info@x.example",
        "Marcos Gil    marcos.gil@x.example\nSofía Ramos   info@x.example",
        "Hola Carmen:\n\nMarcos Gil marcos.gil@x.example\nSofía Ramos info@x.example\n\nUn saludo,\nBeatriz"})
    for (const bool isEmpty : {false, true}) {
      SCOPED_TRACE(text);
      Open(isEmpty ? "Email\tPrénom\tNom\r\n" : list);
      if (!isEmpty) {
        Grid().SetSelectedRow(0);
        Grid().SetSelectedCol(*Grid().getColByCaption("Nom"));
      }
      ask.Asked.clear();
      Copy(text);
      // Only the paste into an empty list brings up a dialog, as the count of questions below
      // confirms: 1 for an empty list, 0 otherwise.
      if (isEmpty) ask.Answer(Modal::Ok);
      Run("TBXPaste");
      ASSERT_TRUE(WaitUntil([&] { return List().GetCount() == (isEmpty ? 2 : 4); }));
      EXPECT_EQ(ask.Asked.size(), isEmpty ? 1U : 0U) << testing::PrintToString(ask.Asked);
      // Reads the list itself and finds the fields by their content, so the check holds whatever
      // the grid displays.
      const auto shown = [&](ContentKind kind) {
        std::string values;
        for (const TRow row : List().Rows()) values += std::string(row.GetField(List().GetFieldByContent(kind))) + ";";
        return values;
      };
      EXPECT_EQ(shown(ContentKind::Email),
                std::string("marcos.gil@x.example;info@x.example;") + (isEmpty ? "" : "a@x.example;b@x.example;"));
      EXPECT_EQ(shown(ContentKind::FirstName), std::string("Marcos;Sofía;") + (isEmpty ? "" : "Ann;Bob;"));
      EXPECT_EQ(shown(ContentKind::LastName), std::string("Gil;Ramos;") + (isEmpty ? "" : "Lee;Ray;"));
    }
}

/// Nobody can tell where the name ends, or they have more columns: nothing is written over.
TEST_F(RecipientsPage, LinesWithAddressesNeverFillTheCellsOfOthers) {
  ask.LeavesTicks = true;
  // The last text begins with a header. It must not become a person, so all four texts lead to the
  // same count: two people who were there and two new ones.
  for (const char *text : {"jean dupont@x.example\neva kern@x.example", "Eva;eva@x.example;Ulm\nJan;jan@x.example;Ulm",
                           "Eva Kern eva@x.example (pays in May)\nJan Roy jan@x.example (no mails)",
                           "Nom    E-mail\nEva    eva@x.example\nJan    jan@x.example"}) {
    Open("Email\tNom\r\na@x.example\tLee\r\nb@x.example\tRay\r\n");
    Grid().SetSelectedRow(0);
    Grid().SetSelectedCol(*Grid().getColByCaption("Nom"));
    Copy(text);
    Run("TBXPaste");
    ASSERT_EQ(List().GetCount(), 4) << text;
    // The new rows are at the top, so the former people are now at 2 and 3 and have to keep their
    // names.
    EXPECT_EQ(Shown("Nom")[2] + Shown("Nom")[3], "LeeRay") << text;
    for (const std::string &address : Shown("Email")) EXPECT_THAT(address, HasSubstr("@x.example")) << text;
  }
}

// The cursor is on a value that a careless paste would destroy, in columns of several kinds. The
// line has to become a row of its own, with the old value untouched one row below.
TEST_F(RecipientsPage, ALineWithAnAddressReplacesNobodysValue) {
  for (const char *column : {"Birthday", "Phone", "Nom", "Town", "Fee"})
    for (const char *text :
         {"Hug Fin <hug@x.example> no more mails", "hug@x.example no more mails", "hug@x.example\tno more mails"}) {
      SCOPED_TRACE(std::string(column) + ": " + text);
      Open("Email\tNom\tBirthday\tPhone\tTown\tFee\r\na@x.example\tAnn\t03/04/1950\t07700900001\tYork\t12\r\n");
      const std::vector<std::string> before = Shown(column);
      ask.LeavesTicks = true;
      Grid().SetSelectedRow(0);
      Grid().SetSelectedCol(*Grid().getColByCaption(column));
      Copy(text);
      ask.Answer(Modal::No); // add, where somebody keeps remarks
      Run("TBXPaste");
      ASSERT_EQ(List().GetCount(), 2);
      EXPECT_EQ(Shown(column)[1], before[0]);
      EXPECT_THAT(Shown("Email")[0], HasSubstr("hug@x.example"));
      // Only a tab divides the address from the remark for certain. In the other two texts the
      // cell keeps more than the bare address, so that the remark isn't lost.
      EXPECT_EQ(Shown("Email")[0] == "hug@x.example", std::string(text).find('\t') != std::string::npos);
    }
}

// A menu opened by key belongs at the chosen row, not at the mouse.
TEST_F(RecipientsPage, TheMenuKeyOpensTheMenuAtTheRow) {
  Open(People);
  page->show();
  // The pointer is put in a corner of the page, so that a menu opened at the mouse would be
  // noticed.
  QCursor::setPos(page->mapToGlobal(QPoint(1, 1)));
  Grid().SetSelectedRow(1);
  // This point is relative to the viewport, while the event takes one relative to the grid. The
  // two must not be mixed, or the menu is off by the size of the headers.
  const QPoint row = Grid().visualRect(Grid().currentIndex()).center();
  const QPoint place = Grid().inputMethodQuery(Qt::ImCursorRectangle).toRect().center();
  QContextMenuEvent key(QContextMenuEvent::Keyboard, place, Grid().mapToGlobal(place));
  QApplication::sendEvent(&Grid(), &key);
  // sendEvent has returned while the menu is open, so the menu must be shown without waiting for a
  // choice; otherwise the test would hang here.
  const QWidget *const menu = QApplication::activePopupWidget();
  ASSERT_TRUE(menu);
  EXPECT_EQ(menu->pos(), Grid().viewport()->mapToGlobal(row));
  // An open popup would catch the keys and clicks of later tests.
  QApplication::activePopupWidget()->close();
}

// A duplicate comes after its original, an inserted row before the chosen one. Deletion that is
// answered with No leaves all five rows.
TEST_F(RecipientsPage, RecipientsAreInsertedDuplicatedAndDeleted) {
  Click(*page, "BtnEmptyInsert");
  EXPECT_EQ(List().GetCount(), 1);
  Open(People);
  Grid().SetSelectedRow(2);
  Run("Dupliquerledestinataire1");
  EXPECT_THAT(Shown("Nom"), ElementsAre("Ann", "Bob", "Carl", "Carl"));
  Grid().SetSelectedRow(0);
  Run("Insrerundestinataire1");
  EXPECT_THAT(Shown("Nom"), ElementsAre("", "Ann", "Bob", "Carl", "Carl"));
  Grid().SelectRows(0, 1);
  ask.Answer(Modal::No);
  Run("Supprimerlaslection1");
  EXPECT_EQ(List().GetCount(), 5);
}

// Marking all takes only the rows of the shown group, but inverting goes over the whole list. So 2
// marks on Ann and Carl turn into 1 on Bob, and deleting the marked removes him although he isn't
// shown.
TEST_F(RecipientsPage, MarksActOnShownOrOnAllRows) {
  Open(People);
  View().IndexationBtnClick(Indexation::Domains);
  ASSERT_TRUE(View().Keys().SelectKeyValue("x.example"));
  EXPECT_THAT(Shown("Nom"), ElementsAre("Ann", "Carl"));
  Run("TBXMarkAll");
  EXPECT_EQ(Marked(), 2);
  Run("Inverserlemarquage1");
  EXPECT_EQ(Marked(), 1); // Bob, whom nobody sees
  ask.Answer(Modal::Yes);
  Run("Supprimerleslignesmarques1");
  EXPECT_EQ(List().GetCount(), 2);
}

// The new row has no address and so belongs to no domain, but it has to stay in sight, or the
// person couldn't fill it in.
TEST_F(RecipientsPage, AnEditEndsOnItsOwnRowAndNewRowsStayWhileAGroupIsShown) {
  Open(People);
  View().IndexationBtnClick(Indexation::Domains);
  ASSERT_TRUE(View().Keys().SelectKeyValue("x.example"));
  Run("Insrerundestinataire1");
  QTest::qWait(450); // the groups are counted anew
  EXPECT_THAT(Shown("Nom"), ElementsAre("", "Ann", "Carl"));

  Grid().SetSelectedRow(2);
  Grid().SetSelectedCol(*Grid().getColByCaption("Nom"));
  Grid().Edit();
  QTest::keyClicks(QApplication::focusWidget(), "Zoe");
  // The list shrinks while the editor is open: Carl moves from shown row 2 to 1. The typed text
  // has to follow him; written by the old index it would miss its row.
  List().Get(0).SetFlag(RowFlag::ToDelete, true); // the page moves up by a row
  List().Rows().PackToDelete();
  QCoreApplication::processEvents();
  QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
  QCoreApplication::processEvents();
  EXPECT_THAT(Shown("Nom"), ElementsAre("Ann", "Zoe"));
}

// Deleting asks first when the request may be a slip: with a mere cell chosen, or with everything
// chosen. One whole row of somebody without a known history goes at once.
TEST_F(RecipientsPage, NobodyIsDeletedByASlip) {
  Open("Email\tNom\r\na@x.example\tAnn\r\nb@y.example\tBob\r\nc@x.example\tCarl\r\n");
  Grid().SetSelectedRow(0);
  ask.Answer(Modal::No);
  Run("Supprimerlaslection1"); // with a cell chosen
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("Recipients to delete from the list: 1.")));
  QTest::keyClick(&Grid(), Qt::Key_A, Qt::ControlModifier);
  ask.Answer(Modal::No);
  Run("TBXDelete");
  QCoreApplication::processEvents();
  EXPECT_THAT(ask.Asked.back(), HasSubstr("list: 3."));
  EXPECT_EQ(List().GetCount(), 3);
  Grid().SelectRows(1, 1); // one whole row, and nothing is known of the person
  Run("TBXDelete");
  QCoreApplication::processEvents();
  EXPECT_THAT(Shown("Nom"), ElementsAre("Ann", "Carl"));
  // After a deletion the next row has to be chosen as a whole row again; with only a cell chosen,
  // the key would mean something else.
  Run("TBXDelete"); // the same key once more means the next person, not a cell
  EXPECT_THAT(Shown("Nom"), ElementsAre("Ann"));
}

// Undo has two levels. In an open editor it takes back typed text; in the grid it takes back
// changes of the list, one at a time and the latest first.
TEST_F(RecipientsPage, KeysTakeBackWhatWasDoneAndTypedTextFirst) {
  Open("Email\tNom\r\na@x.example\tAnn\r\nb@y.example\tBob\r\nc@x.example\tCarl\r\n");
  const auto press = [](int key, Qt::KeyboardModifiers keys = {}) {
    // The focus moves between the grid and its editor, so the key goes to whichever has it now, as
    // on a real keyboard.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key(key), keys);
    QCoreApplication::processEvents();
  };
  Grid().setFocus();
  Grid().SelectRows(0, 0);
  press(Qt::Key_Delete);
  press(Qt::Key_Delete);
  EXPECT_THAT(Shown("Nom"), ElementsAre("Carl"));
  Grid().SetSelectedRow(0);
  Grid().SetSelectedCol(*Grid().getColByCaption("Nom"));
  Grid().Edit();
  QTest::keyClicks(QApplication::focusWidget(), "Zoe");
  press(Qt::Key_Z, Qt::ControlModifier); // in the text
  press(Qt::Key_Return);
  EXPECT_THAT(Shown("Nom"), ElementsAre("Carl"));
  Grid().setFocus();
  press(Qt::Key_Z, Qt::ControlModifier);
  press(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_THAT(Shown("Nom"), ElementsAre("Ann", "Bob", "Carl"));
  // The two deletions were all there was to undo, so the edit that ended with the old name has
  // left no step of its own.
  EXPECT_FALSE(Action("TBXUndo").isEnabled());
  QTest::keySequence(QApplication::focusWidget(), QKeySequence::Redo);
  QCoreApplication::processEvents();
  EXPECT_THAT(Shown("Nom"), ElementsAre("Bob", "Carl"));
}

// The ticks count before the chosen cell. The question changes only when the chosen person isn't
// among the ticked, because then it is unclear who is meant.
TEST_F(RecipientsPage, TheButtonDeletesThoseWhoAreTicked) {
  Open("Email\tNom\r\na@x.example\tAnn\r\nb@y.example\tBob\r\nc@x.example\tCarl\r\n");
  workspace.Recipients.ImportText("Email\tNom\r\na@x.example\tAnn\r\nb@y.example\tBob\r\nc@x.example\tCarl\r\n");
  QCoreApplication::processEvents();
  for (const int row : {0, 1}) List().Get(row).SetFlag(RowFlag::Marked, true);
  ask.Answer(Modal::No);
  Run("Supprimerlaslection1");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("Recipients to delete from the list: 2.")) << "nothing else is chosen";
  // Bob is ticked himself, so choosing him changes nothing: it is still 2.
  Grid().SetSelectedRow(1);
  ask.Answer(Modal::No);
  Run("Supprimerlaslection1");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("Recipients to delete from the list: 2."));
  // Carl isn't ticked, so the question now speaks of the marked people. Closing it deletes nobody,
  // and Yes deletes the two marked and leaves Carl.
  Grid().SetSelectedRow(2);
  ask.Answer({.closed = true});
  Run("Supprimerlaslection1");
  EXPECT_THAT(ask.Asked.back(), HasSubstr("Marked recipients: 2."));
  EXPECT_EQ(List().GetCount(), 3);
  ask.Answer(Modal::Yes);
  Run("Supprimerlaslection1");
  EXPECT_THAT(Shown("Nom"), ElementsAre("Carl"));
}

TEST_F(RecipientsPage, TheSearchBarHasASecondRowBesideAWidePanel) {
  Open(People);
  Run("TBXShowSeek1");
  auto &bar = View().SeekBar();
  const auto top = [&](const char *name) {
    // The fields may lie in widgets of their own within the bar, so their heights are compared in
    // the bar's coordinates.
    const auto field = bar.findChild<QWidget *>(name);
    return field->mapTo(&bar, QPoint()).y();
  };
  // The large width comes twice, to show that the second row also goes away again.
  for (const int width : {900, 400, 900}) {
    bar.resize(width, bar.height());
    // Places the fields at once, without waiting for the event loop.
    bar.layout()->activate();
    EXPECT_EQ(top("cbSeekKind") > top("NewEditSeekText"), width == 400) << width;
  }
}

// With the first action typing moves to the first hit by itself, and Return goes on from there.
// With the marking action typing changes nothing until Return, since half a word would mark the
// wrong people.
TEST_F(RecipientsPage, TypingSearchesAndMarkingWaitsForReturn) {
  Open(People);
  Run("TBXShowSeek1");
  auto &bar = View().SeekBar();
  const auto text = bar.findChild<QLineEdit *>("NewEditSeekText");
  const auto next = bar.findChild<QToolButton *>("BtnNextSeek");
  QTest::keyClicks(text, "x.ex");
  // The button is enabled once there are hits, so it serves as the sign that the search is done.
  ASSERT_TRUE(WaitUntil([&] { return next->isEnabled(); }));
  EXPECT_EQ(Grid().GetSelectedRow(), 0);
  next->click();
  EXPECT_EQ(Grid().GetSelectedRow(), 2);
  text->setText("x.exa");
  ASSERT_TRUE(WaitUntil([&] { return next->isEnabled(); }));
  // A changed text starts again at the first hit, even though row 2 matches too.
  EXPECT_EQ(Grid().GetSelectedRow(), 0);
  QTest::keyClick(text, Qt::Key_Return);
  EXPECT_EQ(Grid().GetSelectedRow(), 0) << "who types a word and Return wants the first";
  QTest::keyClick(text, Qt::Key_Return);
  EXPECT_EQ(Grid().GetSelectedRow(), 2) << "Return goes on";
  QTest::keyClick(text, Qt::Key_Return);
  EXPECT_EQ(Grid().GetSelectedRow(), 0) << "and begins again";
  text->setText("Bob");
  ASSERT_TRUE(WaitUntil([&] { return Grid().GetSelectedRow() == 1; }));
  EXPECT_EQ(Grid().GetSelectedCol()->Caption, "Nom");
  // Searches for the first row's own key, which would be a sure hit if that hidden field were
  // searched.
  text->setText(
      QString::fromStdString(std::string(List().Get(0).GetField(List().GetFieldByContent(ContentKind::Md5)))));
  QTest::qWait(20);
  EXPECT_FALSE(next->isEnabled()) << "nobody sees the keys";
  text->clear();
  bar.findChild<QComboBox *>("cbSeekAction")->setCurrentIndex(1);
  QTest::keyClicks(text, "bob");
  QTest::qWait(20);
  EXPECT_EQ(Marked(), 0);
  QTest::keyClick(text, Qt::Key_Return);
  EXPECT_EQ(Marked(), 1);
}

// The column to search in is remembered by name. "Pays" moves from third to first place and stays
// chosen; a column that no longer exists gives way to the first entry.
TEST_F(RecipientsPage, TheSearchBarFollowsTheList) {
  Open("Nom\tVille\tPays\tEmail\r\nAnna\tLyon\tFR\ta@x.example\r\nBob\tFR\tDE\tb@x.example\r\n");
  Run("TBXShowSeek1");
  auto &bar = View().SeekBar();
  const auto space = bar.findChild<QComboBox *>("cbSeekSpace");
  // Marks what it finds and returns the number of marks. Searching Statut gives 1 right after Pays
  // gave 2, so a new search replaces the earlier marks.
  const auto find = [&](const char *text) {
    bar.findChild<QLineEdit *>("NewEditSeekText")->setText(text);
    bar.findChild<QComboBox *>("cbSeekAction")->setCurrentIndex(1);
    bar.SeekDest(true);
    return Marked();
  };
  space->setCurrentText("Pays");
  TDataList other;
  other.LoadFromText("Pays\tNom\tStatut\tEmail\r\nFR\tCarl\tDE\tc@x.example\r\nFR\tDora\tFR\td@x.example\r\n");
  ASSERT_EQ(workspace.Recipients.ReplaceWith({.List = other}), 2);
  ASSERT_TRUE(WaitUntil([&] { return space->findText("Statut") > 0; }));
  EXPECT_EQ(space->currentText(), "Pays");
  EXPECT_EQ(find("FR"), 2);
  EXPECT_LT(space->findText("Ville"), 0);
  space->setCurrentText("Statut");
  EXPECT_EQ(find("FR"), 1);
  Open("Nom\tVille\tCode\tEmail\r\nAnna\tLyon\tFR\ta@x.example\r\n");
  // "Code" is third here, as "Statut" was in the list before. Were the choice kept by position, it
  // would fall on "Code".
  ASSERT_TRUE(WaitUntil([&] { return space->findText("Code") > 0; }));
  EXPECT_EQ(space->currentIndex(), 0) << "no column that nobody has chosen";
}

// Both pages show the same list, but filter, marks, sorting and chosen row belong to each view
// alone and survive while the page is hidden.
TEST_F(RecipientsPage, TheResultsPageHasAViewOfItsOwn) {
  Open(People);
  // The view is fetched before the page is released, and used through this reference from then on.
  TRecipientsView &view = View();
  QStackedWidget pages;
  const auto other = new TRecipientsView(workspace, true);
  // The stack becomes the owner and deletes its pages, so the fixture must let go of the page or
  // it would be deleted twice.
  pages.addWidget(page.release());
  pages.addWidget(other);
  pages.addWidget(new QWidget);
  pages.show();
  view.IndexationBtnClick(Indexation::Domains);
  view.Keys().SelectKeyValue("x.example");
  view.Grid().SetSelectedRow(1);
  view.Grid().GetRow(1).SetFlag(RowFlag::Marked, true);
  // Starts from a clean state, so that the check below proves that marks and sorting on the
  // results page don't count as changes of the campaign.
  workspace.Campaign.SetDirty(false);

  pages.setCurrentIndex(1);
  EXPECT_EQ(other->Grid().GetRowCount(), 3);
  const TRowView &results = other->Grid().View();
  EXPECT_EQ(results.MarkedCount(), 0);
  results.Mark(other->Grid().GetRow(0), true);
  TCol &name = *other->Grid().getColByField(1);
  name.Descending = true;
  other->Grid().DoColSort(name);
  EXPECT_EQ(other->Grid().GetRow(0).GetField(1), "Carl");
  EXPECT_EQ(List().Get(0).GetField(1), "Ann") << "the order of the list is saved and sent";
  EXPECT_FALSE(workspace.Campaign.IsDirty());
  view.RowsEdited(); // the groups of the page that isn't seen
  QTest::qWait(450);
  EXPECT_EQ(other->Grid().GetRowCount(), 3);

  // The empty third page hides both views, so what follows happens while neither is seen.
  pages.setCurrentIndex(2);
  workspace.Recipients.View.Mark(List().Get(0), true); // by another room
  List().AddLine("d@x.example\tDan");
  pages.setCurrentIndex(0);
  // Carl was marked on this page and Ann in the meantime, which makes 2. The group has three rows
  // with Dan, and Carl is still the current one.
  EXPECT_EQ(Marked(), 2);
  EXPECT_EQ(view.Grid().GetRowCount(), 3);
  EXPECT_EQ(view.Grid().GetCurrentRow().GetField(1), "Carl");
  pages.setCurrentIndex(1);
  EXPECT_EQ(results.MarkedCount(), 1);
  EXPECT_EQ(other->Grid().GetRow(0).GetField(1), "Carl");
  // Dan is appended at the end and not sorted in; by descending name he would come before Carl.
  EXPECT_EQ(other->Grid().GetRow(3).GetField(1), "Dan");
}

// The list has no title column, so this grouping first has to ask. After No there must be neither
// such a column (-1 means none) nor a changed grouping.
TEST_F(RecipientsPage, WhoeverCancelsGroupingByTitleKeepsTheGroups) {
  Open("Email\tPr\u00E9nom\r\na@x.example\tAnn\r\nb@y.example\tBob\r\n");
  View().IndexationBtnClick(Indexation::Domains);
  ASSERT_TRUE(View().Keys().SelectKeyValue("x.example"));
  ask.Answer(Modal::No);
  Run("TBXPolitenessIdx");
  EXPECT_EQ(View().IndexedBy(), Indexation::Domains);
  EXPECT_THAT(Shown("Email"), ElementsAre("a@x.example"));
  EXPECT_EQ(List().GetFieldByContent(ContentKind::Greeting), -1);
}

// The grouping has to hold on to the address column itself. The inserted column moves it from 0 to
// 1, and a remembered number would then group by the empty new column.
TEST_F(RecipientsPage, GroupsFollowTheirColumn) {
  Open(People);
  View().IndexationBtnClick(Indexation::Domains);
  View().Keys().SelectKeyValue("x.example");
  List().InsertColumn(0, FieldType::Str, ContentKind::None, "New");
  workspace.Recipients.View.ApplyFilters();
  EXPECT_EQ(Grid().GetRowCount(), 2);
  List().DeleteColumn(0);
  workspace.Recipients.View.ApplyFilters();
  EXPECT_EQ(Grid().GetRowCount(), 2);

  const TKeyList &keys = workspace.Recipients.View.Keys();
  List().AddLine("d@x.example"); // by whatever way people come and go
  // The groups are counted with a delay, hence the wait: Ann, Carl and the new address make 3.
  EXPECT_TRUE(WaitUntil([&] { return keys.GetKeyCount(keys.IndexOf("x.example")) == 3; }, 3000));

  // The list gets new columns with the same captions, so anything held from the old ones must not
  // be used any more. The two domains have to be found again.
  List() = TDataList(List()); // columns that only look the same
  EXPECT_TRUE(WaitUntil([&] { return keys.GetCount() == 2; }, 3000));
  EXPECT_EQ(View().IndexedBy(), Indexation::Domains);
}

TEST_F(RecipientsPage, ACampaignOpensAtTheTop) {
  std::string list = "Email\r\n";
  for (int i = 0; i < 100; ++i) list += "a" + std::to_string(i) + "@x.example\r\n";
  Open(list);
  Grid().SetSelectedRow(80);
  QCoreApplication::processEvents();
  // Makes sure that the grid has really scrolled away from the top; otherwise opening the list
  // again would prove nothing.
  ASSERT_GT(Grid().rowAt(0), 0);
  Open(list);
  EXPECT_EQ(Grid().rowAt(0), 0);
  // -1 means that no row is chosen: row 80 of the former list says nothing about the new one.
  EXPECT_EQ(Grid().GetSelectedRow(), -1);
  EXPECT_FALSE(workspace.Recipients.View.Chosen);
}

// Ann now counts as reached through something outside this list. Her state changes, but neither
// she nor the chosen group may vanish from the page.
TEST_F(RecipientsPage, TheChosenGroupStaysWhenPeopleCountAsReached) {
  Open(People);
  View().IndexationBtnClick(Indexation::Domains);
  ASSERT_TRUE(View().Keys().SelectKeyValue("x.example"));
  const std::string address = "a@x.example";
  workspace.Recipients.ReachElsewhere({&address, 1});
  QCoreApplication::processEvents();
  EXPECT_THAT(Shown("Nom"), ElementsAre("Ann", "Carl"));
}

// The refresh brings the people in the order C, B, A. B keeps his place, the new A is appended,
// and C stays hidden because he is at y.example.
TEST_F(RecipientsPage, ARefreshKeepsTheChosenGroup) {
  Open("Email\tNom\r\nb@x.example\tB\r\nc@y.example\tC\r\n");
  View().IndexationBtnClick(Indexation::Domains);
  ASSERT_TRUE(View().Keys().SelectKeyValue("x.example"));
  TFetchedTable table{.Infos = {.List = "Recipients.txt", .Mapping = {{"Email", {"Email"}}, {"Nom", {"Nom"}}}}};
  table.People.LoadFromText("Email\tNom\nc@y.example\tC\nb@x.example\tB\na@x.example\tA\n");
  workspace.Recipients.Refresh({table});
  QCoreApplication::processEvents();
  EXPECT_THAT(Shown("Nom"), ElementsAre("B", "A"));
}

// The new A has to be sorted in before B, although the table has it last. Undo takes A away and
// leaves the others sorted.
TEST_F(RecipientsPage, ARefreshKeepsTheSorting) {
  Open("Email\tNom\r\nb@x.example\tB\r\nc@x.example\tC\r\n");
  Grid().DoColSort(*Grid().getColByField(List().Fields().FindByCaption("Nom")));
  TFetchedTable table{.Infos = {.List = "Recipients.txt", .Mapping = {{"Email", {"Email"}}, {"Nom", {"Nom"}}}}};
  table.People.LoadFromText("Email\tNom\nc@x.example\tC\nb@x.example\tB\na@x.example\tA\n");
  workspace.Recipients.Refresh({table});
  EXPECT_THAT(Shown("Nom"), ElementsAre("A", "B", "C"));
  workspace.Recipients.Undo();
  EXPECT_THAT(Shown("Nom"), ElementsAre("B", "C"));
}

// With a whole column chosen, the new one takes its place; with only a cell chosen, it becomes the
// first of the list.
TEST_F(RecipientsPage, ColumnsAreInsertedAndSorted) {
  Open(People);
  Grid().SetSelectedRow(0);
  Grid().SelectCol(1);
  Run("Insrerunecolonne1");
  EXPECT_EQ(Grid().GetCol(1)->Caption, "Field_1");
  EXPECT_EQ(List().getFieldCaption(1), "Field_1");
  Grid().SetSelectedRow(0);
  Grid().SetSelectedCol(*Grid().GetCol(2));
  Run("Insrerunecolonne1"); // beside a cell it is the first
  EXPECT_EQ(List().getFieldCaption(0), "Field_2");
  List().DeleteColumn(0);
  // After the deletion the columns are Email, Field_1 and Nom, so index 2 is the name.
  Grid().SelectCol(2);
  Run("TriValeur");
  Run("TriDecroissant");
  EXPECT_THAT(Shown("Nom"), ElementsAre("Carl", "Bob", "Ann"));
  EXPECT_TRUE(Action("TriValeur").isChecked());
  Run("TriLongueur");
  // By descending length Carl comes first with 4 letters. Bob and Ann have 3 each and keep the
  // order they had.
  EXPECT_THAT(Shown("Nom"), ElementsAre("Carl", "Bob", "Ann"));
  Run("TriFrequence");
  // Sorting by frequency offers no choice of direction.
  EXPECT_FALSE(Action("TriDecroissant").isEnabled());
}

TEST_F(RecipientsPage, AnotherProgramsChangeIsThereWithinTwoSeconds) {
  workspace.Watch.Start([] { return true; });
  Open(People);
  const std::string file = folder + CampaignFile::Recipients;
  WriteFile(file, "Email\r\nd@x.example\r\n");
  // Sets the time of the file ahead, so that the change is noticed even if both versions were
  // written within the same tick of the file system's clock.
  std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() + std::chrono::seconds(2));
  EXPECT_TRUE(WaitUntil([&] { return List().GetCount() == 1; }, 2000));

  QString status;
  QObject::connect(page.get(), &TMainPage::StatusChanged, [&](const QString &text) { status = text; });
  // This version gets the present time, which can be earlier than the one set above. A different
  // time has to be enough; waiting for a later one would miss the change.
  WriteFile(file, "Email\r\nd@x.example\r\ne@x.example\r\n");
  EXPECT_TRUE(WaitUntil([&] { return status.startsWith("Recipients: 2 "); }, 3000));
}

// Somebody who answers "Later" is asked again only when something new has happened, and keeps what
// he has typed.
TEST_F(RecipientsPage, WhoDecidesLaterAboutAColleaguesCampaignIsLeftInPeace) {
  Open(People);
  TPen colleague(workspace.Jobs);
  ASSERT_FALSE(colleague.Take(folder));
  workspace.Watch.Start([] { return true; });
  ask.Asked.clear();
  // Where no question is expected, this waits the full four seconds, which makes the test slow but
  // shows that none comes.
  const auto isAsked = [&](size_t times) { return WaitUntil([&] { return ask.Asked.size() == times; }, 4000); };
  ask.Answer(Modal::Cancel); // "Later"
  List().Get(0).SetField(1, "typed");
  workspace.Campaign.SetDirty(true);
  EXPECT_TRUE(isAsked(1));
  WriteFile(folder + CampaignFile::Text, "saved by the colleague");
  // The file has changed, but the colleague isn't done yet, so a question now would come too
  // early. It follows once he lets go.
  EXPECT_FALSE(isAsked(2)) << "while the colleague writes";
  ask.Answer(Modal::Cancel);
  colleague.LetGo();
  EXPECT_TRUE(isAsked(2));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("was changed elsewhere"));
  EXPECT_FALSE(isAsked(3));
  EXPECT_EQ(List().Get(0).GetField(1), "typed");
}

// Checks the page both empty and with a list and the search bar, since different texts are
// visible. An empty result from CutOff means that nothing is cut off.
TEST_F(RecipientsPage, AllTextsFitInEveryLanguage) {
  for (const char *language : {"fr", "us", "de", "es"}) {
    SetLanguage(language);
    LoadLanguage();
    QCoreApplication::processEvents();
    EXPECT_EQ(CutOff(*page), "") << language;
    Open(People);
    View().ShowSeek(true);
    QCoreApplication::processEvents();
    EXPECT_EQ(CutOff(*page), "") << language;
    // Long words must not force the page to be wider than this in any of the four languages.
    EXPECT_LE(page->minimumSizeHint().width(), 840) << language;
    // Empties the list and tells the page, so that the next language starts with the empty page
    // again.
    List().Clear();
    emit workspace.Recipients.DestFileChanged();
  }
}
