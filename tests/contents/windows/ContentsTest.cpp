// Texts that only some people read, as a person makes them, up to the mails that leave.
#include "contents/windows/Contents.h"
#include "contents/OpenWorkspace.h"
#include "contents/windows/AddOptionSUB.h"
#include "contents/windows/ContentList.h"
#include "contents/windows/ContentTabs.h"
#include "contents/windows/EditRefTextSUB.h"
#include "contents/windows/FrameSubstitution.h"
#include "contents/windows/RuleFields.h"
#include "contents/windows/RuleGrid.h"
#include "contents/windows/TextForSomeForm.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "editor/windows/SourceView.h"
#include "sending/SendSession.h"
#include "shared/Strings.h"
#include "support/CutOff.h"
#include "support/MailServer.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "ui/DrawTab.h"
#include "workspace/Campaigns.h"
#include "workspace/UnsavedWork.h"
#include <QAction>
#include <QClipboard>
#include <QComboBox>
#include <QCompleter>
#include <QKeyEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QTextCursor>
#include <QToolButton>
#include <QVBoxLayout>
#include <Qsci/qsciscintilla.h>
#include <gmock/gmock.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Each test gets a fixture of its own and so starts with fresh folders, an open campaign and three
// people: Ann and Cid in Portland, Bob in Salem. The page is the real window on that workspace;
// answers to questions come from ask, and what is done in dialogs comes from person.
class Contents : public testing::Test, protected TOpenWorkspace {
protected:
  // The page is connected to the texts before it is shown. It is made the active window as well,
  // because widgets get the keyboard focus only in an active one and many tests type.
  Contents() {
    page = std::make_unique<TMessagePage>(*workspace);
    ConnectContents(*page, *workspace);
    page->resize(1000, 700);
    page->show();
    QApplication::setActiveWindow(page.get());
  }
  // Members go in reverse order, so person would be destroyed before page. Resetting here lets the
  // page close while everything it uses still exists.
  ~Contents() override { page.reset(); }
  // The tab is brought forward first, so the frame is visible and its widgets can take clicks and
  // keys.
  TFrameSubstitution &Frame() {
    page->ShowTab("tsSubstitutions");
    return *page->findChild<TFrameSubstitution *>();
  }
  /// As a click on its button or menu entry, once it is offered.
  void Run(const char *action) {
    // Finds the action by its object name and insists that it is enabled, as a person could not
    // click it otherwise.
    QAction *found = Frame().findChild<QAction *>(action);
    ASSERT_TRUE(found && found->isEnabled()) << action;
    // One turn of the event loop after the action: the zero timer is handled there, together with
    // what the action has put off. Only then do the tests look at lists and grids.
    bool done = false;
    found->trigger();
    QTimer::singleShot(0, [&] { done = true; });
    ASSERT_TRUE(WaitUntil([&] { return done; }));
    QCoreApplication::processEvents();
  }
  // The visual editor loads its page in its own time. Commands given while it is still busy could
  // meet the former content, hence the wait.
  void Show(const char *html) {
    workspace->Campaign.Content.SetSource(html);
    page->ShowTab("tsWysiwyg");
    ASSERT_TRUE(WaitUntil([&] { return !page->Design().Editor().Busy(); }));
  }
  // Sends the open campaign through the real session to a server on this computer and returns the
  // status with which it ended, "OK" when all went well. Tracking and pauses are switched off, so
  // the mails hold only the message and leave without delay.
  std::string Send(const TMailServer &server) {
    workspace->Campaign.Content.Change([](TMessageRecords &message) {
      message.TrackingActive = false;
      message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@example.org";
      message.HeaderInfos.Subject = "News";
    });
    workspace->Campaign.ChangePreferences([&](TCampaignPreferences &preferences) {
      preferences.Smtp.Server = "localhost";
      preferences.Smtp.Port = server.Port();
      preferences.Smtp.Sender = "shop@example.org";
      preferences.PauseCount = 0;
    });
    workspace->Program.CheckList = 0;
    // Empty until the session ends, which keeps "never ended" apart from an ending with an empty
    // status. The connection is made before the start so that no early end is missed.
    std::optional<std::string> status;
    QObject::connect(&workspace->Sending, &TSendSession::Ended, [&](const std::string &told) { status = told; });
    workspace->Sending.DoSendCampaign(false, {});
    EXPECT_TRUE(WaitUntil([&] { return status.has_value(); }));
    return status.value_or("never ended");
  }

  std::unique_ptr<TMessagePage> page;
  TPerson person;
};

