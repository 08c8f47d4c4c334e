#include "workspace/KnownCampaigns.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "campaign/KnownComputers.h"
#include "campaign/RecordFile.h"
#include "deliverability/lists/ListFiles.h"
#include "online/LocalServers.h"
#include "session/CampaignFolders.h"
#include "session/CampaignIds.h"
#include "shared/Acts.h"
#include "shared/Ciphers.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "workspace/BlockedPeople.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/SentFromHere.h"
#include <QCryptographicHash>
#include <QFile>
#include <algorithm>
#include <cerrno>
#include <set>

namespace {

std::string FileOfPresent(const std::string &ownData) { return ownData + "Sent/campaigns"; }

std::string DigestOfIds(const std::string &record, const std::string &campaignId) {
  return lowercaseStringToMd5(record + " " + campaignId);
}
std::string DigestOfIds(const std::string &campaignFolder) {
  return DigestOfIds(RecordIdOf(campaignFolder), ReadCampaignDateFromINI(campaignFolder + CampaignFile::Preferences));
}

/// What is noted of a campaign, whose files are read once.
struct TNotes {
  TNotes(const std::string &campaignFolder, const std::string &ownData)
      : Record(RecordIdOf(campaignFolder)),
        Digest(DigestOfIds(Record, ReadCampaignDateFromINI(campaignFolder + CampaignFile::Preferences))),
        Places(RecordPlacesOf(campaignFolder, Record + "-here", ownData)), Lines(NotedLetters(Places)) {}
  const std::string Record, Digest;
  const TRecordPlaces Places;
  const std::vector<std::string> Lines;
};

bool Has(const std::vector<std::string> &lines, const std::string &line) {
  return std::ranges::find(lines, line) != lines.end();
}

constexpr const char *archiveMark = "archive:", *leftMark = "left:";

/// Notes have no sure order: a campaign is known when it has come more often than it has left.
bool IsKnown(const std::vector<std::string> &notes, const std::string &digest, const std::string &ownData) {
  if (Has(notes, digest)) return std::ranges::count(notes, digest) > std::ranges::count(notes, leftMark + digest);
  return !Has(notes, leftMark + digest) &&
         Has(ParseTokens(ReadFileIfExists(FileOfPresent(ownData)).value_or(""), "\n"), digest);
}

std::string DigestOfFile(const std::string &path) {
  RefuseEndless(path);
  QFile file(QString::fromStdString(path));
  QCryptographicHash digest(QCryptographicHash::Sha256);
  if (!file.open(QIODevice::ReadOnly) || !digest.addData(&file)) throw EFileError(path, EIO);
  return digest.result().toHex().toStdString();
}

/// Who has unsubscribed here gets nothing, whatever lists it names.
void CountDefaultLists(TIni &settings) {
  const auto names = settings.Values("Blacklists");
  size_t next = names.size();
  for (const char *list : {ListName::DefaultEmails, ListName::DefaultDomains})
    if (next > 0 && std::ranges::none_of(names, [&](const auto &name) { return EqualNoCase(name.second, list); }))
      settings.WriteString("Blacklists", "own" + std::to_string(next++), list);
}

} // namespace

void KnowPresentCampaigns(const std::string &campaignsFolder, const std::string &ownData) {
  const std::string file = FileOfPresent(ownData);
  std::string text = ReadFileIfExists(file).value_or("");
  if (Has(ParseTokens(text, "\n"), campaignsFolder)) return;
  text += campaignsFolder + "\n";
  for (const TCampaignFolder &campaign : CampaignFolders(campaignsFolder))
    text += DigestOfIds(campaign.RecordId, campaign.CampaignId) + "\n";
  ForcePath(FolderOf(file));
  WriteFile(file, text);
}

bool IsKnownCampaign(const std::string &campaignFolder, const std::string &ownData) {
  const TNotes notes(campaignFolder, ownData);
  return IsKnown(notes.Lines, notes.Digest, ownData);
}

bool HasIdsOfAnother(const std::string &campaignFolder) {
  const std::string campaigns = FolderAbove(campaignFolder), ids = DigestOfIds(campaignFolder);
  const int64_t born = BirthOf(campaignFolder);
  return std::ranges::any_of(CampaignFolders(campaigns), [&](const TCampaignFolder &other) {
    const std::string folder = campaigns + other.Name + "/";
    return DigestOfIds(other.RecordId, other.CampaignId) == ids && BirthOf(folder) < born &&
           DigestOfWords(folder) != DigestOfWords(campaignFolder);
  });
}

void KnowCampaign(const std::string &campaignFolder, const std::string &ownData, const std::string &campaignId) {
  const TNotes notes(campaignFolder, ownData);
  std::set<std::string> digests{notes.Digest};
  if (!campaignId.empty()) digests.insert(DigestOfIds(notes.Record, campaignId));
  for (const std::string &digest : digests) {
    const auto came = std::ranges::count(notes.Lines, digest),
               left = std::ranges::count(notes.Lines, leftMark + digest);
    for (auto more = left - came; more >= 0; --more) AddNote(notes.Places, digest); // for colleagues too
  }
}

