/*
 * Leads through up to three pages: which contacts, where to, and which columns. Go shows a page
 * and sets the title and buttons for it, while Next decides whether to go on or to close with
 * success. The answers stay in the three lists, from which Choice, Target and Fields read them
 * after Execute. List rows and page numbers double as enum values, so their order must not change
 * alone.
 */
#include "crm/windows/ExportForm.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/ToolRow.h"
#include <QHBoxLayout>
#include <QListWidget>
#include <QPushButton>
#include <QStackedWidget>
#include <QVBoxLayout>
#include <algorithm>

namespace {

// The same order as the pages are added in the constructor and as the captions in Go.
enum TPage { Contacts, Targets, Columns };

QListWidgetItem *Add(QListWidget &list, const std::string &text, const char *icon, bool enabled) {
  const auto item = new QListWidgetItem(Icon(icon), QString::fromStdString(text), &list);
  item->setSizeHint({0, Size::Control});
  // Without flags the entry is greyed and can't be selected, but it keeps its row, so the rows
  // still match the enum values.
  if (!enabled) item->setFlags(Qt::NoItemFlags);
  return item;
}

// Leaves the list without a current row when all its entries are disabled.
void SelectFirst(QListWidget &list) {
  for (int i = 0; i < list.count(); ++i)
    if (list.item(i)->flags() & Qt::ItemIsEnabled) return list.setCurrentRow(i);
}

} // namespace

TDialogExportCRM::TDialogExportCRM(const std::array<int, 4> &counts, std::optional<int> others,
                                   const std::vector<ContactField> &shown)
    : TTradForm("DialogExportCRM"), pages_(new QStackedWidget), choices_(Named<QListWidget>("ListType")),
      targets_(Named<QListWidget>("ListTarget")), fields_(Named<QListWidget>("ListFields")),
      previous_(Named<QPushButton>("BPrevious")), next_(Named<QPushButton>("BNext")) {
  for (const auto &[key, icon, choice] : {std::tuple("qsCRMExportAllContact", "users-three", 0),
                                          {"qsCRMExportSelectedContact", "selection", 1},
                                          {"qsCRMExportMarkedContact", "check-square", 2},
                                          {"qsCRMExportUnmarkedContact", "square", 3}}) {
    // The number is at once the index in counts, the row in the list and the value of
    // ContactChoice.
    const int count = counts[static_cast<size_t>(choice)];
    Add(*choices_, Loc(key) + " (" + NumberText(count) + ")", icon, count > 0);
  }
  // No value disables the open campaign, zero offers it plainly, and more than zero tells how many
  // recipients it already has.
  const int beside = others.value_or(0);
  Add(*targets_, beside > 0 ? LocFormat("qsCRMExportBesideOthers", beside) : Loc("qsCRMExportActualCampaignTarget"),
      "envelope-open", others.has_value());
  Add(*targets_, Loc("qsCRMExportNewCampaignTarget"), "file-plus", true);
  Add(*targets_, Loc("qsCRMExportOtherTarget"), "export", true);
  SelectFirst(*choices_);
  // Whoever selects several people means them, and whoever marks people does. One row is always selected.
  constexpr int selected = 1, marked = 2;
  // With counts of 120, 1, 8 and 112, the single selected contact says nothing, and the 8 marked
  // ones are proposed. With 3 selected, those would win over the marks.
  if (counts[selected] > 1) choices_->setCurrentRow(selected);
  else if (counts[marked] > 0) choices_->setCurrentRow(marked);
  // Whoever writes to some people means them, and nobody else who stands in the open campaign.
  targets_->setCurrentRow(static_cast<int>(others == 0 ? ExportTarget::OpenCampaign : ExportTarget::NewCampaign));
  pages_->addWidget(choices_);
  pages_->addWidget(targets_);
  pages_->addWidget(MakeFields(shown));

  const auto buttons = new QHBoxLayout;
  buttons->setSpacing(Space::Near);
  next_->setDefault(true);
  const auto cancel = Named<QPushButton>("BCancel", QString::fromStdString(Loc("qsCancel")));
  buttons->addWidget(cancel);
  buttons->addStretch();
  buttons->addWidget(previous_);
  buttons->addWidget(next_);
  // In a dialog a push button with the focus takes over Enter unless this is switched off.
  for (QPushButton *other : {previous_, cancel}) other->setAutoDefault(false); // Enter goes on
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Group);
  column->addWidget(pages_, 1);
  column->addLayout(buttons);
  connect(previous_, &QPushButton::clicked, this, [this] { Go(pages_->currentIndex() - 1); });
  connect(next_, &QPushButton::clicked, this, &TDialogExportCRM::Next);
  connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
  for (QListWidget *list : {choices_, targets_})
    connect(list, &QListWidget::itemDoubleClicked, this, &TDialogExportCRM::Next); // Enter presses the button
  TradControls();
  // Comes last, since it needs the pages, the lists and both buttons.
  Go(Contacts);
  resize(460, 420);
}

