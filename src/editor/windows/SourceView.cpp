/*
 * Shows a message's HTML in a Scintilla editor and carries edits back to the TEditedText behind
 * it. ShowContent brings the stored source into the memo; Commit takes it out once typing has
 * paused, or when called from outside. In between, TextChanged only reports the touch and restarts
 * the timer. Two flags keep the directions apart: isShowing_ silences TextChanged while the view
 * fills the memo itself, and the memo's modified flag tells Commit whether there is anything to
 * store.
 */
#include "editor/windows/SourceView.h"
#include "editor/IncludedPictures.h"
#include "editor/RulesOfTexts.h"
#include "editor/windows/HtmlLexer.h"
#include "shared/Strings.h"
#include "ui/ClipboardOwner.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QClipboard>
#include <QEvent>
#include <QFontDatabase>
#include <QMimeData>
#include <QScopedValueRollback>
#include <QVBoxLayout>
#include <Qsci/qsciscintilla.h>

namespace {

class TSourceMemo : public QsciScintilla {
public:
  explicit TSourceMemo(TSession &session) : session_(session) {}

protected:
  /// Called for all ways to paste and to drop.
  QByteArray fromMimeData(const QMimeData *data, bool &rectangular) const override {
    // Nothing reaches the memo but what DataToPaste made of the data; when it gives nothing, an
    // empty array goes on instead of the original.
    const auto pasted = DataToPaste(*data, session_);
    if (pasted) NotePasted(pasted->text().toStdString(), QApplication::clipboard()->ownsClipboard(), session_);
    return pasted ? QsciScintilla::fromMimeData(pasted.get(), rectangular) : QByteArray();
  }

private:
  TSession &session_;
};

} // namespace

// Without a text of its own the view edits a TMessageHtml of the workspace.
TSourceView::TSourceView(TWorkspace &workspace, std::unique_ptr<TEditedText> text)
    : workspace_(workspace), text_(text ? std::move(text) : std::make_unique<TMessageHtml>(workspace)),
      memo_(new TSourceMemo(workspace)) {
  memo_->setObjectName("HtmlMemo");
  memo_->setUtf8(true);
  // setLexer takes no ownership: as its parent, the memo frees the lexer.
  memo_->setLexer(new THtmlLexer(memo_));
  memo_->setMarginType(0, QsciScintilla::NumberMargin);
  // QScintilla opens this margin for symbols by default; only the line numbers are wanted.
  memo_->setMarginWidth(1, 0);
  memo_->setAutoIndent(true);
  memo_->setIndentationsUseTabs(false);
  memo_->setTabWidth(2);
  memo_->setFrameShape(QFrame::NoFrame);
  memo_->setScrollWidthTracking(true);
  // Tracking only ever widens the scroll range, so it has to start small, or short lines would get
  // a scroll bar too.
  memo_->setScrollWidth(100);
  memo_->setContextMenuPolicy(Qt::NoContextMenu); // the page has one
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(memo_);
  setFocusProxy(memo_);
  // Each change restarts the timer, so a run of typing ends in one Commit after the last key.
  pause_.setSingleShot(true);
  pause_.setInterval(PauseBeforeCommit);
  connect(&pause_, &QTimer::timeout, this, &TSourceView::Commit);
  connect(memo_, &QsciScintilla::textChanged, this, &TSourceView::TextChanged);
  connect(memo_, &QsciScintilla::selectionChanged, this, &TSourceView::StateChanged);
  ReadOptions();
  Paint();
}

void TSourceView::ReadOptions() {
  memo_->setWrapMode(workspace_.Options.HtmlSourceWordWrap ? QsciScintilla::WrapWord : QsciScintilla::WrapNone);
}

/// The lexer brings colours of its own, for white paper.
void TSourceView::Paint() {
  const TColors &colors = Colors();
  QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
  font.setPointSizeF(Face(Type::Body).pointSizeF());
  QsciLexer *lexer = memo_->lexer();
  lexer->setDefaultPaper(colors.surface);
  lexer->setDefaultColor(colors.text);
  // Each style keeps its own font, paper and colour in the lexer, so a new style of THtmlLexer
  // needs a row here as well.
  for (const auto &[style, color] : {std::pair(THtmlLexer::Text, colors.text),
                                     {THtmlLexer::Tag, colors.accent},
                                     {THtmlLexer::Attribute, colors.warning},
                                     {THtmlLexer::Value, colors.success},
                                     {THtmlLexer::Entity, colors.danger},
                                     {THtmlLexer::Comment, colors.mutedText}}) {
    lexer->setFont(font, style);
    lexer->setPaper(colors.surface, style);
    lexer->setColor(color, style);
  }
  memo_->setColor(colors.text);
  memo_->setPaper(colors.surface);
  memo_->setCaretForegroundColor(colors.text);
  memo_->setSelectionBackgroundColor(colors.fill);
  memo_->setSelectionForegroundColor(colors.onFill);
  memo_->setMarginsBackgroundColor(colors.panel);
  memo_->setMarginsForegroundColor(colors.mutedText);
  memo_->setMarginsFont(font);
}

