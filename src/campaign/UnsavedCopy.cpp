/*
 * Keeps the unsaved state of an open campaign on the disk and brings it back after the program has
 * ended without saving. Write compares the document with what it wrote last, makes the folder when
 * it is first needed, then stores a changed list, the text and the note in that order. At a later
 * start Left locks and reads the folders it finds, and Restore loads one into its campaign. Drop
 * deletes the note and the destructor the rest. Drop may come while a Write runs, so both take
 * mutex_ around isDropped_ and the note on the disk.
 */
#include "campaign/UnsavedCopy.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/KeptFiles.h"
#include "campaign/WrittenText.h"
#include "data/RowsWhere.h"
#include "engine/blocks/Md5.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>

namespace {

constexpr const char *copiesFolder = "Unsaved/", *listFolder = ".list/", *noteName = "Unsaved.ini",
                     *section = "Unsaved", *lockName = ".working";
// The 64-bit factor comes first because the product, 7,776,000,000, doesn't fit into 32 bits.
constexpr int64_t longestKept = int64_t{90} * 24 * 60 * 60 * 1000; // milliseconds
constexpr uintmax_t roomForOthers = 50'000'000;                    // what the person saves comes first

/// The person has asked for nothing and gets no question: a failure ends the work.
class TNobody : public TAsk {
  TAnswer Ask(const TQuestion &question) override { throw ETovarelle(question.text); }
  TTextAnswer AskText(const TTextQuestion &) override { return {}; }
  std::optional<int> AskChoice(const TChoiceQuestion &) override { return {}; }
  std::optional<std::string> AskFile(const TFileQuestion &) override { return {}; }
  bool AskCredentials(TCredentials &) override { return false; }
  void RunWithProgress(const std::string &, bool, const std::function<void(TProgress &)> &) override {}
};

bool AreSame(const TDataList &one, const TDataList &other) {
  const auto isSameColumn = [](const TFieldDef &a, const TFieldDef &b) {
    return a.GetCaption() == b.GetCaption() && a.Content == b.Content && a.Type == b.Type;
  };
  return std::ranges::equal(one.Fields(), other.Fields(), isSameColumn) && HasSameLines(one, other);
}

uint64_t HashOf(std::string_view text, uint64_t hash = 14695981039346656037u) { // FNV-1a, the same in each version
  for (const char c : text) hash = (hash ^ static_cast<unsigned char>(c)) * 1099511628211u;
  return hash;
}

// Adds up a hash for each row, so sorting changes nothing, while a row that is there twice counts
// twice. A list without people gives "0-14695981039346656037" whatever its columns are: the hash
// of no text.
std::string DigestOf(const TDataList &list) {
  std::vector<int> written;
  std::string captions;
  for (int field = 0; field < list.GetfieldCount(); ++field)
    if (!list.Fields()[field].IsOwn()) {
      written.push_back(field);
      captions += list.getFieldCaption(field) + '\t';
    }
  if (!list.GetCount()) captions.clear(); // they come with the first people
  uint64_t sum = HashOf(captions);
  std::vector<std::string_view> fields;
  for (const TRow row : list.Rows()) {
    row.GetFields(fields);
    uint64_t hash = HashOf({});
    // The tab behind a field keeps "ab", "c" apart from "a", "bc".
    for (const int field : written) hash = HashOf("\t", HashOf(fields[static_cast<size_t>(field)], hash));
    sum += hash; // in whatever order
  }
  return std::to_string(list.GetCount()) + "-" + std::to_string(sum);
}

/// Wherever the campaign lies.
std::string DigestOf(const TCampaignDocument &campaign, const std::string &text) {
  return StringToMD5(WithoutFolder(text, campaign.Folder));
}

} // namespace

// Digest of the text, number of people and sum of the rows, with hyphens between. Write puts the
// same form into the note, so the two can be compared.
std::string DigestOfText(const TCampaignDocument &campaign) {
  return DigestOf(campaign, WrittenText(campaign)) + "-" + DigestOf(campaign.Recipients);
}

TUnsavedCopy::TUnsavedCopy(std::string ownData, TCampaignDocument saved)
    : ownData_(std::move(ownData)), saved_(std::move(saved)) {}

