/*
 * Drives a real editor with keys, mouse, clipboard, scripts and its own commands, and compares the
 * source that comes back with what a person would expect. The usual path is Show, which loads a
 * source and waits, then GoTo or a script for the selection, then the action, then Edited, often
 * with Undo and a comparison to the byte. Where IndentSource is switched off, line breaks and
 * indentation of new parts don't blur the comparison. The clipboard outlives a single test, so
 * tests that copy wait for the words they expect before they paste.
 */
#include "editor/windows/Editor.h"
#include "EditorFixture.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "editor/windows/EditorPaste.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "support/TemporaryFolder.h"
#include "support/TestFolders.h"
#include <QApplication>
#include <QClipboard>
#include <QDialog>
#include <QDragEnterEvent>
#include <QImage>
#include <QJsonObject>
#include <QMimeData>
#include <QTcpServer>
#include <random>
#include <tuple>

namespace {

/// What differs between two texts, without their common beginning and end.
std::pair<std::string, std::string> Difference(const std::string &a, const std::string &b) {
  // The end is counted after the beginning and stops at what the beginning took, so repeated
  // letters aren't counted twice. For "aa" and "aaa" first is 2 and last stays 0, which gives
  // nothing against "a". Equal texts give two empty strings.
  size_t first = 0, last = 0;
  while (first < a.size() && first < b.size() && a[first] == b[first]) ++first;
  while (last < a.size() - first && last < b.size() - first && a[a.size() - 1 - last] == b[b.size() - 1 - last]) ++last;
  return {a.substr(first, a.size() - first - last), b.substr(first, b.size() - first - last)};
}

/// The page that a source makes is the one that is shown.
constexpr const char *IsShown = R"((source => {
  const parse = html => new DOMParser().parseFromString(html, 'text/html').documentElement;
  return parse(source).isEqualNode(parse(editor.write()));
})(%1))";

/// Small pages with what real ones hold. TEST_PAGES names a folder with others, for trial runs.
std::string PagesFolder() {
  // The variable is read when the tests are put together, before the first one runs, because the
  // list of pages makes the list of tests.
  const char *other = std::getenv("TEST_PAGES");
  return other ? other : TestData("pages/");
}

class Pages : public TEditorTest, public testing::WithParamInterface<std::string> {
protected:
  std::string Source() const { return ReadFile(GetParam()); }
  /// The caret goes before a word of the text, chosen by a number.
  void GoToWord(unsigned number) {
    // Texts qualify if they hold four word characters in a row, stand outside style, script and
    // title, and their element has a width. The number is taken modulo their count, so a random
    // one fits, but the page needs at least one such text. The caret lands behind the second of
    // those characters, inside the word.
    Eval(QString(R"((() => {
      const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT), all = [];
      for (let n; n = walk.nextNode();)
        if (/\w{4}/.test(n.data) && !/^(style|script|title)$/.test(n.parentNode.localName) && n.parentNode.offsetWidth) all.push(n);
      const n = all[%1 % all.length];
      getSelection().setPosition(n, n.data.search(/\w{4}/) + 2);
    })())")
             .arg(number));
  }
};

TEST_P(Pages, DifferOnlyInWhatWasTyped) {
  const std::string source = Source();
  Show(source);
  // Before anything is typed the source has to come back to the byte, otherwise the later
  // difference would also hold what loading alone had changed.
  EXPECT_EQ(Edited(), source);
  GoToWord(7);
  Type("QXZ");
  // The letters come into the middle of a word, so all before and behind them must be as it was.
  // Difference then finds nothing on the side of the source and QXZ on the other. One changed
  // quote elsewhere would widen both halves of the pair.
  EXPECT_EQ(Difference(source, Edited()), std::pair(std::string(), std::string("QXZ")));
  editor.Undo();
  EXPECT_EQ(Edited(), source);
}

/// Whatever is done to it, the source that comes back makes the page that is shown, and all can be undone.
TEST_P(Pages, FollowAnyEdits) {
  const std::string source = Source();
  editor.SourceOptions.IndentSource = editor.SourceOptions.AddNbsp = false; // neither changes what is seen
  Show(source);
  const char *seed = std::getenv("TEST_SEED");
  // Without TEST_SEED the size of the page is the seed, so a failure comes again in the next run
  // while pages of different sizes get different edits.
  std::mt19937 random(seed ? unsigned(std::atoi(seed)) : unsigned(source.size()));
  const char *edits[] = {"editor.commands.SetSelText('word')",
                         "editor.commands.ToggleBold()",
                         "editor.commands.ToggleBullets()",
                         "editor.commands.IncreaseIndentation()",
                         "editor.commands.SetJustify(2)",
                         "editor.step(() => document.execCommand('insertParagraph'))",
                         "editor.commands.ClearSelection()",
                         "editor.commands.InsertTable(2, 2, ' border=\"1\"', '')",
                         "editor.commands.TableInsertRow()",
                         "editor.commands.TableDeleteColumn()",
                         "editor.commands.SetForeColor('#ff0000')",
                         "editor.commands.Undo()",
                         "editor.commands.Redo()"};
  for (int i = 0; i < 12; ++i) {
    GoToWord(random());
    // The selection grows by 0, 1 or 2 words, so the edits meet a bare caret as well as chosen
    // text. Every edit starts from a new random place and from the page that the earlier ones
    // left.
    const int words = int(random() % 3);
    Eval(QString("for (let i = 0; i < %1; ++i) getSelection().modify('extend', 'forward', 'word')").arg(words));
    const char *edit = edits[random() % std::size(edits)];
    Eval(edit);
    const std::string now = Edited();
    // A JSON array with one string, followed by [0], is a JavaScript expression for that string,
    // whatever quotes and line breaks it holds. Shown is used because the page holds the source in
    // its form for display, where a field between rows has a row of its own.
    const QString literal =
        QString::fromUtf8(QJsonDocument(QJsonArray{QString::fromStdString(TSourceMap(now).Shown())}).toJson()) + "[0]";
    EXPECT_TRUE(Eval(QString(IsShown).arg(literal)).toBool()) << i << " " << edit;
  }
  // The last source is kept so that redoing can be compared with it. Going back, forward and back
  // again shows that redo leaves the chain of steps whole, which a single way back wouldn't.
  const std::string last = Edited();
  Eval("while (editor.undo());");
  EXPECT_EQ(Edited(), source);
  Eval("while (editor.redo());");
  EXPECT_EQ(Edited(), last);
  Eval("while (editor.undo());");
  EXPECT_EQ(Edited(), source);
}

INSTANTIATE_TEST_SUITE_P(All, Pages, testing::ValuesIn(GetFiles(PagesFolder(), "*.html")), [](const auto &info) {
  // Two pages whose names differ in other signs alone would get the same test name: "a-b" and
  // "a_b" both become "a_b", and the test library wants each name once.
  std::string name = ExtractFilenameNoExt(info.param);
  for (char &c : name)
    if (!isalnum(c)) c = '_';
  return name;
});

/// Outlook reads comments that people don't see.
TEST_F(TEditorTest, WhatOnlyOutlookReadsGoesAlong) {
  // Open begins a table for Outlook, Close ends it, and Next ends one and begins another. When the
  // paragraph on one side of Next goes, the rest must still be balanced: Open, 1, Next, 2, Close
  // becomes Open, 2, Close without the first paragraph and Open, 1, Close without the second.
  constexpr const char *Open = "<!--[if mso]><table><tr><td><![endif]-->",
                       *Close = "<!--[if mso]></td></tr></table><![endif]-->",
                       *Next = "<!--[if mso]></td></tr></table><table><tr><td><![endif]-->";
  const std::string open = Open, close = Close, next = Next;
  // The whole button stands twice, once in the comment and once as a link. A new address or text
  // has to reach both, with '&' written as &amp; and '<' as &lt; in either place. If the link is
  // removed, the comment goes along.
  const auto button = [](const std::string &address, const std::string &text) {
    return "<!--[if mso]><v:roundrect href=\"" + address + "\" style=\"width:9px\"><center>" + text +
           "</center></v:roundrect><![endif]--><a id=\"a\" href=\"" + address + "\">" + text + "</a>";
  };
  // Here two comments stand around the link, so its text exists once while its address stands in
  // the first comment as well. The title keeps the text "Buy" in the source, which a change of the
  // visible text has to deal with too.
  const auto split = [](const std::string &address, const std::string &text) {
    return "<!--[if mso]><v:rect href=\"" + address + "\"><center><![endif]--><a id=\"a\" href=\"" + address +
           "\" title=\"" + text + "\">" + text + "</a><!--[if mso]></center></v:rect><![endif]-->";
  };
  const auto picture = [](const std::string &address) {
    return "<!--[if mso]><img src=\"" + address + "\" width=9><![endif]--><img id=\"a\" src=\"" + address + "\">";
  };
  const auto background = [](const std::string &address) {
    return "<table><tr><td id=\"a\" background=\"" + address + "\"><!--[if mso]><v:rect><v:fill src=\"" + address +
           "\" /></v:rect><![endif]-->x</td></tr></table>";
  };
  // One pair of comments lies within another. Removing the inner Open from the page must take the
  // inner Close with it and leave the outer pair alone, so the search for a partner has to count
  // the depth.
  const auto nested = [&](const std::string &inside) {
    return open + "<div><table><tr><td>" + inside + "</td></tr></table></div>" + close;
  };
  // Outlook's words are given separately because they follow the link's text where both were the
  // same. With "Buy" and "Buy now" a new address is carried over, but Outlook's own words stay.
  const auto table = [](const std::string &address, const std::string &text, const std::string &ofOutlook) {
    return "<!--[if mso]><table><tr><td bgcolor=\"red\"><a href=\"" + address + "\"><b>" + ofOutlook +
           "</b></a></td></tr></table><![endif]--><a id=\"a\" href=\"" + address + "\">" + text + "</a>";
  };
  const std::tuple<std::string, const char *, std::string> cases[] = {
      {"<p>x</p>" + open + "<p id=a>1</p>" + close + "<p>y</p>", "a.previousSibling.remove(), a.remove()",
       "<p>x</p><p>y</p>"},
      {"<p>x</p>" + open + "<p id=a>1</p>" + close, "a.remove()", "<p>x</p>"},
      {"<p>x</p>" + open + "<p id=a>1</p>" + next + "<p>2</p>" + close, "a.previousSibling.remove(), a.remove()",
       "<p>x</p>" + open + "<p>2</p>" + close},
      {open + "<p>1</p>" + next + "<p id=a>2</p>" + close, "a.previousSibling.remove(), a.remove()",
       open + "<p>1</p>" + close},
      {open + "<p id=a>1</p><p>2</p>" + close, "a.remove()", open + "<p>2</p>" + close},
      {"<p>x</p><!--[if !mso]><!--><p id=a>1</p><!--<![endif]--><p>2</p>", "a.previousSibling.remove(), a.remove()",
       "<p>x</p><p>2</p>"},
      {button("https://e.org/?a=1&amp;b", "Buy"), "a.href = 'https://e.org/?c&d', a.firstChild.data = 'Sell <it>'",
       button("https://e.org/?c&amp;d", "Sell &lt;it&gt;")},
      {"<p>x</p>" + button("https://e.org/", "Buy"), "a.remove()", "<p>x</p>"},
      {split("old", "Buy"), "a.setAttribute('href', 'new'), a.firstChild.data = 'Sell'", split("new", "Sell")},
      {table("old", "Buy", "Buy"), "a.setAttribute('href', 'new'), a.firstChild.data = 'Sell'",
       table("new", "Sell", "Sell")},
      {table("old", "Buy", "Buy now"), "a.setAttribute('href', 'new')", table("new", "Buy", "Buy now")},
      {"<p>x</p>" + table("old", "Buy", "Buy"), "a.remove()", "<p>x</p>"},
      {"<p>x</p>" + table("old", "Buy", "Buy now"), "a.remove()", "<p>x</p>"},
      {open + "<p>x</p>" + table("old", "Buy", "Buy") + close, "a.remove()", open + "<p>x</p>" + close},
      {picture("old.png"), "a.src = 'new.png'", picture("new.png")},
      {"<p>x</p>" + picture("old.png"), "a.remove()", "<p>x</p>"},
      {background("old.png"), "a.setAttribute('background', 'new.png')", background("new.png")},
      {nested(open + "<p id=a>1</p>" + close), "a.previousSibling.remove()", nested("<p id=a>1</p>")},
  };
  editor.SourceOptions.IndentSource = false;
  for (const auto &[source, edit, edited] : cases) {
    Show(source);
    // The changes are made to the page directly, as the engine makes them, so nothing tells the
    // editor which comments are concerned. step joins them into one step, which is why a single
    // Undo has to bring back the first source.
    Eval(QString("editor.step(() => { const a = document.getElementById('a'); %1 })").arg(edit));
    EXPECT_EQ(Edited(), edited) << edit;
    editor.Undo();
    EXPECT_EQ(Edited(), source);
  }
}

/// Somebody was sent it, and opens his own newsletter now.
TEST_F(TEditorTest, APageWithoutEndHoldsTheNextOneUpForSecondsOnly) {
  // The elements are never closed, so each lies inside the one before it, 300'000 deep, and
  // reading such a page keeps the browser busy for a long time.
  std::string deep;
  for (int i = 0; i < 300'000; ++i) deep += "<div>";
  editor.SetSource(deep);
  // The first page must still be loading here. If it were ready within the second, the next source
  // would come into an idle editor and the test would show nothing about one that is held up.
  ASSERT_FALSE(WaitUntil([&] { return !editor.Busy(); }, 1000));
  editor.SetSource("<p>next</p>");
  EXPECT_TRUE(WaitUntil([&] { return !editor.Busy(); }, 20000));
  EXPECT_THAT(Edited(), testing::HasSubstr("next"));
}

TEST_F(TEditorTest, WhatIsChosenBeforeTheFirstLetterHolds) {
  // This script gives the first letter of an empty message its font, so both the choice and Arial
  // have to be in the result. An empty page has no text that could carry a choice made before
  // typing.
  editor.AddScript(":/surface/firstletter.js");
  const struct {
    std::function<void()> Choose;
    const char *Expected;
  } cases[] = {{[&] { editor.ToggleBold(); }, "<b>Titre</b>"},
               {[&] { editor.SetFontHTMLSize(6); }, ">Titre suite</font>"},
               {[&] { editor.ToggleBullets(); }, "Titre suite</li>"},
               {[&] { editor.SetJustify(2); }, "text-align: center"}};
  for (const auto &[choose, expected] : cases) {
    Show("");
    choose();
    Type("Titre");
    // Bold is switched off again behind "Titre", so " suite" has to stand outside the <b>. The
    // other choices are made once and hold for both words, which is why they expect "Titre suite"
    // in one piece or the alignment.
    if (expected == std::string("<b>Titre</b>")) choose();
    Type(" suite");
    EXPECT_THAT(Edited(), testing::AllOf(testing::HasSubstr(expected), testing::HasSubstr("Arial")));
  }
}

TEST_F(TEditorTest, WhateverComesBeforeTheFirstLetterStays) {
  editor.AddScript(":/surface/firstletter.js");
  const struct {
    const char *source;
    std::function<void()> begin;
    const char *expected;
  } cases[] = {{"", [&] { Press(Qt::Key_Return); }, "\n|one"},
               {"", [&] { Press(Qt::Key_Return, Qt::ShiftModifier); }, "\n|one"},
               {"", [&] { Press(Qt::Key_Tab); }, "\t|one"},
               {"<p><br></p><p><br></p>",
                [&] { Eval("getSelection().setPosition(document.querySelectorAll('p')[1], 0)"); }, "\n|one"},
               {"",
                [&] {
                  // An input method first shows what is being composed and then commits the
                  // finished letter. These events bring no key that Press could wait for, so the
                  // test waits until the page holds the letter before it types on.
                  QInputMethodEvent composing("^", {}), done;
                  done.setCommitString("ê");
                  QApplication::sendEvent(editor.focusProxy(), &composing);
                  QApplication::sendEvent(editor.focusProxy(), &done);
                  ASSERT_TRUE(WaitUntil([&] { return Eval("document.body.textContent").toString() == "ê"; }, 5000));
                },
                "ê|one"}};
  for (const auto &[source, begin, expected] : cases) {
    Show(source);
    begin();
    Type("one");
    GoTo("one");
    // The bar marks where "one" stands in relation to what came before it. Runs of line breaks are
    // made one, since the text of a page has two between paragraphs with margins and one between
    // plain lines.
    EXPECT_EQ(Eval("document.body.innerText.replace(/\\n+/g, '\\n').replace('one', '|one').trimEnd()").toString(),
              expected)
        << Edited();
    // GoTo has chosen "one", so the anchor of the selection lies in its text, and the parent of
    // that text has the font in which the word is seen.
    EXPECT_THAT(Eval("getComputedStyle(getSelection().anchorNode.parentElement).font").toString().toStdString(),
                testing::HasSubstr("15px Arial"));
  }
}

TEST_F(TEditorTest, WhoDeletesAllThatHeSeesLeavesNothing) {
  const std::string hidden = "<div style=\"display:none\">Preview</div>",
                    pixel = "<img src=\"x.gif\" width=1 height=1>";
  // Besides the paragraph there are a hidden preview, a comment for Outlook and a picture of one
  // pixel. A person who has chosen all and deletes it sees an empty page and can't know of the
  // rest, so the source must become empty too.
  const std::string source = hidden + "<!--[if mso]><p>old</p><![endif]--><p>new</p>" + pixel;
  Show(source);
  editor.SelectAll();
  editor.ClearSelection();
  EXPECT_EQ(Edited(), "");
  editor.Undo();
  EXPECT_EQ(Edited(), source);
  // The same holds when a letter takes the place of everything: the result is the bare letter,
  // with no paragraph around it. Undo has brought the hidden parts back just before, so they are
  // there to be removed.
  editor.SelectAll();
  Type("A");
  EXPECT_EQ(Edited(), "A");
  Show("<p style=\"color:red\">new</p>");
  editor.SelectAll();
  Type("A");
  EXPECT_EQ(Edited(), "<p style=\"color:red\">A</p>") << "where nothing is hidden the looks stay";
}

TEST_F(TEditorTest, WhoMakesAllBoldLosesNothing) {
  // The shortcuts go through the page as real keys. What is hidden is chosen along with the rest,
  // but it has to come out to the byte as it went in, down to the blank in its style, while the
  // paragraph gets the three elements in the order of the keys.
  const std::string hidden = "<div style=\"display: none\">before</div>";
  Show(hidden + "<p>text</p>");
  for (const auto key : {Qt::Key_A, Qt::Key_B, Qt::Key_I, Qt::Key_U}) Press(key, Qt::ControlModifier);
  EXPECT_EQ(Edited(), hidden + "<p><b><i><u>text</u></i></b></p>");
}

TEST_F(TEditorTest, WhatIsTypedBesideAColumnCanBeSeen) {
  // Columns that stand side by side often lie in a cell with letters of size 0, so that the blanks
  // between them take no room. What is typed there would have that size as well. It gets a span
  // with 15px, the size of the column beside it.
  Show("<table><tr><td style=\"font-size:0\">|<div "
       "style=\"display:inline-block;font-size:15px\">one</div></td></tr></table>");
  GoTo("|");
  Type("ab");
  EXPECT_THAT(Edited(), testing::HasSubstr("<td style=\"font-size:0\"><span style=\"font-size: 15px;\">ab</span><div"));
}

/// A triple click chooses up to the start of what follows, and the engine would join the two.
TEST_F(TEditorTest, WhatFollowsStaysWhenAParagraphIsReplaced) {
  // The pairs hold the source and what is expected. The end of the first block, the cell, the line
  // or the list has to stay where it is, and the looks come from the old text, unless another look
  // prevailed in it.
  const std::pair<std::string, std::string> cases[] = {
      {"<h1 style=\"color:red\">old</h1>\n<p>next</p>", "<h1 style=\"color:red\">New</h1>\n<p>next</p>"},
      {"<table><tr><td>old</td><td>next</td></tr></table>", "<table><tr><td>New</td><td>next</td></tr></table>"},
      {"<h1>old<br>next</h1>", "<h1>New<br>next</h1>"},
      {"<p><b style=\"color:red\">old</b> one</p><ul><li>next</li></ul>",
       "<p><b style=\"color:red\">New</b></p><ul><li>next</li></ul>"},
      {"<p><b>old</b> with more words</p><p>next</p>", "<p>New</p><p>next</p>"}, // as most of it looked
      {"<p><b>old</b> and a <a href=\"https://e.org/\">link</a></p><p>next</p>", "<p>New</p><p>next</p>"},
  };
  editor.SourceOptions.IndentSource = false;
  for (const auto &[source, replaced] : cases)
    for (const bool isTyped : {true, false}) {
      Show(source);
      // The two texts are found by their exact words. The selection starts before "old" and ends
      // at position 0 of "next", so no letter of "next" is chosen although the selection reaches
      // into its block.
      Eval(R"((() => {
        const texts = [], walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
        while (walk.nextNode()) texts.push(walk.currentNode);
        getSelection().setBaseAndExtent(texts.find(n => n.data === 'old'), 0, texts.find(n => n.data === 'next'), 0);
      })())");
      // Typed letters and SetSelText reach the page by different ways, and both have to give the
      // same source.
      if (isTyped) Type("New");
      else editor.SetSelText("New");
      EXPECT_EQ(Edited(), replaced) << isTyped;
      editor.Undo();
      EXPECT_EQ(Edited(), source);
    }
}

TEST_F(TEditorTest, AClickBelowADesignWritesBelowIt) {
  editor.SourceOptions.IndentSource = false;
  // This string lacks its last end tags on purpose, so that it can serve as the beginning that
  // every result must have: whatever is written below may change nothing in it.
  const std::string design =
      "<table><tr><td style=\"height:90px\"><table style=\"color:red\"><tr><td>shop</td></tr></table>";
  Show(design + "</td></tr></table>");
  // At 80 pixels the mouse is still inside the cell, which is 90 high, but below the inner table,
  // so the new line goes into the cell. At 300 it is below the whole design, and the line comes
  // behind the outer table.
  for (const auto &[height, expected] : {std::pair(80, "below</div></td></tr></table>"), {300, "</table><div style"}}) {
    QTest::mouseClick(editor.focusProxy(), Qt::LeftButton, {}, {30, height});
    Type("below");
    EXPECT_THAT(Edited(), testing::AllOf(testing::StartsWith(design), testing::HasSubstr(expected)));
    editor.Undo();
  }
  // Here the source has its own end tags and a line break between them. New text belongs before
  // </body>, though a caret at the end of the page might be taken for one behind it.
  Show("<html><body><div><table><tr><td>shop</td></tr></table></div></body>\n</html>\n");
  QTest::mouseClick(editor.focusProxy(), Qt::LeftButton, {}, {30, 300});
  Type("below");
  const std::string page = Edited();
  EXPECT_LT(page.find("below"), page.find("</body>")) << page;
}

