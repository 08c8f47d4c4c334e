/*
 * Lets a person fill in one condition from a column, a comparison and a value, and proposes known
 * values while they type. Show loads a rule into the three fields and Rule reads it back; a change
 * in one of them emits Edited. A change of column also refills the proposals. The event filter
 * hands keys and clicks that the open list of proposals would swallow to the fields behind it.
 */
#include "contents/windows/RuleFields.h"
#include "contents/ConditionalContents.h"
#include "message/References.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QAbstractItemView>
#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QCompleter>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QRegularExpressionValidator>
#include <QStringListModel>
#include <algorithm>
#include <string>

// Keeps a reference to the contents, which must outlive this widget: ColumnChanged asks them again
// at each change of column.
TRuleFields::TRuleFields(const TConditionalContents &contents)
    : contents_(contents), field_(new QComboBox), kind_(new QComboBox), value_(new QLineEdit),
      values_(new QStringListModel(this)) {
  setObjectName("RuleFields");
  field_->setObjectName("CBChamps");
  kind_->setObjectName("CBRecherche");
  value_->setObjectName("EValue");
  std::vector<std::string> captions = contents.GetListOfRecipientField();
  std::ranges::sort(captions, {}, LowerText);
  for (const std::string &caption : captions) field_->addItem(QString::fromStdString(caption));
  field_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
  field_->setMinimumContentsLength(14);
  ShowTexts();

  // Stored files part texts with these.
  value_->setValidator(new QRegularExpressionValidator(QRegularExpression("[^\u00A4\u001F\r\n]*"), value_));
  const auto completer = new QCompleter(values_, value_);
  completer->setCaseSensitivity(Qt::CaseInsensitive);
  completer->setFilterMode(Qt::MatchContains);
  completer->setMaxVisibleItems(12);
  value_->setCompleter(completer);
  completer->popup()->installEventFilter(this);
  // What stands there already is no proposal, and would only take the next click.
  connect(
      value_, &QLineEdit::textEdited, completer,
      [completer](const QString &text) {
        if (completer->completionCount() == 1 && !completer->currentCompletion().compare(text, Qt::CaseInsensitive))
          completer->popup()->hide();
      },
      Qt::QueuedConnection); // behind the key, which shows them
  const auto list = value_->addAction(Icon("caret-down", Tone::Muted), QLineEdit::TrailingPosition);
  connect(list, &QAction::triggered, this, &TRuleFields::ListValues);
  value_->installEventFilter(this);

  const auto row = new QHBoxLayout(this);
  row->setContentsMargins(0, 0, 0, 0);
  row->setSpacing(Space::Near);
  row->addWidget(field_, 3);
  row->addWidget(kind_, 2);
  row->addWidget(value_, 3);
  setFocusProxy(field_);
  // Connected before Edited, so the proposals already fit the new column when others hear of the
  // change.
  connect(field_, &QComboBox::currentIndexChanged, this, &TRuleFields::ColumnChanged);
  for (QComboBox *box : {field_, kind_}) connect(box, &QComboBox::currentIndexChanged, this, &TRuleFields::Edited);
  connect(value_, &QLineEdit::textChanged, this, &TRuleFields::Edited);
  // Qt selects the first entry when a box gets its entries; this sets the selection by an empty
  // rule instead. It comes after the connections, so that a change of column reaches the
  // proposals.
  Show({});
}