// `path` must end in a slash, as names are simply appended. The lock may belong to another
// program: ask IsTaken before relying on the note.
TUnsavedCopy::TUnsavedCopy(std::string path)
    : path_(std::move(path)), lock_(std::make_unique<TLockFile>(path_, lockName, TLockFile::Kind::Alone)) {
  const TIni note = TIni::FromFile(path_ + noteName);
  note_ = {.Folder = note.ReadString(section, "Folder"),
           .Id = note.ReadString(section, "Id"),
           .Time = UTCToLocal(TDateTime::FromUnixTime(note.ReadInteger(section, "Time"))),
           .People = static_cast<int>(note.ReadInteger(section, "People")),
           .HasList = note.ReadBool(section, "HasList"),
           .Text = note.ReadString(section, "Text"),
           .SavedText = note.ReadString(section, "SavedText")};
}

TUnsavedCopy::~TUnsavedCopy() {
  lock_.reset();
  if (!isDropped_ || path_.empty()) return;
  try {
    DelTree(path_);
  } catch (const EFileError &) {
    // Without its note the next start deletes it.
  }
}

std::vector<std::shared_ptr<TUnsavedCopy>> TUnsavedCopy::Left(const std::string &ownData) {
  std::vector<std::shared_ptr<TUnsavedCopy>> left;
  const std::string copies = ownData + copiesFolder;
  if (!DirectoryExists(copies)) return left;
  for (const TSubFolder &folder : GetFolders(copies)) {
    const std::shared_ptr<TUnsavedCopy> copy(new TUnsavedCopy(copies + folder.name + "/"));
    // This object isn't dropped, so its end leaves the other program's folder alone.
    if (copy->lock_->IsTaken()) continue; // another program of this person is at work on it
    const int64_t age = TDateTime::Now().Milliseconds() - copy->note_.Time.Milliseconds();
    // A dropped copy doesn't get into the result: its last pointer ends with this round, and the
    // destructor deletes the folder.
    if (copy->note_.Folder.empty() || age > longestKept) copy->Drop();
    else left.push_back(copy);
  }
  std::ranges::sort(left, [](const auto &a, const auto &b) { return a->note_.Time > b->note_.Time; });
  return left;
}

std::string TUnsavedCopy::Folder() const { return path_ + LastFolder(note_.Folder) + "/"; }

// The campaign's list comes first while it exists and the copy has no changed one, so the text
// then goes with whatever list is saved there now.
std::string TUnsavedCopy::PlaceOfList(const std::string &campaignFolder) const {
  const bool hasOther = !campaignFolder.empty() && FileExists(campaignFolder + CampaignFile::Recipients);
  return note_.HasList || !hasOther ? path_ + listFolder : campaignFolder;
}

bool TUnsavedCopy::HasPeople() const {
  return !note_.People || FileExists(path_ + listFolder + CampaignFile::Recipients);
}

// Write stores the text without its people, so their files are put beside it here. What the source
// lacks is deleted, or a file from an earlier call would stand beside a list that it doesn't
// belong to.
std::string TUnsavedCopy::MakeWhole(const std::string &campaignFolder) const {
  const std::string list = PlaceOfList(campaignFolder), folder = Folder();
  for (const char *file :
       {CampaignFile::Recipients, CampaignFile::RecipientColumns, CampaignFile::Reached, CampaignFile::Renewed})
    FileExists(list + file) ? CopyFile(list + file, folder + file) : DeleteFile(folder + file);
  return folder;
}

void TUnsavedCopy::Make() {
  const std::string copies = ownData_ + copiesFolder;
  ForcePath(copies);
  std::string path = copies + "XXXXXX";
  if (!mkdtemp(path.data())) throw EFileError(copies, errno); // nobody else can read it
  const std::lock_guard lock(mutex_);
  path_ = path + "/";
  lock_ = std::make_unique<TLockFile>(path_, lockName, TLockFile::Kind::Alone);
}

