/*
 * Holds the captures of one preview in memory and writes them to an ini file when one of the Save
 * methods is called; changing a state alone saves nothing. Each save reads the file again and
 * replaces only its own keys, so that the time of submission, the states and the end status don't
 * wipe out one another. SetFolder comes first, since every path is made from folder_, and
 * LoadFromFile then fills the list.
 */
#include "previews/CaptureList.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "shared/Charsets.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>
#include <fmt/format.h>

namespace {

constexpr const char *Details = "Details", *CaptureSection = "Capture_";
constexpr int Version = 2;

/// Another program may have written any number.
template <class TState> TState ReadState(int64_t number) {
  // Both enums have exactly the values 0 to 2, so one range serves them. Anything else becomes the
  // zero value, Waiting or None; a further state needs a wider range here.
  return number >= 0 && number <= 2 ? static_cast<TState>(number) : TState{};
}

/// "Cap_3.png" or "Thumb_12.png".
bool IsPicture(const std::string &name) {
  // Decides what ClearCaptureDetails may delete, so it is strict. In "cap_03.png" the line is at 3
  // of 10 characters, and 10 - 3 - 5 leaves the two of "03"; the 5 are "_" and ".png". "cap_.png"
  // leaves none and is refused.
  const std::string plain = LowerText(name);
  const size_t line = plain.find('_');
  if (line == std::string::npos || !plain.ends_with(".png")) return false;
  const std::string kind = plain.substr(0, line), number = plain.substr(line + 1, plain.size() - line - 5);
  return (kind == "cap" || kind == "thumb") && !number.empty() && number.size() <= 10 &&
         number.find_first_not_of("0123456789") == std::string::npos;
}

void WriteId(TIni &ini, const TPreviewId &id) {
  ini.WriteInteger(Details, "Job", id.P1);
  ini.WriteInteger(Details, "Cmp", id.P2);
  ini.WriteInteger(Details, "version", Version);
}

} // namespace

void TCaptureList::SetFolder(const std::string &folder) {
  // The folder has to end with a slash, because file names are appended as they are. Nothing is
  // read here.
  folder_ = folder;
  Items.clear();
}

// Two digits at least: 3 gives "Thumb_03.png", and 123 gives "Thumb_123.png".
std::string TCaptureList::ThumbFile(int id) const { return folder_ + fmt::format("Thumb_{:02}.png", id); }
std::string TCaptureList::PictureFile(int id) const { return folder_ + fmt::format("Cap_{:02}.png", id); }

int TCaptureList::ChangeCaptureState(int id, CaptureState state) {
  int last = -1;
  // It doesn't stop at the first match: all entries with this id change, and the last position is
  // returned.
  for (size_t i = 0; i < Items.size(); ++i)
    if (Items[i].Id == id) Items[last = static_cast<int>(i)].State = state;
  return last;
}

int TCaptureList::ChangePictureState(int id, PictureState state) {
  int last = -1;
  for (size_t i = 0; i < Items.size(); ++i)
    if (Items[i].Id == id) Items[last = static_cast<int>(i)].PictureState = state;
  return last;
}

bool TCaptureList::AllThumbsAreDone() const {
  // True for an empty list, too. So a click without an earlier preview asks nothing about an
  // unfinished one.
  return std::ranges::all_of(Items, [](const TCapture &each) { return each.State == CaptureState::Finished; });
}

bool TCaptureList::AllPicturesAreDone() const {
  return std::ranges::all_of(Items, [](const TCapture &each) { return each.PictureState == PictureState::Finished; });
}

void TCaptureList::ForceAllThumbsAreDone() {
  // For a job that is over at the service: nothing more will come, so even captures without a file
  // count as finished, and the next SaveCaptureState writes Done.
  for (TCapture &capture : Items) capture.State = CaptureState::Finished;
}

int TCaptureList::IsThereAThumbToDownload() const {
  const auto ready = std::ranges::find(Items, CaptureState::Ready, &TCapture::State);
  return ready == Items.end() ? -1 : ready->Id;
}

