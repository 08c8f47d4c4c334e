/*
 * Shows the filter criteria of the contact manager as rows and lets people add, edit, join and
 * delete them. The rows of list_ mirror filters_.Items by index, so a row number serves as an
 * index into the criteria. Commands change filters_ first, then call Refresh, which rebuilds the
 * rows and ends in Update, and most then select a row again. Update derives from selection and
 * criteria which commands are enabled. The window doesn't apply the criteria itself: it emits
 * ApplyWanted, and the outcome comes back through Say.
 */
#include "crm/windows/ViewFilter.h"
#include "crm/FilterTexts.h"
#include "crm/windows/AddFilterOption.h"
#include "shared/Acts.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/PostCommand.h"
#include "ui/PostOnce.h"
#include "ui/RichText.h"
#include "ui/ToolRow.h"
#include "workspace/windows/Help.h"
#include <QAction>
#include <QEvent>
#include <QHeaderView>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QShortcut>
#include <QToolButton>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>

namespace {
constexpr int JoinColumn = 0, TextColumn = 1;
}

TViewFilter::TViewFilter(TCRM &crm, TCrmGroups &groups, TCrmFilters &filters, QWidget *parent)
    : TTradForm("ViewFilter", parent), crm_(crm), groups_(groups), filters_(filters), campaigns_(crm),
      kinds_(Named<QListWidget>("ListeOption")), list_(Named<QTreeWidget>("DVFiltre")), result_(new QLabel) {
  setModal(false);
  const auto message = Named<QLabel>("LabelMessage");
  message->setWordWrap(true);
  list_->setRootIsDecorated(false);
  // DeleteSelected counts on this mode: it removes as many rows as are selected, from the first
  // one down, which is right only for a selection without gaps.
  list_->setSelectionMode(QAbstractItemView::ContiguousSelection);
  list_->setColumnCount(2);
  list_->setMinimumWidth(420);
  // ResizeFiltreOptionColumn sets the width of the last column itself, so that it can grow beyond
  // the viewport and be scrolled. A stretched section would be held to the visible width.
  list_->header()->setStretchLastSection(false);
  list_->setHorizontalScrollMode(QAbstractItemView::ScrollPerPixel);
  const auto add = Named<QPushButton>("Button2");
  apply_ = Named<QPushButton>("BApply");
  apply_->setDefault(true);
  const auto close = Named<QPushButton>("BClose");

  const auto left = new QVBoxLayout;
  left->setSpacing(Space::Near);
  left->addWidget(kinds_, 1);
  left->addWidget(add);
  const auto right = new QVBoxLayout;
  right->setSpacing(Space::Near);
  QWidget *tools = MakeTools();
  right->addWidget(tools);
  right->addWidget(list_, 1);
  const auto buttons = new QHBoxLayout;
  buttons->addWidget(result_);
  buttons->addStretch();
  buttons->addWidget(close);
  buttons->addWidget(apply_);
  right->addLayout(buttons);
  const auto both = new QHBoxLayout;
  both->setSpacing(Space::Group);
  both->addLayout(left);
  both->addLayout(right, 1);
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Row);
  column->addWidget(message);
  column->addLayout(both, 1);

  // Turns a member function into a slot that hands it to PostCommand. Both lambdas copy what they
  // need, because they are called long after the constructor has returned.
  const auto post = [this](void (TViewFilter::*run)()) {
    return [this, run] { PostCommand(this, "filter", [this, run] { (this->*run)(); }); };
  };
  connect(add, &QPushButton::clicked, this, post(&TViewFilter::AddOption));
  connect(kinds_, &QListWidget::itemDoubleClicked, this, post(&TViewFilter::AddOption));
  // A double click on the "and" or "or" changes it, one on the sentence edits the criterion. This
  // way in doesn't pass through the actions, so their disabled state doesn't stop it, and the
  // commands check the row themselves.
  connect(list_, &QTreeWidget::itemDoubleClicked, this, [this, post](QTreeWidgetItem *, int column) {
    post(column == JoinColumn ? &TViewFilter::ChangeJointure : &TViewFilter::EditOption)();
  });
  connect(list_, &QTreeWidget::itemSelectionChanged, this, &TViewFilter::Update);
  connect(apply_, &QPushButton::clicked, this, &TViewFilter::ApplyWanted);
  connect(close, &QPushButton::clicked, this, &QWidget::close);
  connect(new QShortcut(QKeySequence::HelpContents, this), &QShortcut::activated, this,
          [] { ShowHelp("FViewFilter"); });
  // From here on the order matters. LanguageChanged fills both lists and runs Update, which
  // touches the actions and apply_, so these must exist by now. The tool row can be measured only
  // after its actions have their captions.
  TradControls();
  LanguageChanged();
  tools->setMinimumWidth(tools->sizeHint().width()); // no command without its name
  // The first LanguageChanged found no current row and so restored none. Without this line
  // AddOption would return at once until somebody clicked a kind.
  kinds_->setCurrentRow(0);
  QWidget *before = kinds_;
  // Links each widget behind the one passed before it, since before is captured by reference. The
  // calls below therefore stand in the order in which Tab visits the widgets: kinds, add, tools,
  // list, close, apply.
  const auto next = [&before](QWidget *widget) {
    setTabOrder(before, widget);
    before = widget;
  };
  next(add);
  for (QToolButton *tool : tools->findChildren<QToolButton *>()) next(tool);
  next(list_);
  next(close);
  next(apply_);
  resize(760, 440);
}

