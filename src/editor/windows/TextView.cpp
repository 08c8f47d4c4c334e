/*
 * Shows a message's plain text in an editor and stores what is typed there. ShowContent turns the
 * stored CRLF line ends into the bare ones that a Qt document uses, and cuts enormous lines;
 * Commit turns the line ends back. An edit marks the text as touched and starts a timer, whose end
 * calls Commit. The document's modified flag decides whether there is anything to store, and
 * isShowing_ keeps the view's own filling from counting as an edit.
 */
#include "editor/windows/TextView.h"
#include "editor/RulesOfTexts.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include "ui/ClipboardOwner.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QClipboard>
#include <QFontDatabase>
#include <QMimeData>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <QStringTokenizer>
#include <QTextBlock>
#include <QTextDocumentFragment>

namespace {

/// The layout of a line takes the square of its length, and each blink of the cursor goes through it: a line that no person
/// has written is shown in pieces.
QString WithoutEndlessLines(const QString &text) {
  constexpr qsizetype longest = 50'000, piece = 900; // letters
  QString shown;
  for (const QStringView line : QStringTokenizer(text, u'\n')) {
    QStringView rest = line;
    // Only lines above 50,000 letters are cut, but then down to pieces of at most 900; a line of
    // 2,000 stays whole.
    while (line.size() > longest && rest.size() > piece) {
      const qsizetype blank = rest.first(piece).lastIndexOf(u' ');
      // The cut falls behind the last blank within the piece: a blank at 880 ends it at 881.
      // Without a blank it is cut at 900, or at 899 where the 900th unit is the first half of a
      // surrogate pair, which must not be torn apart. Either way `rest` gets shorter, so the loop
      // ends.
      const qsizetype end = blank >= 0 ? blank + 1 : piece - rest[piece - 1].isHighSurrogate();
      (shown += rest.first(end)) += u'\n';
      rest = rest.sliced(end);
    }
    (shown += rest) += u'\n';
  }
  // Every line got a line end, the last one too: "a\nb" has become "a\nb\n" here.
  shown.chop(1);
  return shown;
}

} // namespace

TTextView::TTextView(TWorkspace &workspace, std::unique_ptr<TEditedText> text)
    : workspace_(workspace), text_(text ? std::move(text) : std::make_unique<TMessageText>(workspace)) {
  setObjectName("TextMemo");
  QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
  font.setPointSizeF(Face(Type::Body).pointSizeF());
  setFont(font);
  setFrameShape(QFrame::NoFrame);
  setContextMenuPolicy(Qt::NoContextMenu); // the page has one
  document()->setDocumentMargin(Space::Row);
  document()->clearUndoRedoStacks(); // of the margin
  document()->setModified(false);
  pause_.setSingleShot(true);
  pause_.setInterval(PauseBeforeCommit);
  connect(&pause_, &QTimer::timeout, this, &TTextView::Commit);
  connect(document(), &QTextDocument::contentsChanged, this, [this] {
    // Undoing back to the last stored state clears the modified flag, and then there is nothing to
    // commit.
    if (!isShowing_ && document()->isModified()) {
      text_->Touched();
      pause_.start();
    }
    emit StateChanged();
  });
  connect(this, &QPlainTextEdit::selectionChanged, this, &TTextView::StateChanged);
}

void TTextView::insertFromMimeData(const QMimeData *data) {
  // When DataToPaste gives nothing, nothing is inserted.
  if (const auto pasted = DataToPaste(*data, workspace_)) TTextEdit::insertFromMimeData(pasted.get());
}

/// Chooses a field whole, as the other views do.
void TTextView::mouseDoubleClickEvent(QMouseEvent *event) {
  TTextEdit::mouseDoubleClickEvent(event);
  QTextCursor cursor = textCursor();
  const QTextBlock line = document()->findBlock(cursor.selectionStart());
  // Matches count from the start of the line, cursors from the start of the document. In "Dear
  // {First name}," a double click on "name" gives 12, which lies within 5 to 17, so the braces and
  // both words are selected. Fields can't overlap, so at most one fits.
  const qsizetype at = cursor.selectionStart() - line.position();
  static const QRegularExpression fields("\\{[^{}]+\\}");
  for (const QRegularExpressionMatch &field : fields.globalMatch(line.text())) {
    if (at < field.capturedStart() || at >= field.capturedEnd()) continue;
    cursor.setPosition(line.position() + int(field.capturedStart()));
    cursor.setPosition(line.position() + int(field.capturedEnd()), QTextCursor::KeepAnchor);
    setTextCursor(cursor);
  }
}

void TTextView::DoEditAction(EditItem item) {
  switch (item) {
  case EditItem::Undo: return undo();
  case EditItem::Cut: return cut();
  case EditItem::Copy: return copy();
  case EditItem::Paste: return ClipboardAnswers() ? paste() : void(); // takes plain text alone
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
  case EditItem::Paste: // see TDesignView
  case EditItem::SelectAll: return true;
  }
  return false;
}

void TTextView::Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool)> then) {
  const QTextCursor before = textCursor();
  if (fromStart) moveCursor(QTextCursor::Start);
  const bool found =
      find(QString::fromStdString(text), backward ? QTextDocument::FindBackward : QTextDocument::FindFlags());
  // A failed search from the start has already moved the cursor, so the old place and selection
  // are put back before `then` hears of it.
  if (!found) setTextCursor(before);
  then(found);
}

std::string TTextView::ChosenHtml() const { return HtmlToText(textCursor().selection().toPlainText().toStdString()); }

void TTextView::ShowContent() {
  const std::string stored = text_->Get();
  const QString text = WithoutEndlessLines(QString::fromStdString(Replace(stored, "\r\n", "\n")));
  // Compared in the form in which it is shown, with lines cut. Setting an equal text again would
  // lose the undo history and the cursor.
  if (text == toPlainText()) return;
  const QScopedValueRollback showing(isShowing_, true);
  setPlainText(text);
  document()->setModified(false);
  pause_.stop();
}

void TTextView::Commit() {
  pause_.stop();
  if (!document()->isModified()) return;
  // Cleared before storing, so that the same edit isn't taken for a pending one during Set.
  document()->setModified(false);
  const QScopedValueRollback taking(isTaking_, true);
  text_->Set(Replace(toPlainText().toStdString(), "\n", "\r\n"));
}
