/*
 * Moves campaigns between their folders and .tvz archives, and reads recipients or headers from a
 * campaign without restoring it. On the way in, ArchiveInLot passes one batch through confirming,
 * saving, naming and asking; the State of an entry decides whether a later step touches it, and
 * CreateArchives hands what is left to PutIntoArchive. On the way back, Restore unpacks into a
 * folder of its own, adapts the files there through KeepItsOwn and its helpers, and moves the
 * result to its target as the last file step. EAbort means that the person gave up, and ends the
 * work without an error message. The notes about who made, sent or archived a campaign are written
 * in a fixed order around these steps, since later questions rely on them.
 */
#include "workspace/CampaignArchives.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/FirstSending.h"
#include "campaign/ForeignFiles.h"
#include "campaign/HeaderFile.h"
#include "campaign/KeptTexts.h"
#include "campaign/LetterPeople.h"
#include "campaign/MailPasswords.h"
#include "campaign/OpenFolder.h"
#include "campaign/StoredText.h"
#include "contents/ConditionalContents.h"
#include "contents/TextUsers.h"
#include "deliverability/lists/BlockedElsewhere.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/ListTexts.h"
#include "message/ReferenceFiles.h"
#include "online/LocalServers.h"
#include "recipients/Placeholders.h"
#include "recipients/RecipientColumns.h"
#include "reports/ResultsDownload.h"
#include "reports/SentMessages.h"
#include "session/CampaignFolders.h"
#include "session/Senders.h"
#include "shared/Acts.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Logs.h"
#include "shared/OptionsIni.h"
#include "shared/Programs.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "workspace/ArchivedPeople.h"
#include "workspace/BlockedPeople.h"
#include "workspace/CampaignDialogs.h"
#include "workspace/CampaignNames.h"
#include "workspace/CampaignWatch.h"
#include "workspace/Campaigns.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/KnownCampaigns.h"
#include "workspace/RecentCampaigns.h"
#include "workspace/ReplacedCampaign.h"
#include "workspace/SentFromHere.h"
#include "workspace/SharedEntries.h"
#include "workspace/WhoSaysNo.h"
#include "workspace/Workspace.h"
#include <QScopeGuard>
#include <algorithm>
#include <cerrno>
#include <utility>

