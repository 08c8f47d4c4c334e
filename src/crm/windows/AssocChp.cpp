/*
 * Lets a person assign the columns of a list to contact fields and pick groups for the people in
 * it. The constructor has a mapping proposed, shows a row for each field that is not hidden, and
 * adds a preview and the choice of groups. The cell editor works through two callbacks: Prepare
 * offers the sources for a row, Chosen writes the pick into choice_.Mapping, and ShowSource
 * redraws the row from there. Accept closes the dialog only when the needed fields are associated;
 * Execute then returns choice_.
 */
#include "crm/windows/AssocChp.h"
#include "crm/windows/GroupTreeForm.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/OkCancel.h"
#include "ui/PostOnce.h"
#include "ui/grids/GridColumns.h"
#include "ui/grids/PropertyEditLink.h"
#include <QComboBox>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <QTreeWidget>
#include <QVBoxLayout>

namespace {

constexpr int SourceColumn = 1, PreviewRows = 10;
QString Text(const std::string &text) { return QString::fromStdString(text); }

} // namespace

// The editor is built from *tree_, so tree_ must stay declared before editor_ in the class:
// members are initialised in that order.
TAssocChp::TAssocChp(TCRM &crm, TCrmGroups &groups, const TDataList &list, const std::string &source)
    : TTradForm("AssocChp"), crm_(crm), groups_(groups), choice_{.Mapping = TFieldMapping::ForImport(list)},
      tree_(Named<QTreeWidget>("UpdateTree")), editor_(new TPropertyEditLink(*tree_, SourceColumn)),
      groupNames_(Named<QLabel>("PbGroup")), mode_(Named<QComboBox>("CBModeGroup")) {
  // Must come before ShowMapping, which draws the sources set here.
  choice_.Mapping.Propose();
  setWindowTitle(Text(Loc("qsCRMAssocChp")));
  const auto message = new QLabel(Text(Loc("qsCRMMsgAssocImport")));
  message->setWordWrap(true);
  tree_->setHeaderLabels({Text(Loc("qsCRMContactFields")), Text(Loc("qsCRMFreeFields"))});
  tree_->setRootIsDecorated(false);
  tree_->setUniformRowHeights(true);
  tree_->setEditTriggers(QAbstractItemView::EditKeyPressed);
  tree_->header()->setSectionResizeMode(QHeaderView::Stretch);
  tree_->setMinimumSize(560, 260);
  const auto preview = new QLabel(Text(LocFormat("qsCRMViewOf", source)));
  // The name comes from the caller; as plain text, a "<" or "&" in it is shown as it is.
  preview->setTextFormat(Qt::PlainText);
  const auto buttons = MakeOkCancel(*this, [this] { Accept(); }).Box;
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Row);
  column->addWidget(message);
  column->addWidget(tree_, 1);
  column->addWidget(preview);
  column->addWidget(MakePreview(list));
  column->addWidget(MakeGroups());
  column->addWidget(buttons);

  editor_->Prepare = [this](const QModelIndex &cell) {
    // Rows and fields part ways once a field is hidden: with field 1 hidden, row 1 shows field 2.
    // The index kept in the item's user data leads back to the field.
    const auto field = static_cast<size_t>(tree_->topLevelItem(cell.row())->data(0, Qt::UserRole).toInt());
    // -1 stands for a field that no column fills; the choices added below are positions in
    // Sources.
    TPropertyEditLink::TCell choices{.Choices = {{-1, Loc("qsNoFieldUpdate")}},
                                     .Chosen = choice_.Mapping.Fields[field].Source,
                                     .Hint = choice_.Mapping.Fields[field].Caption};
    for (size_t i = 0; i < choice_.Mapping.Sources.size(); ++i)
      choices.Choices.push_back({static_cast<int>(i), choice_.Mapping.Sources[i].Caption,
                                 GetPictureByContentID(choice_.Mapping.Sources[i].Kind)});
    return choices;
  };
  editor_->Chosen = [this](const QModelIndex &cell, int source) {
    const int field = tree_->topLevelItem(cell.row())->data(0, Qt::UserRole).toInt();
    choice_.Mapping.Fields[static_cast<size_t>(field)].Source = source;
    ShowSource(cell.row());
  };
  // ShowMapping sets the current item while the dialog is still hidden, which must not open an
  // editor. Later on, the timer lets the tree finish changing its current item before editing
  // starts.
  connect(tree_, &QTreeWidget::currentItemChanged, this, [this] {
    if (isVisible()) QTimer::singleShot(0, editor_, &TPropertyEditLink::EditSelected);
  });
  ShowMapping();
  ShowGroups();
  TradControls();
  tree_->setFocus();
  resize(640, 700);
}

void TAssocChp::ShowMapping() {
  const auto &fields = choice_.Mapping.Fields;
  for (size_t i = 0; i < fields.size(); ++i) {
    if (fields[i].Role == MatchRole::Hidden) continue;
    const auto item = new QTreeWidgetItem(tree_);
    item->setText(0, Text(fields[i].Caption));
    item->setIcon(0, GetPictureByContentID(fields[i].Kind));
    item->setData(0, Qt::UserRole, static_cast<int>(i));
    // Tree items are not editable unless this flag is set.
    item->setFlags(item->flags() | Qt::ItemIsEditable);
    ShowSource(tree_->topLevelItemCount() - 1);
  }
  tree_->setCurrentItem(tree_->topLevelItem(0));
}

