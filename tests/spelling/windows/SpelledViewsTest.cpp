#include "contents/OpenWorkspace.h"
#include "contents/windows/ContentEdit.h"
#include "contents/windows/ContentTabs.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "editor/windows/TextView.h"
#include "spelling/Spelling.h"
#include "spelling/windows/SpellCommands.h"
#include "spelling/windows/SpellDialog.h"
#include "support/WaitUntil.h"
#include <QAction>
#include <QApplication>
#include <QContextMenuEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPointer>
#include <QPushButton>
#include <QTest>
#include <gmock/gmock.h>

namespace {

class TSpelledViews : public testing::Test {
protected:
  TSpelledViews() : workspace(*open.workspace), page(workspace), editor(page.Design().Editor()) {
    ConnectSpelling(page, workspace);
    page.resize(900, 700);
    page.show();
    page.ShowTab("tsWysiwyg");
  }
  void ShowHtml(const std::string &html) {
    workspace.Campaign.Content.SetSource(html);
    ASSERT_TRUE(WaitUntil([&] { return !editor.Busy() && Eval("document.body.textContent").toString().size() > 3; }));
    editor.focusProxy()->setFocus();
  }
  QVariant Eval(const QString &script) {
    std::optional<QVariant> value;
    editor.Ask(script, [&](const QVariant &answer) { value = answer; });
    EXPECT_TRUE(WaitUntil([&] { return value.has_value(); })) << script.toStdString();
    return value.value_or(QVariant());
  }
  QString Underlined() {
    return Eval("[...CSS.highlights.get('spelling')].map(range => String(range)).join()").toString();
  }
  bool WaitForUnderlined(const QString &words) {
    return WaitUntil([&] { return Underlined() == words; }, 10'000);
  }
  void Type(const char *text) {
    for (const char *c = text; *c; ++c) QTest::keyClick(editor.focusProxy(), *c);
  }
  void GoBehind(const char *word) {
    Eval(QString(R"((() => {
      const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
      for (let n; n = walk.nextNode();) if (n.data.includes('%1')) return getSelection().setPosition(n, n.data.indexOf('%1') + %2), true;
    })())")
             .arg(word)
             .arg(strlen(word)));
  }
  /// The first entries of the menu that opens there.
  QStringList OpenMenuOn(const char *word) {
    const auto box = Eval(QString(R"((() => {
      const mark = [...CSS.highlights.get('spelling')].find(range => String(range) === '%1');
      const {left, top, width, height} = mark.getBoundingClientRect();
      return [left + width / 2, top + height / 2];
    })())")
                              .arg(word))
                         .toList();
    QTest::mouseClick(editor.focusProxy(), Qt::RightButton, {}, {int(box.at(0).toDouble()), int(box.at(1).toDouble())});
    EXPECT_TRUE(WaitUntil([&] { return page.HtmlPopup().isVisible(); }));
    EXPECT_TRUE(WaitUntil([&] { return page.HtmlPopup().actions().front()->isEnabled(); }));
    QStringList texts;
    for (const QAction *action : page.HtmlPopup().actions().first(3)) texts.push_back(action->text());
    return texts;
  }

  TOpenWorkspace open;
  TWorkspace &workspace;
  TMessagePage page;
  Editor &editor;
};

TEST_F(TSpelledViews, MistakesAreUnderlinedAndNeverPartOfTheMessage) {
  const std::string source = "<p>Dear {First name}, a b<b>la</b>kc <a href=\"x\">tset</a> of of ann@x.example</p>";
  ShowHtml(source);
  ASSERT_TRUE(WaitForUnderlined("blakc,tset,of of"));
  EXPECT_EQ(editor.GetSource(), source);
  EXPECT_FALSE(editor.Modified());

  GoBehind("kc");
  Type(" wrnog");
  WaitUntil([] { return false; }, 1500);
  EXPECT_EQ(Underlined(), "blakc,tset,of of"); // the word isn't finished
  Type(" ");
  EXPECT_TRUE(WaitForUnderlined("blakc,wrnog,tset,of of")) << Underlined().toStdString();
  EXPECT_EQ(editor.GetSource()->find("highlight"), std::string::npos);
}

TEST_F(TSpelledViews, SuggestionsStandFirstAndKeepTags) {
  ShowHtml("<p>a rec<b>ie</b>ve of of wordzq</p>");
  ASSERT_TRUE(WaitForUnderlined("recieve,of of,wordzq"));
  EXPECT_EQ(OpenMenuOn("recieve").front(), "receive");
  page.HtmlPopup().actions().front()->trigger();
  page.HtmlPopup().close();
  EXPECT_TRUE(WaitForUnderlined("of of,wordzq"));
  EXPECT_EQ(editor.GetSource(), "<p>a receive<b></b> of of wordzq</p>");
  EXPECT_EQ(OpenMenuOn("of of").front(), "of");
  page.HtmlPopup().actions().front()->trigger();
  page.HtmlPopup().close();
  EXPECT_TRUE(WaitForUnderlined("wordzq"));
  workspace.Spelling.Add("wordzq");
  EXPECT_TRUE(WaitForUnderlined(""));
}

