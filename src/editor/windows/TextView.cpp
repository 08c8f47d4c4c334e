#include "editor/windows/TextView.h"
#include "shared/Strings.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QClipboard>
#include <QFontDatabase>
#include <QMimeData>
#include <QScopedValueRollback>

namespace {

/// The euro sign has no place in ISO 8859-1; mail programs read it where Windows has it.
constexpr const char *EuroOfWindows = "\xC2\x80";

QString Shown(const std::string &text) {
  return QString::fromStdString(Replace(Replace(text, "\r\n", "\n"), EuroOfWindows, "€"));
}

} // namespace

TTextView::TTextView(TWorkspace &workspace) : workspace_(workspace) {
  setObjectName("TextMemo");
  QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
  font.setPointSizeF(Face(Type::Body).pointSizeF());
  setFont(font);
  setFrameShape(QFrame::NoFrame);
  setContextMenuPolicy(Qt::NoContextMenu); // the page has one
  document()->setDocumentMargin(Space::Row);
  pause_.setSingleShot(true);
  pause_.setInterval(PauseBeforeCommit);
  connect(&pause_, &QTimer::timeout, this, &TTextView::Commit);
  connect(document(), &QTextDocument::contentsChanged, this, [this] {
    if (!isShowing_ && document()->isModified()) {
      workspace_.Campaign.SetDirty(true);
      pause_.start();
    }
    emit StateChanged();
  });
  connect(this, &QPlainTextEdit::selectionChanged, this, &TTextView::StateChanged);
}

void TTextView::DoEditAction(EditItem item) {
  switch (item) {
  case EditItem::Undo: return undo();
  case EditItem::Cut: return cut();
  case EditItem::Copy: return copy();
  case EditItem::Paste: return paste(); // takes plain text alone
  case EditItem::Delete: return textCursor().removeSelectedText();
  case EditItem::SelectAll: return selectAll();
  }
}

bool TTextView::CanDo(EditItem item) const {
  switch (item) {
  case EditItem::Undo: return document()->isUndoAvailable();
  case EditItem::Cut:
  case EditItem::Copy:
  case EditItem::Delete: return textCursor().hasSelection();
  case EditItem::Paste:
    return QApplication::clipboard()->mimeData() && QApplication::clipboard()->mimeData()->hasText();
  case EditItem::SelectAll: return true;
  }
  return false;
}

void TTextView::Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool)> then) {
  const QTextCursor before = textCursor();
  if (fromStart) moveCursor(QTextCursor::Start);
  const bool found =
      find(QString::fromStdString(text), backward ? QTextDocument::FindBackward : QTextDocument::FindFlags());
  if (!found) setTextCursor(before);
  then(found);
}

void TTextView::ShowContent() {
  const QString text = Shown(workspace_.Campaign.Content.GetText());
  if (text == toPlainText()) return;
  const QScopedValueRollback showing(isShowing_, true);
  setPlainText(text);
  document()->setModified(false);
  pause_.stop();
}

void TTextView::Commit() {
  pause_.stop();
  TMessageContent &content = workspace_.Campaign.Content;
  const bool isLatin1 = EqualNoCase(content.GetProjectCharset(), "iso-8859-1");
  // The text may have been written for another charset.
  const bool isOther = !isLatin1 && content.GetText().find(EuroOfWindows) != std::string::npos;
  if (!document()->isModified() && !isOther) return;
  document()->setModified(false);
  std::string text = Replace(toPlainText().toStdString(), "\n", "\r\n");
  if (isLatin1) text = Replace(text, "€", EuroOfWindows);
  const QScopedValueRollback taking(isTaking_, true);
  content.SetText(text);
}