TEST_F(TEditorTest, AroundATableOfOnesOwnThereIsRoom) {
  editor.SourceOptions.IndentSource = false;
  // The height of 100 gives the table an upper and a lower half. A click above it, or beside its
  // upper half at 3 or 20, writes a line before it; one at 100 beside the lower half writes a line
  // behind it.
  const std::string table = "<table height=\"100\"><tr><td>tea</td><td>3</td></tr></table>";
  Show(table);
  for (const auto &[place, expected] : {std::pair(QPoint(30, 3), "^<div[^>]*>new</div><table"),
                                        {{400, 3}, "^<div[^>]*>new</div><table"},
                                        {{400, 20}, "^<div[^>]*>new</div><table"},
                                        {{400, 100}, "</table><div[^>]*>new</div>$"}}) {
    QTest::mouseClick(editor.focusProxy(), Qt::LeftButton, {}, place);
    Type("new");
    EXPECT_THAT(Edited(), testing::ContainsRegex(expected)) << place.x() << "," << place.y();
    editor.Undo();
    EXPECT_EQ(Edited(), table);
  }
  // The table is inserted behind the last words, so there is no line below it that a key could
  // reach. Each of the three keys has to make one. Ctrl goes with End, since End alone stays in
  // its line.
  for (const auto key : {Qt::Key_End, Qt::Key_Down, Qt::Key_PageDown}) {
    Show("<p>begin</p>");
    GoTo("begin", Behind);
    editor.InsertFragment(table, "", false);
    Press(key, key == Qt::Key_End ? Qt::ControlModifier : Qt::NoModifier);
    Type("new");
    EXPECT_THAT(Edited(), testing::ContainsRegex("</table><div[^>]*>new</div>")) << key;
  }
  // In a section of a design, too.
  Show("<table role=\"presentation\"><tr><td><p>begin</p></td></tr><tr><td>Ann</td></tr></table>");
  // The line that is made below the table must stay in the same cell of the design: "</div></td>"
  // in the pattern shows that it hasn't gone behind the outer table or into the cell with "Ann".
  GoTo("begin", Behind);
  editor.InsertFragment(table, "", false);
  Press(Qt::Key_Down);
  Type("new");
  EXPECT_THAT(Edited(), testing::ContainsRegex("</table><div[^>]*>new</div></td>"));
}

/// The gap between two columns, and what is around a letter, belong to the text beside them.
TEST_F(TEditorTest, AClickBesideTheTextsOfADesignMeansTheNearestOne) {
  editor.SourceOptions.IndentSource = false;
  // A centred box 400 wide holds a head and a row of 180, 40 and 180. The middle cell is a mere
  // gap with letters of size 0, where writing would be unreadable and would push the columns
  // apart.
  const std::string page =
      "<table role=\"presentation\" width=\"100%\"><tr><td align=\"center\" style=\"padding:30px\"><div "
      "style=\"width:400px\"><table role=\"presentation\" width=\"400\"><tr><td>head</td></tr></table><table "
      "role=\"presentation\" width=\"400\"><tr><td width=\"180\">one</td><td width=\"40\" style=\"font-size:0\">&nbsp;"
      "</td><td width=\"180\">two</td></tr></table></div></td></tr></table>";
  for (const auto &[place, expected] : {std::pair("gap.left + 5, gap.top + 5", "onenew<"),
                                        {"gap.right - 5, gap.top + 5", ">newtwo"},
                                        {"10, gap.top + 5", ">newone"},
                                        {"400, 12", ">newhead"}}) {
    Show(page);
    // The places are JavaScript expressions, worked out from the gap as it is shown. Five pixels
    // inside its left edge belong to the end of "one", five inside its right edge to the start of
    // "two", and 10 from the window's edge to the start of "one".
    const QVariantList at =
        Eval(QString("(gap => [%1])(document.querySelector('[width=\"40\"]').getBoundingClientRect())").arg(place))
            .toList();
    QTest::mouseClick(editor.focusProxy(), Qt::LeftButton, {}, {at[0].toInt(), at[1].toInt()});
    Type("new");
    EXPECT_THAT(Edited(), testing::HasSubstr(expected)) << place;
  }
  Show(page);
  // The caret is put into the gap by a script, so no click can have sent it to a neighbour. Typing
  // itself has to notice where it stands and go to the end of "one".
  Eval("getSelection().setPosition(document.querySelector('[width=\"40\"]').firstChild, 0)");
  Type("new");
  EXPECT_THAT(Edited(), testing::HasSubstr("onenew<")) << "however the caret came there";
}

/// A key that deletes chooses the table beside the line; only the same key takes it away.
TEST_F(TEditorTest, ALetterDoesntReplaceTheTableBesideItsLine) {
  editor.SourceOptions.IndentSource = false;
  const std::string table = "<table><tr><td>a</td><td>b</td></tr></table>", above = "<p>above", below = "<p>below</p>";
  const std::string page = above + "</p>" + table + below;
  // Three ways of writing are tried after the first Delete has chosen the table. Each has to put
  // the letter at the end of the line and leave the table, although a selection is usually
  // replaced by what is written.
  const std::function<void()> writes[] = {[&] { Type("x"); }, [&] { editor.SetSelText("x"); },
                                          [&] { editor.InsertHTML("x"); }};
  for (const auto &write : writes) {
    Show(page);
    GoTo("above", Behind);
    Press(Qt::Key_Delete);
    write();
    EXPECT_EQ(Edited(), above + "x</p>" + table + below);
  }
  // From the other side Backspace chooses the table, and the letter goes to the start of the line
  // below it. This leaves "xbelow" in the page for the next steps.
  Show(page);
  GoTo("below", Before);
  Press(Qt::Key_Backspace);
  Type("x");
  EXPECT_EQ(Edited(), above + "</p>" + table + "<p>xbelow</p>");
  GoTo("above", Behind);
  Press(Qt::Key_Delete);
  // The second press of the same key deletes what the first one chose. One Undo brings the table
  // back.
  Press(Qt::Key_Delete);
  EXPECT_THAT(Edited(), testing::AllOf(testing::Not(testing::HasSubstr("<table")), testing::HasSubstr("xbelow")));
  editor.Undo();
  EXPECT_EQ(Edited(), above + "</p>" + table + "<p>xbelow</p>");
  // An empty line has nothing to protect. Delete removes the line itself, so the table moves up
  // and the caret stands in its first cell, where the letter comes before "a".
  Show("<p><br></p>" + table);
  Eval("getSelection().setPosition(document.querySelector('p'), 0)");
  Press(Qt::Key_Delete);
  Type("x");
  EXPECT_EQ(Edited(), "<table><tr><td>xa</td><td>b</td></tr></table>") << "an empty line goes";
  Show("<p>above</p>" + table);
  GoTo("above", Before);
  // A key that is held sends one first press and then repeated ones. "above" has five letters, so
  // the other seven of the twelve presses meet the table. The engine's own deletion is run by the
  // script whenever the page hasn't cancelled the event, as a browser would do.
  Eval("for (let i = 0; i < 12; ++i) { document.body.dispatchEvent(new KeyboardEvent('keydown', {key: 'Delete', "
       "repeat: i > 0, "
       "bubbles: true})); if (document.body.dispatchEvent(new InputEvent('beforeinput', {inputType: "
       "'deleteContentForward', "
       "bubbles: true, cancelable: true}))) document.execCommand('forwardDelete'); }");
  EXPECT_THAT(Edited(), testing::EndsWith(table)) << "a key that is held stops there";
}

TEST_F(TEditorTest, WhatStandsBelowATableStaysThereWhenItsLastCellIsDeleted) {
  editor.SourceOptions.IndentSource = false;
  const std::string page = "<table><tr><td>a</td><td>b</td></tr></table><p>below</p>";
  // The selection runs from the start of "b" to a place in "below". With 0 nothing of the
  // paragraph is chosen and it stays, with 2 "low" is left, and with 5 it is empty and goes. The
  // emptied cell keeps a <br>, and "low" isn't joined to it.
  for (const auto &[chosen, left] : {std::pair(0, "<p>below</p>"), {2, "<p>low</p>"}, {5, ""}}) {
    Show(page + "<p>end</p>");
    Eval(QString("getSelection().setBaseAndExtent(document.querySelectorAll('td')[1].firstChild, 0, "
                 "document.querySelector('p').firstChild, %1)")
             .arg(chosen));
    Press(Qt::Key_Delete);
    EXPECT_EQ(Edited(), "<table><tr><td>a</td><td><br></td></tr></table>" + std::string(left) + "<p>end</p>");
    editor.Undo();
    EXPECT_EQ(Edited(), page + "<p>end</p>");
  }
}

/// The engine would go to the end of the page, where nobody looks.
TEST_F(TEditorTest, BesideAPictureOneGoesOnThere) {
  editor.SourceOptions.IndentSource = false;
  const std::string picture = "<img id=\"a\" width=\"60\" height=\"40\" style=\"display:block\">";
  for (const auto key : {Qt::Key_Home, Qt::Key_End}) {
    // The picture has a row of its own between a red text and the foot. As there is no text in its
    // cell, Home and End would find no line there. The new line has to come before the picture for
    // Home and behind it for End, and takes its red from the row above.
    Show("<table><tr><td style=\"color:red\">the text</td></tr><tr><td>" + picture +
         "</td></tr><tr><td>foot</td></tr></table>");
    Eval("editor.pictures.take(document.getElementById('a'))");
    Press(key);
    Type("new");
    const std::string line = "<div[^>]*color: rgb\\(255, 0, 0\\);\">new</div>";
    EXPECT_THAT(Edited(), testing::ContainsRegex(key == Qt::Key_End ? "block\">" + line : line + "<img"));
  }
}

TEST_F(TEditorTest, TheLineBelowAListLooksLikeIt) {
  editor.SourceOptions.IndentSource = false;
  // The colour comes from the list and the size from its point. The first Return opens an empty
  // point, the second one leaves the list, and then both sources of the look are gone, so the new
  // line has to carry both itself.
  Show("<ul style=\"color: red\"><li style=\"font-size: 18px\">one</li></ul>");
  GoTo("one", Behind);
  Press(Qt::Key_Return);
  Press(Qt::Key_Return);
  Type("new");
  EXPECT_THAT(Edited(), testing::EndsWith("<div style=\"font-size: 18px; color: rgb(255, 0, 0);\">new</div>"));
}

/// They come between others of the message.
TEST_F(TEditorTest, PointsForSomeStayPoints) {
  editor.SourceOptions.IndentSource = false;
  // With this script the page is a part of something larger, and the second Return must not leave
  // the list. "two" therefore stands in the point that the first Return opened, where without the
  // script it would come into a line below the list.
  editor.AddScript(":/surface/framed.js");
  Show("<ul><li>one</li></ul>");
  GoTo("one", Behind);
  Press(Qt::Key_Return);
  Press(Qt::Key_Return);
  Type("two");
  EXPECT_EQ(Edited(), "<ul><li>one</li><li>two</li></ul>");
}

TEST_F(TEditorTest, BelowATableInAPointOneGoesOn) {
  editor.SourceOptions.IndentSource = false;
  const std::string list = "<ul><li>one<table><tr><td>a</td></tr></table></li></ul>";
  Show(list);
  // The click is far below the list, whose last point ends with a table. The new line comes behind
  // the whole list, as a person who clicks there has left it.
  QTest::mouseClick(editor.focusProxy(), Qt::LeftButton, {}, {60, 300});
  Type("new");
  EXPECT_THAT(Edited(), testing::ContainsRegex("</table></li></ul><div[^>]*>new</div>"));
  Show("<ul><li>one</li></ul>");
  GoTo("one", Behind);
  editor.InsertTable(1, 1, {}, {});
  Type("a");
  // Down from a table that was inserted into the point goes to a line behind the table but still
  // inside the point, so a list can go on after its table. The two ways out of a table thus end in
  // different places.
  Press(Qt::Key_Down);
  Type("new");
  EXPECT_THAT(Edited(), testing::ContainsRegex("</table><div[^>]*>new</div></li></ul>"));
}

TEST_F(TEditorTest, CopiedCellsFillTheChosenOnes) {
  editor.SourceOptions.IndentSource = false;
  const auto table = [](const std::string &a, const std::string &b, const std::string &c, const std::string &d) {
    return "<table><tr><td>" + a + "</td><td>" + b + "</td></tr><tr><td>" + c + "</td><td>" + d + "</td></tr></table>";
  };
  const std::string page = table("a", "b", "c", "d");
  // An empty cell that was copied empties its target, and one single cell fills all four. One row
  // fills the first row and leaves "c" and "d". Three rows need one more than the table has, so a
  // row is added, and its second cell gets &nbsp;.
  for (const auto &[copied, expected] : {std::pair(table("1", "2", "", "4"), table("1", "2", "&nbsp;", "4")),
                                         {"<table><tr><td>1</td></tr></table>", table("1", "1", "1", "1")},
                                         {"<table><tr><td>1</td><td>2</td></tr></table>", table("1", "2", "c", "d")},
                                         {"<table><tr><td>1</td></tr><tr><td>2</td></tr><tr><td>3</td></tr></table>",
                                          "<table><tr><td>1</td><td>b</td></tr><tr><td>2</td><td>d</td></tr><tr><td>3</"
                                          "td><td>&nbsp;</td></tr></table>"}}) {
    Show(page);
    // The selection begins before "a" and ends behind "d", so it covers the four cells of the
    // page. The same selection is used for each copied table, whatever its size.
    Eval("(c => getSelection().setBaseAndExtent(c[0].firstChild, 0, c[3].firstChild, "
         "1))(document.querySelectorAll('td'))");
    editor.InsertFragment(copied, "", false);
    EXPECT_EQ(Edited(), expected);
    editor.Undo();
    EXPECT_EQ(Edited(), page);
  }
}

TEST_F(TEditorTest, CopiedCellsNeverTakeThePlaceOfWordsThatNobodyChose) {
  editor.SourceOptions.IndentSource = false;
  // An empty word stands for an empty cell and is written as &nbsp;, the form in which the editor
  // fills cells that have no text.
  const auto table = [](std::initializer_list<std::initializer_list<const char *>> rows) {
    std::string html = "<table>";
    for (const auto &row : rows) {
      html += "<tr>";
      for (const std::string cell : row) html += "<td>" + (cell.empty() ? "&nbsp;" : cell) + "</td>";
      html += "</tr>";
    }
    return html + "</table>";
  };
  const std::string copied = table({{"1", "2"}, {"3", "4"}});
  const std::string merged = "<table><tr><td colspan=2>1</td></tr><tr><td>3</td><td>4</td></tr></table>";
  // With "a" and "c" chosen, a copied 2 by 2 is too wide: a column is put in so that "b" and "d"
  // stay, unless the neighbours are empty. With a caret alone in "b", rows go in below it, and in
  // an empty last cell the table grows to the right and downward. A single copied cell just adds
  // its words.
  struct {
    std::string Page;
    int First, Last; // cells; the caret stands in one alone
    std::string Copied, Expected;
  } const cases[] = {
      {table({{"a", "b"}, {"c", "d"}}), 0, 2, copied, table({{"1", "2", "b"}, {"3", "4", "d"}})},
      {table({{"a", ""}, {"c", ""}}), 0, 2, copied, table({{"1", "2"}, {"3", "4"}})},
      {table({{"a", "b"}, {"c", "d"}}), 0, 3, merged, table({{"1", ""}, {"3", "4"}})},
      {table({{"a", "b"}, {"c", "d"}}), 1, 1, copied, table({{"a", "b"}, {"1", "2"}, {"3", "4"}, {"c", "d"}})},
      {table({{"a", "b"}, {"c", ""}}), 3, 3, copied, table({{"a", "b", ""}, {"c", "1", "2"}, {"", "3", "4"}})},
      {table({{"a", "b"}, {"c", "d"}}), 1, 1, "<table><tr><td>1</td></tr></table>", table({{"a", "b1"}, {"c", "d"}})},
      {"<table><tr><td colspan=\"2\">a</td></tr><tr><td>b</td><td>c</td></tr></table>", 0, 1, copied,
       "<table><tr><td colspan=\"2\">a</td></tr><tr><td>b</td><td>c</td></tr><tr><td>1</td><td>2</td></tr><tr><td>3</"
       "td><td>4</td></tr></table>"},
  };
  for (const auto &[page, first, last, cells, expected] : cases) {
    Show(page);
    // The caret cases have the same number for First and Last, so both ends fall on position 1 of
    // the same cell and nothing is chosen. With two numbers the selection runs from behind the
    // first letter of one cell to behind that of another.
    Eval(QString("(c => getSelection().setBaseAndExtent(c[%1].firstChild, 1, c[%2].firstChild, 1))"
                 "(document.querySelectorAll('td'))")
             .arg(first)
             .arg(last));
    editor.InsertFragment(cells, "", false);
    EXPECT_EQ(Edited(), expected) << page;
    editor.Undo();
    EXPECT_EQ(Edited(), page);
  }
}

TEST_F(TEditorTest, ACopiedRowForSomeComesWithItsTable) {
  // The caret stands in a table, where copied cells would usually be spread over the cells there.
  // A row that stands for a field has no cells to give, so the copied table has to arrive with
  // that row in it.
  Show("<table><tr><td>a</td><td>b</td></tr></table>");
  GoTo("a", Behind);
  editor.InsertFragment(
      "<table><tr><td>1</td><td>2</td></tr><tr class=\"field-4a7\"><td>{ref_members}</td></tr></table>", "", true);
  EXPECT_THAT(Edited(), testing::HasSubstr("{ref_members}"));
}

TEST_F(TEditorTest, InATableDownAndUpStayInTheColumn) {
  Show("<p>TOP</p><table><tr><td>a</td><td>b</td><td>c</td></tr><tr><td>d</td><td>e</td><td>f</td></tr></"
       "table><p>END</p>");
  const auto word = [&] { return Eval("getSelection().focusNode.textContent").toString().toStdString(); };
  // Down goes from "b" to "e" in the same column, not on to "c", and from the last row to the
  // paragraph below. Up is the same way back from "e" to "b" and "TOP". word gives the whole text
  // in which the caret stands.
  GoTo("b", Behind);
  for (const char *expected : {"e", "END"}) {
    Press(Qt::Key_Down);
    EXPECT_EQ(word(), expected);
  }
  GoTo("e", Behind);
  for (const char *expected : {"b", "TOP"}) {
    Press(Qt::Key_Up);
    EXPECT_EQ(word(), expected);
  }
}

TEST_F(TEditorTest, TheMouseChoosesCellsFromANewTablesFirstOne) {
  Show("<p>text</p>");
  GoTo("text", Behind);
  editor.InsertTable(2, 2, " width=\"300\" border=\"1\"", "");
  // Gives the middle of a cell as a point in the window, in the order in which the cells stand in
  // the source: 0 is the first cell and 3 the last of the 2 by 2.
  const auto at = [&](int cell) {
    const QVariantList place = Eval(QString("(({x, y, width, height}) => [x + width / 2, y + height / 2])"
                                            "(document.querySelectorAll('td')[%1].getBoundingClientRect())")
                                        .arg(cell))
                                   .toList();
    return QPoint(place[0].toInt(), place[1].toInt());
  };
  // The press falls 70 pixels left of the middle of the first cell, beside its blank rather than
  // on it. With a table 300 wide a cell has about 150, so the point is still inside.
  const QPoint from(at(0).x() - 70, at(0).y()), to = at(3); // the blank
  QTest::mousePress(editor.focusProxy(), Qt::LeftButton, {}, from);
  // The way is cut into five moves with a pause before each, so that the page sees the pointer
  // pass through the cells as it does with a hand. The selection follows later, which is why the
  // result is waited for.
  for (int i = 1; i <= 5; ++i) QTest::mouseMove(editor.focusProxy(), from + (to - from) * i / 5, 20);
  QTest::mouseRelease(editor.focusProxy(), Qt::LeftButton, {}, to);
  EXPECT_TRUE(WaitUntil([&] { return Eval("editor.selectedCells().length").toInt() == 4; }, 3000));
}

TEST_F(TEditorTest, ALineBelowAButtonIsNoWhiteOnWhite) {
  Show("<table><tr><td style=\"color:red\"><table><tr><td bgcolor=\"#000080\"><a href=\"https://e.org/\" "
       "style=\"color:white\">Buy</a></td></tr></table></td></tr></table>");
  // The caret is set behind the inner table, at the end of the outer cell. The nearest text is the
  // white one of the button, which nobody could read on the page's ground, so the line takes the
  // red of the cell in which it stands.
  Eval("(cell => getSelection().setPosition(cell, cell.childNodes.length))(document.querySelector('td'))");
  Type("below");
  EXPECT_THAT(Edited(), testing::HasSubstr("color: rgb(255, 0, 0);\">below</div>"));
}

/// As the engine copies "width: 100%".
TEST_F(TEditorTest, ACopiedPictureIsAsWideAsItsPlace) {
  Show("<p>text</p>");
  GoTo("text", Behind);
  // The first picture has a width in pixels and a greater largest width, which is what remains of
  // a share of its place. It gets 100% again and keeps its limit of 480px. The second one has no
  // limit, so its 90px are taken as meant.
  editor.InsertFragment("<img style=\"width: 240px; max-width: 480px;\"><img style=\"width: 90px;\">", "", true);
  EXPECT_THAT(Edited(), testing::AllOf(testing::HasSubstr("\"width: 100%; max-width: 480px;\""),
                                       testing::HasSubstr("\"width: 90px;\"")));
}

/// The rule by which its letter narrows it there stays behind.
TEST_F(TEditorTest, ACopiedPageFitsOnPhones) {
  Show("<p>text</p>");
  GoTo("text", Behind);
  // A fixed width of 600 would push a phone's page out to the side. It becomes the limit, and the
  // width becomes 100%, so the table looks the same where there is room and shrinks where there
  // isn't.
  editor.InsertFragment("<table width=\"600\" style=\"width: 600px;\"><tr><td>a</td></tr></table>", "", true);
  EXPECT_THAT(Edited(), testing::HasSubstr("width: 100%; max-width: 600px"));
}

TEST_F(TEditorTest, AButtonIsCutAndCopiedWithItsBox) {
  const std::string button = "<table><tr><td bgcolor=\"#000080\"><a href=\"https://e.org/\" style=\"display: "
                             "inline-block; padding: 9px; color: white\">Buy</a></td></tr></table>";
  for (const bool isCut : {true, false}) {
    Show("<p>intro</p><table><tr><td>" + button + "</td></tr></table><p>end</p>");
    GoTo("Buy");
    QApplication::clipboard()->clear();
    // Just the word "Buy" is chosen, but the cell around it with its colour belongs to the button.
    // Cutting must therefore take the box too, and copying must bring it to the clipboard.
    isCut ? editor.CutToClipboard() : editor.CopyToClipboard();
    ASSERT_TRUE(WaitUntil([&] { return QApplication::clipboard()->text().contains("Buy"); }));
    // After a copy the old button is still there. Writing "Sell" over it shows that its looks
    // stay, and leaves one single "Buy" in the page after the paste, so that GoTo finds the new
    // button.
    if (!isCut) Type("Sell");
    EXPECT_THAT(Edited(), isCut ? testing::Not(testing::HasSubstr("000080"))
                                : testing::Matcher<std::string>(testing::HasSubstr("color: white\">Sell</a></td>")));
    GoTo("intro", Behind);
    PasteInto(editor, *QApplication::clipboard()->mimeData(), TIncludedPictures(""), true);
    EXPECT_THAT(Edited(), testing::ContainsRegex("intro.*<td[^>]*000080[^>]*><a[^>]*>Buy</a></td>.*end"));
    GoTo("Buy");
    // A button pasted over the text of a button takes its place. One link with "Buy" must be left,
    // and no table may lie three deep, which would be the new box inside the old one.
    PasteInto(editor, *QApplication::clipboard()->mimeData(), TIncludedPictures(""), true);
    EXPECT_EQ(Eval("[...document.links].filter(link => link.textContent === 'Buy').length").toInt(), 1) << Edited();
    EXPECT_EQ(Eval("document.querySelectorAll('table table table').length").toInt(), 0) << Edited();
  }
}

