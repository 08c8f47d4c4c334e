/*
 * Carries out edit commands in the text field that has the cursor, be it a line edit, a plain or a
 * rich text. FocusBehindMenus finds the widget that counts even while the menu bar has the
 * keyboard, FieldWithCursor goes from a box to the field inside it, and Do runs the command there.
 * A false from EditText tells the caller that the command is still free for something else.
 * LeavesKeyToPage makes the same decision earlier, while Qt is still asking whether a field wants
 * the key.
 */
#include "ui/EditText.h"
#include "ui/ClipboardOwner.h"
#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QFocusEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QPointer>
#include <QTextEdit>

namespace {

// A line edit has no QTextCursor; as a plain function this is preferred to the template below.
void Delete(QLineEdit &edit) { edit.del(); }
template <class TEdit> void Delete(TEdit &edit) {
  QTextCursor cursor = edit.textCursor();
  cursor.hasSelection() ? cursor.removeSelectedText() : cursor.deleteChar();
}

template <class TEdit> void Do(TEdit &edit, EditCommand command) {
  switch (command) {
  case EditCommand::Undo: return edit.undo();
  case EditCommand::Redo: return edit.redo();
  // In a field that is read-only, Cut still does its harmless half and copies.
  case EditCommand::Cut: return edit.isReadOnly() ? edit.copy() : edit.cut();
  case EditCommand::Copy: return edit.copy();
  // A paste that is refused here still counts as handled: EditText returns true, and the page
  // doesn't get the command.
  case EditCommand::Paste: return ClipboardAnswers() ? edit.paste() : void();
  // Asked here because a text cursor changes the document even if its field is read-only.
  case EditCommand::Delete: return edit.isReadOnly() ? void() : Delete(edit);
  case EditCommand::SelectAll: return edit.selectAll();
  case EditCommand::None: return;
  }
}

/// Undo and Redo of what was typed.
bool CanReturn(const QObject *field, bool undoes) {
  if (const auto line = qobject_cast<const QLineEdit *>(field))
    return undoes ? line->isUndoAvailable() : line->isRedoAvailable();
  const auto plain = qobject_cast<const QPlainTextEdit *>(field);
  const auto rich = qobject_cast<const QTextEdit *>(field);
  const QTextDocument *text = plain ? plain->document() : rich ? rich->document() : nullptr;
  return text && (undoes ? text->isUndoAvailable() : text->isRedoAvailable());
}

/// A field that hands the keyboard to the menu bar keeps its marking, as it does below any other menu: the commands there
/// are meant for it.
class TMarkingBehindMenus : public QObject {
public:
  using QObject::QObject;
  bool eventFilter(QObject *object, QEvent *event) override {
    if (event->type() != QEvent::FocusOut || !qobject_cast<QLineEdit *>(object) ||
        static_cast<QFocusEvent *>(event)->reason() != Qt::MenuBarFocusReason)
      return false;
    // A line edit drops its selection when it loses the focus, but not to a popup. The replacement
    // passes through this filter again and gets by, since its reason is another; true then
    // swallows the original event.
    QFocusEvent toMenu(QEvent::FocusOut, Qt::PopupFocusReason);
    QApplication::sendEvent(object, &toMenu);
    return true;
  }
};

/// With Alt the menu bar takes the keyboard until a command is chosen: what had it before counts.
QWidget *FocusBehindMenus() {
  // Becomes null by itself if the widget is deleted while the menu is open.
  static QPointer<QWidget> behind;
  static const auto watch =
      QObject::connect(qApp, &QApplication::focusChanged, qApp, [](QWidget *before, const QWidget *now) {
        if (qobject_cast<const QMenuBar *>(now)) behind = before;
      });
  static const QPointer marking = [] {
    const auto filter = new TMarkingBehindMenus(qApp);
    qApp->installEventFilter(filter);
    return filter;
  }();
  QWidget *focus = QApplication::focusWidget();
  return watch && qobject_cast<QMenuBar *>(focus) ? behind.data() : focus;
}

/// Boxes with a field keep the focus themselves.
QWidget *FieldWithCursor() {
  QWidget *focus = FocusBehindMenus();
  const bool isBox = qobject_cast<QComboBox *>(focus) || qobject_cast<QAbstractSpinBox *>(focus);
  // A combo box that can't be typed in has no such child; the null then means that there is no
  // field.
  return isBox ? focus->findChild<QLineEdit *>() : focus;
}

} // namespace

bool HasTextCursor() {
  QWidget *field = FieldWithCursor();
  return qobject_cast<QLineEdit *>(field) || qobject_cast<QPlainTextEdit *>(field) || qobject_cast<QTextEdit *>(field);
}

bool EditText(EditCommand command) {
  if (command == EditCommand::None || !HasTextCursor()) return false;
  QWidget *field = FieldWithCursor();
  const bool undoes = command == EditCommand::Undo;
  // With nothing to take back in the field, Undo and Redo are left to the caller, who can apply
  // them to rows.
  if ((undoes || command == EditCommand::Redo) && !CanReturn(field, undoes)) return false;
  if (const auto line = qobject_cast<QLineEdit *>(field)) Do(*line, command);
  else if (const auto plain = qobject_cast<QPlainTextEdit *>(field)) Do(*plain, command);
  else if (const auto rich = qobject_cast<QTextEdit *>(field)) Do(*rich, command);
  return true;
}

bool LeavesKeyToPage(const QObject *field, QEvent &event) {
  if (event.type() != QEvent::ShortcutOverride) return false;
  const auto &key = static_cast<QKeyEvent &>(event);
  const bool undoes = key.matches(QKeySequence::Undo);
  if ((!undoes && !key.matches(QKeySequence::Redo)) || CanReturn(field, undoes)) return false;
  // An ignored override lets the shortcut of the window fire. The true below must make the event
  // filter stop there, or the field would see the event and claim the key.
  event.ignore();
  return true;
}
