#include "ui/ClipboardOwner.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include <QAbstractScrollArea>
#include <QApplication>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTextEdit>
#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <poll.h>
#include <xcb/xcb.h>

namespace {

template <class T> using TXcb = std::unique_ptr<T, decltype([](T *given) { std::free(given); })>;

xcb_atom_t Atom(xcb_connection_t *display, const char *name) {
  const auto cookie = xcb_intern_atom(display, false, static_cast<uint16_t>(std::strlen(name)), name);
  const TXcb<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(display, cookie, nullptr));
  return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

/// Stays until the program ends: some that answer later would fail on a window that is gone.
struct TAsker {
  xcb_connection_t *Display = xcb_connect(nullptr, nullptr);
  xcb_window_t Window = xcb_generate_id(Display);
  TAsker() {
    if (xcb_connection_has_error(Display)) return;
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(Display)).data->root;
    xcb_create_window(Display, XCB_COPY_FROM_PARENT, Window, root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                      XCB_COPY_FROM_PARENT, 0, nullptr);
  }
};

/// A field whose own menu looks whether there is something to paste.
bool IsField(const QObject *object) {
  const auto isText = [](const QObject *text) {
    return qobject_cast<const QPlainTextEdit *>(text) || qobject_cast<const QTextEdit *>(text);
  };
  return qobject_cast<const QLineEdit *>(object) || isText(object) || (object->parent() && isText(object->parent()));
}

bool IsPaste(const QKeyEvent &key) {
  return key.matches(QKeySequence::Paste) || key.keyCombination() == (Qt::CTRL | Qt::SHIFT | Qt::Key_V);
}

bool IsPage(const QObject *object) { return object->parent() && object->parent()->inherits("QWebEngineView"); }

class TPasteWatch : public QObject {
public:
  using QObject::QObject;
  bool eventFilter(QObject *object, QEvent *event) override {
    if (!object->isWidgetType()) return false;
    switch (event->type()) {
    case QEvent::ShortcutOverride: // web pages remember it as a command, which the next key would bring
    case QEvent::KeyPress:
      if (!IsPaste(*static_cast<QKeyEvent *>(event)) || ClipboardAnswers()) return false;
      event->accept();
      return true;
    case QEvent::ContextMenu: return IsField(object) && !ClipboardAnswers();
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
      return static_cast<QMouseEvent *>(event)->button() == Qt::MiddleButton && (IsField(object) || IsPage(object)) &&
             !ClipboardAnswers(QClipboard::Selection);
    default: return false;
    }
  }
};

} // namespace

bool SelectionAnswers(const char *selection) {
  constexpr int longest = 1000; // milliseconds
  static const TAsker asker;
  xcb_connection_t *display = asker.Display;
  const auto hasAnswer = [display] {
    bool has = false;
    while (const TXcb<xcb_generic_event_t> event{xcb_poll_for_event(display)})
      has |= (event->response_type & ~0x80) == XCB_SELECTION_NOTIFY;
    return has || xcb_connection_has_error(display);
  };
  if (xcb_connection_has_error(display)) return true;
  hasAnswer(); // one that came late
  const xcb_atom_t targets = Atom(display, "TARGETS");
  xcb_convert_selection(display, asker.Window, Atom(display, selection), targets, targets, XCB_CURRENT_TIME);
  xcb_flush(display);
  QElapsedTimer time;
  for (time.start(); !hasAnswer();) {
    const qint64 left = longest - time.elapsed();
    if (left <= 0) return false;
    pollfd answer{xcb_get_file_descriptor(display), POLLIN, 0};
    poll(&answer, 1, static_cast<int>(left));
  }
  return true;
}

bool ClipboardAnswers(QClipboard::Mode mode) {
  const QClipboard &clipboard = *QApplication::clipboard();
  const bool isMarked = mode == QClipboard::Selection;
  if (QGuiApplication::platformName() != "xcb" || (isMarked ? clipboard.ownsSelection() : clipboard.ownsClipboard()))
    return true;
  constexpr qint64 sameKey = 500;               // milliseconds: several hear of it
  static std::array<QElapsedTimer, 2> silences; // since it was found out
  QElapsedTimer &silence = silences[isMarked];
  if (!silence.isValid() || silence.elapsed() > sameKey) {
    silence.invalidate();
    if (SelectionAnswers(isMarked ? "PRIMARY" : "CLIPBOARD")) return true;
    silence.start();
  }
  PostOnce(qApp, "clipboard", [] { ModalMessage(Loc("qsClipboardSilent"), ProductTitle(), Picture::Information); });
  return false;
}

void WatchPasting() { qApp->installEventFilter(new TPasteWatch(qApp)); }