QWidget *TDialogExportCRM::MakeFields(const std::vector<ContactField> &shown) {
  // Starts at Email, so a field stands in the row one below its enum value, which FieldItem relies
  // on.
  for (int i = static_cast<int>(ContactField::Email); i < ContactFieldCount; ++i) {
    const auto field = static_cast<ContactField>(i);
    const auto item = new QListWidgetItem(QString::fromStdString(CaptionOf(field)), fields_);
    item->setData(Qt::UserRole, i);
    const bool isShown = field == ContactField::Email || std::ranges::find(shown, field) != shown.end();
    item->setCheckState(isShown ? Qt::Checked : Qt::Unchecked);
    // The address is always checked and can't be unchecked. Fields looks at the check and not at
    // the flags, so it is still among the results.
    item->setFlags(field == ContactField::Email ? Qt::NoItemFlags : item->flags() | Qt::ItemIsUserCheckable);
  }
  using enum ContactField;
  const std::vector<ContactField> identity{LastName, FirstName, Greeting, BirthDate, Company},
      address{Address, ExtraAddress, Zip, City, Country}, phones{Phone, Fax, Mobile};
  std::vector<ContactField> all;
  // Starts after the address, so that unchecking everything leaves it in place.
  for (int i = 2; i < ContactFieldCount; ++i) all.push_back(static_cast<ContactField>(i));
  const auto tools = new TToolRow;
  for (const auto &[name, icon, fields] : {std::tuple("AcExportAll", "checks", all),
                                           {"AcExportIdentity", "identification-card", identity},
                                           {"AcExportDestination", "house", address},
                                           {"AcExportTelephony", "phone", phones}})
    tools->Add(name, icon, [this, fields = fields] { Toggle(fields); });
  tools->AddStretch();
  const auto page = new QWidget;
  const auto column = new QVBoxLayout(page);
  column->setContentsMargins(0, 0, 0, 0);
  column->addWidget(tools);
  column->addWidget(fields_, 1);
  return page;
}

QListWidgetItem *TDialogExportCRM::FieldItem(ContactField field) const {
  // Holds only as long as the list is filled in enum order and never sorted.
  return fields_->item(static_cast<int>(field) - 1);
}

/// All of them, or none when all are chosen already.
void TDialogExportCRM::Toggle(const std::vector<ContactField> &fields) {
  // Decided for the whole set before anything changes. With Phone and Fax checked but not Mobile,
  // the first click checks all three and the next one unchecks them.
  const bool all =
      std::ranges::all_of(fields, [this](ContactField field) { return FieldItem(field)->checkState() == Qt::Checked; });
  for (const ContactField field : fields) FieldItem(field)->setCheckState(all ? Qt::Unchecked : Qt::Checked);
}

void TDialogExportCRM::Go(int page) {
  // The page must be one of the three, as it is also the index of the caption. The buttons keep to
  // that: the first page has no way back, and Next closes the dialog on the last.
  pages_->setCurrentIndex(page);
  constexpr const char *captions[] = {"qsSelectContactToExploit", "qsDestinationContact",
                                      "qsCRMExportToNewCampaignMsg"};
  setWindowTitle(QString::fromStdString(Loc(captions[page])));
  previous_->setText(QString::fromStdString(Loc("qsPreviousPage")));
  next_->setText(QString::fromStdString(Loc(page == Columns ? "qsOk" : "qsNextPage")));
  previous_->setEnabled(page != Contacts);
  next_->setDefault(true);
  // Without any contacts there is no row to go on with, so the first page can't be left forwards.
  next_->setEnabled(page != Contacts || choices_->currentRow() >= 0);
  (page == Contacts ? choices_ : page == Targets ? targets_ : fields_)->setFocus();
}

void TDialogExportCRM::Next() {
  const bool asksColumns = Target() != ExportTarget::OtherFormat; // such a file has those of the grid
  // An export to another format ends on the second page, the others on the third. The button's
  // state is asked because a double click comes here without passing through it.
  if (pages_->currentIndex() == Columns || (pages_->currentIndex() == Targets && !asksColumns)) done(Modal::Ok);
  else if (next_->isEnabled()) Go(pages_->currentIndex() + 1);
}

bool TDialogExportCRM::Execute() { return ShowModal() == Modal::Ok; }
// The cast needs a selected row; without one the row is -1, which is no value of the enum.
ContactChoice TDialogExportCRM::Choice() const { return static_cast<ContactChoice>(choices_->currentRow()); }
ExportTarget TDialogExportCRM::Target() const { return static_cast<ExportTarget>(targets_->currentRow()); }

// Gives the checked columns in enum order. When the third page was skipped, these are the ones
// that were proposed.
std::vector<ContactField> TDialogExportCRM::Fields() const {
  std::vector<ContactField> fields;
  for (int i = 0; i < fields_->count(); ++i)
    if (fields_->item(i)->checkState() == Qt::Checked)
      fields.push_back(static_cast<ContactField>(fields_->item(i)->data(Qt::UserRole).toInt()));
  return fields;
}
