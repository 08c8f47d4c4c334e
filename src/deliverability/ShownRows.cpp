/*
 * Decides which rows of a bounce list are shown, and counts them by cause and by group. Refresh
 * does the work: it keeps the ticked groups, brings the entries up to date, lets TPass set
 * RowFlag::Shown row by row, and then narrows that to the ticked groups. The entries stay sorted
 * by address and then by source, because TPass recognises a repeated address only by comparing
 * with the entry it showed last. Changing the grouping, the part or a cause refreshes at once;
 * SetCampaign only notes that a refresh is due.
 */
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
// The position here is the number of the source in an entry, 0 to 4. The open campaign follows as
// 5 and all other campaigns as 6, so a source added here moves both.
constexpr std::array sourceCodes = {TSourceCode{ListSource::Outlook, "-101"}, TSourceCode{ListSource::Pop, "-102"},
                                    TSourceCode{ListSource::MessageFiles, "-103"},
                                    TSourceCode{ListSource::File, "-104"}, TSourceCode{ListSource::Manual, "-105"}};
constexpr uint8_t OwnCampaign = sourceCodes.size(), OtherCampaign = OwnCampaign + 1;

/// Empty for a source that nobody knows: such bounces are never shown.
std::string_view CodeOf(std::string_view cause, std::string_view source) {
  if (!cause.empty()) return cause;
  for (const auto &[known, code] : sourceCodes)
    if (source == known) return code;
  // An unknown source without the marker is taken for a campaign and its bounce counts under
  // NoCode. The empty code of the others is hidden by NumberOf.
  return source.starts_with(marker) ? std::string_view() : TBounceCauses::NoCode;
}

constexpr size_t FewRows = 1000; // each is put into its place; more are sorted anew

} // namespace

/// One look at every row of a list whose addresses may have several.
class TShownRows::TPass {
public:
  explicit TPass(TShownRows &owner) : owner_(owner) {}

  /// All sources; the rows are counted under their causes, and under their sources when they are grouped by them.
  void ShowAll(TKeyList *sources) {
    // Normally the first visible row of an address is shown. Outside the collected part a row of
    // the open campaign takes its place, and the one shown before loses its flag. In the routing
    // part hidden causes are counted as well, so their codes can still be reported by TellCodes.
    const bool ownWins = owner_.part_ != ListPart::Collected, isRouting = owner_.part_ == ListPart::Routing;
    std::array<int, OtherCampaign + 1> counts{};
    EachRow([&](const TEntry &entry) {
      TCode &code = owner_.codes_[entry.Code];
      const bool isVisible = !code.IsHidden, isRepeated = entry.Person == kept_.Person;
      const bool isShown = isVisible && (!isRepeated || (ownWins && entry.Source == OwnCampaign));
      if (isShown && isRepeated) TRow(owner_.list_.Rows, kept_.Row).SetFlag(RowFlag::Shown, false);
      const bool isCounted = isRouting ? !isRepeated : isShown;
      code.Count += isCounted;
      owner_.count_ += isCounted;
      // IsNewSource comes last because it notes the source as counted: a hidden row mustn't use up
      // the count of a visible one that follows.
      if (sources && isVisible && IsNewSource(entry)) ++counts[entry.Source];
      return isShown;
    });
    for (uint8_t source = 0; source < counts.size(); ++source)
      if (counts[source]) sources->AddKey(owner_.SourceKey(source), counts[source]);
  }

  /// The ticked sources alone. Beside the open campaign its addresses may show up again.
  void ShowSources() {
    const TRowView &view = owner_.list_.View;
    const TDataFilterList::TProbe filter(view.Filters(), view.GetKeyField(), view.GetKeySpec());
    std::array<bool, OtherCampaign + 1> ticked{};
    for (uint8_t source = 0; source < ticked.size(); ++source)
      ticked[source] = (source != OwnCampaign || !owner_.campaign_.empty()) && filter.Has(owner_.SourceKey(source));
    EachRow([&](const TEntry &entry) {
      if (owner_.codes_[entry.Code].IsHidden || !ticked[entry.Source]) return false;
      // With the open campaign ticked, all rows of ticked sources are shown. Otherwise an address
      // is shown once, or in the collected part once for each source: two rows from source 0 and
      // one from source 1 give two rows there, and one elsewhere.
      if (ticked[OwnCampaign] || entry.Person != kept_.Person) return true;
      return owner_.part_ == ListPart::Collected && kept_.Source != entry.Source;
    });
  }

private:
  template <class TIsShown> void EachRow(const TIsShown &isShown) {
    const ListPart part = owner_.part_;
    for (const TEntry &entry : owner_.entries_) {
      const bool isInPart = part == ListPart::All || entry.IsRouting == (part == ListPart::Routing);
      const TRow row(owner_.list_.Rows, entry.Row);
      const bool shown = isInPart && row && isShown(entry);
      row.SetFlag(RowFlag::Shown, shown);
      // Set only after isShown has answered, which still needs the row shown before this one. That
      // state is why each look at the rows takes a new TPass.
      if (shown) kept_ = entry;
    }
  }
  /// An address counts once for each source.
  bool IsNewSource(const TEntry &entry) {
    // One bit for each source, cleared when the person changes. For a person with sources 1, 1 and
    // 5 the bits go from 0 to 2, stay at 2, and become 34: the first and the third are new.
    const unsigned source = 1u << entry.Source;
    if (std::exchange(countedPerson_, entry.Person) != entry.Person) countedSources_ = 0;
    return !(std::exchange(countedSources_, countedSources_ | source) & source);
  }

