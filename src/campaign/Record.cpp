/*
 * Works out who was reached, freed or is in doubt from a folder of text files that grow at their
 * end, one or more for each send or decision. Read finds the files in the shared and the own
 * folder, fetches the whole lines added since the last look, learns what was taken back, and then
 * replays messages and their fates into people_; doubtful_ is derived last, from those counts. A
 * byte position in a file, written `id:bytes`, serves as a clock: a line can cancel what stands
 * before it in other files, in whatever order they turn up. TakeBack, Add, Decide and Settle don't
 * touch the counts themselves but write a small file and read it back. The free functions at the
 * beginning mostly get by with the first lines of the files.
 */
#include "campaign/Record.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/FolderLock.h"
#include "base/Paths.h"
#include "base/SharedRights.h"
#include "campaign/CampaignFiles.h"
#include "campaign/KnownComputers.h"
#include "campaign/RecordFile.h"
#include "shared/EachAtOnce.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <fstream>
#include <random>
#include <unistd.h>
#include <unordered_set>

namespace {

// The blank at the end belongs to it: a first line that begins with `sent 10 ` isn't taken for
// this form.
constexpr std::string_view firstWords = "sent 1 ";
constexpr const char *ListLetter = "list:"; // in the place of a letter
// Two numbers of 64 bits in hexadecimal digits, as Hex writes them; IsRecordId accepts no other
// length.
constexpr size_t idLength = 32;

// An empty text, or one of slashes alone, gives an empty text, for npos + 1 is 0.
std::string WithoutEndSlash(const std::string &folder) { return folder.substr(0, folder.find_last_not_of('/') + 1); }

// Leading zeros are kept, so that the result always has idLength small digits and passes
// IsRecordId.
std::string Hex(uint64_t one, uint64_t other) {
  // One more for the zero at the end.
  char text[idLength + 1];
  std::snprintf(text, sizeof text, "%016llx%016llx", static_cast<unsigned long long>(one),
                static_cast<unsigned long long>(other));
  return text;
}

// The caller gives the start value: two different ones make two digests of the same text, which
// together fill an id. Without the cast, bytes above 127 would count as negative numbers where
// char is signed, and computers could come to different ids.
uint64_t DigestOf(std::string_view text, uint64_t digest) { // FNV-1a
  for (const char c : text) digest = (digest ^ static_cast<unsigned char>(c)) * 1099511628211u;
  return digest;
}

/// Whoever took a file that can't be read for one that says nothing would write to its people again.
void Check(const std::ifstream &file, const std::string &path) {
  // Taken before anything else can change it. A file that doesn't exist is no error, it just says
  // nothing; a stream that broke without giving a reason counts as EIO.
  const int error = errno;
  if (file.bad() || (!file.is_open() && error != ENOENT)) throw EFileError(path, error ? error : EIO);
}

/// Its first line tells; empty while that isn't whole.
std::vector<std::string> HeadOf(const std::string &path) {
  // Check reads errno afterwards, and one left over from an earlier call would give a wrong
  // reason.
  errno = 0;
  std::ifstream file(path, std::ios::binary);
  char room[1000]; // a stranger's line may have no end
  file.getline(room, sizeof room);
  const std::string line = room;
  // getline fails on an empty file, and when 999 characters have passed without an end of line. A
  // file that couldn't be opened goes on to Check instead, which tells a missing one from one that
  // can't be read.
  if (file.fail() && !file.bad() && file.is_open()) return {};
  Check(file, path);
  // At eof the line has no end yet: its writer may still be at it, and half an id would be taken
  // for a whole one.
  if (!file || file.eof() || !line.starts_with(firstWords)) return {};
  std::vector<std::string> fields = StringToList(line.substr(firstWords.size()), ' ');
  // Copies are called like this, and whoever put a record among the campaigns chose it.
  const bool isId = !fields.empty() && fields[0].find_first_not_of("0123456789abcdef-") == std::string::npos;
  // The fields are id, computer, its start and letter, then any number of digests of the message.
  // Those who use the result may thus read head[0] to head[3] whenever it isn't empty, but must
  // check the size before head[4].
  return fields.size() >= 4 && isId ? fields : std::vector<std::string>();
}

/// By one of its digests.
bool IsOfMessage(const std::vector<std::string> &head, const std::vector<std::string> &message) {
  // Files that name no message, such as those that take something back, belong to none. The size
  // is checked first because head.begin() + 4 must not lie behind the end.
  return head.size() > 4 &&
         std::ranges::find_first_of(head.begin() + 4, head.end(), message.begin(), message.end()) != head.end();
}

/// Whatever they are called; locks are hidden, and some network drives let nobody read them.
std::vector<std::string> FilesOf(const std::string &folder) {
  // An empty name stands for a place that isn't in use, as RecordPlacesOf gives it without a
  // folder for own data.
  std::vector<std::string> files = folder.empty() ? std::vector<std::string>() : GetFiles(folder, "*");
  std::erase_if(files, [](const std::string &path) { return FileNameOf(path).starts_with('.'); });
  return files;
}

// Whole lines from the byte `from` on. Callers add the size of the result to their position, so a
// half line at the end is left out here and comes complete with a later look: with 100 bytes,
// `from` 60 and the last line end at byte 90, 31 bytes are returned and the next look begins at
// 91.
std::string ReadFrom(const std::string &path, size_t from) {
  constexpr int64_t longest = 500'000'000; // no send writes so much, whatever a stranger has put there
  if (FileSize(path) > longest) return "";
  errno = 0;
  std::ifstream file(path, std::ios::binary);
  Check(file, path);
  // Nothing is left to read when `from` lies at the end or behind it; without the max a negative
  // size would become a huge one.
  std::string text(static_cast<size_t>(std::max<int64_t>(FileSize(path) - static_cast<int64_t>(from), 0)), '\0');
  file.seekg(static_cast<std::streamoff>(from));
  file.read(text.data(), static_cast<std::streamsize>(text.size()));
  Check(file, path);
  // The file may have changed since its size was asked, so what was really read decides.
  text.resize(static_cast<size_t>(std::max<std::streamsize>(file.gcount(), 0)));
  text.resize(text.rfind('\n') + 1); // npos + 1 is 0
  return text;
}

/// One is the beginning of the other.
void AppendMissing(const std::string &from, const std::string &to) {
  // What `to` has already stays as it is, and only whole lines are added, so a copy never ends in
  // the middle of a line that is still being written.
  const std::string missing = ReadFrom(from, static_cast<size_t>(FileSize(to)));
  AppendToFile(to, missing);
}

/// Nobody brings back so old a state of a campaign, and goes on sending it.
bool IsOld(const std::string &path) {
  constexpr int64_t days = 92;
  // FileTime counts nanoseconds, time seconds; 92 days are 7,948,800 seconds.
  return FileTime(path) / 1'000'000'000 < std::time(nullptr) - days * 24 * 3600;
}

// Keys have a fixed length and one character between them, so nothing has to be searched for: the
// second begins at length + 1. The last needs no blank behind it, and a rest shorter than a key is
// left out. `take` gets a view into `keys`, which must outlive its use.
template <class TTake> void EachKey(std::string_view keys, const TTake &take) {
  constexpr size_t length = std::tuple_size_v<TKeyCounts::TKey>;
  for (size_t at = 0; at + length <= keys.size(); at += length + 1) take(keys.substr(at, length));
}

} // namespace

/// One that lasts has several files.
static std::string SendOf(const std::string &file) { return file.substr(file.find('-') + 1); }

// Where a record lies

bool IsRecordId(std::string_view id) {
  return id.size() == idLength && id.find_first_not_of("0123456789abcdef") == id.npos;
}