// The whole way of a text: chosen in the message, written in the dialog for one town with other
// words for the rest, put into the message as a placeholder and sent to all three people.
TEST_F(Contents, PeopleInPortlandReadAnotherText) {
  Show("<p>Come and see us:</p><p>Where?</p>");
  Editor &editor = page->Design().Editor();
  editor.SelectAll();
  ASSERT_TRUE(WaitUntil([&] { return editor.State().HasSelection; }));
  // Only queued here; it runs when the dialog opens, which the menu entry further down brings
  // about.
  person.Then([this](QWidget &form) {
    QTest::keyClicks(form.focusWidget(), "Portland"); // the keyboard is where the first empty field is
    EXPECT_THAT(form.findChild<QPlainTextEdit *>("EditText")->toPlainText().toStdString(), HasSubstr("Where?"));
    TypeInto(form, "EditText", "5 Oak Street & around");
    TypeInto(form, "EditOtherwise", "www.shop.example");
    const size_t before = workspace->Campaign.References.Items.size();
    // The end of a session stores what the open dialog holds. If the session goes on after all and
    // ends again, the same text must not be added a second time, so the count stays at one more.
    for (int logOut = 0; logOut < 2; ++logOut) { // and the person stays
      workspace->Campaigns.Unsaved().KeepAtEnd();
      EXPECT_EQ(workspace->Campaign.References.Items.size(), before + 1);
    }
    Click(form, "BOK");
  });
  // The menu of references is filled by the update, so it must come first; before it the list
  // could still describe an earlier selection.
  page->Commands().Update();
  ASSERT_FALSE(page->References().isEmpty());
  page->References().actions().front()->trigger();
  // The editor takes the new placeholder in its own time. Each round commits the view to the
  // campaign and looks again, until the source has it.
  ASSERT_TRUE(WaitUntil([&] {
    page->Commit();
    return workspace->Campaign.Content.GetSource().find("{ref_Portland}") != std::string::npos;
  }));
  workspace->Campaign.Content.SetText("{ref_Portland}");

  const TMailServer server;
  EXPECT_EQ(Send(server), "OK") << testing::PrintToString(ask.Asked);
  ASSERT_EQ(server.Mails().size(), 3u);
  // Both forms of each mail are checked: in the plain one the words follow a line break and "&"
  // stands as it is, in the html they follow a tag and it reads "&amp;". The words for the other
  // group may occur in neither.
  for (const TMailServer::TMail &mail : server.Mails()) {
    const bool isInSalem = mail.Recipients.at(0) == "bob@x.example";
    EXPECT_THAT(mail.Text, HasSubstr(isInSalem ? "\r\nwww.shop.example" : "\r\n5 Oak Street & around"));
    EXPECT_THAT(mail.Text, HasSubstr(isInSalem ? ">www.shop.example" : ">5 Oak Street &amp; around"));
    EXPECT_THAT(mail.Text, Not(HasSubstr(isInSalem ? "Oak" : "www.")));
  }
}

// One editor shows several versions of a text in turn. Had Undo kept its steps, it would put
// "Munich" into the version for Cologne, so nothing may be there to undo after a change of
// version.
TEST_F(Contents, NoUndoBringsTheWordsOfAnotherVersion) {
  TContentTabs tabs(*workspace, TContentTabs::Kind::Content);
  tabs.resize(900, 600);
  tabs.show();
  TDesignView &design = tabs.Design();
  for (const char *text : {"<p>Munich</p>", "<p>Cologne</p>"}) {
    tabs.Show(text);
    ASSERT_TRUE(WaitUntil([&] { return !design.Editor().Busy(); }));
    design.Editor().SelectAll();
    ASSERT_TRUE(WaitUntil([&] { return design.Editor().State().HasSelection; }));
    EXPECT_FALSE(design.CanDo(EditItem::Undo)) << text;
  }
}

// What the others read takes over the link and the bold type of the chosen words, so a button
// stays a button. As long as nothing is typed for them, the result stays empty instead of being a
// link without words.
TEST_F(Contents, TheOthersReadTheirWordsOnTheSameButton) {
  TTextForSomeForm form(workspace->Contents, "<a href=\"https://e.org/\"><b>40% off</b></a>");
  EXPECT_EQ(form.Text().Otherwise, "");
  form.findChild<QPlainTextEdit *>("EditOtherwise")->setPlainText("Buy");
  EXPECT_EQ(form.Text().Otherwise, "<a href=\"https://e.org/\"><b>Buy</b></a>");
}

/// Its stored files have a use of their own for that sign.
TEST_F(Contents, ATextWithACurrencySignMayBeForSome) {
  // The sign stands in an attribute, in the words and as an entity, and it must be dropped in all
  // three while the tags around stay. Two blanks remain where it stood between "5" and "off".
  TTextForSomeForm form(workspace->Contents, "<b title=\"\u00A4\">5 \u00A4 off</b> &curren; <i>today</i>");
  form.findChild<QComboBox *>("CBChamps")->setCurrentIndex(0);
  // Typed at the end, so the words are really changed by hand. The new letter has to join the
  // italic word before it.
  QTextCursor end(form.findChild<QPlainTextEdit *>("EditText")->document());
  end.movePosition(QTextCursor::End);
  end.insertText("!");
  const std::string name = workspace->Contents.AddForSome(form.Text());
  const TReference *made = workspace->Contents.References().GetReferenceWithName(name);
  ASSERT_TRUE(made && made->Contents.size() == 1);
  EXPECT_EQ(made->Contents[0].Text, "<b title=\"\">5  off</b>  <i>today!</i>");
  EXPECT_EQ(made->Contents[0].Rules.size(), 1u);
}

