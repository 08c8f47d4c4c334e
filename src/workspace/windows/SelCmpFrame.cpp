#include "workspace/windows/SelCmpFrame.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "ui/Icons.h"
#include "ui/Language.h"
#include "ui/Look.h"
#include "workspace/CampaignList.h"
#include <QHeaderView>
#include <QLabel>
#include <QTreeWidget>
#include <QVBoxLayout>

namespace {

enum TCampaignColumn { NameColumn, DateColumn };
constexpr int DateRole = Qt::UserRole;
constexpr int SummaryDelay = 200; // milliseconds: walking through the list must not read every folder

/// Dates are ordered by time.
class TCampaignItem : public QTreeWidgetItem {
public:
  using QTreeWidgetItem::QTreeWidgetItem;
  bool operator<(const QTreeWidgetItem &other) const override {
    if (treeWidget()->sortColumn() == DateColumn)
      return data(DateColumn, DateRole).toLongLong() < other.data(DateColumn, DateRole).toLongLong();
    return NameOrder().compare(text(NameColumn), other.text(NameColumn)) < 0;
  }
};

/// A small word above its value.
QLabel *AddFact(QHBoxLayout &row, const char *name) {
  const auto caption = new QLabel, value = new QLabel;
  caption->setObjectName(QString(name) + "Label");
  caption->setFont(Face(Type::Small));
  caption->setForegroundRole(QPalette::PlaceholderText);
  value->setObjectName(name);
  const auto column = new QVBoxLayout;
  column->setSpacing(2);
  column->addWidget(caption);
  column->addWidget(value);
  row.addLayout(column, 1);
  return value;
}

QString NumberOrNone(std::optional<int> number) {
  return number ? InterfaceLocale().toString(*number) : QString::fromStdString(Loc("qsnoneAvailable"));
}

} // namespace

TSelCmpFrame::TSelCmpFrame(const std::string &applicationData)
    : applicationData_(applicationData), list_(new QTreeWidget), empty_(new QLabel), status_(new QWidget),
      texts_(new TFormTexts(this, "SelCmpFrame")) {
  list_->setObjectName("CampaignList");
  list_->setRootIsDecorated(false);
  list_->setUniformRowHeights(true);
  list_->setSortingEnabled(true);
  list_->setIconSize({Size::Icon, Size::Icon});
  list_->setColumnCount(2);
  list_->header()->setStretchLastSection(false);
  list_->header()->setSectionResizeMode(NameColumn, QHeaderView::Stretch);

  const auto facts = new QHBoxLayout(status_);
  facts->setContentsMargins(Space::Near, Space::Near, Space::Near, 0);
  facts->setSpacing(Space::Group);
  destCount_ = AddFact(*facts, "DestCount");
  sendCount_ = AddFact(*facts, "SendCount");
  firstSend_ = AddFact(*facts, "FirstSend");
  size_ = AddFact(*facts, "Size");
  tracking_ = AddFact(*facts, "Tracking");

  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Tight);
  empty_->setObjectName("NoCampaigns");
  empty_->setWordWrap(true);
  empty_->setForegroundRole(QPalette::PlaceholderText);
  column->addWidget(empty_);
  column->addWidget(list_, 1);
  column->addWidget(status_);
  setFocusProxy(list_);
  texts_->Fill();

  const TIni options = TOptionsFile(applicationData_).Read();
  const auto sort = options.ReadInteger("Options", "OpenSort"); // 1 by name, 2 by date; 0: as listed, which is by name
  list_->sortByColumn(sort == 2 ? DateColumn : NameColumn, options.ReadBool("Options", "OpenAscendingSort", true)
                                                               ? Qt::AscendingOrder
                                                               : Qt::DescendingOrder);

  selected_.setSingleShot(true);
  selected_.setInterval(SummaryDelay);
  connect(&selected_, &QTimer::timeout, this, &TSelCmpFrame::ShowSummary);
  connect(list_, &QTreeWidget::currentItemChanged, this, [this] {
    selected_.start();
    emit Selected();
  });
  connect(list_, &QTreeWidget::itemActivated, this, &TSelCmpFrame::Confirmed);
}

