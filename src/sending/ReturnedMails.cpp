#include "sending/ReturnedMails.h"
#include "campaign/Record.h"
#include "deliverability/lists/EarlierRows.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/RoutingBounces.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "session/CampaignFolders.h"
#include "shared/Charsets.h"
#include "shared/TrackedAddress.h"
#include <algorithm>
#include <string_view>

TReturnedMails::TReturnedMails(const std::vector<std::string> &campaignsFolders, const std::string &blacklistsFolder,
                               std::span<const std::string> records) {
  std::map<std::string, std::string> letters; // and in which record each stands
  for (const std::string &campaigns : campaignsFolders)
    for (const TCampaignFolder &folder : CampaignFolders(campaigns))
      if (const std::string record = RecordPlacesOf(campaigns + folder.Name + "/", folder.RecordId).Shared;
          std::ranges::find(records, record) != records.end())
        for (const std::string &id : {folder.TrackingId, folder.CampaignId}) letters[LowerText(StemOfId(id))] = record;
  letters.erase("");
  ForEachRowSoFar(blacklistsFolder + ListName::Bounces, [&](const TEarlierRow &row) {
    const TSourceOfRow source(row.Source);
    auto letter = letters.find(LowerText(StemOfId(source.Message)));
    if (letter == letters.end()) letter = letters.find(LowerText(source.Name));
    if (letter != letters.end()) returned_[KeyOfPerson(row.Address)].emplace(letter->second, row.Date);
    else if (source.Message.empty()) unknown_.insert(KeyOfPerson(row.Address));
  });
}

bool TReturnedMails::HasAllLetters(const TRecord &record, const std::string &folder, const std::string &key) const {
  const auto returned = returned_.find(key);
  if (returned == returned_.end()) return false;
  const auto ofRecord = [&](const auto &mail) { return mail.first == folder; };
  return std::ranges::count_if(returned->second, ofRecord) >= std::max(record.LettersTo(key), 1);
}