TEST_F(TEditorTest, ANewColumnStandsApartAsTheOthers) {
  editor.SourceOptions.IndentSource = false;
  const std::string gap = "<td style=\"width: 20px; font-size: 0px;\">&nbsp;</td>";
  const auto column = [](const char *text, int width) {
    return "<td style=\"width: " + std::to_string(width) + "px;\">" + text + "</td>";
  };
  // The widths add up to 250 + 20 + 250 = 520. With a third column and a second gap they have to
  // be 3 x 160 + 2 x 20 = 520 again, so the table takes no more room than before.
  const std::string page = "<table><tr>" + column("one", 250) + gap + column("two", 250) + "</tr></table>";
  for (const auto &[word, second, third] : {std::tuple("one", "new", "two"), {"two", "two", "new"}}) {
    Show(page);
    GoTo(word);
    editor.TableInsertColumn();
    // The new cell is found as the one with nothing but a blank whose width isn't the 20px of a
    // gap. The caret goes behind that blank, which must vanish when the first letter is typed.
    Eval("getSelection().setPosition([...document.querySelectorAll('td')].find(cell => "
         "cell.textContent === '\\u00a0' && cell.style.width !== '20px').firstChild, 1)");
    Type("new");
    EXPECT_EQ(Edited(), "<table><tr>" + column("one", 160) + gap + column(second, 160) + gap + column(third, 160) +
                            "</tr></table>")
        << "in the same room, and without the blank of the empty cell";
    // The caret still stands in the new column. Deleting it has to remove one gap with it and give
    // the other columns their 250px back, so that the page is the first one to the byte.
    editor.TableDeleteColumn();
    EXPECT_EQ(Edited(), page);
  }
  Show("<p>&nbsp;</p>");
  Type("  x");
  // The blank of the empty paragraph goes, the two typed ones stay: the trimmed text has 1 letter
  // and the whole one 3, together 4. With the old blank kept it would be 5, and with the typed
  // ones lost 2.
  EXPECT_EQ(Eval("document.body.textContent.trim().length + document.body.textContent.length").toInt(), 4)
      << "typed blanks stay";
}

TEST_F(TEditorTest, TablesOfSpreadsheetsHaveReadableLetters) {
  QMimeData table;
  // One cell gets its small letters from a style sheet and the other from a <font> element, so
  // both ways have to be raised to the readable 13px.
  table.setHtml("<style>table { font-size: x-small }</style><table><tr><td>Bread</td><td><font "
                "size=\"1\">Oil</font></td></tr></table>");
  Show("<p>text</p>");
  GoTo("text", Behind);
  PasteInto(editor, table, TIncludedPictures(""), false);
  for (const char *word : {"Bread", "Oil"}) {
    GoTo(word);
    EXPECT_EQ(Eval("getComputedStyle(getSelection().anchorNode.parentElement).fontSize").toString(), "13px")
        << Edited();
  }
}

TEST_F(TEditorTest, AllLettersOfADesignBecomeBoldAndPlainAgain) {
  editor.SourceOptions.IndentSource = false;
  int told = 0;
  // Counts how often the editor says that letters of a field for some couldn't be changed. The two
  // pages with two changes each make 4, and a preview that isn't seen adds nothing.
  editor.OnTold("lettersForSome", [&](const QJsonValue &) { ++told; });
  const std::string design = "<table><tr><td>one</td></tr>{ref_Salem}<tr><td>two</td></tr></table>";
  for (const std::string preheader : {"", "<div style=\"display:none\">in short</div>"}) {
    Show(preheader + design);
    editor.SelectAll();
    editor.ToggleBold();
    EXPECT_THAT(Edited(), testing::HasSubstr("<b>two</b>"));
    EXPECT_TRUE(Eval("JSON.parse(editor.state()).bold").toBool());
    // The second call has to find all that is seen bold, though the field's row and the hidden
    // preview are not. Otherwise it would make the text bold once more, and the source wouldn't
    // return.
    editor.ToggleBold();
    EXPECT_EQ(Edited(), preheader + design);
  }
  EXPECT_EQ(told, 4);
  GoTo("one");
  // The selection ends at position 0 of the field, so it touches the row without choosing any of
  // it. "one" becomes bold, and no further message may come.
  Eval("getSelection().extend(document.querySelector('.field-4a7').cells[0].firstChild, 0)"); // as Shift+Down does
  editor.ToggleBold();
  EXPECT_THAT(Edited(), testing::HasSubstr("<b>one</b></td></tr>{ref_Salem}<tr><td>two"));
  EXPECT_EQ(told, 4) << "only the line above was chosen";
}

TEST_F(TEditorTest, ACopiedButtonKeepsItsSizeInOutlook) {
  Show("<p>text</p>");
  GoTo("text", Behind);
  // Outlook takes no padding from a link, so the button would shrink to its words there. The same
  // measures, 14px 28px, are therefore written to the cell in the property that Outlook reads,
  // beside the cell's own style.
  editor.InsertFragment("<table><tr><td style=\"background-color: red;\"><a href=\"https://e.org/\" style=\"display: "
                        "inline-block; padding: 14px 28px;\">Buy</a></td></tr></table>",
                        "", true);
  EXPECT_THAT(Edited(), testing::HasSubstr("<td style=\"background-color: red;mso-padding-alt:14px 28px\">"));
}

/// The engine copies them together with the colour of the section that they stand in.
TEST_F(TEditorTest, CopiedButtonsAndWordsKeepTheirGroundInAnotherPage) {
  const std::string letter =
      "<a href=\"https://e.org/\" style=\"background-color: rgb(0, 170, 102); color: #fff; padding: 9px\">Buy</a> now, "
      "<span style=\"background-color: yellow\">today</span> or later";
  // The first round has no colour behind the letter and shows what belongs to the words. The
  // second has a light blue one, which the copy must lose while the button's green and the marked
  // word's yellow stay.
  for (const std::string section : {"", " style=\"background-color: rgb(200, 220, 255)\""}) {
    Show("<div" + section + "><p>" + letter + "</p><p>end</p></div>");
    Eval("getSelection().selectAllChildren(document.querySelector('div'))");
    QApplication::clipboard()->clear();
    editor.CopyToClipboard();
    // Copying goes through the page and ends later than the call. The clipboard was emptied
    // before, so "later" can't come from the round before.
    ASSERT_TRUE(WaitUntil([&] { return QApplication::clipboard()->text().contains("later"); }));
    Show("<p>other</p>");
    GoTo("other", Behind);
    PasteInto(editor, *QApplication::clipboard()->mimeData(), TIncludedPictures(""), true);
    // The blanks between the pieces must be plain ones again: a no-break space would hold "now"
    // and "today" together on one line.
    EXPECT_THAT(Edited(), testing::AllOf(testing::ContainsRegex("background-color: rgb\\(0, 170, 102\\)[^>]*>Buy"),
                                         testing::ContainsRegex("background-color: yellow[^>]*>today"),
                                         testing::Not(testing::HasSubstr("rgb(200, 220, 255)")),
                                         testing::Not(testing::HasSubstr("&nbsp;")))); // the line wraps there
  }
}

TEST_F(TEditorTest, ATableAndWhatFollowsHaveTheFontOfTheLetter) {
  const auto isArial = [&](const char *word) {
    GoTo(word);
    return Eval("(({font}) => font)(getComputedStyle(getSelection().anchorNode.parentElement))").toString() ==
           "15px Arial, Helvetica, sans-serif";
  };
  // The table comes once below a plain line and once below a list. There the first Return opens a
  // point and the second one leaves the list, so the font has to survive the way out as well.
  for (const bool isBehindList : {false, true}) {
    Show("<div style=\"font-family: Arial, Helvetica, sans-serif; font-size: 15px\">Hello</div>");
    GoTo("Hello", Behind);
    if (isBehindList) editor.ToggleBullets();
    Press(Qt::Key_Return);
    if (isBehindList) Press(Qt::Key_Return);
    editor.InsertTable(1, 2, "", "");
    Type("cell");
    EXPECT_TRUE(isArial("cell")) << Edited();
    Eval("getSelection().setPosition(document.querySelector('table').parentNode, 1)"); // as a click below
    Type("below");
    EXPECT_TRUE(isArial("below")) << Edited();
  }
  // The table above the caret has a font of its own. What is written below it has to look like the
  // letter and not like the table, although the table is nearer.
  Show("<div style=\"font-family: Arial, Helvetica, sans-serif; font-size: 15px\">Prices</div>"
       "<table style=\"font: 10px Verdana\"><tr><td>of a spreadsheet</td></tr></table>");
  Eval("getSelection().setPosition(document.body, document.body.childNodes.length)");
  Type("below");
  EXPECT_TRUE(isArial("below")) << Edited();
}

TEST_F(TEditorTest, WhatIsPastedFirstBeginsALetterLikeOthers) {
  editor.AddScript(":/surface/firstletter.js");
  // Three kinds of copies are tried: plain lines, words with formatting, and a table that brings
  // two other fonts and very small letters. Each is pasted into an empty message and into a new
  // line below "Prices".
  QMimeData text, words, table;
  text.setText("one\ntwo");
  words.setHtml("<b>one</b> two");
  table.setHtml("<style>table, td { font-family: 'Liberation Sans'; font-size: x-small }</style>\n<table>\n<tr>"
                "<td><font face='Liberation Serif'>Bread</font></td></tr>\n</table>\n");
  for (const char *letter :
       {"", "<div style=\"font-family: Arial, Helvetica, sans-serif; font-size: 15px\">Prices</div>"})
    for (const QMimeData *data : {&text, &words, &table}) {
      Show(letter);
      if (*letter) GoTo("Prices", Behind), Press(Qt::Key_Return);
      PasteInto(editor, *data, TIncludedPictures(""), false);
      // The word is typed where the paste has left the caret, so it shows both that the caret is
      // in a place for writing and that no font of the copy has stuck to it.
      Type("below");
      GoTo("below");
      EXPECT_EQ(Eval("getComputedStyle(getSelection().anchorNode.parentElement).font").toString().toStdString(),
                "15px Arial, Helvetica, sans-serif")
          << Edited();
    }
}

TEST_F(TEditorTest, BehindAPictureOrALineOneGoesOnInTheSameFont) {
  const auto looks = [&] {
    GoTo("below");
    // Font and colour are joined without a blank, which is why the expected texts read "15px
    // Arialrgb(0, 128, 0)".
    return Eval("(({font, color}) => font + color)(getComputedStyle(getSelection().anchorNode.parentElement))")
        .toString()
        .toStdString();
  };
  for (const bool isChosen : {false, true})
    for (const bool isBehindList : {false, true})
      for (const char *between :
           {"", "<img src=\"a.png\" width=\"10\">", "<a href=\"x\"><img src=\"a.png\"></a>", "line"}) {
        // There are 16 rounds: the font chosen by hand or not, below a list or not, and nothing, a
        // picture, a linked picture or a line in between. The last of these have no text from
        // which the next line could take its looks.
        Show("<div style=\"font-family: Arial; font-size: 15px; color: green\">Hello</div>");
        GoTo("Hello");
        if (isChosen) editor.SetFontName("Verdana");
        GoTo("Hello", Behind);
        if (isBehindList) editor.ToggleBullets();
        Press(Qt::Key_Return);
        if (isBehindList) Press(Qt::Key_Return);
        // The comparison is with a string_view because two char pointers would be compared by
        // address. An empty text inserts nothing, and the second Return then follows the first
        // directly.
        if (between == std::string_view("line")) editor.InsertHorizontalLine();
        else if (*between) editor.InsertHTML(between);
        Press(Qt::Key_Return);
        Type("below");
        EXPECT_EQ(looks(), isChosen ? "15px Verdanargb(0, 128, 0)" : "15px Arialrgb(0, 128, 0)")
            << isBehindList << between << Edited();
      }
}

TEST_F(TEditorTest, PastedLinesStayInTheirCell) {
  for (const char *end : {"", "\n"}) {
    Show("<table><tr><td>A</td><td>B</td></tr></table>");
    GoTo("A", Behind);
    // The first line joins the word before the caret, and the others become lines of the same
    // cell: "A1|2|3". A line break at the end adds no line that could be seen, and "B" stays alone
    // in its cell.
    editor.SetSelText(std::string("1\n2\n3") + end);
    EXPECT_EQ(
        Eval("[...document.querySelectorAll('td')].map(cell => cell.innerText.trim().replace(/\\n+/g, '|')).join(';')")
            .toString()
            .toStdString(),
        "A1|2|3;B");
  }
}

TEST_F(TEditorTest, ALineWithinATextKeepsItsLooksOnBothSides) {
  // The looks come from a span within a paragraph, from the block itself or from a <font> without
  // a block. The line is put into the middle of the words and at their end, so one half may be
  // empty, with no text that carries the looks on.
  for (const char *text : {"<p style=\"margin: 0\"><span style=\"font: 15px Arial; color: green\">Hello you</span></p>",
                           "<div style=\"font: 15px Arial; color: green\">Hello you</div>",
                           "<font face=\"Arial\" color=\"green\">Hello you</font>"})
    for (const char *at : {"Hello", "you"}) {
      Show(text);
      GoTo(at, Behind);
      editor.InsertHorizontalLine();
      Type("below");
      GoTo("below");
      EXPECT_EQ(Eval("(({fontFamily, color}) => fontFamily + "
                     "color)(getComputedStyle(getSelection().anchorNode.parentElement))")
                    .toString()
                    .toStdString(),
                "Arialrgb(0, 128, 0)")
          << text << at << Edited();
    }
}

TEST_F(TEditorTest, AListBeginsWhereTheCaretStandsInAnEmptyParagraph) {
  editor.SourceOptions.IndentSource = false;
  for (const bool isLeft : {false, true}) {
    Show("<table><tr><td><p style=\"margin: 0\">one</p></td></tr></table>");
    GoTo("one", Behind);
    Press(Qt::Key_Return);
    // The caret stands in an empty paragraph below "one". The list has to begin there, inside the
    // cell, and not take in the line above. Called a second time, the command leaves a plain line
    // in the same place.
    editor.ToggleBullets();
    if (isLeft) editor.ToggleBullets();
    Type("two");
    EXPECT_THAT(Edited(),
                testing::ContainsRegex(isLeft ? "<div[^>]*>two</div></td>" : "<ul><li[^>]*>two</li></ul></td>"));
  }
}

TEST_F(TEditorTest, APictureOfATemplateGetsALinkAndAPlace) {
  Show("<p>a</p><img src=\"a.png\" width=\"10\" style=\"display: block\"><p>b</p>");
  for (const char *address : {"https://e.org/1", "https://e.org/2"}) {
    Eval("editor.pictures.take(document.images[0])");
    // The first address wraps the picture in a link, the second must change that link. A link
    // within the link would put another <a> between <p>a</p> and the picture, and the expected
    // text wouldn't be found.
    editor.CreateHyperlink(address);
    EXPECT_THAT(Edited(), testing::HasSubstr("<p>a</p><a href=\"" + std::string(address) + "\"><img src=\"a.png\""));
  }
  const auto left = [&] { return Eval("document.images[0].getBoundingClientRect().left").toInt(); };
  const int before = left();
  editor.SetJustify(2);
  // The picture is shown as a block, which the alignment of a text doesn't move, so its real place
  // on the screen is measured. It is 10 wide in a window of 800 and has to move by more than 50.
  EXPECT_GT(left(), before + 50);
  EXPECT_TRUE(WaitUntil([&] { return editor.State().Justify == 2; }, 5000));
  // Alignment 1 is the left side. Coming back to the exact pixel shows that nothing of the
  // centring is left over.
  editor.SetJustify(1);
  EXPECT_EQ(left(), before);
}

TEST_F(TEditorTest, APictureChangesItsSideOfTheTextAndKeepsItsDistance) {
  Show("<p><img src=\"a.png\" width=\"10\" align=\"right\" hspace=\"15\" style=\"margin-left: 9px;\">words</p>");
  Eval("editor.pictures.take(document.images[0])");
  editor.SetJustify(1);
  // The distance of 9px lies between the picture and the words, so it changes sides along with the
  // picture, from the left margin to the right one. hspace holds for both sides and stays.
  EXPECT_THAT(Edited(), testing::HasSubstr("align=\"left\" hspace=\"15\" style=\"margin-right: 9px;\">words"));
  EXPECT_TRUE(WaitUntil([&] { return editor.State().Justify == 1; }, 5000));
  editor.SetJustify(2);
  // align puts a picture at one side with the words flowing past it and knows no middle. For the
  // centre it has to go, and the picture is moved in another way.
  EXPECT_THAT(Edited(), testing::Not(testing::HasSubstr("align=")));
  EXPECT_GT(Eval("document.images[0].getBoundingClientRect().left").toInt(), 50);
}

/// Mail programs that know no such margins go by the paragraph.
TEST_F(TEditorTest, WhereACentredPictureStandsAloneItsParagraphCentresItToo) {
  editor.SourceOptions.IndentSource = false;
  const std::string centred = "display: block; margin-left: auto; margin-right: auto",
                    plain = "<p><img src=\"a.png\" width=\"10\"></p>";
  Show(plain);
  const int picture = Eval("editor.describe(document.images[0]).id").toInt();
  // The paragraph holds nothing but the picture, so it gets align="center" too. When the picture's
  // style is removed, the paragraph's attribute must go again, or the source wouldn't be the first
  // one. The number names the same picture in both calls.
  editor.SetAttributes({{picture, {{"style", centred}}}});
  EXPECT_EQ(Edited(), "<p align=\"center\"><img src=\"a.png\" width=\"10\" style=\"" + centred + "\"></p>");
  editor.SetAttributes({{picture, {{"style", std::nullopt}}}});
  EXPECT_EQ(Edited(), plain);
  // Beside words in the same block the centring can't be given to all of it. The picture gets a
  // <div> of its own, and the words before it stay outside.
  Show("words<img src=\"a.png\">");
  editor.SetAttributes({{Eval("editor.describe(document.images[0]).id").toInt(), {{"style", centred}}}});
  EXPECT_THAT(Edited(), testing::HasSubstr("words<div align=\"center\"><img src=\"a.png\" style=\"" + centred));
  editor.Undo();
  EXPECT_EQ(Edited(), "words<img src=\"a.png\">");
  Show("<p>words</p><p><br></p>");
  // An empty paragraph counts as one in which the picture will stand alone, so inserting into it
  // has to centre the paragraph as setting the attribute does.
  Eval("getSelection().setPosition(document.querySelectorAll('p')[1], 0)");
  editor.InsertHTML("<img src=\"a.png\" style=\"" + centred + "\">");
  EXPECT_THAT(Edited(), testing::HasSubstr("<p>words</p><p align=\"center\"><img"));
}

TEST_F(TEditorTest, ATextForSomeTakesWholeRowsOutOfATable) {
  Show("<table><tr><td>tea</td><td>3</td></tr><tr><td>bread</td><td>4</td></tr><tr><td>oil</td><td>5</td></tr></"
       "table><p>end</p>");
  GoTo("4", Behind);
  // GoTo moves the selection each time, so the far end is looked up first and kept in a global
  // variable. The later script calls see it, since they run in the same page.
  Eval("globalThis.last = getSelection().anchorNode");
  GoTo("bread");
  Eval("getSelection().extend(last, 1)");
  // The selection starts inside the second row and ends in its last cell. Since it covers both
  // cells, the text for some gets the whole <tr>, which can stand between rows where the field
  // then is.
  EXPECT_EQ(ChosenHtml(), "<tr><td>bread</td><td>4</td></tr>");
  editor.SourceOptions.IndentSource = false;
  editor.SetSelText("{ref_Salem}");
  const std::string edited = Edited();
  EXPECT_THAT(edited, testing::HasSubstr("<td>3</td></tr>{ref_Salem}<tr><td>oil"));
  // The place of the chosen row is taken by a field that can't be written into. The caret goes to
  // the last cell above it, so the letter is added to "3".
  Type("s");
  EXPECT_THAT(Edited(), testing::HasSubstr("<td>3s</td></tr>{ref_Salem}<tr><td>oil"));
}

/// The keys choose a line up to the start of what follows.
TEST_F(TEditorTest, ATextForSomeEndsWithItsPicture) {
  editor.SourceOptions.IndentSource = false;
  Show("<table><tr><td><p>tea</p><p>green</p><p><img src=\"a.png\"></p></td></tr><tr><td>oil</td></tr></table>");
  // The end lies at position 0 of "oil", in the next cell. The choice has to stop at the picture,
  // which has no text by which the end could be told, and must not take the row of "oil" with it.
  Eval("getSelection().setBaseAndExtent(document.querySelectorAll('p')[1].firstChild, 0, "
       "document.querySelectorAll('td')[1].firstChild, 0)");
  EXPECT_EQ(ChosenHtml(), "<p>green</p><p><img src=\"a.png\"></p>");
  editor.SetSelText("{ref_Salem}");
  EXPECT_THAT(Edited(), testing::HasSubstr("<p>tea</p>{ref_Salem}</td></tr><tr><td>oil"));
}

TEST_F(TEditorTest, ATextForSomeLeavesNoPointsOfAnOfficeProgramEmpty) {
  editor.SourceOptions.IndentSource = false;
  // Such programs put line breaks between the tags and paragraphs into the points. The breaks are
  // texts of their own, so a point from which all words are gone isn't quite empty and could be
  // left behind.
  const std::string list =
      "<ol>\n<li>\n<p>one</p>\n<ul>\n<li><p>two</p>\n</li></ul>\n</li>\n<li><p>three</p>\n</li></ol>";
  // Up to "two" the first point goes with its inner list, and the outer list keeps "three": its
  // <ol> and its <li> both read "three". Up to "three" no list may be left at all.
  for (const auto &[last, rest] : {std::pair("two", "olthree,lithree"), {"three", ""}}) {
    Show("<h1>title</h1>\n" + list + "<p>end</p>");
    GoTo(last, Behind);
    Eval("globalThis.last = [getSelection().anchorNode, getSelection().anchorOffset]");
    GoTo("title");
    Eval("getSelection().setBaseAndExtent(getSelection().anchorNode, 0, ...last)");
    editor.SetSelText("{ref_Salem}");
    EXPECT_THAT(Edited(), testing::HasSubstr("{ref_Salem}"));
    EXPECT_EQ(Eval("[...document.querySelectorAll('ul,ol,li')].map(e => e.localName + e.textContent.trim()).join()"),
              rest);
  }
}

TEST_F(TEditorTest, BehindAPointForSomeTheListGoesOn) {
  editor.SourceOptions.IndentSource = false;
  // The field is tried twice: as the command has just put it there, and as it comes from a source
  // that is read anew. The page may hold it differently in the two cases, but the keys have to do
  // the same.
  for (const bool isOpenedAgain : {false, true}) {
    Show("<ol><li>one</li><li>two</li><li>three</li></ol>");
    GoTo("two");
    editor.SetSelText("{ref_Salem}");
    if (isOpenedAgain) {
      Show(Edited());
      GoTo("{ref_Salem}", Behind);
    }
    // Return behind the field opens a point below it, although the field is one that can't be
    // split. The next Return behaves as in any list, so "x" and "y" stand one after the other
    // before "three".
    Press(Qt::Key_Return);
    Type("x");
    Press(Qt::Key_Return);
    Type("y");
    EXPECT_EQ(Edited(), "<ol><li>one</li>{ref_Salem}<li>x</li><li>y</li><li>three</li></ol>");
    GoTo("{ref_Salem}", Before);
    // A letter in front of the field must not join it. It gets a point of its own above, so "z"
    // comes between "one" and the field.
    Type("z");
    EXPECT_THAT(Edited(), testing::HasSubstr("<li>one</li><li>z</li>{ref_Salem}<li>x"));
  }
}