QWidget *TViewFilter::MakeTools() {
  const auto tools = new TToolRow;
  // One action serves both the tool row and the context menu of the list, so enabling or renaming
  // it in Update changes both places.
  const auto add = [&](const char *name, const char *icon, void (TViewFilter::*run)()) {
    const auto action = Named<QAction>(name, Icon(icon), "", this);
    connect(action, &QAction::triggered, this,
            [this, run] { PostCommand(this, "filter", [this, run] { (this->*run)(); }); });
    tools->Add(action);
    list_->addAction(action);
    return action;
  };
  edit_ = add("AcEditOption", "pencil-simple", &TViewFilter::EditOption);
  join_ = add("AcInvertJointureFilter", "swap", &TViewFilter::ChangeJointure);
  delete_ = add("AcDeleteOption", "trash", &TViewFilter::DeleteSelected);
  delete_->setShortcut(Qt::Key_Delete);
  // Limits the key to widgets that hold the action, and their children. With Qt's default context,
  // Delete would act wherever in the window the focus is.
  delete_->setShortcutContext(Qt::WidgetWithChildrenShortcut);
  deleteAll_ = add("AcDeleteAllOption", "broom", &TViewFilter::DeleteAll);
  tools->AddStretch();
  list_->setContextMenuPolicy(Qt::ActionsContextMenu);
  return tools;
}

// What is shown

void TViewFilter::LanguageChanged() {
  // Clearing the list loses the current row, so it is kept as a number. The names change with the
  // language, but their order doesn't, since AddOption reads the row as a FilterKind.
  const int kind = kinds_->currentRow();
  kinds_->clear();
  for (const std::string &name : GetListOfOptionFilter()) kinds_->addItem(QString::fromStdString(name));
  kinds_->setCurrentRow(kind);
  list_->setHeaderLabels({QString::fromStdString(Loc("qsCRMLink2")), QString::fromStdString(Loc("qsCRMOptionFilter"))});
  Refresh();
}

void TViewFilter::Say(const QString &result) { result_->setText(result); }

void TViewFilter::Refresh() {
  // An earlier result no longer describes the criteria once they are shown anew. Whoever wants a
  // result to stay visible must call Say after Refresh, not before.
  result_->clear();
  list_->clear();
  for (const TFilterOption &filter : filters_.Items) {
    const auto item = new QTreeWidgetItem(list_);
    const QString text = QString::fromStdString(TextOfFilter(filter, groups_, campaigns_));
    item->setText(JoinColumn, QString::fromStdString(GetTextOptionJointureByIndex(filter.Join)));
    item->setText(TextColumn, text);
    item->setToolTip(TextColumn, PlainTip(text));
    if (filter.Join != FilterJoin::None) {
      item->setForeground(JoinColumn, filter.Join == FilterJoin::Or ? Colors().success : Colors().danger);
      // The tip tells what a change would bring, not what is set: an "or" offers the "and", and
      // the reverse.
      item->setToolTip(JoinColumn,
                       QString::fromStdString(
                           Loc(filter.Join == FilterJoin::Or ? "qsSUBChangeJointureAND" : "qsSUBChangeJointureOR")));
    }
    if (!filter.Active) item->setForeground(TextColumn, Colors().disabledText);
  }
  list_->resizeColumnToContents(JoinColumn);
  // Needs the final width of the join column, which it subtracts from the room.
  ResizeFiltreOptionColumn();
  Update();
}

/// Whole sentences: the end of one can say "never".
void TViewFilter::ResizeFiltreOptionColumn() {
  // Takes the wider of text and free room. With a viewport of 500 and a join column of 60 the room
  // is 440: a text of 300 gets 440, one of 700 keeps 700 and is scrolled.
  list_->resizeColumnToContents(TextColumn);
  const int room = list_->viewport()->width() - list_->columnWidth(JoinColumn);
  list_->setColumnWidth(TextColumn, std::max(list_->columnWidth(TextColumn), room));
}

