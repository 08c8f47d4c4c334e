/*
 * Finds domains whose bounces look like a fault of the mail server rather than of the people.
 * Bounced recipients are grouped by domain, and domains with too few of them are pooled under the
 * key `firms`. A domain with half its people out is reported at once. The others are split by the
 * day of the bounce, and large groups of one day are kept as candidates. Only for these are the
 * campaign records read, and a group counts if enough of its people had been reached before.
 */
#include "sending/FailedProviders.h"
#include "base/Errors.h"
#include "campaign/ReachedPeople.h"
#include "campaign/Record.h"
#include "data/RowsWhere.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/RoutingBounces.h"
#include "sending/SameMessage.h"
#include "session/Session.h"
#include "shared/Dates.h"
#include "shared/EachAtOnce.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include <algorithm>
#include <atomic>
#include <iterator>
#include <map>
#include <set>

namespace {

// Used three times: for bounces in the whole list, for those of one provider, and for people of a
// day's group who were reached before.
constexpr int manyPeople = 10;

/// People of one provider, or of all firms that have only a few bounces each.
struct TProvider {
  // Counts every recipient there, bounced or not, so it is the base for the shares.
  int People = 0;
  std::vector<std::string> Out = {}; // addresses
};
using TProviders = std::map<std::string, TProvider>;
// It stands for many domains at once, so it must never be reported as one itself.
constexpr const char *firms = "";

std::string DomainOf(std::string_view address) {
  address = TrimView(address);
  return LowerText(address.substr(address.find('@') + 1)); // npos + 1 is 0
}

TProviders ProvidersWithBounces(const TDataList &recipients) {
  const int email = recipients.GetFieldByContent(ContentKind::Email),
            sent = recipients.GetFieldByContent(ContentKind::Sent);
  TProviders providers;
  const auto isOut = [sent](const TRow &row) { return ReadSentState(row.GetField(sent)) == SentState::Bounced; };
  const std::vector<TRow> out = RowsWhere(recipients.Rows(), isOut);
  // With so few bounces no group could be large enough; the empty map makes the caller report
  // nothing.
  if (out.size() < manyPeople) return providers;
  for (const TRow &row : out) {
    const std::string_view address = row.GetField(email);
    providers[DomainOf(address)].Out.emplace_back(TrimView(address));
  }
  TProvider few;
  // The people are copied to the pool before their entry goes. It joins the map only afterwards,
  // so that it isn't judged here.
  std::erase_if(providers, [&](const auto &provider) {
    const std::vector<std::string> &people = provider.second.Out;
    if (people.size() >= manyPeople) return false;
    few.Out.insert(few.Out.end(), people.begin(), people.end());
    return true;
  });
  providers[firms] = std::move(few);
  // A second pass over the whole list, as shares need those who didn't bounce too. Domains without
  // an entry of their own count for the pool.
  for (const TRow row : recipients.Rows()) {
    const auto provider = providers.find(DomainOf(row.GetField(email)));
    ++(provider == providers.end() ? providers[firms] : provider->second).People;
  }
  return providers;
}

/// Days on which people became bounces, by address in small letters.
std::map<std::string, std::string> DaysOfBounces(const std::string &path) {
  std::map<std::string, std::string> days;
  TDataList list;
  try {
    LoadList(list, path);
  } catch (const ETovarelle &) { // the send tells it
    return days;
  }
  const TBounceColumns columns(list);
  // If an address is listed twice, the later row's day holds.
  for (const TRow row : list.Rows())
    days[LowerText(TrimView(row.GetField(columns.Email)))] = row.GetField(columns.Date);
  return days;
}

/// Of these keys: one message has reached them, and another was to.
std::set<std::string> ReachedBefore(const std::set<std::string> &keys, const TSession &session) {
  constexpr size_t threads = 4; // each holds the people of a campaign
  struct TMessages {
    std::atomic<int> All = 0, Arrived = 0;
  };
  std::map<std::string, TMessages> people;
  // All entries are made before the threads start. These only look up records and add to atomic
  // counters, so the map needs no lock.
  for (const std::string &key : keys) people[key];
  const std::string folder = session.Folders.Campaigns + RecordsFolder + "/";
  std::vector<std::string> records;
  for (const TSubFolder &record : GetFolders(folder)) records.push_back(folder + record.name + "/");
  const auto read = [&](size_t i) {
    TRecord record({.Shared = records[i]});
    try {
      record.Read();
    } catch (const EFileError &) { // a colleague's, that this person may not read
      return;
    }
    const auto reached = record.CopyPeople();
    for (auto &[key, messages] : people)
      if (const TKeyCounts::TEntry *person = reached->Find(key)) {
        // An entry with Times 0 still counts as one message meant for the person. Times 0 in one
        // campaign and 1 in another give All 2 and Arrived 1, which is enough; a single campaign
        // with Times 1 isn't.
        messages.All += std::max<int>(person->Times, 1);
        messages.Arrived += person->Times;
      }
  };
  ReadRecords(session, records, [&] { EachAtOnce(records.size(), threads, read); });
  std::set<std::string> before;
  for (const auto &[key, messages] : people)
    if (messages.All > 1 && messages.Arrived > 0) before.insert(key);
  return before;
}

} // namespace

std::vector<std::string> FailedProviders(const TDataList &recipients, const TSession &session) {
  // Whoever has left them there for a quarter knows.
  const std::string earliest = FormatDateTime("yyyymmdd", IncDay(TDateTime::Now(), -100));
  std::set<std::string> failed;
  std::map<std::string, std::string> days;
  std::vector<std::vector<std::string>> vanished; // many of one provider on one day
  std::set<std::string> keys;
  const auto keyOf = [&](const std::string &address) { return KeyOfAddress(address, recipients); };
  for (const auto &[domain, provider] : ProvidersWithBounces(recipients)) {
    const auto &[people, out] = provider;
    // 10 out of 20 people suffice, 10 out of 21 don't.
    if (domain != firms && static_cast<int>(out.size()) * 2 >= people) failed.insert(domain);
    if (out.size() < manyPeople || failed.contains(domain)) continue;
    // Read only when a provider needs it; many lists never get here.
    if (days.empty()) days = DaysOfBounces(session.Folders.Blacklists + ListName::Bounces);
    std::map<std::string, std::vector<std::string>> byDay;
    for (const std::string &address : out)
      if (const auto day = days.find(LowerText(address)); day != days.end()) byDay[day->second].push_back(address);
    // Of 1000 people at one provider 30 must be out on one day, in the pool 100. For 200 people at
    // one provider 3 % would be 6, so the minimum of 10 holds.
    const size_t many = std::max(manyPeople, people * (domain == firms ? 10 : 3) / 100);
    for (auto &[day, addresses] : byDay) {
      // Days compare as text because year, month and day stand in this order.
      if (addresses.size() < many || day < earliest) continue;
      // The keys must be taken before the addresses are moved away in the next step.
      std::ranges::transform(addresses, std::inserter(keys, keys.end()), keyOf);
      vanished.push_back(std::move(addresses));
    }
  }
  // Spares reading the records of all campaigns when no group is in doubt.
  if (vanished.empty()) return {failed.begin(), failed.end()};
  const std::set<std::string> before = ReachedBefore(keys, session);
  // A group from the pool names the domains of all its addresses, even those with a single bounce.
  for (const std::vector<std::string> &addresses : vanished)
    if (std::ranges::count_if(addresses, [&](const auto &address) { return before.contains(keyOf(address)); }) >=
        manyPeople)
      for (const std::string &address : addresses) failed.insert(DomainOf(address));
  return {failed.begin(), failed.end()};
}
