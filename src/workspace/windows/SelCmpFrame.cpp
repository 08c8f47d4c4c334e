/*
 * Lists campaigns and archives with a filter, a sort order and, if wanted, ticks and a line of
 * facts about the current row. Execute() takes the folders and wishes in infos_ and rebuilds the
 * rows; cbFilterTypeChange() then hides what the filter excludes and settles which row is current.
 * Archives are read only once a filter needs them. Facts are read in a job and shown when it ends.
 * The sort order is taken from the options file in the constructor and written back by the
 * destructor.
 */
#include "workspace/windows/SelCmpFrame.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Waiting.h"
#include "ui/BoxAsk.h"
#include "ui/Icons.h"
#include "ui/Language.h"
#include "ui/Look.h"
#include "workspace/CampaignList.h"
#include <QComboBox>
#include <QHeaderView>
#include <QLabel>
#include <QSignalBlocker>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>

namespace {

// The numbers are the column positions in the list, whose column count must match.
enum TCampaignColumn { NameColumn, KindColumn, DateColumn };
// DateRole holds the time in milliseconds in the date column; ArchiveRole, in the name column,
// tells archives from campaigns.
constexpr int DateRole = Qt::UserRole, ArchiveRole = DateRole + 1;
// Options.Ini [Options] "OpenSort": 0 as listed, which is by name
constexpr TCampaignColumn SortColumns[] = {NameColumn, NameColumn, DateColumn, KindColumn};
constexpr int SummaryDelay = 200; // milliseconds: walking through the list must not read every folder

/// Dates are ordered by time.
class TCampaignItem : public QTreeWidgetItem {
public:
  using QTreeWidgetItem::QTreeWidgetItem;
  // The list calls this to sort. Dates compare by their stored milliseconds, since the shown text
  // follows the language and wouldn't sort by time. Rows of the same kind fall back to their
  // names.
  bool operator<(const QTreeWidgetItem &other) const override {
    if (treeWidget()->sortColumn() == DateColumn)
      return data(DateColumn, DateRole).toLongLong() < other.data(DateColumn, DateRole).toLongLong();
    if (treeWidget()->sortColumn() == KindColumn && text(KindColumn) != other.text(KindColumn))
      return text(KindColumn) < other.text(KindColumn);
    return NameOrder().compare(text(NameColumn), other.text(NameColumn)) < 0;
  }
};

/// A small word above its value.
QLabel *AddFact(QHBoxLayout &row, const char *name) {
  const auto caption = new QLabel, value = new QLabel;
  // With the name "Size" the caption is called "SizeLabel" and the value "Size". The caption gets
  // no text here, so this must run before the constructor fills the texts.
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

// Zero is a number and shows as one; only a missing value reads as not available.
QString NumberOrNone(std::optional<int> number) {
  return number ? QString::fromStdString(NumberText(*number)) : QString::fromStdString(Loc("qsnoneAvailable"));
}

} // namespace

TSelCmpFrame::TSelCmpFrame(TJobs &jobs, const std::string &applicationData)
    : jobs_(jobs), applicationData_(applicationData), filter_(new QComboBox), list_(new QTreeWidget),
      empty_(new QLabel), status_(new QWidget), texts_(new TFormTexts(this, "SelCmpFrame")) {
  list_->setObjectName("CampaignList");
  list_->setRootIsDecorated(false);
  list_->setUniformRowHeights(true);
  list_->setSortingEnabled(true);
  list_->setIconSize({Size::Icon, Size::Icon});
  list_->setColumnCount(3);
  filter_->setObjectName("cbFilterType");
  list_->header()->setStretchLastSection(false);
  // The name takes the width that the other columns leave; cbFilterTypeChange() sets theirs.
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
  column->addWidget(filter_, 0, Qt::AlignLeft);
  column->addWidget(empty_);
  column->addWidget(list_, 1);
  column->addWidget(status_);
  setFocusProxy(list_);
  texts_->Fill();

  const TIni options = TOptionsFile(applicationData_).ReadIfPossible();
  // The file may hold any number: 9 is taken as 3, the kind, and -1 as 0, the name.
  const auto sort = std::clamp<int64_t>(options.ReadInteger("Options", "OpenSort"), 0, std::size(SortColumns) - 1);
  list_->sortByColumn(SortColumns[sort], options.ReadBool("Options", "OpenAscendingSort", true) ? Qt::AscendingOrder
                                                                                                : Qt::DescendingOrder);

  // Each start() begins the delay again, so facts are read only when the current row has stayed
  // the same for 200 milliseconds. Selected goes out at once.
  selected_.setSingleShot(true);
  selected_.setInterval(SummaryDelay);
  connect(&selected_, &QTimer::timeout, this, &TSelCmpFrame::ReadSummary);
  connect(list_, &QTreeWidget::currentItemChanged, this, [this] {
    selected_.start();
    emit Selected();
  });
  connect(list_, &QTreeWidget::itemActivated, this, &TSelCmpFrame::Confirmed);
  connect(filter_, &QComboBox::activated, this, &TSelCmpFrame::cbFilterTypeChange);
  // Of three hundred nobody wants to tick each: those that are selected get the same tick.
  connect(list_, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem *changed) {
    // A tick on a row outside the selection changes that row alone. The signal also comes for
    // other changes to a row, such as its text while it is being filled.
    if (!infos_.Ticks || !changed->isSelected()) return;
    // Without this each setCheckState() below would call this handler again.
    const QSignalBlocker blocker(list_);
    for (const auto item : list_->selectedItems()) item->setCheckState(NameColumn, changed->checkState(NameColumn));
    list_->viewport()->update();
  });
}

