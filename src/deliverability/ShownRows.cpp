#include "deliverability/ShownRows.h"
#include "data/Folding.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>

namespace {

constexpr std::string_view marker = "¤";

/// Bounces without a cause count under a code for their source.
struct TSourceCode {
  std::string_view Source, Code;
};
constexpr std::array sourceCodes = {TSourceCode{ListSource::Outlook, "-101"}, TSourceCode{ListSource::Pop, "-102"},
                                    TSourceCode{ListSource::MessageFiles, "-103"},
                                    TSourceCode{ListSource::File, "-104"}, TSourceCode{ListSource::Manual, "-105"}};

/// Empty for a source that nobody knows.
std::string_view CodeOf(std::string_view cause, std::string_view source) {
  if (!cause.empty()) return cause;
  for (const auto &[known, code] : sourceCodes)
    if (source == known) return code;
  return source.starts_with(marker) ? std::string_view() : TBounceCauses::NoCode;
}

void Count(TNameMap<int> &counts, std::string_view key, int number) {
  const auto known = counts.find(key);
  if (known == counts.end()) counts.emplace(key, number);
  else known->second += number;
}

} // namespace

/// One look at every row of a list whose addresses may have several.
class TShownRows::TPass {
public:
  explicit TPass(TShownRows &owner)
      : owner_(owner), columns_(owner.list_.Rows), isInPart_(owner.IsInPart()),
        ownWins_(owner.part_ != ListPart::Collected) {}

  /// All sources; the rows are counted under their causes, and under their sources when they are grouped by them.
  void ShowAll(TKeyList *sources) {
    EachRow([&](const TRow &row, uint32_t person) {
      const std::string_view source = row.GetField(columns_.Source), code = Code(row);
      const bool isVisible = IsVisible(code), isRepeated = person == keptPerson_ && kept_;
      const bool isOwn = ownWins_ && !owner_.campaign_.empty() && source == owner_.campaign_;
      const bool isShown = isVisible && (!isRepeated || isOwn);
      if (isShown && isRepeated) kept_.SetFlag(RowFlag::Shown, false);
      const bool counts = owner_.part_ == ListPart::Routing ? !isRepeated : isShown;
      if (owner_.causes_) Count(owner_.causeCounts_, code, counts);
      owner_.count_ += counts;
      if (sources && isVisible) AddSource(*sources, owner_.SourceKey(source), person);
      return isShown;
    });
  }

  /// The ticked sources alone. Beside the open campaign its addresses may show up again.
  void ShowSources() {
    const TDataList &rows = owner_.list_.Rows;
    const TDataFilterList::TProbe ticked(const_cast<TDataList &>(rows).Filters(), rows.GetKeyField(),
                                         rows.GetKeySpec());
    const bool hasOwn = !owner_.campaign_.empty() && ticked.Has(owner_.campaign_);
    EachRow([&](const TRow &row, uint32_t person) {
      const std::string_view source = row.GetField(columns_.Source);
      if (!IsVisible(Code(row)) || !ticked.Has(owner_.SourceKey(source))) return false;
      if (hasOwn || person != keptPerson_ || !kept_) return true;
      return owner_.part_ == ListPart::Collected && kept_.GetField(columns_.Source) != source;
    });
  }

private:
  template <class TIsShown> void EachRow(const TIsShown &isShown) {
    for (int i = 0; i < owner_.order_.GetCount(); ++i) {
      const TRow row = owner_.order_[i];
      const uint32_t person = owner_.people_[static_cast<size_t>(i)];
      const bool shown = isInPart_(row) && isShown(row, person);
      row.SetFlag(RowFlag::Shown, shown);
      if (!shown) continue;
      kept_ = row;
      keptPerson_ = person;
    }
  }
  std::string_view Code(const TRow &row) const {
    return owner_.causes_ ? CodeOf(row.GetField(columns_.Cause), row.GetField(columns_.Source)) : std::string_view();
  }
  bool IsVisible(std::string_view code) const {
    if (!owner_.causes_) return true;
    return !code.empty() && (owner_.hiddenCodes_.empty() || !owner_.hiddenCodes_.count(code));
  }
  /// An address counts once for each source.
  void AddSource(TKeyList &sources, std::string_view key, uint32_t person) {
    if (person != countedPerson_) counted_.clear();
    countedPerson_ = person;
    if (std::find(counted_.begin(), counted_.end(), key) != counted_.end()) return;
    counted_.push_back(key);
    sources.AddKey(key);
  }

