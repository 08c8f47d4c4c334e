/*
 * Lets a person enter the values of one filter criterion in a modal dialog. The constructor works
 * on its own copy of the criterion and builds the one page its kind calls for; widgets of other
 * pages stay null, and later steps test these pointers to learn which page is there.
 * ShowWhatIsNeeded adapts the page to what is chosen. On OK, Accept lets Problem check the input,
 * and only then does Take write it into filter_, in the order of values from which the pages are
 * filled. Execute hands that copy out.
 */
#include "crm/windows/AddFilterOption.h"
#include "crm/FilterTexts.h"
#include "crm/GreetingCodes.h"
#include "crm/windows/Calendar.h"
#include "crm/windows/GroupTree.h"
#include "shared/Ask.h"
#include "shared/DateReader.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/Language.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/OkCancel.h"
#include <QCheckBox>
#include <QComboBox>
#include <QDate>
#include <QFormLayout>
#include <QIntValidator>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

constexpr int MostTimes = 9999;

QString Text(const char *key) { return QString::fromStdString(Loc(key)); }

// findData gives -1 for an id that is not in the list, and the max turns this into 0, the first
// entry. In an empty list nothing gets selected, which Problem notices by the index below 0.
void ChooseId(QComboBox &list, int64_t id) {
  list.setCurrentIndex(std::max(list.findData(static_cast<qlonglong>(id)), 0));
}

std::string ChosenId(const QComboBox &list) { return std::to_string(list.currentData().toLongLong()); }

// Only the first eight digits count: "202609042359" gives 4 September 2026. An empty or unreadable
// stamp gives today.
QLineEdit *DateField(const char *name, std::string_view stamp) {
  const QDate date = QDate::fromString(QString::fromStdString(std::string(stamp.substr(0, 8))), "yyyyMMdd");
  const auto field =
      Named<QLineEdit>(name, (date.isValid() ? date : QDate::currentDate()).toString(InterfaceDateFormat()));
  AddCalendar(*field);
  return field;
}

/// "20260904", empty for what is no date.
std::string DayIn(const QLineEdit &field) {
  // Year first and padded with zeros, so that two results compare as strings in the order of their
  // days, which Problem relies on.
  return FormatDateTime("yyyymmdd", TDateReader().Read(field.text().toStdString()));
}

} // namespace

TAddFilterOption::TAddFilterOption(TCRM &crm, TCrmGroups &groups, const TFilterOption &filter, QWidget *parent)
    : TTradForm("AddFilterOption", parent), crm_(crm), groups_(groups), campaigns_(crm), filter_(filter),
      page_(new QFormLayout) {
  if (!filter_.Active) filter_.Values.clear();
  // The pages read up to Values[3] without asking for the size, so at least four entries must be
  // there; the missing ones become empty strings.
  filter_.Values.resize(std::max<size_t>(filter_.Values.size(), 4));
  setWindowTitle(Text("QsCRMEditFilterCaption"));
  page_->setHorizontalSpacing(Space::Row);
  page_->setVerticalSpacing(Space::Row);
  const auto buttons = MakeOkCancel(*this, [this] { Accept(); }).Box;
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Group);
  column->addLayout(page_, 1);
  column->addWidget(buttons);
  MakePage();
  TradControls();
  ShowWhatIsNeeded();
  // The date page is the one with neither tree, text nor list, hence first_ as the last resort.
  if (tree_) tree_->setFocus();
  else (text_ ? static_cast<QWidget *>(text_) : list_ ? static_cast<QWidget *>(list_) : first_)->setFocus();
  setMinimumWidth(440);
}

// The pages

void TAddFilterOption::MakePage() {
  switch (filter_.Kind) {
  case FilterKind::Group: return MakeGroupPage();
  case FilterKind::Campaign: return MakeCampaignPage();
  case FilterKind::CampaignDate: return MakeDatePage();
  case FilterKind::Opening:
  case FilterKind::Click: return MakeHitsPage();
  case FilterKind::Greeting:
    list_ = AddList("ComboBox7", Loc("qsCRMCivility"));
    for (const std::string &greeting : GreetingChoices()) list_->addItem(QString::fromStdString(greeting));
    // The position in the list serves as the Greeting value, here and in Take, so GreetingChoices
    // must keep the order of that enum.
    return list_->setCurrentIndex(static_cast<int>(GetTCiviliteWithCodeGreeting(filter_.Values[0])));
  case FilterKind::BirthMonth:
    list_ = AddList("ComboBox5", Loc("qsCRMBirthMonth"));
    for (int month = 1; month <= 12; ++month) list_->addItem(QString::fromStdString(MonthName(month)));
    // Months count from 1, entries from 0: a stored 9 selects entry 8, and Take writes 8 + 1 = 9
    // again. The clamp keeps other numbers on an entry that exists.
    return list_->setCurrentIndex(std::clamp<int>(static_cast<int>(filter_.Number(0)) - 1, 0, 11));
  case FilterKind::BirthYear:
    text_ = new QLineEdit(QString::fromStdString(filter_.Values[0]));
    text_->setObjectName("Edit1");
    text_->setMaxLength(4);
    // Keeps letters out; the range of years is checked in Problem.
    text_->setValidator(new QIntValidator(text_));
    return page_->addRow(Text("qsCRMBirthYear"), text_);
  default: return MakeTextPage();
  }
}

