// What has happened to one campaign: whom its messages have reached. It is only ever added to, each program in files that
// it alone writes (RecordFile.h), and read as the sum of all files, in any order. So no old copy of a list, no late file and
// no second program can make somebody forgotten, who would then get the message again.
//
// A campaign has an id from its making, in the file CampaignFile::Id. Copies of its folder, archives and a version that is
// kept beside a colleague's have the same: they write to the same people. The files lie beside the campaign, in
// "../.sent/<id>/", whatever they are called; the data of each person keep a copy of all that were written while his program
// ran (KeepRecords), which brings back what the shared folder has lost.
//
// People are known by the keys of their addresses (KeyOfAddress). A file, a line each; an unfinished last one doesn't count:
//
//   sent 1 <id of the file> <computer> <its present start> <letter> <message> <other wordings>
//                        the letter's id at the online service, or "-"; a digest of what people read, which only sends name.
//                        The id of the file is the time in hexadecimal, "-" and the id of the send, which may have several
//                        files. The other wordings are digests of what the originals of a copy have sent, and the message once
//                        more, where earlier versions look for it. In the place of a letter may stand a note of
//                        workspace/SentFromHere.cpp, such as "gone:...", or of routing/NotedSessions.h
//   a KEY KEY...         they get the next messages, in the place of those announced before
//   w                    the send waits until it is its turn
//   p                    it goes on, though it may write to nobody just now
//   ? KEY KEY...         a message is about to reach them
//   t <minutes>          the next message leaves only then, by the platform: minutes since 1970
//   + or - or !          what became of that message, see MessageFate
//   e <file>             the program of that file is done: whom it announced and didn't write to hasn't got anything
//   d <file>:<bytes>     a person has decided about those whom that file left in doubt up to there; without a number, about all
//   = <file>:<bytes>,<file>:<bytes>... KEY KEY...   what these files say up to there counts no more for these people; for
//                                                   everybody without a key. "+," before the files: the letter did reach
//                                                   them, but they may get it again. A send that a person wants to reach
//                                                   whoever has its message from other campaigns names their files
//   r <file>:<bytes>,<file>:<bytes>... KEY KEY...   a person wants these to get the message from this campaign, though files of
//                                                   others say up to there that they have it
//   f <file>:<bytes>,<file>:<bytes>...   a send has come to the end of its list: nobody waits for the rest of what these
//                                        files tell up to there
//   n <file>:<bytes>,<file>:<bytes>...   what is sent next says something else than what these files have sent up to there
#pragma once
#include <array>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

/// What became of a message.
enum class MessageFate : char {
  OnItsWay = '?',   // after the end of its program: nobody knows
  Arrived = '+',    // the server has it
  Refused = '-',    // the server hasn't: its people weren't reached
  Unanswered = '!', // the server may have it, and will never tell
};

inline constexpr const char *RecordsFolder = ".sent"; // beside the campaigns

struct TRecordPlaces {
  std::string Shared; // the folder of the files
  std::string Own;    // that of their copies; empty: none are kept
};
/// The id of the campaign in the folder. One of before there were ids has its own, the same on each computer.
std::string RecordIdOf(const std::string &campaignFolder);
std::string NewRecordId();
/// It is one by its form, and leads nowhere else.
bool IsRecordId(std::string_view id);
/// `ownData`: where the person's data lie; empty for a look that leaves nothing behind.
TRecordPlaces RecordPlacesOf(const std::string &campaignFolder, const std::string &id, const std::string &ownData = {});
/// Another one once something was added. Throws EFileError.
int64_t SizeOfRecord(const TRecordPlaces &places);
/// As the lines name all files with their present sizes. Throws EFileError.
std::string SizesOfRecord(const TRecordPlaces &places);
/// Who has added to it: as they stand in its files.
std::set<std::string> ComputersOf(const std::string &folder);
/// As the first line of a file names it; `others`: by their digests, the wordings that the campaign was copied from.
std::string MessageInWordings(const std::string &message, const std::vector<std::string> &others);
/// The messages that were sent: of each the digests of its wordings.
std::set<std::vector<std::string>> MessagesSentIn(const std::string &folder);
/// The latest of them; empty without one. `since`: seconds since 1970; `among`: only wordings of the message with these digests.
std::string LastMessageSentIn(const std::string &folder, int64_t since = 0, const std::vector<std::string> &among = {});
/// When a program last began to add to it, by its own clock: seconds since 1970. Throws EFileError.
int64_t LastBegun(const TRecordPlaces &places);
/// Of all campaigns in these folders that this message was sent with, by one of its digests: the folders of their records.
std::vector<std::string> RecordsWithMessage(const std::vector<std::string> &campaignsFolders,
                                            const std::vector<std::string> &message);