void ForgetCampaign(const std::string &campaignFolder, const std::string &ownData) {
  const TNotes notes(campaignFolder, ownData);
  const std::string left = leftMark + notes.Digest;
  const auto more = std::max<std::ptrdiff_t>(std::ranges::count(notes.Lines, notes.Digest), 1) -
                    std::ranges::count(notes.Lines, left);
  for (auto i = more; i > 0; --i) AddNote(notes.Places, left);
}

void KnowArchive(const std::string &archive, const TRecordPlaces &record) {
  try {
    NoteLetter(record, archiveMark + DigestOfFile(archive));
  } catch (const EFileError &) { // it is judged as one from elsewhere, unless its campaign has no other
  }
}

std::optional<bool> IsKnownArchive(const std::string &archive, const std::string &campaignFolder,
                                   const std::string &ownData) {
  const std::vector<std::string> notes =
      NotedLetters(RecordPlacesOf(campaignFolder, RecordIdOf(campaignFolder), ownData));
  const auto isArchive = [](const std::string &note) { return note.starts_with(archiveMark); };
  if (std::ranges::none_of(notes, isArchive)) return std::nullopt;
  return Has(notes, archiveMark + DigestOfFile(archive));
}

bool IsOtherVersion(const std::string &campaignFolder, const std::string &ownData) {
  const std::string campaigns = FolderAbove(campaignFolder), record = RecordIdOf(campaignFolder);
  if (IsGoneOne(campaignFolder, campaignFolder, ownData) == false) return true;
  return !IsLetterFromHere(campaignFolder, campaigns) &&
         std::ranges::any_of(CampaignFolders(campaigns), [&](const TCampaignFolder &other) {
           return other.RecordId == record && campaigns + other.Name + "/" != campaignFolder;
         });
}

std::optional<bool> AskWhoHasMade(TAsk &ask, const std::string &campaign) {
  return AskWhose(ask, LocFormat("qsWhoHasMade", campaign), "qsWhoHasMadeWe", "qsWhoHasMadeOthers");
}

std::optional<std::vector<std::string>> TakeInCampaign(TAsk &ask, const std::string &campaignFolder,
                                                       const std::string &ownData) {
  // It may have come from the waste, a backup or another computer. Nothing goes before a person has said so.
  const std::optional<bool> isOurs = AskWhoHasMade(ask, LastFolder(campaignFolder));
  if (!isOurs) return std::nullopt;
  if (*isOurs) {
    KnowComputersOf(TNotes(campaignFolder, ownData).Places);
    EnterMessages(campaignFolder, campaignFolder, ownData);
    return std::vector<std::string>();
  }
  KeepOwnSettings(campaignFolder);
  NoteGivenPeople(campaignFolder, campaignFolder, ownData);
  const std::string record = RecordIdOf(campaignFolder);
  if (IsOtherVersion(campaignFolder, ownData)) // else either would use up the other's people
    WriteFile(campaignFolder + CampaignFile::Id, NewRecordId());
  if (!OtherWithItsIds(campaignFolder, FolderAbove(campaignFolder), campaignFolder).empty() ||
      RecordIdOf(campaignFolder) != record)
    ForgetCampaignId(campaignFolder);
  DoubtForeignSettings(campaignFolder);
  LettersOf(campaignFolder).empty() ? ForgetForeignMessages(campaignFolder) : KeepOwnMessages(campaignFolder, ownData);
  std::vector<std::string> reached = KeepReachedOfItsList(campaignFolder, ask);
  AskAboutFormerReaders(ask, campaignFolder, record, ownData, reached);
  if (WasSentAtAll(campaignFolder, ownData)) reached.clear(); // they have this very message
  return reached;
}

bool IsLetterFromHere(const std::string &campaignFolder, const std::string &campaignsFolder) {
  const std::string id = RecordIdOf(campaignFolder);
  return std::ranges::any_of(CampaignFolders(campaignsFolder), [&](const TCampaignFolder &campaign) {
    const std::string other = campaignsFolder + campaign.Name + "/";
    try {
      return other != campaignFolder && campaign.RecordId == id &&
             DigestOfWords(other) == DigestOfWords(campaignFolder);
    } catch (const ETovarelle &) {
      return false;
    }
  });
}

void KeepOwnSettings(const std::string &campaignFolder) {
  const std::string file = campaignFolder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(file);
  if (LeadsToOwnNetwork(settings.ReadString("Others", "SourceURL"))) // its pictures could come from there
    settings.EraseKey("Others", "SourceURL");
  settings.EraseKey("Tracking", "USBAdmin");
  CountDefaultLists(settings);
  settings.SaveTo(file);
}
