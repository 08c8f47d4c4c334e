/*
 * Drives a shown message page as a person would, with keys, clicks, menu commands and scripts, and
 * compares its four views with the content of the campaign and the saved files. Typed words stay
 * in a view until it hands them over, which happens as the tab changes, on Commit or on a save, or
 * some moments after the key. The web views answer later than they are asked, so the tests wait
 * for a state with WaitUntil before they compare. Messages to the person are collected in
 * ask.Asked, which a test empties before it expects the next one.
 */
#include "editor/windows/MessagePage.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/HeaderView.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include "support/Person.h"
#include "support/TestFolders.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include "workspace/Campaigns.h"
#include <QAction>
#include <QApplication>
#include <QClipboard>
#include <QJsonArray>
#include <QJsonDocument>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QTextBlock>
#include <Qsci/qsciscintilla.h>
#include <csignal>
#include <gmock/gmock.h>
#include <map>
#include <random>
#include <set>
#include <sstream>

namespace {

// Gives each test a new campaign and one page that works on it. Content() is what the campaign
// holds, while Editor(), Source() and Text() are what the views show; most tests change one side
// and look at the other.
class MessagePage : public TWindowTest {
protected:
  void SetUp() override {
    // A fatal failure here keeps the body of the test from running, so no test meets a page
    // without a campaign.
    ASSERT_TRUE(workspace.Campaigns.NewCampaign(folder));
    page = std::make_unique<TMessagePage>(workspace);
    page->resize(900, 600);
    page->show();
    // Keys go to the focused widget of the active window. Without this line hasFocus() and
    // QApplication::focusWidget() could not be relied on.
    QApplication::setActiveWindow(page.get());
  }
  TMessageContent &Content() { return workspace.Campaign.Content; }
  ::Editor &Editor() const { return page->Design().Editor(); }
  // Changes the tab and waits until it can be used. Just the design view needs the wait: for
  // another tab the condition is true at once, even while the editor is busy. The assertion leaves
  // this function and not the test that called it.
  void Show(const char *tab) {
    page->ShowTab(tab);
    ASSERT_EQ(page->ActiveTab(), tab);
    EXPECT_TRUE(WaitUntil([&] { return !Editor().Busy() || std::string(tab) != "tsWysiwyg"; }));
  }
  // Triggers a command as its menu would. trigger() does nothing on a disabled action, and a
  // command may become enabled only after the page has told its state, hence the wait of up to
  // five seconds. The events are then handled once, but what a web page does in answer may still
  // come later.
  void Run(const char *name) {
    ASSERT_TRUE(WaitUntil([&] { return page->Commands().Action(name)->isEnabled(); }, 5000)) << name;
    page->Commands().Action(name)->trigger();
    QCoreApplication::processEvents();
  }
  QsciScintilla &Source() const { return *page->findChild<QsciScintilla *>("HtmlMemo"); }
  QPlainTextEdit &Text() const { return *page->findChild<QPlainTextEdit *>("TextMemo"); }