  TShownRows &owner_;
  const TBounceColumns columns_;
  const TEditedList::TPart isInPart_;
  const bool ownWins_;
  TRow kept_;
  uint32_t keptPerson_ = 0, countedPerson_ = 0;
  std::vector<std::string_view> counted_;
};

TEditedList::TPart TShownRows::IsInPart() const {
  if (part_ == ListPart::All) return [](const TRow &) { return true; };
  return [columns = list_.Columns(), isRouting = part_ == ListPart::Routing](const TRow &row) {
    return IsRoutingRow(row, columns) == isRouting;
  };
}

bool TShownRows::HasRowsInPart() const {
  const TEditedList::TPart isInPart = IsInPart();
  for (const TRow row : list_.Rows.Rows())
    if (isInPart(row)) return true;
  return false;
}

std::string_view TShownRows::SourceKey(std::string_view source) const {
  if (!campaign_.empty() && EqualNoCase(source, campaign_)) return campaign_;
  for (const TSourceCode &known : sourceCodes)
    if (EqualNoCase(source, known.Source)) return known.Source;
  return OtherCampaigns;
}

void TShownRows::SortByAddress() {
  if (orderedAt_ == list_.Changes()) return;
  orderedAt_ = list_.Changes();
  const TBounceColumns columns = list_.Columns();
  order_.Assign(list_.Rows.Rows());
  order_.Sort(std::vector<TSortKey>{{columns.Email, CompareType::Plain}, {columns.Source, CompareType::Plain}});
  people_.clear();
  people_.reserve(static_cast<size_t>(order_.GetCount()));
  std::string before, address;
  uint32_t person = 0;
  for (const TRow row : order_) {
    address.clear();
    AppendFolded(address, row.GetField(columns.Email));
    person += address.empty() || address != before;
    before.swap(address);
    people_.push_back(person);
  }
}

void TShownRows::Refresh() {
  if (!list_.IsOpen()) return;
  TDataList &rows = list_.Rows;
  const GroupedBy by = Grouped();
  rows.BeginUpdate();
  KeepGroups();
  SetKeyField(by);
  if (list_.HasSources()) {
    TKeyList &keys = rows.Keys();
    keys.BeginUpdate();
    keys.Clear();
    causeCounts_.clear();
    count_ = 0;
    SortByAddress();
    TPass(*this).ShowAll(by == GroupedBy::Source ? &keys : nullptr);
    CountGroups();
    keys.EndUpdate();
    CollectOtherCodes();
    allCount_ = rows.GetFlagCount(RowFlag::Shown);
  } else {
    rows.RefreshKeys();
    allCount_ = rows.GetCount();
  }
  ShowTicked();
  rows.EndUpdate();
}

void TShownRows::CollectOtherCodes() {
  if (!causes_ || part_ != ListPart::Routing) return;
  std::vector<std::string> others;
  for (const auto &[code, count] : causeCounts_)
    if (const std::string cause = causes_->GetCauseText(code); cause.empty() || cause == TBounceCauses::OtherCause)
      others.push_back(code);
  causes_->SetOtherCodes(std::move(others));
}

/// The shown rows by domain or mark; those by source are counted as they are looked at.
void TShownRows::CountGroups() {
  TDataList &rows = list_.Rows;
  int marked[2] = {0, 0};
  for (const TRow row : rows.Rows()) {
    if (!row.GetFlag(RowFlag::Shown)) continue;
    ++marked[row.GetFlag(RowFlag::Marked)];
    if (Grouped() == GroupedBy::Domain) rows.Keys().AddKey(row.GetCalcField(rows.GetKeyField(), rows.GetKeySpec()));
  }
  if (Grouped() != GroupedBy::Mark) return;
  if (marked[0]) rows.Keys().AddKey(Loc("qsDTL_NotMarked"), marked[0]);
  if (marked[1]) rows.Keys().AddKey(Loc("qsDTL_Marked"), marked[1]);
}

