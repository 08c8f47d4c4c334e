/*
 * Checks a plain text widget and underlines mistakes without changing its document. Edited drops
 * the marks that a change touches and restarts the pause; Mark then checks the lines in sight and
 * keeps each mistake with a text cursor, which Qt moves along with later edits. Show draws the
 * marks, except on the word still being written. A typed character that ends a word also sends
 * that word to CorrectBefore. A pop-up menu takes its mistake from the same marks, through Choose.
 */
#include "spelling/windows/SpelledText.h"
#include "ui/Look.h"
#include <QContextMenuEvent>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QTextBlock>
#include <algorithm>

namespace {

bool EndsWord(QChar c) { return c.isSpace() || QString(".,;:!?)").contains(c) || c == QChar::ParagraphSeparator; }

/// Places in characters of the widget, for places in bytes that grow.
class TPlaces {
public:
  TPlaces(const std::string &text, int start) : text_(text), at_(start) {}
  // Decodes only the bytes since the last call, so a run over many mistakes reads the text once.
  // Hence `byte` may not go back. With a start of 10 and the text "né teh", byte 4 gives 13.
  int At(size_t byte) {
    at_ += int(QString::fromUtf8(text_.data() + byte_, qsizetype(byte - byte_)).size());
    byte_ = byte;
    return at_;
  }

private:
  const std::string &text_;
  size_t byte_ = 0;
  int at_;
};

} // namespace

TSpelledText::TSpelledText(TSpelling &spelling, QPlainTextEdit &edit, const char *version)
    : TSpelledView(spelling, edit, version), edit_(edit) {
  connect(edit.document(), &QTextDocument::contentsChange, this, &TSpelledText::Edited);
  connect(&edit, &QPlainTextEdit::cursorPositionChanged, this, [this] {
    // Once the cursor leaves the end of the word being written, the word counts as finished and
    // may get its underline.
    if (writing_ < 0 || edit_.textCursor().position() == writing_) return;
    writing_ = -1;
    Show();
  });
  // Only lines in sight are checked, so scrolling calls for another check.
  connect(edit.verticalScrollBar(), &QScrollBar::valueChanged, this, [this] { Touch(); });
  edit.viewport()->installEventFilter(this);
}

QTextCursor TSpelledText::Place(size_t begin, size_t end) const {
  // A paragraph break is one '\n' here and one position in the document, so characters counted in
  // this text are cursor positions too.
  const std::string text = edit_.toPlainText().toStdString();
  TPlaces places(text, 0);
  QTextCursor place(edit_.document());
  place.setPosition(places.At(std::min(begin, text.size())));
  place.setPosition(places.At(std::min(end, text.size())), QTextCursor::KeepAnchor);
  return place;
}

void TSpelledText::Read(std::function<void(const std::vector<std::string> &)> then) {
  then({edit_.toPlainText().toStdString()});
}

void TSpelledText::Select(size_t, size_t begin, size_t end) {
  QTextCursor place = Place(begin, end);
  edit_.setTextCursor(place);
  // Measured after the cursor is set, since that may scroll the text. The box spans the caret at
  // the word's end and the caret at its start.
  const QRect last = edit_.cursorRect();
  place.setPosition(place.selectionStart());
  const QRect word = edit_.cursorRect(place).united(last);
  emit Selected({edit_.viewport()->mapToGlobal(word.topLeft()), word.size()});
}

void TSpelledText::Replace(size_t, size_t begin, size_t end, const std::string &by) {
  Place(begin, end).insertText(QString::fromStdString(by));
}

void TSpelledText::Together(const std::function<void()> &change) {
  // The edit block makes all replacements a single step for undo.
  QTextCursor all(edit_.document());
  all.beginEditBlock();
  change();
  all.endEditBlock();
}

void TSpelledText::ReplaceChosen(const std::string &by) { chosenPlace_.insertText(QString::fromStdString(by)); }

// While typing

void TSpelledText::Edited(int at, int removed, int added) {
  // One character typed at 7 gives 8; a deletion at 7 gives 7.
  writing_ = added < 2 ? at + added : -1; // else it was put in
  // Both edges count as touched: a letter added at 7 to a word marked from 4 to 7 makes another
  // word of it.
  const auto touched = std::remove_if(marks_.begin(), marks_.end(), [at](const TMark &mark) {
    return mark.place.selectionStart() <= at && mark.place.selectionEnd() >= at;
  });
  if (touched != marks_.end()) {
    marks_.erase(touched, marks_.end());
    // The signal comes while the document is still changing, so drawing and correcting wait for
    // the event loop.
    QTimer::singleShot(0, this, &TSpelledText::Show);
  }
  if (added == 1 && !removed && EndsWord(edit_.document()->characterAt(at)))
    QTimer::singleShot(0, this, [this, at] { CorrectBefore(at); });
  Touch();
}