// The list and the filter are child widgets, which Qt deletes only after this body, so they can
// still be read.
TSelCmpFrame::~TSelCmpFrame() { SaveOptions(); }

void TSelCmpFrame::SaveOptions() const {
  try {
    TOptionsFile(applicationData_).Change([this](TIni &options) {
      // The search starts at 1 because the name stands at both 0 and 1: a list sorted by name is
      // stored as 1, by date as 2, by kind as 3.
      const auto column = std::find(SortColumns + 1, std::end(SortColumns), list_->sortColumn());
      options.WriteInteger("Options", "OpenSort", column - SortColumns);
      options.WriteInteger("Options", "FilterType", filter_->currentIndex());
      options.WriteBool("Options", "OpenAscendingSort", list_->header()->sortIndicatorOrder() == Qt::AscendingOrder);
    });
  } catch (const EFileError &) {
    // The order of a list is not worth a message.
  }
}

// Needs infos_ to be set, and sorting to be off: otherwise the row could move with each text it
// gets.
void TSelCmpFrame::AddRow(const TCampaignEntry &campaign, bool isArchive) {
  const auto item = new TCampaignItem(list_);
  item->setIcon(NameColumn, Icon(isArchive ? "archive" : "envelope-simple"));
  item->setText(NameColumn, QString::fromStdString(campaign.Name));
  item->setText(KindColumn, QString::fromStdString(Loc(isArchive ? "qsArchive" : "qsCampaign")));
  const TDateTime made = std::min(campaign.Date, TDateTime::Now()); // several within a minute have the next ones
  item->setText(DateColumn, QString::fromStdString(InterfaceDateTime(made)));
  // The uncapped time, so that campaigns dated ahead keep their order although they show the same
  // time.
  item->setData(DateColumn, DateRole, qlonglong(campaign.Date.Milliseconds()));
  item->setData(NameColumn, ArchiveRole, isArchive);
  if (infos_.Ticks) item->setCheckState(NameColumn, Qt::Unchecked);
}

/// Once: reading the dates of a thousand takes a moment.
void TSelCmpFrame::AddArchives() {
  if (hasArchives_) return;
  hasArchives_ = true;
  // The rows are sorted once at the end instead of after each one.
  list_->setSortingEnabled(false);
  for (const TCampaignEntry &archive : GetArchives(infos_.ArchivesFolder)) AddRow(archive, true);
  list_->setSortingEnabled(true);
}