  const std::string folder = disk / "Spring/";
  std::unique_ptr<TMessagePage> page;
};

TEST_F(MessagePage, LookingAtTheMessageChangesNothing) {
  for (const char *file : {"pages/office.html", "pages/clean.html"}) {
    Content().SetSource(ReadFile(TestData(file)));
    Content().SetText("one\r\ntwo 5 €\r\n");
    // Read back instead of taken from the file, so whatever SetSource itself does to a page
    // doesn't count as a change by the views.
    const std::string source = Content().GetSource();
    workspace.Campaign.SetDirty(false);
    // Five rounds, because a view that altered a little with each visit might not show it in the
    // first. The text has "\r\n" at its line ends while the text field works with "\n", so the way
    // there and back is tested too.
    for (int i = 0; i < 5; ++i)
      for (const char *tab : {"tsHeader", "tsWysiwyg", "tsSource", "tsText"}) Show(tab);
    EXPECT_EQ(Content().GetSource(), source) << file;
    EXPECT_EQ(Content().GetText(), "one\r\ntwo 5 €\r\n");
    EXPECT_FALSE(workspace.Campaign.IsDirty());
  }
}

/// Each blink of the cursor goes through its line.
TEST_F(MessagePage, AnEndlessLineIsShownInPieces) {
  // The first word gives a line of 100,000 letters without a blank, the second one of 500,000
  // characters with a blank after every four letters. A long line has to be divided in both cases.
  for (const std::string word : {"x", "word "}) {
    const std::string text = "News\r\n" + Replace(std::string(100'000, '.'), ".", word) + "\r\nend";
    Content().SetText(text);
    Show("tsText");
    // The view may add line ends but must lose no character. With all line ends taken out of both
    // sides, "News", the long line and "end" have to follow each other directly.
    EXPECT_EQ(Text().toPlainText().remove('\n').toStdString(), Replace(text, "\r\n", ""));
    // The length of a block includes its separator, so a piece has at most 999 characters of its
    // own.
    for (QTextBlock line = Text().document()->begin(); line.isValid(); line = line.next())
      ASSERT_LE(line.length(), 1000);
    // Leaving the tab is the moment when the pieces could get into the message as real line ends.
    Show("tsHeader");
    EXPECT_EQ(Content().GetText(), text) << "nobody has changed it";
  }
}

TEST_F(MessagePage, NobodyTakesBackWhatAColleagueHasSaved) {
  Content().SetSource("<p>Ann</p>");
  Show("tsWysiwyg");
  for (const bool isColleague : {false, true}) {
    const std::string source = isColleague ? "<p>Bob's</p>" : "<p>Ann's</p>";
    // With OnChange taken away, SetSource tells nobody. The signal below is then the only news the
    // page gets, and the test decides whose change it reports.
    const auto tell = std::exchange(Content().OnChange, nullptr);
    Content().SetSource(source);
    Content().OnChange = tell;
    // The first round reports the person's own change of the HTML, the second sets all bits, as
    // for a campaign that came from somebody else.
    emit workspace.Campaign.ContentChanged(isColleague ? ~0U : TMessageContent::HtmlChanged);
    ASSERT_TRUE(WaitUntil([&] { return !Editor().Busy() && Editor().GetSource() == source; }));
    // The own change can be undone. After the colleague's there must be nothing to undo, or one
    // step back would put "Ann's" over "Bob's" and the next save would store it.
    EXPECT_TRUE(WaitUntil([&] { return Editor().State().CanUndo != isColleague; })) << isColleague;
  }
}

TEST_F(MessagePage, NoUndoBringsBackTheFormerNameOfAField) {
  Content().SetSource("<p>{ref_near}</p>");
  Show("tsWysiwyg");
  Editor().SelectAll();
  Editor().SetSelText("{ref_near}!");
  ASSERT_TRUE(WaitUntil([&] { return Editor().State().CanUndo; }));
  // Hands the typed "!" to the campaign first, so that the replacement works on the text with it
  // and not on the former source.
  page->Commit();
  workspace.Campaign.ReplaceEverywhere("{ref_near}", "{ref_shops}");
  ASSERT_TRUE(WaitUntil([&] { return !Editor().Busy() && !Editor().State().CanUndo; }));
  // With an empty history this must do nothing. A history that had survived the renaming would
  // bring {ref_near} back, a name the campaign no longer uses.
  Editor().Undo();
  EXPECT_THAT(Editor().GetSource().value_or(""), testing::HasSubstr("{ref_shops}!"));
}

TEST_F(MessagePage, WhatIsTypedInOneViewAppearsInTheOther) {
  Content().SetSource("<p>Hello</p>");
  Show("tsWysiwyg");
  Editor().SelectAll();
  Editor().SetSelText("Good morning");
  Show("tsSource");
  EXPECT_EQ(Source().text().toStdString(), "<p>Good morning</p>");
  Source().insertAt("<h1>Title</h1>", 0, 0);
  Show("tsWysiwyg");
  EXPECT_EQ(Editor().GetSource(), "<h1>Title</h1><p>Good morning</p>");
  EXPECT_TRUE(workspace.Campaign.IsDirty());

  // Also without leaving it, when the campaign is saved.
  Editor().SelectAll();
  Editor().SetSelText("last word");
  // No change of tab and no Commit comes before it, so the save itself has to fetch the last words
  // from the page.
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  EXPECT_THAT(ReadFile(folder + "Html/Content.html"), testing::HasSubstr("last word"));
}

/// What comes by this clipboard was copied in another program.
TEST_F(MessagePage, APastedSourceThatTellsAStrangerIsNotThePersonsOwn) {
  Content().SetSource("<p>x</p>");
  Show("tsSource");
  const std::string address = "https://elsewhere.example/?p={Phone}";
  // The bare address is pasted first and must leave the flag down; the same address as the target
  // of a link must raise it. The order matters, since nothing here lowers the flag again.
  for (const bool isPage : {false, true}) {
    QApplication::clipboard()->setText(QString::fromStdString(isPage ? "<a href=\"" + address + "\">x</a>" : address));
    Source().paste();
    EXPECT_THAT(Source().text().toStdString(), testing::HasSubstr(address));
    EXPECT_EQ(workspace.Campaign.Preferences.IsMessageGiven, isPage);
  }
}

TEST_F(MessagePage, KeysArriveAsSoonAsTheTabIsThere) {
  Content().SetSource("<p>one</p>");
  Show("tsWysiwyg");
  for (const char *text : {"<p>Xone</p>", "<p>Xtwo</p>"}) {
    // The keys go to the focus proxy, the inner widget with which a web view takes its input. The
    // first X stands before "one"; after the source has been replaced from outside the second must
    // stand before "two", with no click in between.
    QTest::keyClick(Editor().focusProxy(), 'X');
    EXPECT_TRUE(WaitUntil([&] { return Content().GetSource() == text; }, 5000)) << Content().GetSource();
    Content().SetSource("<p>two</p>"); // as an edit in the other tab
    EXPECT_TRUE(WaitUntil([&] { return !Editor().Busy(); }));
  }
}

/// Somebody who types without a pause while one tab follows another. TEST_ACTIONS makes the day longer.
TEST_F(MessagePage, EachWordStandsWhereItWasTyped) {
  const char *count = std::getenv("TEST_ACTIONS");
  const int visits = count ? atoi(count) : 40;
  constexpr const char *tabs[] = {"tsHeader", "tsWysiwyg", "tsSource", "tsText"};
  Content().SetSource("<p>one</p>");
  Content().SetText("one");
  // The header is shown first and its subject gets the focus, so that words typed on later visits
  // to this tab have a known field to land in.
  page->ShowTab(tabs[0]);
  bool isSubjectChosen = false;
  page->findChild<THeaderView *>()->RunScript("EditObject.focus(), 0", [&](auto &) { isSubjectChosen = true; });
  ASSERT_TRUE(WaitUntil([&] { return isSubjectChosen; }));
  // A fixed seed gives the same tabs, words and pauses in each run, so a failure can be repeated.
  std::mt19937 random(11);
  std::vector<std::string> words[4];
  for (int visit = 0, tab = 0; visit < visits; ++visit) {
    // Adds one to three modulo 4, so the next tab is always another one: from tab 1 it goes to 2,
    // 3 or 0.
    tab = (tab + 1 + int(random() % 3)) % 4;
    page->ShowTab(tabs[tab]);
    // Gives words such as "w7xyyz". The x after the number keeps "w1x" from being found in "w12x",
    // and the z at the end shows that the last letter has arrived.
    const std::string word = "w" + std::to_string(visit) + "x" + std::string(random() % 12, 'y') + "z";
    words[tab].push_back(word);
    for (const char letter : word) {
      // The focused widget is asked for again at each key, as the focus may move while a tab is
      // still getting ready. One key in four is followed by a pause of up to 89 milliseconds.
      QTest::keyClick(QApplication::focusWidget(), letter);
      if (random() % 4 == 0) QTest::qWait(int(random() % 90));
    }
  }
  // The last visited view has had no change of tab to hand over its word.
  page->Commit();
  // The source stands here twice, because the design and the source tab are two views of it. The
  // order is that of tabs.
  const std::string places[] = {Content().HeaderInfos.Subject, Content().GetSource(), Content().GetSource(),
                                Content().GetText()};
  for (int tab = 0; tab < 4; ++tab)
    for (const std::string &word : words[tab])
      for (int place = 0; place < 4; ++place) {
        const bool isHere = places[place].find(word) != std::string::npos;
        // Compares the texts instead of the numbers of the tabs. A word typed in the design tab is
        // thus expected in places 1 and 2 and must be missing in the subject and the text.
        EXPECT_EQ(isHere, places[place] == places[tab]) << word << " of " << tabs[tab] << " and " << tabs[place];
      }
  if (HasFailure()) std::puts((places[0] + "\n" + places[1] + "\n" + places[3]).c_str());
}

TEST_F(MessagePage, ABrokenPageComesBackWithWhatWasTakenLast) {
  Content().SetSource("<p>one</p>");
  Show("tsWysiwyg");
  // The second breakdown follows soon after the first and has to be told with another message.
  for (const auto &[word, told] : {std::pair("two ", "qsEditorRestarted"), {"three ", "qsEditorWithoutPictures"}}) {
    Editor().SetSelText(word);
    EXPECT_TRUE(WaitUntil([&] { return Content().GetSource().find(word) != std::string::npos; }, 5000));
    const std::string taken = Content().GetSource();
    // Nothing waits between these three calls, so "lost" has not been taken when the page goes.
    // Commit then meets a page that cannot answer and must leave the content as it was, not empty
    // it.
    Editor().SetSelText("lost");
    Editor().Restart();
    page->Commit();
    EXPECT_EQ(Content().GetSource(), taken);
    EXPECT_TRUE(WaitUntil([&] { return !Editor().Busy() && ask.Asked.size() > 0; }, 20000));
    EXPECT_EQ(ask.Asked, std::vector{Loc(told)});
    // Without this the message of the first round would end the wait of the second at once.
    ask.Asked.clear();
  }
}

TEST_F(MessagePage, ADoubleClickChoosesAFieldWhole) {
  Content().Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "For {First name}"; });
  Show("tsHeader");
  std::string subject;
  EXPECT_TRUE(WaitUntil([&] {
    // In "For {First name}" the brace is at 4, so 5 to 10 selects "First", as the browser would on
    // a double click. The page has to widen that to the whole field, 4 to 16. The script is simply
    // sent again until an answer fits, which does no harm as each try sets the selection anew.
    page->findChild<THeaderView *>()->RunScript(
        "EditObject.setSelectionRange(5, 10), EditObject.dispatchEvent(new MouseEvent('dblclick')), "
        "EditObject.value.slice(EditObject.selectionStart, EditObject.selectionEnd)",
        [&](const TPageValue &value) { subject = value.Text(); });
    return subject == "{First name}";
  })) << subject;
  Content().SetText("one\r\nDear {First name}, hello");
  Show("tsText");
  // "name" is a part of a field and must choose all of it, blank and braces included; "hello" lies
  // outside and stays a plain word.
  for (const auto &[word, chosen] : {std::pair("name", "{First name}"), {"hello", "hello"}}) {
    ASSERT_TRUE(Text().find(word));
    // After find() the cursor stands behind the word, so four pixels to the left is on its last
    // letter. The viewport is the widget that gets the mouse events of a scroll area.
    QTest::mouseDClick(Text().viewport(), Qt::LeftButton, {}, Text().cursorRect().center() - QPoint(4, 0));
    EXPECT_EQ(Text().textCursor().selectedText().toStdString(), chosen);
  }
}

TEST_F(MessagePage, ColumnsThatRowsForSomeHoldAreNamed) {
  Content().SetSource("<table><tr><td>tea</td><td>3</td></tr>{ref_Salem}</table>");
  Show("tsWysiwyg");
  // Finding "3" puts the selection into the second column, which the table command then works on.
  Editor().Find("3", true, false, [](bool) {});
  Run("Colonne2");
  EXPECT_TRUE(WaitUntil([&] { return ask.Asked.size() > 0; }));
  EXPECT_EQ(ask.Asked, std::vector{LocFormat("qsRowsForSome", "{ref_Salem}")});
  ask.Asked.clear();
  // This size is set before everything is selected, the next one after it. Exactly one message may
  // come of the two, and it has to name the field that stands for rows.
  Editor().SetFontHTMLSize(5);
  Editor().SelectAll();
  Editor().SetFontHTMLSize(6);
  EXPECT_TRUE(WaitUntil([&] { return ask.Asked.size() > 0; }));
  EXPECT_EQ(ask.Asked, std::vector{LocFormat("qsLettersForSome", "{ref_Salem}")});
}

TEST_F(MessagePage, AMessageOfTooManyTablesWithinEachOtherSaysSo) {
  std::string source;
  for (int i = 0; i < 3000; ++i) source += "<table><tr><td>";
  Content().SetSource(source + "x");
  // Calls ShowTab directly, because Show would also expect the editor to be ready within its usual
  // time. The 3000 open tables may take up to a minute.
  page->ShowTab("tsWysiwyg");
  EXPECT_TRUE(WaitUntil([&] { return ask.Asked.size() > 0; }, 60000));
  EXPECT_EQ(ask.Asked[0], Loc("qsEditorTooDeep"));
}

TEST_F(MessagePage, EachEntryOfItsMenusHasALetterOfItsOwn) {
  for (const char *language : {"fr", "us", "de", "es"}) {
    SetLanguage(language);
    LoadLanguage();
    // A page of its own for each language, made after the language was loaded, so that its entries
    // have the new words.
    TMessagePage translated(workspace);
    std::vector<QMenu *> menus = translated.Menus();
    for (const char *name : {"Tableau1", "Insrer1"}) menus.push_back(translated.findChild<QMenu *>(name));
    for (const QMenu *menu : menus) {
      std::set<QKeySequence> letters;
      for (const QAction *entry : menu->actions()) {
        if (entry->isSeparator() || entry->text().isEmpty()) continue; // other rooms bring some
        // "&Copy" gives Alt+C and a text without "&" gives an empty sequence. insert() tells by
        // its second value whether the letter was still free in this menu; the set starts empty
        // for each menu, so two menus may share a letter.
        const QKeySequence letter = QKeySequence::mnemonic(entry->text());
        EXPECT_TRUE(!letter.isEmpty() && letters.insert(letter).second) << language << entry->text().toStdString();
      }
    }
  }
}

/// A person who writes, pastes, takes back, changes the tab and saves in any order, while the page breaks down now and then.
/// TEST_ACTIONS makes the day longer, TEST_PAGES names a folder with messages to write in.
TEST_F(MessagePage, ASaveHoldsWhatTheWindowShows) {
  const char *count = std::getenv("TEST_ACTIONS"), *folderOfPages = std::getenv("TEST_PAGES");
  std::vector<std::string> sources{"<html><body><p>one two</p><table><tr><td>three</td></tr></table></body></html>"};
  if (folderOfPages) sources.clear();
  for (const std::string &path : folderOfPages ? GetFiles(folderOfPages, "*.html") : std::vector<std::string>())
    sources.push_back(ReadFile(path));
  constexpr int KeyPause = 50; // milliseconds: keys and undo reach the page later than scripts, but sooner than a hand
  std::mt19937 random(7);
  // Asks the page and waits for the answer. If the editor becomes busy instead, as after a
  // breakdown, the wait ends too and the result is an empty QVariant.
  const auto eval = [&](const QString &script) {
    std::optional<QVariant> value;
    Editor().Ask(script, [&](const QVariant &answer) { value = answer; });
    EXPECT_TRUE(WaitUntil([&] { return value || Editor().Busy(); }));
    return value.value_or(QVariant());
  };
  int saves = 0, breakdowns = 0;
  for (const std::string &source : sources) {
    Content().SetSource(source);
    Show("tsWysiwyg");
    for (int i = 0; i < (count ? std::atoi(count) : 40); ++i) {
      const bool isDesign = page->ActiveTab() == "tsWysiwyg";
      const std::string word = "w" + std::to_string(i) + " ";
      // A page that was restarted or loaded by the action before has to be ready, or the next keys
      // would go nowhere.
      ASSERT_TRUE(WaitUntil([&] { return !Editor().Busy(); }, 20'000));
      // The numbers 8 to 15 fall to the default, so half of the actions write. In the design view
      // the odd ones press keys and the even ones use a script, because the two reach the page by
      // different ways.
      switch (const unsigned action = random() % 16) {
      default:
        // Two times in three the word goes to the start of the first line, otherwise to the start
        // of the last.
        if (!isDesign) Source().insertAt(QString::fromStdString(word), int(random() % 3) ? 0 : Source().lines() - 1, 0);
        else if (action % 2) {
          QTest::keyClicks(Editor().focusProxy(), QString::fromStdString(word));
          QTest::qWait(KeyPause);
        } else Editor().SetSelText(word);
        break;
      case 0: page->Commands().Action("TBXUndo")->trigger(), QTest::qWait(KeyPause); break;
      case 1: page->Commands().Action("TBXRedo")->trigger(), QTest::qWait(KeyPause); break;
      case 2: page->ShowTab(isDesign ? "tsSource" : "tsWysiwyg"); break;
      case 3:
        // One paragraph in fifty has two million letters, so a save may meet a page that is slow
        // to hand over its source.
        if (isDesign) Editor().InsertHTML("<p>" + std::string(random() % 50 ? 2'000 : 2'000'000, 'x') + "</p>");
        break;
      case 4:
        // Together with the choice of action this is one breakdown in 64 actions on average.
        if (random() % 4 == 0) Editor().Restart(), ++breakdowns;
        break;
      case 5: QTest::qWait(int(random() % 1000)); break;
      case 6:
      case 7: {
        ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
        ++saves;
        const std::string stored = ReadFile(folder + CampaignFile::Html);
        // The source view shows the stored text itself, so here each character has to agree.
        if (!isDesign) {
          ASSERT_EQ(stored, Source().text().toStdString()) << i;
          break;
        }
        ASSERT_TRUE(WaitUntil([&] { return !Editor().Busy(); }, 20'000));
        // A JSON document needs an array or object at its root, and the array also quotes the HTML
        // so that it can stand in a script. The script parses it, adds the living document as the
        // second entry and compares the two texts without blanks.
        const QString file = QJsonDocument(QJsonArray{QString::fromStdString(TSourceMap(stored).Shown())})
                                 .toJson(QJsonDocument::Compact);
        // Blanks and line ends between elements may differ: the file keeps those of its author.
        const QVariant difference = eval(
            "((stored, seen) => { let i = 0; while (i < stored.length && stored[i] === seen[i]) ++i;"
            "return stored === seen ? '' : 'stored: ' + stored.slice(Math.max(0, i - 60), i + 60) +"
            "'; seen: ' + seen.slice(Math.max(0, i - 60), i + 60); })(..." +
            file +
            ".map(html => new DOMParser().parseFromString(html, 'text/html'))"
            ".concat(document).map(page => { const body = page.body.cloneNode(true);"
            "body.querySelectorAll('style').forEach(style => style.remove());" // their addresses lead to the editor
            "return body.textContent.replace(/\\s+/g, ''); }))");
        // An empty string means that both agree. Otherwise it shows up to 60 characters on each
        // side of the first difference.
        ASSERT_EQ(difference.toString().toStdString(), "") << "at action " << i;
      }
      }
    }
  }
  std::printf("%d saves, %d breakdowns\n", saves, breakdowns);
}

TEST_F(MessagePage, FieldsGoWhereTheCaretIs) {
  Content().SetSource("<p>x</p>");
  // Each function reads its view anew, so the loop below can call it until the field appears.
  const std::pair<const char *, std::function<std::string()>> views[] = {
      {"tsWysiwyg", [&] { return Editor().GetSource().value_or(""); }},
      {"tsSource", [&] { return Source().text().toStdString(); }},
      {"tsText", [&] { return Text().toPlainText().toStdString(); }}};
  for (const auto &[tab, text] : views) {
    Show(tab);
    // Brings the commands up to date with the tab just shown before the entries of the menu are
    // read. The first of these is the one that inserts {Email}.
    page->Commands().Update();
    QMenu &fields = *page->findChild<QMenu *>("TBXChamp");
    ASSERT_FALSE(fields.actions().isEmpty());
    const std::string field = "{Email}";
    fields.actions()[0]->trigger();
    EXPECT_TRUE(WaitUntil([&] { return text().find(field) != std::string::npos; }, 5000)) << tab << field << text();
  }
}

TEST_F(MessagePage, TheTextVersionIsMadeOnWish) {
  Content().SetSource("<p>Our <a href=\"https://e.org/\">shop</a></p>");
  Show("tsWysiwyg");
  Run("TBXConvertToText");
  EXPECT_EQ(page->ActiveTab(), "tsText");
  // A link becomes its words followed by the address in brackets, and the paragraph ends with an
  // empty line.
  EXPECT_EQ(Content().GetText(), "Our shop ( \"https://e.org/\" )\r\n\r\n");
  Text().setPlainText("my own");
  // setPlainText leaves the document unmodified, so the mark is set by hand to make the words
  // count as written by the person.
  Text().document()->setModified(true);
  // The answer is laid ready before the command that asks. After No the person's own text has to
  // stay.
  ask.Answer(Modal::No);
  Run("TBXConvertToText");
  EXPECT_EQ(Content().GetText(), "my own");
  // A picture alone yields no words. The person is told so and led to the text tab, but the former
  // text must not be replaced by an empty one.
  Content().SetSource("<img src=\"card.png\">");
  Show("tsWysiwyg");
  Run("TBXConvertToText");
  EXPECT_EQ(ask.Asked.back(), Loc("qsNoWordsInHtml"));
  EXPECT_EQ(page->ActiveTab(), "tsText");
  EXPECT_EQ(Content().GetText(), "my own");
}

TEST_F(MessagePage, TheHeaderPageShowsAndKeepsItsFields) {
  Content().Change([](TMessageRecords &message) {
    // A tag, quotes, braces and a character outside the basic plane: each could be lost or change
    // the page if the subject were put into it without care.
    message.HeaderInfos.Subject = "News <b> \"{City}\" 🎈";
    message.HeaderInfos.Priority = "1";
    message.HeaderUse.Priority = true;
  });
  Show("tsHeader");
  auto &view = *page->findChild<THeaderView *>();
  // Runs a script and waits for its result as text. Scripts that are run for their effect end with
  // ", 0", so that they too have a plain value to give back.
  const auto read = [&](const std::string &script) {
    std::optional<std::string> value;
    view.RunScript(script, [&](const TPageValue &result) { value = result.Text(); });
    EXPECT_TRUE(WaitUntil([&] { return value.has_value(); }));
    return *value;
  };
  EXPECT_EQ(read("EditObject.value"), "News <b> \"{City}\" 🎈");
  // Three values in one string: priority 1, a list that is not disabled, and the class of a copy
  // field that is not in use. Once its box is ticked the class becomes "InputAll".
  EXPECT_EQ(read("ComboXPriority.value + ComboXPriority.disabled + EditCCMail.className"), "1falseInputAllG");
  // insertText raises the input event as typing does; setting the value by script would raise
  // none, and the page would not hear of it.
  read("EditFromMail.focus(), document.execCommand('insertText', false, 'me@e.org'), 0");
  EXPECT_TRUE(WaitUntil([&] { return Content().HeaderInfos.FromMail == "me@e.org"; }, 5000));
  read("CheckUseCC.click(), 0");
  EXPECT_TRUE(WaitUntil([&] { return Content().HeaderUse.Cc && read("EditCCMail.className") == "InputAll"; }, 5000));
  TPerson person;
  // Has to be prepared before the click below, which makes the question appear. Refusing it must
  // untick the box on the page and leave the header unchanged.
  person.Then([](QWidget &box) { // the one that doesn't confirm
    EXPECT_THAT(box.objectName().toStdString(), testing::Not(""));
    Click(box, "NoBut"); // the way out
  });
  read("CheckUseTo.click(), 0");
  EXPECT_TRUE(WaitUntil([&] { return read("CheckUseTo.checked") == "false"; }, 5000));
  EXPECT_FALSE(Content().HeaderUse.To);
  ASSERT_TRUE(workspace.Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace.Campaigns.LoadCampaign(folder));
  EXPECT_EQ(Content().HeaderInfos.Subject, "News <b> \"{City}\" 🎈");
  EXPECT_EQ(Content().HeaderInfos.FromMail, "me@e.org");
}

/// With a moment between some of the keys, as people type.
void TypeSlowly(QWidget *page, const std::string &text, int pause) {
  for (const char letter : text) {
    QTest::keyClick(page, letter);
    // The pause depends on the character code, so a text has its pauses at the same places each
    // time: in "one" after the o (111), but not after n (110) or e (101).
    if (letter % 3 == 0) QTest::qWait(pause);
  }
}

/// Just shown, the page drops keys for a moment, and what helps it must not come after the next click.
TEST_F(MessagePage, WhatIsTypedForOneFieldNeverLandsInTheNext) {
  Show("tsHeader");
  auto &view = *page->findChild<THeaderView *>();
  std::map<std::string, QPoint> places;
  for (const char *id : {"EditObject", "EditFromName", "EditAnswerName"})
    view.RunScript("(() => { const b = " + std::string(id) +
                       ".getBoundingClientRect(); "
                       "return [b.left + 20, b.top + b.height / 2].map(Math.round).join(' '); })()",
                   [&places, id](const TPageValue &place) {
                     // The script gives "x y": 20 pixels from the left edge of the field and half
                     // its height, where a click surely meets it.
                     std::istringstream text(place.Text());
                     text >> places[id].rx() >> places[id].ry();
                   });
  ASSERT_TRUE(WaitUntil([&] { return places.size() == 3; }));
  // Keeps a list of events to be printed if a word goes astray. It listens in the capture phase,
  // because focus and blur don't bubble up to the window.
  view.RunScript(
      R"(window.logg = []; for (const k of ['mousedown','keydown','keypress','input','focus','blur']) addEventListener(k, e => { if (e.key != 'Control') logg.push(k + ' ' + (e.key || '') + (e.target.id || '') + (k == 'input' ? e.target.value : '')) }, true); 0)");
  // Each visit hides the header and shows it again, and the pauses grow from 0 to 33 milliseconds,
  // so that the clicks fall at different moments of its awakening.
  for (int visit = 0; visit < 12; ++visit) {
    view.RunScript("logg = []; 0");
    page->ShowTab("tsText");
    page->ShowTab("tsHeader");
    std::map<std::string, std::string> words;
    // The map is sorted by id, so EditObject comes last. Once its word has arrived in the subject,
    // the two names typed before it are due as well.
    for (const auto &[id, place] : places) {
      QTest::mouseClick(view.focusProxy(), Qt::LeftButton, {}, place);
      // Selects the word of the previous visit, which the new one then replaces.
      QTest::keyClick(view.focusProxy(), Qt::Key_A, Qt::ControlModifier);
      TypeSlowly(view.focusProxy(), words[id] = id + std::to_string(visit), visit * 3);
    }
    const THeaderInfos &header = Content().HeaderInfos;
    EXPECT_TRUE(WaitUntil([&] { return header.Subject == words["EditObject"]; }, 5000)) << header.Subject;
    EXPECT_EQ(header.FromName + header.ReplyToName, words["EditFromName"] + words["EditAnswerName"]);
    // Prints the events and stops at the first mistake, before the next visit empties the list.
    if (header.FromName + header.ReplyToName != words["EditFromName"] + words["EditAnswerName"]) {
      bool told = false;
      view.RunScript("logg.join('\\n')", [&](const TPageValue &v) {
        std::cerr << v.Text() << "\n";
        told = true;
      });
      WaitUntil([&] { return told; });
      return;
    }
    std::cerr << "------\n";
  }
}

TEST_F(MessagePage, WhatIsTypedForOneParagraphNeverLandsInTheNext) {
  Content().SetSource("<p id=\"a\">a</p><p id=\"b\">b</p>");
  Show("tsWysiwyg");
  std::vector<QPoint> places;
  // Both paragraphs are clicked at x = 300, far right of their few letters, which puts the caret
  // at the end of the line.
  Editor().Ask("[a, b].map(p => p.getBoundingClientRect()).map(b => Math.round(b.top + b.height / 2))",
               [&](const QVariant &tops) {
                 for (const QVariant &top : tops.toList()) places.emplace_back(300, top.toInt());
               });
  ASSERT_TRUE(WaitUntil([&] { return places.size() == 2; }));
  std::string words[2];
  for (int visit = 0; visit < 8; ++visit) {
    page->ShowTab("tsText");
    page->ShowTab("tsWysiwyg");
    for (const int i : {0, 1}) {
      QTest::mouseClick(Editor().focusProxy(), Qt::LeftButton, {}, places[size_t(i)]);
      TypeSlowly(Editor().focusProxy(), i == 0 ? "one" : "two", visit * 5);
      // The arrow key must keep its place among the letters: "one", Left and "-" give "on-e". If
      // it came too early or too late, the hyphen would stand elsewhere.
      QTest::keyClick(Editor().focusProxy(), Qt::Key_Left);
      QTest::qWait(visit * 5);
      QTest::keyClicks(Editor().focusProxy(), "-");
      words[i] += i == 0 ? "on-e" : "tw-o";
    }
  }
  page->Commit();
  // The bracket and the letter before and the "<" behind leave no room for strays: after eight
  // visits the first paragraph is "a" and eight times "on-e".
  EXPECT_THAT(Content().GetSource(), testing::HasSubstr(">a" + words[0] + "<"));
  EXPECT_THAT(Content().GetSource(), testing::HasSubstr(">b" + words[1] + "<"));
}

TEST_F(MessagePage, SearchKeysActOnTheViewThatIsShown) {
  Content().SetSource("<p>word</p>\n<p>word</p>");
  Content().SetText("word word");
  for (const char *tab : {"tsSource", "tsText"}) {
    Show(tab);
    QWidget *view = std::string(tab) == "tsText" ? static_cast<QWidget *>(&Text()) : &Source();
    view->setFocus();
    QTest::keyClick(view, Qt::Key_F, Qt::ControlModifier);
    const auto field =
        page->findChild<QWidget *>(std::string(tab) == "tsText" ? "NewEditSeekTextText" : "NewEditSeekTextSource");
    ASSERT_TRUE(WaitUntil([&] { return field->isVisible(); }, 2000)) << tab;
    QTest::keyClicks(field, "word");
    QTest::keyClick(field, Qt::Key_Return);
    // Return in the search field has found the first word, so F3 goes on to the second and
    // Shift+F3 returns to the first.
    QTest::keyClick(view, Qt::Key_F3);
    QCoreApplication::processEvents();
    int line = 0, column = 0, endLine = 0, endColumn = 0;
    Source().getSelection(&line, &column, &endLine, &endColumn);
    if (view == &Text()) EXPECT_EQ(Text().textCursor().selectionStart(), 5);
    else EXPECT_EQ(line, 1);
    QTest::keyClick(view, Qt::Key_F3, Qt::ShiftModifier);
    QCoreApplication::processEvents();
    Source().getSelection(&line, &column, &endLine, &endColumn);
    if (view == &Text()) EXPECT_EQ(Text().textCursor().selectionStart(), 0);
    else EXPECT_EQ(line, 0);
    field->setFocus();
    // Escape has to give the keys back to the view that was searched, not merely take them from
    // the field.
    QTest::keyClick(field, Qt::Key_Escape);
    EXPECT_FALSE(field->hasFocus()) << tab;
    EXPECT_TRUE(view->hasFocus()) << tab;
  }
}

/// A lexer that comes with the editor component ends the program over the first of these.
TEST_F(MessagePage, AnySourceGetsItsColours) {
  Content().SetSource("<p>a</p>");
  Show("tsSource");
  std::mt19937 random(1);
  // Colours the whole text at once, whether or not it is in sight, and checks that colouring has
  // not altered it. Reaching the end is a part of the test, since a broken lexer would end the
  // program.
  const auto show = [&](const QString &text) {
    Source().setText(text);
    Source().recolor();
    EXPECT_EQ(Source().text(), text);
  };
  // Entities without a semicolon, comments that never close, line ends within an attribute, and no
  // text at all: places where a lexer may look beyond the end.
  for (const char *text : {"R&D<!", "&nbsp<!--[if mso]>x", "<a href='\n&amp;\n'>é</a>", "", "<", "<!--\n-->&eacute;"})
    show(text);
  for (int i = 0; i < 500; ++i) {
    QString text;
    // Sixteen characters that have a meaning in HTML or part its words, drawn at random, make 500
    // texts of 60 characters.
    for (int length = 0; length < 60; ++length) text += QString("&<>?%!-\"'= a;#/\n")[int(random() % 16)];
    show(text);
  }
}

TEST_F(MessagePage, TheMessageIsSearchedBothWaysAndEscapeLeadsBack) {
  Content().SetSource("<p>word one</p><p>word two</p>");
  Show("tsWysiwyg");
  ASSERT_TRUE(WaitUntil([&] { return !Editor().Busy(); }));
  // The proxy is asked for at each use, and the editor itself stands in where there is none.
  const auto view = [&] {
    QWidget *shown = &Editor();
    return shown->focusProxy() ? shown->focusProxy() : shown;
  };
  Editor().setFocus();
  QTest::keyClick(view(), Qt::Key_F, Qt::ControlModifier);
  const auto field = page->findChild<QLineEdit *>("NewEditSeekTextWysiwyg");
  ASSERT_TRUE(WaitUntil([&] { return field->isVisible(); }, 2000));
  QTest::keyClicks(field, "word");
  // What is selected is told by what is typed over it.
  QTest::keyClick(field, Qt::Key_Return);
  // The first Return chooses the first "word", the second the next one, and Shift+F3 below goes
  // back to the first.
  QTest::keyClick(field, Qt::Key_Return);
  EXPECT_TRUE(field->hasFocus()) << "in the page Enter writes over the word";
  QTest::keyClick(field, Qt::Key_F3, Qt::ShiftModifier);
  // The condition is never true, so this is a plain pause of 300 milliseconds in which the page
  // can carry out the search.
  WaitUntil([] { return false; }, 300);
  QTest::keyClick(field, Qt::Key_Escape);
  EXPECT_FALSE(field->hasFocus());
  Run("TBX_Delete");
  EXPECT_TRUE(WaitUntil([&] { return Editor().Busy() == false; }));
  Show("tsSource");
  // Deleting the selection shows what it was: the first "word" is gone and the second is still
  // there. The blank that now begins the paragraph has become &nbsp;, as a plain one would not be
  // seen there.
  EXPECT_EQ(Source().text().toStdString(), "<p>&nbsp;one</p><p>word two</p>");
}

/// Its process may end, and "Try again" brings the page as it was made. Last: pages that are shown after that begin slowly.
TEST_F(MessagePage, AHeaderThatComesBackHasItsWords) {
  Content().Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "News"; });
  Show("tsHeader");
  auto &view = *page->findChild<THeaderView *>();
  // Joins the subject with a mark kept on the window object. The mark lives only as long as the
  // loaded page, so "News!" is the former page and "News" a new one that got its subject again.
  const auto subject = [&] {
    std::optional<std::string> value;
    view.RunScript("EditObject.value + (window.isFormer || '')", [&](const TPageValue &v) { value = v.Text(); });
    EXPECT_TRUE(WaitUntil([&] { return value.has_value(); }));
    return *value;
  };
  view.RunScript("window.isFormer = '!', 0");
  ASSERT_TRUE(WaitUntil([&] { return subject() == "News!"; }));
  // Ends the process that draws the page, not the test itself. The view has to notice this before
  // reload() is called, or the wait after it could be met by the old state.
  ASSERT_EQ(kill(static_cast<pid_t>(view.page()->renderProcessPid()), SIGKILL), 0);
  ASSERT_TRUE(WaitUntil([&] { return view.HasFailed(); }, 10000));
  view.reload();
  ASSERT_TRUE(WaitUntil([&] { return !view.HasFailed() && !view.Busy(); }, 10000));
  EXPECT_TRUE(WaitUntil([&] { return subject() == "News"; }, 5000)) << subject();
}

} // namespace
