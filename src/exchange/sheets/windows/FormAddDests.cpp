/*
 * Lets a person pair the columns of one list with those of another, one pair in each row of a
 * tree. TColumnPairs holds the pairs and decides which choices there are; the form shows them and
 * passes on what is chosen, added or deleted. Row numbers in the tree are indexes into Pairs(), so
 * after each change the rows are brought in line again. The purpose selects the texts, and which
 * list's columns are named as the person knows them.
 */
#include "exchange/sheets/windows/FormAddDests.h"
#include "data/ColumnNames.h"
#include "data/DataContents.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Messages.h"
#include "ui/PostOnce.h"
#include "ui/ToolRow.h"
#include "ui/grids/GridColumns.h"
#include "ui/grids/PropertyEditLink.h"
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QHeaderView>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QTimer>
#include <QToolButton>
#include <QTreeWidget>
#include <QVBoxLayout>

namespace {
constexpr int TargetColumn = 0, SourceColumn = 1;

/// Where they differ from those of the form, in the order of Pairing.
struct TTexts {
  // An empty Caption leaves both title and message as the form has them. Headers holds both column
  // titles, with "\r\n" between them.
  const char *Caption, *Message, *Headers, *Hint;
};
constexpr TTexts textsOf[] = {
    {"", "", "qsFormAddDestsHeaders", "qsFormAddDestsComboboxHint"},
    {"qsPairsRefreshCaption", "qsPairsRefreshMessage", "qsFormAddDestsHeaders", "qsPairsRefreshHint"},
    {"qsPairsExportCaption", "qsPairsExportMessage", "qsPairsExportHeaders", "qsPairsExportHint"},
    {"qsPairsExportCaption", "qsPairsNewTableMessage", "qsPairsExportHeaders", "qsPairsExportHint"},
    {"qsPairsImportCaption", "qsPairsImportMessage", "qsFormAddDestsHeaders", "qsPairsRefreshHint"}};
} // namespace

// editor_ is made from tree_, so tree_ must be declared before it in the class: members are
// initialised in that order, not in the order of this list.
TFormAddDests::TFormAddDests(TColumnPairs &pairs, Pairing purpose)
    : TTradForm("FormAddDests"), pairs_(pairs), purpose_(purpose), tree_(new QTreeWidget),
      editor_(new TPropertyEditLink(*tree_, SourceColumn)), hideChosen_(new QCheckBox) {
  const auto message = new QLabel;
  message->setObjectName("LabelMessage");
  message->setWordWrap(true);
  tree_->setObjectName("UpdateTree");
  tree_->setColumnCount(2);
  tree_->setRootIsDecorated(false);
  tree_->setUniformRowHeights(true);
  // The view itself starts editing by key only; moving to another row does so through RowChosen.
  tree_->setEditTriggers(QAbstractItemView::EditKeyPressed);
  tree_->header()->setSectionResizeMode(QHeaderView::Stretch);
  tree_->setMinimumSize(560, 200);
  hideChosen_->setObjectName("cbHideAlreadySets");
  const auto buttons = new QDialogButtonBox;
  const auto ok = buttons->addButton("", QDialogButtonBox::AcceptRole);
  ok->setObjectName("BtnOK");
  ok->setDefault(true);
  buttons->addButton("", QDialogButtonBox::RejectRole)->setObjectName("BtnCancel");

  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Row);
  column->addWidget(message);
  // Made even for Refresh, where it is hidden, because Update needs delete_ and addAll_.
  QWidget *tools = MakeTools();
  tools->setVisible(purpose != Pairing::Refresh);
  column->addWidget(tools);
  column->addWidget(tree_, 1);
  column->addWidget(hideChosen_);
  column->addWidget(buttons);

  const TTexts &texts = textsOf[static_cast<size_t>(purpose)];
  // "Nothing" always comes first, so a pair can be undone whatever the others are. The box
  // reverses the meaning: unchecked passes true to Choices.
  editor_->Prepare = [this, hint = texts.Hint](const QModelIndex &cell) {
    TPropertyEditLink::TCell choices{.Choices = {{TColumnPairs::Nothing, SourceName(TColumnPairs::Nothing)}},
                                     .Chosen = pairs_.Pairs()[static_cast<size_t>(cell.row())].Source,
                                     .Hint = LocFormat(hint, TargetName(cell.row()))};
    for (const int field : pairs_.Choices(cell.row(), !hideChosen_->isChecked()))
      choices.Choices.push_back(
          {field, SourceName(field), GetPictureByContentID(pairs_.Source().GetFieldContent(field))});
    return choices;
  };
  // A choice may leave fewer pairs than before. With 5 items and 3 pairs, items 4 and 3 are
  // deleted; then the rows from the changed one on are shown anew, as their pairs may have moved.
  editor_->Chosen = [this](const QModelIndex &cell, int field) {
    pairs_.Choose(cell.row(), field);
    const auto count = static_cast<int>(pairs_.Pairs().size());
    while (tree_->topLevelItemCount() > count) delete tree_->takeTopLevelItem(count);
    for (int row = cell.row(); row < count; ++row) ShowPair(row);
    Update();
  };
  connect(tree_, &QTreeWidget::currentItemChanged, this, &TFormAddDests::RowChosen);
  connect(hideChosen_, &QCheckBox::toggled, editor_, &TPropertyEditLink::EditSelected);
  connect(buttons, &QDialogButtonBox::accepted, this, [this] {
    // An open choice must be finished first, or the check would look at the pairs without it.
    editor_->EndEdit();
    if (pairs_.AllNeededFieldsAssociated()) done(Modal::Ok);
    else PostOnce(this, "needed", [this] { TellNeeded(); });
  });
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  TradControls();
  // Comes after TradControls, so that the texts of the purpose are the ones that remain.
  if (*texts.Caption) {
    setWindowTitle(QString::fromStdString(Loc(texts.Caption)));
    message->setText(QString::fromStdString(Loc(texts.Message)));
  }
  tree_->setHeaderLabels(QString::fromStdString(Loc(texts.Headers)).split("\r\n"));
  ShowPairs(0);
  tree_->setFocus();
  resize(610, 560);
}

