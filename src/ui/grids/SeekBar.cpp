/*
 * Builds a search bar of a text field, buttons and three combo boxes, and has the grid do the
 * searching. Typing starts a timer that leads to Start, which searches from the beginning; F3,
 * Enter and the next button go on from the last hit. SeekDest is the one way to the grid and takes
 * its options from the widgets. That next_ is enabled means that a search from the start has found
 * something for the present text and choices, so changes to these turn it off.
 */
#include "ui/grids/SeekBar.h"
#include "data/RowSearch.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include "ui/grids/DataView.h"
#include <QAbstractItemModel>
#include <QApplication>
#include <QComboBox>
#include <QGridLayout>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QScopedValueRollback>
#include <QShortcut>
#include <QTimer>
#include <QToolButton>
#include <algorithm>
#include <utility>
#include <vector>

namespace {

constexpr int AllColumns = -1;
constexpr int LongList = 100'000, TypingPause = 250; // looking through a long list waits for a pause in typing

// Indexed by the chosen item of kind_, so both must keep the same order: item 2 searches with
// Begins.
constexpr SearchMatch MatchOfKind[] = {SearchMatch::Contains, SearchMatch::Equal, SearchMatch::Begins,
                                       SearchMatch::Ends, SearchMatch::Pattern};

/// Captions and fields.
std::vector<std::pair<QString, int>> SpacesOf(const TDataView &grid) {
  std::vector<std::pair<QString, int>> spaces{{QString::fromStdString(Loc("qsSeekSpaceAll")), AllColumns}};
  // Hidden columns and check columns are left out, and so are their fields when all columns are
  // searched, as Options reads the fields back from the combo box.
  for (int i = 0; i < grid.GetColCount(); ++i)
    if (const TCol &col = *grid.GetCol(i); col.GetVisible() && col.Kind != CellKind::Check)
      spaces.emplace_back(QString::fromStdString(col.Caption), col.Field);
  return spaces;
}

} // namespace

TSeekBar::TSeekBar(TDataView &grid)
    : grid_(grid), text_(new QLineEdit), go_(new QToolButton), next_(new QToolButton), choices_(new QWidget),
      rows_(new QGridLayout(this)), typing_(new QTimer(this)) {
  setObjectName("SeekBar");
  text_->setObjectName("NewEditSeekText");
  text_->setClearButtonEnabled(true);
  text_->addAction(Icon("magnifying-glass", Tone::Muted), QLineEdit::LeadingPosition);
  text_->setMinimumWidth(100);
  for (const auto &[button, name] : {std::pair(go_, "BtnStartSeek"), {next_, "BtnNextSeek"}}) {
    button->setObjectName(name);
    button->setToolButtonStyle(Qt::ToolButtonTextOnly);
    button->setEnabled(false);
  }
  // Wherever the person is in the window, as long as the bar is shown.
  connect(new QShortcut(Qt::Key_F3, this), &QShortcut::activated, this, [this] {
    // The shortcut doesn't pass through the button, so it has to ask for itself whether there is a
    // search to continue.
    if (next_->isEnabled()) SeekDest(false);
  });
  const auto close = new QToolButton;
  close->setObjectName("BtnCloseSeekBar");
  close->setIcon(Icon("x"));
  close->setAutoRaise(true);

  const auto choices = new QHBoxLayout(choices_);
  choices->setContentsMargins(0, 0, 0, 0);
  choices->setSpacing(Space::Near);
  rows_->setContentsMargins(Space::Row, Space::Near, Space::Row, Space::Near);
  rows_->setSpacing(Space::Near);
  rows_->setColumnStretch(0, 1);
  rows_->addWidget(text_, 0, 0);
  rows_->addWidget(go_, 0, 1);
  rows_->addWidget(next_, 0, 2);
  rows_->addWidget(choices_, 0, 3);
  // Each combo box reports to ChoiceChanged, which reads action_, so none may change its current
  // item before all three exist.
  space_ = AddCombo("cbSeekSpace");
  kind_ = AddCombo("cbSeekKind");
  action_ = AddCombo("cbSeekAction");
  space_->setMaximumWidth(180);
  rows_->addWidget(close, 0, 4);
  (new TFormTexts(this, "SeekBar"))->Fill();
  PrepareSeekSpaceCombo();

  const auto follow = [this] { PostOnce(this, "columns", [this] { FollowColumns(); }); };
  connect(grid_.model(), &QAbstractItemModel::columnsInserted, this, follow);
  connect(&grid_, &TCustomGrille::ColsChanged, this, follow);

  typing_->setSingleShot(true);
  connect(typing_, &QTimer::timeout, this, [this] {
    Start();
    // Has to follow Start, because SeekDest clears isTyped_.
    isTyped_ = next_->isEnabled();
  });
  connect(text_, &QLineEdit::textChanged, this, &TSeekBar::TextChanged);
  connect(text_, &QLineEdit::returnPressed, this, [this] {
    if (std::exchange(isTyped_, false)) return; // typing has found the first one, and the person wants no other yet
    // Enter wraps around: when going on finds nothing, Start searches again from the beginning. F3
    // and the next button stop there.
    if (!next_->isEnabled() || !SeekDest(false)) Start();
  });
  connect(go_, &QToolButton::clicked, this, &TSeekBar::Start);
  connect(next_, &QToolButton::clicked, this, [this] { SeekDest(false); });
  connect(close, &QToolButton::clicked, this, &TSeekBar::Closed);
}