bool TCaptureList::IsSomeUnassignedID() const { return PictureIndex(-1) >= 0; }

int TCaptureList::PictureIndex(int id) const {
  const auto found = std::ranges::find(Items, id, &TCapture::Id);
  return found == Items.end() ? -1 : static_cast<int>(found - Items.begin());
}

TCaptureList::TDetails TCaptureList::LoadFromFile() {
  Items.clear();
  const TIni ini = TIni::FromFile(File());
  // A file without a version counts as version 1, where State has to serve for the picture as
  // well.
  const bool isOld = ini.ReadInteger(Details, "version", 1) < Version;
  for (const std::string &section : ini.Sections()) {
    if (!BeginsNoCase(section, CaptureSection)) continue;
    TCapture capture{.Name = ini.ReadString(section, "name"),
                     .Id = static_cast<int>(ini.ReadInteger(section, "Id", -1))};
    const int64_t state = ini.ReadInteger(section, "State");
    capture.State = ReadState<CaptureState>(state);
    capture.PictureState = ReadState<PictureState>(isOld ? state : ini.ReadInteger(section, "PictureState"));
    // Captures saved before they had an id are left out. If none had one, the list stays empty,
    // and preview_LoadInfos starts with Submit again.
    if (!capture.Name.empty() && capture.Id >= 0) Items.push_back(std::move(capture));
  }
  return {{static_cast<int32_t>(ini.ReadInteger(Details, "Job", -1)),
           static_cast<int32_t>(ini.ReadInteger(Details, "Cmp", -1))},
          ini.ReadBool(Details, "Done")};
}

void TCaptureList::SaveCaptureIDOnly(const TPreviewId &id, TDateTime lastSubmit) const {
  MakeLastFolder(folder_);
  TIni ini = TIni::FromFile(File());
  WriteId(ini, id);
  ini.WriteString(Details, "LastSubmit", FormatDateTime("yyyymmddhhnnss", lastSubmit));
  ini.SaveTo(File());
}

void TCaptureList::SaveCaptureState(const TPreviewId &id) const {
  MakeLastFolder(folder_);
  TIni ini = TIni::FromFile(File());
  WriteId(ini, id);
  ini.WriteBool(Details, "Done", AllThumbsAreDone());
  // The new list may be shorter than the saved one. Old sections left behind would come back as
  // captures at the next loading.
  for (const std::string &section : ini.Sections())
    if (BeginsNoCase(section, CaptureSection)) ini.EraseSection(section);
  for (size_t i = 0; i < Items.size(); ++i) {
    const std::string section = fmt::format("{}{:03}", CaptureSection, i);
    ini.WriteString(section, "name", Items[i].Name);
    ini.WriteInteger(section, "Id", Items[i].Id);
    ini.WriteInteger(section, "State", static_cast<int>(Items[i].State));
    ini.WriteInteger(section, "PictureState", static_cast<int>(Items[i].PictureState));
  }
  ini.SaveTo(File());
}

void TCaptureList::SaveEndJobStatus(int status) const {
  if (!FileExists(File())) return; // forgotten meanwhile
  TIni ini = TIni::FromFile(File());
  ini.WriteInteger(Details, "version", Version);
  ini.WriteInteger(Details, "EndJobStatus", status);
  ini.SaveTo(File());
}

TDateTime TCaptureList::GetLastSubmit() const {
  const std::string text = TIni::FromFile(File()).ReadString(Details, "LastSubmit");
  // The stamp has 14 digits, four for the year and two for each of the other five parts. Any other
  // length counts as never submitted.
  return text.size() == 14 ? ReadStamp(text) : TDateTime();
}

void TCaptureList::ClearCaptureDetails() {
  // The list goes first and the ini file before the pictures: if a later step throws, the preview
  // is already forgotten in memory.
  Items.clear();
  MakeLastFolder(folder_);
  DeleteFile(File());
  // Files with other names in this folder stay.
  for (const std::string &file : GetFiles(folder_, "*.*"))
    if (IsPicture(FileNameOf(file))) DeleteFile(folder_ + FileNameOf(file));
}