namespace {

// The question before archiving names this many campaigns at most: of 25 it shows the first 20 and
// then an ellipsis.
constexpr size_t shownNames = 20;
// Where archives were while they move: the program may end in between.
constexpr const char *moveKey = "\\Paths", *moveName = "ArchivesFrom";

/// One of several pieces of work behind one bar.
class TShareOfProgress : public TProgress {
public:
  // Keeps a reference to the whole bar, which must outlive this object; CreateArchives makes one
  // for each entry inside the callback that receives the bar.
  TShareOfProgress(TProgress &whole, size_t index, size_t count, const std::string &name)
      : whole_(whole), index_(index), count_(count), name_(name) {}
  // Each piece gets 1000 steps of the whole, however large it is. With index 1 of 4 and 50 of 200
  // done, the part is 250, so the bar stands at 1250 of 4000. The result of the whole is passed
  // back, so that a stop reaches the piece at work.
  bool Step(int64_t done, int64_t total) override {
    constexpr int64_t steps = 1000;
    // A total of zero, when the size isn't known yet, counts as nothing done instead of dividing
    // by zero.
    const int64_t part = total > 0 ? done * steps / total : 0;
    return whole_.Step(static_cast<int64_t>(index_) * steps + part, static_cast<int64_t>(count_) * steps);
  }
  void Say(std::string_view text) override { whole_.Say(name_ + "\n" + std::string(text)); }
  std::stop_token Stop() const override { return whole_.Stop(); }

private:
  TProgress &whole_;
  const size_t index_, count_;
  const std::string name_;
};

// Load comes first, as PrepareRecipients works on the loaded list. TellWhomItReached compares the
// result with a plain load.
TCampaignDocument LoadPrepared(const std::string &folder) {
  TCampaignDocument document;
  document.Load(folder);
  PrepareRecipients(document);
  return document;
}

/// The record stays here, and the list leaves: after a send of two programs it may know fewer people than the record.
TCampaignDocument TellWhomItReached(const std::string &folder) {
  // Loaded twice on purpose: `stored` shows what the files say, `document` what they say after
  // PrepareRecipients. Only a different count of sent people makes it worth writing the file anew.
  TCampaignDocument stored;
  stored.Load(folder);
  TCampaignDocument document = LoadPrepared(folder);
  if (document.SentCount() != stored.SentCount())
    WriteFile(folder + CampaignFile::Reached, document.Reached.Text(TDataList()));
  // A campaign without a record has nobody to write down here. Both files must be in the folder
  // before ArchiveCampaign packs it, which is why PutIntoArchive calls this earlier.
  if (document.Record) WriteLetterPeople(folder, *document.Record);
  return document;
}

/// A second campaign with the same ids would share its results and bounces with the first.
void GiveOwnIds(const std::string &folder, const std::string &id) {
  // Only the message is loaded, not the recipients: the ids are in the preferences, and nothing
  // else is written back.
  TCampaignDocument document;
  document.LoadMessage(folder);
  if (document.Preferences.Version < TCampaignPreferences::CurrentVersion) return; // is never sent from
  // The id is set after the separation, so that the one which the caller has drawn is what gets
  // saved, whatever the separation does to the ids.
  SeparateFromOriginal(document);
  document.Preferences.CampaignId = id;
  // Starts from the file as it is, so that entries which SavePreferencesIni doesn't write are
  // still there afterwards.
  TIni ini = TIni::FromFile(folder + CampaignFile::Preferences);
  document.Preferences.SavePreferencesIni(ini, document.Content);
  ini.SaveTo(folder + CampaignFile::Preferences);
}

/// What the archive says of messages, people and this person's network stays only as far as it is its own to say (see
/// ForeignFiles.h). Returns who has received another message, and won't get this one.
std::vector<std::string> KeepItsOwn(const std::string &folder, const std::string &target, const std::string &archive,
                                    const TFolders &folders, TAsk &ask) {
  std::vector<std::string> leftOut;
  const std::string &data = folders.ApplicationData(), file = folder + CampaignFile::Preferences;
  // Three answers: true for a known archive that is unchanged, false for a known one that differs,
  // and none when it isn't known. Only in the last case do the other signs below count.
  const std::optional<bool> isUnchanged = IsKnownArchive(archive, folder, data);
  bool isOwn = WasHereBefore(archive, folders.Campaigns);
  // Asks the person last, when no sign on disk has decided. It is a lambda so that the question
  // comes up only if its answer is needed, and closing the question gives up the whole restore.
  const auto isFromHere = [&] { // older archives are known by their words, or the copy of their record
    if (isUnchanged) return *isUnchanged;
    if (const std::optional<bool> isGoneOne = IsGoneOne(folder, target, data)) return *isGoneOne;
    if (isOwn) return true;
    if (DirectoryExists(data + "Sent/" + RecordIdOf(folder))) return !IsOtherVersion(folder, data);
    const std::optional<bool> isOurs =
        AskWhoHasMade(ask, LastFolder(target)); // perhaps on this person's former computer
    if (!isOurs) throw EAbort();
    // The answer is also kept in `isOwn`, not just returned: a campaign that the person claims is
    // then treated like one that was here before.
    return isOwn = *isOurs;
  };
  // An unchanged archive counts wherever it lies; another one must be in the archives folder and
  // pass isFromHere. For a changed archive in a download folder the second half stops at the
  // folder, so nobody is asked.
  const bool liesHere = isUnchanged == true || (FolderOf(archive) == folders.Archives && isFromHere());
  // Must follow the line above, which may have set `isOwn` through the person's answer. Having
  // been here before isn't enough: an archive with a known name that comes from another folder
  // loses the mark here.
  isOwn &= liesHere;
  if (isOwn) EnterMessages(folder, target, data);
  std::set<std::string> ofOthers = MessagesOfOthers(folders.Campaigns, target);
  // Read before anything below rewrites the preferences: the message id and the contact are taken
  // from this copy later, when the file may no longer have them.
  const TIni before = TIni::FromFile(file);
  const std::string message = before.ReadString("Tracking", "IDCMP");
  // Whoever once got the archive of a newsletter has its ids, and may write another one under them.
  const auto isItsLetter = [&] {
    // The question is the last resort here too. It comes up only for an archive that doesn't lie
    // here, whose message was sent from here, and whose letter isn't found among the campaigns.
    if (liesHere || IsLetterFromHere(folder, folders.Campaigns)) return true;
    const std::optional<bool> isOurs = AskWhoHasSent(ask, LastFolder(target));
    if (!isOurs) throw EAbort();
    return *isOurs;
  };
  // Its messages stay its own if no other campaign has the current id, and if it is own,
  // unchanged, or was sent from here with this very letter. Otherwise the other branch drops them,
  // even for an archive that lies here.
  if (!ofOthers.contains(message) &&
      (isOwn || isUnchanged == true || (WasSentFromHere(folder, target, data) && isItsLetter()))) {
    // The ids of other campaigns and the former ones not sent from here are joined, so that one
    // call removes both from the former messages.
    ofOthers.merge(FormerMessagesNotSentFromHere(folder, target, data));
    ForgetFormerMessages(folder, ofOthers);
    if (isUnchanged != true) KeepOwnLinks(folder, folders.Blacklists);
    if (!liesHere) {
      KeepShownResults(folder);
      // Read before KeepReachedOfItsList and written back after it, since that step may change the
      // file. Without a file there is nothing to put back.
      const auto renewed = ReadFileIfExists(folder + CampaignFile::Renewed); // who was deleted from it stays away
      leftOut = KeepReachedOfItsList(folder, ask, RecordPlacesOf(target, RecordIdOf(folder), data));
      if (renewed) WriteFile(folder + CampaignFile::Renewed, *renewed);
    }
  } else {
    ForgetForeignMessages(folder);
    if (!liesHere) {
      NoteGivenPeople(folder, target, data);
      leftOut = KeepReachedOfItsList(folder, ask, RecordPlacesOf(target, RecordIdOf(folder), data));
      // When the folder at the target has the same record, this campaign replaces it and may keep
      // the record id. Standing beside it under another name, it needs one of its own.
      const bool takesItsPlace = DirectoryExists(target) && RecordIdOf(target) == RecordIdOf(folder);
      if (!takesItsPlace && !IsLetterFromHere(folder, folders.Campaigns))
        WriteFile(folder + CampaignFile::Id, NewRecordId()); // else each would free the other's people
    }
  }
  // Settings stay untouched for own and unchanged archives. From here on, only those of others are
  // cut down.
  if (isOwn || isUnchanged == true) return leftOut;
  KeepOwnSettings(folder);
  if (!liesHere) DoubtForeignSettings(folder);
  // Puts back the contact that the archive had, taken from `before`, because KeepOwnSettings has
  // worked on the file by now. An archive from elsewhere doesn't get this.
  if (const std::string contact = before.ReadString("Tracking", "USBAdmin"); liesHere && !contact.empty()) {
    TIni settings = TIni::FromFile(file);
    settings.WriteString("Tracking", "USBAdmin", contact);
    settings.SaveTo(file);
  }
  return leftOut;
}

/// An older state of it, from which it once came back.
bool IsOfSameCampaign(const std::string &archive, const std::string &folder) {
  // Only decides which choice ChooseArchive offers first. An unreadable archive or campaign
  // therefore counts as a different one instead of stopping the work.
  try {
    const std::string id =
        TIni::FromFile(FindWhateverCase(folder + CampaignFile::Preferences)).ReadString("Others", "CampaignID");
    // Without an id nothing can be the same: two empty ones would otherwise match.
    return !id.empty() && IdOfArchive(archive) == id;
  } catch (const ETovarelle &) {
    return false;
  }
}

std::string NameOf(const std::string &archive) { return ExtractFilenameNoExt(archive); }

/// Nobody knows the folder in which a campaign is being unpacked.
std::string WhatFailed(const EFileError &error, const std::string &campaignsFolder) {
  // For "Campaigns/tmp/Html/a.htm" the part below the campaigns folder is "tmp/Html/a.htm", and
  // its first name "tmp" is tested. If that is a leftover of saving, the message names the
  // campaigns folder with the same system error; else it stays as it was.
  const std::string &path = error.Path();
  if (!path.starts_with(campaignsFolder)) return error.what();
  const std::string below = path.substr(campaignsFolder.size());
  const bool isUnpacked = IsSaveLeftover(below.substr(0, below.find('/')));
  return isUnpacked ? EFileError(campaignsFolder, error.SystemError()).what() : error.what();
}

} // namespace