// A campaign without an id of its own gets one from its preferences and the name of its folder.
// Nothing is written for that: each computer that sees the same two texts comes to the same id by
// itself.
std::string RecordIdOf(const std::string &campaignFolder) {
  const std::string file = campaignFolder + CampaignFile::Id;
  // A file of 100 bytes or more can't be an id and isn't read at all.
  const std::string id = FileSize(file) < 100 ? Trim(ReadFileIfExists(file).value_or("")) : "";
  if (IsRecordId(id)) return id;
  const std::string known =
      TIni::FromFile(campaignFolder + CampaignFile::Preferences).ReadString("Others", "CampaignID") + "\n" +
      LastFolder(campaignFolder);
  // The same text from two start values, for one digest fills only half an id.
  return Hex(DigestOf(known, 14695981039346656037u), DigestOf(known, 1099511628211u));
}

std::string NewRecordId() {
  std::random_device random;
  // The device gives 32 bits at a time; widened first, else the shift would push them out.
  const auto number = [&] { return uint64_t{random()} << 32 | random(); };
  return Hex(number(), number());
}

// The shared place lies beside the campaign's folder, not in it, so it stays when that folder is
// deleted. The end slash has to go first, or FolderOf wouldn't step up to the parent. An empty Own
// means that no copies are kept.
TRecordPlaces RecordPlacesOf(const std::string &campaignFolder, const std::string &id, const std::string &ownData) {
  return {FolderOf(WithoutEndSlash(campaignFolder)) + RecordsFolder + "/" + id + "/",
          ownData.empty() ? "" : AddEndSlash(ownData) + "Sent/" + id + "/"};
}

int64_t SizeOfRecord(const TRecordPlaces &places) {
  int64_t size = 0;
  // A file that is gone by now may have a negative size, which must not lessen the sum.
  for (const std::string &path : FilesOf(places.Shared)) size += std::max<int64_t>(FileSize(path), 0);
  return size;
}

// In the form of a clock, such as `a1:200,b2:35`, but with the bare sizes: a half line at the end
// counts here, which it doesn't in Clock or KnownOfMessage.
std::string SizesOfRecord(const TRecordPlaces &places) {
  std::string sizes;
  for (const std::string &path : FilesOf(places.Shared))
    if (const std::vector<std::string> head = HeadOf(path); !head.empty())
      sizes += (sizes.empty() ? "" : ",") + head[0] + ":" + std::to_string(FileSize(path));
  return sizes;
}

std::set<std::string> ComputersOf(const std::string &folder) {
  std::set<std::string> computers;
  for (const std::string &path : FilesOf(folder))
    if (const std::vector<std::string> head = HeadOf(path); !head.empty()) computers.insert(head[1]);
  return computers;
}

// The message itself comes first, because head[4] is what LastMessageSentIn gives back, and once
// more at the end: 12 with the others 7 and 9 becomes `12 7 9 12`. Without any usable other it
// stands alone.
std::string MessageInWordings(const std::string &message, const std::vector<std::string> &others) {
  constexpr size_t longest = 20; // digits
  constexpr int most = 30;       // a longer line isn't read, nor are its people
  // With a blank before each, 30 numbers of 20 digits take 630 of the 999 characters that HeadOf
  // accepts.
  std::string wordings;
  int count = 0;
  for (const std::string &other : others) // a stranger's campaign may call anything so
    if (count < most && other != message && other.size() <= longest &&
        other.find_first_not_of("0123456789") == other.npos) {
      wordings += " " + other;
      ++count;
    }
  return wordings.empty() ? message : message + wordings + " " + message;
}

std::set<std::vector<std::string>> MessagesSentIn(const std::string &folder) {
  std::set<std::vector<std::string>> messages;
  for (const std::string &path : FilesOf(folder))
    if (const std::vector<std::string> head = HeadOf(path); head.size() > 4)
      messages.emplace(head.begin() + 4, head.end());
  return messages;
}

// Ids are compared as text, which puts them in order of time. An empty `among` admits every
// message. Without any send the id stays empty, reads as 0, and the result is empty whatever
// `since` is.
std::string LastMessageSentIn(const std::string &folder, int64_t since, const std::vector<std::string> &among) {
  std::pair<std::string, std::string> last; // their ids begin with the time
  for (const std::string &path : FilesOf(folder))
    if (const std::vector<std::string> head = HeadOf(path);
        head.size() > 4 && (among.empty() || IsOfMessage(head, among)))
      last = std::max(last, {head[0], head[4]});
  return std::strtoll(last.first.c_str(), nullptr, 16) < since ? "" : last.second; // up to the "-"
}

int64_t LastBegun(const TRecordPlaces &places) {
  int64_t last = 0;
  for (const std::string &path : FilesOf(places.Shared))
    if (const std::vector<std::string> head = HeadOf(path); !head.empty())
      last = std::max<int64_t>(last, std::strtoll(head[0].c_str(), nullptr, 16)); // up to the "-"
  return last;
}

// Looks into the record of every campaign in these folders. A folder stops at the first file that
// fits; the result keeps the order in which the folders were listed, whichever thread was done
// first.
std::vector<std::string> RecordsWithMessage(const std::vector<std::string> &campaignsFolders,
                                            const std::vector<std::string> &message) {
  constexpr size_t threads = 16; // on a share each waits for the server: they wait together
  std::vector<std::string> records;
  for (const std::string &campaigns : campaignsFolders)
    for (const TSubFolder &record : GetFolders(campaigns + RecordsFolder + "/"))
      records.push_back(campaigns + RecordsFolder + "/" + record.name + "/");
  // Not bool: a vector of bool packs several into one byte, and threads that write neighbouring
  // elements would spoil each other's.
  std::vector<char> isFound(records.size());
  EachAtOnce(records.size(), threads, [&](size_t i) {
    try {
      isFound[i] = std::ranges::any_of(FilesOf(records[i]),
                                       [&](const std::string &path) { return IsOfMessage(HeadOf(path), message); });
    } catch (const EFileError &) { // a colleague's, that this person may not read
    }
  });
  std::vector<std::string> found;
  for (size_t i = 0; i < records.size(); ++i)
    if (isFound[i]) found.push_back(std::move(records[i]));
  return found;
}

// Counts the bytes of whole lines, for which each file that fits is read to its end. A half line
// doesn't change the result, so two calls differ only when there is something new to take in.
std::string KnownOfMessage(const std::vector<std::string> &records, const std::vector<std::string> &message) {
  std::string known;
  for (const std::string &record : records)
    for (const std::string &path : FilesOf(record))
      if (const std::vector<std::string> head = HeadOf(path); IsOfMessage(head, message))
        known += (known.empty() ? "" : ",") + head[0] + ":" + std::to_string(ReadFrom(path, 0).size());
  return known;
}

