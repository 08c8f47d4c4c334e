/*
 * Stores pictures, attachments and the recipient list inside a campaign's folder, and puts the
 * folder in order before anything is read from it. Pictures and attachments end in KeepFile, which
 * looks for a free name and returns the path where the content really stands; callers must go on
 * with that path, since it can differ from the name they gave. A table in memory, shared by all
 * campaigns and guarded by one mutex, remembers what stood under a name. PrepareCampaignFolder has
 * to run before other code relies on exact spellings, as NormaliseNames gives the known files
 * theirs.
 */
#include "campaign/CampaignFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "campaign/LateFiles.h"
#include "message/ObjectCache.h"
#include "message/PhotoNotes.h"
#include "message/PictureFormats.h"
#include "shared/Charsets.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/OwnFiles.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <dirent.h>
#include <map>
#include <mutex>

namespace {

/// None when there is no such folder.
std::vector<std::string> NamesIn(const std::string &folder) {
  std::vector<std::string> names;
  DIR *entries = opendir(folder.c_str());
  if (!entries) return names;
  while (const dirent *entry = readdir(entries)) names.push_back(entry->d_name);
  closedir(entries);
  return names;
}

/// The one that differs from `name` in letter case alone; empty without one.
std::string OtherCaseOf(const std::vector<std::string> &names, const std::string &name) {
  for (const std::string &other : names)
    if (other != name && EqualNoCase(other, name)) return other;
  return "";
}

// Nothing is overwritten: "Html" becomes "Html~", or "Html~~" when that exists too.
void PutAside(const std::string &path) {
  std::string aside = path + "~";
  while (FileExists(aside) || DirectoryExists(aside)) aside += "~";
  MovePath(path, aside);
}

// KeepFile holds it from the search for a name until the file is written; otherwise two threads
// could settle on the same free name.
std::mutex naming;                   // pictures are worked on in the background
std::map<std::string, size_t> stood; // paths in small letters, digests of what was there last

// The caller must hold `naming`. Locking here would block KeepFile, which already has it.
void NoteContent(const std::string &path, std::string_view content) {
  stood[LowerText(path)] = std::hash<std::string_view>()(content);
}

// False for a path never noted and for the same content, so a deleted picture that comes back may
// have its old name again.
bool WasAnother(const std::string &path, std::string_view content) {
  const auto known = stood.find(LowerText(path));
  return known != stood.end() && known->second != std::hash<std::string_view>()(content);
}

// `part` must end with a slash, because KeepFile puts the name straight behind it.
std::string Keep(const std::string &campaignFolder, const std::string &part, const std::string &name,
                 std::string_view content, TNextName *next = NumberBehindDash) {
  MakeFolderIn(campaignFolder, part);
  return KeepFile(campaignFolder + part, name, content, next);
}

// What is stored and compared is the content without its notes, so the file can differ from its
// source; the name is chosen from the content as it came.
std::string KeepPicture(const std::string &campaignFolder, const std::string &name, std::string_view content) {
  return Keep(campaignFolder, CampaignFolder::Included, NameOfPicture(name, content), WithoutPhotoNotes(content));
}

// With one other, "plan.pdf" becomes "2/plan.pdf": the name of the file itself stays.
std::string InNumberedFolder(const std::string &name, int others) { return std::to_string(others + 1) + "/" + name; }

} // namespace

// With one other, "logo.png" becomes "logo-2.png". `name` must come without a folder, since the
// ending is cut off by the length of the stem.
std::string NumberBehindDash(const std::string &name, int others) {
  const std::string stem = ExtractFilenameNoExt(name);
  return stem + "-" + std::to_string(others + 1) + name.substr(stem.size());
}