/// A copy still has those that its original showed, perhaps to the people of another customer.
static TReferences ShownTexts(const std::string &folder) {
  // UsedTexts gives pointers, so the texts are copied into `shown`, which outlives the document.
  // The kept texts must be set before, as they are what it chooses from.
  TCampaignDocument document;
  document.LoadMessage(folder);
  document.References = KeptTexts(folder);
  TReferences shown;
  for (const TReference *text : document.UsedTexts()) shown.Items.push_back(*text);
  return shown;
}

/// The others are of letters to other people, and tell how these are divided.
static std::string RulesOfTexts(const std::string &folder, TReferences kept) {
  // `kept` is a copy: the rules are loaded into it and the foreign ones cleared, while
  // PutIntoArchive still needs its own `shown` afterwards to write the texts.
  LoadRuleFromFile(kept, folder + CampaignFile::Rules);
  kept.ForeignRules.clear();
  return RulesFileContent(kept);
}

// Into the archive

/// A copy for another customer has them until somebody chooses others.
static std::vector<std::pair<std::string, std::string>>
SettingsOfOthers(const std::string &folder, const std::string &blacklists, const TSenders::TOwnerOfLogin &ownerOf) {
  // Pairs of section and key, which PutIntoArchive passes on as what the archive is to leave out.
  // The files in the folder aren't changed here.
  std::vector<std::pair<std::string, std::string>> found;
  for (const std::string &key : ListsOfOthersIn(folder, blacklists)) found.emplace_back("Blacklists", key);
  const TIni settings = TIni::FromFile(folder + CampaignFile::Preferences);
  const auto read = [&](const char *key) {
    return DecodeStored(settings.ReadString("SMTP", key), CodePageOfFiles(folder));
  };
  // The owner is looked up by server and user name against the campaign's sender. Any name that
  // comes back means that the login is another's, and then all five entries go together, since a
  // server without its user would make no usable account.
  if (!ownerOf({.Server = read("Host"), .UserName = read("UserName")}, SenderOfCampaign(folder)).empty())
    for (const char *key : {"Host", "Port", "Sender", "UserName", "Authentification"}) found.emplace_back("SMTP", key);
  return found;
}

// What the archive says differently from the folder is gathered in `what.Told`, by file name,
// before ArchiveCampaign packs anything. Notes that the campaign goes are written just before
// packing and taken back if it fails.
void PutIntoArchive(TArchiving what, const TMergePlaces &places, const TSenders::TOwnerOfLogin &ownerOf,
                    TProgress &progress) {
  // First, so that a campaign in use is refused before any note about it has been written.
  RefuseWhileUsed(what.Folder);
  if (IsOriginal(what.Folder, places.ApplicationData)) RememberGone(what.Folder, places);
  const bool isKnown =
      IsKnownCampaign(what.Folder, places.ApplicationData); // else a person is asked when it comes back
  const bool wasSent = WasSentAtAll(what.Folder, places.ApplicationData);
  // A campaign counts as another's when it isn't known here, or when it was sent elsewhere and
  // never from here. Known, with that file, but sent from here as well, it is this person's. For
  // others neither texts nor the notes of its going are kept.
  const bool isOfOthers = !isKnown || (FileExists(what.Folder + CampaignFile::SentElsewhere) && !wasSent);
  const std::string blocked(BlockedElsewhereFile);
  if (isKnown) what.Told[blocked] = WhoSaysNoTo(what.Folder, places.Blacklists, wasSent || what.TellsWhoSaysNo);
  // For an unknown campaign the file that it brought is used as it is, or nothing if there is
  // none; the lists here are only consulted for known ones.
  const std::string saidNo = isKnown ? what.Told[blocked] : ReadFileIfExists(what.Folder + blocked).value_or("");
  // Merging into a map never replaces an entry that is already there. If two of these sources name
  // the same file, the earlier one wins, so their order matters.
  what.Told.merge(SendsWithoutOthers(what.Folder, places.Blacklists, wasSent || what.TellsWhoSaysNo));
  what.Told.merge(LinksWithoutFormer(what.Folder));
  what.Told.merge(FilesOfItsPeople(TellWhomItReached(what.Folder), places.Blacklists, saidNo, !isKnown));
  if (!isOfOthers && !what.Texts.empty()) KeepTextsOfOld(what.Folder, what.Texts);
  const TReferences shown = ShownTexts(what.Folder);
  // Rules and texts are only told anew when the campaign has such a file. With no text shown, the
  // archive gets an empty one in place of the folder's.
  if (FileExists(what.Folder + CampaignFile::Rules)) what.Told[CampaignFile::Rules] = RulesOfTexts(what.Folder, shown);
  if (FileExists(what.Folder + CampaignFile::TextsForSome))
    what.Told[CampaignFile::TextsForSome] = shown.Items.empty() ? "" : ReferencesFileContent(shown);
  what.LeftOut = SettingsOfOthers(what.Folder, places.Blacklists, ownerOf);
  if (!isOfOthers) NoteGone(what.Folder, places.ApplicationData);
  if (isKnown) NoteMinded(what.Folder);
  // Taken while the folder is still in place, as the record id is read from it. KnowArchive needs
  // the places after the campaign has been packed.
  const TRecordPlaces record = RecordPlacesOf(what.Folder, RecordIdOf(what.Folder), places.ApplicationData);
  try {
    ArchiveCampaign(what, &progress);
  } catch (const std::exception &) {
    // The campaign stays, so the notes of its going must not. Whoever called still gets the error:
    // CreateArchives stores it with the entry.
    ForgetGone(what.Folder, what.Folder, places.ApplicationData);
    KnowCampaign(what.Folder, places.ApplicationData);
    throw;
  }
  // Only after success, when there is a finished archive to recognize. Restore later relies on
  // this through IsKnownArchive.
  if (!isOfOthers) KnowArchive(what.Archive, record);
}