/// What left in the same round as the latest send of the message: a round ends when everybody is included again, when somebody
/// writes another text, or with the letter, where that is known.
static std::vector<std::string> SentInRoundOf(const std::vector<std::string> &message, const std::string &folder) {
  std::map<std::string, std::vector<std::string>>
      sends;                       // their first lines, by the ids of the files, which begin with the time
  // They name no message; ends of a round stand there.
  std::vector<std::string> others; // files
  for (const std::string &path : FilesOf(folder))
    if (const std::vector<std::string> head = HeadOf(path); head.size() > 4) sends[head[0]] = head;
    else others.push_back(path);
  const auto isKnown = [&](const std::string &sent) { return std::ranges::find(message, sent) != message.end(); };
  // When every send here has only wordings that are known, nothing can be added, and the other
  // files needn't be read.
  if (std::ranges::all_of(
          sends, [&](const auto &send) { return std::all_of(send.second.begin() + 4, send.second.end(), isKnown); }))
    return {};
  // Only lines without keys end a round; a further blank means that certain people were taken
  // back. The comma in front lets `,a1:` be found as a whole id, not as the end of a longer one.
  std::vector<std::string> rounds; // the files that each end names
  for (const std::string &path : others)
    for (const std::string &line : StringToList(ReadFrom(path, 0), '\n'))
      if ((line.starts_with("= ") || line.starts_with("n ")) && line.find(' ', 2) == line.npos)
        rounds.push_back("," + line.substr(2));
  // One answer for each end: whether it names the file. Two files with the same answers lie
  // between the same ends. If one end names a, and the next a and b, then a has {yes, yes}, b {no,
  // yes} and a later c {no, no}: three rounds.
  const auto roundOf = [&](const std::string &file) {
    std::vector<bool> round;
    for (const std::string &files : rounds) round.push_back(files.find("," + file + ":") != files.npos);
    return round;
  };
  // The sends come in order of their ids, so the last one that fits overwrites those before it.
  std::vector<bool> latest;
  std::string letter;
  for (const auto &send : sends)
    if (IsOfMessage(send.second, message)) {
      latest = roundOf(send.first);
      letter = send.second[3];
    }
  const auto isLetter = [&](const std::string &id) { // else it wasn't followed
    return id != "-" && id != ListLetter;
  };
  std::set<std::string> found;
  // An unknown letter on either side separates nothing; two known ones have to be the same.
  for (const auto &[file, head] : sends)
    if (roundOf(file) == latest && (head[3] == letter || !isLetter(head[3]) || !isLetter(letter)))
      found.insert(head.begin() + 4, head.end());
  // Without what the caller knows already: WordingsOf goes on for as long as something is added.
  for (const std::string &known : message) found.erase(known);
  return {found.begin(), found.end()};
}

std::vector<std::string> WordingsOf(const std::vector<std::string> &campaignsFolders,
                                    std::vector<std::string> message) {
  // Each round looks for records again with all that was found so far. From {1}, a record with 1
  // and 2 gives 2, which leads to another record with 2 and 3; the third round adds nothing and
  // ends the loop.
  for (size_t known = 0; known < message.size();) { // a copy may have gone on with one of them
    known = message.size();
    for (const std::string &record : RecordsWithMessage(campaignsFolders, message))
      std::ranges::move(SentInRoundOf(message, record), std::back_inserter(message));
  }
  return message;
}

// Letters of known computers, from both places, in order of time. A file that lies in both counts
// once, for the map goes by its id; a letter that has several files comes several times.
std::vector<std::string> NotedLetters(const TRecordPlaces &places) {
  std::map<std::string, std::string> letters; // by the id of the file, which begins with the time
  std::map<std::string, bool> known;          // computers
  for (const std::string &folder : {places.Shared, places.Own})
    for (const std::string &path : FilesOf(folder)) {
      const std::vector<std::string> head = HeadOf(path);
      if (head.empty()) continue;
      // Each computer is looked up once, however many files it has.
      const auto [computer, isNew] = known.emplace(head[1], false);
      if (isNew) computer->second = IsKnownComputer(places, head[1]);
      if (computer->second) letters[head[0]] = head[3];
    }
  std::vector<std::string> inOrder;
  for (const auto &[id, letter] : letters) inOrder.push_back(letter);
  return inOrder;
}

bool HasSent(const TRecordPlaces &places, const std::string &letter) {
  const std::vector<std::string> letters = NotedLetters(places);
  return std::ranges::find(letters, letter) != letters.end();
}

// People

size_t TKeyCounts::IndexOf(std::string_view key) const {
  // Gives the place of the key, or the free one where it belongs; the caller tells them apart by
  // Key[0]. The table must not be empty, its size must be a power of two, and a free place must be
  // left, else the search wouldn't end; Expect sees to all three. The key needs at least 8
  // characters.
  const TEntries &entries = *entries_;
  uint64_t digits;
  std::memcpy(&digits, key.data(), sizeof digits);
  // All bits below the size: with 64 places, 63.
  const size_t mask = entries.size() - 1;
  // The first 8 characters are digits as text and differ in few of their bits. The multiplication
  // spreads them over the whole number, and the shift leaves out the low bits, which are mixed
  // least.
  size_t index = (digits * 0x9E3779B97F4A7C15u >> 20) & mask;
  while (entries[index].Key[0] && entries[index].Text() != key) index = (index + 1) & mask;
  return index;
}

const TKeyCounts::TEntry *TKeyCounts::Find(std::string_view key) const {
  // Both tests are needed before IndexOf, which reads 8 characters of the key and takes the size
  // minus one as its mask.
  if (entries_->empty() || key.size() != std::tuple_size_v<TKey>) return nullptr;
  const TEntry &entry = (*entries_)[IndexOf(key)];
  return entry.Key[0] ? &entry : nullptr;
}

void TKeyCounts::ForgetLetter() {
  // Since stays but means nothing while Letters is 0: CountLetter overwrites it, and LetterSince
  // doesn't give it out.
  for (TEntry &entry : Own()) entry.Letters = 0;
}

void TKeyCounts::Expect(size_t more) {
  // Doubles until at most half of the places are taken, which keeps searches short and leaves free
  // ones to end them. With 30 known and 10 more, 64 is less than 80, so 128 is taken.
  size_t size = std::max<size_t>(entries_->size(), 64);
  while (size < 2 * (count_ + more)) size *= 2;
  if (size == entries_->size()) return;
  // The new table has to be in place before the loop, because IndexOf searches entries_. Whoever
  // shares the old one keeps it.
  const std::shared_ptr<const TEntries> before = std::exchange(entries_, std::make_shared<TEntries>(size));
  for (const TEntry &entry : *before)
    if (entry.Key[0]) (*entries_)[IndexOf(entry.Text())] = entry;
}

// Finds the person or enters a new one with nothing counted. The key must have exactly the length
// of TKey. The reference holds until the next Add or Expect, which may move everybody.
TKeyCounts::TEntry &TKeyCounts::Add(std::string_view key) {
  Expect(1);
  TEntry &entry = Own()[IndexOf(key)];
  if (!entry.Key[0]) {
    std::ranges::copy(key, entry.Key.begin());
    ++count_;
  }
  return entry;
}

// Reading

constexpr int64_t patience = 300; // seconds until a tool has brought the next lines