// An empty value is a question of its own, whether a field is empty or not, and so is ready.
// Without a column there is nothing to compare, and the form must not be.
TEST_F(Contents, ATextMayBeForThoseWhoHaveAValueOrNone) {
  TTextForSomeForm form(workspace->Contents, "from {City}");
  form.findChild<QComboBox *>("CBChamps")->setCurrentIndex(-1);
  EXPECT_FALSE(form.IsReady());
  form.findChild<QComboBox *>("CBChamps")->setCurrentIndex(0);
  for (const SeekKind kind : {SeekKind::Equal, SeekKind::NotEqual}) {
    form.findChild<QComboBox *>("CBRecherche")->setCurrentIndex(int(kind));
    EXPECT_TRUE(form.IsReady());
  }
}

// The first suitable place takes the new words and the rest of the choice goes, down to list
// points, pictures and whole tables. Only the cells of a kept row stay, emptied, because the row
// must keep its number of columns.
TEST_F(Contents, TheOthersReadNoEmptyPointsAndTables) {
  const std::string rest = "<ul>\n<li>one</li>\n<li>two</li></ul><img src=\"a.png\"><p>end</p>";
  // In the fourth case the heading goes and the paragraph stays, so the others read plain text in
  // plain type: "Soon" even comes after the emptied bold tag.
  for (const auto &[chosen, expected] :
       {std::pair("<div class=\"box\">Offer</div><table><tr><td>oil</td><td>5</td></tr></table>" + rest,
                  "<div class=\"box\">Soon</div>"),
        {"<tr><td>oil</td><td>5</td></tr><tr><td>" + rest + "</td></tr>", "<tr><td>Soon</td><td></td></tr>"},
        {"<tr><td><img src=\"a.png\"></td></tr>", "<tr><td>Soon</td></tr>"},
        {"<h2>Autumn</h2><p><b>New:</b> our tea</p>", "<p><b></b>Soon</p>"},
        {"See <a href=\"https://e.org/\">our shop in Portland</a>", "Soon"}})
    EXPECT_EQ(TWordsOfHtml(chosen).Instead("Soon"), expected);
}

/// The rows below would move aside.
TEST_F(Contents, RowsThatShareACellStayWhole) {
  // Monday reaches over two rows, so the second row has only one cell of its own. Removing that
  // row or cutting the first alone would shift whatever follows in the table.
  const std::string first = "<tr><td rowspan=\"2\" style=\"color:red\">Monday</td><td>18:00</td></tr>",
                    rows = first + "<tr><td>19:30</td></tr>",
                    alone = "<tr><td colspan=\"2\" style=\"color:red\">None</td></tr>";
  // A single line needs no columns: all rows become one, whose cell spans both columns and no
  // longer reaches downwards, as nothing is left below it.
  EXPECT_EQ(TWordsOfHtml(rows).Instead("None"), alone);
  EXPECT_EQ(
      TWordsOfHtml("<table><tbody>" + rows + "<tr><td>Friday</td><td>20:00</td></tr></tbody></table>").Instead("None"),
      "<table><tbody>" + alone + "</tbody></table>");
  // Two lines fill the two cells of the first row. Monday's cell still spans two rows, so the
  // second row has to stay, if only with an empty cell.
  EXPECT_EQ(TWordsOfHtml(rows).Instead("Tuesday\n17:00"),
            "<tr><td rowspan=\"2\" style=\"color:red\">Tuesday</td><td>17:00</td></tr><tr><td></td></tr>");
  TWordsOfHtml words(rows);
  // Deleting words by hand empties the cell but keeps it, for the same reason. Once all words are
  // deleted, nothing at all is left, not even an empty table row.
  words.Change(words.Text().indexOf("19:30"), 5, "");
  EXPECT_EQ(words.Html(), first + "<tr><td></td></tr>");
  words.Change(0, words.Text().size(), "");
  EXPECT_EQ(words.Html(), "");
}