TSelCmpFrame::~TSelCmpFrame() { SaveOptions(); }

void TSelCmpFrame::SaveOptions() const {
  try {
    TOptionsFile(applicationData_).Change([this](TIni &options) {
      options.WriteInteger("Options", "OpenSort", list_->sortColumn() == DateColumn ? 2 : 1);
      options.WriteBool("Options", "OpenAscendingSort", list_->header()->sortIndicatorOrder() == Qt::AscendingOrder);
    });
  } catch (const EFileError &) {
    // The order of a list is not worth a message.
  }
}

void TSelCmpFrame::Execute(const TSelCmpExecInfos &infos) {
  infos_ = infos;
  const int place = list_->indexOfTopLevelItem(list_->currentItem());
  list_->clear();
  for (const TCampaignEntry &campaign :
       GetCampaigns(infos.CampaignsFolder, infos.IncludeOpen ? "" : infos.OpenCampaign)) {
    if (infos.OnlyTracked && !SummaryOf(infos.CampaignsFolder + campaign.Name + "/").Tracked) continue;
    const auto item = new TCampaignItem(list_);
    item->setIcon(NameColumn, Icon("envelope-simple"));
    item->setText(NameColumn, QString::fromStdString(campaign.Name));
    item->setText(DateColumn, QString::fromStdString(InterfaceDateTime(campaign.Date)));
    item->setData(DateColumn, DateRole, qlonglong(campaign.Date.Milliseconds()));
    if (infos.Ticks) item->setCheckState(NameColumn, Qt::Unchecked);
    if (place < 0 && EqualNoCase(infos.CampaignsFolder + campaign.Name + "/", infos.OpenCampaign))
      list_->setCurrentItem(item);
  }
  const QAbstractItemView &view = *list_;
  list_->header()->resizeSection(
      DateColumn,
      std::max(view.sizeHintForColumn(DateColumn), list_->header()->sectionSizeHint(DateColumn)) + Space::Near);
  if (!list_->currentItem() && !IsEmpty())
    list_->setCurrentItem(list_->topLevelItem(std::clamp(place, 0, list_->topLevelItemCount() - 1)));
  empty_->setText(QString::fromStdString(LocFormat("qsNoCampaignsIn", infos.CampaignsFolder)));
  empty_->setVisible(IsEmpty());
  status_->setVisible(infos.StatusLine && !IsEmpty());
  ShowSummary();
}

bool TSelCmpFrame::IsEmpty() const { return list_->topLevelItemCount() == 0; }

std::string TSelCmpFrame::GetSelection() const {
  const auto item = list_->currentItem();
  return item ? infos_.CampaignsFolder + item->text(NameColumn).toStdString() + "/" : "";
}

std::vector<std::string> TSelCmpFrame::GetMarkedCampaigns() const {
  std::vector<std::string> names;
  for (int i = 0; i < list_->topLevelItemCount(); ++i)
    if (const auto item = list_->topLevelItem(i); item->checkState(NameColumn) == Qt::Checked)
      names.push_back(item->text(NameColumn).toStdString());
  return names;
}

void TSelCmpFrame::SetMarked(const std::string &name, bool ticked) {
  for (const auto item : list_->findItems(QString::fromStdString(name), Qt::MatchFixedString, NameColumn))
    item->setCheckState(NameColumn, ticked ? Qt::Checked : Qt::Unchecked);
}

void TSelCmpFrame::ShowSummary() {
  const auto folder = GetSelection();
  if (folder.empty() || !infos_.StatusLine) return;
  TCampaignSummary summary;
  try {
    summary = SummaryOf(folder);
  } catch (const EFileError &) {
    // Settings that can't be read tell nothing.
  }
  destCount_->setText(NumberOrNone(summary.DestCount));
  sendCount_->setText(NumberOrNone(summary.SendCount));
  firstSend_->setText(
      QString::fromStdString(summary.FirstSend ? InterfaceDate(summary.FirstSend) : Loc("qsnoneAvailable")));
  size_->setText(QString::fromStdString(GetStrSize(summary.Size)));
  tracking_->setText(QString::fromStdString(Loc(summary.Tracked ? "qsactive" : "qsinactive")));
}
