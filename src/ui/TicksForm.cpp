/*
 * Asks about a table of rows with a tick box each and gives back one bool per row, in the order of
 * the question. The constructor fills the table, adds the buttons and only then listens for
 * changed ticks. A change spreads to the selected rows, makes OK the default button and has
 * NameAct write the new count on it. Enter and Space in the table pass through eventFilter first.
 * Run shows the form and reads the boxes when the answer was OK.
 */
#include "ui/TicksForm.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include <QHeaderView>
#include <QKeyEvent>
#include <QPushButton>
#include <QScreen>
#include <QScrollBar>
#include <QSignalBlocker>
#include <QStyledItemDelegate>
#include <QTableWidget>
#include <QVBoxLayout>
#include <algorithm>
#include <set>

namespace {
// Ticks stand in the name column only; the code that reads or sets a tick must use that column.
enum TColumn { NameColumn, TextColumn };

/// Keeps rows of several lines apart.
class TRoomyDelegate : public QStyledItemDelegate {
public:
  using QStyledItemDelegate::QStyledItemDelegate;
  // The view asks this hint when it fits a row to its contents, so the extra height also enters
  // the minimum height of the table.
  QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override {
    return QStyledItemDelegate::sizeHint(option, index) + QSize(0, 2 * Space::Tight);
  }
};
} // namespace

// The order counts: NameAct writes on the OK button and so needs SetButtons before it, and the
// ticks of FillTable must be set before the connection, else they would already make OK the
// default.
TTicksForm::TTicksForm(const TTicksQuestion &question)
    : TBoxForm("TicksForm", question.caption, Picture::Question), question_(question), table_(new QTableWidget) {
  SetText(question.text);
  FillTable(question);
  Content()->addWidget(table_, 1);
  SetButtons(Buttons::OkCancel);
  SetDefault(question.enterLeaves ? Modal::Cancel : Modal::Ok);
  NameAct();
  table_->setFocus();
  table_->installEventFilter(this);
  // Of three hundred nobody wants to tick each: those that are selected get the same tick.
  connect(table_, &QTableWidget::itemChanged, this, [this](QTableWidgetItem *changed) {
    // setCheckState below raises itemChanged again; without the blocker this handler would call
    // itself for the other rows.
    const QSignalBlocker blocker(table_);
    // With rows 2, 3 and 5 selected, a tick on 3 also goes to 2 and 5. A tick on row 7, which
    // isn't selected, stays alone.
    if (changed->isSelected())
      for (const QModelIndex &row : table_->selectionModel()->selectedRows())
        table_->item(row.row(), NameColumn)->setCheckState(changed->checkState());
    table_->viewport()->update();
    // When enterLeaves made Cancel the default, the first change of a tick turns that round, and
    // Enter in the table then leads to OK.
    Button(Modal::Ok)->setDefault(true);
    NameAct();
  });
}