// Lines are dealt out to cells or points in order. Blank lines are skipped, lines left over join
// the last place with a break, and points left over go.
TEST_F(Contents, TheOthersReadEachLineInItsCellOrPoint) {
  const std::string row = "<tr><td><b>Cake</b></td>\n<td>6</td></tr>", points = "<li>one</li><li>two</li>";
  // In the row of Cake and 6, "Tea\n2\nor 3" gives Tea, then 2 and "or 3" together. Where a cell
  // had two lines already, three new lines fill it with two again, while two new lines give each
  // cell one.
  for (const auto &[chosen, words, expected] :
       {std::tuple(row, "Tea\n2", "<tr><td><b>Tea</b></td>\n<td>2</td></tr>"),
        {row, "Tea\n2\n", "<tr><td><b>Tea</b></td>\n<td>2</td></tr>"},
        {row, "Tea\n\n2", "<tr><td><b>Tea</b></td>\n<td>2</td></tr>"},
        {row, "Tea\n2\nor 3", "<tr><td><b>Tea</b></td>\n<td>2<BR>or 3</td></tr>"},
        {points + "<li>three</li>", "a\nb", "<li>a</li><li>b</li>"},
        {"<tr><td>Cake<br>fresh</td><td>6</td></tr>", "Tea\ngreen\n2", "<tr><td>Tea<br>green</td><td>2</td></tr>"},
        {"<tr><td>Cake<br>fresh</td><td>6</td></tr>", "Tea\n2", "<tr><td>Tea</td><td>2</td></tr>"},
        {"<p>all</p>", "a\nb", "<p>a<BR>b</p>"}})
    EXPECT_EQ(TWordsOfHtml(chosen).Instead(words), expected);
}

// The same command works on the plain text and on the source. The dialog must open with the words
// chosen in the view in front, although the two hold different messages here.
TEST_F(Contents, TakeOverWhatWasChosenInAnyView) {
  Show("<p>Hello</p>");
  workspace->Campaign.Content.SetText("You & me\nBye");
  for (const auto &[tab, chosen] : {std::pair("tsText", "You & me\nBye"), {"tsSource", "Hello"}}) {
    SCOPED_TRACE(tab);
    page->ShowTab(tab);
    page->View()->DoEditAction(EditItem::SelectAll);
    std::string words;
    // Leaves with Cancel, so the first round changes nothing for the second. That the words have
    // been noted is also the sign that the dialog was there.
    person.Then([&](QWidget &form) {
      words = form.findChild<QPlainTextEdit *>("EditText")->toPlainText().toStdString();
      Click(form, "BAnnuler");
    });
    page->Commands().Update();
    page->References().actions().front()->trigger();
    ASSERT_TRUE(WaitUntil([&] { return !words.empty(); }));
    EXPECT_THAT(words, HasSubstr(chosen));
  }
}

// Makes a text without the short dialog: a reference, a content in it, then rules, and removes all
// again. Keys and menu actions take turns, so both ways are covered.
TEST_F(Contents, AreMadeStepByStepWithMouseAndKeyboard) {
  TFrameSubstitution &frame = Frame();
  ask.AnswerText("Shop");
  Run("AcAddItem");
  auto *references = static_cast<QListWidget *>(Find(frame, "LVReference"));
  ASSERT_EQ(references->count(), 1);

  ask.AnswerText("South");
  // The name "South" queued above answers the Insert key pressed here. The editor can be used only
  // once there is a content to write, hence the wait before the insertion.
  person.Then([&](QWidget &form) {
    auto &editor = static_cast<TFEditRefTextSUB &>(form);
    QTest::keyClick(Find(form, "LBContent"), Qt::Key_Insert);
    ASSERT_TRUE(WaitUntil([&] { return editor.Tabs().isEnabled(); }));
    editor.Tabs().Design().Editor().InsertHTML("<b>South¤</b>");
    Click(form, "BOK");
  });
  Run("AcEditItem");
  ASSERT_NE(workspace->Contents.Content("Shop", "South"), nullptr);
  EXPECT_EQ(workspace->Contents.Content("Shop", "South")->Text, "<b>South</b>");

  // Queues what is done in the next rule dialog. The lambda copies its arguments, because it runs
  // only when a key press opens the dialog, long after this call has returned.
  const auto rule = [&](const char *field, const char *value) {
    person.Then([=](QWidget &form) {
      const auto box = static_cast<QComboBox *>(Find(form, "CBChamps"));
      box->setFocus();
      QTest::keyClicks(box, field);
      TypeInto(form, "EValue", value);
      Click(form, "BOK");
    });
  };
  auto &rules = static_cast<TRuleGrid &>(*Find(frame, "DVRegle"));
  rule("City", "Salem");
  QTest::keyClick(&rules, Qt::Key_Insert);
  ASSERT_TRUE(WaitUntil([&] { return rules.GetRowCount() == 1; }));
  // The sign before Bob must not get into the rule, as the comparison of the rules below shows.
  rule("Name", "¤Bob");
  QTest::keyClick(&rules, Qt::Key_Insert);
  ASSERT_TRUE(WaitUntil([&] { return rules.GetRowCount() == 2; }));
  Run("AcInvertJointureRule");
  Run("AcMoveUpRule");
  Run("AcInvertContent");
  const TContenu &content = *workspace->Contents.Content("Shop", "South");
  EXPECT_TRUE(content.Inverted);
  // Bob's rule was entered second and stands first now. The selection has moved up with it, so a
  // further action would still concern the same rule.
  EXPECT_EQ(content.Rules,
            (std::vector<TRegle>{{false, "Name", SeekKind::Equal, "Bob"}, {false, "City", SeekKind::Equal, "Salem"}}));
  EXPECT_EQ(rules.SelectedRule(), 0);

  rules.SelectAll();
  ask.Answer(Modal::Yes);
  QTest::keyClick(&rules, Qt::Key_Delete);
  ASSERT_TRUE(WaitUntil([&] { return rules.GetRowCount() == 0; }));
  ask.Answer(Modal::Yes);
  // Dialogs and questions have come and gone since the page was last active. Without this the list
  // would not get the focus and the Delete key would be lost.
  QApplication::setActiveWindow(page.get());
  references->setFocus();
  QTest::keyClick(references, Qt::Key_Delete);
  ASSERT_TRUE(WaitUntil([&] { return references->count() == 0; }));
}

