/*
 * Holds keys and clicks back from a web page until it is known to hear them, and passes them on in
 * their order. Keeps puts an event into the queue, and Next takes out one after the other: as a
 * script where the page is still deaf and a script can do it, otherwise as the event itself. Await
 * stops the queue until an answer or a time limit calls Next again. Beside that, AskAgain sends
 * marks until the page has counted one. Two counters, for steps and for questions, make late
 * answers harmless.
 */
#include "editor/windows/EarlyInput.h"
#include "ui/NoDialogs.h"
#include "ui/web/IE4WebBrowser.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QJsonArray>
#include <QJsonDocument>
#include <QKeyEvent>
#include <QScopedValueRollback>
#include <QTimer>
#include <utility>

namespace {

// Pause lies between two questions to the page; LongestAnswer is how long one event may hold up
// the queue.
constexpr int Pause = 30, LongestAnswer = 1'500; // ms
constexpr auto Mark = Qt::Key_F23;

/// Counts marks, and the presses that are waited for.
constexpr const char *Listen = "if (!window.heard) { heard = {marks: 0, others: 0}; "
                               "addEventListener('mousedown', () => ++heard.others, true); "
                               "addEventListener('keydown', e => { if (e.key === 'F23') ++heard.marks; else if "
                               "(!/^(F24|Shift|Control|Alt|Meta|.*Lock)$/.test(e.key)) ++heard.others; }, true); }";

// Builds a script that returns a count and sets it back to 0, so each press is reported once. It
// brings the listeners along if the page has none yet; a mark sent before that isn't counted, and
// the next question finds its own.
std::string Heard(const std::string &kind) {
  return std::string("(() => { ") + Listen + " const count = heard." + kind + "; heard." + kind +
         " = 0; return count; })()";
}

std::string ScriptOfText(const QString &text) {
  // The JSON array does the quoting: the text a"b becomes ["a\"b"], and [0] takes it out again.
  const std::string quoted = QJsonDocument(QJsonArray{text}).toJson(QJsonDocument::Compact).toStdString();
  return "document.execCommand('insertText', false, " + quoted + "[0])";
}

/// What a key does in a field; empty for one that only the page knows.
std::string ScriptOf(const QEvent &event) {
  if (event.type() == QEvent::InputMethod) { // an accent and its letter
    const QString &text = static_cast<const QInputMethodEvent &>(event).commitString();
    return text.isEmpty() ? "" : ScriptOfText(text);
  }
  if (event.type() != QEvent::KeyPress) return "";
  const auto &key = static_cast<const QKeyEvent &>(event);
  // This and Backspace must come before the next test, which refuses keys with Ctrl and those that
  // write nothing printable.
  if (key.matches(QKeySequence::SelectAll)) return "document.execCommand('selectAll')";
  if (key.key() == Qt::Key_Backspace) return "document.execCommand('delete')";
  if (key.text().isEmpty() || !key.text()[0].isPrint() || key.modifiers().testFlag(Qt::ControlModifier)) return "";
  return ScriptOfText(key.text());
}

bool IsPress(const QEvent &event) {
  if (event.type() != QEvent::KeyPress)
    return event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick;
  const int key = static_cast<const QKeyEvent &>(event).key();
  // Shift to ScrollLock lie side by side in Qt's numbering. The page's listener leaves the same
  // keys out: one that was waited for would never be counted, and would hold up the queue for the
  // whole time limit.
  return key < Qt::Key_Shift || key > Qt::Key_ScrollLock; // those alone do nothing
}

/// Marks tell how far the page is: they never wait.
bool IsInput(const QEvent &event) {
  if (event.type() == QEvent::KeyPress || event.type() == QEvent::KeyRelease) return !IsMark(event);
  return IsPress(event) || event.type() == QEvent::MouseButtonRelease || event.type() == QEvent::InputMethod;
}

} // namespace

void TEarlyInput::Shown() {
  view_.RunScript("window.heard && (heard.marks = heard.others = 0)"); // those of the last time
  AskWhetherItHears();
}

void TEarlyInput::Hidden() {
  hears_ = false;
  // Answers and timers that carry the former number are ignored from now on.
  ++asked_;
}

/// Without the keyboard it gets no marks: the next focus asks.
void TEarlyInput::AskWhetherItHears() {
  Hidden();
  AskAgain();
}