/// What was ticked and is still there; the rows of the other groups are hidden.
void TShownRows::ShowTicked() {
  TDataList &rows = list_.Rows;
  TGroups &groups = groups_[Index()];
  for (const std::string &key : std::exchange(groups.Ticked, {})) {
    int index = rows.Keys().IndexOf(key);
    if (groups.By == GroupedBy::Source)
      for (const std::string_view instead : {std::string_view(campaign_), OtherCampaigns})
        if (index < 0 && !instead.empty()) index = rows.Keys().IndexOf(instead);
    if (index >= 0) rows.AddKeyFilter(index);
  }
  groups.AreKept = false;
  if (!list_.HasSources()) return rows.ApplyFilters();
  if (!rows.Filters().GetCount()) return;
  if (groups.By == GroupedBy::Source) return TPass(*this).ShowSources();
  const TDataFilterList::TProbe ticked(rows.Filters(), rows.GetKeyField(), rows.GetKeySpec());
  const bool marks[2] = {ticked.Has(Loc("qsDTL_NotMarked")), ticked.Has(Loc("qsDTL_Marked"))};
  const auto passes = [&](const TRow &row) {
    return groups.By == GroupedBy::Mark ? marks[row.GetFlag(RowFlag::Marked)]
                                        : ticked.Has(row.GetCalcField(rows.GetKeyField(), rows.GetKeySpec()));
  };
  for (const TRow row : rows.Rows())
    if (row.GetFlag(RowFlag::Shown) && !passes(row)) row.SetFlag(RowFlag::Shown, false);
}

// Groups

void TShownRows::SetKeyField(GroupedBy by) {
  static constexpr KeyKind kinds[] = {KeyKind::Plain, KeyKind::Domain, KeyKind::Mark, KeyKind::Plain};
  const int fields[] = {-1, list_.EntryColumn(), 0, list_.Columns().Source};
  list_.Rows.ChangeKeyField(fields[static_cast<size_t>(by)], {kinds[static_cast<size_t>(by)]}, false);
}

void TShownRows::GroupBy(GroupedBy by) {
  groups_[Index()] = {.By = by, .AreKept = true};
  Refresh();
}

void TShownRows::KeepGroups() {
  TGroups &groups = groups_[Index()];
  if (groups.AreKept) return;
  groups = {.By = groups.By, .AreKept = true};
  TDataList &rows = list_.Rows;
  if (groups.By == GroupedBy::Nothing || !rows.Filters().GetCount()) return;
  const TDataFilterList::TProbe ticked(rows.Filters(), rows.GetKeyField(), rows.GetKeySpec());
  for (int i = 0; i < rows.Keys().GetCount(); ++i)
    if (const std::string_view key = rows.Keys().getKeyValue(i); ticked.Has(key)) groups.Ticked.emplace_back(key);
}

void TShownRows::SetPart(ListPart part) {
  if (part == part_) return;
  KeepGroups();
  part_ = part;
  groups_[Index()].AreKept = true; // puts its own groups back
  Refresh();
}

// Causes

void TShownRows::ChangeCauseVisibility(const TBounceCause &cause) {
  const bool hide = IsCauseVisible(cause);
  for (const std::string &code : cause.Codes)
    if (hide) hiddenCodes_.insert(code);
    else hiddenCodes_.erase(code);
  Refresh();
}

bool TShownRows::IsCauseVisible(const TBounceCause &cause) const {
  return std::any_of(cause.Codes.begin(), cause.Codes.end(),
                     [this](const std::string &code) { return !hiddenCodes_.count(code); });
}

int TShownRows::GetCountBounceCause(const TBounceCause &cause) const {
  int count = 0;
  for (const std::string &code : cause.Codes)
    if (const auto known = causeCounts_.find(code); known != causeCounts_.end()) count += known->second;
  return count;
}
