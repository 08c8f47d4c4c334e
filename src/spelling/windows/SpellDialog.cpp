/*
 * Shows one mistake at a time and passes the person's decision on to a TSpellWalk, which goes
 * through the text. The walk answers with Prompt, upon which the fields are filled and suggestions
 * are asked for, or with Finished, upon which the dialog closes. Suggestions arrive later and are
 * dropped if the walk has moved on. Enable() is the one place that decides which controls can be
 * used, from the mistake, the replacement text and whether the window is active.
 */
#include "spelling/windows/SpellDialog.h"
#include "shared/Loc.h"
#include "spelling/windows/SpelledView.h"
#include "ui/Look.h"
#include <QEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QScreen>

TTovarelleSpellDialog::TTovarelleSpellDialog(TSpelling &spelling, TSpelledView &view, std::function<void()> showOptions)
    : TTradForm("SpellDialog", view.Widget().window()), spelling_(spelling), walk_(spelling, view) {
  // The dialog deletes itself when closed, so whoever makes it with new needn't keep it, and late
  // answers must check that it still exists.
  setAttribute(Qt::WA_DeleteOnClose);
  const auto upper = new QHBoxLayout;
  upper->setSpacing(Space::Group);
  upper->addWidget(MakeFields(), 1);
  upper->addLayout(MakeCommands());
  const auto all = new QVBoxLayout(this);
  all->setSpacing(Space::Group);
  all->addLayout(upper);
  all->addLayout(MakeLastRow(std::move(showOptions)));
  TradControls();
  connect(&walk_, &TSpellWalk::Prompt, this, &TTovarelleSpellDialog::PromptWord);
  // Listeners hear of the end while the dialog still exists; closing then leads to its deletion.
  connect(&walk_, &TSpellWalk::Finished, this, [this] {
    emit Finished();
    close();
  });
  connect(&view, &TSpellTarget::Selected, this, &TTovarelleSpellDialog::PlaceBelow);
  connect(&view, &TSpelledView::Left, this, &QWidget::close); // it would write over what is edited elsewhere
}

QWidget *TTovarelleSpellDialog::MakeFields() {
  const auto fields = new QWidget;
  const auto column = new QVBoxLayout(fields);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Tight);
  // Makes a label with its field below and gives back the label, for callers that change its text
  // later. The extra space is left out above the first pair.
  const auto add = [&](const char *label, QWidget *field, const char *name) {
    const auto text = new QLabel;
    text->setObjectName(label);
    text->setBuddy(field);
    field->setObjectName(name);
    if (column->count()) column->addSpacing(Space::Near);
    column->addWidget(text);
    column->addWidget(field);
    return text;
  };
  notFound_ = new QLineEdit;
  notFound_->setReadOnly(true);
  // The tab key passes over this field, but its text can still be clicked and copied.
  notFound_->setFocusPolicy(Qt::ClickFocus);
  notFoundText_ = add("NotFoundText", notFound_, "NotFoundEdit");
  replaceWith_ = new QLineEdit;
  add("ReplaceWithText", replaceWith_, "ReplaceWithEdit");
  suggestions_ = new QListWidget;
  add("SuggestionsText", suggestions_, "SuggestionsListbox");
  // Enable() uses buttons that are made only after these fields, so no text may be set before the
  // constructor has made them all.
  connect(replaceWith_, &QLineEdit::textChanged, this, [this] { Enable(true); });
  connect(suggestions_, &QListWidget::currentTextChanged, this, [this](const QString &text) {
    // The line that tells of no suggestions is no word to write, and clearing the list gives an
    // empty text; neither may get into the field.
    if (hasSuggestions_ && !text.isEmpty()) replaceWith_->setText(text);
  });
  connect(suggestions_, &QListWidget::itemDoubleClicked, this, [this] { walk_.Change(By()); });
  notFound_->installEventFilter(this);
  return fields;
}

/// A double click on the word takes it over, to be changed by hand.
bool TTovarelleSpellDialog::eventFilter(QObject *object, QEvent *event) {
  // The field is disabled for repeated words and while another window is active, and then it isn't
  // filled this way either.
  if (object == notFound_ && event->type() == QEvent::MouseButtonDblClick && replaceWith_->isEnabled())
    replaceWith_->setText(notFound_->text());
  return TTradForm::eventFilter(object, event);
}

QPushButton *TTovarelleSpellDialog::Add(const char *name, QBoxLayout &layout, std::function<void()> run) {
  const auto button = new QPushButton;
  button->setObjectName(name);
  // An auto-default button with the focus would take the Enter key, which is meant for the button
  // that MakeCommands makes the default.
  button->setAutoDefault(false);
  layout.addWidget(button);
  connect(button, &QPushButton::clicked, this, std::move(run));
  return button;
}

QLayout *TTovarelleSpellDialog::MakeCommands() {
  const auto column = new QVBoxLayout;
  column->setSpacing(Space::Near);
  change_ = Add("ChangeButton", *column, [this] { walk_.Change(By()); });
  change_->setDefault(true);
  changeAll_ = Add("ChangeAllButton", *column, [this] { walk_.ChangeAll(By()); });
  ignore_ = Add("IgnoreButton", *column, [this] { walk_.Ignore(); });
  ignoreAll_ = Add("IgnoreAllButton", *column, [this] { walk_.IgnoreAll(); });
  add_ = Add("AddButton", *column, [this] { walk_.Add(); });
  autoCorrect_ = Add("AutoCorrectButton", *column, [this] { walk_.AutoCorrect(By()); });
  column->addStretch();
  return column;
}