// What has been read of one file, and where its latest message stands. Places are bytes from its
// beginning, so that they can be compared with a clock.
struct TRecord::TFile {
  std::vector<std::string> Head;  // id, computer, its start, letter, message
  // Stays when Read puts the files back to their beginning, so that Take can tell lines read a
  // second time from a file that has grown.
  size_t Known = 0;               // bytes at the end of the last look
  size_t Read = 0;                // bytes
  std::string Announced, Message; // keys with a blank behind each
  std::string OfLetter;           // those of the latest message whom the followed letter has reached by it
  size_t AnnouncedAt = 0, MessageAt = 0;
  std::string GivenUp; // those of the latest message of whom somebody has said meanwhile that it didn't reach them
  std::vector<std::pair<size_t, std::string>> Unanswered; // where each such message stands, and its keys
  // Messages that begin before this byte aren't in doubt any more.
  size_t DecidedUntil = 0;
  int32_t LeavesAt = 0;                    // the next message, where another machine sends it
  MessageFate Fate = MessageFate::Arrived; // of the latest message
  bool HasEnded = false;
  bool IsAwaited = false; // Doubt::Awaited
  bool IsOpen = false;    // its send has written, and not that it is done: others may say so of one that was killed
  bool IsAtWork = false;  // that doesn't wait for its turn
  bool HasGrown = false;  // since the first look
  std::chrono::steady_clock::time_point SeenAt{}; // when it was seen to have been written to
  int Reached = 0;
  // The one before is kept because the server may still refuse the last; then LastAt goes back to
  // it.
  std::optional<size_t> LastAt, LastButOneAt; // messages of a send that have reached somebody
  int64_t Time = 0;                           // seconds since 1970
  bool IsOfThisComputer() const { return Head.size() > 1 && Head[1] == ThisComputer(); }
  /// A letter is known by its id, by the digest of its message, or by a send.
  bool IsOf(const std::vector<std::string> &letter) const {
    // Head must be filled. An `e` or `d` line can create an entry for a file that wasn't found, so
    // callers who go through files_ ask for Read or Reached first.
    return std::ranges::find_first_of(Head.begin() + 3, Head.end(), letter.begin(), letter.end()) != Head.end() ||
           (Head.size() > 1 && (std::ranges::find(letter, Head[1]) != letter.end() ||
                                std::ranges::find(letter, SendOf(Head[0])) != letter.end()));
  }
  bool IsOfSend() const { return Head.size() > 4; }
  bool IsOfList() const { return Head.size() > 3 && Head[3] == ListLetter; } // it tells again what others have told
  // The digits before the `-` are the time; strtoll stops there.
  int64_t BegunAt() const { return std::strtoll(Head.at(0).c_str(), nullptr, 16); } // seconds since 1970
  int32_t Begun() const { return static_cast<int32_t>(BegunAt() / 60); }
  /// Tools that copy files give them the time of the copy. No program writes to one for long.
  int64_t LastWritten() const {
    // With a longer gap the time is that of a copy, and the beginning is the better answer: begun
    // at 1000, a time of 4600 holds, but 4601 gives 1000.
    constexpr int64_t longest = 3600;
    return Time > BegunAt() + longest ? BegunAt() : Time;
  }
  // False once the machine has been started anew: then lines may be missing that hadn't reached
  // the disk.
  bool IsOfThisStart() const { return IsOfThisComputer() && Head[2] == PresentStart(); }
  /// Until when its send may go on somewhere else, whatever the locks say: seconds since 1970. It writes every few seconds.
  int64_t AwaitedUntil() const {
    // 0 when there is nothing to wait for. Last written to at 1000, it is awaited until 1300. A
    // send of this computer isn't awaited, for here the lock tells whether it runs.
    const bool mayGoOn = IsOpen && !HasEnded && !IsOfThisComputer() && std::abs(std::time(nullptr) - Time) < patience;
    return mayGoOn ? Time + patience : 0;
  }
};

/// The same file in both places, perhaps under other names; the longer one holds.
struct TRecord::TSource {
  std::string Shared, Own;
  // The shared one when both are of the same size.
  const std::string &Longest() const { return FileSize(Own) > FileSize(Shared) ? Own : Shared; }
};

struct TRecord::TNews {
  // Text begins at File->Read, which Take moves on by its length, so each piece has to be taken
  // exactly once and in order.
  TFile *File;
  std::string Text;
};

// Files whose ids end with `ownSend` are passed over by Sources. It must not be empty, for every
// id ends with an empty text.
TRecord::TRecord(TRecordPlaces places, std::string ownSend)
    : places_(std::move(places)), ownSend_(std::move(ownSend)), files_(std::make_unique<TFiles>()) {}
// Looks at one message in all campaigns instead of at one campaign. There must be at least one
// folder. No copies are kept, since Own is empty, and the message is also the letter that is
// followed; the record `except` is left out.
TRecord::TRecord(std::vector<std::string> campaignsFolders, std::vector<std::string> message, const std::string &except)
    : places_{campaignsFolders.at(0) + RecordsFolder + "/" + except + "/", ""}, ownSend_("-"),
      campaigns_(std::move(campaignsFolders)), message_(std::move(message)), letter_(message_),
      files_(std::make_unique<TFiles>()) {}
TRecord::~TRecord() = default;

// The same question with nothing read yet: the next Read of the result begins at the first byte of
// every file.
std::shared_ptr<TRecord> TRecord::Anew() const {
  const auto record = std::make_shared<TRecord>(places_, ownSend_);
  record->letter_ = letter_;
  record->earlier_ = earlier_;
  return record;
}

/// On a share that takes a while: a twentieth of a send's time at most.
const std::vector<std::string> &TRecord::FoldersOfMessage() {
  const auto begun = std::chrono::steady_clock::now();
  if (begun < lookForFolders_) return folders_;
  folders_ = RecordsWithMessage(campaigns_, message_);
  std::erase(folders_, places_.Shared);
  const auto now = std::chrono::steady_clock::now();
  // A search of 2 seconds isn't repeated for 40; until then folders_ answers.
  lookForFolders_ = now + 20 * (now - begun);
  return folders_;
}

// Finds the files and brings together those with the same id, whatever they are called. Both
// places are looked through, or the folders of the message when this record is about one.
std::map<std::string, TRecord::TSource> TRecord::Sources() {
  std::map<std::string, TSource> sources;
  std::vector<std::pair<std::string, std::string TSource::*>> folders = {{places_.Shared, &TSource::Shared},
                                                                         {places_.Own, &TSource::Own}};
  if (!message_.empty()) {
    folders.clear();
    for (const std::string &folder : FoldersOfMessage()) folders.emplace_back(folder, &TSource::Shared);
  }
  for (const auto &[folder, place] : folders) {
    for (const std::string &path : FilesOf(folder)) {
      // First lines don't change, so each path is read once. While the line isn't whole the id
      // stays empty, and the next look tries again.
      std::string &id = ids_[path];
      if (id.empty())
        if (const std::vector<std::string> head = HeadOf(path); !head.empty()) {
          // A file without a message isn't another's: it may take back people of this one, and has
          // to be read.
          const bool isOther = !message_.empty() && head.size() > 4 && !IsOfMessage(head, message_);
          // With ownSend_ as its id the file is remembered as one to pass over, without being
          // opened again.
          id = isOther ? ownSend_ : head[0];
          if (!isOther) (*files_)[id].Head = head;
        }
      if (id.empty() || id.ends_with(ownSend_)) continue;
      // Of several copies in one place the longest holds, since the others are its beginning.
      std::string &known = sources[id].*place;
      if (known.empty() || FileSize(path) > FileSize(known)) known = path;
    }
  }
  return sources;
}

/// Not while somebody sends, who writes to both places.
void TRecord::KeepCopies(const std::map<std::string, TSource> &sources) const {
  // Makes both places equal: what is longer there is copied here, and the other way round. Old
  // files are neither fetched nor kept in the own place, once the shared one has as much.
  if (isSent_ || places_.Own.empty() || sources.empty()) return;
  try {
    ForcePath(places_.Own);
    const TFolderLock lock(places_.Own); // another program of this person may do the same
    for (const auto &[id, source] : sources) {
      const std::string name = id + RecordEnding;
      const int64_t own = FileSize(source.Own), shared = FileSize(source.Shared);
      // Without the test for age, an old file would be fetched here and deleted again by turns.
      if (own < shared && !IsOld(source.Shared))
        AppendMissing(source.Shared, source.Own.empty() ? places_.Own + name : source.Own);
      if (own == shared && IsOld(source.Own)) DeleteFile(source.Own);
      if (shared >= own) continue;
      MakeRecordFolder(places_);
      // The sizes above may be out of date once the lock is held; AppendMissing asks again, so
      // what a colleague has just brought back isn't added twice.
      const TFolderLock one(places_.Shared); // a colleague's program may bring back the same
      AppendMissing(source.Own, source.Shared.empty() ? places_.Shared + name : source.Shared);
    }
  } catch (const EFileError &) { // the next look tries again
  }
}