// The colours were copied into lexer and memo, and don't follow the palette until Paint copies
// them again.
void TSourceView::changeEvent(QEvent *event) {
  QWidget::changeEvent(event);
  if (event->type() == QEvent::PaletteChange && memo_) Paint();
}

void TSourceView::TextChanged() {
  // Room for one digit more than the last line number has: 250 lines are measured as "2500".
  memo_->setMarginWidth(0, QString::number(memo_->lines() * 10));
  // The margin above must fit shown content too, but only edits by the user count as a touch.
  if (isShowing_) return;
  text_->Touched();
  pause_.start();
  emit StateChanged();
}

void TSourceView::DoEditAction(EditItem item) {
  switch (item) {
  case EditItem::Undo: return memo_->undo();
  case EditItem::Cut: return memo_->cut();
  case EditItem::Copy: return memo_->copy();
  case EditItem::Paste: return ClipboardAnswers() ? memo_->paste() : void();
  case EditItem::Delete: return memo_->removeSelectedText();
  case EditItem::SelectAll: return memo_->selectAll();
  }
}

bool TSourceView::CanDo(EditItem item) const {
  switch (item) {
  case EditItem::Undo: return memo_->isUndoAvailable();
  case EditItem::Cut:
  case EditItem::Copy:
  case EditItem::Delete: return memo_->hasSelectedText();
  case EditItem::Paste: // see TDesignView
  case EditItem::SelectAll: return true;
  }
  return false;
}

void TSourceView::Redo() { memo_->redo(); }
bool TSourceView::CanRedo() const { return memo_->isRedoAvailable(); }
void TSourceView::FocusView() { memo_->setFocus(); }
// Replaces the selection; without one the field goes in at the cursor.
void TSourceView::InsertField(const std::string &field) { memo_->replaceSelectedText(QString::fromStdString(field)); }

std::string TSourceView::ChosenHtml() const { return memo_->selectedText().toStdString(); }

/// After a search to the other side the same place would be found again: it begins behind, or before, what is selected.
void TSourceView::Find(const std::string &text, bool fromStart, bool backward, std::function<void(bool)> then) {
  int line = 0, column = 0, endLine = 0, endColumn = 0;
  if (!fromStart) {
    memo_->getSelection(&line, &column, &endLine, &endColumn);
    // getSelection gives -1 when nothing is selected; the cursor then serves as both ends.
    if (line < 0) memo_->getCursorPosition(&line, &column), endLine = line, endColumn = column;
  }
  // Plain text, in any case, parts of words too, without wrapping round. With columns 5 to 9
  // selected, a forward search starts at 9 and a backward one at 5.
  then(memo_->findFirst(QString::fromStdString(text), false, false, false, false, !backward, backward ? line : endLine,
                        backward ? column : endColumn));
}

// The campaign's content

void TSourceView::ShowContent() {
  std::string source = text_->Get();
  // ISO-8859-1 has no euro sign, so for such a project the entity is shown as the sign itself.
  if (EqualNoCase(workspace_.Campaign.Content.GetProjectCharset(), "iso-8859-1"))
    source = Replace(source, "&euro;", "€");
  const QString text = QString::fromStdString(source);
  // setText drops the undo history and moves the cursor, so an equal text is left alone.
  if (text == memo_->text()) return;
  const QScopedValueRollback showing(isShowing_, true);
  int line = 0, column = 0;
  memo_->getCursorPosition(&line, &column);
  memo_->setText(text);
  memo_->setModified(false);
  memo_->setCursorPosition(std::min(line, memo_->lines() - 1), 0);
  // A commit still waiting belonged to the text just replaced.
  pause_.stop();
}

void TSourceView::Commit() {
  pause_.stop();
  if (!memo_->isModified()) return;
  // Cleared before storing, so that a ShowContent or Commit during Set doesn't find the same edit
  // pending.
  memo_->setModified(false);
  const QScopedValueRollback taking(isTaking_, true);
  const std::string html = memo_->text().toStdString();
  // The stored source is read as an argument, before Set replaces it: TakeObjects needs both the
  // new and the previous one.
  text_->Set(TIncludedPictures(text_->Folder()).TakeObjects(html, text_->Get()));
}