QComboBox *TSeekBar::AddCombo(const char *name) {
  const auto combo = new QComboBox;
  combo->setObjectName(name);
  combo->setMinimumWidth(70); // beside panels: else the search field would lie under its button
  combo->setMaximumWidth(150);
  connect(combo, &QComboBox::currentIndexChanged, this, &TSeekBar::ChoiceChanged);
  choices_->layout()->addWidget(combo);
  return combo;
}

/// Beside a wide panel the choices stand below.
void TSeekBar::resizeEvent(QResizeEvent *event) {
  QFrame::resizeEvent(event);
  // The width that one row would need. While wide, the layout's minimum already holds the choices;
  // while narrow they stand in the second row and are added with one gap. With 300 for the first
  // row, 240 for the choices and a gap of 8, a narrow bar becomes wide again at 548.
  const int together =
      rows_->minimumSize().width() + (isNarrow_ ? choices_->minimumSizeHint().width() + Space::Near : 0);
  if (isNarrow_ == (width() < together)) return;
  isNarrow_ = !isNarrow_;
  rows_->removeWidget(choices_);
  if (isNarrow_) rows_->addWidget(choices_, 1, 0, 1, 5, Qt::AlignLeft);
  else rows_->addWidget(choices_, 0, 3);
}

void TSeekBar::Open() {
  FollowColumns();
  show();
  // F3 does nothing until a search from the start has found something again.
  next_->setEnabled(false);
  text_->setFocus();
  text_->selectAll();
}

// A renamed caption isn't found by its text, so the old position decides: with item 2 chosen, item
// 2 is chosen again under its new name. An empty combo box has the index -1, which becomes 0.
void TSeekBar::PrepareSeekSpaceCombo() { FillSpaces(space_->currentText(), std::max(space_->currentIndex(), 0)); }

void TSeekBar::FollowColumns() {
  const std::vector<std::pair<QString, int>> spaces = SpacesOf(grid_);
  // Compares by position, with a counter that advances at each call, so a mere change of order
  // counts as a difference too.
  const auto isSame = [&, i = 0](const auto &space) mutable {
    const int item = i++;
    return space_->itemText(item) == space.first && space_->itemData(item).toInt() == space.second;
  };
  // Nothing is touched when the columns are the same; otherwise each SeekDest would turn next_ off
  // by calling this.
  if (space_->count() == std::ssize(spaces) && std::all_of(spaces.begin(), spaces.end(), isSame)) return;
  FillSpaces(space_->currentText(), 0);
  next_->setEnabled(false);
}

void TSeekBar::FillSpaces(const QString &chosen, int otherwise) {
  // Clearing and choosing change the current index; without this flag ChoiceChanged would take
  // that for a person's choice and might start marking. The old value returns when the function is
  // left.
  const QScopedValueRollback restoring(isRestoring_, true);
  space_->clear();
  for (const auto &[caption, field] : SpacesOf(grid_)) space_->addItem(caption, field);
  // Ignores case, and of several columns with one caption the first is taken.
  const int same = space_->findText(chosen, Qt::MatchFixedString);
  space_->setCurrentIndex(same >= 0 ? same : otherwise < space_->count() ? otherwise : 0);
}