void TRecord::KeepCopies() {
  const auto isIn = [](const std::string &folder, const std::string &path) {
    return FileSize(folder + FileNameOf(path)) == FileSize(path);
  };
  const std::vector<std::string> shared = FilesOf(places_.Shared), own = FilesOf(places_.Own);
  // Compares names and sizes alone, so that nothing has to be opened when both places agree, as
  // they usually do for a campaign that rests. An old file may be missing in the own place, but
  // must not lie there.
  if (std::ranges::all_of(shared, [&](const auto &path) { return isIn(places_.Own, path) || IsOld(path); }) &&
      std::ranges::all_of(own, [&](const auto &path) { return isIn(places_.Shared, path) && !IsOld(path); }))
    return;
  // KeepCopies reads isSent_, which only a Read would have set otherwise.
  isSent_ = TSendRecord::IsInUse(places_);
  KeepCopies(Sources());
}

void KeepRecords(const std::string &campaignsFolder, const std::string &ownData) {
  const std::string records = campaignsFolder + RecordsFolder + "/", copies = AddEndSlash(ownData) + "Sent/";
  std::set<std::string> ids, lost;
  for (const TSubFolder &record : GetFolders(records)) ids.insert(record.name);
  // Copies without a shared folder: the record may have been deleted there.
  for (const TSubFolder &copy : GetFolders(copies))
    if (!ids.contains(copy.name)) lost.insert(copy.name);
  if (!lost.empty()) // or those of campaigns in another folder
    for (const TSubFolder &campaign : GetFolders(campaignsFolder)) try {
        // A lost record is brought back only when a campaign here has its id. That takes a look
        // into every campaign, which is saved when nothing is lost.
        if (const std::string id = RecordIdOf(campaignsFolder + campaign.name + "/"); lost.contains(id)) ids.insert(id);
      } catch (const EFileError &) { // a colleague's, that this person may not read
      }
  for (const std::string &id : ids) {
    try {
      if (IsRecordId(id)) TRecord(TRecordPlaces{records + id + "/", copies + id + "/"}).KeepCopies();
    } catch (const EFileError &) { // one that can't be read keeps no other from being copied
    }
  }
}

// Whether the newest file among this person's copies lies here too, with at least as many bytes. A
// folder of campaigns that was brought back from an earlier state fails this. Without any copy the
// answer is false.
bool HasLatestRecord(const std::string &campaignsFolder, const std::string &ownData) {
  std::string latest, record; // their names begin with the time
  for (const TSubFolder &copy : GetFolders(AddEndSlash(ownData) + "Sent/"))
    for (const std::string &path : FilesOf(AddEndSlash(ownData) + "Sent/" + copy.name + "/"))
      if (latest.empty() || FileNameOf(path) > FileNameOf(latest)) latest = path, record = copy.name;
  return !latest.empty() &&
         FileSize(campaignsFolder + RecordsFolder + "/" + record + "/" + FileNameOf(latest)) >= FileSize(latest);
}

std::vector<TRecord::TNews> TRecord::News(const std::map<std::string, TSource> &sources) {
  std::vector<TNews> news;
  for (const auto &[id, source] : sources) {
    TFile &file = (*files_)[id];
    const std::string &path = source.Longest();
    if (static_cast<size_t>(FileSize(path)) <= file.Read) continue;
    std::string text = ReadFrom(path, file.Read);
    // Something was written, but no whole line yet; file.Time stays, too, and the next look begins
    // at the same byte.
    if (text.empty()) continue;
    file.Time = FileTime(path) / 1'000'000'000;
    news.push_back({&file, std::move(text)});
  }
  return news;
}

bool TRecord::Read(Sender sender) {
  // Two steps up from the record. A campaign without a record is normal and says that nobody was
  // reached; on a drive that has gone away everything is missing, and must not be taken for that.
  const std::string campaigns = FolderOf(WithoutEndSlash(FolderOf(WithoutEndSlash(places_.Shared))));
  if (!DirectoryExists(campaigns)) throw EFileError(campaigns, ENOENT);
  const std::map<std::string, TSource> sources = Sources();
  // Only for Sender::Others is it asked whether somebody sends.
  const bool wasSent = std::exchange(isSent_, sender == Sender::Others && TSendRecord::IsInUse(places_));
  std::vector<TNews> news = News(sources);
  ++looks_;
  // Without new lines the result can still change: FindDoubtful depends on whether somebody sends,
  // and on whether the time for a silent send has run out.
  if (news.empty() && wasSent == isSent_ && (!awaitedUntil_ || std::time(nullptr) < awaitedUntil_)) return false;
  bool isOther = false;
  // First in all files, because a line in one may cancel messages in another that comes earlier or
  // later in the map.
  for (const TNews &each : news) isOther |= Learn(each.Text);
  if (isOther && std::ranges::any_of(*files_, [](const auto &file) { return file.second.Read > 0; })) {
    // Counts can't tell which message they came from, so everything is counted again from the
    // first byte. At the first look nothing has been counted yet, and this is skipped.
    people_ = {}; // what was counted may count no more
    letterCount_ = 0;
    for (auto &[id, file] : *files_)
      file = {.Head = file.Head, .Known = file.Known, .HasGrown = file.HasGrown, .SeenAt = file.SeenAt};
    news = News(sources);
    // Cleared because the same lines are learned again; People would otherwise hold each entry
    // twice.
    takenBack_ = {};
    ended_.clear();
    for (const TNews &each : news) Learn(each.Text);
  }
  for (const TNews &each : news) Take(each);
  // Also those of whom no message is known here: they are Freed, not Unknown.
  for (const auto &[key, clocks] : takenBack_.People) people_.Add(key).IsFreed = true;
  CountEarlier();
  if (sender == Sender::Others) KeepCopies(sources);
  // Last, because it needs to know who counts as reached.
  FindDoubtful();
  return hasNews_ = true;
}

// Of several positions for one file the furthest holds: `a:5` after `a:9` changes nothing. Parts
// without a colon, such as the `+` and `-` that TakeBack writes in front, are passed over.
static void ReadClock(std::string_view text, std::map<std::string, size_t, std::less<>> &clock) {
  for (const std::string &file : StringToList(text, ','))
    if (const size_t colon = file.find(':'); colon != file.npos) {
      size_t &known = clock[file.substr(0, colon)];
      known = std::max(known, static_cast<size_t>(converttoint(file.substr(colon + 1))));
    }
}

/// The lines that tell what counts no more, wherever it stands. True when there are any.
bool TRecord::Learn(std::string_view text, char kind) {
  bool hasLearned = false;
  // With the line end before it, the letter is found only at the beginning of a line. The first
  // line of the text has none, hence the separate test below.
  const std::string begin{'\n', kind, ' '};
  for (size_t at = text.starts_with(std::string_view(begin).substr(1)) ? 0 : text.find(begin); at != text.npos;
       at = text.find(begin, at + 1)) {
    // Skips the line end, the letter and the blank; at the start of the text there are just the
    // latter two.
    const std::string_view line = text.substr(text[at] == '\n' ? at + 3 : at + 2);
    const size_t end = std::min(line.find('\n'), line.size()), blank = std::min(line.find(' '), end);
    const std::string_view files = line.substr(0, blank);
    // No keys behind the clock: it holds for everybody.
    if (blank == end) {
      ReadClock(files, takenBack_.Everybody);
    } else {
      // One clock for all keys of the line, which may be thousands.
      const auto clock = std::make_shared<TClock>();
      ReadClock(files, *clock);
      const Why why = files.starts_with("+,") ? Why::MayGetItAgain : Why::NotReached;
      EachKey(line.substr(blank + 1, end - blank - 1), [&](std::string_view key) {
        takenBack_.People[std::string(key)].push_back({clock, why});
      });
    }
    hasLearned = true;
  }
  return hasLearned;
}

// A clock of 120 was written when 120 bytes had been read, so a message that begins at 119 is
// covered, and one at 120 came later and counts. A file the clock doesn't name isn't covered at
// all.
static bool Covers(const std::map<std::string, size_t, std::less<>> &clock, const std::string &file, size_t place) {
  const auto known = clock.find(file);
  return known != clock.end() && place < known->second;
}

