/*
 * Shows one value of the list in a control that suits its kind and reports edits, focus and
 * stepping keys as signals. A value comes in through ShowValue, which writes the control under the
 * isShowing_ flag so that the resulting change signals are not taken for typing. Value() turns the
 * control's content back into the form of the list, and Taken() records that the list holds it.
 * Keys reach the panel through an event filter on the control, before the control sees them.
 */
#include "recipients/windows/FieldPanel.h"
#include "shared/Greetings.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/EditText.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/TextEdit.h"
#include "ui/grids/GridColumns.h"
#include <QComboBox>
#include <QFocusEvent>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QScopedValueRollback>
#include <QTextBlock>
#include <QToolButton>
#include <QVBoxLayout>
#include <utility>

namespace {

constexpr QSize SmallestCell(217, 57);
constexpr int ColumnCharacters = 30; // of a larger type

/// Line breaks of comments, which a list holds in one line.
constexpr QChar StoredBreak = '|';

/// Two lines in the place of one, which begin where the text of other fields does.
class TMemo : public TTextEdit {
public:
  TMemo() {
    document()->setDocumentMargin(1);
    setViewportMargins(Space::Tight + 1, 0, 0, 0);
  }
};

} // namespace

// MakeControl() runs while the members are initialised. It reads Kind and sets one of line_, memo_
// and greetings_, so control_ has to stay declared after these: otherwise their nullptr
// initialisers would wipe out what it set.
TFieldPanel::TFieldPanel(int field, ContentKind kind, const std::string &caption)
    : Kind(kind), Field(field), caption_(new QLabel), menu_(new QToolButton), control_(MakeControl()) {
  const auto picture = new QLabel;
  picture->setPixmap(GetPictureByContentID(kind).pixmap(int(Size::Icon) - Space::Tight));
  caption_->setFont(Face(Type::Small));
  caption_->setTextFormat(Qt::PlainText);
  // An ignored width lets a long name be clipped instead of widening the panel.
  caption_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  caption_->setBuddy(control_);
  menu_->setIcon(Icon("caret-down", Tone::Muted));
  menu_->setAutoRaise(true);
  menu_->setIconSize({10, 10});
  menu_->setFixedSize(18, 14);
  // A click on the arrow leaves the focus, and so the caret, in the control.
  menu_->setFocusPolicy(Qt::NoFocus);
  connect(menu_, &QToolButton::clicked, this, &TFieldPanel::MenuWanted);
  const auto top = new QHBoxLayout;
  top->setSpacing(Space::Tight);
  top->addWidget(picture);
  top->addWidget(caption_, 1);
  top->addWidget(menu_);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Tight, 1, Space::Tight, 2);
  column->setSpacing(1);
  column->addLayout(top);
  column->addWidget(control_, 1);
  control_->installEventFilter(this);
  SetCaption(caption);
}

// One of the three pointers is set and the others stay null; the other methods tell the kind of
// control by that.
QWidget *TFieldPanel::MakeControl() {
  if (Kind == ContentKind::Greeting) {
    greetings_ = new QComboBox;
    for (const std::string &greeting : GreetingChoices()) greetings_->addItem(QString::fromStdString(greeting));
    // A combo box sends activated for a person's choice, not for setCurrentIndex(). The
    // textChanged signals of the other two controls also come from changes by the program, which
    // is why Changed() looks at isShowing_.
    connect(greetings_, &QComboBox::activated, this, &TFieldPanel::Changed);
    return greetings_;
  }
  if (Kind == ContentKind::Comments) {
    memo_ = new TMemo;
    connect(memo_, &QPlainTextEdit::textChanged, this, &TFieldPanel::Changed);
    return memo_;
  }
  line_ = new QLineEdit;
  connect(line_, &QLineEdit::textChanged, this, &TFieldPanel::Changed);
  return line_;
}

void TFieldPanel::SetCaption(const std::string &caption) {
  caption_->setText(QString::fromStdString(caption));
  control_->setAccessibleName(caption_->text());
}

void TFieldPanel::SetEditable(bool editable) {
  isEditable_ = editable;
  TakeKeys();
}

// Typing needs both the owner's consent and a value shown whole. A cut value stays locked whatever
// SetEditable() says, because Value() would give back only its beginning.
void TFieldPanel::TakeKeys() {
  const bool editable = isEditable_ && !isCut_;
  if (line_) line_->setReadOnly(!editable); // the text can be copied
  if (memo_) memo_->setReadOnly(!editable);
  if (greetings_) greetings_->setEnabled(editable);
  // A locked field can still be clicked, but Tab passes it by. IsEditable() reads the answer from
  // this policy, so a change here also changes where stepping stops.
  control_->setFocusPolicy(editable ? Qt::StrongFocus : Qt::ClickFocus);
}

bool TFieldPanel::IsEditable() const { return control_->focusPolicy() == Qt::StrongFocus; }

void TFieldPanel::SetHasMenu(bool hasMenu) { menu_->setVisible(hasMenu); }

QSize TFieldPanel::sizeHint() const {
  const QFontMetrics type(font());
  const int control = std::max<int>(type.height() + Space::Near, int(Size::Control) - Space::Tight);
  return QSize(type.averageCharWidth() * ColumnCharacters, QFontMetrics(Face(Type::Small)).height() + control + 6)
      .expandedTo(SmallestCell);
}

// The value