TEST_F(TEditorTest, PointsForSomeKeepTheirLooksAndNewOnesTakeThoseBesideThem) {
  editor.SourceOptions.IndentSource = false;
  std::string told;
  editor.OnTold("lettersForSome", [&](const QJsonValue &value) { told = value.toString().toStdString(); });
  Show("<ul><li>one</li>{ref_Salem}<li>two</li></ul>");
  editor.SelectAll();
  editor.SetFontHTMLSize(6);
  // In these patterns a dot stands for each brace, as a brace has a meaning of its own there. The
  // field stays without <font> while both neighbours get one, and the message names it.
  EXPECT_THAT(Edited(), testing::ContainsRegex("one</font></li>.ref_Salem.<li><font"));
  EXPECT_EQ(told, "{ref_Salem}");

  // The look is made of two layers, a colour on the point and a size on a span in it. A new point
  // behind the field has to take both from the point above, since the field itself has neither.
  const std::string look = "<li style=\"color:red\"><span style=\"font-size:20px\">";
  Show("<ul>" + look + "one</span></li>{ref_Salem}</ul>");
  GoTo("{ref_Salem}", Behind);
  Press(Qt::Key_Return);
  Type("x");
  EXPECT_THAT(Edited(), testing::HasSubstr("{ref_Salem}" + look + "x</span></li></ul>"));
}

/// Its place is seen between the rows, and goes with the table wherever that goes.
TEST_F(TEditorTest, ARowForSomeStaysInItsTable) {
  editor.SourceOptions.IndentSource = false;
  // The cell with "3" covers two rows, so the second row has one cell of its own. Two fields
  // follow directly on each other between line breaks that have to survive.
  const std::string table =
      "<table><tr><td>tea</td><td rowspan=\"2\">3</td></tr><tr><td>bread</td></tr>\n{ref_Salem}{ref_York}\n"
      "<tr><td>oil</td><td>5</td></tr></table>";
  const std::string page = "<p>begin</p>" + table + "<p>end</p>";
  Show(page);
  const auto top = [&](const char *word) {
    GoTo(word);
    return Eval("getSelection().getRangeAt(0).getBoundingClientRect().top").toInt();
  };
  EXPECT_LT(top("bread"), top("{ref_Salem}"));
  EXPECT_LT(top("{ref_Salem}"), top("{ref_York}"));
  EXPECT_LT(top("{ref_York}"), top("oil"));
  // Tea, bread and oil make three. The fields have rows of their own in the page, but those don't
  // count as rows of the table.
  EXPECT_EQ(Eval("editor.tableSize(document.querySelector('table')).rows").toInt(), 3);

  GoTo("{ref_York}", Behind);
  // A letter behind the field isn't taken, and the source stays as it is. Backspace however
  // removes the field beside the caret as a whole and leaves the other one.
  Type("x");
  EXPECT_EQ(Edited(), page);
  Press(Qt::Key_Backspace);
  EXPECT_THAT(Edited(), testing::HasSubstr("\n{ref_Salem}\n<tr><td>oil"));
  editor.Undo();
  EXPECT_EQ(Edited(), page);
  GoTo("oil", Behind);
  editor.TableInsertColumn();
  // The new row goes below "oil", so the two fields must still stand right before that row. The
  // test looks at their place alone and not at the new cells.
  editor.TableInsertRow();
  EXPECT_THAT(Edited(), testing::HasSubstr("</tr>\n{ref_Salem}{ref_York}\n<tr><td>oil"));

  Show(page);
  GoTo("end");
  Eval("globalThis.last = getSelection().anchorNode");
  GoTo("begin");
  // The choice runs from "begin" to behind the second letter of "end", over the whole table.
  // Cutting it must take the fields out of the page and put them on the clipboard.
  Eval("getSelection().extend(last, 2)");
  editor.CutToClipboard();
  ASSERT_TRUE(WaitUntil([&] { return QApplication::clipboard()->text().contains("{ref_York}"); }));
  EXPECT_THAT(Edited(), testing::Not(testing::HasSubstr("ref_")));
  // The last argument of PasteInto is tried both ways. Either way the fields must again stand
  // between the rows, in their old order and before "oil", with nothing but line breaks between
  // them.
  for (const bool isOwn : {true, false}) {
    Show("<p>other</p>");
    GoTo("other", Behind);
    PasteInto(editor, *QApplication::clipboard()->mimeData(), TIncludedPictures(""), isOwn);
    EXPECT_THAT(Edited(),
                testing::ContainsRegex("</tr>[ \n]*\\{ref_Salem\\}[ \n]*\\{ref_York\\}[ \n]*<tr[^>]*><td[^>]*>oil"));
  }
}

/// Its cells aren't in the page: a column that is deleted here would still go out in it.
TEST_F(TEditorTest, ColumnsAroundARowForSomeStay) {
  editor.SourceOptions.IndentSource = false;
  std::string told;
  // The bar behind each message shows how many came: "{ref_Salem}, {ref_York}|" is one message
  // that names both fields, not two messages.
  editor.OnTold("rowsForSome", [&](const QJsonValue &value) { told += value.toString().toStdString() + "|"; });
  const std::string page = "<table><tr><td>tea</td><td>3</td></tr>{ref_Salem}{ref_York}"
                           "<tr><td>oil</td><td>5</td></tr><tr><td>salt</td><td>6</td></tr></table>";
  Show(page);
  const auto choose = [&](const char *first, const char *last) {
    GoTo(last);
    Eval("globalThis.last = getSelection().anchorNode");
    GoTo(first);
    Eval("getSelection().extend(last, 1)");
  };
  // These commands would change the number of columns or join cells across the fields. AlterTable
  // takes rows and then columns, so 3, 1 takes a column away and 3, 3 adds one.
  const std::vector<std::function<void()>> refused{
      [&] { editor.TableDeleteColumn(); },  [&] { editor.TableInsertColumn(); },
      [&] { editor.TableDeleteCell(); },    [&] { editor.TableInsertCell(); },
      [&] { editor.TableSplitCell(); },     [&] { editor.AlterTable(3, 1, {}); },
      [&] { editor.AlterTable(3, 3, {}); }, [&] { choose("tea", "oil"), editor.TableMergeCells(); }};
  for (size_t i = 0; i < refused.size(); ++i) {
    told.clear();
    GoTo("5", Behind);
    refused[i]();
    EXPECT_EQ(Edited(), page) << i;
    EXPECT_EQ(told, "{ref_Salem}, {ref_York}|") << i;
  }
  // A command that was refused must not leave a step behind, or the next Undo would seem to do
  // nothing.
  EXPECT_FALSE(Eval("editor.canUndo()").toBool());

  told.clear();
  // Below the fields merging is allowed, as no column changes for them. The four cells from "oil"
  // to "6" become one that covers two columns, with <br> between their texts.
  choose("oil", "6");
  editor.TableMergeCells();
  EXPECT_THAT(Edited(), testing::HasSubstr("{ref_York}<tr><td colspan=\"2\">oil<br>5<br>salt<br>6</td></tr></table>"));
  editor.Undo();
  GoTo("tea");
  // Two rows are asked for where there are three, and the columns stay two. The row with "salt"
  // goes, the fields aren't counted, and no message comes.
  editor.AlterTable(2, 2, {});
  EXPECT_THAT(Edited(), testing::EndsWith("{ref_York}<tr><td>oil</td><td>5</td></tr></table>"));
  EXPECT_EQ(told, "");
}

/// Templates are tables, too.
TEST_F(TEditorTest, BesideAFieldThatIsARowCommandsMeanThatRow) {
  editor.SourceOptions.IndentSource = false;
  std::string told;
  editor.OnTold("rowsForSome", [&](const QJsonValue &value) { told = value.toString().toStdString(); });
  // The table with the field lies in a cell of another table. A command that looked for the
  // nearest real cell around the field would find the outer one and change the layout.
  const std::string before = "<table><tr><td><p>All</p><table><tr><td>tea</td><td>3</td></tr>",
                    behind = "<tr><td>oil</td><td>5</td></tr></table></td></tr></table>";
  for (const char *place : {"row, 1", "row, 0", "row.firstChild.firstChild, 2"}) {
    const auto go = [&] {
      // The braces keep the constant inside the block. Without them it would stay in the page, and
      // the next script that declares it again would fail.
      Eval((std::string("{const row = document.querySelector('.field-4a7'); getSelection().collapse(") + place + ")}")
               .c_str());
    };
    Show(before + "{ref_Salem}" + behind);
    for (const auto &refused : {&Editor::TableInsertColumn, &Editor::TableDeleteColumn, &Editor::TableSplitCell}) {
      told.clear();
      go();
      (editor.*refused)();
      EXPECT_EQ(Edited(), before + "{ref_Salem}" + behind) << place;
      EXPECT_EQ(told, "{ref_Salem}") << place;
    }
    go();
    // Deleting the row in which the caret stands means the field. This is allowed, and the outer
    // row with all its content must stay.
    editor.TableDeleteRow();
    EXPECT_EQ(Edited(), before + behind) << place;
  }
}

TEST_F(TEditorTest, NothingIsWrittenBesideTheCellsOfATable) {
  editor.SourceOptions.IndentSource = false;
  const std::string first = "<table><tr><td>tea</td><td>3</td></tr>", row = "<tr><td>oil</td><td>5</td></tr>";
  const std::string page = first + "{ref_Salem}</table><p>end</p>";
  // The caret can stand in the row before or behind its cell, in the cell, or between the letters
  // of the field. A text written in the first two places would lie in a row but in no cell.
  for (const char *place : {"row, 0", "row, 1", "row.firstChild, 0", "row.firstChild.firstChild, 3"}) {
    const auto go = [&] {
      Show(page);
      Eval(QString("{const row = document.querySelector('.field-4a7'); getSelection().collapse(%1)}").arg(place));
    };
    go();
    Type("Fish");
    EXPECT_EQ(Edited(), page) << place;
    // Typing is dropped there, but what a command brings isn't. It goes into the last cell of the
    // row above, behind "3", and the field stays. The five ways are a word, two lines, a field,
    // HTML and a pasted fragment.
    const std::vector<std::function<void()>> brought{
        [&] { editor.SetSelText("x"); }, [&] { editor.SetSelText("x\ny"); }, [&] { editor.SetSelText("{Name}"); },
        [&] { editor.InsertHTML("<b>x</b>"); }, [&] { editor.InsertFragment("<p>x</p><p>y</p>", "", false); }};
    for (size_t i = 0; i < brought.size(); ++i) {
      go();
      brought[i]();
      EXPECT_THAT(Edited(),
                  testing::MatchesRegex("<table><tr><td>tea</td><td>3.+</td></tr>.ref_Salem.</table><p>end</p>"))
          << place << i;
    }
  }
  for (const auto &[words, expected] :
       {std::pair("x", "<td>3x</td></tr></table>"), {"{ref_York}", "</tr>{ref_York}</t"}}) {
    // Here the field itself is chosen. Words take it away and go to the cell above, while another
    // field can stand between rows and takes its exact place.
    Show(page);
    GoTo("{ref_Salem}");
    editor.SetSelText(words);
    EXPECT_THAT(Edited(), testing::HasSubstr(expected));
  }
  for (const std::string behind : {"<tr><td>oil</td><td>5</td></tr></table>", "</table><p>end</p>"})
    for (const bool isTyped : {true, false}) {
      Show(first + "{ref_Salem}" + behind);
      GoTo("3", Behind);
      // One step to the right from behind "3" chooses the field. A letter or Delete then removes
      // it, though the caret alone couldn't write there.
      Press(Qt::Key_Right, Qt::ShiftModifier);
      isTyped ? Type("x") : Press(Qt::Key_Delete);
      EXPECT_EQ(Edited(), "<table><tr><td>tea</td><td>3" + std::string(isTyped ? "x" : "") + "</td></tr>" + behind);
      editor.Undo();
      EXPECT_EQ(Edited(), first + "{ref_Salem}" + behind);
    }
  // Loads a page, goes behind a word, changes the table and types, to show where the caret is
  // after the change.
  const auto goesOn = [&](const std::string &html, const char *in, const auto &change, const char *expected) {
    Show(html);
    GoTo(in, Behind);
    change();
    Type("Fish");
    EXPECT_THAT(Edited(), testing::HasSubstr(expected));
  };
  const auto deleteRow = [&] { editor.TableDeleteRow(); };
  // The caret stays in its column. From "oil" in the first column it goes up behind "tea", and in
  // the next line it goes from "3" in the second column down behind "5". The field between or
  // below is passed over.
  goesOn(first + row + "{ref_Salem}</table>", "oil", deleteRow, "<td>teaFish</td><td>3</td></tr>{ref_Salem}</table>");
  goesOn(first + "{ref_Salem}" + row + "</table>", "3", deleteRow, "<table>{ref_Salem}<tr><td>oil</td><td>5Fish</td>");
  goesOn(
      first + row + "{ref_Salem}</table>", "oil", [&] { editor.AlterTable(1, 2, {}); }, "<td>teaFish</td><td>3</td>");
  // The only row with cells is deleted here, and a table with nothing but a field is left. There
  // is no cell for the caret, so it goes to the start of the paragraph below.
  goesOn(page, "tea", deleteRow, "<table>{ref_Salem}</table><p>Fishend</p>");
}

TEST_F(TEditorTest, WhoTypesIntoARowForSomeHearsWhereItsWordsAre) {
  const std::string table = "<table><tr><td>tea</td></tr>{ref_Salem}</table>";
  std::string told;
  editor.OnTold("wordsForSome", [&](const QJsonValue &value) { told += value.toString().toStdString(); });
  Show(table);
  // The caret stands inside the braces, behind the name, or the name is chosen. In both cases the
  // letter isn't taken, and the message names the field in whose words it would have gone.
  for (const auto place : {Behind, Chosen}) {
    GoTo("ref_Salem", place);
    Type("x");
    EXPECT_EQ(std::exchange(told, ""), "{ref_Salem}");
    EXPECT_EQ(Edited(), table);
  }
}

TEST_F(TEditorTest, BesideAFieldThatIsARowOneGoesOnBelow) {
  editor.SourceOptions.IndentSource = false;
  const std::string table = "<table><tr><td>tea</td><td>3</td></tr>{ref_Salem}</table>";
  for (const auto key : {Qt::Key_Return, Qt::Key_Tab}) {
    Show(table);
    GoTo("{ref_Salem}", Behind);
    // Return and Tab do the same behind a field that comes last: a row is added below with as many
    // cells as the others have. The caret is in its first cell, and the second gets &nbsp;.
    Press(key);
    Type("x");
    EXPECT_THAT(Edited(), testing::MatchesRegex(".*</tr>.ref_Salem.<tr><td>x</td><td>&nbsp;</td></tr></table>"));
    Press(Qt::Key_Tab);
    // From the second new cell the first Shift+Tab goes to "x" and the next one over the field to
    // the cell with "3". That text is chosen on arrival, so "4" replaces it.
    Press(Qt::Key_Backtab, Qt::ShiftModifier);
    Press(Qt::Key_Backtab, Qt::ShiftModifier);
    Type("4");
    EXPECT_THAT(Edited(), testing::StartsWith("<table><tr><td>tea</td><td>4</td></tr>{ref_Salem}"));
  }
}

/// The engine refuses to change it.
TEST_F(TEditorTest, ASelectionThatBeginsInAFieldsRowGoesWhole) {
  editor.SourceOptions.IndentSource = false;
  const std::string page = "<table><tr><td>tea</td></tr>{ref_Salem}<tr><td>oil</td></tr></table><p>one two</p>";
  // The first two ways delete, by key and by command, and the last two write "x", typed and by
  // command. A blank at the start of the paragraph has to be a no-break space to be seen. Behind
  // "x" it can be a plain one.
  for (const auto &[way, left] :
       {std::pair(0, u"tea\u00a0two"), {1, u"tea\u00a0two"}, {2, u"teax two"}, {3, u"teax two"}}) {
    Show(page);
    GoTo("one", Behind);
    Eval("globalThis.last = [getSelection().anchorNode, getSelection().anchorOffset]");
    GoTo("{ref_Salem}");
    // The choice begins in the field, goes over the row with "oil" and ends behind "one". All of
    // it has to go, and the part of the paragraph that wasn't chosen stays.
    Eval("getSelection().extend(...last)");
    if (way == 0) Press(Qt::Key_Delete);
    if (way == 1) editor.ClearSelection();
    if (way == 2) Type("x");
    if (way == 3) editor.SetSelText("x");
    EXPECT_EQ(Eval("document.body.textContent.trim()").toString(), left);
    editor.Undo();
    EXPECT_EQ(Edited(), page);
  }
}

TEST_F(TEditorTest, PointsForSomeStayBetweenTheOthers) {
  editor.SourceOptions.IndentSource = false;
  const std::string list = "<ul><li>one</li>{ref_Salem}<li>two</li>{ref_York}</ul>";
  // Four commands are tried at four points. The texts must keep their order, since a list that is
  // taken apart or indented could carry a field to another place. With the caret at a field the
  // source must not change at all.
  for (const auto &run :
       {&Editor::ToggleBullets, &Editor::ToggleNumbering, &Editor::IncreaseIndentation, &Editor::DecreaseIndentation})
    for (const char *point : {"one", "{ref_Salem}", "two", "{ref_York}"}) {
      Show(list);
      GoTo(point, Behind);
      (editor.*run)();
      EXPECT_EQ(Eval("document.body.textContent").toString(), "one{ref_Salem}two{ref_York}") << Edited();
      EXPECT_TRUE(point[0] != '{' || Edited() == list) << Edited();
    }
}

TEST_F(TEditorTest, ATextForSomeTakesWholePointsOutOfAList) {
  // from is a position in the text with the first word and to one in the text with the last. They
  // needn't lie at the edges of the words.
  struct TCase {
    const char *first, *last;
    int from, to;
    const char *selected, *rest;
  };
  // From the middle of "two" to the middle of "three" both points are taken whole, as the choice
  // touches more than one. Inside a single point 0 to 2 takes "tw" alone, and 0 to 3, its whole
  // text, takes the point. A choice over the entire list takes the list with it.
  const TCase cases[] = {
      {"two", "three", 1, 2, "<li>two</li><li><b>three</b></li>", "<ul><li>one</li>{ref_a}<li>four</li></ul>"},
      {"two", "two", 0, 3, "<li>two</li>", "<li>one</li>{ref_a}<li><b>three</b>"},
      {"two", "two", 0, 2, "tw", "<li>{ref_a}o</li>"},
      {"one", "four", 0, 4, "<ul><li>one</li><li>two</li><li><b>three</b></li><li>four</li></ul>",
       "<p>begin</p>{ref_a}<p>end</p>"},
      {"begin", "one", 0, 3, "<p>begin</p><ul><li>one</li></ul>", "<li>two</li>"},
  };
  for (const auto &[first, last, from, to, expected, rest] : cases) {
    SCOPED_TRACE(expected);
    Show("<p>begin</p><ul><li>one</li><li>two</li><li><b>three</b></li><li>four</li></ul><p>end</p>");
    GoTo(last);
    Eval("globalThis.last = getSelection().anchorNode");
    GoTo(first);
    Eval(QString("getSelection().setBaseAndExtent(getSelection().anchorNode, %1, last, %2)").arg(from).arg(to));
    EXPECT_EQ(ChosenHtml(), expected);
    editor.SetSelText("{ref_a}");
    EXPECT_THAT(Edited(), testing::HasSubstr(rest));
  }
}

TEST_F(TEditorTest, ATextForSomeTakesWhatBelongsTogether) {
  editor.SourceOptions.IndentSource = false;
  const std::string button =
      "<table><tbody><tr><td bgcolor=\"red\"><a href=\"https://e.org/\">Buy now</a></td></tr></tbody></table>";
  // isMore says that whole elements had to be taken along with words that nobody marked. A cell
  // that covers two rows draws both rows in, and a choice that ends in the middle of a row draws
  // in the rest of that row.
  const struct {
    std::string page, first, last, chosen, left;
    bool isMore = false; // than the words from first to last
  } cases[] = {
      {"<p>one</p>" + button + "<p>two</p>", "Buy", "now", button, "<p>one</p>{ref_Salem}<p>two</p>"},
      {"<p>See <a href=\"x\">our shop</a> now</p>", "our", "shop", "<a href=\"x\">our shop</a>",
       "<p>See {ref_Salem} now</p>"},
      {"<table><tr><td "
       "rowspan=\"2\">tea</td><td>green</td><td>3</td></tr><tr><td>black</td><td>4</td></tr><tr><td>oil</td></"
       "tr></table>",
       "black", "4", "<tr><td rowspan=\"2\">tea</td><td>green</td><td>3</td></tr><tr><td>black</td><td>4</td></tr>",
       "{ref_Salem}<tr><td>oil", true},
      {"<table><tr><td style=\"padding: 9px;\"><p>one</p><p>two</p></td></tr><tr><td><p>Ann</p><p>Head</p></td></"
       "tr></table>",
       "two", "Ann",
       "<tr><td style=\"padding: 0px 9px 9px;\"><p>two</p></td></tr><tr><td style=\"padding-bottom: "
       "0px;\"><p>Ann</p></td></tr>",
       "<p>one</p></td></tr>{ref_Salem}<tr><td><p>Head</p>"},
      {"<table><tr><td><p>one</p></td><td><p>two</p><p>three</p></td></tr><tr><td>four</td></tr></table>", "one", "two",
       "<tr><td><p>one</p></td><td><p>two</p><p>three</p></td></tr>", "{ref_Salem}<tr><td>four", true},
      {"<div class=\"box\">one</div><ol><li>two</li></ol><p>three</p><p>four</p>", "one", "three",
       "<div class=\"box\">one</div><ol><li>two</li></ol><p>three</p>", "{ref_Salem}<p>four</p>"},
      {"<table><tbody><tr><td>one</td><td>two</td></tr></tbody></table><p>three</p><p>four</p>", "two", "three",
       "<table><tbody><tr><td>one</td><td>two</td></tr></tbody></table><p>three</p>", "{ref_Salem}<p>four</p>", true},
      {"<div class=\"box\">one two</div><p>three</p>", "two", "three", "<div class=\"box\">two</div><p>three</p>",
       "<div class=\"box\">one </div>{ref_Salem}"},
      {"<p>one two</p><p><b>three</b></p><p>four five</p>", "two", "four", "two<br><br><b>three</b><br><br>four",
       "<p>one {ref_Salem} five</p>"},
      {"<div>one</div><div>two three</div>", "one", "two", "one<br>two", "<div>{ref_Salem} three</div>"},
      {"<ul><li>one</li>{ref_York}</ul>", "one", "one", "<li>one</li>", "<ul>{ref_Salem}{ref_York}</ul>"}};
  for (const auto &[page, first, last, chosen, left, isMore] : cases) {
    Show(page);
    GoTo(last.c_str(), Behind);
    // Node and position are kept together, because the last word may end in the middle of a text:
    // behind "two" in "two three" the rest has to stay.
    Eval("globalThis.last = [getSelection().anchorNode, getSelection().anchorOffset]");
    GoTo(first.c_str());
    Eval("getSelection().setBaseAndExtent(getSelection().anchorNode, getSelection().anchorOffset, ...last)");
    EXPECT_EQ(ChosenHtml(), chosen);
    // ChosenHtml has noted in choosesMore what the page said. It is compared here before
    // SetSelText changes the page.
    EXPECT_EQ(choosesMore, isMore);
    editor.SetSelText("{ref_Salem}");
    EXPECT_THAT(Edited(), testing::HasSubstr(left));
    // A table whose rows have all gone into the text for some must go too. An empty one would be
    // left in the source, where nobody could see or choose it.
    EXPECT_FALSE(Eval("[...document.querySelectorAll('table')].some(table => !table.rows.length)").toBool());
  }
}

