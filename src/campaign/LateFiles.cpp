/*
 * Compares the files of a campaign with notes about them in its settings, to tell which ones a
 * synchronizing tool has yet to bring. A save calls NoteFiles or NoteChangedFiles to write time,
 * size and digest of its files, and NoteShownFiles for the pictures. LateFiles and
 * WritesOverUnseen read these notes back through TSavedSettings, which counts them only when their
 * mark is that of the latest save. ForgetLateFiles drops the notes, after which nothing counts as
 * late.
 */
#include "campaign/LateFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/SeenFiles.h"
#include "engine/blocks/Md5.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sys/stat.h>

namespace {

// [Files] of the settings: for each of these its time in seconds, its size and its digest. "Save" is the mark of the save that
// has noted them: earlier versions of the program save without a word about it.
constexpr const char *Section = "Files", *SaveKey = "Save";
constexpr const char *Noted[] = {CampaignFile::Html,       CampaignFile::Included, CampaignFile::Text,
                                 CampaignFile::Recipients, CampaignFile::Rules,    CampaignFile::TextsForSome};
// [ShownFiles]: size and name of each. None gets another content under its name (CampaignFiles.h).
constexpr const char *ShownSection = "ShownFiles";

struct TNote {
  int64_t Time = 0, Size = 0;
  std::string Digest;
};

// A note is three parts with blanks between, "1700000000 2048 digest". Anything else counts as no
// note, and the callers then pass over that file or write a new one.
std::optional<TNote> NoteOf(const TIni &settings, const char *file) {
  const std::vector<std::string> parts = ParseTokens(settings.ReadString(Section, file), " ");
  if (parts.size() != 3) return std::nullopt;
  return TNote{converttoint(parts[0]), converttoint(parts[1]), parts[2]};
}

// The notes hold whole seconds, so times are cut to these before they are compared.
int64_t SecondsOf(const std::string &path) { return FileTime(path) / 1'000'000'000; }

std::string DigestOfFile(const std::string &path) {
  std::error_code error;
  std::ifstream file;
  if (std::filesystem::is_regular_file(path, error)) file.open(path, std::ios::binary); // a device may have no end
  return MD5Base64(MD5Stream(file));
}

void Note(TIni &settings, const char *file, const std::string &place) {
  settings.WriteString(Section, file,
                       std::to_string(SecondsOf(place)) + " " + std::to_string(FileSize(place)) + " " +
                           DigestOfFile(place));
}

bool Fits(const std::string &path, const TNote &note) {
  return FileSize(path) == note.Size && DigestOfFile(path) == note.Digest;
}

/// The save that the settings are of had another one already.
bool IsToCome(const std::string &path, const TNote &note) {
  // An older time alone isn't enough: a file whose size and digest fit the note is the expected
  // one, whatever time the tool gave it.
  return FileExists(path) && SecondsOf(path) < note.Time && !Fits(path, note);
}

constexpr int64_t untilOthersCome = 60; // seconds

/// A tool is still at work on it: there are fewer people than the settings say.
bool MayBeCut(const std::string &list, const TNote &note, int64_t people) {
  // The cheap questions come first, so the list is read only when it is smaller than noted and
  // younger than a minute. With 100 people a whole list has 101 line ends, one for the column
  // names; 100 or fewer mean that it may be cut.
  if (FileSize(list) >= note.Size || std::time(nullptr) - SecondsOf(list) >= untilOthersCome) return false;
  const std::string text = ReadFile(list);
  return std::ranges::count(text, '\n') <= people; // the first line names the columns
}

/// It isn't there, or a tool is still at work on it.
bool IsShownToCome(const std::string &path, int64_t size) {
  return !FileExists(path) || (FileSize(path) < size && std::time(nullptr) - SecondsOf(path) < untilOthersCome);
}

struct TSavedSettings {
  explicit TSavedSettings(const std::string &folder)
      : Ini(TIni::FromFile(folder + CampaignFile::Preferences)), Save(TSeenFiles::LatestSave(Ini)) {
    const TIni header = TIni::FromFile(folder + CampaignFile::Header);
    // A later save that writes no notes changes the latest save but leaves this mark as it was.
    // The two then differ, and the outdated notes are ignored.
    AreNoted = !Save.empty() && Ini.ReadString(Section, SaveKey) == Save;
    if (!AreNoted || TSeenFiles::LatestSave(header) == Save) return;
    // With 4 saves in the settings and 5 in the header the settings are late. When the counts are
    // equal but the saves differ, the header is taken for the late one.
    const bool isOlder = TSeenFiles::CountOfSaves(Ini) < TSeenFiles::CountOfSaves(header);
    Late = isOlder ? CampaignFile::Preferences : CampaignFile::Header;
  }
  const TIni Ini;
  const std::string Save;
  bool AreNoted = false;
  std::string Late; // the older one of both; empty when they belong together
};

} // namespace

bool HasJustCome(const std::string &path) {
  constexpr int64_t moment = 1;
  // A tool that sets the time of a file back leaves a change of status later than the last
  // writing. Written at 940, brought at 1000 and looked at by 1030, it has just come: 30 is below
  // 60, and 941 below 1000. A file written on the spot has nearly the same two times and doesn't
  // count.
  struct stat info;
  return stat(path.c_str(), &info) == 0 && std::time(nullptr) - info.st_ctim.tv_sec < untilOthersCome &&
         info.st_mtim.tv_sec + moment < info.st_ctim.tv_sec;
}

std::vector<std::string> LateFiles(const std::string &campaignFolder) {
  std::vector<std::string> late;
  try {
    const TSavedSettings settings(campaignFolder);
    if (!settings.AreNoted) return late;
    if (!settings.Late.empty()) late.push_back(settings.Late);
    for (const char *file : Noted) {
      const std::string path = campaignFolder + file;
      const std::optional<TNote> note = NoteOf(settings.Ini, file);
      if (!note) continue;
      if (!FileExists(path)) { // MissingFiles knows those that every campaign has
        // Compares pointers, not characters: this works because Noted holds these very constants.
        const bool isOptional = file == CampaignFile::Rules || file == CampaignFile::TextsForSome;
        if (isOptional && HasJustCome(campaignFolder + CampaignFile::Preferences)) late.emplace_back(file);
        continue;
      }
      const bool isCut =
          file == CampaignFile::Recipients && MayBeCut(path, *note, settings.Ini.ReadInteger("Others", "DestCount"));
      // The last case finds files that are newer than the note but belong to another save. The
      // question about arrival keeps out what somebody has edited here by hand.
      if (isCut || IsToCome(path, *note) || (HasJustCome(path) && !Fits(path, *note))) late.emplace_back(file);
    }
    for (const auto &[key, note] : settings.Ini.Values(ShownSection)) {
      const size_t blank = note.find(' ');
      if (blank == note.npos) continue;
      const std::string name = note.substr(blank + 1), path = campaignFolder + name;
      // The name comes from the settings, so one that leads out of the campaign's folder is passed
      // over.
      if (IsInside(path, campaignFolder) && IsShownToCome(path, converttoint(note.substr(0, blank))))
        late.push_back(name);
    }
  } catch (const EFileError &) {
    // Whoever reads them tells.
  }
  return late;
}

bool WritesOverUnseen(const TFileSet &set, const std::string &campaignFolder) {
  const TSavedSettings settings(campaignFolder);
  if (!settings.AreNoted) return false;
  // A late header is reason enough. Of the noted files those count that `set` takes from another
  // place than the campaign's folder, as these are to be replaced; a missing one counts if its
  // note tells of any content.
  return settings.Late == CampaignFile::Header || std::ranges::any_of(Noted, [&](const char *file) {
           const std::string path = campaignFolder + file;
           const std::optional<TNote> note = NoteOf(settings.Ini, file);
           return note && set.PlaceOf(file) != path && (FileExists(path) ? IsToCome(path, *note) : note->Size > 0);
         });
}

void NoteFiles(TIni &settings, const TFileSet &set, const std::string &campaignFolder) {
  for (const char *file : Noted) {
    const std::string place = set.PlaceOf(file);
    const std::optional<TNote> former = NoteOf(settings, file);
    // A file that stays in place and still fits keeps its former note with the time in it. A file
    // that is gone loses its note, lest it be waited for.
    if (!FileExists(place)) settings.EraseKey(Section, file);
    else if (place != campaignFolder + file || !former || !Fits(place, *former)) Note(settings, file, place);
  }
  // `settings` must have the new save in them by now, since its mark is copied from there.
  settings.WriteString(Section, SaveKey, TSeenFiles::LatestSave(settings));
}

void NoteChangedFiles(TFileSet &set, const std::string &campaignFolder) {
  TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  if (!settings.HasSection(Section)) return;
  for (const char *file : Noted)
    if (const std::string place = set.PlaceOf(file); place != campaignFolder + file && FileExists(place))
      Note(settings, file, place);
  // The settings go into the same set as the files that they describe. The mark of the save stays
  // as it was.
  set.Put(CampaignFile::Preferences, settings.Text());
}

void NoteShownFiles(TIni &settings, const std::vector<std::string> &names, const std::string &campaignFolder) {
  settings.EraseSection(ShownSection);
  // Counts the files that exist, so the keys N0, N1 and so on have no gaps where a name is
  // skipped.
  int count = 0;
  for (const std::string &name : names)
    if (const std::string path = campaignFolder + name; FileExists(path))
      settings.WriteString(ShownSection, "N" + std::to_string(count++), std::to_string(FileSize(path)) + " " + name);
}

void ForgetLateFiles(const std::string &campaignFolder) {
  const std::string file = campaignFolder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(file);
  if (!settings.HasSection(Section)) return;
  // The mark of the save stands in this section too, so without it TSavedSettings takes nothing as
  // noted.
  settings.EraseSection(Section);
  settings.EraseSection(ShownSection);
  settings.SaveTo(file);
}