// Returns true once archives were attempted, even if some failed: the report tells about each.
// False means that the person gave up before, or that no campaign was left to archive.
bool TCampaignArchives::ArchiveInLot(const std::vector<std::string> &names) {
  if (!ConfirmArchiveInLot(names)) return false;
  std::vector<TArchiveInfo> batch = Prepare(names);
  const auto isArchived = [](const TArchiveInfo &entry) { return entry.State == TArchiveInfo::State::Archived; };
  if (std::none_of(batch.begin(), batch.end(),
                   [](const auto &entry) { return entry.State == TArchiveInfo::State::ToArchive; }))
    return false;
  // Hears the latest answers before the lists are minded and the people counted, so that
  // AskWhetherToTell already knows of them.
  if (!HearWhoSaysNo(batch)) return false;
  for (const TArchiveInfo &entry : batch)
    if (const std::string folder = w_.Folders.Campaigns + entry.CampaignName + "/";
        entry.State == TArchiveInfo::State::ToArchive && !IsFromElsewhere(folder, w_.Folders.ApplicationData()))
      try { // whoever gets the archive has none of the lists
        MindNewLists(w_, folder);
        MindWhoSaidNoBefore(w_, folder);
      } catch (const ETovarelle &) { // archiving it tells why
      }
  if (!AskWhetherToTell(batch)) return false;
  w_.Campaign.LetGo(); // it may be among them
  CreateArchives(batch);
  bool openWent = false;
  for (const TArchiveInfo &entry : batch) {
    if (!isArchived(entry)) continue;
    const std::string folder = w_.Folders.Campaigns + entry.CampaignName + "/";
    openWent |= folder == w_.Campaign.Folder;
    // The archive exists by now, so a list of recent campaigns that can't be written is only
    // logged and doesn't spoil the rest.
    try {
      w_.RecentCampaigns.MruCampaignsDelete(folder);
    } catch (const EFileError &error) {
      DebugHandleException(error, w_.Folders.ApplicationData());
    }
  }
  // Ends the letting go above, one way or the other: a campaign that went is forgotten, and one
  // that stayed, because it failed or wasn't chosen, is held again.
  openWent ? w_.Campaigns.ForgetOpen() : w_.Campaign.Hold();
  w_.Dialogs.ShowArchiveReport(batch);
  if (openWent) w_.Campaigns.OpenNext(Loc("qsArchiveTitle"), Loc("qsActionAfterArchiveActive"));
  return true;
}

bool TCampaignArchives::ConfirmArchiveInLot(const std::vector<std::string> &names) const {
  std::string list;
  for (size_t i = 0; i < std::min(shownNames, names.size()); ++i) list += "\n\t" + names[i];
  if (names.size() > shownNames) list += "\n\t...";
  const TFolders &folders = w_.Folders;
  for (const std::string &name : names)
    if (const std::string changes = w_.Watch.OthersChanges(folders.Campaigns + name + "/"); !changes.empty())
      list += "\n\n" + changes;
  // Warns only when both folders are at their usual places: the lists inside the campaigns folder,
  // and the archives where they are by default.
  if (folders.Blacklists == folders.Campaigns + ListsOfCampaigns && folders.Archives == TFolders::Defaults().Archives)
    list += "\n\n" + LocFormat("qsArchiveLeavesColleagues", folders.Archives);
  // Without names there is no question, and the answer is no.
  return !names.empty() && AskAct(w_.Ask, {.text = Loc("qsConfirmArchiveInLot") + "\n" + list,
                                           .caption = Loc("qsArchiveTitle"),
                                           .acts = {"qsArchiver"}})
                               .has_value();
}

// Campaigns that are canceled stay in the batch, so that the report can name them. The entries
// chosen so far go to ChooseArchive, which keeps two of them from taking one file.
std::vector<TArchiveInfo> TCampaignArchives::Prepare(const std::vector<std::string> &names) {
  std::vector<TArchiveInfo> batch;
  for (const std::string &name : names) {
    TArchiveInfo entry{.CampaignName = name, .ArchivePath = w_.Folders.Archives + name + ".tvz"};
    // If the person doesn't get past saving, the name of the archive is no longer asked for.
    if (!SaveBeforeArchiving(name) || !ChooseArchive(entry, batch)) entry.State = TArchiveInfo::State::Canceled;
    batch.push_back(std::move(entry));
  }
  return batch;
}

/// False when the campaign is to stay.
bool TCampaignArchives::SaveBeforeArchiving(const std::string &name) const {
  // Only the open campaign can have edits that aren't in its files yet.
  if (w_.Folders.Campaigns + name + "/" != w_.Campaign.Folder) return true;
  // Edits still in the editors must arrive before IsDirty is asked, or the campaign would seem
  // saved and the archive lack them.
  emit w_.Campaign.FlushEdits();
  if (!w_.Campaign.IsDirty()) return true;
  const TAct act = AskAct(w_.Ask, {.text = LocFormat("qsSaveCampaignBeforeArchiving", name),
                                   .caption = Loc("qsArchiveTitle"),
                                   .acts = {"qsSave", "qsDontSave"}});
  // Saving counts only if it succeeds. Without saving the campaign goes as its files are, and
  // closing the question leaves it where it is.
  return act == "qsSave" ? w_.Campaigns.SaveCampaign() : act.has_value();
}