void TSpelledText::CorrectBefore(int at) {
  const QTextBlock block = edit_.document()->findBlock(at);
  const std::string line = block.text().left(at - block.position()).toStdString();
  const auto words = WordsOf(line, spelling_.Settings().Rules);
  // The last word must reach right up to the typed character. After "teh" a comma passes, but a
  // second space doesn't, as the line then ends in a space.
  if (words.empty() || words.back().End != line.size()) return;
  const std::string word = line.substr(words.back().Begin);
  const int length = int(QString::fromStdString(word).size());
  spelling_.Correct(word, [self = QPointer(this), word, at, length](const std::string &right) {
    if (!self || !self->IsShown()) return;
    QTextCursor place(self->edit_.document());
    place.setPosition(at - length);
    // The count includes the final paragraph separator, so the last valid position is one less.
    place.setPosition(std::min(at, self->edit_.document()->characterCount() - 1), QTextCursor::KeepAnchor);
    // The text may have changed before the answer came, so only the very same word at the same
    // place is replaced.
    if (place.selectedText().toStdString() == word) place.insertText(QString::fromStdString(right));
  });
}

void TSpelledText::Mark() {
  if (!IsOn()) marks_.clear();
  // When checking is off, this call to Show takes the old underlines away. A hidden view keeps its
  // marks.
  if (!IsOn() || !IsShown()) return Show();
  const QTextBlock first = edit_.cursorForPosition({0, 0}).block();
  const QTextBlock last = edit_.cursorForPosition(edit_.viewport()->rect().bottomRight()).block();
  QString text;
  for (QTextBlock block = first; block.isValid(); block = block.next()) {
    // The added '\n' stands for the break between blocks, so places go on counting correctly from
    // the first block's position.
    text += block.text() + '\n';
    if (block == last) break;
  }
  spelling_.Check({text.toStdString()}, [self = QPointer(this), text = text.toStdString(), start = first.position(),
                                         revision = edit_.document()->revision()](const TSpelling::TMistakes &found) {
    // Places belong to the revision that was sent; after an edit they would underline the wrong
    // letters.
    if (!self || self->edit_.document()->revision() != revision || found.empty()) return; // there is a next check
    self->marks_.clear();
    TPlaces places(text, start);
    // TPlaces only goes forward, so this relies on mistakes in rising order that don't overlap.
    for (const TSpellMistake &mistake : found[0]) {
      QTextCursor place(self->edit_.document());
      place.setPosition(places.At(mistake.Begin));
      place.setPosition(places.At(mistake.End), QTextCursor::KeepAnchor);
      self->marks_.push_back({place, mistake});
    }
    self->Show();
  });
}

void TSpelledText::Show() {
  QList<QTextEdit::ExtraSelection> lines;
  for (const TMark &mark : marks_) {
    // A mark whose text was deleted has no selection left and is passed over too.
    if (mark.place.selectionEnd() == writing_ || !mark.place.hasSelection()) continue;
    QTextEdit::ExtraSelection line;
    line.cursor = mark.place;
    line.format.setUnderlineStyle(QTextCharFormat::WaveUnderline);
    line.format.setUnderlineColor(Colors().danger);
    lines.push_back(line);
  }
  // Setting nothing over nothing is spared.
  if (!lines.empty() || !edit_.extraSelections().empty()) edit_.setExtraSelections(lines);
}

// The pop-up menu

void TSpelledText::Choose(const QTextCursor &at) {
  chosen_.reset();
  const auto found = std::ranges::find_if(marks_, [&](const TMark &mark) {
    return mark.place.selectionStart() <= at.position() && mark.place.selectionEnd() >= at.position();
  });
  if (found == marks_.end()) return;
  chosen_ = found->mistake;
  chosenPlace_ = found->place;
}

bool TSpelledText::eventFilter(QObject *object, QEvent *event) {
  if (event->type() == QEvent::ContextMenu) {
    const auto menu = static_cast<QContextMenuEvent *>(event);
    // The position of a mouse event is in the viewport's coordinates. A menu opened by key goes by
    // the text cursor.
    const bool isMouse = menu->reason() == QContextMenuEvent::Mouse && object == edit_.viewport();
    const QTextCursor at = isMouse ? edit_.cursorForPosition(menu->pos()) : edit_.textCursor();
    // As everywhere, the menu is for the place of the click.
    if (isMouse && !edit_.textCursor().hasSelection()) edit_.setTextCursor(at);
    // The filter runs before the widget gets the event, so the mistake is known by the time the
    // menu opens.
    Choose(at);
  } else if (event->type() == QEvent::Resize) {
    Touch();
  }
  return TSpelledView::eventFilter(object, event);
}
