/*
 * Finds the people behind test addresses and takes what they did out of a campaign. Addresses
 * become recipient keys first, because stored hits and rows of the list are compared by key.
 * DeleteResultsOf cleans the results file, then the marks in the list, then the counts of the
 * links, which it lowers by the hits that the first step has removed.
 */
#include "reports/ResultsOfTests.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "campaign/StoredText.h"
#include "reports/RecipientMarks.h"
#include "shared/Emails.h"
#include "shared/Ini.h"
#include <algorithm>
#include <map>

namespace {

std::set<TRecipientKey> KeysOf(const std::vector<std::string> &addresses, const TDataList &list) {
  std::set<TRecipientKey> keys;
  // An address that gives no key is passed over, and two addresses with the same key count once.
  for (const std::string &address : addresses)
    if (const auto key = TRecipientKey::From(KeyOfAddress(address, list))) keys.insert(*key);
  return keys;
}

/// Gives how many hits of each link are gone.
std::map<int32_t, int32_t> DeleteStoredHits(const std::string &folder, const std::set<TRecipientKey> &people) {
  std::map<int32_t, int32_t> hits;
  const TFolderLock lock(folder); // a colleague may be merging new ones
  const std::string file = folder + CampaignFile::TrackingResults;
  const std::string text = ReadFileIfExists(file).value_or("");
  std::string kept;
  kept.reserve(text.size());
  for (std::string_view rest = text; !rest.empty();) {
    // Still begins at this line after TakeLine has shortened `rest`, so the difference in size is
    // the line with its line end. Lines that stay, unreadable ones included, are thus copied byte
    // for byte.
    const std::string_view from = rest;
    const auto hit = ReadStoredHit(TakeLine(rest));
    if (hit && people.contains(hit->Recipient)) ++hits[hit->Link];
    else kept += from.substr(0, from.size() - rest.size());
  }
  if (!hits.empty()) WriteFile(file, kept);
  return hits;
}

} // namespace

std::set<TRecipientKey> TestersOf(const TIni &preferences, const TDataList &list) {
  const std::string tests = DecodeStored(preferences.ReadString("Others", "TestEmails"), list.GetCodePage());
  return KeysOf(FillTestEmails(tests, true), list);
}

std::set<TRecipientKey> KeptOutOfResults(const TIni &preferences, const TDataList &list) {
  const bool areKeptOut = preferences.ReadInteger("Tracking", "Options", 0) & KeepTestsOutOfResults;
  return areKeptOut ? TestersOf(preferences, list) : std::set<TRecipientKey>();
}

void DeleteResultsOf(TCampaign &campaign, const std::vector<std::string> &addresses) {
  if (campaign.ResultsFolder().empty()) return;
  TDataList &list = campaign.Recipients;
  const std::set<TRecipientKey> people = KeysOf(addresses, list);
  const auto hits = DeleteStoredHits(campaign.Folder, people);
  const TRowKeys keys(list);
  ClearColumns(list, ResultKinds, [&](const TRow &row) {
    const auto key = keys.KeyOf(row);
    return key && people.contains(*key);
  });
  // A link that the message no longer knows is passed over. The count stops at zero: 2 known hits
  // less 3 removed ones give 0.
  campaign.Content.Change([&](TMessageRecords &message) {
    for (const auto &[link, count] : hits)
      if (const TTrackedLink *known = message.Links.FindId(link))
        message.Links.SetHits(link, std::max(known->Hits - count, 0));
  });
}
