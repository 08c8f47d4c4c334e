// An editor in a window, and what a person does in it.
#pragma once
#include "editor/windows/Editor.h"
#include "support/WaitUntil.h"
#include <QApplication>
#include <QJsonDocument>
#include <QTest>
#include <gmock/gmock.h>
#include <optional>
#include <string>

class TEditorTest : public testing::Test {
protected:
  TEditorTest() {
    editor.resize(800, 600);
    editor.show();
  }

  void Show(const std::string &html) {
    editor.SetSource(html);
    ASSERT_TRUE(WaitUntil([&] { return !editor.Busy(); }));
    editor.focusProxy()->setFocus();
  }
  std::string Edited() { return editor.GetSource().value_or("no answer"); }
  /// As the page tells it.
  std::string ChosenHtml() {
    std::optional<std::string> chosen;
    editor.SelectedHtml([&](const std::string &html, bool isMore) { chosen = html, choosesMore = isMore; });
    EXPECT_TRUE(WaitUntil([&] { return chosen.has_value(); }));
    return chosen.value_or("");
  }
  QVariant Eval(const QString &script) {
    QVariant value;
    bool answered = false;
    editor.Ask(script, [&](const QVariant &answer) { value = answer, answered = true; });
    EXPECT_TRUE(WaitUntil([&] { return answered; })) << script.toStdString();
    return value;
  }
  /// Puts the caret before or behind a word, or selects it.
  enum Place { Before, Behind, Chosen };
  void GoTo(const char *word, Place place = Chosen) {
    ASSERT_TRUE(Eval(QString(R"((() => {
      const walk = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
      for (let n; n = walk.nextNode();) {
        const at = n.data.indexOf('%1');
        if (at < 0) continue;
        const end = at + '%1'.length;
        getSelection().setBaseAndExtent(n, %2 ? end : at, n, %3 ? at : end);
        return true;
      }
      return false;
    })())")
                         .arg(word)
                         .arg(place == Behind)
                         .arg(place == Before))
                    .toBool())
        << word;
  }
  void Type(const char *text) {
    for (const QChar c : QString::fromUtf8(text)) Press(Qt::Key_unknown, {}, c);
  }
  /// Keys and scripts reach the page by different ways: this one waits until the key has arrived, or has brought another page.
  void Press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}, QChar character = {}) {
    Eval("if (!window.hears) document.addEventListener('keyup', () => isUp = true, true); window.hears = true; "
         "window.isUp = false");
    if (character.isNull()) QTest::keyClick(editor.focusProxy(), key, modifiers);
    else QTest::keyClick(editor.focusProxy(), character.toLatin1(), modifiers);
    EXPECT_TRUE(WaitUntil([&] { return Eval("window.isUp !== false").toBool(); }, 2000));
  }

  Editor editor;
  bool choosesMore = false; // than was marked, by ChosenHtml
};