QComboBox *TAddFilterOption::AddList(const char *name, const std::string &label) {
  const auto list = Named<QComboBox>(name);
  list->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
  list->setMinimumContentsLength(30);
  page_->addRow(QString::fromStdString(label), list);
  return list;
}

void TAddFilterOption::MakeTextPage() {
  list_ = AddList("CBType", GetListOfOptionFilter()[static_cast<size_t>(filter_.Kind)]);
  // Take casts the chosen position to FilterOperator, so these keys must stand in the order of its
  // values.
  for (const char *key : {"qsCRMContains", "qsCRMExact", "qsCRMBeginBy", "qsCRMEndWith", "qsCRMMask"})
    list_->addItem(Text(key));
  list_->setCurrentIndex(std::max(static_cast<int>(filter_.Operator), 0));
  text_ = Named<QLineEdit>("EMasque", QString::fromStdString(filter_.Text));
  page_->addRow("", text_);
  maskHelp_ = new QLabel(Text("qsCRMMaskHelp"));
  maskHelp_->setWordWrap(true);
  page_->addRow("", maskHelp_);
  connect(list_, &QComboBox::currentIndexChanged, this, &TAddFilterOption::ShowWhatIsNeeded);
}

void TAddFilterOption::MakeGroupPage() {
  tree_ = new TGroupTree(crm_, groups_, true);
  for (QAction *command : tree_->Commands()) tree_->removeAction(command); // chosen here, changed elsewhere
  tree_->setMinimumHeight(200);
  tree_->expandAll();
  if (filter_.Active) tree_->Show({filter_.Number(0)});
  page_->addRow(tree_);
}

void TAddFilterOption::AddCampaigns(QComboBox &list, int64_t chosen) {
  for (const TCrmItem &campaign : campaigns_.CampaignsOf({}))
    list.addItem(QString::fromStdString(campaign.Text), static_cast<qlonglong>(campaign.Id));
  ChooseId(list, chosen);
}

void TAddFilterOption::MakeCampaignPage() {
  list_ = AddList("ComboBox6", Loc("qsCRMCampaignChoice"));
  list_->addItem(Text("qsCRMNoneF"), static_cast<qlonglong>(TFilterOption::AnyCampaign));
  // A new criterion has no stored id to read and starts with the entry added just above.
  AddCampaigns(*list_, filter_.Active ? filter_.Number(0) : TFilterOption::AnyCampaign);
}

void TAddFilterOption::MakeDatePage() {
  first_ = DateField("EDateDeb", filter_.Values[1]);
  last_ = DateField("EDateFin", filter_.Values[2]);
  neverSent_ = Named<QCheckBox>("CBCampagneNonEmise");
  neverSent_->setChecked(filter_.Number(0) == 1);
  page_->addRow(Text("qsCRMFirstDate"), first_);
  page_->addRow(Text("qsCRMLastDate"), last_);
  page_->addRow("", neverSent_);
  connect(neverSent_, &QCheckBox::toggled, this, &TAddFilterOption::ShowWhatIsNeeded);
}

// Serves openings and clicks, whose four values are link, campaign, least and most. Only clicks
// get a list of links; for openings links_ stays null, and Take then writes OpeningLink.
void TAddFilterOption::MakeHitsPage() {
  list_ = AddList("ComboBox3", Loc("qsCRMCampaignChoice"));
  if (filter_.Kind == FilterKind::Opening)
    list_->addItem(Text("qsCRMEveryCampaign"), static_cast<qlonglong>(TFilterOption::EveryCampaign));
  // The campaign has to be chosen before ShowLinks, which reads the links of the current one.
  AddCampaigns(*list_, filter_.Number(1));
  if (filter_.Kind == FilterKind::Click) {
    links_ = AddList("ComboBox4", Loc("qsCRMLink"));
    ShowLinks();
    if (filter_.Active) ChooseId(*links_, filter_.Number(0));
    connect(list_, &QComboBox::currentIndexChanged, this, &TAddFilterOption::ShowLinks);
    connect(links_, &QComboBox::currentIndexChanged, this, &TAddFilterOption::ShowWhatIsNeeded);
  }
  const bool isNew = !filter_.Active; // somebody who opened it, most people mean
  least_ = AddCount("ENbMin", "qsCRMLeast", isNew ? "1" : filter_.Values[2]);
  most_ = AddCount("ENbMax", "qsCRMMost", filter_.Values[3]);
  most_->setPlaceholderText(Text("qsCRMNoLimit"));
}

QLineEdit *TAddFilterOption::AddCount(const char *name, const char *label, const std::string &value) {
  const auto count = Named<QLineEdit>(name, QString::fromStdString(value));
  count->setValidator(new QIntValidator(0, MostTimes, count));
  count->setMaxLength(4);
  page_->addRow(Text(label), count);
  return count;
}