QLayout *TTovarelleSpellDialog::MakeLastRow(std::function<void()> showOptions) {
  const auto row = new QHBoxLayout;
  row->setSpacing(Space::Near);
  undo_ = Add("UndoButton", *row, [this] { walk_.Undo(); });
  // Without a function options_ stays null, which Enable() allows for.
  if (showOptions) options_ = Add("OptionsButton", *row, std::move(showOptions));
  row->addStretch();
  Add("CancelButton", *row, [this] { close(); });
  return row;
}

// Doesn't show the window: PromptWord does so at the first mistake, so a text without any never
// brings it up.
void TTovarelleSpellDialog::Start() { walk_.Resume(); }

std::string TTovarelleSpellDialog::By() const { return replaceWith_->text().toStdString(); }

void TTovarelleSpellDialog::PromptWord() {
  // A copy, since the walk's own mistake can change while this one is still needed.
  const TSpellMistake mistake = *walk_.Mistake();
  notFound_->setText(QString::fromStdString(mistake.Word));
  notFoundText_->setText(
      QString::fromStdString(Loc(mistake.IsRepeated ? "qsSpellRepeated" : "SpellDialog.NotFoundText.Caption")));
  suggestions_->clear();
  hasSuggestions_ = false;
  // A repeated word gets its replacement at once. For others the field is emptied, which lets
  // ShowSuggestions fill in the first suggestion.
  replaceWith_->setText(QString::fromStdString(mistake.IsRepeated ? mistake.Once() : ""));
  // Needed although textChanged calls it too: setting the text that is already there sends no
  // signal, but the kind of mistake may be another.
  Enable(true);
  if (!isVisible()) show();
  (mistake.IsRepeated ? static_cast<QWidget *>(change_) : replaceWith_)->setFocus();
  if (!mistake.IsRepeated)
    spelling_.Suggest(mistake.Word,
                      [self = QPointer(this), word = mistake.Word](const std::vector<std::string> &found) {
                        // The answer may come after the dialog was closed, the walk has ended or
                        // the person has gone on. If "tset" was asked for and "teh" is shown by
                        // now, the words for "tset" are dropped.
                        if (self && self->walk_.Mistake() && self->walk_.Mistake()->Word == word)
                          self->ShowSuggestions(found);
                      });
}

void TTovarelleSpellDialog::ShowSuggestions(const std::vector<std::string> &found) {
  const QSignalBlocker blocker(suggestions_); // what was typed meanwhile stays
  suggestions_->clear();
  hasSuggestions_ = !found.empty();
  for (const std::string &word : found) suggestions_->addItem(QString::fromStdString(word));
  // This line only informs: hasSuggestions_ is false here, so Enable() leaves the list disabled.
  if (found.empty()) suggestions_->addItem(QString::fromStdString(Loc("qsSpellNoSuggestion")));
  else if (replaceWith_->text().isEmpty()) {
    // The list's signals are blocked, so choosing the row doesn't fill the field; the next line
    // does.
    suggestions_->setCurrentRow(0);
    replaceWith_->setText(QString::fromStdString(found[0]));
  }
  Enable(true);
}

void TTovarelleSpellDialog::Enable(bool on) {
  // From here on `on` implies that there is a mistake, so the next line may dereference it.
  on = on && !isDeactivated_ && walk_.Mistake();
  // A repeated word can only be changed or ignored once. Its field is disabled but holds text, so
  // the Change button still works.
  const bool isWord = on && !walk_.Mistake()->IsRepeated, hasText = !replaceWith_->text().isEmpty();
  replaceWith_->setEnabled(isWord);
  suggestions_->setEnabled(isWord && hasSuggestions_);
  ignore_->setEnabled(on);
  change_->setEnabled(on && hasText);
  ignoreAll_->setEnabled(isWord);
  add_->setEnabled(isWord);
  for (QPushButton *button : {changeAll_, autoCorrect_}) button->setEnabled(isWord && hasText);
  undo_->setEnabled(on && walk_.CanUndo());
  if (options_) options_->setEnabled(on);
}

/// The text may be edited while another window is in use.
void TTovarelleSpellDialog::changeEvent(QEvent *event) {
  // Goes on only if the state really differs from the noted one: active but noted as inactive, or
  // the reverse. Further events of this kind do nothing.
  if (event->type() == QEvent::ActivationChange && isVisible() && isActiveWindow() == isDeactivated_) {
    // Noted before Enable() and Resume(), as both lead to code that reads it. On return the walk
    // resumes, because the mistake shown may be gone from the text.
    isDeactivated_ = !isActiveWindow();
    Enable(true);
    if (!isDeactivated_) walk_.Resume();
  }
  TTradForm::changeEvent(event);
}

/// The word in question stays in sight; else the dialog doesn't move, so that its buttons are where they were.
void TTovarelleSpellDialog::PlaceBelow(const QRect &word) {
  // Before the first showing the size isn't settled yet, and the place is reckoned from it.
  if (!isVisible()) adjustSize();
  // The word must be given in screen coordinates, like these two rectangles.
  const QRect free = screen()->availableGeometry(), here = frameGeometry();
  if (isVisible() && !here.intersects(word)) return;
  const QRect window = parentWidget()->frameGeometry();
  const int left = std::min(window.right(), free.right()) - here.width() - Space::Page;
  const int below = word.bottom() + Space::Page;
  // Below the word if there is room, else above. Were the gap 10, the dialog 300 high and the
  // screen's bottom 1079, a word from 780 to 800 would give 810 + 300 = 1110, too low, so the top
  // would be 780 - 10 - 300 = 470.
  const int top = below + here.height() <= free.bottom() ? below : word.top() - Space::Page - here.height();
  // On a small screen the left and upper edges win, so that the beginning of the dialog stays in
  // sight.
  move(std::max(free.left(), left), std::max(free.top(), top));
}