void TUnsavedCopy::Write(const TCampaignDocument &now, const TKeptFiles *files) {
  std::string text = WrittenText(now);
  // Done once: of the saved campaign there remain its list, to compare with, and its digest for
  // the note. text_ is still empty, so the first call with some text goes to the disk even when
  // nothing differs.
  if (saved_) {
    list_ = saved_->Recipients;
    listDigest_ = DigestOf(list_);
    note_.SavedText = DigestOf(*saved_, WrittenText(*saved_)) + "-" + listDigest_;
    saved_.reset();
  }
  const bool hasSameList = AreSame(list_, now.Recipients);
  if (text == text_ && hasSameList) return;
  if (path_.empty()) Make();
  RefuseWithoutRoom(text.size());

  // Folder() takes the name from note_.Folder, so this has to come before its first use.
  note_.Folder = now.Folder;
  MakeCampaignFolders(Folder());
  if (!hasSameList) {
    WriteList(now);
    list_ = now.Recipients;
    listDigest_ = DigestOf(list_);
    note_.HasList = true;
  }
  TNobody nobody;
  TCampaignDocument part = now;
  // Keeps the people out of this folder: they are in .list/ or with the campaign, and MakeWhole
  // brings them in.
  part.Recipients = TDataList();
  part.Save(Folder(), nobody);
  text_ = std::move(text);
  note_.Id = now.Id;
  note_.Time = TDateTime::Now();
  note_.People = now.Recipients.GetCount();
  note_.Text = DigestOf(now, text_) + "-" + listDigest_;
  // From here on the text can be found again, even if copying the pictures below fails.
  WriteNote();
  CopyFilesBesideText(now.Folder, Folder());
  if (files) files->PutBack(Folder());
  // There is no list here yet when the people are as they were saved. The one written now is a
  // spare: HasList stays false, so PlaceOfList still prefers the campaign's.
  if (FileExists(path_ + listFolder + CampaignFile::Recipients)) return;
  try {
    WriteList(now);
  } catch (const ETovarelle &) {
    // The campaign has it, for as long as it is there.
  }
}

void TUnsavedCopy::RefuseWithoutRoom(size_t bytes) const {
  // If the free space can't be found out, writing goes on. With 60,000,000 bytes free a text of
  // 5,000,000 passes, and one of 20,000,000 is refused, as that takes 70,000,000.
  if (std::error_code error; std::filesystem::space(path_, error).available < roomForOthers + bytes && !error)
    throw EFileError(path_, ENOSPC);
}

void TUnsavedCopy::WriteList(const TCampaignDocument &now) const {
  RefuseWithoutRoom(2 * now.Recipients.TextBytes());
  TNobody nobody;
  TCampaignDocument part = now;
  part.Folder = path_ + listFolder;
  ForcePath(part.Folder);
  part.SaveRecipients(nobody);
}

void TUnsavedCopy::WriteNote() {
  TIni note;
  note.WriteString(section, "Folder", note_.Folder);
  note.WriteString(section, "Id", note_.Id);
  note.WriteInteger(section, "Time", LocalToUTC(note_.Time).Milliseconds());
  note.WriteInteger(section, "People", note_.People);
  note.WriteBool(section, "HasList", note_.HasList);
  note.WriteString(section, "Text", note_.Text);
  note.WriteString(section, "SavedText", note_.SavedText);
  // Drop holds the same mutex: either it came first and no note is written, or it comes later and
  // deletes this one.
  const std::lock_guard lock(mutex_);
  if (!isDropped_) note.SaveTo(path_ + noteName);
}

void TUnsavedCopy::Restore(TCampaignDocument &campaign) {
  const std::string place = campaign.Folder, folder = MakeWhole(place);
  // Set aside before Load, as the copy knows nothing of results that came after it. They are
  // merged in below, and Seen is put back as it was.
  const TReachedPeople reached = campaign.Reached;
  const TSeenFiles seen = campaign.Seen;
  CopyFilesBesideText(folder, place);
  campaign.Load(folder);
  campaign.ChangeRootFolder(place);
  campaign.Recipients.Saved(place + CampaignFile::Recipients);
  campaign.TakeOverSending(); // since the copy
  campaign.Reached.TakeOver(campaign.Recipients, {}, reached);
  campaign.Seen = seen;
}

// The folder stays until the object ends, as a Write may still be at work in it. Before the first
// Write there is no note to delete, but the flag keeps a later one from being written.
void TUnsavedCopy::Drop() {
  const std::lock_guard lock(mutex_);
  isDropped_ = true;
  if (path_.empty()) return;
  try {
    DeleteFile(path_ + noteName);
  } catch (const EFileError &) {
    // It is asked about once more.
  }
}