/// False when the person gives up over a name that is taken.
bool TCampaignArchives::ChooseArchive(TArchiveInfo &entry, const std::vector<TArchiveInfo> &others) const {
  // Looks only at entries still to be archived; the name of a canceled one is free again.
  const auto isOfOther = [&](const std::string &path) {
    return std::any_of(others.begin(), others.end(), [&](const TArchiveInfo &other) {
      return other.State == TArchiveInfo::State::ToArchive && EqualNoCase(other.ArchivePath, path);
    });
  };
  // Every new name starts the checks again, against the batch and the disk, until one is free, may
  // be replaced, or the person gives up.
  for (;;) {
    const std::string there = FindWhateverCase(entry.ArchivePath);
    if (isOfOther(entry.ArchivePath)) { // both differ by letter case alone, and neither may replace the other
      // With "News" already in the batch, "news" becomes "news (1).tvz". If that were taken there
      // too, the next pass would make it "news (1) (1).tvz".
      entry.ArchivePath = w_.Folders.Archives + NameOf(entry.ArchivePath) + " (1).tvz";
      continue;
    }
    if (!FileExists(there)) return true;
    // The second choice, to delete the archive that is there, is preselected only when it holds
    // the same campaign: the test gives 1 then, else 0.
    const std::optional<int> choice =
        w_.Ask.AskChoice({.text = LocFormat("qsArchiveChangeFileName", NameOf(there)),
                          .choices = {Loc("qsRenameExistingArchive"), Loc("qsDeleteExistingArchive")},
                          .caption = Loc("qsArchiveTitle"),
                          .picture = Picture::Question,
                          .chosen = IsOfSameCampaign(there, w_.Folders.Campaigns + entry.CampaignName + "/")});
    if (!choice) return false;
    if (*choice == 1) {
      // Takes the path as it is spelled on disk, so that the existing file is replaced and no
      // second one appears that differs by letter case.
      entry.ArchivePath = there;
      return entry.Replace = true;
    }
    std::string chosen = SelectCampaignFolder(
        {.Numbered = true, .ArchiveName = NameOf(entry.ArchivePath), .OpenCampaign = w_.Campaign.Folder}, w_.Folders,
        w_.Ask);
    // The chosen folder ends with a slash, which is cut off before the extension is added: "News
    // 2/" becomes "News 2.tvz". An empty answer leads back to the question.
    if (!chosen.empty()) {
      chosen.pop_back();
      entry.ArchivePath = chosen + ".tvz";
    }
  }
}

/// Most people unsubscribe in the first days, just when a campaign is handed over. False when the person gives up.
bool TCampaignArchives::HearWhoSaysNo(std::vector<TArchiveInfo> &batch) const {
  // Pointers into the batch, which must not grow or shrink while they are in use.
  std::vector<TArchiveInfo *> followed;
  std::vector<std::string> folders;
  for (TArchiveInfo &entry : batch) {
    const std::string folder = w_.Folders.Campaigns + entry.CampaignName + "/";
    try {
      if (entry.State != TArchiveInfo::State::ToArchive || !DownloadOfCampaign(w_, w_.Tracking, folder) ||
          IsFromElsewhere(folder, w_.Folders.ApplicationData()))
        continue;
    } catch (const ETovarelle &) { // archiving it tells why
      continue;
    }
    followed.push_back(&entry);
    folders.push_back(folder);
  }
  if (folders.empty()) return true;
  // Failing to hear the answers doesn't stop the archiving. The reason is noted with each campaign
  // concerned, and only giving up ends it all.
  std::string why;
  try {
    why = HearForArchives(w_, folders);
  } catch (const EAbort &) {
    return false;
  } catch (const ETovarelle &error) {
    why = error.what();
  }
  if (!why.empty())
    for (TArchiveInfo *entry : followed) entry->Problem = LocFormat("qsArchiveLacksLatest", why);
  return true;
}

/// False when the person gives up.
bool TCampaignArchives::AskWhetherToTell(std::vector<TArchiveInfo> &batch) const {
  for (TArchiveInfo &entry : batch) {
    if (entry.State != TArchiveInfo::State::ToArchive) continue;
    std::vector<std::string> people;
    // After an error `people` is still empty, so the campaign is passed over here without a
    // question.
    try {
      people = WhoIsHiddenFromGiver(w_.Folders.Campaigns + entry.CampaignName + "/", w_.Folders.Blacklists,
                                    w_.Folders.ApplicationData());
    } catch (const ETovarelle &) { // archiving it tells why
    }
    if (people.empty()) continue;
    const TAct act = AskAct(w_.Ask, {.text = LocFormat("qsArchiveHidesNo", entry.CampaignName,
                                                       static_cast<int>(people.size()), FirstOf(people)),
                                     .caption = Loc("qsArchiveTitle"),
                                     .acts = {"qsArchiveTellNo", "qsArchiveHideNo"},
                                     .enterLeaves = true});
    // Closing the question for one campaign calls off the whole batch. Nothing has been packed at
    // this point.
    if (!act) return false;
    entry.TellsWhoSaysNo = act == "qsArchiveTellNo";
  }
  return true;
}

void TCampaignArchives::CreateArchives(std::vector<TArchiveInfo> &batch) const {
  const CompressionMethod method = GetCompressionMethod(w_.Folders.ApplicationData());
  // Worked out once for the batch; PutIntoArchive uses it to find logins that belong to other
  // companies.
  const TSenders::TOwnerOfLogin ownerOf = TSenders(w_).OwnersOfLogins();
  w_.Ask.RunWithProgress(
      Loc("qsArchiveTitle"), true,
      [&, campaigns = w_.Folders.Campaigns, texts = w_.Folders.Sub,
       places = TMergePlaces{w_.Folders.Blacklists, w_.Folders.ApplicationData()}](TProgress &progress) {
        // Set when the person stops the work. The loop still runs to its end, so that every entry
        // that was waiting is marked as canceled and none stays waiting.
        bool stopped = false;
        for (size_t i = 0; i < batch.size(); ++i) {
          TArchiveInfo &entry = batch[i];
          if (entry.State != TArchiveInfo::State::ToArchive) continue;
          // Set before the work, so that any way out of it other than success leaves the entry
          // canceled. Only the line after PutIntoArchive changes it.
          entry.State = TArchiveInfo::State::Canceled;
          if (stopped) continue;
          // Counts along the whole batch, canceled entries included: with the first of three
          // canceled, the bar begins at a third.
          TShareOfProgress share(progress, i, batch.size(), entry.CampaignName);
          try {
            PutIntoArchive({.Folder = campaigns + entry.CampaignName + "/",
                            .Archive = entry.ArchivePath,
                            .Replace = entry.Replace,
                            .TellsWhoSaysNo = entry.TellsWhoSaysNo,
                            .Method = method,
                            .OwnData = places.ApplicationData,
                            .Texts = texts},
                           places, ownerOf, share);
            entry.State = TArchiveInfo::State::Archived;
          } catch (const EAbort &) {
            stopped = true;
          } catch (const ETovarelle &error) {
            // Other errors concern this campaign alone, and the next one is tried. The text takes
            // the place of a note from HearWhoSaysNo.
            entry.Problem = error.what();
          }
        }
      });
}