void TTicksForm::FillTable(const TTicksQuestion &question) {
  table_->setObjectName("Rows");
  table_->setColumnCount(2);
  table_->setRowCount(int(question.rows.size()));
  table_->setHorizontalHeaderLabels({QString::fromStdString(question.names), QString::fromStdString(question.texts)});
  table_->setSelectionBehavior(QAbstractItemView::SelectRows);
  // The Tab key leaves the table for the buttons instead of going through the cells.
  table_->setTabKeyNavigation(false);
  table_->setItemDelegate(new TRoomyDelegate(table_));
  table_->horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
  table_->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
  for (int row = 0; row < table_->rowCount(); ++row) {
    const auto &[name, remark, text, ticked] = question.rows[size_t(row)];
    // The remark stands on a second line of the same cell. NameAct counts by the name in
    // question_, not by this text.
    const auto first = new QTableWidgetItem(QString::fromStdString(remark.empty() ? name : name + "\n" + remark)),
               second = new QTableWidgetItem(QString::fromStdString(text));
    // Neither cell gets the flag for editing, and only the first can be ticked.
    first->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsUserCheckable);
    first->setCheckState(ticked ? Qt::Checked : Qt::Unchecked);
    second->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable);
    table_->setItem(row, NameColumn, first);
    table_->setItem(row, TextColumn, second);
  }
  constexpr int nameWidth = 300, textWidth = 480;
  QHeaderView &rows = *table_->verticalHeader();
  rows.hide();
  table_->setColumnWidth(NameColumn, nameWidth);
  table_->setColumnWidth(TextColumn, textWidth);
  constexpr int few = 100; // to lay out thousands of texts takes long
  const auto fit = [this](int first, int end) {
    for (int row = first; row < end; ++row) table_->resizeRowToContents(row);
  };
  fit(0, std::min(few, table_->rowCount()));
  table_->horizontalHeader()->setStretchLastSection(true);
  // Up to 100 rows the header keeps the heights fitted by itself. With more, that mode would
  // measure far too many, so rows are measured as they are scrolled to.
  if (table_->rowCount() <= few) {
    rows.setSectionResizeMode(QHeaderView::ResizeToContents);
  } else { // the others when they come into view
    connect(table_->verticalScrollBar(), &QScrollBar::valueChanged, this, [this, fit] {
      // rowAt gives -1 when the view reaches below the last row, and then the end is the row
      // count. With rows 40 to 52 in view, fit gets 40 and 53, since its end is exclusive.
      const int last = table_->rowAt(table_->viewport()->height() - 1);
      fit(table_->rowAt(0), last < 0 ? table_->rowCount() : last + 1);
    });
  }
  const int frame = table_->horizontalHeader()->sizeHint().height() + 2 * table_->frameWidth();
  // High enough for the rows, but at most half the screen: rows of 90 in all and 30 for header and
  // frame ask for 120, while thousands of rows stop at 500 on a screen with 1000 available.
  table_->setMinimumSize(nameWidth + textWidth + Size::Icon + 2 * table_->frameWidth(),
                         std::min(rows.length() + frame, screen()->availableSize().height() / 2));
  // Space then has a row to work on from the start.
  if (table_->rowCount()) table_->setCurrentCell(0, NameColumn);
}

/// Enter mustn't answer for people whom nobody has looked at.
bool TTicksForm::eventFilter(QObject *watched, QEvent *event) {
  if (watched != table_ || event->type() != QEvent::KeyPress) return TBoxForm::eventFilter(watched, event);
  const int key = static_cast<QKeyEvent *>(event)->key();
  // The key is used up here, so it never reaches the dialog from the table; it only moves the
  // focus to the default button.
  if (key == Qt::Key_Return || key == Qt::Key_Enter) { // whoever has looked at the list presses it once more
    Button(Button(Modal::Ok)->isDefault() ? Modal::Ok : Modal::Cancel)
        ->setFocus(Qt::TabFocusReason); // so that it shows
    return true;
  }
  if (key != Qt::Key_Space) return false;
  // Works from either column, since the box is looked up by row. The change raises itemChanged and
  // so reaches the other selected rows too. Without a current row there is no item, and nothing
  // happens.
  if (const auto item = table_->item(table_->currentRow(), NameColumn))
    item->setCheckState(item->checkState() == Qt::Checked ? Qt::Unchecked : Qt::Checked);
  return true;
}

// Counts names, not rows: three ticked rows of which two have the same name give 2.
void TTicksForm::NameAct() {
  const std::vector<bool> ticks = Ticks();
  std::set<std::string> names; // one may have several rows
  for (size_t row = 0; row < ticks.size(); ++row)
    if (ticks[row]) names.insert(question_.rows[row].name);
  const std::string act =
      names.empty() ? Loc(question_.none) : LocFormat(question_.act, static_cast<int>(names.size()));
  Button(Modal::Ok)->setText(QString::fromStdString(act));
}

// Place i belongs to row i of the question, as the table is filled in that order.
std::vector<bool> TTicksForm::Ticks() const {
  std::vector<bool> ticks;
  for (int row = 0; row < table_->rowCount(); ++row)
    ticks.push_back(table_->item(row, NameColumn)->checkState() == Qt::Checked);
  return ticks;
}

// OK without a tick gives a list of false values; any other answer gives nullopt, so callers can
// tell the two apart.
std::optional<std::vector<bool>> TTicksForm::Run() {
  return ShowModal() == Modal::Ok ? std::optional(Ticks()) : std::nullopt;
}