// An open list of suggestions receives the mouse even when the click falls outside it. One click
// has to do both: close the list and put the cursor into the field that was meant, so that nobody
// must click twice.
TEST_F(Contents, AClickBesideTheSuggestionsReachesTheTextThatItMeant) {
  QWidget window;
  const auto fields = new TRuleFields(workspace->Contents);
  const auto text = new QPlainTextEdit;
  const auto column = new QVBoxLayout(&window);
  column->addWidget(fields);
  column->addWidget(text);
  fields->Show({true, "City", SeekKind::Equal, ""});
  window.resize(700, 600);
  window.show();
  QApplication::setActiveWindow(&window);
  const auto value = static_cast<QLineEdit *>(Find(window, "EValue"));
  value->setFocus();
  QTest::keyClicks(value, "a");
  QWidget *list = value->completer()->popup();
  ASSERT_TRUE(list->isVisible());
  QWidget *inside = text->viewport();
  // The click is delivered to the list, as the system would do it. A point inside the text field
  // is turned into screen coordinates and then into those of the list, where it lies outside.
  QTest::mouseClick(list, Qt::LeftButton, {}, list->mapFromGlobal(inside->mapToGlobal(QPoint(20, 350))));
  EXPECT_FALSE(list->isVisible());
  EXPECT_TRUE(text->hasFocus());
}

/// The value of a rule on towns, as somebody begins to type it.
QLineEdit *BeginValue(TRuleFields &fields) {
  // Starts with an empty value in an active window, since the list of suggestions opens only for a
  // field that has the focus. The returned field belongs to the widget passed in and lives no
  // longer than it.
  fields.Show({true, "City", SeekKind::Equal, ""});
  fields.show();
  QApplication::setActiveWindow(&fields);
  const auto value = static_cast<QLineEdit *>(Find(fields, "EValue"));
  value->setFocus();
  return value;
}

// Types a known town up to its last letter, then that letter. For Portland the list is open at
// "Portlan" and must close at "Portland", as it has nothing more to offer.
TEST_F(Contents, WhatStandsInTheValueIsNotProposed) {
  TRuleFields fields(workspace->Contents);
  QLineEdit *value = BeginValue(fields);
  const std::string city = workspace->Contents.KnownValues("City").front();
  const auto isProposed = [&] { return value->completer()->popup()->isVisible(); };
  QTest::keyClicks(value, QString::fromStdString(city.substr(0, city.size() - 1)));
  QCoreApplication::processEvents();
  EXPECT_TRUE(isProposed());
  QTest::keyClicks(value, QString::fromStdString(city.substr(city.size() - 1)));
  EXPECT_TRUE(WaitUntil([&] { return !isProposed(); })) << "it would take the next click";
}

TEST_F(Contents, ValuesAreChosenByKeys) {
  TRuleFields fields(workspace->Contents);
  QLineEdit *value = BeginValue(fields);
  // The first key finds no popup and goes to the field, which opens the list. The other two go to
  // the list and mark its first and second entry, so Return takes the one at index 1.
  for (int i = 0; i < 3; ++i) { // it opens the list, then goes through it
    QWidget *popup = QApplication::activePopupWidget();
    QTest::keyClick(popup ? popup : value, Qt::Key_Down);
  }
  ASSERT_TRUE(value->completer()->popup()->isVisible());
  QTest::keyClick(value->completer()->popup(), Qt::Key_Return);
  EXPECT_EQ(value->text().toStdString(), workspace->Contents.KnownValues("City").at(1));
}

