#include "workspace/BlockedPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "recipients/RecipientColumns.h"
#include "reports/Unsubscribed.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

/// The blacklists that the campaign minds, as TBlacklistPool ticks them.
std::vector<std::string> ListsOf(const std::string &campaignFolder, const std::string &blacklistsFolder) {
  std::vector<std::string> paths;
  for (const std::string &name : UnsubscribeRulesOf(campaignFolder).Blacklists)
    if (IsBlacklistName(name) && FileExists(blacklistsFolder + name)) paths.push_back(blacklistsFolder + name);
  for (const auto &[kind, name] :
       {std::pair(ListKind::Emails, ListName::DefaultEmails), {ListKind::Domains, ListName::DefaultDomains}})
    if (std::ranges::find(paths, kind, KindOfList) == paths.end()) paths.push_back(blacklistsFolder + name);
  return paths;
}

std::shared_ptr<const TRowlists> Read(const std::string &blacklistsFolder, const std::vector<std::string> &paths) {
  const TRowlistsAnswer answer = ReadRowlists(blacklistsFolder, paths, {}, Doubtful::Wait);
  if (!answer.Error.empty()) throw ETovarelle(answer.Error);
  return answer.Lists;
}

std::vector<std::string> RecipientsOf(const std::string &campaignFolder) {
  TCampaignDocument document;
  document.Load(campaignFolder);
  const int email = document.Recipients.GetFieldByContent(ContentKind::Email);
  std::vector<std::string> addresses;
  for (const TRow row : document.Recipients.Rows())
    if (const std::string_view address = TrimView(row.GetField(email)); !address.empty())
      addresses.emplace_back(address);
  return addresses;
}

bool SaysNo(const TRowlists &lists, const std::string &address) {
  return lists.IsInBlackList(address) || lists.IsInAbusesList(address);
}

} // namespace

std::string WhoSaysNoTo(const std::string &campaignFolder, const std::string &blacklistsFolder) {
  const auto lists =
      Read(blacklistsFolder, WithBlockedElsewhere(ListsOf(campaignFolder, blacklistsFolder), campaignFolder));
  std::vector<std::string> people = RecipientsOf(campaignFolder);
  std::erase_if(people, [&](const std::string &address) { return !SaysNo(*lists, address); });
  const auto own = ReadFileIfExists(campaignFolder + std::string(BlockedElsewhereFile));
  return WithOwnBlockedElsewhere(BlockedElsewhereText(people), own.value_or(""));
}

void AskAboutBlocked(const std::string &campaignFolder, const std::string &blacklistsFolder, TAsk &ask, bool isOwn) {
  const std::string file = campaignFolder + std::string(BlockedElsewhereFile);
  if (!FileExists(file)) return;
  try {
    const std::string text = ReadFile(file), own = isOwn ? OwnBlockedElsewhere(text) : "";
    std::vector<std::string> people = BlockedElsewhere(RecipientsOf(campaignFolder), text);
    const auto lists = Read(blacklistsFolder, ListsOf(campaignFolder, blacklistsFolder));
    std::erase_if(people, [&](const std::string &address) {
      return SaysNo(*lists, address) || !BlockedElsewhere({&address, 1}, own).empty(); // he was asked about before
    });
    // Others of whom a stranger's archive speaks are none of its business: they may come into the list one day.
    const auto keep = [&](const std::string &keys) { keys.empty() ? DeleteFile(file) : WriteFile(file, keys); };
    keep(BlockedElsewhereText(people) + own);
    if (people.empty()) return;
    const TActQuestion question{.text = LocFormat("qsArchiveSaidNo", static_cast<int>(people.size()), NamesOf(people)),
                                .caption = Loc("qsUnArchiveTitle"),
                                .acts = {"qsArchiveSaidNoWrite"},
                                .leave = "qsArchiveSaidNoLeave",
                                .enterLeaves = true};
    if (AskAct(ask, question)) keep(own);
  } catch (const ETovarelle &error) { // the file stays, and they are left out
    ask.Tell(error.what(), Picture::Error);
  }
}
