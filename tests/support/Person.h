// A person at the screen, for window tests: what to do with each modal window is told beforehand, and done as
// soon as the window is there, by clicks and keys.
//
//   TPerson person;
//   person.Then([](QWidget &box) { Click(box, "YesBut"); });
//   EXPECT_TRUE(ConfirmAct(TBoxAsk(), "Delete?", "qsdestroy"));
#pragma once
#include <QApplication>
#include <QPointer>
#include <QTest>
#include <QTimer>
#include <QWidget>
#include <algorithm>
#include <deque>
#include <functional>
#include <gtest/gtest.h>
#include <vector>

inline QWidget *Find(QWidget &window, const char *name) {
  const auto found = window.findChild<QWidget *>(name);
  EXPECT_NE(found, nullptr) << name << " in " << window.objectName().toStdString();
  return found;
}
inline void Click(QWidget &window, const char *name, Qt::KeyboardModifiers modifiers = {}) {
  const auto found = Find(window, name);
  if (!found) return;
  // Only the mark and the text of these take clicks, not the room beside them.
  const bool marked = found->inherits("QRadioButton") || found->inherits("QCheckBox");
  QTest::mouseClick(found, Qt::LeftButton, modifiers, marked ? QPoint(10, found->height() / 2) : QPoint());
}
/// Replaces what the field holds.
inline void TypeInto(QWidget &window, const char *name, const char *text) {
  const auto field = Find(window, name);
  if (!field) return;
  field->setFocus();
  QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
  QTest::keyClicks(field, QString::fromUtf8(text));
}
inline void Press(QWidget &window, Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
  QTest::keyClick(window.focusWidget() ? window.focusWidget() : &window, key, modifiers);
}

class TPerson {
public:
  TPerson() {
    QObject::connect(&look_, &QTimer::timeout, [this] { Look(); });
    look_.start(2);
  }
  ~TPerson() { EXPECT_TRUE(steps_.empty()) << steps_.size() << " expected windows never came"; }
  void Then(std::function<void(QWidget &)> step) { steps_.push_back(std::move(step)); }

private:
  void Look() {
    const auto window = QApplication::activeModalWidget();
    if (!window || !window->isVisible() || std::find(seen_.begin(), seen_.end(), window) != seen_.end()) return;
    seen_.emplace_back(window);
    if (steps_.empty()) {
      ADD_FAILURE() << "unexpected window " << window->objectName().toStdString();
      return void(window->close());
    }
    const auto step = std::move(steps_.front());
    steps_.pop_front();
    QApplication::setActiveWindow(window);
    step(*window);
  }
  QTimer look_;
  std::vector<QPointer<QWidget>> seen_;
  std::deque<std::function<void(QWidget &)>> steps_;
};