// Item 0 only goes to what is found; the later ones work on all hits.
bool TSeekBar::Marks() const { return action_->currentIndex() > 0; }
bool TSeekBar::CanStart() const { return !isRestoring_ && !text_->text().trimmed().isEmpty(); }

TSearchOptions TSeekBar::Options(bool fromStart) const {
  const int field = space_->currentData().toInt();
  TSearchOptions options;
  options.Text = text_->text().toStdString();
  options.Scope = field == AllColumns ? SearchScope::AllFields : SearchScope::OneField;
  options.Field = field;
  // Starts at 1, since item 0 stands for all columns and holds no field.
  for (int i = 1; i < space_->count(); ++i) options.Fields.push_back(space_->itemData(i).toInt());
  // A combo box without a choice gives -1, which would reach before the array.
  options.Match = MatchOfKind[std::max(kind_->currentIndex(), 0)];
  options.ShownOnly = grid_.View().GetKeyField() >= 0;
  options.Continue = !fromStart;
  options.Action = static_cast<SearchAction>(std::max(action_->currentIndex(), 0));
  options.ClearMarks = options.Action == SearchAction::Mark;
  return options;
}

bool TSeekBar::SeekDest(bool fromStart) {
  int found = 0;
  isTyped_ = false;
  FollowColumns();
  try {
    const TSearchOptions options = Options(fromStart);
    // When this throws, found stays 0 and the rest runs as for a search without hits.
    found = grid_.FullSearch(options);
    if (found && !Marks()) GoToColumn(options);
  } catch (const std::exception &) { // a pattern that isn't complete yet
  }
  if (!found) QApplication::beep();
  // Going on without a hit leaves next_ as it is; only a search from the start decides about it.
  // After marking there is no single hit to go on from.
  if (fromStart) next_->setEnabled(found > 0 && !Marks());
  ShowFound(found > 0);
  if (!Marks()) return found > 0;
  if (found) grid_.GoToFirstMarked();
  // Sent without hits as well, since the search may have cleared earlier marks.
  emit Marked();
  return found > 0;
}

// FullSearch returns only a number, so the current row is searched again with the same options,
// field by field, and the column of the first match is selected.
void TSeekBar::GoToColumn(const TSearchOptions &options) {
  const TRowSearch search(options);
  const TRow row = grid_.GetCurrentRow();
  for (const int field : options.Scope == SearchScope::OneField ? std::vector{options.Field} : options.Fields)
    if (search.Matches(row.GetField(field))) {
      if (const TCol *col = grid_.getColByField(field)) grid_.SetSelectedCol(*col);
      return;
    }
}

void TSeekBar::ShowFound(bool found) {
  QPalette palette;
  if (!found) palette.setColor(QPalette::Text, Colors().danger);
  text_->setPalette(palette);
}

void TSeekBar::Start() {
  // Otherwise a timer still running from typing would search a second time after Enter or the
  // button.
  typing_->stop();
  if (CanStart()) SeekDest(true);
}

void TSeekBar::TextChanged() {
  ShowFound(true);
  isTyped_ = false;
  next_->setEnabled(false);
  go_->setEnabled(!text_->text().trimmed().isEmpty());
  // Each change of the text starts the wait anew. With 150,000 rows the search comes 250 ms after
  // the last one, with 5,000 as soon as the waiting events are handled. Marking isn't done while
  // typing and waits for Enter or the button.
  if (CanStart() && !Marks()) typing_->start(grid_.Table().GetCount() > LongList ? TypingPause : 0);
  else typing_->stop();
}

void TSeekBar::ChoiceChanged() {
  if (isRestoring_) return;
  next_->setEnabled(false);
  // Marking starts at once with the new choice; a plain search waits until it is asked for.
  if (Marks()) Start();
}

void TSeekBar::keyPressEvent(QKeyEvent *event) {
  if (event->key() == Qt::Key_Escape) emit Closed();
  else QFrame::keyPressEvent(event);
}
