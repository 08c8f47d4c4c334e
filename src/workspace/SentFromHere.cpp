#include "workspace/SentFromHere.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "campaign/FormerMessages.h"
#include "campaign/KnownComputers.h"
#include "campaign/RecordFile.h"
#include "reports/ResultsMerge.h"
#include "session/CampaignFolders.h"
#include "shared/Acts.h"
#include "shared/Ciphers.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/OwnFiles.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <vector>

namespace {

std::string BeginningOf(const std::string &campaignsFolder) { return campaignsFolder + RecordsFolder + "/begun"; }

/// Colleagues know it, too.
std::string GoneFile(const std::string &campaignsFolder) { return campaignsFolder + RecordsFolder + "/gone"; }

std::string LetterOf(const std::string &campaignFolder) {
  return TIni::FromFile(campaignFolder + CampaignFile::Preferences).ReadString("Tracking", "IDCMP");
}

} // namespace

std::string DigestOfWords(const std::string &campaignFolder) {
  TCampaignDocument document;
  document.LoadMessage(campaignFolder);
  const std::string words = document.Content.GetSource() + '\0' + document.Content.GetText();
  return lowercaseStringToMd5(Replace(Replace(words, FileUrl(campaignFolder), ""), campaignFolder, ""));
}

void NoteGone(const std::string &campaignFolder) {
  const std::string file = GoneFile(FolderAbove(campaignFolder)), id = RecordIdOf(campaignFolder);
  ForcePath(FolderOf(file));
  const TFolderLock lock(FolderOf(file));
  TIni gone = TIni::FromFile(file);
  const std::string before = gone.ReadString("Words", id);
  gone.WriteString("Words", id,
                   (before.empty() ? "" : before + " ") + DigestOfWords(campaignFolder)); // it may have two archives
  gone.WriteString("Letters", id, LetterOf(campaignFolder));
  gone.SaveTo(file);
}

void ForgetGone(const std::string &campaignFolder, const std::string &campaignsFolder) {
  const std::string file = GoneFile(campaignsFolder), id = RecordIdOf(campaignFolder);
  if (!TIni::FromFile(file).Find("Words", id)) return;
  const TFolderLock lock(FolderOf(file));
  TIni gone = TIni::FromFile(file);
  for (const char *section : {"Words", "Letters"}) gone.EraseKey(section, id);
  gone.SaveTo(file);
}

std::optional<bool> IsGoneOne(const std::string &campaignFolder, const std::string &campaignsFolder) {
  const std::string digests = TIni::FromFile(GoneFile(campaignsFolder)).ReadString("Words", RecordIdOf(campaignFolder));
  return digests.empty() ? std::nullopt : std::optional(digests.find(DigestOfWords(campaignFolder)) != digests.npos);
}

bool HasLetterOfGone(const std::string &campaignFolder) {
  const std::string letter =
      TIni::FromFile(GoneFile(FolderAbove(campaignFolder))).ReadString("Letters", RecordIdOf(campaignFolder));
  return !letter.empty() && letter == LetterOf(campaignFolder);
}

void EnterMessages(const std::string &campaignFolder, const std::string &place, const std::string &ownData) {
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  std::vector<TFormerMessage> messages = ReadFormerMessages(settings.ReadString("Tracking", "FormerIDs"));
  messages.push_back({settings.ReadString("Tracking", "IDCMP"), {}, {}});
  const std::string id = RecordIdOf(campaignFolder);
  if (!FileExists(campaignFolder + CampaignFile::Id))
    WriteFile(campaignFolder + CampaignFile::Id, id); // it may be renamed
  const TRecordPlaces places = RecordPlacesOf(place, id, ownData);
  KnowComputersOf(places);
  ForgetGone(campaignFolder, FolderAbove(place));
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
  if (!FileExists(BeginningOf(campaignsFolder)) && (!born || !began)) return true;
  return born && born < began; // some disks and shares don't tell: then the record knows the own ones
}

bool IsFromElsewhere(const std::string &campaignFolder, const std::string &ownData) {
  if (WasHereBefore(campaignFolder, FolderAbove(campaignFolder))) return false;
  if (!FormerMessagesNotSentFromHere(campaignFolder, campaignFolder, ownData).empty()) return true;
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  if (settings.ReadString("Tracking", "IDCMP").empty())
    return settings.ReadString("Tracking", "FormerIDs").empty() && IsMergeDue(campaignFolder);
  return !WasSentFromHere(campaignFolder, campaignFolder, ownData) || HasLetterOfGone(campaignFolder);
}

std::optional<bool> AskWhoHasSent(TAsk &ask, const std::string &campaign) {
  const TAct act = AskAct(ask, {.text = LocFormat("qsWhoHasSent", campaign),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsWhoHasSentWe", "qsWhoHasSentOthers"},
                                .enterLeaves = true});
  return act ? std::optional(act == "qsWhoHasSentWe") : std::nullopt;
}

void KeepOwnMessages(const std::string &campaignFolder, const std::string &ownData) {
  const bool isAnother = HasLetterOfGone(campaignFolder);
  if (!isAnother && WasSentFromHere(campaignFolder, campaignFolder, ownData))
    return ForgetFormerMessages(campaignFolder, FormerMessagesNotSentFromHere(campaignFolder, campaignFolder, ownData));
  ForgetForeignMessages(campaignFolder);
  if (!isAnother) return;
  if (IsGoneOne(campaignFolder, FolderAbove(campaignFolder)) ==
      false) // whom the one that went has reached may get this
    WriteFile(campaignFolder + CampaignFile::Id, NewRecordId());
  TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  settings.EraseKey("Others", "CampaignID");
  settings.SaveTo(campaignFolder + CampaignFile::Preferences);
}