/// The list of suggestions takes all clicks and keys. What was meant for another field reaches it: else the text that a
/// person goes on to write would land in the value.
bool TRuleFields::eventFilter(QObject *object, QEvent *event) {
  const auto list = value_->completer()->popup();
  if (object == value_) {
    const bool opens = event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Down &&
                       !list->isVisible(); // then it is the list's own key
    // Returning true keeps the key from the line edit, as it has done its work by opening the
    // list.
    if (opens) ListValues();
    return opens;
  }
  if (event->type() == QEvent::KeyPress) {
    const auto key = static_cast<QKeyEvent *>(event)->key();
    // Other keys stay with the list and its completer. Tab closes the list and is sent to the
    // value, so the focus moves on as it would without a list.
    if (key != Qt::Key_Tab && key != Qt::Key_Backtab) return false;
    list->hide();
    value_->setFocus();
    QApplication::sendEvent(value_, event);
    return true;
  }
  if (event->type() != QEvent::MouseButtonPress) return false;
  const auto mouse = static_cast<QMouseEvent *>(event);
  const QPoint place = mouse->globalPosition().toPoint();
  // A click inside the list chooses an entry and is left alone.
  if (list->rect().contains(list->mapFromGlobal(place))) return false;
  list->hide();
  QWidget *target = QApplication::widgetAt(place);
  // The click was outside the windows of this program: it only closes the list.
  if (!target) return true;
  QWidget *field = target; // a text box is clicked on its inner part, which takes no focus itself
  while (!(field->focusPolicy() & Qt::ClickFocus) && !field->isWindow()) field = field->parentWidget();
  if (!field->isWindow()) field->setFocus(Qt::MouseFocusReason);
  // The event's own position is relative to the list, so the press is made anew with the position
  // inside the target.
  QMouseEvent press(QEvent::MouseButtonPress, target->mapFromGlobal(mouse->globalPosition()), mouse->globalPosition(),
                    mouse->button(), mouse->buttons(), mouse->modifiers());
  QApplication::sendEvent(target, &press);
  return true;
}

void TRuleFields::ListValues() {
  value_->setFocus();
  // An empty prefix matches every value, so the whole list shows, whatever has been typed already.
  value_->completer()->setCompletionPrefix("");
  value_->completer()->complete();
}

void TRuleFields::ShowTexts() {
  // Runs again when the language changes. Clearing the box loses the selection, so it is kept by
  // index; at the first call it is -1 and nothing gets chosen.
  const int chosen = kind_->currentIndex();
  kind_->clear();
  // The entries are added in the order of the codes from 0, so an index is also a SeekKind. Show
  // and Rule cast between the two and rely on it.
  for (int code = 0; code <= int(SeekKind::NotEqual); ++code)
    kind_->addItem(QString::fromStdString(GetActionTextWithIndice(SeekKind(code))));
  kind_->setCurrentIndex(chosen);
  value_->setPlaceholderText(QString::fromStdString(Loc("qsSUBNothing"))); // as the rule will say
}

void TRuleFields::ColumnChanged() {
  QStringList values;
  for (const std::string &value : contents_.KnownValues(field_->currentText().toStdString()))
    values += QString::fromStdString(value);
  values_->setStringList(values);
}

void TRuleFields::Show(const TRegle &rule) {
  isAnd_ = rule.And;
  // The first caption that equals the field without regard to case wins. If none does, the column
  // stays at -1 and Rule gives nothing.
  int column = -1;
  for (int i = 0; i < field_->count(); ++i)
    if (column < 0 && EqualNoCase(field_->itemText(i).toStdString(), rule.Field)) column = i;
  field_->setCurrentIndex(column);
  // A kind beyond the list leaves the comparison empty instead of showing a wrong one.
  kind_->setCurrentIndex(int(rule.Kind) < kind_->count() ? int(rule.Kind) : -1);
  value_->setText(QString::fromStdString(rule.Value));
}

// Also gives none when the column and value can't be stored. An empty value is not refused as
// missing, and the joining word is the one Show was given, as no field here changes it.
std::optional<TRegle> TRuleFields::Rule() const {
  if (field_->currentIndex() < 0 || kind_->currentIndex() < 0) return {};
  const std::string field = field_->currentText().toStdString(), value = value_->text().toStdString();
  if (!IsStorableReferenceText(field + value)) return {};
  return TRegle{isAnd_, field, SeekKind(kind_->currentIndex()), value};
}

void TRuleFields::FocusFirstEmpty() {
  (field_->currentIndex() < 0  ? static_cast<QWidget *>(field_)
   : kind_->currentIndex() < 0 ? static_cast<QWidget *>(kind_)
                               : value_)
      ->setFocus();
}
