/*
 * An event filter on the whole application that remembers the last press and whether a dialog was
 * hidden since. If the next press repeats the last one soon enough and is of a kind that answers
 * questions, it is swallowed. Any other press clears the memory and goes through.
 */
#include "ui/SecondPress.h"
#include <QApplication>
#include <QDialog>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QStyleHints>

namespace {

class TSecondPress : public QObject {
public:
  using QObject::QObject;
  bool eventFilter(QObject *object, QEvent *event) override {
    switch (event->type()) {
    case QEvent::ShortcutOverride:
    case QEvent::KeyPress: {
      const auto key = static_cast<QKeyEvent *>(event);
      return Drops(*key, {.Key = key->key()}, key->isAutoRepeat());
    }
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick: {
      const auto mouse = static_cast<QMouseEvent *>(event);
      return Drops(*mouse, {.Button = mouse->button(), .Place = mouse->globalPosition().toPoint()});
    }
    case QEvent::Hide:
      // Spontaneous hiding comes from the window system, such as when minimising, and answers no
      // question.
      if (!event->spontaneous() && qobject_cast<QDialog *>(object)) hasClosed_ = true;
      return false;
    default: return false;
    }
  }

private:
  struct TPress {
    int Key = 0;
    Qt::MouseButton Button = Qt::NoButton;
    QPoint Place = {};
    bool Repeats(const TPress &former) const {
      // Keys leave the place at its default, so for them only the key counts.
      return Key == former.Key && Button == former.Button &&
             (Place - former.Place).manhattanLength() < QGuiApplication::styleHints()->startDragDistance();
    }
  };
  /// Other keys answer nothing: somebody may go on typing, or moving through a list.
  static bool MayAnswer(const TPress &press) {
    return press.Button != Qt::NoButton || press.Key == Qt::Key_Return || press.Key == Qt::Key_Enter ||
           press.Key == Qt::Key_Space || press.Key == Qt::Key_Escape;
  }

  bool Drops(QInputEvent &event, const TPress &press, bool isHeld = false) {
    const quint64 time = event.timestamp(); // several objects hear of each press
    // Events without a time, such as those made by code, can't be compared and pass.
    if (time == 0) return false;
    if (time != time_) {
      // With an interval of 400, Enter at 1000 that closes a dialog makes Enter at 1200 a second
      // press. That one is dropped and the flag stays, so another at 1300 is dropped too; one at
      // 2000 passes. A held key counts however late it repeats.
      const bool isSoon = isHeld || time - time_ < quint64(QGuiApplication::styleHints()->mouseDoubleClickInterval());
      // Must come before `last_` and `time_` are overwritten, as it compares with the former
      // press. Further objects that hear of the same press skip this and get the same verdict.
      hasClosed_ &= isSoon && MayAnswer(press) && press.Repeats(last_);
      last_ = press;
      time_ = time;
    }
    if (hasClosed_) event.accept();
    return hasClosed_;
  }

  TPress last_;
  quint64 time_ = 0;       // milliseconds, by the clock of the window system
  bool hasClosed_ = false; // a dialog, since the last press
};

} // namespace

void DropSecondPresses() { qApp->installEventFilter(new TSecondPress(qApp)); }