// A rule can lose its column, as here where the name is empty. OK must then refuse with a message
// and leave the dialog open, and the kind of comparison and the value must outlast the refusal.
TEST_F(Contents, AQuestionWithoutAColumnIsNoRule) {
  const TRegle gone{true, "", SeekKind::EndsWith, "land"};
  TFAddOptionSUB form(workspace->Contents, "Shop", "South", &gone);
  // The click opens a message box that waits for an answer. Done by a timer, it lets this step end
  // first, so that the next queued step can deal with the box; the same holds for the second click
  // further down.
  person.Then([&](QWidget &) { QTimer::singleShot(0, &form, [&] { Click(form, "BOK"); }); });
  person.Then([&](QWidget &box) {
    Click(box, "OkBut");
    QTimer::singleShot(0, &form, [&] {
      EXPECT_TRUE(form.isVisible());
      static_cast<QComboBox *>(Find(form, "CBChamps"))->setCurrentText("City");
      Click(form, "BOK");
    });
  });
  EXPECT_EQ(form.ShowModal(), Modal::Ok);
  EXPECT_EQ(form.Rule(), (TRegle{true, "City", SeekKind::EndsWith, "land"}));
}

// The sign and the control character have a use in the stored files. Typed, the sign has no
// effect; pasted, both are dropped and the letters around them stay, so "b", "c" and "d" land
// before the "a".
TEST_F(Contents, WhatTheFilesNeedIsRefusedTypedAndPasted) {
  TContentTabs tabs(*workspace, TContentTabs::Kind::Content);
  tabs.show();
  tabs.Show("a");
  QApplication::setActiveWindow(&tabs);
  tabs.Pages().SetActivePage("tsSource");
  const auto memo = tabs.Source().findChild<QsciScintilla *>();
  QKeyEvent typed(QEvent::KeyPress, 0, Qt::NoModifier, "¤");
  QApplication::sendEvent(memo, &typed);
  QApplication::clipboard()->setText("b¤c\u001Fd");
  QTest::keyClick(memo, Qt::Key_V, Qt::ControlModifier);
  EXPECT_EQ(tabs.Html(), "bcda");
}

/// The text stands behind a word of the message.
TEST_F(Contents, BlanksAtTheEndsOfATextStay) {
  TContentTabs tabs(*workspace, TContentTabs::Kind::Content);
  tabs.show();
  tabs.Show(" in {City}");
  tabs.Pages().SetActivePage("tsWysiwyg");
  Editor &editor = tabs.Design().Editor();
  ASSERT_TRUE(WaitUntil([&] { return !editor.Busy(); }));
  EXPECT_EQ(tabs.Html(), " in {City}");
  bool isFound = false;
  // The result of the search comes later through the function passed in. The replacement has to
  // wait for it, since it works on what was found and selected.
  editor.Find("{City}", true, false, [&](bool found) { isFound = found; });
  ASSERT_TRUE(WaitUntil([&] { return isFound; }));
  editor.SetSelText("{City}!");
  EXPECT_TRUE(WaitUntil([&] { return tabs.Html() != " in {City}"; }));
  EXPECT_EQ(tabs.Html(), " in {City}!");
  for (const bool isHtml : {false, true}) {
    // The clipboard takes ownership of this object, so it is made anew in each round and never
    // deleted here.
    const auto copied = new QMimeData;
    copied->setText(" near {City}");
    if (isHtml) copied->setHtml("<b> near {City}</b>");
    QApplication::clipboard()->setMimeData(copied);
    editor.SelectAll();
    ASSERT_TRUE(WaitUntil([&] { return editor.State().HasSelection; }));
    tabs.Commands().Action("TBXPaste")->trigger();
    EXPECT_TRUE(WaitUntil([&] { return tabs.Html().find("near") != std::string::npos; }));
    // Pasted as plain text the blank stays an ordinary one. Within pasted html it becomes a fixed
    // blank, which is what keeps it visible at the start of the bold words.
    EXPECT_EQ(tabs.Html(), isHtml ? "<b>&nbsp;near {City}</b>" : " near {City}");
  }
}

/// They stand between others of the message.
TEST_F(Contents, RowsAndPointsStayWhatTheyAre) {
  // A row or a list point without its table or list is no complete html, and an editor would tend
  // to drop or complete its tags. The fragment has to come out as it went in, also after a change.
  TContentTabs tabs(*workspace, TContentTabs::Kind::Content);
  tabs.show();
  tabs.Pages().SetActivePage("tsWysiwyg");
  Editor &editor = tabs.Design().Editor();
  for (const std::string row : {"<tr><td>tea</td><td>3</td></tr>", "<li>tea</li><li>3</li>"}) {
    tabs.Show(row);
    ASSERT_TRUE(WaitUntil([&] { return !editor.Busy(); }));
    EXPECT_EQ(tabs.Html(), row);
    editor.SelectAll();
    editor.ToggleBold();
    EXPECT_TRUE(WaitUntil([&] { return tabs.Html() != row; }));
    // Bold must go inside each cell or point and not around them. The replacements can follow each
    // other because the first adds no "3".
    EXPECT_EQ(tabs.Html(), Replace(Replace(row, "tea", "<b>tea</b>"), "3", "<b>3</b>"));
  }
}

