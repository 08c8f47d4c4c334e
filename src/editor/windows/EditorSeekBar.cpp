/*
 * A search field with buttons that hands the text to the view it belongs to. Typing only refreshes
 * the buttons; Enter and the arrows start a search, and the view's answer comes back through a
 * callback that colours the field. What was sought last is remembered, so that Enter knows whether
 * to go on from the present place or to begin at the top.
 */
#include "editor/windows/EditorSeekBar.h"
#include "editor/windows/EditView.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QApplication>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPointer>
#include <QToolButton>

TEditorSeekBar::TEditorSeekBar(TEditView &view, const char *field) : view_(view), text_(new QLineEdit) {
  setObjectName("EditorSeekBar");
  text_->setObjectName(field);
  text_->setClearButtonEnabled(true);
  text_->setMaximumWidth(420);
  const auto row = new QHBoxLayout(this);
  row->setContentsMargins(Space::Row, Space::Tight, Space::Row, Space::Tight);
  row->setSpacing(Space::Tight);
  row->addWidget(text_, 1);
  const auto button = [&](const char *name, const char *icon, const std::function<void()> &run) {
    const auto made = new QToolButton;
    made->setObjectName(name);
    made->setIcon(Icon(icon));
    made->setAutoRaise(true);
    connect(made, &QToolButton::clicked, this, run);
    row->addWidget(made);
    return made;
  };
  // Both arrows must exist before the first Update(), which enables or disables them.
  previous_ = button("SeekPrev", "caret-up", [this] { Previous(); });
  next_ = button("SeekNext", "caret-down", [this] { Next(); });
  row->addStretch();
  button("SeekClose", "x", [this] { Close(); });
  connect(text_, &QLineEdit::textChanged, this, &TEditorSeekBar::Update);
  hide();
  Update();
  (new TFormTexts(this, "EditorSeekBar"))->Fill();
}

void TEditorSeekBar::Open() {
  show();
  text_->setFocus();
  text_->selectAll();
}

/// A hidden field gives the keyboard on as the tab key does, and a page that gets it so forgets what was selected.
void TEditorSeekBar::Close() {
  view_.FocusView();
  hide();
}

bool TEditorSeekBar::CanSearch() const { return !text_->text().trimmed().isEmpty() && view_.CanFind(); }

// Runs at each change of the text. The fresh palette takes away the red that a failed search left
// behind.
void TEditorSeekBar::Update() {
  QPalette palette;
  text_->setPalette(palette);
  next_->setEnabled(CanSearch());
  previous_->setEnabled(CanSearch());
}

void TEditorSeekBar::Search(bool fromStart, bool backward) {
  if (!CanSearch()) return;
  // Set before Find, since a view may answer within the call and the answer may clear it. It keeps
  // the blanks that the view doesn't get, because keyPressEvent compares it with the field as
  // typed.
  sought_ = text_->text();
  view_.Find(text_->text().trimmed().toStdString(), fromStart, backward, [bar = QPointer(this)](bool found) {
    // The answer may also come when the bar is already gone.
    if (!bar) return;
    if (!found) bar->sought_.clear();
    QPalette palette;
    if (!found) {
      palette.setColor(QPalette::Text, Colors().danger);
      QApplication::beep();
    }
    bar->text_->setPalette(palette);
  });
}

/// The keyboard stays here: in the page the next Enter would write over what was found.
void TEditorSeekBar::keyPressEvent(QKeyEvent *event) {
  if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
    // The first Enter on "abc" finds sought_ different and starts at the top; the second finds it
    // equal and goes to the next place. After a miss sought_ is empty, so Enter starts at the top
    // again. With Shift it goes backward from the present place.
    event->modifiers() & Qt::ShiftModifier ? Previous() : Search(sought_ != text_->text(), false);
  } else if (event->key() == Qt::Key_Escape) Close();
  else QFrame::keyPressEvent(event);
}