  TShownRows &owner_;
  TEntry kept_{}; // the last one shown; people are counted from 1
  uint32_t countedPerson_ = 0;
  unsigned countedSources_ = 0;
};

TEditedList::TPart TShownRows::IsInPart() const {
  if (part_ == ListPart::All) return [](const TRow &) { return true; };
  // The function holds copies of the columns and of the part's kind, so it goes on answering for
  // the part that was chosen when it was made.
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

void TShownRows::SetCampaign(const std::string &id) {
  if (id == campaign_) return;
  // The entries carry source numbers that depend on the open campaign; isOfOther_ has SortEntries
  // work them out again.
  isOld_ = isOfOther_ = true;
  campaign_ = id;
}

std::string_view TShownRows::SourceKey(uint8_t source) const {
  return source == OwnCampaign     ? std::string_view(campaign_)
         : source == OtherCampaign ? OtherCampaigns
                                   : sourceCodes[source].Source;
}

// The entries

uint32_t TShownRows::NumberOf(std::string_view code) {
  constexpr size_t few = 8; // nearly all rows have one of the first
  // A code keeps its index in codes_ once it has one, since entries refer to it by that number and
  // the hidden state is stored there.
  for (size_t i = 0; i < std::min(few, codes_.size()); ++i)
    if (codes_[i].Text == code) return static_cast<uint32_t>(i);
  const auto known = codeNumbers_.find(code);
  if (known != codeNumbers_.end()) return known->second;
  codes_.push_back({.Text = std::string(code), .IsHidden = code.empty()});
  return codeNumbers_.emplace(code, static_cast<uint32_t>(codes_.size()) - 1).first->second;
}

uint8_t TShownRows::SourceOf(std::string_view source) const {
  uint8_t key = source.empty() || source.starts_with(marker) ? 0 : OwnCampaign; // most are campaigns
  while (key < OwnCampaign && !EqualNoCase(source, sourceCodes[key].Source)) ++key;
  // The loop ends at OwnCampaign when nothing matched. Only a name equal to the open campaign's,
  // whatever its case, stays there; the rest become OtherCampaign.
  return key == OwnCampaign && (campaign_.empty() || !EqualNoCase(source, campaign_)) ? OtherCampaign : key;
}

TShownRows::TEntry TShownRows::EntryOf(const TRow &row, const TBounceColumns &columns) {
  const std::string_view source = TSourceOfRow(row.GetField(columns.Source)).Name;
  // Without causes all rows share the code "-", and none counts as routing.
  const std::string_view code = causes_ ? CodeOf(row.GetField(columns.Cause), source) : "-";
  return {.Row = row.Id(),
          .Person = ++people_,
          .Code = NumberOf(code),
          .Source = SourceOf(source),
          .IsRouting = causes_ && IsRoutingRow(row, columns)};
}

void TShownRows::SortEntries() {
  const std::vector<TRow> touched = list_.TakeTouched();
  const TBounceColumns columns = list_.Columns();
  const bool wasOfOther = std::exchange(isOfOther_, false);
  // The old order is kept only if the list's change number is still the one stored last time and
  // few rows were touched. Otherwise everything is sorted anew.
  if (std::exchange(sortedAt_, list_.Changes()) == list_.Changes() && touched.size() < FewRows) {
    if (wasOfOther) // their order stays
      for (TEntry &entry : entries_)
        if (entry.Source >= OwnCampaign)
          entry.Source = SourceOf(TSourceOfRow(TRow(list_.Rows, entry.Row).GetField(columns.Source)).Name);
    return InsertEntries(touched);
  }
  TRowList order(list_.Rows);
  order.Assign(list_.Rows.Rows());
  order.Sort(std::vector<TSortKey>{{columns.Email, CompareType::Plain}, {columns.Source, CompareType::Plain}});
  entries_.clear();
  entries_.reserve(static_cast<size_t>(order.GetCount()));
  people_ = 0;
  std::string before, address;
  for (const TRow row : order) {
    TEntry entry = EntryOf(row, columns);
    address.clear();
    AppendFolded(address, row.GetField(columns.Email));
    // Setting people_ back leaves no gaps: the addresses a, a, b become persons 1, 1, 2. Rows
    // without an address are each a person of their own.
    if (!address.empty() && address == before) entry.Person = people_ = entries_.back().Person;
    before.swap(address);
    entries_.push_back(entry);
  }
}

/// Into their places; what they were before goes, and so do rows that were deleted.
void TShownRows::InsertEntries(const std::vector<TRow> &rows) {
  if (rows.empty()) return;
  const TBounceColumns columns = list_.Columns();
  const auto rowOf = [this](const TEntry &entry) { return TRow(list_.Rows, entry.Row); };
  std::vector<TRowId> touched;
  for (const TRow &row : rows) touched.push_back(row.Id());
  std::sort(touched.begin(), touched.end());
  touched.erase(std::unique(touched.begin(), touched.end()), touched.end());
  // Touched rows leave before any is put back: their address or source may have changed, and
  // lower_bound needs the remaining entries in order.
  std::erase_if(entries_, [&](const TEntry &entry) {
    return !rowOf(entry) || std::binary_search(touched.begin(), touched.end(), entry.Row);
  });
  for (const TRowId id : touched) {
    const TRow row(list_.Rows, id);
    if (!row) continue;
    const auto place =
        std::lower_bound(entries_.begin(), entries_.end(), row, [&](const TEntry &entry, const TRow &other) {
          const int byAddress = rowOf(entry).Compare(other, columns.Email, CompareType::Plain);
          return byAddress ? byAddress < 0 : rowOf(entry).Compare(other, columns.Source, CompareType::Plain) < 0;
        });
    TEntry entry = EntryOf(row, columns);
    const auto isSame = [&](const TEntry &other) {
      return !row.IsEmptyField(columns.Email) && !rowOf(other).Compare(row, columns.Email, CompareType::Plain);
    };
    // The same address may stand on either side, as its rows are ordered by source. With neither,
    // the entry keeps the new number from EntryOf.
    if (place != entries_.begin() && isSame(*std::prev(place))) entry.Person = std::prev(place)->Person;
    else if (place != entries_.end() && isSame(*place)) entry.Person = place->Person;
    entries_.insert(place, entry);
  }
}

void TShownRows::Refresh() {
  if (!list_.IsOpen()) return;
  isOld_ = false;
  TDataList &rows = list_.Rows;
  TRowView &view = list_.View;
  const GroupedBy by = Grouped();
  rows.BeginUpdate();
  // This has to read the ticks before the key field changes and the keys are cleared. ShowTicked
  // then looks them up among the new keys.
  KeepGroups();
  SetKeyField(by);
  if (list_.HasSources()) {
    TKeyList &keys = view.Keys();
    keys.BeginUpdate();
    keys.Clear();
    SortEntries();
    for (TCode &code : codes_) code.Count = 0;
    count_ = 0;
    TPass(*this).ShowAll(by == GroupedBy::Source ? &keys : nullptr);
    CountGroups();
    keys.EndUpdate();
    TellCodes();
    // Taken before ShowTicked, so it counts the shown rows of all groups, ticked or not.
    allCount_ = rows.GetFlagCount(RowFlag::Shown);
  } else {
    view.RefreshKeys();
    allCount_ = rows.GetCount();
  }
  ShowTicked();
  rows.EndUpdate();
}

void TShownRows::TellCodes() {
  if (!causes_ || part_ != ListPart::Routing) return;
  std::vector<std::string> present;
  for (const TCode &code : codes_)
    if (code.Count) present.push_back(code.Text);
  causes_->SetPresentCodes(present);
}

/// The shown rows by domain or mark; those by source are counted as they are looked at.
void TShownRows::CountGroups() {
  TRowView &view = list_.View;
  int marked[2] = {0, 0};
  for (const TRow row : list_.Rows.Rows()) {
    if (!row.GetFlag(RowFlag::Shown)) continue;
    ++marked[row.GetFlag(RowFlag::Marked)];
    if (Grouped() == GroupedBy::Domain) view.Keys().AddKey(row.GetCalcField(view.GetKeyField(), view.GetKeySpec()));
  }
  if (Grouped() != GroupedBy::Mark) return;
  if (marked[0]) view.Keys().AddKey(Loc("qsDTL_NotMarked"), marked[0]);
  if (marked[1]) view.Keys().AddKey(Loc("qsDTL_Marked"), marked[1]);
}

/// What was ticked and is still there; the rows of the other groups are hidden.
void TShownRows::ShowTicked() {
  TRowView &view = list_.View;
  TGroups &groups = groups_[Index()];
  for (const std::string &key : std::exchange(groups.Ticked, {})) {
    int index = view.Keys().IndexOf(key);
    // When another campaign was opened, the key of the former one may be gone. Its tick then goes
    // to the group of the open campaign or, if that has no rows, to the one for other campaigns.
    if (groups.By == GroupedBy::Source)
      for (const std::string_view instead : {std::string_view(campaign_), OtherCampaigns})
        if (index < 0 && !instead.empty()) index = view.Keys().IndexOf(instead);
    if (index >= 0) view.AddKeyFilter(index);
  }
  // From here on the ticks are held by the view's filters, and the next KeepGroups has to read
  // them there.
  groups.AreKept = false;
  if (!list_.HasSources()) return view.ApplyFilters();
  if (!view.Filters().GetCount()) return;
  // Hiding rows isn't enough here: ShowAll may have shown an address by its row from an unticked
  // source, while its row from a ticked one is hidden.
  if (groups.By == GroupedBy::Source) return TPass(*this).ShowSources();
  const TDataFilterList::TProbe ticked(view.Filters(), view.GetKeyField(), view.GetKeySpec());
  const bool marks[2] = {ticked.Has(Loc("qsDTL_NotMarked")), ticked.Has(Loc("qsDTL_Marked"))};
  const auto passes = [&](const TRow &row) {
    return groups.By == GroupedBy::Mark ? marks[row.GetFlag(RowFlag::Marked)]
                                        : ticked.Has(row.GetCalcField(view.GetKeyField(), view.GetKeySpec()));
  };
  for (const TRow row : list_.Rows.Rows())
    if (row.GetFlag(RowFlag::Shown) && !passes(row)) row.SetFlag(RowFlag::Shown, false);
}

// Groups

void TShownRows::SetKeyField(GroupedBy by) {
  static constexpr KeyKind kinds[] = {KeyKind::Plain, KeyKind::Domain, KeyKind::Mark, KeyKind::Plain};
  // Both tables are read by the value of GroupedBy, so they have to follow its order.
  const int fields[] = {-1, list_.EntryColumn(), 0, list_.Columns().Source};
  list_.View.ChangeKeyField(fields[static_cast<size_t>(by)], {kinds[static_cast<size_t>(by)]}, false);
}

void TShownRows::GroupBy(GroupedBy by) {
  // The ticks of the former grouping are dropped, and AreKept stops Refresh from reading them out
  // of the view again.
  groups_[Index()] = {.By = by, .AreKept = true};
  Refresh();
}

void TShownRows::KeepGroups() {
  TGroups &groups = groups_[Index()];
  if (groups.AreKept) return;
  groups = {.By = groups.By, .AreKept = true};
  const TRowView &view = list_.View;
  if (groups.By == GroupedBy::Nothing || !view.Filters().GetCount()) return;
  const TDataFilterList::TProbe ticked(view.Filters(), view.GetKeyField(), view.GetKeySpec());
  // The ticks are kept as texts, because Refresh builds the keys anew and their indexes may
  // change.
  for (int i = 0; i < view.Keys().GetCount(); ++i)
    if (const std::string_view key = view.Keys().getKeyValue(i); ticked.Has(key)) groups.Ticked.emplace_back(key);
}

void TShownRows::SetPart(ListPart part) {
  if (part == part_) return;
  // The view still holds the ticks of the part being left, so they are kept before part_ changes.
  KeepGroups();
  part_ = part;
  groups_[Index()].AreKept = true; // puts its own groups back
  Refresh();
}

// Causes

void TShownRows::ChangeCauseVisibility(const TBounceCause &cause) {
  const bool hide = IsCauseVisible(cause);
  // NumberOf also makes an entry for a code that no row has had yet, so the choice holds for rows
  // that come later. If only some codes of the cause were hidden, all are hidden now.
  for (const std::string &code : cause.Codes) codes_[NumberOf(code)].IsHidden = hide;
  Refresh();
}

bool TShownRows::IsCauseVisible(const TBounceCause &cause) const {
  // One visible code is enough, and a code not met so far counts as visible. A cause without codes
  // isn't visible.
  return std::any_of(cause.Codes.begin(), cause.Codes.end(), [this](const std::string &code) {
    const auto number = codeNumbers_.find(code);
    return number == codeNumbers_.end() || !codes_[number->second].IsHidden;
  });
}

int TShownRows::GetCountBounceCause(const TBounceCause &cause) const {
  // The counts are those of the last Refresh; codes that no row has had add nothing.
  int count = 0;
  for (const std::string &code : cause.Codes)
    if (const auto number = codeNumbers_.find(code); number != codeNumbers_.end())
      count += codes_[number->second].Count;
  return count;
}