void TFieldPanel::ShowValue(std::string_view value, bool isSamePerson) {
  // The comparison is with the list's value, not with the text on screen. A refresh for the same
  // person therefore keeps unfinished typing and the caret, while another person's equal value is
  // still written anew.
  if (isSamePerson && value == value_) return;
  Taken(value);
  SetText(value);
}

void TFieldPanel::Taken(std::string_view value) {
  value_ = value;
  isEdited_ = false;
}

void TFieldPanel::SetText(std::string_view value) {
  const QScopedValueRollback showing(isShowing_, true);
  if (std::exchange(isCut_, value.size() > LongestEditedText) != isCut_) {
    control_->setToolTip(isCut_ ? QString::fromStdString(Loc("qsTextTooLongToEdit")) : QString());
    TakeKeys();
  }
  value = value.substr(0, LongestEditedText);
  QString text = QString::fromStdString(std::string(value));
  if (greetings_) return ShowGreeting(value);
  if (memo_) return memo_->setPlainText(text.replace(StoredBreak, '\n'));
  line_->setText(text);
  // A long value is then seen from its start, since setText() leaves the caret at the end.
  line_->setCursorPosition(0);
}

/// Lists of another language say "Frau"; that stays as it is.
void TFieldPanel::ShowGreeting(std::string_view value) {
  // Entries up to this index match the numbers of Greeting. At most one more follows, for a text
  // that is not recognised, and the one of the previous person is removed first. With "Frau" the
  // extra entry stands at index `known`, and Value() returns its text unchanged.
  const auto known = static_cast<int>(GreetingChoices().size());
  while (greetings_->count() > known) greetings_->removeItem(known);
  const Greeting greeting = GetTCiviliteWithGreetingQV(value);
  // A blank value also gives Greeting::None, but it needs no entry of its own.
  const bool isOther = greeting == Greeting::None && !TrimView(value).empty();
  if (isOther) greetings_->addItem(QString::fromStdString(std::string(value)));
  greetings_->setCurrentIndex(isOther ? known : static_cast<int>(greeting));
}

std::string TFieldPanel::Value() const {
  if (greetings_ && greetings_->currentIndex() >= static_cast<int>(GreetingChoices().size()))
    return greetings_->currentText().toStdString();
  if (greetings_) return GetGreetingToWriteInQV(static_cast<Greeting>(greetings_->currentIndex()));
  // The reverse of SetText(): a comment stored as "a|b" is shown in two lines and comes back as
  // "a|b".
  return (memo_ ? memo_->toPlainText().replace('\n', StoredBreak) : line_->text()).toStdString();
}

void TFieldPanel::Changed() {
  if (isShowing_) return;
  if (memo_ && memo_->toPlainText().contains(StoredBreak)) { // typed or pasted: it is a line break here too
    // Each replacement sends textChanged and would enter this method again; the flag stops that,
    // and the edit is reported once below.
    const QScopedValueRollback showing(isShowing_, true);
    for (QTextCursor found; !(found = memo_->document()->find(StoredBreak)).isNull();) {
      // Joining the previous edit block makes the replacement part of the typing, so one undo
      // takes back both. Editing through a cursor also keeps the undo history, which
      // setPlainText() would clear.
      found.joinPreviousEditBlock();
      found.insertBlock();
      found.endEditBlock();
    }
  }
  isEdited_ = true;
  emit Edited();
}

// Keys

bool TFieldPanel::KeyPressed(int key, Qt::KeyboardModifiers modifiers) {
  const bool isReturn = key == Qt::Key_Return || key == Qt::Key_Enter;
  if (key == Qt::Key_Escape) return emit EscapeWanted(), true;
  if (!isReturn && key != Qt::Key_Tab && key != Qt::Key_Backtab) return false;
  const bool isBack = key == Qt::Key_Backtab || modifiers & Qt::ShiftModifier;
  // In a memo, plain Return goes on to the control, Ctrl+Return steps forward and Shift+Return
  // steps back. In the other controls Return steps like Tab.
  if (isReturn && memo_ && !isBack && !(modifiers & Qt::ControlModifier)) return false; // a new line
  return emit StepWanted(isBack ? -1 : 1), true;
}

bool TFieldPanel::eventFilter(QObject *control, QEvent *event) {
  if (LeavesKeyToPage(control, *event)) return true;
  switch (event->type()) {
  case QEvent::KeyPress: {
    const auto key = static_cast<QKeyEvent *>(event);
    return KeyPressed(key->key(), key->modifiers());
  }
  case QEvent::ShortcutOverride: // the keys of the list don't reach into its fields
    if (greetings_ && static_cast<QKeyEvent *>(event)->modifiers() != Qt::AltModifier &&
        static_cast<QKeyEvent *>(event)->key() == Qt::Key_Delete) {
      // Accepting the override makes Qt deliver Delete to the combo box as an ordinary key press
      // instead of triggering a shortcut.
      event->accept();
      return true;
    }
    break;
  case QEvent::Wheel:
    if (!greetings_) break;
    event->ignore(); // it scrolls: nobody's greeting changes on the way
    return true;
  case QEvent::FocusIn: emit Entered(); break;
  case QEvent::FocusOut:
    // Opening a popup or switching windows takes the focus for a while without the person being
    // done with the field. Entered() is sent whenever the focus returns, so it can come twice
    // without Left() in between.
    if (const Qt::FocusReason reason = static_cast<QFocusEvent *>(event)->reason();
        reason != Qt::PopupFocusReason && reason != Qt::ActiveWindowFocusReason)
      emit Left();
    break;
  default: break;
  }
  return QFrame::eventFilter(control, event);
}