void TViewFilter::resizeEvent(QResizeEvent *event) {
  TTradForm::resizeEvent(event);
  PostOnce(this, "columns", [this] { ResizeFiltreOptionColumn(); }); // once the list has its size
}

int TViewFilter::Selected() const {
  const auto items = list_->selectedItems();
  return items.size() == 1 ? list_->indexOfTopLevelItem(items.first()) : -1;
}

void TViewFilter::Select(int row) {
  // The row is clamped for the case that the last ones were deleted: after row 2 of three is gone,
  // two remain and row 1 is selected. An empty list gives -1, for which Qt has no item, so nothing
  // becomes current.
  list_->setCurrentItem(list_->topLevelItem(std::min(row, list_->topLevelItemCount() - 1)));
}

void TViewFilter::Update() {
  const int row = Selected();
  edit_->setEnabled(row >= 0);
  delete_->setEnabled(!list_->selectedItems().isEmpty());
  deleteAll_->setEnabled(!filters_.Items.empty());
  // The first criterion has nothing before it to be joined with, so only rows from 1 on can be
  // changed. For row 0, and unless exactly one row is selected, the caption is the neutral one.
  join_->setEnabled(row > 0);
  const char *caption = row <= 0                                                          ? "qsSUBButtonJointureCaption"
                        : filters_.Items[static_cast<size_t>(row)].Join == FilterJoin::Or ? "qsSUBButtonORCaption"
                                                                                          : "qsSUBButtonANDCaption";
  join_->setText(QString::fromStdString(Loc(caption)));
  // Counts active criteria only: a list whose criteria are all inactive can't be applied.
  apply_->setEnabled(filters_.GetActiveFilterOptionCount() > 0);
}

// Commands

void TViewFilter::AddOption() {
  if (kinds_->currentRow() < 0) return;
  // The row of the kind is its enum value, so GetListOfOptionFilter must name the kinds in the
  // order of FilterKind. The dialog starts from this criterion, and without a result from it the
  // list stays as it was.
  const TFilterOption empty{
      .Kind = static_cast<FilterKind>(kinds_->currentRow()), .Join = FilterJoin::And, .Active = false};
  const auto option = TAddFilterOption(crm_, groups_, empty, this).Execute();
  if (!option) return;
  filters_.AddFilterOptionToList(*option);
  Refresh();
  Select(list_->topLevelItemCount() - 1);
}

void TViewFilter::EditOption() {
  const int row = Selected();
  if (row < 0) return;
  const auto option = TAddFilterOption(crm_, groups_, filters_.Items[static_cast<size_t>(row)], this).Execute();
  if (!option) return;
  filters_.Items[static_cast<size_t>(row)] = *option;
  Refresh();
  Select(row);
}

bool TViewFilter::Confirm(const char *text, const char *title) {
  // Only a chosen act counts as consent; an answer without a value leaves the criteria alone.
  return AskAct(crm_.Ask(), {.text = Loc(text), .caption = Loc(title), .acts = {"qsdestroy"}, .destroys = true})
      .has_value();
}

void TViewFilter::DeleteSelected() {
  const auto items = list_->selectedItems();
  if (items.isEmpty()) return;
  const bool isOne = items.size() == 1;
  if (!Confirm(isOne ? "qsCRMDeleteSelectedFilterMsg" : "qsCRMDeleteSelectedFiltersMsg",
               isOne ? "qsCRMDeleteSelectedFilterTitle" : "qsCRMDeleteSelectedFiltersTitle"))
    return;
  // The topmost selected row is searched for, so the order in which Qt returns the items doesn't
  // matter. The items must be read before Refresh, which deletes them.
  int first = list_->topLevelItemCount();
  for (QTreeWidgetItem *item : items) first = std::min(first, list_->indexOfTopLevelItem(item));
  // Each removal moves the next criterion up to the same index. With rows 2 to 4 selected, index 2
  // is removed three times.
  for (int i = 0; i < items.size(); ++i) filters_.RemoveFilterOptionByIndex(static_cast<size_t>(first));
  Refresh();
  Select(first);
}

void TViewFilter::DeleteAll() {
  const bool isOne = filters_.Items.size() == 1;
  if (!Confirm(isOne ? "qsCRMDeleteAllFilterMsg" : "qsCRMDeleteAllFiltersMsg",
               isOne ? "qsCRMdeleteAllFilterTitle" : "qsCRMdeleteAllFiltersTitle"))
    return;
  filters_.Items.clear();
  Refresh();
}

void TViewFilter::ChangeJointure() {
  const int row = Selected();
  // Repeats the condition of Update, because a double click in the join column gets here even
  // while the action is disabled.
  if (row <= 0) return;
  filters_.ChangeJointureFilterOptionByIndex(static_cast<size_t>(row));
  Refresh();
  Select(row);
}