/// How much these records tell of that message by now: as the lines name their files. Throws EFileError.
std::string KnownOfMessage(const std::vector<std::string> &records, const std::vector<std::string> &message);
/// That message in all wordings: whoever corrects it between two sends, and includes nobody again, goes on with one message.
/// Throws EFileError.
std::vector<std::string> WordingsOf(const std::vector<std::string> &campaignsFolders, std::vector<std::string> message);
/// A known computer (KnownComputers.h) has sent the letter of that id at the online service.
bool HasSent(const TRecordPlaces &places, const std::string &letter);

/// The latest that the person has a copy of lies there, too: it is the folder of his campaigns, and no old copy of it.
bool HasLatestRecord(const std::string &campaignsFolder, const std::string &ownData);
/// What stands in only one of the two places, of all campaigns in the folder, comes to the other: an old copy of a shared folder
/// may return while the one who has sent isn't there. To be called again and again, on any thread.
void KeepRecords(const std::string &campaignsFolder, const std::string &ownData);

/// Counts of people. Keys are digests: their letters say where in the table they stand.
class TKeyCounts {
public:
  using TKey = std::array<char, 22>;
  struct TEntry {
    TKey Key{};
    uint16_t Times = 0;   // messages that have reached the person
    uint16_t Letters = 0; // those of the letter that is followed (TRecord::Follow), whether or not he may get it again
    bool IsFreed = false; // something that was said of him, or thought, counts no more
    int32_t Since = 0;    // when that letter first left for him, in minutes since 1970
    std::string_view Text() const { return {Key.data(), Key.size()}; }
  };
  /// Null for a key that isn't there.
  const TEntry *Find(std::string_view key) const;
  /// Throws ETovarelle for what is no key.
  TEntry &Add(std::string_view key);
  void Expect(size_t more);
  void ForgetLetter();
  template <class TTake> void Each(const TTake &take) const {
    for (const TEntry &entry : *entries_)
      if (entry.Key[0]) take(entry);
  }

private:
  size_t IndexOf(std::string_view key) const;
  using TEntries = std::vector<TEntry>; // as many as a power of two
  TEntries &Own() {
    if (entries_.use_count() > 1) entries_ = std::make_shared<TEntries>(*entries_);
    return *entries_;
  }
  std::shared_ptr<TEntries> entries_ =
      std::make_shared<TEntries>(); // copies share them until one changes: there may be a million
  size_t count_ = 0;
};

/// Somebody whom a letter has reached, and when: minutes since 1970.
struct TLetterPerson {
  TKeyCounts::TKey Key{};
  int32_t Minute = 0;
};

class TRecord {
public:
  /// `ownSend`: the id of one that needs to hear only of the others.
  explicit TRecord(TRecordPlaces places, std::string ownSend = "-");
  /// Of all sends of one message, by whichever campaigns of these folders, but for the campaign `except` of the first. It follows
  /// that message: by the digests of its wordings.
  TRecord(std::vector<std::string> campaignsFolders, std::vector<std::string> message, const std::string &except = "-");
  ~TRecord();
  TRecord(const TRecord &) = delete;
  TRecord &operator=(const TRecord &) = delete;
  /// Another one of the same files that follows the same letter, and has read nothing yet: for work on another thread.
  std::shared_ptr<TRecord> Anew() const;