// The same content under the same name is stored once. With other content there, "logo.png" is
// tried as "logo-2.png", then "logo-3.png", until a place is free or holds this very content.
std::string KeepFile(const std::string &folder, const std::string &name, std::string_view content, TNextName *next) {
  const std::lock_guard lock(naming);
  std::string path = folder + name;
  for (int others = 1;; ++others) {
    // Found anew each time, because `next` may lead into a subfolder.
    const std::string place = FolderOf(path);
    // Equals `place` alone when no entry has this name in any letter case.
    const std::string taken = FileExists(path) ? path : place + OtherCaseOf(NamesIn(place), FileNameOf(path));
    if (FileExists(taken) && ReadFile(taken) == content) return taken;
    // A free name isn't enough: if other content stood there before, a reference left from that
    // time would now show the wrong file.
    if (taken == place && !WasAnother(path, content)) break;
    // Built from the first name, not the last try, so that numbers don't pile up as in
    // "logo-2-3.png".
    path = folder + next(name, others);
  }
  MakeLastFolder(FolderOf(path));
  WriteFile(path, content);
  NoteContent(path, content);
  return path;
}

// To be called while the file still exists, as its content is read here. KeepFile notes only what
// it writes itself, so files from earlier runs are known only through this.
void NoteDeletedFile(const std::string &path) {
  const std::string content = ReadFile(path);
  const std::lock_guard lock(naming);
  NoteContent(path, content);
}

void NormaliseNames(const std::string &folder) {
  // Folders before what lies in them.
  static constexpr std::array names = {"Html",
                                       "Html/Included",
                                       "Html/Cache",
                                       "Attached",
                                       "Text",
                                       "Recipients",
                                       "Tracking",
                                       "Captures",
                                       "ForSome",
                                       CampaignFile::Preferences,
                                       CampaignFile::Header,
                                       CampaignFile::Html,
                                       CampaignFile::Included,
                                       CampaignFile::Text,
                                       CampaignFile::Recipients,
                                       CampaignFile::RecipientColumns,
                                       CampaignFile::Received,
                                       CampaignFile::Reached,
                                       CampaignFile::Rules,
                                       CampaignFile::History,
                                       CampaignFile::Journal,
                                       CampaignFile::FinishedSessions,
                                       CampaignFile::DelayedSessions,
                                       CampaignFile::TrackingResults,
                                       CampaignFile::Captures,
                                       CampaignFile::TextsForSome};
  std::map<std::string, std::vector<std::string>> known; // each folder is read once: on a share every look takes time
  for (const std::string name : names) {
    const std::string path = folder + name, parent = FolderOf(path), plain = FileNameOf(path);
    const auto [entry, isNew] = known.try_emplace(parent);
    std::vector<std::string> &there = entry->second;
    if (isNew) there = NamesIn(parent);
    // The exact spelling wins; variants are then merely put aside.
    const bool isThere = std::ranges::find(there, plain) != there.end();
    std::string other = OtherCaseOf(there, plain);
    if (other.empty()) continue;
    if (!isThere) {
      if (FileExists(path) || DirectoryExists(path)) continue; // some shares don't care for letter case
      MovePath(parent + other, path);
    }
    // Another one would take its place once this is deleted, unread by whoever has looked at this.
    for (; !other.empty(); other = OtherCaseOf(there, plain)) {
      // Striking the name out lets the loop end. One that was just renamed passes here too, but no
      // longer exists and so isn't put aside.
      std::erase(there, other);
      if (FileExists(parent + other) || DirectoryExists(parent + other)) PutAside(parent + other);
    }
  }
}

bool PrepareCampaignFolder(const std::string &folder) {
  if (!DirectoryExists(folder)) return false;
  // First of all: whatever is read, written or finished from here on would follow a stranger's links.
  if (const std::vector<std::string> names = ForeignEntries(folder); !names.empty())
    throw ETovarelle(LocFormat("qsCampaignLeadsOut", NamesOf(names)));
  // Settled before names are looked up, so that the checks below see the folder as it will stay.
  TFileSet::Recover(folder);
  if (!FileExists(FindWhateverCase(folder + CampaignFile::Html))) return false; // nothing of it is renamed
  NormaliseNames(folder);
  return FileExists(folder + CampaignFile::Html);
}