QWidget *TFormAddDests::MakeTools() {
  const auto tools = new TToolRow;
  tools->layout()->setContentsMargins(0, 0, 0, 0); // the page has some
  // Each action ends the editing before it runs, since it may change the pairs and rebuild the
  // rows under the open editor. `run` is copied, as the action outlives this call.
  const auto action = [this](const char *name, auto run) {
    const auto made = new QAction(this);
    made->setObjectName(name);
    connect(made, &QAction::triggered, this, [this, run] {
      editor_->EndEdit();
      run();
    });
    return made;
  };
  // AddOneCol returns the row that becomes the current one.
  const auto addOne = [this] { ShowPairs(pairs_.AddOneCol()); };
  const auto menu = new QMenu(this);
  menu->addAction(action("AddOneCol", addOne));
  menu->addAction(addAll_ = action("AddAllCols", [this] {
                    pairs_.AddAllCols();
                    ShowPairs(static_cast<int>(pairs_.Pairs().size()) - 1);
                  }));
  delete_ = action("DelDestCol", [this] {
    const int row = tree_->currentIndex().row();
    // The row that moves up becomes current, or the new last one: after deleting row 4 of 0 to 4,
    // min(4, 3) gives 3. When nothing was deleted the tree stays as it is.
    if (row >= 0 && pairs_.DelDestCol(row)) ShowPairs(std::min(row, static_cast<int>(pairs_.Pairs().size()) - 1));
  });
  delete_->setIcon(Icon("trash"));

  const auto add = new QToolButton;
  add->setObjectName("AddDestCol");
  add->setIcon(Icon("plus"));
  add->setMenu(menu);
  // A click on the button adds one column; its arrow opens the menu with both ways.
  add->setPopupMode(QToolButton::MenuButtonPopup);
  connect(add, &QToolButton::clicked, this, [this, addOne] {
    editor_->EndEdit();
    addOne();
  });
  tools->Add(add);
  const auto remove = new QToolButton;
  // The button takes its icon and its enabled state from the action, so Update has only the action
  // to switch.
  remove->setDefaultAction(delete_);
  tools->Add(remove);
  tools->AddStretch();
  return tools;
}