  /// Of the people of one letter more is known from now on: a campaign is used for many. `letter` is its id at the online
  /// service, or several where one was continued in a copy of the campaign; none for those that aren't followed. The id
  /// of a send (TSendRecord) stands for what it has sent.
  /// Throws EFileError.
  void Follow(std::vector<std::string> letter);
  /// People whom that letter has reached. That some of them may get it again takes nothing back.
  int LetterCount() const { return letterCount_; }
  /// When it first left for the person, in minutes since 1970; none for others.
  std::optional<int32_t> LetterSince(std::string_view key) const { return LetterSince(people_, key); }
  static std::optional<int32_t> LetterSince(const TKeyCounts &people, std::string_view key);
  /// How many messages of it have left for the person.
  int LettersTo(std::string_view key) const {
    const TKeyCounts::TEntry *entry = people_.Find(key);
    return entry ? entry->Letters : 0;
  }
  template <class TTake> void EachOfLetter(const TTake &take) const {
    people_.Each([&](const TKeyCounts::TEntry &entry) {
      if (entry.Letters > 0) take(entry.Text());
    });
  }
  /// Those who count as reached and have got a letter or message of these, or anything from these computers: keys. Throws
  /// EFileError.
  std::vector<std::string> WhoGot(const std::vector<std::string> &any) const;
  /// Those who count as reached, and are only known to have got other messages. Throws EFileError.
  std::unordered_set<std::string> WhoGotOthersThan(const std::vector<std::string> &message) const;
  /// All others who count as reached. Throws EFileError.
  std::vector<std::string> WhoMayHaveGot(const std::vector<std::string> &message) const;
  /// Whom only computers have reached, or may write to, that are unknown here (KnownComputers.h).
  struct TFromUnknown {
    std::vector<std::string> Reached, Announced;
  };
  TFromUnknown WhoGetsItFromUnknown() const;
  /// The latest send came to the end of its list, or there was none here: whoever isn't reached was refused, or has come since.
  bool HasSendEnded() const;
  /// Another computer has sent since then, to the end of the list, and no send was cut off later, not even before its first
  /// message. `since`: seconds since 1970.
  bool IsRestSent(int64_t since) const;
  /// For who asks on another thread.
  std::shared_ptr<const TKeyCounts> CopyPeople() const { return std::make_shared<TKeyCounts>(people_); }
  /// Before the first look: what a person knew who has let that campaign repeat the letter doesn't count. Throws EFileError.
  void LeaveOutRepeated(const TRecordPlaces &campaign);
  /// The letter went to these before there were records, or where this one isn't known.
  void AddEarlier(std::vector<TLetterPerson> people);
  /// What comes next is another letter.
  void ForgetLetter();

  /// Takes in what was added since. True for news. Throws EFileError while the campaigns folder is away.
  enum class Sender { Others, This }; // who may be sending the campaign now
  bool Read(Sender sender = Sender::Others);
  /// The copies alone, without a look at the people. Throws EFileError.
  void KeepCopies();
  /// True when something is known that wasn't at the last call.
  bool HasNews() { return std::exchange(hasNews_, false); }

  enum class State {
    Unknown,
    Reached,
    Freed // was reached, or was thought to be, and may get the message again
  };
  State StateOf(std::string_view key) const;
  /// Some message has left for the person, who may not get it again.
  bool HasReached(std::string_view key) const {
    const TKeyCounts::TEntry *entry = people_.Find(key);
    return entry && entry->Times > 0;
  }
  /// Nobody wanted that: two computers were sending side by side, and neither saw the other's files. Keys.
  std::vector<std::string> ReachedTwice() const;
  /// take(key) for each who counts as reached, take(key) of the second for each who is free again.
  template <class TReached, class TFreed> void Each(const TReached &reached, const TFreed &freed) const {
    people_.Each([&](const TKeyCounts::TEntry &entry) {
      if (entry.Times > 0) reached(entry.Text());
      else if (entry.IsFreed && !doubtful_.contains(entry.Text())) freed(entry.Text());
    });
    for (const auto &[key, doubt] : doubtful_)
      if (const TKeyCounts::TEntry *entry = people_.Find(key); !entry || !entry->Times) reached(std::string_view(key));
  }

  /// Who may have got the message or not, since their program or its machine ended just then, or the server never answered.
  /// They count as reached. Empty while somebody sends.
  enum class Doubt {
    Nobodys,   // a person may decide
    Elsewhere, // the computer that was sending will know when its program starts again
    Awaited    // it wrote a moment ago: where a tool copies the folder, it may be sending still
  };
  std::vector<std::string> Doubtful(Doubt whose) const;
  bool HasDoubtful() const { return !doubtful_.empty(); }