void TSelCmpFrame::Execute(const TSelCmpExecInfos &infos) {
  // Must come before infos_ is replaced: an empty folder there means that the list was never
  // filled.
  const bool isFirst = infos_.CampaignsFolder.empty();
  infos_ = infos;
  list_->setSelectionMode(infos.Ticks ? QAbstractItemView::ExtendedSelection : QAbstractItemView::SingleSelection);
  const auto chosen = list_->currentItem();
  // Remembered before clear() deletes the rows; -1 when no row was current.
  const int place = list_->indexOfTopLevelItem(chosen);
  list_->setSortingEnabled(false);
  list_->clear();
  // The archive rows went with clear(), so AddArchives() has to read them again when they are
  // wanted.
  hasArchives_ = false;
  std::vector<TCampaignEntry> campaigns;
  bool offersArchives = false;
  TBoxAsk ask;
  // The slow reading of folders stands apart here and fills local variables; the widgets are
  // changed only afterwards.
  WaitIfSlow(ask, [&] {
    // With an empty second argument no campaign is left out.
    campaigns = GetCampaigns(infos.CampaignsFolder, infos.IncludeOpen ? "" : infos.OpenCampaign);
    std::erase_if(campaigns, [&](const TCampaignEntry &campaign) {
      return infos.OnlyTracked && !IsTracked(infos.CampaignsFolder + campaign.Name + "/");
    });
    offersArchives = !infos.ArchivesFolder.empty() && isThereArchives(infos.ArchivesFolder);
  });
  for (const TCampaignEntry &campaign : campaigns) AddRow(campaign, false);
  list_->setSortingEnabled(true);
  filter_->setVisible(offersArchives);
  // The filter is hidden now and must not stay on archives, or the list would look empty for good.
  // ArchivesFirst counts the first time only, so a later filling keeps the filter that the person
  // chose.
  if (!offersArchives) filter_->setCurrentIndex(static_cast<int>(Filter::Campaigns));
  else if (isFirst && infos.ArchivesFirst) filter_->setCurrentIndex(static_cast<int>(Filter::Archives));
  // The remembered place may be that of an archive, so their rows have to be there before it is
  // used.
  if (place >= 0 && filter_->currentIndex() != static_cast<int>(Filter::Campaigns)) AddArchives();
  // After a deletion the next row has moved into the old place. If the last of five went, place 4
  // becomes 3. With nothing current before, the open campaign is selected instead, if it is
  // listed.
  if (place >= 0) list_->setCurrentItem(list_->topLevelItem(std::min(place, list_->topLevelItemCount() - 1)));
  else
    for (int i = 0; i < list_->topLevelItemCount(); ++i)
      if (const auto item = list_->topLevelItem(i);
          EqualNoCase(infos.CampaignsFolder + item->text(NameColumn).toStdString() + "/", infos.OpenCampaign))
        list_->setCurrentItem(item);
  // Setting the filter by code doesn't emit activated, so this has to be called here.
  cbFilterTypeChange();
}

void TSelCmpFrame::cbFilterTypeChange() {
  // The index is read as a Filter, so the entries of the box must stand in the order of that enum.
  const auto filter = static_cast<Filter>(filter_->currentIndex());
  if (filter != Filter::Campaigns) AddArchives();
  for (int i = 0; i < list_->topLevelItemCount(); ++i) {
    const auto item = list_->topLevelItem(i);
    const auto kind = item->data(NameColumn, ArchiveRole).toBool() ? Filter::Archives : Filter::Campaigns;
    // Rows are hidden rather than removed, so changing the filter reads no folder again and keeps
    // the ticks.
    item->setHidden(filter != Filter::All && filter != kind);
  }
  list_->setColumnHidden(KindColumn, filter != Filter::All);
  // The kind column is hidden unless both kinds are shown, and an order by something unseen would
  // puzzle people.
  if (filter != Filter::All && list_->sortColumn() == KindColumn) list_->sortByColumn(NameColumn, Qt::AscendingOrder);
  // sizeHintForColumn() is public in the base class but protected in QTreeView, hence the detour
  // by this reference.
  const QAbstractItemView &view = *list_;
  for (const auto column : {KindColumn, DateColumn})
    list_->header()->resizeSection(
        column, std::max(view.sizeHintForColumn(column), list_->header()->sectionSizeHint(column)) + Space::Near);
  const auto chosen = list_->currentItem();
  // A hidden row can't stay current. The search starts from its place, or from 0 when there was
  // none, and leaves no row current if all are hidden.
  if (!chosen || chosen->isHidden()) list_->setCurrentItem(ShownRow(std::max(list_->indexOfTopLevelItem(chosen), 0)));
  const bool isArchives = filter == Filter::Archives;
  // The open campaign was left out, so the message speaks of other campaigns rather than of none.
  const bool areOthers = !infos_.IncludeOpen && !infos_.OpenCampaign.empty();
  empty_->setText(QString::fromStdString(LocFormat(isArchives  ? "qsNoArchivesIn"
                                                   : areOthers ? "qsNoOtherCampaignsIn"
                                                               : "qsNoCampaignsIn",
                                                   isArchives ? infos_.ArchivesFolder : infos_.CampaignsFolder)));
  empty_->setVisible(IsEmpty());
  status_->setVisible(infos_.StatusLine && !IsEmpty());
  // Read at once here, without the delay for walking through the list.
  ReadSummary();
  // Sent even if the current row is the same, since the list may have become empty or filled.
  emit Selected();
}