void TEarlyInput::AskAgain() {
  // Ends the questions, too, once the focus has gone; Keeps starts them again with the next
  // FocusIn.
  if (!view_.isVisible() || !view_.focusProxy() || !view_.focusProxy()->hasFocus()) return;
  QKeyEvent mark(QEvent::KeyPress, Mark, Qt::NoModifier);
  QApplication::sendEvent(view_.focusProxy(), &mark);
  view_.RunScript(Heard("marks"), [this, asked = asked_](const TPageValue &marks) {
    if (asked != asked_) return;
    hears_ = marks.Integer() > 0;
    if (!hears_)
      QTimer::singleShot(Pause, &view_, [this, asked] {
        if (asked == asked_) AskAgain();
      });
    else if (awaited_ == Awaited::Arrival) Next(); // it came before the mark, or was dropped
  });
}

bool TEarlyInput::Keeps(QEvent &event) {
  if (event.type() == QEvent::FocusIn && !hears_) AskWhetherItHears();
  // Even a page that hears gets nothing directly while something waits, or a new key would
  // overtake the older ones.
  const bool isIdle = awaited_ == Awaited::Nothing && waiting_.empty();
  // What Send passes on may come by here again and must not be queued a second time.
  if (isSending_ || (isIdle && hears_)) return false;
  if (event.type() == QEvent::ShortcutOverride) {
    HoldShortcut(event);
    return true;
  }
  if (!IsInput(event)) return false;
  // A copy, because Qt's event ends with its handler.
  waiting_.emplace_back(event.clone());
  // Only from rest: otherwise Next would give up what is being awaited.
  if (isIdle) Next();
  return true;
}

/// True when a script does it.
bool TEarlyInput::Deliver(const QEvent &event) {
  if (const std::string script = ScriptOf(event); !script.empty()) {
    // The ", 0" makes the answer a plain number, whatever the command returns.
    view_.RunScript(script + ", 0", [next = Await(Awaited::Script)](const TPageValue &) { next(); });
    return true;
  }
  // A release needs no waiting: the page doesn't count it.
  if (IsPress(event)) AskWhetherItArrived(Await(Awaited::Arrival));
  return false;
}

void TEarlyInput::Send(QEvent &event) {
  const QScopedValueRollback sending(isSending_, true);
  SendInput(view_.focusProxy(), event);
}

std::function<void()> TEarlyInput::Await(Awaited what) {
  awaited_ = what;
  // Both the answer and the time limit call this, and the first one wins: with step 7, Next raises
  // step_ to 8, and the second call finds 7 and does nothing.
  const auto next = [this, step = ++step_] {
    if (step == step_) Next();
  };
  QTimer::singleShot(LongestAnswer, &view_, next);
  return next;
}

void TEarlyInput::AskWhetherItArrived(const std::function<void()> &next) {
  view_.RunScript(Heard("others"), [this, next, step = step_](const TPageValue &others) {
    if (step != step_) return;
    if (others.Integer() > 0) next();
    else QTimer::singleShot(Pause, &view_, [this, next] { AskWhetherItArrived(next); });
  });
}

// For "a", "b" and a click before a deaf page, "a" goes as a script and the loop stops; its answer
// brings "b", and the answer to that brings the click. Once the page hears, the loop empties the
// queue in one go.
void TEarlyInput::Next() {
  ++step_;
  awaited_ = Awaited::Nothing;
  while (awaited_ == Awaited::Nothing && !waiting_.empty()) {
    const std::unique_ptr<QEvent> event = std::move(waiting_.front());
    waiting_.pop_front();
    if (hears_ || !Deliver(*event)) Send(*event);
  }
}

void TEarlyInput::Finish() {
  if (TNoDialogs::AreForbidden()) return;
  // The limit is for the whole queue, not for each event. New input stays out meanwhile; what is
  // left afterwards goes at once, in its order and without waiting for answers.
  QElapsedTimer time;
  time.start();
  while (view_.isVisible() && awaited_ != Awaited::Nothing && time.elapsed() < LongestAnswer)
    QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
  // Out of sight no click arrives any more.
  for (const std::unique_ptr<QEvent> &event : std::exchange(waiting_, {}))
    if (const std::string script = hears_ ? "" : ScriptOf(*event); !script.empty()) view_.RunScript(script);
    else Send(*event);
}