// The text is a single short row in a large empty field. Clicks to its right and far below it must
// still put the cursor at the end of the last cell, so that the letter joins the 3 and does not
// end up outside the row.
TEST_F(Contents, WhoClicksBesideARowWritesInIt) {
  TContentTabs tabs(*workspace, TContentTabs::Kind::Content);
  tabs.resize(700, 500);
  tabs.show();
  tabs.Pages().SetActivePage("tsWysiwyg");
  Editor &editor = tabs.Design().Editor();
  for (const QPoint place : {QPoint(300, 3), {300, 12}, {30, 200}}) {
    tabs.Show("<tr><td>tea</td><td>3</td></tr>");
    ASSERT_TRUE(WaitUntil([&] { return !editor.Busy(); }));
    QTest::mouseClick(editor.focusProxy(), Qt::LeftButton, {}, place);
    QTest::keyClick(editor.focusProxy(), 'x');
    EXPECT_TRUE(WaitUntil([&] { return tabs.Html().find('x') != std::string::npos; }));
    EXPECT_EQ(tabs.Html(), "<tr><td>tea</td><td>3x</td></tr>") << place.x() << "," << place.y();
  }
}

// All words are selected and written anew, with or without deleting them first. The two cells
// become one that spans both columns, the two points become one, and the second letter must find
// the place of the first.
TEST_F(Contents, NewWordsInThePlaceOfARowAreOne) {
  TContentTabs tabs(*workspace, TContentTabs::Kind::Content);
  tabs.show();
  tabs.Pages().SetActivePage("tsWysiwyg");
  Editor &editor = tabs.Design().Editor();
  for (const auto &[row, expected] :
       {std::pair("<tr><td>tea</td><td>3</td></tr>", "<tr><td colspan=\"2\">xy</td></tr>"),
        {"<li>tea</li><li>3</li>", "<li>xy</li>"}})
    for (const bool isDeleted : {false, true}) {
      tabs.Show(row);
      ASSERT_TRUE(WaitUntil([&] { return !editor.Busy(); }));
      editor.SelectAll();
      // The html is read after each step, and only for what reading may do to the page: it must
      // not take away the emptied row before the next letter comes.
      if (isDeleted) editor.ClearSelection(), tabs.Html();
      for (const char letter : {'x', 'y'}) editor.SetSelText(std::string(1, letter)), tabs.Html();
      EXPECT_EQ(tabs.Html(), expected) << row;
    }
}

// An address without a protocol would be taken as a path beside the message. It gets one in the
// link, while the visible words stay as typed and the placeholder in the address is not encoded.
TEST_F(Contents, ALinkGetsTheProtocolThatItLacks) {
  TContentTabs tabs(*workspace, TContentTabs::Kind::Content);
  tabs.show();
  tabs.Show("<p>Hello</p>");
  tabs.Pages().SetActivePage("tsWysiwyg");
  QAction *link = tabs.Commands().Action("TBXLink");
  // The state of the actions follows the editor only when it is updated, so each round of the wait
  // asks for that first.
  ASSERT_TRUE(WaitUntil([&] { return tabs.Commands().Update(), link->isEnabled(); }));
  ask.AnswerText("www.shop.example/?x={City}");
  link->trigger();
  EXPECT_TRUE(WaitUntil([&] { return tabs.Html().find("<a ") != std::string::npos; }));
  EXPECT_THAT(tabs.Html(), HasSubstr("<a href=\"https://www.shop.example/?x={City}\">www.shop.example/?x={City}</a>"));
}

// Opens each window in each language and lets CutOff name what does not fit. The width has a limit
// too, so that long captions are not made to fit simply by a wider window.
TEST_F(Contents, AllTextsFitInEveryLanguage) {
  workspace->Contents.AddForSome({{true, "City", SeekKind::Equal, "Salem"}, "Old", "New"});
  for (const char *language : {"fr", "us", "de", "es"}) {
    // Comes before the dialogs are made, so that they are built with the texts of that language.
    // The language of the last round stays set, but the next fixture begins with "us" again.
    SetLanguage(language);
    LoadLanguage();
    TFEditRefTextSUB contents(*workspace, "Salem");
    TFAddOptionSUB rule(workspace->Contents, "Salem", "Salem");
    TTextForSomeForm some(workspace->Contents, "");
    for (QWidget *window : std::initializer_list<QWidget *>{&Frame(), &contents, &rule, &some}) {
      window->show();
      QCoreApplication::processEvents();
      EXPECT_EQ(CutOff(*window), "") << language;
      EXPECT_LE(window->minimumSizeHint().width(), 840) << language;
    }
  }
}