/// The first that people see from there on, else the last one before.
QTreeWidgetItem *TSelCmpFrame::ShownRow(int from) const {
  // With from at 2 and all rows from 2 on hidden, the second loop tries 1 and then 0.
  for (int i = from; i < list_->topLevelItemCount(); ++i)
    if (const auto item = list_->topLevelItem(i); !item->isHidden()) return item;
  for (int i = std::min(from, list_->topLevelItemCount()) - 1; i >= 0; --i)
    if (const auto item = list_->topLevelItem(i); !item->isHidden()) return item;
  return nullptr;
}

// Counts what the filter shows: a list with hidden rows only is empty, too.
bool TSelCmpFrame::IsEmpty() const { return !ShownRow(0); }

// The kind of the row decides the form: "May" gives the campaigns folder with "May/", or the
// archives folder with "May.tvz". Empty when no visible row is current.
std::string TSelCmpFrame::GetSelection() const {
  const auto item = list_->currentItem();
  if (!item || item->isHidden()) return "";
  const std::string name = item->text(NameColumn).toStdString();
  return item->data(NameColumn, ArchiveRole).toBool() ? infos_.ArchivesFolder + name + ".tvz"
                                                      : infos_.CampaignsFolder + name + "/";
}

// Returns bare names, without folder, and includes ticked rows that the filter hides. Rows without
// a check box count as unchecked, so the result is empty when Ticks is off.
std::vector<std::string> TSelCmpFrame::GetMarkedCampaigns() const {
  std::vector<std::string> names;
  for (int i = 0; i < list_->topLevelItemCount(); ++i)
    if (const auto item = list_->topLevelItem(i); item->checkState(NameColumn) == Qt::Checked)
      names.push_back(item->text(NameColumn).toStdString());
  return names;
}

// MatchFixedString ignores case, and every row of that name is changed. If such a row is selected,
// the other selected rows get the same tick by the itemChanged handler.
void TSelCmpFrame::SetMarked(const std::string &name, bool ticked) {
  for (const auto item : list_->findItems(QString::fromStdString(name), Qt::MatchFixedString, NameColumn))
    item->setCheckState(NameColumn, ticked ? Qt::Checked : Qt::Unchecked);
}

void TSelCmpFrame::ReadSummary() {
  const auto campaign = GetSelection();
  if (campaign.empty() || !infos_.StatusLine) return;
  // The path is copied into the job, which therefore doesn't depend on the row that is current
  // while it runs.
  const auto read = [campaign](TJob &, TCampaignSummary &summary) {
    // When reading fails the summary stays as it was handed in, and is shown like that.
    try {
      summary = SummaryOf(campaign);
    } catch (const ETovarelle &) {
      // Settings that can't be read tell nothing.
    }
  };
  const auto show = [this](const TCampaignSummary &summary) { ShowSummary(summary); };
  reading_ = jobs_.Start<TCampaignSummary>(read, {.OnEnd = show});
}

void TSelCmpFrame::ShowSummary(const TCampaignSummary &summary) {
  destCount_->setText(NumberOrNone(summary.DestCount));
  sendCount_->setText(NumberOrNone(summary.SendCount));
  // A planned sending goes before the first one that took place; with neither, the text says that
  // none is available.
  firstSend_->setText(QString::fromStdString(summary.Planned
                                                 ? LocFormat("qsPlannedFor", InterfaceDateTime(summary.Planned))
                                             : summary.FirstSend ? InterfaceDate(summary.FirstSend)
                                                                 : Loc("qsnoneAvailable")));
  size_->setText(QString::fromStdString(GetStrSize(summary.Size)));
  tracking_->setText(QString::fromStdString(Loc(summary.Tracked ? "qsactive" : "qsinactive")));
}