// Back from it

/// The folder that the campaign gets; empty when the person gives up. `replaces`: he has agreed that the one there goes.
std::string TCampaignArchives::AskTarget(const std::string &archive, bool &replaces) const {
  if (!AreCampaignsThere(w_.Folders, w_.Ask)) return "";
  const std::string name = NameOfArchived(archive);
  std::string there = FindWhateverCase(w_.Folders.Campaigns + name);
  // A tree of empty folders under this name doesn't count as a campaign, and must not lead to the
  // question about replacing one.
  DropEmptyTree(there);
  if (!DirectoryExists(there)) {
    const TActQuestion question{
        .text = LocFormat("qsConfirmUnarchive", name), .caption = Loc("qsUnArchiveTitle"), .acts = {"qsRestore"}};
    if (!AskAct(w_.Ask, question)) return "";
    // Looked up again, as the question may have stood open for long. If the folder has appeared
    // since, the question about replacing it follows.
    there = FindWhateverCase(there);
    if (!DirectoryExists(there)) return there + "/"; // else a colleague has put it back meanwhile
  }
  const std::string goes = Loc(WasSentOrPlanned(there + "/") ? "qsUnarchiveReplacesSent" : "qsUnarchiveReplaces");
  const std::optional<int> choice =
      w_.Ask.AskChoice({.text = LocFormat("qsConfirmUnarchiveExisting", LastFolder(there + "/")) + "||" + goes,
                        .choices = {Loc("qsUnarchiveOtherName"), Loc("qsUnarchiveReplace")},
                        .caption = Loc("qsUnArchiveTitle"),
                        .picture = Picture::Question});
  if (!choice) return "";
  // True only for the second choice. Restore reads it to decide whether the target is merged in
  // and replaced.
  replaces = *choice == 1;
  if (replaces) return there + "/";
  return SelectCampaignFolder({.Numbered = true, .SourceName = name, .OpenCampaign = w_.Campaign.Folder}, w_.Folders,
                              w_.Ask);
}

// Returns the folder of the restored campaign, or nothing if the person gave up or an error was
// shown. Opening the campaign is left to the caller.
std::string TCampaignArchives::Restore(const std::string &archive) {
  if (!FileExists(archive)) { // the desktop remembers files that are gone
    w_.Ask.Tell(EFileError(archive, ENOENT).what(), Picture::Error);
    return "";
  }
  bool replaces = false;
  const std::string target = AskTarget(archive, replaces);
  if (target.empty()) return "";
  TakeSharedEntries(w_);
  const std::string id = w_.CampaignIds.GetCampaignID();
  const bool wasOpen = target == w_.Campaign.Folder, isFromHere = FolderOf(archive) == w_.Folders.Archives;
  std::vector<std::string> leftOut;
  std::optional<TMindedPeople> minded;
  if (wasOpen) w_.Campaign.LetGo();
  // Runs on every way out, after giving up or an error as well. After a success the campaign was
  // forgotten further down, so IsOpen keeps the guard from holding it.
  const auto holdAgain = qScopeGuard([&] { // when it stays
    if (wasOpen && w_.Campaign.IsOpen()) w_.Campaign.Hold();
  });
  try {
    w_.Ask.RunWithProgress(Loc("qsUnArchiveTitle"), true, [&, campaigns = w_.Folders.Campaigns](TProgress &progress) {
      TUnpackedCampaign campaign(archive, campaigns, &progress);
      if (!PrepareCampaignFolder(campaign.Folder())) throw ETovarelle(LocFormat("qsNoCampaignFolder", archive));
      TakeBackOwnMessages(campaign.Folder(), target, w_.Folders.ApplicationData());
      // Kept for NoteOriginal below, because the steps in between change the unpacked files.
      const std::string original =
          TIni::FromFile(campaign.Folder() + CampaignFile::SentElsewhere).ReadString("General", "Record");
      const std::string &data = w_.Folders.ApplicationData();
      // Taken before KeepItsOwn, which may write a new record id. AskAboutFormerReaders needs the
      // one with which the campaign came.
      const std::string record = RecordIdOf(campaign.Folder());
      const bool isGoneOne = IsGoneOne(campaign.Folder(), target, data) == true;
      // Looks for campaigns here that share the record or a letter with the one that comes back;
      // the target itself and folders without a record id are passed over. Each folder has its own
      // try, so that one which can't be read doesn't keep the others from their turn.
      for (const TCampaignFolder &each : CampaignFolders(campaigns)) try {
          const std::string folder = campaigns + each.Name + "/";
          if (folder == target || each.RecordId.empty() ||
              (each.RecordId != record && !SharesLetter(folder, campaign.Folder())))
            continue;
          if (HasLetterOfGone(folder, data) || IsFromElsewhere(folder, data))
            KeepOwnMessages(folder, data); // it has taken its ids, and perhaps its words
          if (isGoneOne && each.CampaignId == ReadCampaignDateFromINI(campaign.Folder() + CampaignFile::Preferences))
            ForgetCampaignId(folder);  // else this one would count as the copy
        } catch (const EFileError &) { // a colleague's, that this person may not read, or change
        }
      const std::string other = OtherWithItsIds(campaign.Folder(), campaigns, target);
      // Another campaign with its ids says best whom to mind; without one, the notes made when it
      // was archived do. There may be none, and then `minded` stays empty.
      minded = other.empty() ? MindedByGone(campaigns, campaign.Folder()) : MindedBy(other);
      leftOut = KeepItsOwn(campaign.Folder(), target, archive, w_.Folders, w_.Ask);
      // Here, so that nothing has changed for who gives up.
      if (!AskAboutMissingTexts(w_.Ask, campaign.Folder(), LastFolder(target), w_.Contents.Stored())) throw EAbort();
      AskAboutFormerReaders(w_.Ask, campaign.Folder(), record, data, leftOut);
      GiveBackMailPassword(campaign.Folder(), w_.Folders.ApplicationData(), w_.Program.Smtp);
      if (!other.empty()) {
        // It was renamed since, and may have been sent. Another letter that somebody has sent chose its ids itself.
        if (isFromHere || RecordIdOf(other) == RecordIdOf(campaign.Folder())) KeepReached(other, campaign.Folder());
        // Only when another campaign has its ids. Otherwise it keeps them, and its results and
        // bounces still find it.
        GiveOwnIds(campaign.Folder(), id);
      }
      NoteOriginal(campaign.Folder(), original, campaigns);
      // While the old campaign is still at the target: what it knows must be carried over before
      // MoveTo puts the new one there. A folder that isn't a campaign has nothing to give.
      if (replaces && PrepareCampaignFolder(target)) {
        const TMergePlaces places{w_.Folders.Blacklists, w_.Folders.ApplicationData()};
        if (IsOriginal(target, places.ApplicationData)) RememberGone(target, places);
        AskAboutDeleted(w_.Ask, target, campaign.Folder());
        GoOnWith(target, campaign.Folder(), isFromHere, places);
        // The replaced campaign takes precedence over what was found before, as the new one stands
        // in its place.
        minded = MindedBy(target);
      }
      campaign.MoveTo(target, replaces); // a colleague may have taken the name meanwhile
      // Only after the move, since these notes say that the campaign is back at its target. If
      // anything failed before, it still counts as gone.
      ForgetGone(target, target, data);
      KnowCampaign(target, data);
    });
  } catch (const EAbort &) {
    return "";
  } catch (const EFileError &error) {
    // WhatFailed keeps the name of the temporary folder out of the message.
    w_.Ask.Tell(LocFormat("qsUnarchiveError", WhatFailed(error, w_.Folders.Campaigns)), Picture::Error);
    return "";
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(LocFormat("qsUnarchiveError", error.what()), Picture::Error);
    return "";
  }
  if (wasOpen) w_.Campaigns.ForgetOpen();
  // Asked again, now for the folder at its target: KeepItsOwn had the unpacked one, and its answer
  // isn't passed on.
  const bool isOwn = IsKnownArchive(archive, target, w_.Folders.ApplicationData()) == true;
  // Lists found for this campaign go before the usual ones of its sender, and those are only used
  // when the archive isn't this program's own.
  if (minded) MindListsToo(w_, target, minded->Lists); // first: whom the person blocks gets into them
  else if (!isOwn) MindListsOfSender(w_, target);
  AskAboutBlocked(w_, target, isOwn);
  if (minded) KeepMinded(target, *minded, w_.Ask);
  TellLeftOutByArchive(w_.Ask, leftOut);
  return target;
}