// Also empty for a folder without a count of saves, where absent files prove nothing.
std::vector<std::string> MissingFiles(const std::string &folder) {
  const auto wasSaved = [&](const char *file) {
    try {
      return TIni::FromFile(FindWhateverCase(folder + file)).ReadInteger("History", "Saves") > 0; // see SeenFiles.cpp
    } catch (const EFileError &) { // whoever opens the campaign tells
      return false;
    }
  };
  // Either file is enough, so the loss of one of them is still noticed.
  if (!wasSaved(CampaignFile::Preferences) && !wasSaved(CampaignFile::Header)) return {};
  std::vector<std::string> missing;
  // A list whose columns are still there is left to IsListMissing; here it counts only when both
  // are gone.
  for (const char *file : {CampaignFile::Id, CampaignFile::Preferences, CampaignFile::Header, CampaignFile::Html,
                           CampaignFile::Text, CampaignFile::Included, CampaignFile::Recipients})
    if (!FileExists(FindWhateverCase(folder + file)) && !(file == CampaignFile::Recipients && IsListMissing(folder)))
      missing.emplace_back(file);
  std::ranges::copy(LateFiles(folder), std::back_inserter(missing));
  return missing;
}

// Columns without a list show that there was one. With neither file the answer is false.
bool IsListMissing(const std::string &folder) {
  return !FileExists(folder + CampaignFile::Recipients) && FileExists(folder + CampaignFile::RecipientColumns);
}

void MakeCampaignFolders(const std::string &folder) {
  for (const char *name : {CampaignFolder::Included, CampaignFolder::Cache, CampaignFolder::Attached,
                           CampaignFolder::Text, CampaignFolder::Recipients})
    ForcePath(folder + name);
}

std::string CopyFile2Campaign(const std::string &campaignFolder, CampaignPart part, const std::string &source) {
  if (part == CampaignPart::Recipients) {
    const std::string target = campaignFolder + CampaignFile::Recipients;
    MakeFolderIn(campaignFolder, CampaignFolder::Recipients);
    // Going on would delete the columns that belong to this very list.
    if (source == target) return target;
    CopyFile(source, target);
    DeleteFile(campaignFolder + CampaignFile::RecipientColumns); // those of the former list
    return target;
  }
  if (part == CampaignPart::Attached) return CopyAttachment(campaignFolder, source);
  // Only for pictures directly in that folder; those from deeper ones are stored again.
  if (FolderOf(source) == campaignFolder + CampaignFolder::Included) return source;
  return KeepPicture(campaignFolder, FileNameOf(source), ReadFile(source));
}

// No two attachments shall bear the same name, whatever their folders. If `others` has a different
// "plan.pdf", this one becomes "plan-2.pdf"; if the name is taken only on the disk, it becomes
// "2/plan.pdf".
std::string CopyAttachment(const std::string &campaignFolder, const std::string &source,
                           std::span<const std::string> others) {
  // Holds for the numbered subfolders as well; `others` isn't looked at then.
  if (BeginsNoCase(source, campaignFolder + CampaignFolder::Attached)) return source;
  const std::string content = ReadFile(source);
  std::string name = FileNameOf(source);
  for (int met = 1;; ++met) {
    const auto other = std::ranges::find_if(others, [&](auto &file) { return EqualNoCase(FileNameOf(file), name); });
    if (other == others.end()) return Keep(campaignFolder, CampaignFolder::Attached, name, content, InNumberedFolder);
    // A file that has gone from the disk still keeps its name occupied.
    if (FileExists(*other) && ReadFile(*other) == content) return *other;
    name = NumberBehindDash(FileNameOf(source), met);
  }
}

std::string CopyFile2Campaign(const std::string &campaignFolder, std::string_view nameOrAddress,
                              std::string_view content) {
  // Content from the web is filed under its whole address, since different addresses may end in
  // the same file name.
  if (KindOfReference(nameOrAddress) == ReferenceKind::Web)
    return TObjectCache(campaignFolder).Put(nameOrAddress, content);
  return KeepPicture(campaignFolder, FileNameOf(WithForwardSlashes(nameOrAddress)), content);
}