  // Some shares keep locks to one computer, and tools copy none: there only the files tell that somebody is sending.
  enum class Ahead {
    Nobody,
    Perhaps, // it wrote lately by the clock of its computer, and may have been killed
    Somebody // it has been seen to go on
  };
  /// Whether the send `own` has to wait. As long as that waits itself: for all that are at work, and for those that wait and began
  /// before it. Once it is at work: for one that began before and is at work as well, since neither saw the other in time.
  /// `patience`: whoever hasn't been seen to write for so long is gone.
  Ahead WhoIsAhead(const std::string &own, bool isAtWork, std::chrono::seconds patience) const;
  /// How much of each file is known, as the lines name them.
  std::string Clock() const;

  /// Sends of this computer that ended with their programs: how many they had reached, and when. Told once: afterwards
  /// whom they announced and didn't write to is free, unless the machine went down with the program.
  struct TInterrupted {
    int Reached = 0;
    int64_t Time = 0; // seconds since 1970
  };
  std::vector<TInterrupted> Settle();
  /// A person has decided about everybody in Nobodys doubt.
  void Decide(bool areReached);

  /// What is known now counts no more, for these people or for everybody. Throws EFileError.
  enum class Why { NotReached, MayGetItAgain };
  void TakeBack(std::span<const std::string> keys, Why why = Why::NotReached);
  void TakeBackAll();
  /// What is sent next is another message, no wording of what was sent so far. Throws EFileError.
  void BeginMessage();
  /// These were reached, by what others than a send have told; `byLetter`: by the one that is followed, else by none; `message`:
  /// a digest of what they read. Throws EFileError.
  void Add(std::span<const std::string> keys, bool byLetter = false, const std::string &message = "");

private:
  struct TSource;
  struct TFile;
  struct TNews;
  using TFiles = std::map<std::string, TFile, std::less<>>;  // by their ids
  using TClock = std::map<std::string, size_t, std::less<>>; // how far each file counts no more
  struct TTakenBack {
    struct TPersonal {
      std::shared_ptr<const TClock> Until;
      Why Reason;
    };
    TClock Everybody;
    std::unordered_map<std::string, std::vector<TPersonal>> People;
  };
  const std::vector<std::string> &FoldersOfMessage();
  std::map<std::string, TSource> Sources();
  void KeepCopies(const std::map<std::string, TSource> &sources) const;
  std::vector<TNews> News(const std::map<std::string, TSource> &sources);
  bool Learn(std::string_view text, char kind = '=');
  void Take(const TNews &news);
  void TakeMessage(std::string_view keys, size_t place, TFile &file);
  void Conclude(MessageFate fate, size_t place, TFile &file);
  void CountLetter(std::string_view key, int32_t minute);
  void CountEarlier();
  bool IsTakenBack(std::string_view key, size_t place, const TFile &file, bool fromLetter = false) const;
  bool Counts(std::string_view key, size_t place, const TFile &file) const;
  void FindDoubtful();
  void Write(const std::string &lines, const std::string &letter = "-", const std::string &message = "");

  const TRecordPlaces places_;
  const std::string ownSend_;
  const std::vector<std::string> campaigns_, message_;
  std::vector<std::string> folders_; // of the campaigns with that message
  std::chrono::steady_clock::time_point lookForFolders_{};
  std::vector<std::string> letter_{"-"}; // as in the files
  int letterCount_ = 0;
  std::vector<TLetterPerson> earlier_;
  std::map<std::string, std::string> ids_; // of the files by their paths
  std::unique_ptr<TFiles> files_;
  TTakenBack takenBack_;
  TClock ended_; // how far no send was cut off
  TKeyCounts people_;
  std::map<std::string, Doubt, std::less<>> doubtful_;
  int looks_ = 0;
  int64_t awaitedUntil_ = 0; // seconds since 1970, see Doubt::Awaited
  bool isSent_ = false;      // just now
  bool hasNews_ = false;
};
