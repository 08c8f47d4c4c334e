/*
 * Narrows the blacklists down to those that may concern the company behind an address. It reads
 * the settings of each campaign, sorts their lists into the company's own and those of others,
 * adds what the company lists record, and removes only what belongs solely to others. Where
 * knowledge is lacking, lists stay in the result.
 */
#include "deliverability/ListsOfSender.h"
#include "base/Errors.h"
#include "campaign/CampaignFiles.h"
#include "campaign/StoredText.h"
#include "deliverability/lists/CompanyLists.h"
#include "deliverability/lists/ListChange.h"
#include "shared/Charsets.h"
#include "shared/EachAtOnce.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <set>

namespace {

/// What a campaign minds, in small letters, and whose answers it gets.
struct TSender {
  std::set<std::string> Lists, Companies;
};

// Says which lists a campaign names and which companies its tracking, sender and reply addresses
// belong to. An error leaves Companies empty, and such a campaign is passed over later.
TSender SenderOf(const std::string &campaignFolder) {
  TSender sender;
  try {
    const TIni settings = TIni::FromFile(FindWhateverCase(campaignFolder + CampaignFile::Preferences)),
               header = TIni::FromFile(FindWhateverCase(campaignFolder + CampaignFile::Header));
    for (const auto &[number, stored] : settings.Values("Blacklists"))
      sender.Lists.insert(LowerText(DecodeStored(stored, CodePageOfFiles(campaignFolder))));
    // A campaign that names no list counts as minding the default one.
    if (sender.Lists.empty()) sender.Lists.insert(LowerText(ListName::DefaultEmails));
    for (const std::string &address : {settings.ReadString("Tracking", "USBAdmin"), header.ReadString("From", "Email"),
                                       header.ReadString("ReplyTo", "Email")})
      if (address.find('@') != address.npos) sender.Companies.insert(CompanyOf(address));
  } catch (const ETovarelle &) {
    // Then nothing is known of it, and no list is left out because of it.
  }
  return sender;
}

} // namespace

std::vector<std::string> ListsOfSender(const std::string &address, const std::string &blacklistsFolder,
                                       const std::string &campaignsFolder) {
  std::vector<std::string> lists = ListsOfAddresses(blacklistsFolder);
  // With fewer than two lists there is nothing to choose between.
  if (lists.size() < 2 || address.find('@') == address.npos || !DirectoryExists(campaignsFolder)) return lists;
  std::vector<std::string> folders;
  for (const TSubFolder &folder : GetFolders(campaignsFolder))
    if (!folder.name.starts_with('.')) folders.push_back(campaignsFolder + folder.name + "/");
  constexpr size_t threads = 16; // on a share each waits for the server: they wait together
  // Sized beforehand, so that each thread writes only its own element and no lock is needed.
  std::vector<TSender> senders(folders.size());
  EachAtOnce(folders.size(), threads, [&](size_t i) { senders[i] = SenderOf(folders[i]); });

  const std::string company = CompanyOf(address);
  std::set<std::string> own,
      ofOthers = ListsOfOtherCompanies(blacklistsFolder, company); // their campaigns may be archived
  for (const TSender &sender : senders)
    if (!sender.Companies.empty())
      (sender.Companies.contains(company) ? own : ofOthers).insert(sender.Lists.begin(), sender.Lists.end());
  // Its last campaign may have another sender by now.
  const std::vector<std::string> former = ListsOfCompany(blacklistsFolder, company);
  for (const std::string &name : former) own.insert(LowerText(name));
  const bool isKnown = !former.empty() || std::ranges::any_of(senders, [&](const TSender &sender) {
    return sender.Companies.contains(company);
  });
  const bool hasOwn =
      std::ranges::any_of(lists, [&](const std::string &name) { return own.contains(LowerText(name)); });
  // An unknown company keeps all lists. If it is known and minds A while others mind B and the
  // default list, only B and the default go; had it no existing list of its own, the default would
  // stay.
  if (isKnown)
    std::erase_if(lists, [&](const std::string &name) {
      const std::string lower = LowerText(name);
      const bool isForAll = EqualNoCase(name, ListName::DefaultEmails) && !hasOwn;
      return !isForAll && ofOthers.contains(lower) && !own.contains(lower);
    });
  return lists;
}
