#include "launch/OnceJobs.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Utf8.h"
#include "campaign/CampaignFiles.h"
#include "deliverability/lists/BounceCauses.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/RoutingBounces.h"
#include "engine/hashing/HashFile.h"
#include "shared/Charsets.h"
#include "shared/FileTrees.h"
#include "shared/OptionsFile.h"
#include "shared/OwnFiles.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *olderHash = "hfeml.dat", *emailsHash = "hfeml1.dat", *softBackup = "softbackup.dat",
                     *waitingBackup = "softbackup.dat.new"; // until all is done
constexpr const char *actions = "ACTIONS", *hashMade = "EmailsHash";
constexpr std::string_view softCause = "rc_soft";

void AddPeopleOf(const std::string &campaignFolder, THashFile &people) {
  const std::string file = FileInside(campaignFolder, FindWhateverCase(campaignFolder + CampaignFile::Recipients));
  TDataList list;
  if (file.empty() || !list.LoadFromFile(file)) return; // nobody has opened the campaign: its links may lead anywhere
  const int email = list.GetFieldByContent(ContentKind::Email);
  if (email < 0) return;
  for (const TRow row : list.Rows()) {
    const std::string_view address = TrimView(row.GetField(email));
    if (IsAscii(address)) people.InsertStr(address); // the set ignores the case of these by itself
    else people.InsertStr(EncodeText(LowerText(address), WindowsCodePage));
  }
}

const TBounceCause *FindSoft(const TBounceCauses &causes) {
  for (const TBounceCause &cause : causes.Causes())
    if (EqualNoCase(cause.Name, softCause)) return &cause;
  return nullptr;
}

/// Flags the rows that go, and gives their text.
std::string FlagSoftRows(const TDataList &bounces, const std::vector<std::string> &codes) {
  const TBounceColumns columns(bounces);
  if (!columns.IsComplete()) return "";
  std::string removed;
  for (const TRow row : bounces.Rows()) {
    const std::string_view source = row.GetField(columns.Source);
    if (source.empty() || source.starts_with("¤") ||
        std::ranges::find(codes, row.GetField(columns.Cause)) == codes.end())
      continue;
    row.SetFlag(RowFlag::ToDelete, true);
    removed += row.Getline() + "\r\n";
  }
  return removed;
}

} // namespace

bool HaveToBuildEmailsHash(const std::string &applicationData) {
  return !FileExists(applicationData + emailsHash) || !TOptionsFile(applicationData).Read().ReadBool(actions, hashMade);
}

void BuildOnceEmailsHash(const std::string &applicationData, const std::string &campaignsFolder, TProgress &progress,
                         const std::function<void(const std::string &)> &onCampaign) {
  DeleteFile(applicationData + olderHash);
  if (!HaveToBuildEmailsHash(applicationData)) return;
  THashFile people;
  people.LoadFromFile(applicationData + emailsHash);
  const std::vector<TSubFolder> campaigns = GetFolders(campaignsFolder);
  int64_t done = 0;
  for (const TSubFolder &campaign : campaigns) {
    if (onCampaign) onCampaign(campaign.name);
    if (!progress.Step(done++, static_cast<int64_t>(campaigns.size()))) throw EAbort();
    AddPeopleOf(campaignsFolder + campaign.name + "/", people);
  }
  people.SaveToFile(applicationData + emailsHash);
  if (people.Count() > 0)
    TOptionsFile(applicationData).Change([](TIni &options) { options.WriteBool(actions, hashMade, true); });
}

bool HaveToRemoveSoftBounces(const std::string &applicationData) {
  if (FileExists(applicationData + softBackup)) return false;
  if (FileExists(applicationData + waitingBackup)) return true;
  TBounceCauses causes;
  causes.LoadBouncesDef(applicationData);
  return FindSoft(causes) != nullptr;
}

void RemoveKDWSoftBouncesOnce(const std::string &applicationData, const std::string &blacklistsFolder) {
  if (!HaveToRemoveSoftBounces(applicationData)) return;
  TBounceCauses causes;
  causes.LoadBouncesDef(applicationData);
  const std::string waiting = applicationData + waitingBackup;
  if (const TBounceCause *soft = FindSoft(causes)) {
    ChangeList(blacklistsFolder + ListName::Bounces, [&](TDataList &bounces) {
      const std::string removed = FlagSoftRows(bounces, soft->Codes);
      // A run that was killed may have written them already, or taken them out of the list.
      const auto before = ReadFileIfExists(waiting);
      if (!before || before->find(removed) == std::string::npos) WriteFile(waiting, before.value_or("") + removed);
      bounces.Rows().PackToDelete();
      return !removed.empty();
    });
    causes.Remove(softCause);
    causes.SaveBouncesDef(applicationData);
  }
  TOptionsFile(applicationData).Change([&](TIni &options) { options.EraseKey("BouncesCauses", softCause); });
  MovePath(waiting, applicationData + softBackup);
}