/// Somebody will still write there, for everybody.
TEST_F(TEditorTest, ATextForSomeLeavesEmptyRowsAndPointsToTheOthers) {
  editor.SourceOptions.IndentSource = false;
  const std::string row = "<tr><td>tea</td><td>3</td></tr>", empty = "<tr><td>&nbsp;</td><td><br></td></tr>",
                    button = "<a href=\"https://e.org/\">Buy now</a>", gap = "<td style=\"font-size:1px\">&nbsp;</td>";
  // A row of empty cells stays beside the field, but a row of gaps with letters of 1px is a mere
  // distance and goes with the table. A point with a picture isn't empty. A button alone in its
  // cell leaves the cell, which then holds the field.
  const struct {
    std::string page, first, last, left;
  } cases[] = {{"<table>" + row + empty + "</table>", "tea", "3", "{ref_Salem}" + empty},
               {"<table>" + empty + row + "</table>", "tea", "3", empty + "{ref_Salem}</table>"},
               {"<table>" + empty + row + "</table><p>end</p>", "tea", "end", empty + "</table>{ref_Salem}"},
               {"<table>" + row + "<tr>" + gap + gap + "</tr></table><p>end</p>", "tea", "3", "{ref_Salem}<p>end"},
               {"<table><tr><td>" + button + "</td></tr>" + empty + "</table>", "Buy", "now",
                "<td>{ref_Salem}</td></tr>" + empty},
               {"<ul><li>one</li><li><br></li></ul>", "one", "one", "<ul>{ref_Salem}<li><br></li></ul>"},
               {"<ul><li>one</li><li><img src=\"a.png\"></li></ul>", "one", "one", "<ul>{ref_Salem}<li><img"}};
  for (const auto &[page, first, last, left] : cases) {
    Show(page);
    GoTo(last.c_str(), Behind);
    Eval("globalThis.last = [getSelection().anchorNode, getSelection().anchorOffset]");
    GoTo(first.c_str());
    Eval("getSelection().setBaseAndExtent(getSelection().anchorNode, getSelection().anchorOffset, ...last)");
    editor.SetSelText("{ref_Salem}");
    EXPECT_THAT(Edited(), testing::HasSubstr(left)) << page;
  }
}

/// Some fonts make a times sign of the letter between digits.
TEST_F(TEditorTest, LettersArePaintedAsTheyAreWritten) {
  // The second span has the contextual forms of the font switched off, the first one has nothing
  // said about it. Equal widths show that the page draws both alike. The first width is also asked
  // for by itself, since two spans of width 0 would be equal as well.
  Show("<p style=\"font-family: Inter\"><span>10x15</span> <span style=\"font-feature-settings: 'calt' "
       "0\">10x15</span>");
  EXPECT_TRUE(Eval("(([one, other]) => one.offsetWidth && one.getBoundingClientRect().width === "
                   "other.getBoundingClientRect().width)(document.querySelectorAll('span'))")
                  .toBool());
}

TEST_F(TEditorTest, APastedTableThatNamesNoFontHasThatOfTheText) {
  // The second text has a document type and the first has none. Without one browsers don't hand
  // the font size down into tables, so a pasted table needs help there, and both kinds of page
  // have to give the same result.
  for (const std::string text : {"<div style=\"font-family: Arial; font-size: 15px\">words</div>",
                                 "<!DOCTYPE html><p><font face=\"Arial\" style=\"font-size: 15px\">words</font></p>"}) {
    Show(text);
    GoTo("words", Behind);
    editor.InsertFragment(
        "<table><tr><td><p>tea</p></td><td style=\"font: 11px Verdana\">3</td></tr></table><p>end</p>",
        "p { margin-bottom: 3px }", false);
    const auto font = [&](const char *word) {
      GoTo(word);
      return Eval("(({fontSize, fontFamily}) => fontSize + fontFamily)(getComputedStyle(getSelection().anchorNode."
                  "parentElement))")
          .toString()
          .toStdString();
    };
    EXPECT_EQ(font("tea"), "15pxArial") << text;
    EXPECT_EQ(font("end"), "15pxArial") << text;
    // This cell brought its own font, which has to win over that of the text.
    EXPECT_EQ(font("3"), "11pxVerdana") << text;
  }
  // The caret stands in letters of a title. The table must not take their 32px over into a style
  // of its cells.
  Show("<div style=\"font-size: 32px\">title</div>");
  GoTo("title", Behind);
  editor.InsertFragment("<table><tr><td>tea</td></tr></table>", "", false);
  EXPECT_THAT(Edited(), testing::HasSubstr("<td>tea</td>"));
}

TEST_F(TEditorTest, CellsThatAreMergedLeaveThoseBesideThemAlone) {
  Show("<table><tr><td>a1<td>b1<td>c1<tr><td>a2<td>b2<td>c2<tr><td colspan=2>a3<td>c3</table>");
  // Chooses from the first word to behind the first letter of the last one, merges, and gives the
  // source. The last word is looked up first because GoTo changes the selection.
  const auto mergeFrom = [&](const char *first, const char *last) {
    GoTo(last);
    Eval("globalThis.last = getSelection().anchorNode");
    GoTo(first);
    Eval("getSelection().extend(last, 1)");
    editor.TableMergeCells();
    return Edited();
  };
  EXPECT_THAT(mergeFrom("b1", "b2"), testing::HasSubstr("<td>a1<td rowspan=\"2\">b1<br>b2<td>c1<tr><td>a2<td>c2"));
  editor.Undo();
  // "a3" covers the first two columns, so a block from "b2" to "a3" can't leave "a2" out without
  // cutting that cell. It is taken in as well, and "c2" stays beside it.
  EXPECT_THAT(mergeFrom("b2", "a3"), testing::HasSubstr("a2<br>b2<br>a3<td>c2")) << "none is cut in two";
}

TEST_F(TEditorTest, WhatIsTypedAfterAChangeOfTheTableTakesNoCellsAway) {
  // The spaces are removed and a mark shows where the caret went. Behind merged cells it stands at
  // their end. After a row or column is added, or a cell is split, it stands between "a1" and
  // "b1". After a deletion it is in a cell that remained. No text may be missing except that of
  // deleted cells.
  const std::pair<void (Editor::*)(), const char *> cases[] = {
      {&Editor::TableMergeCells, "a1b1b2!c1a2c2"},   {&Editor::TableInsertRow, "a1!b1c1a2b2c2"},
      {&Editor::TableInsertColumn, "a1!b1c1a2b2c2"}, {&Editor::TableSplitCell, "a1!b1c1a2b2c2"},
      {&Editor::TableDeleteRow, "a2b2!c2"},          {&Editor::TableDeleteColumn, "a1c1!a2c2"}};
  for (const auto &[run, expected] : cases) {
    Show("<table><tr><td>a1<td>b1<td>c1<tr><td>a2<td>b2<td>c2</table>");
    GoTo("b2");
    Eval("globalThis.last = getSelection().anchorNode");
    GoTo("b1", Before);
    // Two cells below each other are chosen while the command runs. If that choice were still
    // there afterwards, the typed mark would replace their contents.
    Eval("getSelection().extend(last, 2)");
    (editor.*run)();
    Type("!");
    EXPECT_EQ(Eval("document.body.textContent.replace(/\\s/g, '')").toString().toStdString(), expected);
  }
}

/// The rows below would move into other columns.
TEST_F(TEditorTest, RowsThatGoBesideAMergedCellShortenIt) {
  editor.SourceOptions.IndentSource = false;
  const std::string page =
                        "<table><tr><td rowspan=\"2\">Monday</td><td>18:00</td><td>Hall</td></tr><tr><td>19:30</td><td>"
                        "Chapel</td></tr><tr><td>Friday</td><td>20:00</td><td>Church</td></tr></table>",
                    friday = "<tr><td>Friday</td><td>20:00</td><td>Church</td></tr></table>";
  // Loads the page anew for each use, so the parts of the test don't depend on each other. The end
  // is put behind the last word and the start before the first.
  const auto choose = [&](const char *first, const char *last) {
    Show(page);
    GoTo(last, Behind);
    Eval("globalThis.last = [getSelection().anchorNode, getSelection().anchorOffset]");
    GoTo(first, Before);
    Eval("getSelection().extend(...last)");
  };
  // All cells of the second row are chosen except "Monday", which reaches down into it. The row
  // goes, and "Monday" loses its rowspan. Otherwise it would cover the row of "Friday" and push
  // those cells to the right.
  choose("18:00", "Chapel");
  Press(Qt::Key_Delete);
  EXPECT_EQ(Edited(), "<table><tr><td>Monday</td><td>&nbsp;</td><td>&nbsp;</td></tr>" + friday);
  editor.Undo();
  EXPECT_EQ(Edited(), page);
  choose("18:00", "Chapel");
  Type("x");
  EXPECT_EQ(Edited(), "<table><tr><td>Monday</td><td>x</td><td>&nbsp;</td></tr>" + friday);
  choose("18:00", "Chapel");
  // A composed letter reaches the page by another way than a typed one, but it has to shorten the
  // merged cell just the same. There is no key to wait for, so the source is asked until it fits.
  QInputMethodEvent composing("^", {}), done;
  done.setCommitString("ê");
  QApplication::sendEvent(editor.focusProxy(), &composing);
  QApplication::sendEvent(editor.focusProxy(), &done);
  const std::string composed = "<table><tr><td>Monday</td><td>ê</td><td>&nbsp;</td></tr>" + friday;
  EXPECT_TRUE(WaitUntil([&] { return Edited() == composed; }, 5000)) << Edited();
  // "Chapel" isn't chosen here, so the second row has to stay. "Monday" then keeps its two rows,
  // and the three chosen cells are just emptied.
  choose("18:00", "19:30");
  editor.ClearSelection();
  EXPECT_EQ(Edited(),
            "<table><tr><td rowspan=\"2\">Monday</td><td>&nbsp;</td><td>&nbsp;</td></tr><tr><td>&nbsp;</td><td>"
            "Chapel</td></tr>" +
                friday);
  // The choice goes from the end of one row into the start of the next. Both rows have other
  // cells, so they stay. "x" takes the place of "Chapel", and the cell of "Friday" is left empty.
  choose("Chapel", "Friday");
  editor.SetSelText("x");
  EXPECT_THAT(Edited(), testing::HasSubstr("<td>19:30</td><td>x</td></tr><tr><td>&nbsp;</td><td>20:00</td>"));

  Show("<p>text above</p>" + page);
  GoTo("Hall", Behind);
  Eval("globalThis.last = [getSelection().anchorNode, getSelection().anchorOffset]");
  // This time the row in which "Monday" begins is deleted, and with it the cell that also filled
  // the row below. That row gets an empty cell in its place, so that "19:30" stays in the second
  // column.
  GoTo("above", Before);
  Eval("getSelection().extend(...last)");
  Press(Qt::Key_Delete);
  EXPECT_THAT(Edited(), testing::HasSubstr("<table><tr><td>&nbsp;</td><td>19:30</td><td>Chapel</td></tr>" + friday));
}

/// On phones the column without cells would take its share of the width.
TEST_F(TEditorTest, NoColumnStaysWithoutACell) {
  editor.SourceOptions.IndentSource = false;
  const std::string source = "<table><tr><td>picture</td></tr><tr><td>links</td></tr></table>";
  // Splitting "links" makes two columns, so "picture" above has to cover both. Each part below
  // takes the second column away again, and colspan must then go too.
  const auto split = [&] {
    Show(source);
    GoTo("links");
    editor.TableSplitCell();
    EXPECT_THAT(Edited(), testing::HasSubstr("<td colspan=\"2\">picture</td>"));
  };
  split();
  Eval("getSelection().selectAllChildren(document.querySelectorAll('tr')[1])");
  editor.TableMergeCells();
  EXPECT_EQ(Edited(), source);
  split();
  // The cells are counted through the whole table: 0 is "picture", 1 is "links" and 2 is the cell
  // that the split has made.
  Eval("getSelection().setPosition(document.querySelectorAll('td')[2], 0)");
  editor.TableDeleteCell();
  EXPECT_EQ(Edited(), source);
  split();
  editor.TableDeleteRow();
  EXPECT_EQ(Edited(), "<table><tr><td>picture</td></tr></table>");
  Show(source);
  // When all of the table is merged, neither colspan nor rowspan may be left, as there is one row
  // with one cell.
  Eval("getSelection().selectAllChildren(document.querySelector('tbody'))");
  editor.TableMergeCells();
  EXPECT_EQ(Edited(), "<table><tr><td>picture<br>links</td></tr></table>");
}

/// The template's own style sheet stays behind.
TEST_F(TEditorTest, CopiedColumnsStackOnPhonesInAnotherMessageToo) {
  editor.AddScript(":/surface/smallscreens.js");
  editor.SourceOptions.IndentSource = false;
  // The style sheet names three classes, but the copied table uses "column" alone. Its rule has to
  // come along and those for "page" and "gap" must not.
  const std::string
      columns = "<table><tr><td class=\"column\">tea</td><td class=\"column\">oil</td></tr></table>",
      rules = "@media (max-width: 620px) { .column, .page { display: block !important } .gap { color: red } }";
  Show("<!DOCTYPE html><html><head><style>" + rules + "</style></head><body>" + columns + "</body></html>");
  Eval("getSelection().selectAllChildren(document.body)");
  editor.CopyToClipboard();
  const QClipboard &clipboard = *QApplication::clipboard();
  // The words and the looks reach the clipboard separately, so both are waited for. A paste before
  // the rules are there would bring the columns without them.
  ASSERT_TRUE(WaitUntil([&] {
    return clipboard.text().contains("oil") && clipboard.property("CopiedLooks").toJsonObject().contains("rules");
  }));
  const auto paste = [&] {
    GoTo("end", Before);
    PasteInto(editor, *QApplication::clipboard()->mimeData(), TIncludedPictures(""), true);
    return Edited();
  };
  // Puts a sign that the HTML doesn't hold in the place of each find and counts the pieces between
  // them: two finds give three pieces, less 1 makes 2.
  const auto count = [](const std::string &html, const std::string &part) {
    return ParseTokens(Replace(html, part, "\x01"), "\x01", 0).size() - 1;
  };
  Show("<p>end</p>");
  EXPECT_THAT(paste(), testing::ContainsRegex("@media[^{]*620px[^{]*\\{\\s*\\.column \\{ display: block !important"));
  EXPECT_THAT(Edited(), Not(testing::AnyOf(testing::HasSubstr(".page"), testing::HasSubstr(".gap"))));
  // This is the second paste into the same message. It finds the rule already there and has to use
  // it, so that a single @media block is left.
  EXPECT_EQ(count(paste(), "@media"), 1u) << "once for all";
  // The two pastes are two steps. The rules in the head belong to the first one and have to go
  // with it.
  editor.Undo();
  editor.Undo();
  EXPECT_EQ(Edited(), "<p>end</p>");

  // This message has a class "column" of its own with another meaning. The copied rule gets the
  // name "column-2", its cells get it too, and the paragraph that was there isn't touched. The
  // second round has to find that name again and not go on to a third.
  Show("<html><head><title>Autumn</title></head><body><p class=column>mine</p><p>end</p></body></html>");
  for (int i = 0; i < 2; ++i) {
    const std::string html = paste();
    EXPECT_THAT(html, testing::HasSubstr("<p class=column>mine</p>"));
    EXPECT_THAT(html, testing::HasSubstr(".column-2 {"));
    EXPECT_THAT(html, testing::HasSubstr("class=\"column-2\""));
    EXPECT_EQ(count(html, "@media"), 1u);
  }
}

/// Each text of the delivered templates, chosen by a triple click and written over: nothing else changes.
TEST_F(TEditorTest, EachTextOfATemplateCanBeReplaced) {
  int pages = 0;
  for (const char *base : {"Templates/", "OnlineTemplates/"})
    for (const std::string &page : GetFiles(AssetsFolder() + base, "us_*.html", true)) {
      ++pages;
      Show(ReadFile(page));
      // The leaves are the texts with more than blanks and the pictures, in the order of the page.
      // For each text the wanted page is made by changing its letters directly and putting them
      // back, unseen by the editor. Then the text is chosen up to the start of the next leaf and
      // "New" is typed. The whole page is compared, and "true" also asks for more than five
      // leaves.
      EXPECT_EQ(Eval(R"((() => {
        const leaves = [], faults = [],
          walk = document.createTreeWalker(document.body, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
        while (walk.nextNode())
          if (walk.currentNode.data?.trim() || walk.currentNode.localName === 'img') leaves.push(walk.currentNode);
        leaves.forEach((text, i) => {
          if (text.localName) return;
          const next = leaves[i + 1], old = text.data, from = old.search(/\S/);
          let wanted;
          editor.silently(() => {
            text.data = old.slice(0, from) + 'New' + old.slice(old.trimEnd().length);
            wanted = document.body.innerHTML;
            text.data = old;
          });
          getSelection().setBaseAndExtent(text, from, next || text, next ? 0 : text.length);
          for (const letter of 'New') editor.commands.Key('', false, false, letter);
          if (document.body.innerHTML !== wanted) faults.push(old + ': ' + text.parentNode?.outerHTML);
        });
        return faults.join('|') || leaves.length > 5;
      })())")
                    .toString()
                    .toStdString(),
                "true")
          << page;
    }
  // If the folders weren't found, the loops would run over nothing and no check could fail, so the
  // number of pages is asked for.
  EXPECT_EQ(pages, 20);
}

/// The engine takes a link away with its text, and writes beside it at its ends.
TEST_F(TEditorTest, AButtonGetsAnotherText) {
  const auto button = [](const char *text) {
    return std::string("<div>x</div><div style=\"font-size:0\"><a href=\"https://e.org/\" "
                       "style=\"display:inline-block;font-size:13px\">") +
           text + "</a></div>";
  };
  // The link has line breaks and blanks around its word in the source. They aren't seen, but they
  // have to stay where they are when the word is replaced.
  Show(button("\n Buy\n "));
  GoTo("Buy");
  Type("Now or");
  EXPECT_EQ(Edited(), button("\n Now or\n "));
  Show(button("Buy <b>now</b>"));
  // The choice starts inside the link and ends behind it in the parent, and the link's text is in
  // two pieces. The new text must still come into the link, with the link's own look and without
  // the <b>.
  Eval("(() => { const a = document.links[0]; getSelection().setBaseAndExtent(a.firstChild, 0, a.parentNode, 1) })()");
  Type("Sell it");
  EXPECT_EQ(Edited(), button("Sell it"));
  GoTo("Sell it", Behind);
  Type("!");
  EXPECT_EQ(Edited(), button("Sell it!"));
  GoTo("Sell it!");
  Press(Qt::Key_Delete);
  // The link was emptied by Delete before anything was written. In a button the next letters
  // belong into it again, as its box would otherwise be lost with the old words.
  Type("ab");
  EXPECT_EQ(Edited(), button("ab")) << "first deleted, then written";
  // Taking the letters away one after the other does remove the link in the end, and one Undo has
  // to bring it back.
  Press(Qt::Key_Backspace);
  Press(Qt::Key_Backspace);
  EXPECT_EQ(Eval("document.links.length").toInt(), 0);
  editor.Undo();
  EXPECT_EQ(Eval("document.links.length").toInt(), 1);
  editor.SelectElement(Eval("editor.describe(document.links[0]).id").toInt());
  editor.SetSelText("pasted");
  EXPECT_EQ(Edited(), button("pasted"));

  Show("<p>See <a href=\"https://e.org/\">here</a></p>");
  GoTo("here");
  Type("it");
  // The caret is moved away and back, so that it comes to the link's end from outside and not from
  // typing in it. There a new word belongs to the sentence, unlike at the end of a button.
  GoTo("See");
  GoTo("it", Behind);
  Type(" now");
  EXPECT_EQ(Edited(), "<p>See <a href=\"https://e.org/\">it</a>&nbsp;now</p>")
      << "beside a link of a text one goes on without it";
  GoTo("it");
  // A link within a sentence goes when its text is deleted, and what is typed afterwards is plain
  // text. This is the other side of the button's rule above.
  Press(Qt::Key_Delete);
  Type("me");
  EXPECT_EQ(Edited(), "<p>See me&nbsp;now</p>");
}