void TCampaignArchives::Destroy(const std::string &archive) const {
  const TActQuestion question{.text = LocFormat("qsDeleteCampaignWarning", NameOf(archive)),
                              .caption = Loc("qsDeleteCampaignCaption"),
                              .acts = {"qsdestroy"},
                              .destroys = true};
  // Only an explicit yes deletes the archive; closing the question leaves it alone.
  if (!AskAct(w_.Ask, question)) return;
  try {
    DeleteFile(archive);
  } catch (const EFileError &error) {
    w_.Ask.Tell(error.what(), Picture::Error);
  }
}

// Moving

void TCampaignArchives::FinishMove() const {
  // The entry is there only if a move was interrupted. It then goes on to the archives folder as
  // it is set now.
  const std::string from = w_.Settings.ReadString(moveKey, moveName);
  if (!from.empty()) CopyOnChangeArchiveFolder(from);
}

// The new folder must already be set when this is called, as it is taken from there. An empty,
// missing or unchanged old folder only clears the entry of a move.
void TCampaignArchives::CopyOnChangeArchiveFolder(const std::string &oldFolder) const {
  const std::string newFolder = w_.Folders.Archives;
  const std::vector<std::string> archives =
      DirectoryExists(oldFolder) && oldFolder != newFolder ? GetFiles(oldFolder, "*.tvz") : std::vector<std::string>();
  if (archives.empty()) return w_.Settings.Erase(moveKey, moveName);
  // A move that was begun has been agreed to, and isn't asked about again. The same goes for
  // leaving the default folder.
  const bool goesOn = w_.Settings.ReadString(moveKey, moveName) == oldFolder;
  if (!goesOn && oldFolder != TFolders::Defaults().Archives &&
      !AskAct(w_.Ask, {.text = LocFormat("qsArchivesOfOthers", oldFolder, static_cast<int>(archives.size())),
                       .caption = Loc("qsArchiveTitle"),
                       .acts = {"qsArchivesMove"},
                       .leave = "qsArchivesStay",
                       .enterLeaves = true}))
    return;
  // Before the first file moves, so that FinishMove can go on after an interruption. It is erased
  // once the loop ends, also when the person stops or a file fails.
  w_.Settings.Write(moveKey, moveName, oldFolder);
  // Counts what remains in the old folder. Of five archives, with the first moved, the second not
  // to be replaced and the third failing, four are left, and the loop ends there.
  size_t left = archives.size();
  std::string problem;
  w_.Ask.RunWithProgress(Loc("qsArchiveTitle"), true, [&](TProgress &progress) {
    for (size_t i = 0; i < archives.size() && problem.empty(); ++i) {
      const std::string name = NameOf(archives[i]), target = newFolder + FileNameOf(archives[i]);
      progress.Say(LocFormat("qsCopyingArchive", name));
      // Leaves only the callback. The code after it still runs, and tells how many archives
      // weren't moved.
      if (!progress.Step(static_cast<int64_t>(i), static_cast<int64_t>(archives.size()))) return;
      const TActQuestion question{.text = LocFormat("qsreplaceArchive", name),
                                  .caption = Loc("qsArchiveTitle"),
                                  .acts = {"qsReplace"},
                                  .destroys = true};
      // Declining leaves both files as they are; the archive stays among those left.
      if (FileExists(target) && !AskAct(w_.Ask, question)) continue;
      try {
        MovePath(archives[i], target);
        --left;
      } catch (const EFileError &error) {
        problem = error.what();
      }
    }
  });
  w_.Settings.Erase(moveKey, moveName);
  if (!left) return;
  const TActQuestion question{.text = LocFormat("qsConformOpenFolderForArchiveWhichAreNotMoved", static_cast<int>(left),
                                                oldFolder, problem.empty() ? "" : "\n" + problem),
                              .caption = Loc("qsArchiveTitle"),
                              .acts = {"qsOpen"},
                              .leave = "qsClose"};
  if (AskAct(w_.Ask, question)) BrowseUrl(oldFolder);
}