void TAddFilterOption::ShowLinks() {
  links_->clear();
  links_->addItem(Text("qsCRMNone"), static_cast<qlonglong>(TFilterOption::AnyLink));
  if (list_->count() == 0) return;
  for (const TCrmLink &link : campaigns_.LinksOf(list_->currentData().toLongLong(), false))
    if (link.Role != LinkRole::Opening)
      links_->addItem(QString::fromStdString(link.Text), static_cast<qlonglong>(link.Id));
  // With two links the list counts 3, and min(1, 2) selects the first of them; without links it
  // counts 1, and min(1, 0) stays on "none".
  links_->setCurrentIndex(std::min(1, links_->count() - 1)); // "none" is the contrary of clicks
}

void TAddFilterOption::ShowWhatIsNeeded() {
  if (maskHelp_) maskHelp_->setVisible(list_->currentIndex() == static_cast<int>(FilterOperator::Mask));
  if (neverSent_)
    for (QLineEdit *date : {first_, last_}) date->setEnabled(!neverSent_->isChecked());
  if (links_ && least_)
    for (QLineEdit *count : {least_, most_})
      page_->setRowVisible(count, links_->currentData().toLongLong() != TFilterOption::AnyLink);
}

// What was entered

bool TAddFilterOption::IsMostBelowLeast() const {
  // With 3 as least and 2 as most, 2 < 3 holds. An empty upper field means no limit and passes; an
  // empty lower one counts as 0.
  return least_ && !most_->text().isEmpty() && most_->text().toInt() < least_->text().toInt();
}

std::string TAddFilterOption::Problem() const {
  if (filter_.Kind == FilterKind::BirthYear) {
    // Empty text becomes 0, which is below 1900 and so is refused too.
    const int year = text_->text().toInt();
    return year < 1900 || year > QDate::currentDate().year() ? "qsCRMYearNok" : "";
  }
  // A last day that is no date is caught by the comparison, as "20260904" > "" holds. The same day
  // at both ends passes.
  const bool isMissing =
      (list_ && list_->currentIndex() < 0) ||
      (neverSent_ && !neverSent_->isChecked() && (DayIn(*first_).empty() || DayIn(*first_) > DayIn(*last_))) ||
      IsMostBelowLeast() || (tree_ && tree_->Chosen().empty()) ||
      (text_ && text_->text().contains(QChar(0xA4))); // divides the fields of the stored criterion
  return isMissing ? "qsCRMSelectValueForEachParameter" : "";
}

void TAddFilterOption::Take() {
  // Cleared first, so that nothing remains of former values in the parts that the kind does not
  // set.
  filter_.Values.clear();
  filter_.Text.clear();
  filter_.Operator = FilterOperator::None;
  filter_.Active = true;
  switch (filter_.Kind) {
  // front() needs a chosen group, which Problem has made sure of.
  case FilterKind::Group: filter_.Values = {std::to_string(tree_->Chosen().front())}; break;
  case FilterKind::Campaign: filter_.Values = {ChosenId(*list_)}; break;
  case FilterKind::CampaignDate:
    // Hours and minutes stretch the range over whole days: 4 September 2026 at both ends gives
    // "202609040000" to "202609042359".
    filter_.Values = {neverSent_->isChecked() ? "1" : "0", DayIn(*first_) + "0000", DayIn(*last_) + "2359"};
    break;
  case FilterKind::Opening:
  case FilterKind::Click:
    // An empty least is stored as "0", since toInt gives 0 for it; an empty most stays empty and
    // means no limit.
    filter_.Values = {links_ ? ChosenId(*links_) : std::to_string(TFilterOption::OpeningLink), ChosenId(*list_),
                      std::to_string(least_->text().toInt()), most_->text().toStdString()};
    break;
  case FilterKind::Greeting:
    filter_.Values = {GetGreetingToWriteInBase(static_cast<Greeting>(list_->currentIndex()))};
    break;
  case FilterKind::BirthMonth: filter_.Values = {std::to_string(list_->currentIndex() + 1)}; break;
  case FilterKind::BirthYear: filter_.Values = {text_->text().toStdString()}; break;
  default:
    filter_.Operator = static_cast<FilterOperator>(list_->currentIndex());
    filter_.Text = text_->text().toStdString();
  }
}

void TAddFilterOption::Accept() {
  // The dialog stays open with what was entered. Problem has one key for several reasons, so the
  // counts are tested again to add their own sentence.
  if (const std::string problem = Problem(); !problem.empty())
    return void(crm_.Ask().Ask({.text = Loc(problem) + (IsMostBelowLeast() ? "\n\n" + Loc("qsCRMMostBelowLeast") : ""),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .picture = Picture::Question}));
  Take();
  done(Modal::Ok);
}

std::optional<TFilterOption> TAddFilterOption::Execute() {
  // filter_ holds the new values only once Accept has run Take, so a cancelled dialog must not
  // hand it out.
  return ShowModal() == Modal::Ok ? std::optional(filter_) : std::nullopt;
}