/// Of this person alone. `fromLetter`: it didn't reach him at all.
bool TRecord::IsTakenBack(std::string_view key, size_t place, const TFile &file, bool fromLetter) const {
  // Saves making a string for each key where nobody was taken back.
  if (takenBack_.People.empty()) return false;
  const auto person = takenBack_.People.find(std::string(key));
  return person != takenBack_.People.end() &&
         std::ranges::any_of(person->second, [&](const TTakenBack::TPersonal &each) {
           return (!fromLetter || each.Reason == Why::NotReached) && Covers(*each.Until, file.Head[0], place);
         });
}

bool TRecord::Counts(std::string_view key, size_t place, const TFile &file) const {
  return !Covers(takenBack_.Everybody, file.Head[0], place) && !IsTakenBack(key, place, file);
}

// Counts the people of one message as reached from the start; Conclude takes them off again if the
// server refuses. file.Message keeps just those who were counted, so that the same ones are taken
// off.
void TRecord::TakeMessage(std::string_view keys, size_t place, TFile &file) {
  file.Message.clear();
  file.GivenUp.clear();
  file.MessageAt = place;
  file.OfLetter.clear();
  // Makes room once, not step by step while the keys are added.
  people_.Expect(keys.size() / std::tuple_size_v<TKeyCounts::TKey>);
  const bool isLetter = file.IsOf(letter_);
  // A `t` line holds for one message, so it is used up here. The minute can't lie before the
  // beginning of the file.
  const int32_t minute = std::max(file.Begun(), std::exchange(file.LeavesAt, 0));
  EachKey(keys, [&](std::string_view key) {
    // Somebody who may get the message again has still had this letter, so only those it didn't
    // reach are left out.
    if (isLetter && !IsTakenBack(key, place, file, true)) {
      CountLetter(key, minute);
      file.OfLetter.append(key).append(" ");
    }
    // When one message is looked at in all campaigns, lists and files without a message tell of
    // the letter but not of who was reached.
    if (!message_.empty() && (!file.IsOfSend() || file.IsOfList())) return;
    TKeyCounts::TEntry &entry = people_.Add(key);
    if (!Counts(key, place, file)) {
      entry.IsFreed = true;
      if (IsTakenBack(key, place, file, true)) file.GivenUp.append(key).append(" ");
      return;
    }
    // Stops at the highest number instead of starting again at 0, which would make the person look
    // unreached.
    if (entry.Times < UINT16_MAX) ++entry.Times;
    file.Message.append(key).append(" ");
    ++file.Reached;
  });
  if (file.IsOfSend() && !file.Message.empty()) file.LastButOneAt = std::exchange(file.LastAt, place);
}

// Applies the server's answer to the message before it. If it arrived after somebody had given its
// people up, they are taken again at the place of the answer: a message at 100 is covered by a
// clock of 150, but its `+` at 160 isn't, so they count.
void TRecord::Conclude(MessageFate fate, size_t place, TFile &file) {
  file.Fate = fate;
  // Whoever said so knew less than the server, whose answer came later.
  if (fate == MessageFate::Arrived && !file.GivenUp.empty()) TakeMessage(std::exchange(file.GivenUp, {}), place, file);
  if (fate == MessageFate::Unanswered) file.Unanswered.emplace_back(file.MessageAt, file.Message);
  if (fate != MessageFate::Refused) return;
  // The refused message can't be the last that reached somebody.
  if (file.IsOfSend() && !file.Message.empty()) file.LastAt = file.LastButOneAt;
  EachKey(file.Message, [&](std::string_view key) {
    --people_.Add(key).Times;
    --file.Reached;
  });
  // Somebody leaves letterCount_ when the last letter counted for him is taken off. CountEarlier
  // may enter him again.
  EachKey(file.OfLetter, [&](std::string_view key) { letterCount_ -= --people_.Add(key).Letters == 0; });
  // Emptied so that a second `-` line takes nobody off twice.
  file.Message.clear();
  file.OfLetter.clear();
}

// Whom one letter has reached

void TRecord::CountLetter(std::string_view key, int32_t minute) {
  // Since keeps the earliest minute, also when files are read in another order than they were
  // written.
  TKeyCounts::TEntry &entry = people_.Add(key);
  if (entry.Letters == 0) ++letterCount_;
  if (entry.Letters == 0 || minute < entry.Since) entry.Since = minute;
  if (entry.Letters < UINT16_MAX) ++entry.Letters;
}

// `any` may hold letters, digests, computers or sends, as IsOf compares them. A second record
// follows them and reads all files; this one then decides who still counts as reached, doubtful
// ones included.
std::vector<std::string> TRecord::WhoGot(const std::vector<std::string> &any) const {
  std::vector<std::string> keys;
  const auto hasReached = [&](const auto &file) { return file.second.Reached > 0 && file.second.IsOf(any); };
  // Saves reading everything when no file could give anybody.
  if (std::ranges::none_of(*files_, hasReached)) return keys;
  TRecord ofThese(places_);
  ofThese.letter_ = any;
  ofThese.Read();
  ofThese.EachOfLetter([&](std::string_view key) {
    if (StateOf(key) == State::Reached) keys.emplace_back(key);
  });
  return keys;
}

std::unordered_set<std::string> TRecord::WhoGotOthersThan(const std::vector<std::string> &message) const {
  std::vector<std::string> others;
  for (const auto &[id, file] : *files_)
    if (file.IsOfSend() && !IsOfMessage(file.Head, message)) others.push_back(file.Head[4]);
  const std::vector<std::string> these = WhoGot(message), those = WhoGot(others);
  std::unordered_set<std::string> gotOther(those.begin(), those.end());
  // Whoever had both isn't among those who got another one.
  for (const std::string &key : these) gotOther.erase(key);
  return gotOther;
}

std::vector<std::string> TRecord::WhoMayHaveGot(const std::vector<std::string> &message) const {
  // Whoever is known to have had only another message is left out. People stay in when no file
  // tells which message they got.
  const std::unordered_set<std::string> gotOther = WhoGotOthersThan(message);
  std::vector<std::string> people;
  Each(
      [&](std::string_view key) {
        if (!gotOther.contains(std::string(key))) people.emplace_back(key);
      },
      [](std::string_view) {});
  return people;
}

TRecord::TFromUnknown TRecord::WhoGetsItFromUnknown() const {
  std::vector<std::string> known, unknown, announced;
  for (const auto &[id, file] : *files_) {
    // Also a send that hasn't reached anybody yet matters, if it has announced people and not
    // ended.
    const bool isWaitedFor = !file.HasEnded && !file.Announced.empty();
    if (file.Head.empty() || (file.Reached == 0 && !isWaitedFor)) continue;
    const bool isKnown = IsKnownComputer(places_, file.Head[1]);
    (isKnown ? known : unknown).push_back(file.Head[1]);
    if (!isKnown && isWaitedFor)
      EachKey(file.Announced, [&](std::string_view key) {
        if (doubtful_.contains(key)) announced.emplace_back(key);
      });
  }
  if (unknown.empty() || places_.Own.empty()) return {};
  const std::vector<std::string> fromKnown = WhoGot(known);
  std::unordered_set<std::string> told(fromKnown.begin(), fromKnown.end());
  // Passes on those who haven't been told yet and notes them, so that nobody comes twice. It
  // begins with those known computers have reached, which makes the order below matter: reached
  // first, then announced.
  const auto others = [&](std::vector<std::string> keys) {
    std::erase_if(keys, [&](const std::string &key) { return !told.insert(key).second; });
    return keys;
  };
  std::vector<std::string> reached = others(WhoGot(unknown));
  return {std::move(reached), others(std::move(announced))};
}

