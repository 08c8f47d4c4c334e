#include "workspace/SentFromHere.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "campaign/FormerMessages.h"
#include "campaign/KnownComputers.h"
#include "campaign/RecordFile.h"
#include "reports/ResultsMerge.h"
#include "session/CampaignFolders.h"
#include "shared/Acts.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/OwnFiles.h"
#include <vector>

namespace {

std::string BeginningOf(const std::string &campaignsFolder) { return campaignsFolder + RecordsFolder + "/begun"; }

} // namespace

void EnterMessages(const std::string &campaignFolder, const std::string &place, const std::string &ownData) {
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  std::vector<TFormerMessage> messages = ReadFormerMessages(settings.ReadString("Tracking", "FormerIDs"));
  messages.push_back({settings.ReadString("Tracking", "IDCMP"), {}, {}});
  const std::string id = RecordIdOf(campaignFolder);
  if (!FileExists(campaignFolder + CampaignFile::Id))
    WriteFile(campaignFolder + CampaignFile::Id, id); // it may be renamed
  const TRecordPlaces places = RecordPlacesOf(place, id, ownData);
  KnowComputersOf(places);
  for (const TFormerMessage &message : messages) NoteLetter(places, message.Id);
}

void EnterPresentMessages(const std::string &campaignsFolder, const std::string &ownData) {
  const std::string beginning = BeginningOf(campaignsFolder);
  if (DirectoryExists(campaignsFolder)) KnowPresentComputers(campaignsFolder, ownData);
  if (!DirectoryExists(campaignsFolder) || FileExists(beginning)) return;
  for (const TCampaignFolder &campaign : CampaignFolders(campaignsFolder)) {
    if (campaign.TrackingId.empty() && campaign.FormerMessages.empty()) continue;
    const std::string folder = campaignsFolder + campaign.Name + "/";
    if (WasHereBefore(folder, campaignsFolder) && ForeignEntries(folder).empty())
      EnterMessages(folder, folder, ownData);
  }
  ForcePath(campaignsFolder + RecordsFolder);
  WriteFile(beginning, "");
}

bool WasHereBefore(const std::string &path, const std::string &campaignsFolder) {
  const int64_t born = BirthOf(path), began = BirthOf(campaignsFolder + RecordsFolder);
  return !born || !began || born < began;
}

bool IsFromElsewhere(const std::string &campaignFolder, const std::string &ownData) {
  if (WasHereBefore(campaignFolder, FolderOf(campaignFolder.substr(0, campaignFolder.size() - 1)))) return false;
  if (!FormerMessagesNotSentFromHere(campaignFolder, campaignFolder, ownData).empty()) return true;
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  if (settings.ReadString("Tracking", "IDCMP").empty())
    return settings.ReadString("Tracking", "FormerIDs").empty() && IsMergeDue(campaignFolder);
  return !WasSentFromHere(campaignFolder, campaignFolder, ownData);
}

std::optional<bool> AskWhoHasSent(TAsk &ask, const std::string &campaign) {
  const TAct act = AskAct(ask, {.text = LocFormat("qsWhoHasSent", campaign),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsWhoHasSentWe", "qsWhoHasSentOthers"},
                                .enterLeaves = true});
  return act ? std::optional(act == "qsWhoHasSentWe") : std::nullopt;
}

void KeepOwnMessages(const std::string &campaignFolder, const std::string &ownData) {
  if (WasSentFromHere(campaignFolder, campaignFolder, ownData))
    ForgetFormerMessages(campaignFolder, FormerMessagesNotSentFromHere(campaignFolder, campaignFolder, ownData));
  else ForgetForeignMessages(campaignFolder);
}
