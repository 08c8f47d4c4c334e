/*
 * Tells whether a campaign folder is known here, and takes in one that isn't. A campaign is
 * reduced to a digest of its record id and its own id, which is looked for in the notes beside the
 * record and, when these don't mention it, in a list in the person's own data. Copies bear the
 * same ids, so a second digest, of settings, links and texts, decides whether a folder is a copy
 * or something else. TakeInCampaign first asks whose the folder is, then changes a stranger's
 * files in place, where later steps read what earlier ones have written.
 */
#include "workspace/KnownCampaigns.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderIn.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "campaign/KnownComputers.h"
#include "campaign/RecordFile.h"
#include "deliverability/lists/ListFiles.h"
#include "message/TrackedLinks.h"
#include "online/LocalServers.h"
#include "reports/LinkCounters.h"
#include "session/CampaignFolders.h"
#include "session/CampaignIds.h"
#include "shared/Acts.h"
#include "shared/Ciphers.h"
#include "shared/FileTrees.h"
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
#include <utility>

namespace {

// One file for two kinds of lines: paths of campaign folders already gone through, and digests of
// the campaigns found in them. The name is simply appended, so `ownData` must end in a slash.
std::string FileOfPresent(const std::string &ownData) { return ownData + "Sent/campaigns"; }

// Each digest that is stored or looked up is made here, be the ids from the folder listing or from
// the files. Changing the text would make known campaigns unknown, as old notes would no longer
// match.
std::string DigestOfIds(const std::string &record, const std::string &campaignId) {
  return lowercaseStringToMd5(record + " " + campaignId);
}
std::string DigestOfIds(const std::string &campaignFolder) {
  return DigestOfIds(RecordIdOf(campaignFolder), ReadCampaignDateFromINI(campaignFolder + CampaignFile::Preferences));
}

/// What is noted of a campaign, whose files are read once.
struct TNotes {
  // "-here" keeps these notes apart from those of the record itself, where IsKnownArchive looks
  // for archives.
  TNotes(const std::string &campaignFolder, const std::string &ownData)
      : Record(RecordIdOf(campaignFolder)),
        Digest(DigestOfIds(Record, ReadCampaignDateFromINI(campaignFolder + CampaignFile::Preferences))),
        Places(RecordPlacesOf(campaignFolder, Record + "-here", ownData)), Lines(NotedLetters(Places)) {}
  // The order of the fields matters: C++ initialises them as declared, and Digest and Places need
  // Record, as Lines needs Places.
  const std::string Record, Digest;
  const TRecordPlaces Places;
  const std::vector<std::string> Lines;
};

bool Has(const std::vector<std::string> &lines, const std::string &line) {
  return std::ranges::find(lines, line) != lines.end();
}

// They stand before a digest within one line. A digest without a mark means that the campaign
// came; Has compares whole lines, so a marked one is never taken for it.
constexpr const char *archiveMark = "archive:", *leftMark = "left:";

/// Notes have no sure order: a campaign is known when it has come more often than it has left.
bool IsKnown(const std::vector<std::string> &notes, const std::string &digest, const std::string &ownData) {
  // Came twice and left once: 2 > 1, known. After it has left again 2 > 2 fails, and it is unknown
  // until KnowCampaign adds a note.
  if (Has(notes, digest)) return std::ranges::count(notes, digest) > std::ranges::count(notes, leftMark + digest);
  // Without a note of its coming, the list from the start decides. One note of leaving overrules
  // that list, as ForgetCampaign doesn't take the digest out of it.
  return !Has(notes, leftMark + digest) &&
         Has(ParseTokens(ReadFileIfExists(FileOfPresent(ownData)).value_or(""), "\n"), digest);
}

std::string DigestOfFile(const std::string &path) {
  RefuseEndless(path);
  QFile file(QString::fromStdString(path));
  QCryptographicHash digest(QCryptographicHash::Sha256);
  // Qt reads the file in blocks here, so a big archive needn't fit into memory. Failing to open
  // and failing to read end in the same exception, the one that KnowArchive catches.
  if (!file.open(QIODevice::ReadOnly) || !digest.addData(&file)) throw EFileError(path, EIO);
  return digest.result().toHex().toStdString();
}

/// What leads to people, messages and servers of whoever uses the campaign next, and isn't changed by a send.
std::string GuardedSettings(const std::string &campaignFolder) {
  // The values are joined in this order, each with a line end. Another pair here changes the
  // digest of every campaign, so that states stored earlier no longer match and copies of older
  // states aren't recognised.
  constexpr std::pair<const char *, const char *> guarded[] = {
      {"Others", "SourceURL"},    {"Others", "TestEmails"}, {"Others", "CopiedFrom"},  {"Others", "SigID"},
      {"Others", "WCID"},         {"Others", "TextsGiven"}, {"Others", "SenderGiven"}, {"Others", "SenderAgreed"},
      {"Others", "MessageGiven"}, {"SMTP", "Host"},         {"SMTP", "Port"},          {"SMTP", "Sender"},
      {"Tracking", "USBAdmin"},   {"Tracking", "USBGiven"}, {"Tracking", "LinksGiven"}};
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  std::string text;
  for (const auto &[section, key] : guarded) text += settings.ReadString(section, key) + "\n";
  for (const auto &[key, list] : settings.Values("Blacklists")) text += list + "\n";
  // Keys that begin with PeopleSince, in any letter case, stay out, so folders that differ only
  // there still have the same state.
  for (const auto &[key, value] : settings.Values("AutoUpdate"))
    if (!BeginsNoCase(key, "PeopleSince")) text += key + "=" + value + "\n";
  TIni header = TIni::FromFile(campaignFolder + CampaignFile::Header);
  // Erased in memory only, the file isn't saved. A campaign whose header differs just in its
  // history is still the same one.
  header.EraseSection("History");
  return text + header.Text();
}

/// Where links lead, and which of them unsubscribe; the attachments.
std::string LinksAndAttachments(const std::string &campaignFolder) {
  const TIni included = TIni::FromFile(campaignFolder + CampaignFile::Included);
  const TLinkCounters counters(included);
  // The set sorts the links and drops double ones, so their order in the file doesn't change the
  // state. One address used both as a plain link and for unsubscribing gives two entries. The
  // attachments below keep their order, which therefore counts.
  std::set<std::string> links;
  for (const TTrackedLink &link : counters.Items()) links.insert(link.Url + (link.Unsubscribe ? "\t1\n" : "\n"));
  std::string text;
  for (const std::string &link : links) text += link;
  for (const std::string &file : included.Lines("FileEntries")) text += file + "\n";
  return text;
}

std::string StateOf(const std::string &campaignFolder) {
  // 20 * 1,048,576 = 20,971,520 bytes; a file of just this size still passes. All are measured
  // before the first is read, so that a huge one in a folder from elsewhere doesn't get into
  // memory.
  constexpr int64_t longest = 20 << 20; // as TCampaignDocument reads it
  for (const char *file : {CampaignFile::Preferences, CampaignFile::Header, CampaignFile::Included, CampaignFile::Html,
                           CampaignFile::Text, CampaignFile::Rules, CampaignFile::TextsForSome})
    if (FileSize(campaignFolder + file) > longest) throw EFileError(campaignFolder + file, EFBIG);
  // The zero bytes mark where a part ends: words moved from the end of one file to the start of
  // the next give another digest. A missing file counts like an empty one.
  std::string state = GuardedSettings(campaignFolder) + '\0' + LinksAndAttachments(campaignFolder);
  for (const char *file : {CampaignFile::Html, CampaignFile::Text, CampaignFile::Rules, CampaignFile::TextsForSome})
    state += '\0' + ReadFileIfExists(campaignFolder + file).value_or("");
  return lowercaseStringToMd5(state);
}

/// Beside the notes of the campaign, a line for each state.
std::string FileOfStates(const std::string &campaignFolder) {
  // Named by the record and not by the folder: a renamed campaign finds its states again, and
  // copies with the same record share them.
  return RecordPlacesOf(campaignFolder, RecordIdOf(campaignFolder) + "-here").Shared + ".states";
}

bool WasLikeThis(const std::string &statesFile, const std::string &campaignFolder) {
  return Has(ParseTokens(ReadFileIfExists(statesFile).value_or(""), "\n"), StateOf(campaignFolder));
}

/// Of the files that the copy has. The other campaign may have got another message since, without some of the pictures.
bool HasFilesOf(const std::string &other, const std::string &copy) {
  for (const char *folder : {CampaignFolder::Attached, CampaignFolder::Included})
    for (const std::string &file : GetFiles(copy + folder, "*", true)) {
      // Cuts off the copy's folder and puts the rest behind the other one, so both must end in a
      // slash. Files that only the other campaign has aren't looked at.
      const std::string original = other + file.substr(copy.size());
      // An attachment that the other lacks makes the folder no copy, a lacking picture doesn't.
      // When both have the file, the sizes are compared first, and only equal ones cost reading
      // both files whole.
      if (!FileExists(original) ? folder == CampaignFolder::Attached
                                : FileSize(original) != FileSize(file) || DigestOfFile(original) != DigestOfFile(file))
        return false;
    }
  return true;
}

/// Who has unsubscribed here gets nothing, whatever lists it names.
void CountDefaultLists(TIni &settings) {
  const auto names = settings.Values("Blacklists");
  size_t next = names.size();
  // A campaign that names no lists stays as it is, since `next` is 0. With two others named, the
  // defaults are added as "own2" and "own3"; with one of the defaults as the only entry, the other
  // becomes "own1".
  for (const char *list : {ListName::DefaultEmails, ListName::DefaultDomains})
    if (next > 0 && std::ranges::none_of(names, [&](const auto &name) { return EqualNoCase(name.second, list); }))
      settings.WriteString("Blacklists", "own" + std::to_string(next++), list);
}

} // namespace