// True when an `f` line covers the last message that reached somebody in every file; also when
// there is no such message.
bool TRecord::HasSendEnded() const {
  return std::ranges::none_of(*files_, [this](const auto &file) {
    return file.second.LastAt && !Covers(ended_, file.first, *file.second.LastAt);
  });
}

bool TRecord::IsRestSent(int64_t since) const {
  bool isSent = false;
  for (const auto &[id, file] : *files_) {
    if (!file.IsOfSend() || file.IsOfList()) continue;
    // A send that reached nobody is measured by its last announcement, or by byte 0, so an `f`
    // line must at least name it.
    if (!Covers(ended_, id, file.LastAt.value_or(file.AnnouncedAt))) return false;
    // One send has to be recent, have reached somebody and come from another computer; without
    // that the answer is false even when all have ended.
    isSent |= file.BegunAt() >= since && file.Reached > 0 && !file.IsOfThisComputer();
  }
  return isSent;
}

// Since holds an old value while Letters is 0, so that is asked first.
std::optional<int32_t> TRecord::LetterSince(const TKeyCounts &people, std::string_view key) {
  const TKeyCounts::TEntry *entry = people.Find(key);
  return entry && entry->Letters ? std::optional(entry->Since) : std::nullopt;
}

// Changes which letter is counted. Letters are counted while files are read, so a letter that some
// file has needs everything read again.
void TRecord::Follow(std::vector<std::string> letter) {
  if (letter.empty()) letter.emplace_back("-");
  if (letter == letter_) return;
  if (letter_.front() != "-") earlier_.clear(); // else it only gets its id now
  const auto isKnown = [&](const auto &file) { return file.second.Read > 0 && file.second.IsOf(letter); };
  if (std::ranges::none_of(*files_, isKnown)) { // nobody has it yet
    letter_ = letter;
    letterCount_ = 0;
    people_.ForgetLetter();
    return CountEarlier();
  }
  TRecord anew(places_); // until that has read everything, this one still knows who was reached
  anew.letter_ = letter;
  anew.earlier_ = earlier_;
  // When this throws, nothing here has changed yet.
  anew.Read();
  letter_ = letter;
  letterCount_ = anew.letterCount_;
  isSent_ = anew.isSent_;
  hasNews_ = true;
  // Positions, counts and take-backs belong together and are exchanged together; with the old
  // positions the new counts would get some lines twice or not at all.
  ids_.swap(anew.ids_);
  files_.swap(anew.files_);
  std::swap(takenBack_, anew.takenBack_);
  ended_.swap(anew.ended_);
  std::swap(people_, anew.people_);
  doubtful_.swap(anew.doubtful_);
}

// Takes the `r` lines of another campaign as if they took people back here. This changes no count
// that has been made, so it has to come before the messages are read.
void TRecord::LeaveOutRepeated(const TRecordPlaces &campaign) {
  for (const std::string &path : FilesOf(campaign.Shared)) Learn(ReadFrom(path, 0), 'r');
}

void TRecord::AddEarlier(std::vector<TLetterPerson> people) {
  earlier_ = std::move(people);
  CountEarlier();
}

void TRecord::CountEarlier() {
  // Skips whoever has a letter already, so it can be called after each look without counting
  // anybody twice.
  for (const auto &[key, minute] : earlier_)
    if (const std::string_view text(key.data(), key.size()); !LetterSince(text)) CountLetter(text, minute);
}

void TRecord::ForgetLetter() {
  letter_ = {"-"};
  letterCount_ = 0;
  earlier_.clear();
  people_.ForgetLetter();
}

void TRecord::Take(const TNews &news) {
  TFile &file = *news.File;
  const std::string_view text = news.Text;
  for (size_t from = 0, end; (end = text.find('\n', from)) != text.npos; from = end + 1) {
    // Without the letter and its blank. A line of one letter has an empty rest; the min keeps
    // substr from throwing.
    const std::string_view line = text.substr(from, end - from), rest = line.substr(std::min<size_t>(2, line.size()));
    // Each of these shows that the send goes on. After `w` it waits for its turn, after the others
    // it is at work.
    if (line == "w" || line == "p" || line.starts_with("a ") || line.starts_with("? ")) {
      file.IsOpen = file.IsOfSend();
      file.IsAtWork = line != "w";
    }
    switch (line.empty() ? ' ' : line[0]) {
    case 'a':
      file.Announced = rest;
      // file.Read moves on only after the loop, so this sum is a place in the whole file and not
      // in the new piece.
      file.AnnouncedAt = file.Read + from;
      // While nobody knew what became of them they counted as reached, and lists that were saved then say so.
      EachKey(rest, [&](std::string_view key) { people_.Add(key).IsFreed = true; });
      break;
    case 't': file.LeavesAt = static_cast<int32_t>(converttoint(rest)); break;
    // Counts as reached until an answer comes, and stays so when none does.
    case '?':
      TakeMessage(rest, file.Read + from, file);
      file.Fate = MessageFate::OnItsWay;
      break;
    case '+':
    case '-':
    case '!': Conclude(static_cast<MessageFate>(line[0]), file.Read + from, file); break;
    case 'e':
      (*files_)[std::string(rest)].HasEnded = true;
      // Another program of the same computer may write this line for a send that was killed. Then
      // HasEnded is set but IsOpen stays, and WhoIsAhead can tell the two cases apart.
      if (rest == file.Head[0]) file.IsOpen = false;
      break;
    // `d id:bytes` settles the doubts up to that byte, `d id` those of the whole file. The larger
    // value holds, in whatever order such lines are read.
    case 'd': {
      const size_t colon = std::min(rest.find(':'), rest.size());
      size_t &until = (*files_)[std::string(rest.substr(0, colon))].DecidedUntil;
      until =
          colon < rest.size() ? std::max(until, static_cast<size_t>(converttoint(rest.substr(colon + 1)))) : SIZE_MAX;
      break;
    }
    case 'f': ReadClock(rest, ended_); break;
    default: break;
    }
  }
  file.Read += text.size();
  constexpr int64_t wrongClock = 3600; // seconds
  // After a second reading from the first byte file.Read is no larger than before, so the file
  // doesn't pass for one that has grown.
  const size_t known = std::exchange(file.Known, file.Read);
  const int64_t age = std::time(nullptr) - file.Time;
  // One that has come since the first look goes on, too, unless a tool brings it from last week.
  const bool hasGrown = known ? file.Read > known : looks_ > 1 && age < patience;
  file.HasGrown |= hasGrown;
  // A file seen for the first time counts as just written to when its time is within an hour of
  // now, which allows for clocks that differ.
  if (hasGrown || (!known && std::abs(age) < wrongClock)) file.SeenAt = std::chrono::steady_clock::now();
}

TRecord::Ahead TRecord::WhoIsAhead(const std::string &own, bool isAtWork, std::chrono::seconds patience) const {
  Ahead ahead = Ahead::Nobody;
  const auto now = std::chrono::steady_clock::now();
  for (const auto &[id, file] : *files_) {
    const bool wasKilled = file.HasEnded && !file.HasGrown; // its own computer says so
    // Silent for longer than `patience`, measured by the clock of this computer since it saw the
    // file grow, not by times of files.
    if (!file.IsOpen || wasKilled || now >= file.SeenAt + patience) continue;
    const bool isBefore = SendOf(id) < own;
    // Who is at work already gives way only to an earlier send that has been seen working. Who
    // still waits lets everybody go first who began earlier or is at work.
    if (isAtWork ? isBefore && file.IsAtWork && file.HasGrown : isBefore || file.IsAtWork)
      ahead = std::max(ahead, file.HasGrown ? Ahead::Somebody : Ahead::Perhaps);
  }
  return ahead;
}