void TAssocChp::ShowSource(int row) {
  QTreeWidgetItem &item = *tree_->topLevelItem(row);
  const int source = choice_.Mapping.Fields[static_cast<size_t>(item.data(0, Qt::UserRole).toInt())].Source;
  // A negative source is no index into Sources, so an entry with only a caption takes its place,
  // and the icon is cleared.
  const TSourceField chosen =
      source < 0 ? TSourceField{Loc("qsNoFieldUpdate")} : choice_.Mapping.Sources[static_cast<size_t>(source)];
  item.setText(SourceColumn, Text(chosen.Caption));
  item.setIcon(SourceColumn, source < 0 ? QIcon() : GetPictureByContentID(chosen.Kind));
}

/// The first people of the list, so that one sees what each column holds.
QWidget *TAssocChp::MakePreview(const TDataList &list) {
  const auto grid = Named<QTreeWidget>("DVPreview");
  grid->setRootIsDecorated(false);
  grid->setSelectionMode(QAbstractItemView::NoSelection);
  grid->setFocusPolicy(Qt::NoFocus);
  grid->setFixedHeight(150);
  grid->header()->setSectionResizeMode(QHeaderView::ResizeToContents); // whole addresses
  QStringList captions;
  for (const TSourceField &source : choice_.Mapping.Sources) captions << Text(source.Caption);
  grid->setHeaderLabels(captions);
  // A list of 3 people gives 3 rows, one of 500 gives 10.
  for (int row = 0; row < std::min(list.GetCount(), PreviewRows); ++row) {
    const auto item = new QTreeWidgetItem(grid);
    for (int i = 0; i < captions.size(); ++i) {
      // The position in Sources is the column of the preview, while `Column` tells where the value
      // stands in the list.
      const int column = choice_.Mapping.Sources[static_cast<size_t>(i)].Column;
      item->setText(i, Text(std::string(list.Get(row).GetField(column))));
    }
  }
  return grid;
}

QWidget *TAssocChp::MakeGroups() {
  const auto choose = Named<QPushButton>("BGroupe1", Icon("users-three"), "");
  choose->setAutoDefault(false);
  groupNames_->setTextFormat(Qt::PlainText);
  const auto label = Named<QLabel>("LModeGroup");
  label->setBuddy(mode_);
  // Execute reads the mode from the item's data, not from its position, so the entries can be
  // reordered.
  for (const auto &[key, mode] : {std::pair("qsModeGroupNone", GroupMode::Keep),
                                  {"qsModeGroupReplace", GroupMode::Replace},
                                  {"qsModeGroupComplete", GroupMode::Add}})
    mode_->addItem(Text(Loc(key)), int(mode));
  mode_->setCurrentIndex(mode_->findData(int(GroupMode::Add))); // who chooses a group means all people of the list
  const auto box = new QWidget;
  const auto grid = new QGridLayout(box);
  grid->setContentsMargins(0, 0, 0, 0);
  grid->addWidget(choose, 0, 0);
  grid->addWidget(groupNames_, 0, 1);
  grid->addWidget(label, 1, 0);
  grid->addWidget(mode_, 1, 1);
  grid->setColumnStretch(1, 1);
  connect(choose, &QPushButton::clicked, this, [this] { PostOnce(this, "groups", [this] { ChooseGroups(); }); });
  return box;
}

void TAssocChp::ChooseGroups() {
  TGroupTreeForm form(crm_, groups_, choice_.Groups);
  // Cancelling leaves the former choice and the names shown for it as they are.
  if (!form.Execute()) return;
  choice_.Groups = form.Chosen();
  // Adds up over several visits: once true, a later visit without changes does not reset it.
  hasChangedGroups_ |= form.HasChangedGroups();
  ShowGroups();
}

void TAssocChp::ShowGroups() { groupNames_->setText(Text(groups_.NamesOf(choice_.Groups, ", "))); }

void TAssocChp::Accept() {
  // Editing has to end before the mapping is judged.
  editor_->EndEdit();
  // Otherwise the dialog stays open, and the message lists the needed fields, one on each line.
  if (choice_.Mapping.AllNeededFieldsAssociated()) return done(Modal::Ok);
  std::string text = Loc("qsCRMAssocNeeded");
  for (const std::string &field : choice_.Mapping.GetListOfNeededMatchFields()) text += "\n" + field;
  crm_.Ask().Ask({.text = text, .caption = Loc("qsCRMInformation"), .picture = Picture::Information});
}

std::optional<TImportChoice> TAssocChp::Execute() {
  if (ShowModal() != Modal::Ok) return {};
  // Mapping and groups are kept up to date while the dialog is open; the mode is taken from its
  // list only here, after OK.
  choice_.Mode = static_cast<GroupMode>(mode_->currentData().toInt());
  return choice_;
}