void KnowPresentCampaigns(const std::string &campaignsFolder, const std::string &ownData) {
  const std::string file = FileOfPresent(ownData);
  std::string text = ReadFileIfExists(file).value_or("");
  // The path is the mark that this folder was gone through. Later calls stop here, so that a
  // campaign unpacked there afterwards doesn't become known by the next start.
  if (Has(ParseTokens(text, "\n"), campaignsFolder)) return;
  // The path and the digests go out in one write, so the mark isn't stored ahead of the campaigns
  // that it speaks for.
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

bool HasIdsOfAnother(const std::string &campaignFolder, const std::string &opened) {
  const std::string campaigns = FolderAbove(campaignFolder), ids = DigestOfIds(campaignFolder);
  const int64_t born = BirthOf(campaignFolder);
  return std::ranges::any_of(CampaignFolders(campaigns), [&](const TCampaignFolder &other) {
    const std::string folder = campaigns + other.Name + "/";
    // Ids and age come first, as comparing contents reads many files. Of two folders with the same
    // ids, born at 100 and 200, only the later is asked about its contents, unless the later one
    // is `opened`: then the earlier is judged against it. The other's stored states count too,
    // since it may have been edited after the copying.
    return folder != campaignFolder && DigestOfIds(other.RecordId, other.CampaignId) == ids &&
           (other.Name == opened || BirthOf(folder) < born) &&
           !((StateOf(folder) == StateOf(campaignFolder) || WasLikeThis(FileOfStates(folder), campaignFolder)) &&
             HasFilesOf(folder, campaignFolder));
  });
}

void NoteState(const std::string &campaignFolder) {
  constexpr size_t most = 500;
  const std::string file = FileOfStates(campaignFolder), state = StateOf(campaignFolder);
  std::vector<std::string> states = ParseTokens(ReadFileIfExists(file).value_or(""), "\n");
  if (Has(states, state)) return;
  states.push_back(state);
  std::string text;
  // With 501 states the loop starts at 501 - 500 = 1 and drops the oldest. With fewer than 500,
  // min makes it start at 0; a plain subtraction would wrap round, as size_t has no negative
  // numbers.
  for (size_t i = states.size() - std::min(states.size(), most); i < states.size(); ++i) text += states[i] + "\n";
  MakeFolderIn(FolderAbove(campaignFolder), std::string(RecordsFolder) + "/" + LastFolder(FolderOf(file)) + "/");
  WriteFile(file, text);
}

void KnowCampaign(const std::string &campaignFolder, const std::string &ownData, const std::string &campaignId) {
  const TNotes notes(campaignFolder, ownData);
  std::set<std::string> digests{notes.Digest};
  // With the next save the id changes, and the digest with it. Both are noted, so the campaign is
  // known before and after; the set keeps equal ones from being counted twice.
  if (!campaignId.empty()) digests.insert(DigestOfIds(notes.Record, campaignId));
  for (const std::string &digest : digests) {
    const auto came = std::ranges::count(notes.Lines, digest),
               left = std::ranges::count(notes.Lines, leftMark + digest);
    // Adds just as many as make it known. Never seen: 0 - 0, one note. Came once, left twice: 2 -
    // 1, two notes, and 3 > 2. Already known: a negative number, so none.
    for (auto more = left - came; more >= 0; --more) AddNote(notes.Places, digest); // for colleagues too
  }
  NoteState(campaignFolder);
}

void ForgetCampaign(const std::string &campaignFolder, const std::string &ownData) {
  const TNotes notes(campaignFolder, ownData);
  const std::string left = leftMark + notes.Digest;
  // A campaign from the list of the start may have no note of its coming; it counts as having come
  // once, so one note of leaving is written. Came 3 times, left twice: one more makes it 3 to 3.
  // One that has left already gets none.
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
  // Tested before the archive is read. No answer differs from a no: nothing was noted to compare
  // with, so the caller has to judge in another way.
  if (std::ranges::none_of(notes, isArchive)) return std::nullopt;
  return Has(notes, archiveMark + DigestOfFile(archive));
}

bool IsOtherVersion(const std::string &campaignFolder, const std::string &ownData) {
  const std::string campaigns = FolderAbove(campaignFolder), record = RecordIdOf(campaignFolder);
  if (IsGoneOne(campaignFolder, campaignFolder, ownData) == false) return true;
  // The same message under the same record is no other version, even if a third campaign with that
  // record says something else. When the messages can't be read, IsLetterFromHere says no, and the
  // shared record alone decides.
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
  // Only the question came before this, so a folder without an answer stays unchanged and can be
  // asked about again.
  if (!isOurs) return std::nullopt;
  if (*isOurs) {
    KnowComputersOf(TNotes(campaignFolder, ownData).Places);
    EnterMessages(campaignFolder, campaignFolder, ownData);
    return std::vector<std::string>();
  }
  KeepOwnSettings(campaignFolder);
  NoteGivenPeople(campaignFolder, campaignFolder, ownData);
  // Kept from before the record may be replaced: the test below sees by it whether that happened,
  // and the question about former readers is asked with the old one.
  const std::string record = RecordIdOf(campaignFolder);
  if (IsOtherVersion(campaignFolder, ownData)) // else either would use up the other's people
    WriteFile(campaignFolder + CampaignFile::Id, NewRecordId());
  // After a new record was written, the search may no longer find the campaign that had the same
  // ids. The second test makes sure that the campaign id goes together with its record.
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
      // One that can't be read counts as different, and the search goes on with the next. That
      // holds as well when it is `campaignFolder` itself that fails: then the result is false.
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
  // Lists that are named already aren't added again, so a second run over the same folder doesn't
  // make the entries grow.
  CountDefaultLists(settings);
  settings.SaveTo(file);
}