TEST_F(TSpelledViews, SlipsAreCorrectedWhileTyping) {
  workspace.Spelling.AddCorrection("teh", "the");
  ShowHtml("<p>Here</p>");
  GoBehind("Here");
  Type(" teh ");
  EXPECT_TRUE(WaitUntil([&] { return Eval("document.body.textContent").toString().contains("the"); }));
  page.ShowTab("tsText");
  auto &text = *page.findChild<TTextView *>();
  text.clear();
  QTest::keyClicks(&text, "See teh end");
  EXPECT_TRUE(WaitUntil([&] { return text.toPlainText() == "See the end"; })) << text.toPlainText().toStdString();
}

TEST_F(TSpelledViews, TheTextVersionIsCheckedToo) {
  workspace.Campaign.Content.SetText("A tset for {Name}\r\nof Grüße x");
  page.ShowTab("tsText");
  auto &text = *page.findChild<TTextView *>();
  ASSERT_TRUE(WaitUntil([&] { return text.extraSelections().size() == 2; }));
  EXPECT_EQ(text.extraSelections()[1].cursor.selectedText(), "Grüße");
  EXPECT_FALSE(text.document()->isModified());
  const QPoint place = text.cursorRect(text.extraSelections()[0].cursor).center() - QPoint(5, 0);
  QContextMenuEvent event(QContextMenuEvent::Mouse, place, text.viewport()->mapToGlobal(place));
  QApplication::sendEvent(text.viewport(), &event);
  ASSERT_TRUE(
      WaitUntil([&] { return page.TextPopup().isVisible() && page.TextPopup().actions().front()->isEnabled(); }));
  QStringList found;
  for (QAction *action : page.TextPopup().actions())
    if (action->text() == "test") action->trigger();
  page.TextPopup().close();
  EXPECT_TRUE(WaitUntil([&] { return text.toPlainText().startsWith("A test for"); }))
      << text.toPlainText().toStdString();
}

TEST_F(TSpelledViews, TheDialogWalksTheMessage) {
  ShowHtml("<table><tr><td>a tset<td><i>tse</i>t</table><p>wordzq</p>");
  page.Commands().Update();
  page.Commands().Action("SpellOnDemand")->trigger();
  TTovarelleSpellDialog *dialog = nullptr;
  ASSERT_TRUE(WaitUntil([&] { return (dialog = page.findChild<TTovarelleSpellDialog *>()) && dialog->isVisible(); }));
  const auto press = [&](const char *name) {
    const auto button = dialog->findChild<QPushButton *>(name);
    ASSERT_TRUE(WaitUntil([&] { return button->isEnabled(); })) << name;
    button->click();
  };
  const auto by = dialog->findChild<QLineEdit *>("ReplaceWithEdit");
  by->setText("test");
  press("ChangeAllButton");
  press("UndoButton");
  EXPECT_TRUE(WaitUntil([&] { return Eval("document.body.textContent").toString() == "a tsettsetwordzq"; }));
  by->setText("test");
  press("ChangeAllButton");
  press("AddButton"); // the last one
  EXPECT_TRUE(WaitUntil([&] { return !open.ask.Asked.empty() && open.ask.Asked.back() == Loc("qsSpellFinished"); }));
  EXPECT_EQ(editor.GetSource(), "<table><tr><td>a test<td><i>test</i></table><p>wordzq</p>");
  editor.Undo(); // all of them at once
  EXPECT_TRUE(WaitUntil([&] { return Eval("document.body.textContent").toString() == "a tsettsetwordzq"; }));
}

/// Else it would write the message as it was over what is edited there.
TEST_F(TSpelledViews, TheDialogGoesWhenAnotherTabIsShown) {
  ShowHtml("<p>a tset</p>");
  page.Commands().Update();
  page.Commands().Action("SpellOnDemand")->trigger();
  QPointer<TTovarelleSpellDialog> dialog;
  ASSERT_TRUE(WaitUntil([&] { return (dialog = page.findChild<TTovarelleSpellDialog *>()) && dialog->isVisible(); }));
  page.ShowTab("tsSource");
  EXPECT_TRUE(WaitUntil([&] { return dialog.isNull(); }));
  EXPECT_THAT(open.ask.Asked, testing::Not(testing::Contains(Loc("qsSpellFinished"))));
}

TEST_F(TSpelledViews, SignaturesAreCheckedToo) {
  TSignature signature;
  signature.Html = "<p>a tset</p>";
  TContentEdit form(workspace, signature);
  form.show();
  auto &own = form.Tabs().Design().Editor();
  QString underlined;
  EXPECT_TRUE(WaitUntil([&] {
    own.Ask("[...CSS.highlights.get('spelling')].join()",
            [&](const QVariant &words) { underlined = words.toString(); });
    return underlined == "tset";
  }));
}

} // namespace