TRecord::State TRecord::StateOf(std::string_view key) const {
  const TKeyCounts::TEntry *entry = people_.Find(key);
  // Doubt counts as reached, so that nobody is written to a second time by mistake.
  if ((entry && entry->Times > 0) || doubtful_.contains(key)) return State::Reached;
  return entry && entry->IsFreed ? State::Freed : State::Unknown;
}

std::vector<std::string> TRecord::ReachedTwice() const {
  std::vector<std::string> keys;
  people_.Each([&](const TKeyCounts::TEntry &entry) {
    if (entry.Times > 1) keys.emplace_back(entry.Text());
  });
  return keys;
}

// Who is in doubt

void TRecord::FindDoubtful() {
  doubtful_.clear();
  awaitedUntil_ = 0;
  // The one who sends knows the answers that are still missing here.
  if (isSent_) return;
  for (auto &known : *files_) {
    auto &file = known.second;
    // An `e` or `d` line has named it, but the file itself wasn't found.
    if (file.Head.empty()) continue;
    const auto hasReached = [&](std::string_view key) {
      const TKeyCounts::TEntry *entry = people_.Find(key);
      return entry && entry->Times > 0;
    };
    const int64_t until = file.AwaitedUntil();
    // The latest of all times; after it Read goes through this again even without new lines.
    awaitedUntil_ = std::max(awaitedUntil_, until);
    file.IsAwaited = until > 0;
    const auto doubt = [&](size_t place, std::string_view keys) {
      // Somebody has decided about what stands before that byte. Whoever was taken back since
      // isn't reached any more and drops out through hasReached.
      if (place >= file.DecidedUntil)
        EachKey(keys, [&](std::string_view key) {
          if (hasReached(key)) doubtful_.emplace(key, file.IsAwaited ? Doubt::Awaited : Doubt::Nobodys);
        });
    };
    for (const auto &[place, keys] : file.Unanswered) doubt(place, keys);
    if (file.Fate == MessageFate::OnItsWay) doubt(file.MessageAt, file.Message);
    // While the machine has run on, no line was lost: whoever was announced without a message
    // wasn't written to.
    if (file.HasEnded || file.IsOfThisStart()) continue;
    // After a restart, lines about some of these may never have reached the disk. People with a
    // counted message are certain, and the rest is in doubt until it is taken back or decided.
    EachKey(file.Announced, [&](std::string_view key) {
      if (!hasReached(key) && Counts(key, file.AnnouncedAt, file))
        doubtful_.emplace(key, file.IsAwaited            ? Doubt::Awaited
                               : file.IsOfThisComputer() ? Doubt::Nobodys
                                                         : Doubt::Elsewhere);
    });
  }
}

std::vector<std::string> TRecord::Doubtful(Doubt whose) const {
  std::vector<std::string> keys;
  for (const auto &[key, doubt] : doubtful_)
    if (doubt == whose) keys.push_back(key);
  return keys;
}

// Writes down the end of sends of this computer that stopped without saying so, and tells for each
// how many it had reached and when it last wrote.
std::vector<TRecord::TInterrupted> TRecord::Settle() {
  std::map<std::string, TInterrupted> interrupted; // by their sends
  std::string lines;
  for (const auto &[id, file] : *files_) {
    if (isSent_ || file.HasEnded || !file.IsOfThisComputer()) continue;
    // Creates the entry even when nobody is in doubt, so that the send is reported.
    interrupted[SendOf(id)];
    std::string doubtful; // from now on as if the server hadn't answered
    if (!file.IsOfThisStart())
      EachKey(file.Announced, [&](std::string_view key) {
        const TKeyCounts::TEntry *entry = people_.Find(key);
        // Those with a message have their doubt in the file of the send; repeating it would count
        // them twice.
        if (doubtful_.contains(key) && (!entry || !entry->Times)) doubtful.append(" ").append(key);
      });
    if (!doubtful.empty()) lines += "?" + doubtful + "\n!\n";
    lines += "e " + id + "\n";
  }
  std::vector<TInterrupted> inOrder;
  for (auto &[send, told] : interrupted) {
    // Adds up all files of the send, also those that had ended properly.
    for (const auto &[id, file] : *files_)
      if (SendOf(id) == send) told = {told.Reached + file.Reached, std::max(told.Time, file.LastWritten())};
    inOrder.push_back(told);
  }
  // After the sums, because Write reads again and changes the files they are taken from.
  if (!lines.empty()) Write(lines, letter_.front());
  return inOrder;
}

// Settles those whom nobody else can tell about; awaited ones and those of other computers stay in
// doubt.
void TRecord::Decide(bool areReached) {
  const std::vector<std::string> keys = Doubtful(Doubt::Nobodys);
  if (!areReached && !keys.empty()) TakeBack(keys);
  std::string lines, reached; // whom only an announcement names
  for (const std::string &key : keys)
    if (const TKeyCounts::TEntry *entry = people_.Find(key); areReached && (!entry || !entry->Times))
      reached += " " + key;
  if (!reached.empty()) lines = "?" + reached + "\n+\n";
  // Up to the byte read so far, and only for files with a question left. What such a file says
  // later can be doubted again.
  for (const auto &[id, file] : *files_)
    if (!file.IsAwaited && file.DecidedUntil < file.Read &&
        (!file.Unanswered.empty() || file.Fate == MessageFate::OnItsWay))
      lines += "d " + id + ":" + std::to_string(file.Read) + "\n";
  if (!lines.empty()) Write(lines, letter_.front());
}

// Adding

std::string TRecord::Clock() const {
  // How far each file has been read, such as `a1:200,b2:35`. Files without a line yet are left
  // out, since nothing of them could be covered.
  std::string clock;
  for (const auto &[id, file] : *files_)
    if (file.Read > 0) clock += (clock.empty() ? "" : ",") + id + ":" + std::to_string(file.Read);
  return clock;
}

void TRecord::Write(const std::string &lines, const std::string &letter, const std::string &message) {
  {
    // The braces close the file before Read looks for it. Its last line says that it has ended, so
    // nobody waits for it.
    TRecordFile file({places_.Shared, ""}, letter, message); // the copy comes with the next look
    file.Write(lines + "e " + file.Id() + "\n", true);
  }
  Read();
}

void TRecord::TakeBack(std::span<const std::string> keys, Why why) {
  // Taken first, so the line covers just what this record knew: a message that another computer
  // writes later still counts.
  const std::string clock = Clock();
  if (keys.empty()) return;
  // `= a1:200 K1 K2` says that it didn't reach the two, `= +,a1:200 K1 K2` that they may have it
  // again. When nothing has been read, `-` holds the place of the clock: it covers no message, but
  // the people count as freed.
  std::string line = (why == Why::MayGetItAgain ? "= +," : "= ") + (clock.empty() ? "-" : clock);
  for (const std::string &key : keys) line += " " + key;
  Write(line + "\n");
}

void TRecord::TakeBackAll() {
  // Without keys the line holds for everybody. When nothing has been read there is nobody to take
  // back, and no file is written.
  if (const std::string clock = Clock(); !clock.empty()) Write("= " + clock + "\n");
}

void TRecord::BeginMessage() {
  // Takes nobody back: Take passes over the line, and SentInRoundOf finds in it where a round
  // ends.
  if (const std::string clock = Clock(); !clock.empty()) Write("n " + clock + "\n");
}

void TRecord::Add(std::span<const std::string> keys, bool byLetter, const std::string &message) {
  if (keys.empty()) return;
  std::string line = "?";
  for (const std::string &key : keys) line += " " + key;
  // Question and answer in one go, so these people are reached and never in doubt. With ListLetter
  // in the head the file tells again what a list says, and isn't counted for the letter.
  Write(line + "\n+\n", byLetter ? letter_.front() : ListLetter, message);
}
