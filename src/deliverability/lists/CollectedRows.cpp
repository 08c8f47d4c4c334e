/*
 * Merges collected bounces and complaints into the lists of a folder. The Add methods for whole
 * collections hand their items to AddRows, which first drops the rows to be replaced, then indexes
 * the rest by address and lets AddBounce, AddMailed or AddAbuse renew a row or add one. The
 * returned counts are sums of what was new. Dates are "yyyymmdd" text, so comparing them as
 * strings compares days.
 */
#include "deliverability/lists/CollectedRows.h"
#include "data/TabFields.h"
#include "deliverability/lists/EarlierRows.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/RoutingBounces.h"
#include "shared/Emails.h"
#include "shared/NameMap.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

// Tells the routing platform's rows from all others: a source that is empty or begins with "¤"
// names no campaign.
bool NamesCampaign(std::string_view source) { return !source.empty() && !source.starts_with("¤"); }

/// The rows of each address, found without searching the list for each line.
class TRowsByAddress {
public:
  explicit TRowsByAddress(TDataList &list) : list_(list), columns_(list) {
    for (const TRow row : list.Rows()) rows_[std::string(TrimView(row.GetField(columns_.Email)))].push_back(row);
  }
  const TBounceColumns &Columns() const { return columns_; }
  std::vector<TRow> &Of(std::string_view address) { return rows_[std::string(address)]; }
  // Enters the new row in the index as well, so a second line for the same address in one
  // collection finds it and makes no double.
  void Add(std::string_view address, std::string_view source, std::string_view cause, std::string_view date) {
    const TRow row = list_.AddLine("");
    row.SetField(columns_.Email, address);
    row.SetField(columns_.Source, source);
    row.SetField(columns_.Cause, cause);
    row.SetField(columns_.Date, date);
    Of(address).push_back(row);
  }

private:
  TDataList &list_;
  const TBounceColumns columns_;
  TNameMap<std::vector<TRow>> rows_;
};

/// The platform goes on telling of all its bounces. Those that have passed are known by their day.
class TPassedBounces {
public:
  TPassedBounces(const std::string &path, std::string_view source) {
    ForEachEarlierRow(path, [&](const TEarlierRow &row) {
      if (row.Source != source) return;
      std::string &day = days_[std::string(row.Address)];
      day = std::max(day, std::string(row.Date));
    });
  }
  // A bounce up to the latest passed day is an old one: with 20240510 passed, 20240509 and
  // 20240510 are known, 20240511 isn't.
  bool Has(std::string_view address, std::string_view day) const {
    const auto passed = days_.find(address);
    return passed != days_.end() && day <= passed->second;
  }

private:
  TNameMap<std::string> days_;
};

/// True when the address had no row of this source yet.
bool AddBounce(TRowsByAddress &bounces, std::string_view line, std::string_view source, const std::string &day) {
  const std::string_view address = TrimView(FieldOfLine(line, 0)), cause = TrimView(FieldOfLine(line, 1));
  if (!IsEmail(address)) return false;
  const TBounceColumns &columns = bounces.Columns();
  bool known = false;
  for (const TRow &row : bounces.Of(address)) {
    const std::string_view from = row.GetField(columns.Source);
    known |= from == source;
    // Only a row of this very campaign takes the new cause, and an empty one wipes out nothing.
    // The date below moves forward in all rows of the address, whatever their source.
    if (!cause.empty() && from == source && NamesCampaign(from)) row.SetField(columns.Cause, cause);
    if (row.GetField(columns.Date) < day) row.SetField(columns.Date, day);
  }
  if (!known) bounces.Add(address, source, cause, day);
  return !known;
}

/// True when the address had no row of this source and message yet.
bool AddMailed(TRowsByAddress &list, const TMailedPerson &person, std::string_view source, std::string_view cause) {
  if (!IsEmail(person.Address)) return false;
  const TBounceColumns &columns = list.Columns();
  // Message and cause go into the source field: source "S", message "42" and cause "5.1.1" give
  // "S42¤5.1.1". The row is looked up by name and message alone, so a mail with another cause
  // renews it.
  const std::string named = std::string(source) + person.Message + (person.Cause.empty() ? "" : "¤" + person.Cause);
  const std::vector<TRow> &rows = list.Of(person.Address);
  const auto rowOf = [&](std::string_view message) {
    return std::ranges::find_if(rows, [&](const TRow &row) {
      const TSourceOfRow from(row.GetField(columns.Source));
      return from.Name == source && from.Message == message;
    });
  };
  auto same = rowOf(person.Message);
  if (same == rows.end()) same = rowOf(""); // one from before messages were read out of mails tells of this mail
  const bool known = same != rows.end();
  // The matching row takes the mail's date even when that is earlier; the others only move
  // forward. For a mail of 20240310, a match at 20240601 goes back to 20240310, another row at
  // 20240601 stays and one at 20240101 moves up.
  for (const TRow &row : rows)
    if ((known && &row == &*same) || row.GetField(columns.Date) < person.Date) row.SetField(columns.Date, person.Date);
  if (known) same->SetField(columns.Source, named);
  // Adding has to come last: it may grow the vector that `rows` and `same` point into.
  if (!known) list.Add(person.Address, named, cause, person.Date);
  return !known;
}

