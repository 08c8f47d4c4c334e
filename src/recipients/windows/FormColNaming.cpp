/*
 * Runs a dialog for a column's name and, if shown, its kind of content. Each entry of the kind box
 * carries its ContentKind as item data, and selecting and reading go by that number instead of the
 * position. The two inputs are linked one way: the choice of e-mail sets and locks the name, while
 * typing a name leaves the kind alone.
 */
#include "recipients/windows/FormColNaming.h"
#include "data/DataContents.h"
#include "recipients/RecipientColumns.h"
#include "shared/Ask.h"
#include "ui/Look.h"
#include "ui/grids/GridColumns.h"
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

struct TKindEntry {
  const char *text;
  ContentKind kind;
};
// The texts are keys for Loc(), and the order here is the order in the box. Entries can be moved
// freely, since no code relies on their positions.
constexpr TKindEntry KindEntries[] = {
    {"qsNamingColUndefined", ContentKind::None},
    {"qsNamingColEmail", ContentKind::Email},
    {"qsNamingColCompany", ContentKind::Company},
    {"qsNamingColGreeting", ContentKind::Greeting},
    {"qsNamingColFirstName", ContentKind::FirstName},
    {"qsNamingColName", ContentKind::LastName},
    {"qsNamingColBirthDate", ContentKind::BirthDate},
    {"qsNamingColAddress", ContentKind::Address},
    {"qsNamingColExtraAddress", ContentKind::ExtraAddress},
    {"qsNamingColExtraAddress2", ContentKind::ExtraAddress2},
    {"qsNamingColZip", ContentKind::Zip},
    {"qsNamingColCity", ContentKind::City},
    {"qsNamingColCountry", ContentKind::Country},
    {"qsNamingColPhone", ContentKind::Phone},
    {"qsNamingColMobile", ContentKind::Mobile},
    {"qsNamingColFax", ContentKind::Fax},
    {"qsNamingColGroup", ContentKind::CrmGroup},
    {"qsNamingColMemo", ContentKind::Comments},
};

} // namespace

TFormColNaming::TFormColNaming()
    : TTradForm("FormColNaming"), name_(new QLineEdit), contains_(new QLabel), kind_(new QComboBox) {
  const auto label = new QLabel;
  label->setObjectName("Label1");
  label->setBuddy(name_);
  name_->setObjectName("ColName");
  contains_->setObjectName("lblcontains");
  contains_->setBuddy(kind_);
  kind_->setObjectName("CBTypeColumn");
  kind_->setMaxVisibleItems(20);
  for (const auto &[text, kind] : KindEntries)
    kind_->addItem(GetPictureByContentID(kind), QString::fromStdString(Loc(text)), int(kind));
  const auto buttons = new QDialogButtonBox;
  ok_ = buttons->addButton("", QDialogButtonBox::AcceptRole);
  ok_->setObjectName("Button1");
  buttons->addButton("", QDialogButtonBox::RejectRole)->setObjectName("Button2");

  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Near);
  for (QWidget *widget : std::initializer_list<QWidget *>{label, name_, contains_, kind_}) column->addWidget(widget);
  column->addSpacing(Space::Near);
  column->addWidget(buttons);
  connect(buttons, &QDialogButtonBox::accepted, this, [this] { done(Modal::Ok); });
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
  // Connected after the box is filled: the first entry added becomes the current one, and that
  // change should not run KindChanged().
  connect(kind_, &QComboBox::currentIndexChanged, this, &TFormColNaming::KindChanged);
  connect(name_, &QLineEdit::textChanged, this,
          [this](const QString &text) { ok_->setEnabled(!text.trimmed().isEmpty()); });
  TradControls();
  name_->setFocus();
  setMinimumWidth(340);
}

// Hiding the box doesn't clear it, so GetColumnType() still answers with its current entry.
void TFormColNaming::ShowTypeColumn(bool visible) {
  contains_->setVisible(visible);
  kind_->setVisible(visible);
}

/// Nobody is offered a field of one's own, but a column that is one stays it.
void TFormColNaming::SelectItem(ContentKind kind) {
  // The search keeps a second call with the same kind from adding its entry twice. Once added, the
  // entry stays in the box for the life of the dialog.
  if (IsUserField(kind) && kind_->findData(int(kind)) < 0)
    kind_->addItem(GetPictureByContentID(kind), QString::fromStdString(Loc("qsUserField")), int(kind));
  // For a kind without an entry findData() gives -1, which clears the selection.
  kind_->setCurrentIndex(kind_->findData(int(kind)));
}

ContentKind TFormColNaming::GetColumnType(int index) const {
  // A missing entry has an empty QVariant, and its toInt() is 0.
  return static_cast<ContentKind>((index < 0 ? kind_->currentData() : kind_->itemData(index)).toInt());
}

void TFormColNaming::KindChanged() {
  const bool isEmail = GetColumnType() == ContentKind::Email;
  // This goes through textChanged as typing does, so the OK button follows. When the kind changes
  // away from e-mail, the field is unlocked but keeps this name as a start.
  if (isEmail) name_->setText(QString::fromStdString(TDataContents::NameFromContent(ContentKind::Email)));
  name_->setEnabled(!isEmail);
}