TEST_F(TEditorTest, ALongTextIsThereAtOnce) {
  constexpr int Lines = 2'000;
  std::string lines;
  for (int i = 0; i < Lines; ++i) lines += "line " + std::to_string(i) + "\n";
  Show("<p id=a><b>one</b></p>");
  GoTo("one", Behind);
  editor.SetSelText(lines); // the engine's own way takes minutes
  std::string text;
  // The page answers nothing while it is at work, and Edited then gives "no answer". The source is
  // asked for again until there is one, within 20 seconds.
  EXPECT_TRUE(WaitUntil([&] { return (text = Edited()) != "no answer"; }, 20'000));
  EXPECT_THAT(text, testing::HasSubstr("<p><b>line 1999</b></p>"));
  // The paragraph with this id is split into 2'000 lines. Its copies take over the bold letters
  // but not the id, which may stand once in a page.
  EXPECT_EQ(Eval("document.querySelectorAll('#a').length").toInt(), 1);
  editor.Undo();
  EXPECT_EQ(Edited(), "<p id=a><b>one</b></p>");
  std::string html;
  for (int i = 0; i < Lines; ++i) html += "<p>line " + std::to_string(i) + "</p>";
  GoTo("one", Behind);
  // The same number of lines comes as finished paragraphs, since HTML takes another way into the
  // page than plain text.
  editor.InsertHTML(html);
  EXPECT_THAT(Edited(), testing::AllOf(testing::HasSubstr("<p>line 0</p>"), testing::HasSubstr("<p>line 1999</p>")));
}

TEST_F(TEditorTest, AnotherPictureForgetsTheSizesOfTheOldOne) {
  const std::string source =
      "<img id=\"a\" src=\"https://e.org/a.png\" srcset=\"https://e.org/a.png 1x, https://e.org/b.png?x=1&amp;y 2x\">";
  const TTemporaryFolder disk;
  const std::string copy = disk / "a.png";
  QImage picture(4, 3, QImage::Format_RGB32);
  picture.fill(Qt::red);
  ASSERT_TRUE(picture.save(QString::fromStdString(copy)));
  // Just the first address has a copy on the disk. The callback is set before Show because the
  // page asks for its pictures while it loads.
  editor.ObjectFile = [&](const std::string &address) { return address == "https://e.org/a.png" ? copy : ""; };
  Show(source + "<p>x</p>");
  EXPECT_TRUE(WaitUntil([&] { return Eval("document.images[0].naturalWidth").toInt() > 0; }))
      << "its copy stands for all";
  GoTo("x", Behind);
  Type("y");
  // Showing the copy must leave no trace in the source: srcset with both addresses comes back as
  // it was, although the page can't have used it.
  EXPECT_EQ(Edited(), source + "<p>xy</p>");
  const int shown = Eval("editor.describe(document.images[0]).id").toInt();
  editor.SetAttributes({{shown, {{"src", "https://e.org/new.png"}}}});
  // srcset would still name the old pictures, and browsers prefer it to src, so it has to go when
  // src changes.
  EXPECT_EQ(Edited(), "<img id=\"a\" src=\"https://e.org/new.png\"><p>xy</p>");
}

TEST_F(TEditorTest, TellsWhatTheCaretStandsIn) {
  Show("<p>plain <b>bold <i>both</i></b></p><table><tr><td align=right><a href=\"https://e.org/\"><font "
       "size=5>cell</font></a>"
       "</table><ol><li>item</ol>");
  // The editor learns of a new selection some time after it is made. The state is used once its
  // chosen text is the word. It is a reference to the editor's own state, so the lines that follow
  // can ask editor.State() for more about the same word.
  const auto state = [&](const char *word) -> const TEditorState & {
    const std::string before = editor.State().SelText;
    GoTo(word);
    EXPECT_TRUE(WaitUntil([&] { return editor.State().SelText == word; }, 5000)) << word;
    return editor.State();
  };
  EXPECT_FALSE(state("plain").Bold);
  EXPECT_TRUE(state("both").Bold && editor.State().Italic);
  EXPECT_EQ(state("cell").FontHTMLSize, 5);
  EXPECT_EQ(editor.State().Justify, 3);
  // Around looks outward from the caret, here from the <font> to the link that holds it, and gives
  // its attributes.
  EXPECT_EQ((*editor.State().Around("a"))["href"], "https://e.org/");
  EXPECT_EQ(editor.State().TableColumns, 1);
  EXPECT_TRUE(state("item").Numbering);
}

/// Whoever makes a change: it is one step, which undo takes back to the last byte.
TEST_F(TEditorTest, EachCommandIsOneStep) {
  // Capital letters, missing quotes and missing end tags make a source that differs from what a
  // browser would write. Each command may change its own part and has to leave the rest of this
  // spelling alone.
  const std::string source = "<P>one two<p><img src=a.png width=10>\n<TABLE><TR><TD>cell<TD>other</TABLE>";
  Show(source);
  editor.SourceOptions = {.IndentSource = false, .AddNbsp = false};
  const std::pair<std::function<void()>, const char *> cases[] = {
      {[&] { editor.ToggleBold(); }, "<P>one <b>two</b>"},
      {[&] { editor.SetFontHTMLSize(6); }, "<font size=\"6\">two</font>"},
      {[&] { editor.SetForeColor("#ff0000"); }, "<font color=\"#ff0000\">two</font>"},
      {[&] { editor.SetJustify(2); }, "<P style=\"text-align: center; \">one two"},
      {[&] { editor.ToggleBullets(); }, "<ul><li>one two</li></ul><p>"},
      {[&] { editor.CreateHyperlink("https://e.org/?a&b"); }, "<a href=\"https://e.org/?a&amp;b\">two</a>"},
      {[&] { editor.SetSelText("{Name} & <co>"); }, "one {Name} &amp; &lt;co&gt;"},
      {[&] {
         // The last element of the path is the innermost one around the selection, here the first
         // paragraph.
         editor.SetAttributes({{editor.State().Path.back().Id, {{"bgcolor", "red"}}}});
       },
       "bgcolor=\"red\""},
      {[&] { GoTo("cell"), editor.TableInsertColumn(); }, "<TD>cell</td><td>&nbsp;</td><TD>other"},
      {[&] { GoTo("cell"), editor.TableDeleteRow(); }, "width=10>\n"},
      {[&] { Eval("getSelection().selectAllChildren(document.querySelector('tr'))"), editor.TableMergeCells(); },
       "<TD>cell<br>other"},
      {[&] {
         Eval("editor.commands.SetAttributes({[editor.describe(document.images[0]).id]: {width: '20', alt: 'x'}})");
       },
       "<img src=a.png width=\"20\" alt=\"x\">"},
  };
  for (const auto &[run, expected] : cases) {
    GoTo("two");
    // Some of the commands use what the editor knows of the selection, so they have to wait until
    // it has heard of "two".
    EXPECT_TRUE(WaitUntil([&] { return editor.State().SelText == "two"; }, 5000));
    run();
    const std::string edited = Edited();
    EXPECT_THAT(edited, testing::HasSubstr(expected));
    // An unchanged source would make the following Undo look right without having done anything.
    EXPECT_NE(edited, source);
    editor.Undo();
    EXPECT_EQ(Edited(), source) << expected;
    editor.Redo();
    EXPECT_EQ(Edited(), edited);
    editor.Undo();
  }
}

/// An imported message is set again a moment later: that may fall into any moment of the first load. Whoever was typing in
/// the page before goes on in the new one.
TEST_F(TEditorTest, TheLastOfTwoQuickSourcesIsHeard) {
  Show("<p>before</p>");
  // The pauses go from 0 to 36 milliseconds in steps of 4, so the second source meets the first
  // load at ten different moments. The number in the text shows whose page has come.
  for (int pause = 0; pause < 40; pause += 4) {
    const std::string source = "<p>Nr" + std::to_string(pause) + "</p>";
    editor.SetSource("<p>first</p>");
    QTest::qWait(pause);
    editor.SetSource(source);
    ASSERT_TRUE(WaitUntil([&] { return !editor.Busy(); })) << pause;
    ASSERT_TRUE(WaitUntil([&] { return Eval("document.hasFocus()").toBool(); }, 3000)) << pause;
    GoTo("Nr", Behind);
    // GoTo puts the caret behind "Nr", so the letter has to come between the word and the number.
    // A page that had lost its editing or was loaded a second time wouldn't have it.
    Type("x");
    ASSERT_EQ(Edited(), "<p>Nrx" + std::to_string(pause) + "</p>");
  }
}

/// A page drops keys until it has painted something.
TEST_F(TEditorTest, KeysWaitForThePage) {
  ASSERT_TRUE(WaitUntil([&] { return editor.isActiveWindow(); }));
  editor.setFocus(); // before there is any page
  const std::string word = "letters and more";
  editor.SourceOptions.IndentSource = false;
  for (const int pause : {0, 3, 12, 25, 40}) {
    editor.SetSource("<p>.</p>");
    for (const char letter : word) {
      QTest::qWait(pause);
      // Press can't be used here, as it asks the page and the page isn't there yet. The keys go to
      // whatever widget has the focus at that moment, which may change while the page loads.
      QTest::keyClick(QApplication::focusWidget(), letter);
    }
    // Backspace takes the last "e", and Return splits the line before the dot. The result is right
    // only if keys and letters have kept their order while they waited.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Backspace);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_EQ(Edited(), "<p>letters and mor</p><p>.</p>") << pause;
  }
}

TEST_F(TEditorTest, KeepsTheKeyboardWhenADialogImports) {
  Show("<p>before</p>");
  QDialog dialog(&editor);
  dialog.show();
  dialog.activateWindow();
  // The dialog must really have the keyboard before the source is set. The new page then can't
  // take it, and the test shows whether it gets it once the dialog is gone.
  ASSERT_TRUE(WaitUntil([&] { return dialog.isActiveWindow(); }));
  editor.SetSource("<p>after</p>");
  ASSERT_TRUE(WaitUntil([&] { return !editor.Busy(); }));
  dialog.close();
  editor.activateWindow();
  EXPECT_TRUE(WaitUntil([&] { return Eval("document.hasFocus()").toBool(); }, 3000));
}

TEST_F(TEditorTest, TypingBeginsInFrontOfWhatIsSeen) {
  Show("<body>\n<!-- preview --><div style=\"display:none\">preview</div>\n<table><tr><td>seen</td></tr></table>");
  // Nothing has placed a caret. In front of the first text that is seen lie a comment, a hidden
  // block and line breaks, and the letter has to pass over them into the cell.
  Type("x");
  EXPECT_EQ(Eval("document.body.innerText.trim().replace(/\\s+/g, ' ')").toString(), "xseen");
}

/// Beside a design the engine writes at the edge of the window.
TEST_F(TEditorTest, KeysLeadNowhereOutsideADesign) {
  Show("<!DOCTYPE html>\n<table><tr><td><img "
       "src=\"a.png\"></td></tr><tr><td><p>title</p></td></tr></table>\n<table><tr><td "
       "align=center>foot</td></tr></table>\n");
  Type("a");
  Press(Qt::Key_End, Qt::ControlModifier);
  Type("b");
  Press(Qt::Key_Home, Qt::ControlModifier);
  Type("c");
  for (int i = 0; i < 5; ++i) Press(Qt::Key_Down);
  Type("d");
  // "a" goes before the first text, "title". Ctrl+End leads behind "foot" for "b", and Ctrl+Home
  // back before "a" for "c". Five steps down end behind "b" for "d". The cell with the picture
  // stays empty, and nothing is written beside the tables.
  EXPECT_EQ(Eval("[...document.querySelectorAll('td')].map(cell => cell.textContent).join()").toString(),
            ",catitle,footbd");
}

TEST_F(TEditorTest, EachCellIsTakenBackByItself) {
  editor.SourceOptions.IndentSource = false;
  Show("<table><tr><td>a</td><td>b</td></tr></table>");
  GoTo("a", Behind);
  Type("x");
  // Typing is otherwise taken back in larger steps. The change of the cell has to end such a step,
  // so that Undo removes "y" and leaves the "x" in the cell before.
  Press(Qt::Key_Tab);
  Type("y");
  editor.Undo();
  EXPECT_EQ(Edited(), "<table><tr><td>ax</td><td>b</td></tr></table>");
}

TEST_F(TEditorTest, TabMovesThePointsOfAList) {
  // The second source has paragraphs in its points, which have to move along. The inner list is of
  // the same kind as the outer one.
  editor.SourceOptions.IndentSource = false;
  for (const auto &[source, deeper] :
       {std::pair("<ul><li>one</li><li>two</li></ul>", "<ul><li>one<ul><li>two</li></ul></li></ul>"),
        {"<ol><li><p>one</p></li><li><p>two</p></li></ol>",
         "<ol><li><p>one</p><ol><li><p>two</p></li></ol></li></ol>"}}) {
    Show(source);
    GoTo("two", Behind);
    Press(Qt::Key_Tab);
    EXPECT_EQ(Edited(), deeper);
    // Moving back gives the first source to the byte, and it is a step of its own: the first Undo
    // leads to the deeper list and the second to the beginning.
    Press(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_EQ(Edited(), source);
    editor.Undo();
    EXPECT_EQ(Edited(), deeper);
    editor.Undo();
    EXPECT_EQ(Edited(), source);
    GoTo("one", Behind);
    Press(Qt::Key_Tab);
    EXPECT_EQ(Edited(), source) << "nothing stands above it";
  }
}

TEST_F(TEditorTest, TabDeletesNothingInADesign) {
  editor.SourceOptions.IndentSource = false;
  // In a table of one's own Tab chooses the text of the next cell, and the next letter replaces
  // it. In a design that would delete a part of it. The second design has its next text in an
  // inner table, further away than the neighbouring cell.
  for (const char *design :
       {"<table role=\"presentation\"><tr><td>price:</td><td>next</td></tr></table>",
        "<table><tr><td>price:</td></tr><tr><td><table><tr><td>next</td></tr></table></td></tr></table>"}) {
    Show(design);
    GoTo("price:", Behind);
    Press(Qt::Key_Tab);
    Type("9");
    EXPECT_EQ(Eval("document.body.textContent.replace(/\\s/g, '')").toString(), "price:9next") << design;
  }
}

/// Templates give their cells a font that isn't that of each paragraph in them.
TEST_F(TEditorTest, WordsLookLikeTheParagraphThatTheyComeInto) {
  const std::string cell = "<table><tr><td style=\"font-family:Arial,sans-serif;font-size:16px;color:#553311\">",
                    page = cell +
                           "<h1 style=\"font-size:38px\">Welcome</h1><p style=\"font-family:Georgia\">one two</p>"
                           "<p style=\"font-family:Georgia\">three</p></td></tr></table>";
  // The plus turns each lambda into a plain function pointer, so that the list holds two values of
  // one type.
  for (const auto insert : {+[](Editor &editor) { editor.InsertHTML("<a href=\"x\">x</a>"); },
                            +[](Editor &editor) { editor.CreateHyperlink("x"); }}) {
    Show(page);
    GoTo("Welcome", Behind);
    insert(editor);
    // The link has to come into the heading without a span or style, although both the cell and
    // the next paragraph have other fonts.
    EXPECT_THAT(Edited(), testing::HasSubstr("Welcome<a href=\"x\">x</a></h1>"));
  }
  GoTo("two");
  editor.CutToClipboard();
  const auto paste = [&] { PasteInto(editor, *QApplication::clipboard()->mimeData(), TIncludedPictures(""), true); };
  ASSERT_TRUE(WaitUntil([&] { return QApplication::clipboard()->text() == "two"; }));
  GoTo("three", Behind);
  paste();
  // The word goes from one Georgia paragraph into another, so nothing has to be said about its
  // looks. Below, in the heading, the same word needs a span that holds its old font and size.
  EXPECT_THAT(Edited(), testing::HasSubstr("<p style=\"font-family:Georgia\">threetwo</p>"));
  GoTo("Welcome", Before);
  paste();
  EXPECT_THAT(Edited(),
              testing::ContainsRegex("<span style=\"font-family: Georgia; font-size: 16px;[^>]*>two</span>Welcome"));
}

/// White on orange is hard to read, and link blue more so.
TEST_F(TEditorTest, WordsOnAGroundOfTheirOwnKeepTheirColour) {
  Show("<p>text</p>");
  GoTo("text", Behind);
  const std::string button = "background-color: rgb(255, 138, 0); color: rgb(255, 255, 255);";
  // Three texts are white. The first two bring a ground on which white can be read, one as a
  // paragraph and one as a link, and keep it. The third has none and would vanish on a white page,
  // so it becomes black.
  editor.InsertFragment("<p style=\"" + button + "\">Offer</p><p><a href=\"https://e.org/\" style=\"" + button +
                            "\">Order</a></p><p style=\"color: rgb(255, 255, 255);\">unseen</p><p>end</p>",
                        "", false);
  const auto colour = [&](const char *word) {
    GoTo(word);
    return Eval("getComputedStyle(getSelection().anchorNode.parentElement).color").toString().toStdString();
  };
  const std::string white = "rgb(255, 255, 255)";
  EXPECT_EQ(colour("Offer"), white);
  EXPECT_EQ(colour("Order"), white);
  EXPECT_EQ(colour("unseen"), "rgb(0, 0, 0)");
}

TEST_F(TEditorTest, AFieldKeepsItsBraces) {
  Show("<p>Dear {Name}, welcome</p>");
  for (const char *command : {"editor.commands.ToggleBold()", "editor.commands.SetForeColor('#ff0000')",
                              "editor.commands.CreateHyperlink('https://e.org/')"}) {
    // GoTo chooses the name without its braces, as a double click does. The command has to widen
    // the choice, or an element would come between brace and name and the field would no longer be
    // one.
    GoTo("Name");
    Eval(command);
    EXPECT_THAT(Edited(), testing::HasSubstr(">{Name}<")) << command;
    editor.Undo();
  }
  GoTo("Name");
  // The new field brings its own braces. If the old ones stayed, "{{Town}}" would stand there.
  editor.SetSelText("{Town}");
  EXPECT_EQ(Edited(), "<p>Dear {Town}, welcome</p>");
  editor.Undo();
  GoTo("Name");
  // The same is tried with the key, as it needn't take the way of the command.
  Press(Qt::Key_B, Qt::ControlModifier);
  EXPECT_EQ(Edited(), "<p>Dear <b>{Name}</b>, welcome</p>");
}

/// The next message has nothing of the old one, whether it is written or pasted.
TEST_F(TEditorTest, AnEmptiedPageIsEmpty) {
  const std::string source =
      "<html><head><title>Old</title><style>p { color: red }</style></head><body bgcolor=\"#000000\" "
      "style=\"color: white\"><p>one</p><p>two</p></body></html>";
  for (const bool isPasted : {false, true}) {
    Show(source);
    editor.SelectAll();
    if (isPasted) editor.InsertFragment("<p>new</p>", "", false);
    else editor.ClearSelection();
    // The title, the style sheet and the two attributes of the body would be four. None may be
    // left, because a message written next would get the old title, the red paragraphs and the
    // black ground.
    EXPECT_EQ(Eval("document.head.childElementCount + document.body.attributes.length").toInt(), 0) << Edited();
    editor.Undo();
    EXPECT_EQ(Edited(), source);
  }
}

TEST_F(TEditorTest, ATextForAPictureCanBeRead) {
  Show("<table><tr><td style=\"font-size:16px;line-height:24px\"><div style=\"font-size:0;line-height:0\"><img "
       "src=\"a.png\" "
       "width=90 height=30></div></td></tr><tr><td>next</td></tr></table>");
  Eval("editor.pictures.take(document.images[0])");
  Press(Qt::Key_Delete);
  Type("one");
  Press(Qt::Key_Return);
  Type("two");
  // The cell around the picture has letters and lines of size 0, and what is typed there would
  // have them too. Both lines must be read as two, and with the cell's lines of 24px they are at
  // least 48 high.
  EXPECT_EQ(Eval("document.querySelector('td').innerText").toString(), "one\ntwo");
  EXPECT_GE(Eval("document.querySelector('td').offsetHeight").toInt(), 48);
}

TEST_F(TEditorTest, ANewLineLeavesAButton) {
  const std::string button = "<table><tr><td bgcolor=\"#000080\"><a href=\"https://e.org/\" "
                             "style=\"display:inline-block;color:white\">Buy now</a></td></tr></table>";
  Show("<table><tr><td style=\"color:red\">" + button + "</td></tr></table>");
  GoTo("now", Behind);
  // Return at the end of a button opens a line below its box, in the outer cell, and takes the red
  // from there and not the button's white. The button itself comes out unchanged.
  Press(Qt::Key_Return);
  Type("below");
  EXPECT_THAT(Edited(),
              testing::AllOf(testing::HasSubstr(button), testing::HasSubstr("color: rgb(255, 0, 0);\">below</div>")));
  GoTo("now", Before);
  // In the middle of the words the same key breaks the line inside the link.
  Press(Qt::Key_Return);
  EXPECT_THAT(Edited(), testing::HasSubstr("Buy <br>now</a>"));
}

TEST_F(TEditorTest, EnterDeletesNothingThatIsChosen) {
  const std::string button = "<table><tr><td bgcolor=\"#000080\"><a href=\"https://e.org/\" "
                             "style=\"display:inline-block;color:white\">Buy now</a></td></tr></table>",
                    picture = "<img src=\"a.png\" width=\"50\" height=\"50\">";
  // chosen is a script that gives the element, and after the text of the page once "below" has
  // been typed. A link or a picture that is chosen could be replaced by Return as any selection
  // is, but it has to stay.
  const struct {
    std::string html;
    const char *chosen, *after;
  } cases[] = {
      {"<table><tr><td>" + button + "</td></tr></table>", "document.links[0]", "Buy now\nbelow"},
      {"<p>See <a href=\"https://e.org/\">here</a></p>", "document.links[0]", "See here\n\nbelow"},
      {"<table><tr><td style=\"font-size:0\">" + picture + "</td></tr></table>", "document.images[0]", "below"},
      {"<p>" + picture + "</p><p>text</p>", "document.images[0]", "below\n\ntext"},
      {"<p>one " + picture + "</p>", "document.images[0]", "one \n\nbelow"},
  };
  for (const auto &[html, chosen, after] : cases) {
    Show(html);
    // SelectElement goes by a number that the page gives out, so it is asked for first.
    const std::string number = "editor.describe(" + std::string(chosen) + ").id";
    editor.SelectElement(Eval(number.c_str()).toInt());
    Press(Qt::Key_Return);
    Type("below");
    EXPECT_EQ(Eval("document.body.innerText.trim()").toString().toStdString(), after) << html;
    EXPECT_EQ(Eval("document.links.length + document.images.length").toInt(), 1) << Edited();
    // How many steps Return and the letters make differs from case to case. Undo is therefore
    // called until the source is there, and the limit of eight ends the loop if it never comes.
    for (int step = 0; step < 8 && Edited() != html; ++step) editor.Undo();
    EXPECT_EQ(Edited(), html);
  }
}

/// What one changes in the other view is a step like those before it.
TEST_F(TEditorTest, AChangedSourceCanBeTakenBack) {
  const std::string first = "<!DOCTYPE html>\n<p CLASS=old>text</p>",
                    second = "<!DOCTYPE html>\n<P class=new>text more</P><hr>";
  Show(first);
  GoTo("text", Behind);
  Type("X");
  EXPECT_EQ(Edited(), "<!DOCTYPE html>\n<p CLASS=old>textX</p>");
  // The new source comes in as one step behind the typed "X". Its capital letters and its missing
  // quotes have to be kept, so it can't be made from the page alone.
  editor.ChangeSource(second);
  EXPECT_EQ(Edited(), second);
  GoTo("more", Behind);
  Type("Y");
  EXPECT_EQ(Edited(), "<!DOCTYPE html>\n<P class=new>text moreY</P><hr>");
  // The way back leads over "Y", then over the whole change of the source, then over "X". It shows
  // that typing before and after the change lies in the same chain.
  const std::string steps[] = {second, "<!DOCTYPE html>\n<p CLASS=old>textX</p>", first};
  for (const std::string &step : steps) {
    editor.Undo();
    EXPECT_EQ(Edited(), step);
  }
  for (int i = 0; i < 3; ++i) editor.Redo();
  EXPECT_EQ(Edited(), "<!DOCTYPE html>\n<P class=new>text moreY</P><hr>");
}

/// The engine draws pages of another kind otherwise, and a page keeps its kind.
TEST_F(TEditorTest, APageOfAnotherKindCanBeTakenBack) {
  // The document type decides by which rules a browser draws a page, and it can't be changed in a
  // loaded one. Undo over this step therefore means loading the other page, and each page has
  // steps of its own.
  const std::string first = "<p>text</p>", second = "<!DOCTYPE html>\n<p>page</p>";
  const auto shows = [&](const std::string &source, bool canUndo, bool canRedo) {
    return WaitUntil([&] {
      if (editor.Busy() || Edited() != source) return false;
      // Asks the page for its present state, which arrives later. As the whole condition is tried
      // again and again, a later round sees the answer.
      editor.WithState([] {});
      return editor.State().CanUndo == canUndo && editor.State().CanRedo == canRedo;
    });
  };
  Show(first);
  editor.ChangeSource(second);
  ASSERT_TRUE(shows(second, true, false));
  GoTo("page", Behind);
  Type("X");
  std::string told;
  QObject::connect(&editor, &Editor::SourceChanged, [&](const std::string &source) { told = source; });
  editor.Undo();
  EXPECT_TRUE(shows(second, true, true));
  editor.Undo();
  EXPECT_TRUE(shows(first, false, true));
  // Whoever shows the source elsewhere has to hear which one is there now, though it was Undo and
  // not a new SetSource that changed the page.
  EXPECT_EQ(told, first);
  editor.Redo();
  EXPECT_TRUE(shows(second, true, true));
  editor.Redo();
  EXPECT_TRUE(shows("<!DOCTYPE html>\n<p>pageX</p>", true, false)) << "what was written there comes back as well";
  Press(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_TRUE(shows(second, true, true));
  Press(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_TRUE(shows(first, false, true));
  GoTo("text", Behind);
  // A letter typed after going back usually ends all that could be redone, so CanRedo is false
  // here. When the letter is undone, the way forward has to be open again.
  Type("Y");
  EXPECT_TRUE(shows("<p>textY</p>", true, false));
  editor.Undo();
  EXPECT_TRUE(shows(first, true, true));
  editor.Undo();
  EXPECT_TRUE(shows("<!DOCTYPE html>\n<p>pageX</p>", true, true)) << "a letter took nothing away for good";
}

/// Columns share their table anew when one of them is asked for more.
TEST_F(TEditorTest, APictureGetsTheWidthOfItsColumn) {
  Show("<table width=520><tr><td width=248 style=\"width:248px;padding:22px\">one</td><td width=248 "
       "style=\"width:248px;padding:22px\">two</td></tr></table>");
  GoTo("one");
  // The table has 520 for two columns, so each gets about 260, less 44 for its padding. A picture
  // that may be 560 wide has to be given that room of somewhat more than 200 and not the wider one
  // that the column would take if it were asked for more.
  EXPECT_GE(Eval("editor.roomAtCaret(560)").toInt(), 200);
}

TEST_F(TEditorTest, TabGoesFromCellToCell) {
  Show("<table><tr><td>one</td><td>two</td></tr></table>");
  GoTo("one", Behind);
  Press(Qt::Key_Tab);
  Type("x");
  Press(Qt::Key_Tab);
  Type("y");
  Press(Qt::Key_Backtab, Qt::ShiftModifier);
  Type("z");
  // Tab chooses "two", and "x" replaces it. Behind the last cell Tab adds a row, where "y" goes
  // into the first cell. Shift+Tab goes back and chooses "x", which "z" replaces. The second new
  // cell is empty.
  EXPECT_EQ(Eval("[...document.querySelectorAll('td')].map(cell => cell.textContent.trim()).join()").toString(),
            "one,z,y,");
}

TEST_F(TEditorTest, TypingIsTakenBackInSteps) {
  Show("<p>text</p>");
  GoTo("text", Behind);
  Type(" more");
  Press(Qt::Key_Return);
  Type("line");
  Press(Qt::Key_Backspace);
  // Deleting, writing a line, Return and writing " more" are four steps, each taken back by
  // itself. Letters typed in a row go together, so "line" doesn't take four.
  const char *steps[] = {"<p>text more</p>\n<p>line</p>", "<p>text more</p>\n<p><br></p>", "<p>text more</p>",
                         "<p>text</p>"};
  for (const char *step : steps) {
    Press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(Edited(), step);
  }
  for (int i = 0; i < 4; ++i) Press(Qt::Key_Z, Qt::ControlModifier | Qt::ShiftModifier);
  EXPECT_EQ(Edited(), "<p>text more</p>\n<p>lin</p>");
}

TEST_F(TEditorTest, InputMethodsAndEmojiArrive) {
  Show("<p>text</p>");
  GoTo("text", Behind);
  // The sign needs more than one unit of text and has no key of its own, so the event has key 0
  // and carries the text. Press couldn't send it.
  QKeyEvent emoji(QEvent::KeyPress, 0, {}, "🎈");
  QApplication::sendEvent(editor.focusProxy(), &emoji);
  QInputMethodEvent composing("かん", {}), done;
  done.setCommitString("漢");
  QApplication::sendEvent(editor.focusProxy(), &composing);
  QApplication::sendEvent(editor.focusProxy(), &done);
  EXPECT_TRUE(WaitUntil([&] { return Edited() == "<p>text🎈漢</p>"; }, 5000)) << Edited();
  // Both signs came without a pause or another command between them and are taken back in one
  // step.
  editor.Undo();
  EXPECT_EQ(Edited(), "<p>text</p>");
}

TEST_F(TEditorTest, ComposedLettersComeIntoTheLink) {
  const auto compose = [this](const char *before, const char *text) {
    QInputMethodEvent composing(before, {}), done;
    done.setCommitString(text);
    QApplication::sendEvent(editor.focusProxy(), &composing);
    QApplication::sendEvent(editor.focusProxy(), &done);
  };
  // A link shown as a block and one within the text are treated differently elsewhere, but
  // composed letters have to come into both.
  for (const char *style : {"", " style=\"display:inline-block\""}) {
    const auto page = [&](const char *text) {
      return std::string("<p>See <a href=\"https://e.org/\"") + style + ">" + text + "</a></p>";
    };
    Show(page("here"));
    GoTo("here");
    // The first letter replaces the chosen text of the link, which is empty for a moment while the
    // letter is composed. The link has to live through that.
    compose("^", "ê");
    EXPECT_TRUE(WaitUntil([&] { return Edited() == page("ê"); }, 3000)) << Edited();
    Type("t");
    compose("´", "é");
    EXPECT_TRUE(WaitUntil([&] { return Edited() == page("êté"); }, 3000)) << Edited();
    Type("s");
    EXPECT_EQ(Edited(), page("êtés"));
    GoTo("êtés");
    // A composition that ends with nothing was given up. The chosen text has to come back as it
    // was, though the engine had already taken it away.
    compose("^", "");
    EXPECT_TRUE(WaitUntil([&] { return Edited() == page("êtés"); }, 3000)) << Edited();
  }
}

TEST_F(TEditorTest, ADeletedSectionLeavesNoBand) {
  const auto page = [](const std::string &section) {
    return "<table><tr><td>Above</td></tr>" + section + "<tr><td>Below</td></tr></table>";
  };
  const auto remove = [&](const std::string &section, const char *first, const char *last) {
    Show(page(section));
    GoTo(last);
    // The first word is looked up after the last one, and the end of the selection is kept. The 4
    // tells the walker to visit texts alone. Both places of the word in the script are filled by
    // the same argument.
    Eval(QString(
             "(() => { const s = getSelection(), n = s.focusNode, o = s.focusOffset; const w = "
             "document.createTreeWalker(document.body, 4); for (let t; t = w.nextNode();) if (t.data.includes('%1')) "
             "return s.setBaseAndExtent(t, t.data.indexOf('%1'), n, o) })()")
             .arg(first));
    Press(Qt::Key_Delete);
  };
  const std::string lines = "<tr><td bgcolor=\"#ffcc00\"><p>Offer</p><p>Today</p></td></tr>",
                    line = "<tr><td bgcolor=\"#ffcc00\">Offer</td></tr>",
                    cells = "<tr bgcolor=\"#ffcc00\"><td>Offer</td><td>5</td></tr>";
  // The section holds two lines and both are chosen, so one Delete takes its whole row. Without
  // this an empty yellow band would stay between "Above" and "Below".
  remove(lines, "Offer", "Today");
  EXPECT_EQ(Edited(), page(""));
  editor.Undo();
  EXPECT_EQ(Edited(), page(lines));
  remove(line, "Offer", "Offer");
  Type("New");
  EXPECT_EQ(Edited(), page("<tr><td bgcolor=\"#ffcc00\">New</td></tr>")) << "one line is often written anew";
  // With a single line the first Delete empties the cell and leaves it for another text. The
  // second one says that the section itself is meant.
  remove(line, "Offer", "Offer");
  Press(Qt::Key_Delete);
  EXPECT_EQ(Edited(), page(""));
  Show(page(line));
  GoTo("Offer", Behind);
  // Five presses take the letters of "Offer", and two more follow. The three cells must still be
  // there, so a key that is pressed too often doesn't remove the section.
  for (int i = 0; i < 7; ++i) Press(Qt::Key_Backspace);
  EXPECT_EQ(Eval("document.querySelectorAll('td').length").toInt(), 3)
      << "one letter after the other, and once too often";
  remove(cells, "Offer", "Offer");
  // The row has a second cell with "5" in it. It must not go with the emptied one, so all four
  // cells are left.
  Press(Qt::Key_Backspace);
  EXPECT_EQ(Eval("document.querySelectorAll('td').length").toInt(), 4);
}

TEST_F(TEditorTest, ATypedAddressBecomesALink) {
  const auto type = [&](const char *text) {
    Show("<p>See</p>");
    GoTo("See", Behind);
    Type(text);
    return Edited();
  };
  const auto link = [](const std::string &address, const std::string &text) {
    return "<a href=\"" + address + "\">" + text + "</a>";
  };
  EXPECT_EQ(type(" https://e.org/new?a=1&b "),
            "<p>See " + link("https://e.org/new?a=1&amp;b", "https://e.org/new?a=1&amp;b") + "&nbsp;</p>");
  // The link is a step of its own behind the typed text. Whoever doesn't want it takes it back
  // alone and keeps the address with its blank.
  Press(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_EQ(Edited(), "<p>See https://e.org/new?a=1&amp;b&nbsp;</p>");
  // The address still stands there, but the next blank must not make a link of it again after it
  // was refused.
  Type("x ");
  EXPECT_EQ(Eval("document.links.length").toInt(), 0);
  EXPECT_EQ(type(" (www.e.org). x"), "<p>See (" + link("https://www.e.org", "www.e.org") + "). x</p>");
  for (const char *other :
       {" www. ", " https:// ", " {https://e.org ", " https://e.org/{First name} ", " me@www.e.org ", " awww.e.org "}) {
    type(other);
    EXPECT_EQ(Eval("document.links.length").toInt(), 0) << other;
  }
  type(" www.e.org");
  Press(Qt::Key_Return);
  Type("x");
  EXPECT_EQ(Edited(), "<p>See " + link("https://www.e.org", "www.e.org") + "</p>\n<p>x</p>");
  Press(Qt::Key_Z, Qt::ControlModifier);
  // The first step takes "x" back and the second one the link, while the new line of Return is
  // still there.
  Press(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_EQ(Edited(), "<p>See www.e.org</p>\n<p><br></p>");
  Show("<p>See <a href=\"https://e.org/\">www.e.orghere</a></p>");
  GoTo("www.e.org", Behind);
  // The caret is inside a link that has another address. A blank typed there must not put a link
  // into the link.
  Type(" ");
  EXPECT_EQ(Edited(), "<p>See <a href=\"https://e.org/\">www.e.org here</a></p>");
}

TEST_F(TEditorTest, TheKeyOfLinksDeletesNothing) {
  Show("<p>text</p>");
  GoTo("text", Before);
  // The caret stands before the word, where a key that deletes up to the end of the line would
  // take all of it.
  Press(Qt::Key_K, Qt::ControlModifier);
  EXPECT_EQ(Edited(), "<p>text</p>");
}

TEST_F(TEditorTest, PicturesAreResizedByTheirCorners) {
  Show("<body style='margin:0'><img style='display:block' width=100 height=50 alt=x>");
  QTest::qWait(100); // until it is painted
  QWidget &page = *editor.focusProxy();
  EXPECT_TRUE(WaitUntil([&] {
    // Clicks are lost until the page is painted and ready, so the click is tried again until the
    // editor says that a picture is chosen.
    QTest::mouseClick(&page, Qt::LeftButton, {}, QPoint(40, 20));
    QTest::qWait(50);
    return editor.State().IsImageSelected;
  }));
  QSize told;
  QObject::connect(&editor, &Editor::ImageResized, [&](int, int width, int height) { told = {width, height}; });
  // The corner of the picture lies at 100, 50. It is dragged 100 to the right but only 10 down.
  // The height has to follow the width, so twice the width gives 200 by 100 and not 200 by 60.
  QTest::mousePress(&page, Qt::LeftButton, {}, QPoint(100, 50));
  QTest::mouseMove(&page, QPoint(150, 60));
  QTest::mouseMove(&page, QPoint(200, 60));
  QTest::mouseRelease(&page, Qt::LeftButton, {}, QPoint(200, 60));
  EXPECT_TRUE(WaitUntil([&] { return told == QSize(200, 100); }, 5000)) << told.width();
  EXPECT_THAT(Edited(), testing::HasSubstr("width=\"200\" height=\"100\""));
  editor.Undo();
  EXPECT_THAT(Edited(), testing::HasSubstr("width=100 height=50"));
}

TEST_F(TEditorTest, AWidePictureFitsOnPhones) {
  // The picture is in the page itself and its size is known, 800 by 400, so the test needs no file
  // and no network.
  const std::string picture = "src=\"data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='800' "
                              "height='400'/%3E\"";
  const auto widths = [&](const std::string &source) {
    Show(source);
    EXPECT_TRUE(WaitUntil([&] { return Eval("document.images[0].naturalWidth").toInt() == 800; }));
    Eval("editor.pictures.setSize(document.images[0], 400, 200)");
    const int shown = Eval("document.images[0].offsetWidth").toInt();
    // The body is made as narrow as a phone after the size has been set. The picture must then
    // shrink from 400 to 320 instead of keeping its width.
    Eval("document.body.style.width = '320px'");
    const int onPhone = Eval("document.images[0].offsetWidth").toInt();
    return std::pair(shown, onPhone);
  };
  const auto page = [&](const std::string &attributes) {
    return "<body style=\"margin:0\"><table cellspacing=\"0\" cellpadding=\"0\" style=\"width:100%\"><tr><td><img " +
           picture + attributes + "></td></tr></table>";
  };
  // The first picture holds its width in three ways, and min-width of 48px or a largest width of
  // 48px would each defeat the new size if one were forgotten. The second has plain attributes.
  EXPECT_EQ(widths(page(" style=\"display:block;width:48px;max-width:48px;min-width:48px\"")), std::pair(400, 320));
  EXPECT_EQ(widths(page(" width=\"48\" height=\"24\"")), std::pair(400, 320));
}

/// The message's own HTML tries all it can.
TEST_F(TEditorTest, IsShutIn) {
  QTcpServer site;
  ASSERT_TRUE(site.listen(QHostAddress::LocalHost));
  int requests = 0;
  // A single connection is enough to count, whatever the page asks for. The server runs on this
  // computer, so the test doesn't need the web.
  QObject::connect(&site, &QTcpServer::newConnection, [&] { ++requests; });
  const TTemporaryFolder disk;
  WriteFile(disk / "secret.svg", "<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>");
  const std::string web = "http://127.0.0.1:" + std::to_string(site.serverPort());
  // Nearly each kind of element that can fetch or run something has its own letter in the address.
  // The file lies on the disk and could be shown, so its width tells whether the page has read it.
  // The line for the console has the form of a message that asks for a paste.
  Show("<meta http-equiv=refresh content='0;url=" + web + "/m'><script src=" + web +
       "/s></script>"
       "<script>document.title = 'ran'; console.log('\\u0001[\"paste\",1,1]')</script>"
       "<img src='" +
       web + "/i' onerror=\"document.title='ran'\"><img id=file src='file://" + disk / "secret.svg" +
       "'>"
       "<iframe src='" +
       web + "/f'></iframe><iframe src='file://" + disk / "secret.svg" +
       "'></iframe>"
       "<link rel=stylesheet href='" +
       web + "/l'><link rel=prefetch href='" + web + "/p'><body background='" + web +
       "/b'>"
       "<object data='" +
       web + "/o'></object><video src='" + web + "/v'></video><form action='" + web +
       "/a'><input type=submit id=go></form>"
       "<p style='background:url(" +
       web + "/u)'>text");
  bool pasted = false;
  QObject::connect(&editor, &Editor::PasteWanted, [&] { pasted = true; });
  Eval("document.getElementById('go').click()");
  // Requests and scripts may come late, so half a second passes before the counting.
  QTest::qWait(500);
  EXPECT_EQ(requests, 0);
  EXPECT_EQ(Eval("document.title").toString(), "");
  EXPECT_EQ(Eval("document.getElementById('file').naturalWidth").toInt(), 0);
  EXPECT_FALSE(pasted);
  EXPECT_EQ(Eval("document.body.textContent.trim()").toString(), "text");
}

/// What was copied may be a password.
TEST_F(TEditorTest, TheMiddleButtonInsertsWhatIsMarked) {
  Show("<p>text");
  std::vector<Pasted> pasted;
  QObject::connect(&editor, &Editor::PasteWanted, [&](Pasted what) { pasted.push_back(what); });
  const auto paste = [](const QString &before) {
    return "document.body.dispatchEvent(" + before + "); document.body.dispatchEvent(new ClipboardEvent('paste'));";
  };
  // Each paste follows the event by which a browser would have come to it. Button 1 is the middle
  // one and means the marked text, button 2 opens the menu and means the clipboard. Ctrl+Shift+V
  // asks for its text alone, and Ctrl+V for all of it.
  Eval(paste("new MouseEvent('mousedown', {button: 1, bubbles: true})") +
       paste("new MouseEvent('mousedown', {button: 2, bubbles: true})") +
       paste("new KeyboardEvent('keydown', {key: 'V', ctrlKey: true, shiftKey: true, bubbles: true})") +
       paste("new KeyboardEvent('keydown', {key: 'v', ctrlKey: true, bubbles: true})"));
  ASSERT_TRUE(WaitUntil([&] { return pasted.size() == 4; }));
  EXPECT_THAT(pasted,
              testing::ElementsAre(Pasted::Marked, Pasted::Clipboard, Pasted::ClipboardText, Pasted::Clipboard));
}

TEST_F(TEditorTest, CopiedAndDraggedLinksKeepTheirAddresses) {
  const QString links = "<a href=\"http://YourUnsubscribeLink\">no</a> <a href=\"{Site}\">site</a> "
                        "<a href=\"https://shop.example/{City}/?n={Name}&amp;x=1\">shop</a> <a href=\"#top\">top</a>";
  Show("<p>" + links.toStdString() + "</p>");
  // The engine writes a dragged link with its full address, which the script imitates by setting
  // href to link.href. When the drop is reported, the address from before the drag has to be put
  // back.
  const QVariant dragged = Eval(R"((() => {
        const link = document.links[1];
        link.dispatchEvent(new DragEvent('dragstart', {bubbles: true}));
        link.setAttribute('href', link.href);
        link.dispatchEvent(new InputEvent('input', {inputType: 'insertFromDrop', bubbles: true}));
        return link.getAttribute('href');
      })())");
  EXPECT_EQ(dragged.toString(), "{Site}");

  if (QGuiApplication::platformName() == "offscreen") return; // it has no clipboard of its own
  Eval("document.execCommand('selectAll')");
  editor.page()->triggerAction(QWebEnginePage::Copy);
  const auto copied = [] {
    const QMimeData *data = QApplication::clipboard()->mimeData();
    return data ? data->html() : QString();
  };
  EXPECT_TRUE(WaitUntil([&] { return copied().contains("href=\"{Site}\""); }, 5000)) << copied().toStdString();
  // Fields in braces, capital letters in the host and a mere anchor are all things that a browser
  // changes when it resolves an address. The copy has to hold them as they are in the source.
  for (const char *address : {"http://YourUnsubscribeLink", "https://shop.example/{City}/?n={Name}&amp;x=1", "#top"})
    EXPECT_TRUE(copied().contains("href=\"" + QString(address) + "\"")) << address << "\n" << copied().toStdString();
}

TEST_F(TEditorTest, PicturesOfTheWebComeFromTheirCopies) {
  const TTemporaryFolder disk;
  const std::string source = "<img src=\"https://e.org/a%20b.png?x=1&amp;y=%C3%A9\"><p>text</p>";
  std::string asked;
  // The comma first notes the address and then gives the file's place. The address has to arrive
  // as one would ask for it, with & for &amp; and its percent signs untouched.
  editor.ObjectFile = [&](const std::string &address) { return asked = address, disk / "copy"; };
  Show(source);
  EXPECT_TRUE(WaitUntil([&] { return !asked.empty(); }, 5000));
  EXPECT_EQ(asked, "https://e.org/a%20b.png?x=1&y=%C3%A9");
  QImage picture(7, 5, QImage::Format_RGB32);
  ASSERT_TRUE(picture.save(QString::fromStdString(disk / "copy"), "PNG"));
  // At the first request there was no file. Once it is there, the page has to be told to look
  // again, and this must leave neither a trace in the source nor a step for Undo.
  editor.ShowFetched();
  EXPECT_TRUE(WaitUntil([&] { return Eval("document.images[0].naturalWidth").toInt() == 7; }, 5000));
  EXPECT_EQ(Edited(), source);
  EXPECT_FALSE(editor.State().CanUndo);
  GoTo("text");
  editor.SetSelText("t");
  EXPECT_EQ(Edited(), "<img src=\"https://e.org/a%20b.png?x=1&amp;y=%C3%A9\"><p>t</p>");
  editor.InsertHTML("<img alt=new src=\"https://e.org/it's.png?a=1&amp;b=2\">");
  EXPECT_TRUE(WaitUntil([&] { return Eval("document.images[1].naturalWidth").toInt() == 7; }, 5000));
  EXPECT_EQ(asked, "https://e.org/it's.png?a=1&b=2");
  EXPECT_THAT(Edited(), testing::HasSubstr("src=\"https://e.org/it's.png?a=1&amp;b=2\""));
  Eval("getSelection().selectAllChildren(document.body)");
  // The commands before changed other parts, whose neighbours could be copied from the source.
  // Here the picture itself goes into a list and its HTML is made anew from the page, which must
  // not give away the address of the copy.
  editor.ToggleBullets(); // written anew
  EXPECT_THAT(Edited(), testing::HasSubstr("src=\"https://e.org/a%20b.png?x=1&amp;y=%C3%A9\""));
}

TEST_F(TEditorTest, FindsForwardAndBackward) {
  Show("<p>a word, another <b>wo</b>rd, last word</p>");
  const auto find = [&](bool fromStart, bool backward) {
    std::optional<bool> found;
    editor.Find("WORD", fromStart, backward, [&](bool is) { found = is; });
    WaitUntil([&] { return found.has_value(); });
    // The place of a find is the number of letters before it. "a word, another word, last word"
    // has the word at 2, 16 and 27, and the second one lies in two elements.
    return *found ? Eval("(() => { const r = document.createRange(), s = getSelection().getRangeAt(0); "
                         "r.setStart(document.body, 0); r.setEnd(s.startContainer, s.startOffset); return "
                         "r.toString().length })()")
                        .toInt()
                  : -1;
  };
  EXPECT_EQ(find(true, false), 2);
  EXPECT_EQ(find(false, false), 16);
  EXPECT_EQ(find(false, false), 27);
  // Nothing follows the last one, and the search doesn't begin again at the top. The selection
  // stays at 27, so the search backward finds 16.
  EXPECT_EQ(find(false, false), -1);
  EXPECT_EQ(find(false, true), 16);
}

class Pasting : public TEditorTest {
protected:
  // The folder of the campaign has to exist before pictures can be put below it.
  Pasting() { ForcePath(disk / "Spring/"); }
  // Loads a page with one paragraph, pastes behind its text and gives the source. The page is new
  // each time, so several copies can be tried one after the other.
  std::string Paste(const QMimeData &data) {
    Show("<p>text</p>");
    editor.SourceOptions = {.IndentSource = false, .AddNbsp = false};
    GoTo("text", Behind);
    TIncludedPictures pictures(disk / "Spring/");
    pictures.Draw = PixelsOfDrawing;
    // While mayTake is empty there is nobody to ask, which is a case of its own for pictures from
    // the disk.
    pictures.MayTake = mayTake;
    PasteInto(editor, data, pictures, false);
    return Edited();
  }
  std::function<std::optional<bool>(const std::vector<std::string> &files)> mayTake;
  TTemporaryFolder disk;
};

TEST_F(Pasting, TakesWhatProgramsOffer) {
  QMimeData html, image, file, text;
  html.setHtml("<style>p.x { color: red }</style><p class=x>styled</p><script>1</script>");
  EXPECT_THAT(Paste(html),
              testing::AllOf(testing::HasSubstr("color: red"), testing::HasSubstr("styled"),
                             testing::Not(testing::HasSubstr("class")), testing::Not(testing::HasSubstr("script"))));
  // A spreadsheet marks the copied part inside the table, so the marks cut the <table> off. The
  // rows need a table again, the class becomes a style, and the property that starts with "mso-"
  // goes.
  html.setHtml("<style>.xl65 { color: red; mso-x: 1 }</style><table border=0 style='border-collapse:collapse'>"
               "<!--StartFragment--><col width=64><tr height=20><td class=xl65>Anne</td><td>12</td></tr>"
               "<!--EndFragment--></table>");
  EXPECT_THAT(Paste(html), testing::HasSubstr("<tr height=\"20\"><td style=\"color: red;\">Anne</td><td>12</td></tr>"));
  html.setHtml(
      "<style>p { background: transparent }</style><p style='line-height:100%;background:transparent'>one</p>");
  EXPECT_THAT(Paste(html), testing::AllOf(testing::HasSubstr("one"), testing::Not(testing::HasSubstr("background"))));
  // Addresses in styles would load something when the letter is opened or name a file on this
  // computer. They come in plain form, with an escaped letter in "url", and two in a list. The
  // colour and the words beside them stay.
  html.setHtml(
      "<style>p { color: red; background: url(file:///home/a.png) } b { background: u\\72l(a.png) }</style><p>one<b>two"
      "</b><i style='background:url(https://e.org/a),url(file:///home/a)'>three</i>");
  EXPECT_THAT(Paste(html), testing::AllOf(testing::HasSubstr("color: red"), testing::HasSubstr("three"),
                                          testing::Not(testing::HasSubstr("url("))));
  QImage picture(4, 3, QImage::Format_RGB32);
  picture.fill(Qt::red);
  image.setImageData(picture);
  const std::string included = FileUrl(disk / "Spring/Html/Included/");
  EXPECT_THAT(Paste(image), testing::HasSubstr("<img src=\"" + included + "image.png\""));
  // A program may offer a picture and HTML at once. If the HTML is nothing but that picture, its
  // pixels are kept as a file. A GIF might move, which pixels can't, and with words around the
  // picture the HTML is wanted, so both keep the address.
  for (const auto &[copied, address] :
       {std::pair("<img src='http://wiki/logo.png' alt='Logo'/>", included + "image.png"),
        {"<img src='http://wiki/moves.gif'/>", "http://wiki/moves.gif"},
        {"<p>See <img src='http://wiki/logo.png'></p>", "http://wiki/logo.png"}}) {
    image.setHtml(QString("<meta charset='utf-8'>") + copied);
    EXPECT_THAT(Paste(image), testing::HasSubstr("<img src=\"" + address + "\"")) << copied;
  }
  ASSERT_TRUE(picture.save(QString::fromStdString(disk / "my photo.png")));
  file.setUrls({QUrl::fromLocalFile(QString::fromStdString(disk / "my photo.png"))});
  EXPECT_THAT(Paste(file), testing::HasSubstr("<img src=\"" + included + "my%20photo.png\""));
  text.setText("a < b\n{City}");
  EXPECT_THAT(Paste(text), testing::HasSubstr("<p>texta &lt; b</p><p>{City}</p>"));
  // An empty line becomes a paragraph with <br>, so that it has a height. Of two blanks one must
  // be a no-break space to be seen, and both kinds of line end count alike.
  text.setText("a\n\nb  c\r\nd");
  EXPECT_THAT(Paste(text), testing::HasSubstr("<p>texta</p><p><br></p><p>b&nbsp; c</p><p>d</p>"));
  QMimeData other;
  other.setUrls({QUrl("file:///home/ann/prices.txt")});
  other.setText("/home/ann/prices.txt");
  EXPECT_EQ(Paste(other), "<p>text</p>") << "readers have no use for a place on this computer";
  QMimeData chat, menu;
  // With this style line breaks and double blanks are seen, but the style doesn't come along. They
  // are turned into <br> and no-break spaces.
  chat.setHtml("<div style=\"white-space: pre-wrap;\">Hello,\nMon:  closed\n\n<b>Bye</b></div>");
  EXPECT_THAT(Paste(chat), testing::HasSubstr("Hello,</p><div>Mon:&nbsp; closed<br><br><b>Bye</b>"));
  // The two words are set apart by the layout alone, with no blank in the text. Without the layout
  // they would run together, so one is put in.
  menu.setHtml("<div style=\"display: flex;\"><span>Soup</span><span>8 €</span></div>");
  EXPECT_THAT(Paste(menu), testing::HasSubstr("Soup 8 €"));
}

/// Many mail programs show none.
TEST_F(Pasting, DrawingsBecomePictures) {
  const auto drawing = [](const QByteArray &inside) {
    return "<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"40\" height=\"30\">" + inside + "</svg>";
  };
  const auto pasted = [&](const QByteArray &inside) {
    QMimeData data;
    // The drawing lies in the address itself. It is drawn once with PixelsOfDrawing, which Paste
    // sets, and saved as a picture of the campaign.
    data.setHtml("<p>See <img alt=\"our logo\" src=\"data:image/svg+xml;base64," + drawing(inside).toBase64() +
                 "\"></p>");
    return Paste(data);
  };
  EXPECT_THAT(pasted("<rect width=\"40\" height=\"30\" fill=\"red\"/>"), testing::HasSubstr("Included/image.png\""));
  const QImage made(QString::fromStdString(disk / "Spring/Html/Included/image.png"));
  // The size comes from the drawing, and the middle pixel at 20, 15 shows that it has really been
  // drawn and isn't empty.
  EXPECT_EQ(made.size(), QSize(40, 30));
  EXPECT_EQ(made.pixelColor(20, 15), QColor(Qt::red));
  // A drawing that names a file on the disk isn't drawn. Its words for the picture stand in its
  // place, so the sentence can still be read.
  EXPECT_THAT(pasted("<image href=\"file:///home/ann/passport.png\" width=\"9\" height=\"9\"/>"),
              testing::AllOf(testing::HasSubstr("See our logo"), testing::Not(testing::HasSubstr("<img"))));
}

TEST_F(Pasting, APageOnTheDiskBringsItsPictures) {
  ForcePath(disk / "Saved page/files/");
  QImage picture(4, 3, QImage::Format_RGB32);
  picture.fill(Qt::red);
  for (const char *file : {"Saved page/files/a b.png", "photo.png"})
    ASSERT_TRUE(picture.save(QString::fromStdString(disk / file)));
  const QByteArray page = QByteArray::fromStdString(FileUrl(disk / "Saved page/news.html"));
  QMimeData copied;
  // The first picture lies in a folder beside the page, the second one above the page's own
  // folder. Only the first may be taken as a part of it.
  copied.setHtml("<p><img src=\"files/a%20b.png\"><img src=\"../photo.png\">news</p>");
  // Without the page's address there is nothing from which the names could be followed to a file,
  // and the pictures are left out.
  EXPECT_THAT(Paste(copied), testing::Not(testing::HasSubstr("<img"))) << "of the web";
  copied.setData("chromium/x-source-url", page);
  const auto isTaken = testing::AllOf(testing::HasSubstr(FileUrl(disk / "Spring/Html/Included/a b.png")),
                                      testing::Not(testing::HasSubstr("photo")));
  EXPECT_THAT(Paste(copied), isTaken);
  const QString wide = QString::fromUtf8(page);
  copied.removeFormat("chromium/x-source-url");
  // The second browser family gives the address in units of two bytes each, so the length in bytes
  // is twice the number of units.
  copied.setData("text/x-moz-url-priv", QByteArray(reinterpret_cast<const char *>(wide.utf16()), wide.size() * 2));
  EXPECT_THAT(Paste(copied), isTaken);
}

/// Whoever wrote the page guesses at the names of files.
TEST_F(Pasting, WhatLiesBesideAPageByChanceIsAskedAbout) {
  ForcePath(disk / "Downloads/");
  QImage picture(40, 30, QImage::Format_RGB32);
  picture.fill(Qt::red);
  for (const char *file : {"passport.png", "logo.png", "salary.png"})
    ASSERT_TRUE(picture.save(QString::fromStdString(disk / "Downloads/" + file)));
  // Two of the pictures can be seen, one of them at 3 by 3 pixels. The other two lie in blocks
  // that hide them, one by its opacity and one by its height.
  const std::string html = "<p>news<img src=\"logo.png\"><img src=\"passport.png\" width=3 height=3></p>"
                           "<p style=\"opacity:0\"><img src=\"salary.png\"></p>"
                           "<div style=\"height: 0; overflow: hidden\"><img src=\"salary.png\"></div>";
  QMimeData copied;
  copied.setHtml(QString::fromStdString(html));
  copied.setData("chromium/x-source-url", QByteArray::fromStdString(FileUrl(disk / "Downloads/news.html")));
  // Nobody can be asked yet, so the words come alone, and no file may have been copied to the
  // campaign.
  EXPECT_THAT(Paste(copied), testing::AllOf(testing::HasSubstr("news"), testing::Not(testing::HasSubstr("<img"))));
  EXPECT_THAT(GetFiles(disk / "Spring/Html/Included/", "*"), testing::IsEmpty());

  std::vector<std::string> asked;
  std::optional<bool> answer;
  // The answer is empty at first, which means that the person has left the question. Then not even
  // the words are pasted. The hidden picture isn't asked about and isn't taken later either, even
  // after a yes.
  mayTake = [&](const std::vector<std::string> &files) {
    for (const std::string &file : files) asked.push_back(FileNameOf(file));
    return answer;
  };
  EXPECT_THAT(Paste(copied), testing::Not(testing::HasSubstr("news"))) << "the person leaves";
  EXPECT_THAT(asked, testing::ElementsAre("logo.png", "passport.png"));
  answer = true;
  EXPECT_THAT(Paste(copied), testing::AllOf(testing::HasSubstr("logo.png"), testing::HasSubstr("passport.png"),
                                            testing::Not(testing::HasSubstr("salary"))));

  asked.clear();
  DeleteFile(disk / "Downloads/salary.png");
  DeleteFile(disk / "Downloads/passport.png");
  ASSERT_TRUE(picture.save(QString::fromStdString(disk / "Downloads/other.png")));
  // The page on the disk names both pictures that are left in the folder. A folder with nothing
  // else in it was made for the page, and the question can be spared.
  WriteFile(disk / "Downloads/news.html", "<img src=logo.png><img src=other.png>");
  copied.setHtml("<img src=\"logo.png\">");
  EXPECT_THAT(Paste(copied), testing::HasSubstr("logo"));
  EXPECT_THAT(asked, testing::IsEmpty()) << "all in the folder is the page's";
}

TEST_F(TEditorTest, BesideACentredTableIsTheLineThere) {
  Show("<body style='margin:0'><table width='100%'><tr><td align='center'><table width='100'><tr><td><p>one</p>"
       "<p id='two'>two</p><p>three</p></td></tr></table></td></tr></table>");
  // The points lie at both edges of the window, far from a table that is 100 wide. The nearest
  // line is the one at the same height, so "two" has to be found and not the start or end of the
  // cell.
  for (const char *x : {"2", "innerWidth - 2"})
    EXPECT_EQ(Eval(QString("editor.rangeAt(%1, document.getElementById('two').getBoundingClientRect().top + 5)"
                           ".startContainer.data")
                       .arg(x))
                  .toString(),
              "two")
        << x;
}

TEST_F(TEditorTest, HeadingsKeepTheirSizeWhileOthersAreWritten) {
  // The heading takes its size from the block around it: twice 15px is 30px. The paragraph has a
  // size of its own. Changing the block instead of the paragraph would therefore show in the
  // heading at once.
  const std::string page =
      "<div style=\"font-family: Arial; font-size: 15px\"><h1 style=\"font-family: Times\">News</h1>"
      "<p style=\"font-family: Times; font-size: medium\">Hello</p></div>";
  const std::function<void()> writes[] = {
      [&] { Press(Qt::Key_Return), Type("a"); }, [&] { Press(Qt::Key_Return), editor.ToggleNumbering(), Type("a"); },
      [&] { editor.SetFontHTMLSize(5), Type("a"); }, [&] { editor.SelectAll(), editor.ToggleBold(); }};
  for (const auto &write : writes) {
    Show(page);
    GoTo("Hello", Behind);
    write();
    const std::string edited = Edited();
    EXPECT_EQ(Eval("getComputedStyle(document.querySelector('h1')).fontSize").toString(), "30px") << edited;
  }
}

TEST_F(TEditorTest, TabsGoBackToNoOtherField) {
  Show("<p>text</p>");
  GoTo("text", Behind);
  // Shift+Tab would usually take the keyboard to the field before the page. The letters that
  // follow show that it is still in the text.
  Press(Qt::Key_Backtab, Qt::ShiftModifier);
  Type("ed");
  EXPECT_THAT(Edited(), testing::HasSubstr("<p>texted</p>"));
}

TEST_F(Pasting, ADroppedPictureComesWhereItIsDropped) {
  Show("<body style='margin:0;font:20px/40px monospace'><div>first</div><div>second</div>");
  QTest::qWait(100);
  QMimeData data;
  data.setText("DROP");
  // The lines are 40 high without a margin, so 60 lies in the second one, and 1 is before its
  // first letter.
  const QPointF place(1, 60);
  QDragEnterEvent enter(place.toPoint(), Qt::CopyAction, &data, Qt::LeftButton, {});
  QDropEvent drop(place, Qt::CopyAction, &data, Qt::LeftButton, {});
  std::string dropped;
  // The editor finds the place of the drop by itself and hands the data on. The paste then happens
  // here, as in a program that uses the editor, and has to come to that place.
  QObject::connect(&editor, &Editor::Dropped, [&](const std::shared_ptr<QMimeData> &what) {
    PasteInto(editor, *what, TIncludedPictures(disk / "Spring/"), false);
    dropped = Edited();
  });
  QApplication::sendEvent(&editor, &enter);
  QApplication::sendEvent(&editor, &drop);
  EXPECT_TRUE(WaitUntil([&] { return !dropped.empty(); }, 5000));
  EXPECT_THAT(dropped, testing::HasSubstr("<div>DROPsecond"));
}

/// Its form without an address, or its "refresh", would bring back what it was before.
TEST_F(TEditorTest, APageDoesntLoadItselfAnew) {
  Show("<meta http-equiv=refresh content=1><p>text</p><form><input><button>Go</button></form>");
  GoTo("text", Behind);
  Type("ed");
  Eval("document.querySelector('form').submit()");
  // The refresh is set to one second. The test waits half a second longer, so that it would have
  // happened.
  QTest::qWait(1500);
  EXPECT_THAT(Edited(), testing::HasSubstr("<p>texted</p>"));
}

TEST_F(TEditorTest, AFieldOfAFormHidesNothingOfIt) {
  // In a browser a field's name becomes a property of its form and hides the one of that name
  // which each element has. Code that asks the form for its childNodes would get the field
  // instead.
  for (const char *name : {"attributes", "nodeType", "parentNode", "childNodes"}) {
    const std::string field = std::string("<input type=\"hidden\" name=\"") + name + "\">";
    Show("<form>" + field + "<p>inside</p></form><p>below</p>");
    for (const char *word : {"inside", "below"}) {
      GoTo(word, Behind);
      Press(Qt::Key_Return);
      Type("new");
    }
    EXPECT_EQ(Replace(Edited(), "\n", ""), "<form>" + field + "<p>inside</p><p>new</p></form><p>below</p><p>new</p>");
  }
}

TEST_F(TEditorTest, WhatWaitsForAPageDoesntComeIntoThatOfAnotherCampaign) {
  editor.Folders = {"/a/"};
  editor.SetSource("<p>one</p>");
  // The page isn't there yet, so this waits for it. It was meant for a message of the first folder
  // and must be dropped when the folder has changed before the page arrives.
  editor.InsertHTML("secret");
  editor.Folders = {"/b/"};
  Show("<p>two</p>");
  EXPECT_EQ(Edited(), "<p>two</p>");
}

/// The engine chooses a word with a blank beside it.
TEST_F(TEditorTest, WordsTakeThePlaceOfAWordAlone) {
  Show("<p style=\"font: 20px monospace; margin: 0\">Dear guests, hello</p>");
  const auto isChosen = [this] { return Eval("getSelection().toString().trim()") == "guests"; };
  for (int i = 0; i < 10 && !isChosen();
       ++i) { // clicks are lost until the page has been painted, and a third one chooses more
    QTest::qWait(700);
    // Letters of this font are about 12 wide, and 8 is the margin of the page. The point is
    // therefore eight letters into the line, inside "guests". The wait before each try is longer
    // than the time within which clicks are counted together.
    QTest::mouseDClick(editor.focusProxy(), Qt::LeftButton, {}, QPoint(8 + 8 * 12, 8 + 12));
    WaitUntil(isChosen, 300);
  }
  ASSERT_TRUE(isChosen());
  editor.InsertFragment("<b>friends</b>", "", false);
  // The blank before and the comma behind the word stay, though the choice may have held a blank.
  EXPECT_THAT(Edited(), testing::HasSubstr("Dear <b>friends</b>, hello"));
}

/// The name that moves without its braces would be a word for everybody.
TEST_F(TEditorTest, ADoubleClickChoosesAFieldWhole) {
  Show("<p>Dear {First name}, hello</p>");
  // The choice is widened from a part of the name and from the closing brace alone. A word outside
  // a field stays as it is.
  for (const auto &[word, chosen] : {std::pair("name", "{First name}"), {"}", "{First name}"}, {"Dear", "Dear"}}) {
    GoTo(word);
    Eval("getSelection().anchorNode.parentNode.dispatchEvent(new MouseEvent('dblclick', {bubbles: true}))");
    EXPECT_EQ(Eval("getSelection().toString()"), chosen);
  }
}

/// The engine gives its table the colour of the section, which would show at round corners.
TEST_F(TEditorTest, AMovedButtonLeavesItsSectionBehind) {
  Show("<table bgcolor=\"#ffffff\"><tr><td><p>one</p><table><tr><td style=\"background-color:#d00;border-radius:9px\">"
       "<a href=\"https://e.org/\" "
       "style=\"display:inline-block;color:white\">Buy</a></td></tr></table><p>two</p></td></tr></table>"
       "<div style=\"background-color:#008\"><p>end</p></div>");
  GoTo("Buy");
  QApplication::clipboard()->clear();
  editor.CutToClipboard();
  ASSERT_TRUE(WaitUntil([&] { return QApplication::clipboard()->text().contains("Buy"); }));
  for (const bool isOwn : {true, false}) {
    GoTo("end", Behind);
    PasteInto(editor, *QApplication::clipboard()->mimeData(), TIncludedPictures(""), isOwn);
    // The new place is dark blue. A table that had brought the white of its old section would show
    // it at the round corners of the button, so its ground has to be transparent.
    EXPECT_EQ(Eval("getComputedStyle(document.querySelector('div a').closest('table')).backgroundColor"),
              "rgba(0, 0, 0, 0)")
        << Edited();
    editor.Undo();
  }
}

TEST_F(TEditorTest, ARowForSomeIsDraggedWithItsTableAlone) {
  Show("<p>begin</p><table><tr><td>tea</td></tr>{ref_Salem}</table><p>end</p>");
  const auto isDragged = [this](const char *first, const char *last) {
    GoTo(last, Behind);
    Eval("globalThis.last = [getSelection().anchorNode, getSelection().anchorOffset]");
    GoTo(first, Before);
    // dispatchEvent gives false if somebody has cancelled the event. The engine would otherwise
    // start to drag.
    return Eval("getSelection().extend(...last), getSelection().anchorNode.parentNode.dispatchEvent("
                "new DragEvent('dragstart', {bubbles: true, cancelable: true}))")
        .toBool();
  };
  // With or without its braces a field in a row can't be dragged by itself, since it would come
  // out of its table as mere words. From "begin" to "end" the table goes with it.
  EXPECT_FALSE(isDragged("{ref_Salem}", "{ref_Salem}"));
  EXPECT_FALSE(isDragged("ref_Salem", "ref_Salem"));
  EXPECT_TRUE(isDragged("begin", "end"));
}

TEST_F(TEditorTest, WhoPastesATableGoesOnThere) {
  // Programs put a comment or line breaks behind the table they copy. Such leftovers must not draw
  // the caret away from the line below the table.
  for (const char *behind : {"", "\n<!-- *** -->\n", "\n\n"}) {
    Show("<table><tr><td><p>above</p>\n</td></tr>\n<tr><td>\n<p>next section</p></td></tr></table>");
    GoTo("above", Behind);
    Press(Qt::Key_End);
    Press(Qt::Key_Return);
    editor.InsertFragment(
        "<table><colgroup><col></colgroup>\n<tr>\n<td>cell</td>\n</tr>\n</table>" + std::string(behind), "", false);
    Type("on");
    const std::string html = Edited();
    EXPECT_THAT(html, testing::HasSubstr("<p>next section</p>"));
    // The typed word has to stand behind the new cell and before the next section, in the row of
    // the design where the table was pasted.
    EXPECT_LT(html.find("on</"), html.find("next section")) << html;
    EXPECT_GT(html.find("on</"), html.find("cell")) << html;
  }
}

TEST_F(TEditorTest, BehindARowForSomeThatComesLastOneGoesOnBelow) {
  editor.SourceOptions.IndentSource = false;
  const std::string row = "<table><tr><td>tea</td></tr>{ref_Salem}</table>";
  // If nothing follows, a line is made behind the table. If a paragraph is there, the caret goes
  // to its start, so "below" stands before "end". Writing into the last row isn't possible, as it
  // is a field.
  for (const auto &[behind, expected] :
       {std::pair("", "</table><div[^>]*>below</div>$"), {"<p>end</p>", "</table><p>belowend"}}) {
    Show("<p>begin</p><p><br></p>" + std::string(behind));
    GoTo("begin", Behind);
    Press(Qt::Key_Down);
    editor.InsertFragment("<table><tr><td>tea</td></tr><tr class=\"field-4a7\"><td>{ref_Salem}</td></tr></table>", "",
                          true);
    Type("below");
    EXPECT_THAT(Edited(), testing::ContainsRegex(expected));
  }
  Show("<body><p>begin</p>" + row + "\n</body>");
  // The same table is now part of a source that is loaded. Ctrl+End leads to its last row, where
  // nothing can be written, so the line below has to be made as well.
  Press(Qt::Key_End, Qt::ControlModifier);
  Type("below");
  EXPECT_THAT(Edited(), testing::ContainsRegex("</table><div[^>]*>below</div>"));
}

/// The text in the column beside it would press it together.
TEST_F(TEditorTest, APictureKeepsTheSizeThatOneChooses) {
  const std::string picture = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
  std::string text;
  for (int i = 0; i < 60; ++i) text += "some words ";
  Show("<table width=\"100%\"><tr><td><img src=\"" + picture + "\"></td><td>" + text + "</td></tr></table>");
  int id = 0;
  editor.FindElements("img", [&](const std::vector<TEditorElement> &found) { id = found.at(0).Id; });
  ASSERT_TRUE(WaitUntil([&] { return id > 0; }));
  for (const char *width : {"250", "120"}) {
    // The width is asked for as a share of the place with a limit in pixels. In a table that fits
    // itself to its content such a share gives the column no width of its own, and the long text
    // beside it would take the room. Both a larger and a smaller size are tried.
    editor.SetAttributes(
        {{id, {{"width", width}, {"style", "width:100%;max-width:" + std::string(width) + "px;height:auto"}}}});
    EXPECT_EQ(Eval("document.images[0].getBoundingClientRect().width").toInt(), std::stoi(width));
  }
}

/// A triple click chooses up to the start of the next block.
TEST_F(TEditorTest, WhatIsSelectedEndsWithItsText) {
  Show("<table><tr><td><p style=\"color:red\">one <b>two</b></p></td></tr><tr><td>three</td></tr></table>");
  Eval("getSelection().setBaseAndExtent(document.querySelector('p').firstChild, 0, "
       "document.querySelectorAll('td')[1].firstChild, 0)");
  // The end at the start of "three" is drawn back to the end of the first text. What is chosen
  // then lies within one paragraph, so the <p> itself isn't part of it.
  EXPECT_EQ(ChosenHtml(), "one <b>two</b>");
  editor.SetSelText("{ref_a}");
  // The paragraph stays around the field with its colour, and the next row isn't joined to it.
  EXPECT_THAT(Edited(), testing::HasSubstr("<p style=\"color:red\">{ref_a}</p></td></tr><tr><td>three"));
}

} // namespace
