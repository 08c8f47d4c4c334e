#include "routing/SessionPeople.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/Record.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include "shared/WorkFolder.h"
#include <algorithm>
#include <cctype>
#include <filesystem>
#include <unordered_set>

namespace {

constexpr std::string_view sessionsFolder = CampaignFolder::Sessions, inDoubtEnding = ".new", confirmedEnding = ".dat",
                           stoppedEnding = ".end";

std::string PathOf(const std::string &campaignFolder, const std::string &id, std::string_view ending) {
  if (!IsRoutingId(id)) throw ETovarelle("\"" + id + "\" is no routing id");
  return campaignFolder + std::string(sessionsFolder) + id + std::string(ending);
}

std::vector<std::string> IdsOf(const std::string &campaignFolder, std::string_view ending) {
  std::vector<std::string> ids;
  std::error_code ignored;
  for (const auto &entry : std::filesystem::directory_iterator(campaignFolder + std::string(sessionsFolder), ignored)) {
    const std::string name = entry.path().filename().string();
    const std::string id = name.substr(0, name.size() - std::min(name.size(), ending.size()));
    if (name.ends_with(ending) && IsRoutingId(id)) ids.push_back(id);
  }
  return ids;
}

} // namespace

bool IsRoutingId(std::string_view id) {
  return !id.empty() && id.size() < 100 && std::all_of(id.begin(), id.end(), [](unsigned char c) {
    return c < 128 && (std::isalnum(c) || c == '-' || c == '_');
  });
}

TSessionPeople::TSessionPeople(const std::string &campaignFolder, const std::string &id)
    : inDoubt_(PathOf(campaignFolder, id, inDoubtEnding)), confirmed_(PathOf(campaignFolder, id, confirmedEnding)),
      stopped_(PathOf(campaignFolder, id, stoppedEnding)) {}

void TSessionPeople::Write(std::span<const std::string> addresses) const {
  MakeLastFolder(FolderOf(inDoubt_));
  TSafeFile file(inDoubt_);
  for (const std::string &address : addresses) file.Write(address + "\r\n");
  file.Commit();
}

std::vector<std::string> TSessionPeople::Read() const {
  const std::string text = ReadFileIfExists(AreInDoubt() ? inDoubt_ : confirmed_).value_or("");
  return ParseTokens(text, "\r\n");
}

bool TSessionPeople::Exist() const { return AreInDoubt() || FileExists(confirmed_); }
bool TSessionPeople::AreInDoubt() const { return FileExists(inDoubt_); }

void TSessionPeople::Confirm() const {
  if (AreInDoubt()) MovePath(inDoubt_, confirmed_);
}

void TSessionPeople::Delete() const {
  DeleteFile(inDoubt_);
  DeleteFile(confirmed_);
  DeleteFile(stopped_);
}

void TSessionPeople::SetStopped(bool isStopped) const {
  if (!isStopped) return void(DeleteFile(stopped_));
  MakeLastFolder(FolderOf(stopped_)); // it goes when everybody is included again
  WriteFile(stopped_, "");
}

bool TSessionPeople::AreStopped() const { return FileExists(stopped_); }

void TSessionPeople::Remove(std::span<const std::string> addresses) const {
  const std::unordered_set<std::string> gone(addresses.begin(), addresses.end());
  std::string text;
  for (const std::string &address : Read())
    if (!gone.contains(address)) text += address + "\r\n";
  WriteFile(AreInDoubt() ? inDoubt_ : confirmed_, text);
}

std::vector<std::string> TSessionPeople::InDoubt(const std::string &campaignFolder) {
  return IdsOf(campaignFolder, inDoubtEnding);
}

bool TSessionPeople::AreAny(const std::string &campaignFolder) {
  return !InDoubt(campaignFolder).empty() || !IdsOf(campaignFolder, confirmedEnding).empty();
}

std::string SessionWorkFolder(const std::string &campaignFolder) {
  return RecordPlacesOf(campaignFolder, "Work").Shared; // it stays when the campaign is renamed
}

/// Another program may be handing over a campaign just now: each has a folder of its own there.
void DeleteSessionWork(const std::string &campaignFolder) {
  TWorkFolder::DropLeft(SessionWorkFolder(campaignFolder));
  const std::filesystem::path work = campaignFolder + std::string(sessionsFolder) + "Work/"; // of earlier versions
  std::error_code none;
  std::vector<std::filesystem::path> left;
  for (const auto &entry : std::filesystem::directory_iterator(work, none))
    if (!IsSaveLeftover(entry.path().string())) left.push_back(entry.path()); // of an older version
  for (const std::filesystem::path &path : left) std::filesystem::remove_all(path);
  TWorkFolder::DropLeft(work.string());
  std::filesystem::remove(work, none); // unless somebody works there
}