/// True when the address had not complained about this campaign yet.
bool AddAbuse(TRowsByAddress &abuses, std::string_view line, const TCampaignOfRouting &campaignOf) {
  std::vector<std::string> fields = StringToList(line, '\t');
  if (fields.size() < 2) return false;
  fields.resize(4);
  for (std::string &field : fields) field = Trim(field);
  const std::string &address = fields[0], &type = fields[3];
  if (!IsEmail(address)) return false;
  // The id is translated before the search, since rows carry the campaign where it is known;
  // several routing ids of one campaign thus share a row.
  const std::string campaign = campaignOf(fields[1]), date = fields[2].substr(0, 8);
  const TBounceColumns &columns = abuses.Columns();
  bool known = false;
  for (const TRow &row : abuses.Of(address)) {
    if (row.GetField(columns.Source) != campaign) continue;
    known = true;
    row.SetField(columns.Cause, type);
    row.SetField(columns.Date, date);
  }
  if (!known) abuses.Add(address, campaign, type, date);
  return !known;
}

} // namespace

/// `add` says whether an item counts as new.
template <class TItems, class TAdd>
static int AddRows(const std::string &path, const TItems &items, const TAdd &add,
                   ReplacedBounces replaced = ReplacedBounces::None) {
  int added = 0;
  ChangeList(path, [&](TDataList &list) {
    // Removing comes before the index is built, which would otherwise still hold the removed rows
    // and renew them instead of adding new ones. What is added again after that counts as new.
    if (replaced != ReplacedBounces::None) DeleteAllNPAIFromDTL(list, replaced == ReplacedBounces::Routing);
    list.BeginUpdate();
    TRowsByAddress rows(list);
    for (const auto &item : items) added += add(rows, item);
    list.EndUpdate();
    // Known rows may have been renewed, so any item counts as a change even when `added` is 0.
    return !items.empty() || replaced != ReplacedBounces::None;
  });
  return added;
}

// A time ahead of this machine's clock gives today, so the result is never a day to come. A time
// that is no number becomes 0 and gives today, too.
std::string DayOfBounce(std::string_view line) {
  const int64_t moment = converttoint(FieldOfLine(line, 2), 0);
  const std::string today = ListDate();
  return moment > 0 ? std::min(today, FormatDateTime("yyyymmdd", UTCToLocal(TDateTime::FromUnixTime(moment * 1000))))
                    : today;
}

int AddBounceToList(const std::string &folder, const std::vector<std::string> &lines, std::string_view source,
                    ReplacedBounces replaced) {
  const std::string path = folder + ListName::Bounces, today = ListDate();
  const TRemovals removals(path);
  const TPassedBounces passed(path, source);
  const auto add = [&](TRowsByAddress &bounces, const std::string &line) {
    const int64_t moment = converttoint(FieldOfLine(line, 2), 0);
    const std::string day = DayOfBounce(line);
    const std::string_view address = TrimView(FieldOfLine(line, 0));
    // A passed bounce of today doesn't hold back another of today: lines without a time get that
    // day as well, and the day alone can't tell old from new.
    const bool isFree = removals.IsFreedSince(address, moment) || (day < today && passed.Has(address, day));
    return !isFree && AddBounce(bounces, line, source, day);
  };
  return AddRows(path, lines, add, replaced);
}

int AddMailedBounces(const std::string &folder, const std::vector<TMailedPerson> &people, std::string_view source,
                     ReplacedBounces replaced) {
  const auto add = [source](TRowsByAddress &bounces, const TMailedPerson &person) {
    // Asked before AddMailed makes a row, and of the address alone: a second campaign adds a row
    // for it but doesn't raise the count.
    const bool isNew = IsEmail(person.Address) && bounces.Of(person.Address).empty();
    return AddMailed(bounces, person, source, "") && isNew;
  };
  return AddRows(folder + ListName::Bounces, people, add, replaced);
}

bool DeleteAllNPAIFromDTL(TDataList &bounces, bool withCampaignId) {
  const TBounceColumns columns(bounces);
  if (!columns.IsComplete()) return false;
  bounces.BeginUpdate();
  // Each row's mark is set or cleared here, so one left from before removes nothing.
  for (const TRow row : bounces.Rows())
    row.SetFlag(RowFlag::ToDelete, NamesCampaign(row.GetField(columns.Source)) == withCampaignId);
  bounces.Rows().PackToDelete();
  bounces.EndUpdate();
  return true;
}

int AddAbusesToList(const std::string &folder, const std::vector<std::string> &lines,
                    const TCampaignOfRouting &campaignOf) {
  return AddRows(folder + ListName::Abuses, lines,
                 [&](TRowsByAddress &abuses, const std::string &line) { return AddAbuse(abuses, line, campaignOf); });
}

int AddMailedAbuses(const std::string &folder, const std::vector<TMailedPerson> &people, std::string_view source) {
  return AddRows(folder + ListName::Abuses, people, [source](TRowsByAddress &abuses, const TMailedPerson &person) {
    return AddMailed(abuses, person, source, "qsAbused");
  });
}

void ConvertRoutingIds(const std::string &folder, const TCampaignOfRouting &campaignOf) {
  ChangeList(folder + ListName::Abuses, [&](TDataList &list) {
    const TBounceColumns columns(list);
    bool changed = false;
    for (const TRow row : list.Rows()) {
      const std::string source(row.GetField(columns.Source));
      if (source.find('-') == source.npos) continue; // a campaign's id has none
      const std::string campaign = campaignOf(source);
      // An id that is still unknown comes back as it was and stays for a later call.
      if (campaign == source) continue;
      row.SetField(columns.Source, campaign);
      changed = true;
    }
    return changed;
  });
}