// Each case changes the plain words at a position and looks for the effect in the html. The line
// break inside the source counts as one blank, whereas the new paragraph starts a new line, so
// "here" ends at 24 and "A" stands at 25.
TEST_F(Contents, WordsThatAreTypedLeaveLinksPicturesAndLooksAlone) {
  const std::string html =
      "<p>Our <b>new</b> shelves\r\n are <a href=\"https://e.org/\">here</a></p><img src=\"a.png\"><p>A &amp; B</p>";
  const struct {
    int at, removed;
    const char *added, *expected;
  } cases[] = {{0, 0, "Hello: ", "<p>Hello: Our <b>"}, {7, 0, "er", "Our <b>newer</b>"},
               {24, 0, "er", "here</a>er</p>"},        {25, 0, "<C> ", "<p>&lt;C&gt; A &amp; B</p>"},
               {4, 12, "", "Our <b></b>are <a href"},  {0, 24, "All new", "<p>All new<b>"}};
  // The case {4, 12} removes "new shelves " across the end of the bold tag: the emptied tags stay
  // and "are" follows. At 24 the letters come after the link and do not lengthen it; at 25 typed
  // angle brackets are escaped.
  for (const auto &[at, removed, added, expected] : cases) {
    TWordsOfHtml words(html);
    const QString before = words.Text();
    ASSERT_EQ(before, "Our new shelves are here\nA & B");
    EXPECT_EQ(words.Html(), html);
    words.Change(at, removed, added);
    // The words must match what a text field shows after the same change; otherwise the positions
    // of the next change would be wrong.
    EXPECT_EQ(words.Text(), QString(before).replace(at, removed, added));
    EXPECT_THAT(words.Html(), AllOf(HasSubstr(expected), HasSubstr("<img src=\"a.png\">")));
  }
}

/// As a text field tells it: the first letter takes the place of the words.
TEST_F(Contents, OtherWordsStayInTheirLink) {
  const std::string button = "<table><tr><td><a href=\"https://e.org/\"><b>Buy now</b></a></td></tr></table>";
  const std::string text = "<p>All is new. <a href=\"https://e.org/\">See it</a></p>";
  // Words replaced within a link stay in it. At its end the place decides: position 7 of the
  // button lengthens the link, which is all there is, but position 18 of the sentence continues
  // after it.
  const struct {
    std::string html;
    int at, removed;
    const char *typed, *expected;
  } cases[] = {{button, 0, 7, "Look", "\"><b>Look</b></a>"},
               {button, 7, 0, " or later", "\"><b>Buy now or later</b></a>"},
               {text, 12, 6, "Go", ". <a href=\"https://e.org/\">Go</a></p>"},
               {text, 18, 0, " now", ">See it</a> now</p>"},
               {text, 0, 18, "Nothing", "<p>Nothing</p>"}};
  for (const auto &[html, at, removed, typed, expected] : cases) {
    SCOPED_TRACE(expected);
    for (const bool isErasedFirst : {false, true}) {
      TWordsOfHtml words(html);
      if (isErasedFirst) words.Change(at, removed, "");
      // One letter at a time: for "Look" the first call replaces seven letters by "L", the next
      // ones insert at 1, 2 and 3. If the words were erased first, nothing is left to replace, and
      // the link must have outlived its empty moment.
      for (int i = 0; typed[i]; ++i) words.Change(at + i, i || isErasedFirst ? 0 : removed, QString(QChar(typed[i])));
      EXPECT_THAT(words.Html(), HasSubstr(expected));
    }
  }
}

// Writes the same change twice and ends the dialog in two ways. The close box has to ask, and "No"
// leaves the stored words; the button stores without asking.
TEST_F(Contents, OkSavesAndTheCloseBoxAsks) {
  workspace->Contents.AddForSome({{true, "City", SeekKind::Equal, "Salem"}, "Old", ""});
  // Returns the words as they are stored once the dialog has closed. The way of ending is passed
  // in, so both cases share the same typing, and each gets a dialog of its own.
  const auto write = [&](const auto &end) {
    TFEditRefTextSUB form(*workspace, "Salem");
    person.Then([&](QWidget &) {
      form.Tabs().Design().Editor().SelectAll();
      form.Tabs().Design().Editor().SetSelText("New");
      EXPECT_THAT(form.Tabs().Html(), HasSubstr("New"));
      end(form);
    });
    form.ShowModal();
    return workspace->Contents.Content("Salem", "Salem")->Text;
  };
  ask.Answer(Modal::No);
  EXPECT_EQ(write([](QWidget &form) { form.close(); }), "Old");
  EXPECT_THAT(ask.Asked, testing::Contains(LocFormat("qsSUBSaveContentTextMsg", "Salem")));
  EXPECT_THAT(write([](QWidget &form) { Click(form, "BOK"); }), HasSubstr("New")) << "without a question";
}

} // namespace