/// The person's own list names its columns as on its page, the other one as they are written there.
std::string TFormAddDests::ColumnName(const TCustomDataList &list, int field) const {
  const bool fillsTable = purpose_ == Pairing::Export || purpose_ == Pairing::NewTable;
  // The own list is the source when a table is filled and the target otherwise. Lists are compared
  // by address, so `list` must be the very object that pairs_ returns.
  const bool isOwn = &list == (fillsTable ? &pairs_.Source() : &pairs_.Target());
  return isOwn ? GetColCaption(list, field, {}) : list.getFieldCaption(field);
}

std::string TFormAddDests::SourceName(int field) const {
  return field == TColumnPairs::Nothing ? Loc("qsNoFieldUpdate") : ColumnName(pairs_.Source(), field);
}

std::string TFormAddDests::TargetName(int row) const {
  const auto [target, source] = pairs_.Pairs()[static_cast<size_t>(row)];
  // For Add, a new column keeps the general wording even once it has a source.
  if (target == TColumnPairs::New && purpose_ != Pairing::Add && source != TColumnPairs::Nothing)
    return pairs_.Source().getFieldCaption(source); // as it will be called
  return target == TColumnPairs::New ? Loc("qsNewColToAdd") : ColumnName(pairs_.Target(), target);
}

// Builds all items anew, in the order of the pairs. With `current` at -1 there is no such item,
// and no row is current.
void TFormAddDests::ShowPairs(int current) {
  tree_->clear();
  for (int row = 0; row < static_cast<int>(pairs_.Pairs().size()); ++row) {
    const auto item = new QTreeWidgetItem(tree_);
    item->setFlags(item->flags() | Qt::ItemIsEditable);
    ShowPair(row);
  }
  tree_->setCurrentItem(tree_->topLevelItem(current));
  Update();
}

void TFormAddDests::Emphasize(int pair) {
  // The row is remembered, not just shown in bold, because ShowPairs makes new items that have
  // lost their font.
  emphasized_.push_back(pair);
  ShowPair(pair);
}

// The tree must already have an item for this row.
void TFormAddDests::ShowPair(int row) {
  const TColumnPairs::TPair &pair = pairs_.Pairs()[static_cast<size_t>(row)];
  QTreeWidgetItem &item = *tree_->topLevelItem(row);
  item.setText(TargetColumn, QString::fromStdString(TargetName(row)));
  if (std::find(emphasized_.begin(), emphasized_.end(), row) != emphasized_.end()) {
    QFont bold = tree_->font();
    bold.setWeight(QFont::DemiBold);
    item.setFont(TargetColumn, bold);
  }
  item.setText(SourceColumn, QString::fromStdString(SourceName(pair.Source)));
  // Items are used again after a choice, so an empty icon is set to remove one from before.
  item.setIcon(TargetColumn, pair.Target == TColumnPairs::New
                                 ? QIcon()
                                 : GetPictureByContentID(pairs_.Target().GetFieldContent(pair.Target)));
  item.setIcon(SourceColumn, pair.Source == TColumnPairs::Nothing
                                 ? QIcon()
                                 : GetPictureByContentID(pairs_.Source().GetFieldContent(pair.Source)));
}

void TFormAddDests::TellNeeded() {
  ModalMessage(Loc("qsCRMAssocNeeded") + "\n" + TDataContents::NameFromContent(ContentKind::Email),
               windowTitle().toStdString());
}

/// The choices open by themselves, when the view has done with the click.
void TFormAddDests::RowChosen() {
  Update();
  // Not while the form is being built, when ShowPairs sets the first row. The timer waits until
  // the event loop runs again, and is dropped if editor_ is gone by then.
  if (isVisible()) QTimer::singleShot(0, editor_, &TPropertyEditLink::EditSelected);
}

void TFormAddDests::Update() {
  const int row = tree_->currentIndex().row();
  // Only columns that are to be added can be deleted, not those the target already has. Without a
  // current row the index is -1, which mustn't reach Pairs().
  delete_->setEnabled(row >= 0 && pairs_.Pairs()[static_cast<size_t>(row)].Target == TColumnPairs::New);
  // Adding all makes sense only while some columns of the source are unused.
  addAll_->setEnabled(!pairs_.Unused().empty());
}