// Looking into them

const std::vector<std::string> TCampaignToRead::Message = {
    "Html/*.*",           "Html/Cache/*.*",   "Html/Included/*.*", "Text/*.*", CampaignFile::Preferences,
    CampaignFile::Header, CampaignFile::Rules};

TCampaignToRead::TCampaignToRead(const TWorkspace &workspace, const std::string &path,
                                 const std::vector<std::string> &masks)
    : folder_(path) {
  // A folder is read where it is, after the check that it is a campaign and may be read. Only an
  // archive is unpacked, and `unpacked_` owns the result for as long as this object lives.
  if (!IsArchive(path)) {
    if (!PrepareCampaignFolder(path)) throw ETovarelle(LocFormat("qsNoCampaignFolder", path));
    if (!workspace.Campaigns.MayRead(path)) throw EAbort();
    return;
  }
  workspace.Ask.RunWithProgress(Loc("qsUnArchiveTitle"), true,
                                [&, parent = workspace.Folders.ApplicationData() + "Archive/"](TProgress &progress) {
                                  // Unpacks only the files that the masks name, and below the
                                  // program's own data instead of the campaigns folder, where it
                                  // would look like a campaign.
                                  unpacked_ = std::make_unique<TUnpackedCampaign>(path, parent, &progress, masks);
                                });
}

// Gives nothing back both when the person gives up and after an error, but only the error is
// shown.
std::optional<TImportedList> TCampaignArchives::ReadRecipients(const std::string &path) const {
  try {
    const TCampaignToRead campaign(w_, path, {"Recipients/*.*", CampaignFile::Header, CampaignFile::Preferences});
    TCampaignDocument document;
    document.Folder = campaign.Folder();
    const TIni header = TIni::FromFile(document.Folder + CampaignFile::Header);
    // The charset and the sender are set before the preferences and recipients are loaded, since
    // both loads work with this content. Without an entry, UTF-8 is assumed.
    document.Content.SetProjectCharset(header.ReadString("Others", "Charset", "UTF-8"));
    document.Content.Change(
        [&](TMessageRecords &message) { message.HeaderInfos.FromMail = header.ReadString("From", "Email"); });
    document.Preferences.LoadPreferencesIni(TIni::FromFile(document.Folder + CampaignFile::Preferences),
                                            document.Content);
    document.LoadRecipients();
    // Asked while the list still has all its columns and is in the document; below, columns are
    // deleted and the list is moved out.
    const std::string owners = OwnersOfPeople(document);
    TDataList &list = document.Recipients;
    std::vector<int> own;
    // Collects the columns that the program keeps for itself, by their mark or caption. They
    // belong to the campaign they came from, not to the people being imported.
    for (int column = 0; column < list.GetfieldCount(); ++column)
      if (const std::string caption = list.getFieldCaption(column);
          list.Fields()[column].IsOwn() || EqualNoCase(caption, SentCaption) || EqualNoCase(caption, Md5Caption))
        own.push_back(column);
    // From the last to the first, so that the remaining numbers stay right. With 1 and 3 to
    // delete, removing 1 first would turn 3 into 2, and the wrong column would go.
    std::for_each(own.rbegin(), own.rend(), [&](int column) { list.DeleteColumn(column); });
    return TImportedList{
        .List = std::move(list), .Source = path, .SaidNo = MindedBy(campaign.Folder()).Blocked, .Owners = owners};
  } catch (const EAbort &) {
  } catch (const ETovarelle &error) {
    w_.Ask.Ask({.text = error.what(), .caption = Loc("qsImportCaption"), .picture = Picture::Error});
  }
  return std::nullopt;
}

bool TCampaignArchives::ImportHeaders(const std::string &path) const {
  try {
    const TCampaignToRead campaign(w_, path, {CampaignFile::Header});
    const std::string file = FindWhateverCase(campaign.Folder() + CampaignFile::Header);
    // Names the path that the person chose, not the place where the archive was unpacked.
    if (!FileExists(file)) throw EFileError(path, ENOENT);
    const THeaderFile header = THeaderFile::LoadHeaderIni(TIni::FromFile(file));
    const std::string former = w_.Campaign.Content.HeaderInfos.FromMail;
    // The sender changes alone at first, so that FollowSender finds the new one in place and gets
    // the former to compare. The rest of the header follows.
    w_.Campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = header.Infos.FromMail; });
    if (!EqualNoCase(TrimView(former), TrimView(header.Infos.FromMail))) FollowSender(w_, former);
    w_.Campaign.Content.Change([&](TMessageRecords &message) {
      // Saved before the whole header is overwritten, and put back unless the imported one has a
      // recipient entry in use.
      const std::string recipient = message.HeaderInfos.ToMail; // the column of this campaign's list
      message.HeaderInfos = header.Infos;
      message.HeaderUse = header.Use;
      if (!header.Use.To) message.HeaderInfos.ToMail = recipient;
    });
    // Nobody has entered where its answers go: the checklist asks about them, and no new campaign begins with them.
    TCampaignDocument stored = w_.Campaign.Stored();
    stored.Seen = w_.Campaign.Seen; // its files are as they were
    // Only these addresses and the use flags go into the stored state; its other header fields
    // stay as they were saved.
    stored.Content.Change([&](TMessageRecords &message) {
      message.HeaderInfos.ReplyToMail = header.Infos.ReplyToMail;
      message.HeaderInfos.CcMail = header.Infos.CcMail;
      message.HeaderInfos.ConfirmMail = header.Infos.ConfirmMail;
      message.HeaderUse = header.Use;
    });
    w_.Campaign.SetStored(std::move(stored));
    return true;
  } catch (const EAbort &) {
  } catch (const ETovarelle &error) {
    w_.Ask.Tell(error.what(), Picture::Error);
  }
  return false;
}
