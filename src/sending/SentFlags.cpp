/*
 * Works out from keys, digests and record folders who already has the open campaign's message, and
 * resets or rebuilds what the campaign knows about that. The usual path starts with the digests of
 * the message, widens them to all wordings, picks the records that hold one of them, and reads
 * those inside ReadRecords to get the keys of people. Two states of the campaign are weighed
 * against each other throughout: Reached, whom the list counts as written to, and Record, what was
 * noted while sending. The questions leave the session as it is; the functions that take a
 * campaign or session without const change it, and some of them depend on the order of their
 * steps.
 */
#include "sending/SentFlags.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/Campaign.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ElsewherePeople.h"
#include "campaign/FirstSending.h"
#include "campaign/RecordFile.h"
#include "campaign/WordSketch.h"
#include "data/RowsWhere.h"
#include "deliverability/lists/EarlierRows.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/MovedPeople.h"
#include "deliverability/lists/RoutingBounces.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "recipients/Namesakes.h"
#include "recipients/NumberedPeople.h"
#include "sending/PlannedSend.h"
#include "sending/RecipientWalk.h"
#include "sending/ReturnedMails.h"
#include "sending/SameMessage.h"
#include "session/CampaignFolders.h"
#include "session/Session.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <ctime>
#include <iterator>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

// Picks one of three texts, from the surest finding to the least sure. The record naming somebody
// who got this very message decides at once. "Another message" needs all four signs together: a
// record, no earlier sending of this message in it, nobody reached whom it doesn't know, and
// nobody who may have got it. Without a record the answer is therefore the cautious "perhaps the
// same".
std::string QuestionBeforeClear(const TSession &session, const TRowlists *lists) {
  const TCampaign &campaign = session.Campaign;
  const int sent = campaign.Recipients.GetFieldByContent(ContentKind::Sent),
            email = campaign.Recipients.GetFieldByContent(ContentKind::Email);
  const auto isWrittenToAgain = [&](const TRow &row) { // who has bounced or complained gets nothing more anyway
    return ReadSentState(row.GetField(sent)) == SentState::Sent && MayBeWrittenTo(row.GetField(email), lists);
  };
  // The number shown counts rows, so an address that stands in the list twice counts twice here.
  const int people = CountWhere(campaign.Recipients.Rows(), isWrittenToAgain);
  const std::vector<std::string> message = DigestsOfMessage(session);
  if (campaign.Record && !campaign.Record->WhoGot(message).empty()) return LocFormat("qsConfirmRAZSecurity", people);
  const bool isOther = campaign.Record && !WasSentBefore(session) &&
                       campaign.Reached.UnknownTo(*campaign.Record).empty() &&
                       campaign.Record->WhoMayHaveGot(message).empty(); // an archive doesn't tell which one it was
  return LocFormat(isOther ? "qsConfirmAnotherMessage" : "qsConfirmPerhapsSame", people);
}

// Counts people marked as sent whose record shows a message other than the present one. An
// unfinished send with unchanged text gives 0, because it simply goes on.
int CountOfEarlierMessages(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  if (!campaign.Record || campaign.Reached.Count() == 0) return 0;
  if (!campaign.Record->HasSendEnded() && !campaign.HasNewText()) return 0;
  int people = 0;
  ReadRecords(
      session, {campaign.RecordPlaces().Shared}, [&, message = DigestsOfMessage(session), list = campaign.Recipients] {
        // A fresh TRecord is read here, so the campaign's own Record object isn't touched by the
        // count.
        TRecord record(campaign.RecordPlaces());
        record.Read();
        // The set is used up while counting: erase gives 1 for the first row with a key and 0 for
        // the next. With keys A, B in the set and sent rows A, A, C the result is 1. Once it is
        // empty, the states of the remaining rows needn't be read.
        std::unordered_set<std::string> others = record.WhoGotOthersThan(message);
        const int sent = list.GetFieldByContent(ContentKind::Sent), md5 = list.GetFieldByContent(ContentKind::Md5);
        for (const TRow row : list.Rows()) // who stands there twice is one
          if (!others.empty() && ReadSentState(row.GetField(sent)) == SentState::Sent)
            people += static_cast<int>(others.erase(std::string(row.GetField(md5))));
      });
  return people;
}

// Looks only into the record of this campaign. Each message there is a group of wordings, and its
// first one is compared with the digests; a group without any wording would break front().
bool WasSentBefore(const TSession &session) {
  const std::vector<std::string> message = DigestsOfMessage(session);
  return std::ranges::any_of(MessagesSentIn(session.Campaign.RecordPlaces().Shared), [&](const auto &wordings) {
    return std::ranges::find(message, wordings.front()) != message.end();
  });
}

// Gathers the doubtful ones: those reached whom the record doesn't know, and those who may have
// got the message. It needs at least one person who surely got it, else the result is empty. It is
// also empty when the doubt covers everybody: with 100 reached, 30 doubtful keys are returned, but
// 100 doubtful ones give none.
std::vector<std::string> WhoHasThisMessage(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  const std::vector<std::string> message = DigestsOfMessage(session);
  if (!campaign.Record || campaign.Record->WhoGot(message).empty()) return {};
  std::vector<std::string> people = campaign.Reached.UnknownTo(*campaign.Record);
  std::ranges::move(campaign.Record->WhoMayHaveGot(message), std::back_inserter(people));
  return std::ssize(people) < campaign.Reached.Count() ? people : std::vector<std::string>();
}

/// Somebody counts as reached here who isn't only known to have it from other campaigns.
static bool HasBegun(const TCampaign &campaign) {
  // Both sides count reached people, so the difference is those reached by this campaign itself.
  // With 10 reached, all 10 of them known from elsewhere, it hasn't begun; an eleventh makes it
  // true.
  const std::unordered_set<std::string> elsewhere = KeysOfElsewherePeople(campaign.Folder, campaign.Recipients);
  return campaign.Reached.Count() >
         std::ranges::count_if(elsewhere, [&](const std::string &key) { return campaign.Reached.Has(key); });
}

/// Whoever copies a campaign may forget to write the new text. `digests`: those of the message, which stands in `message` in all
/// wordings; `areMarked`: they count as reached.
static std::unordered_set<std::string> PeopleOfRecords(const TSession &session, const std::vector<std::string> &records,
                                                       const std::vector<std::string> &digests,
                                                       const std::vector<std::string> &message,
                                                       const TReturnedMails &returned, bool areMarked = false,
                                                       bool withRepeated = true) {
  const TCampaign &campaign = session.Campaign;
  // With areMarked the own record is read in any case, so HasBegun, which has to gather the people
  // from elsewhere, isn't asked.
  const bool hasBegun = !areMarked && HasBegun(campaign);
  std::unordered_set<std::string> people;
  const auto read = [&](const std::string &folder) {
    const bool isOwn = folder == campaign.RecordPlaces().Shared;
    if (hasBegun && isOwn) return; // whoever isn't reached here was freed by a person
    // Follow and LeaveOutRepeated set what the record looks for, so both must come before Read;
    // EachOfLetter then goes through the result.
    TRecord record(TRecordPlaces{folder, ""});
    // Whoever includes everybody again here, and writes something else, means another message.
    record.Follow(isOwn ? WordingsOf(session.CampaignPlaces(), digests) : message);
    // Only the records of others are narrowed like this; the own one keeps its repeated people
    // whatever withRepeated says.
    if (!withRepeated && !isOwn) record.LeaveOutRepeated(campaign.RecordPlaces());
    record.Read();
    record.EachOfLetter([&](std::string_view key) {
      // Whoever had all letters of this record returned doesn't have the message. One letter that
      // arrived is enough to be included, and the set makes one key of somebody found in several
      // records.
      if (!returned.HasAllLetters(record, folder, std::string(key))) people.emplace(key);
    });
  };
  std::ranges::for_each(records, read);
  return people;
}

/// Weeks of invitations are written by copying the last one.
static bool IsOfEarlierIssue(const TSession &session, const std::string &record,
                             const std::vector<std::string> &message) {
  // A record counts as an earlier issue when its last sending of this message is at least five
  // days old and the present text is the next issue of the words kept with it. Each missing piece
  // of evidence gives false, so the record goes on counting as the same message.
  constexpr int64_t days = 5; // fewer than between two weekly newsletters
  const TCampaign &campaign = session.Campaign;
  if (record == campaign.RecordPlaces().Shared) return false;
  const std::string last = LastMessageSentIn(record, 0, message);
  // The digest becomes the end of a file name below, so nothing but digits is let through.
  const bool isDigest =
      !last.empty() && last.find_first_not_of("0123456789") == last.npos; // anybody may have written it
  // The limit is 5 * 24 * 3600 = 432,000 seconds back from now. A message sent six days ago
  // passes; one sent yesterday means the sending is still going on.
  if (!isDigest || !LastMessageSentIn(record, std::time(nullptr) - days * 24 * 3600, message).empty()) return false;
  const std::string words = ReadFileIfExists(record + SentWordsFile + "-" + last).value_or("");
  return !words.empty() && campaign.IsNextIssueOf(words);
}

static std::vector<std::string> RecordsOfIssue(const TSession &session, const std::vector<std::string> &message) {
  std::vector<std::string> records = RecordsWithMessage(session.CampaignPlaces(), message);
  std::erase_if(records, [&](const std::string &record) { return IsOfEarlierIssue(session, record, message); });
  return records;
}

// A copied campaign carries the digests of its originals. Those that belong only to earlier issues
// are dropped, so that the new issue isn't taken for a repetition. Once anybody is reached nothing
// changes.
void ForgetEarlierIssues(TSession &session) {
  TCampaign &campaign = session.Campaign;
  std::vector<std::string> sent = campaign.SentByOriginals();
  if (sent.empty() || campaign.Reached.Count() > 0) return; // it goes on with what was agreed
  const std::vector<std::string> wordings = WordingsOf(session.CampaignPlaces(), sent);
  std::set<std::string> earlier, present;
  for (const std::string &record : RecordsWithMessage(session.CampaignPlaces(), sent)) {
    if (record == campaign.RecordPlaces().Shared) continue;
    // Messages are sorted by the kind of record they were found in. One that stands in both sets
    // stays an original: with earlier {1, 2} and present {2}, only 1 is forgotten.
    std::set<std::string> &said = IsOfEarlierIssue(session, record, wordings) ? earlier : present;
    for (const std::vector<std::string> &message : MessagesSentIn(record)) said.insert(message.begin(), message.end());
  }
  const auto isEarlier = [&](const std::string &message) {
    return earlier.contains(message) && !present.contains(message);
  };
  // The campaign is written to only if something was dropped.
  if (std::erase_if(sent, isEarlier) > 0) campaign.NoteOriginals(sent);
}

// Adds the originals of the copy first and asks for the wordings afterwards, so that the originals
// are widened too. The last message sent from here is taken into account only when somebody is
// reached; otherwise an empty text is passed.
std::vector<std::string> InAllWordings(const TSession &session, std::vector<std::string> message) {
  const TCampaign &campaign = session.Campaign;
  const std::string last = campaign.Reached.Count() > 0 ? LastMessageSentIn(campaign.RecordPlaces().Shared) : "";
  std::ranges::move(campaign.OriginalsOfCopy(last), std::back_inserter(message));
  return WordingsOf(session.CampaignPlaces(), std::move(message));
}

// The own record may be among those found; PeopleOfRecords passes over it once this campaign has
// begun. No records means an empty set, without starting a read.
std::unordered_set<std::string> WhoHasItElsewhere(const TSession &session) {
  const std::vector<std::string> digests = DigestsOfMessage(session), message = InAllWordings(session, digests);
  const std::vector<std::string> records = RecordsOfIssue(session, message);
  std::unordered_set<std::string> people;
  if (!records.empty())
    ReadRecords(session, records, [&] {
      const TReturnedMails returned(session.CampaignPlaces(), session.Folders.Blacklists, records);
      people = PeopleOfRecords(session, records, digests, message, returned);
    });
  return people;
}

// Asks for the message as it stands now, about people who aren't marked as reached.
std::vector<std::string> WhoWouldGetItAgain(const TSession &session, std::string *known) {
  return WhoWouldGetItAgain(session, DigestsOfMessage(session), false, known);
}

// Returns keys of people who have the message and, after them, keys of their other addresses. With
// areMarked, earlier issues count too, repeated people are kept, and being reached here excludes
// nobody. `known` is written only when there are records to read, so the caller's value stays
// otherwise.
std::vector<std::string> WhoWouldGetItAgain(const TSession &session, const std::vector<std::string> &digests,
                                            bool areMarked, std::string *known) {
  const TCampaign &campaign = session.Campaign;
  const std::vector<std::string> message = InAllWordings(session, digests);
  const std::vector<std::string> records = // whoever was left to others stays so
      areMarked ? RecordsWithMessage(session.CampaignPlaces(), message) : RecordsOfIssue(session, message);
  if (!campaign.Record || records.empty()) return {};
  std::vector<std::string> keys;
  ReadRecords(session, records, [&] {
    const TReturnedMails returned(session.CampaignPlaces(), session.Folders.Blacklists, records);
    if (known) *known = KnownOfMessage(records, message);
    std::unordered_set<std::string> people =
        PeopleOfRecords(session, records, digests, message, returned, areMarked, areMarked);
    std::erase_if(people, [&](const std::string &key) { return !areMarked && campaign.Reached.Has(key); });
    if (people.empty()) return;
    // Kept apart from `people` while the pairs are walked, so that an added address doesn't lead
    // on to a third. If A has the message and the pairs are A-B and B-C, then B is added but C
    // isn't.
    std::unordered_set<std::string> others; // their other addresses
    // The other address is added only if it isn't found already, isn't reached here, and the
    // letter to the first one hasn't perhaps come back. A returned letter proves nothing about the
    // person at the new address.
    const auto reachAt = [&](const std::string &other, const std::string &reached) {
      if (people.contains(reached) && !people.contains(other) && (areMarked || !campaign.Reached.Has(other)) &&
          !returned.HasPerhaps(reached))
        others.insert(other);
    };
    for (const auto &[former, address] : PeopleAtOneAddress(session.Folders.Blacklists)) {
      const std::string key = KeyOfAddress(address, campaign.Recipients);
      reachAt(key, former); // the list is newer than that of the other campaign
      reachAt(former, key); // or older
    }
    keys.assign(people.begin(), people.end());
    keys.insert(keys.end(), others.begin(), others.end());
  });
  return keys;
}

// Finds rows not yet sent whose person received this campaign at another address. First it
// collects candidate pairs of keys from three sources, then it drops those where somebody else now
// has the address, and it returns the rest in the order of the list.
std::vector<TMovedPerson> WhoHasItAtFormerAddress(const TSession &session, const TDataList &list) {
  const TCampaign &campaign = session.Campaign;
  if (!campaign.Record || campaign.Reached.Count() == 0) return {};
  const std::string record = campaign.RecordPlaces().Shared;
  const TReturnedMails returned(session.CampaignPlaces(), session.Folders.Blacklists, std::span(&record, 1));
  struct TFormer {
    std::string Key;
    bool IsBack; // there
  };
  std::unordered_map<std::string, TFormer> moved; // by the present keys
  // The first pair found for a key stays, since emplace doesn't replace. The sources are therefore
  // asked in order of precedence: the noted moves first, the rows with two addresses last.
  const auto find = [&](const std::string &key, const std::string &former, bool isBack) {
    const bool isNew = campaign.Record->StateOf(key) == TRecord::State::Unknown; // else a person has freed him
    if (isNew && !campaign.Reached.Has(key) && campaign.Reached.HasReceived(former) && !returned.HasPerhaps(former))
      moved.emplace(key, TFormer{former, isBack});
  };
  for (const auto &[former, address] : PeopleAtOneAddress(session.Folders.Blacklists)) {
    const std::string key = KeyOfAddress(address, list);
    find(key, former, false);
    // The same pair read backwards: the list holds the old address again, while the letter went to
    // the newer one.
    find(former, key, true);
  }
  const int email = list.GetFieldByContent(ContentKind::Email), sent = list.GetFieldByContent(ContentKind::Sent);
  // These pairs are people known to use both addresses. Both directions are stored, so one lookup
  // below suffices whichever row comes first.
  std::set<std::pair<std::string, std::string>> atBoth; // keys, either way
  for (const auto &[former, address] : PeopleAtBoth(session.Folders.Blacklists)) {
    const std::string key = KeyOfAddress(address, list);
    atBoth.emplace(former, key);
    atBoth.emplace(key, former);
  }
  for (const auto &[one, other] :
       RowsAtTwoAddresses(list, [&](const TRow &row) { return IsEmail(TrimView(row.GetField(email))); })) {
    const std::string key = KeyOfAddress(one.GetField(email), list), second = KeyOfAddress(other.GetField(email), list);
    if (atBoth.contains({key, second})) continue;
    find(second, key, false);
    find(key, second, false);
  }
  if (moved.empty()) return {};
  std::vector<TMovedPerson> people;
  std::unordered_map<std::string, TRow> there; // at the former addresses
  // Creates an empty row for each former key, because the next loop fills only keys that exist. A
  // row that stays empty means the former address isn't in the list, which is tested below before
  // names are compared.
  for (const auto &[key, former] : moved) there[former.Key];
  for (const TRow row : list.Rows())
    if (const auto at = there.find(KeyOfAddress(row.GetField(email), list)); at != there.end()) at->second = row;
  for (const TRow row : list.Rows()) {
    const std::string address(row.GetField(email));
    if (IsSent(row, sent)) continue; // he was asked about with an import
    // extract takes the candidate out, so a second row with the same key isn't reported again.
    // Rows already sent are skipped before this and leave the candidate for a later row.
    const auto person = moved.extract(KeyOfAddress(address, list));
    if (!person) continue;
    const TRow other = there[person.mapped().Key];
    // Different names count against the same person only for a move backwards, and only if both
    // rows are in the list. Otherwise Reached decides by what it knows of the former key.
    const bool isSuccessor = (person.mapped().IsBack && other && HaveOtherNames(row, other)) ||
                             campaign.Reached.IsSuccessor(person.mapped().Key, row);
    if (!isSuccessor) people.push_back({person.mapped().Key, address});
  }
  return people;
}

// Finds the folders of campaigns whose record has a letter of this message to at least one of
// `people`, given as keys.
std::vector<std::string> CampaignsWithMessage(const TSession &session, const std::vector<std::string> &people) {
  const std::vector<std::string> places = session.CampaignPlaces();
  const std::vector<std::string> message = InAllWordings(session, DigestsOfMessage(session));
  std::vector<std::string> records = RecordsOfIssue(session, message);
  ReadRecords(session, records, [&] {
    // Follow narrows the record to this message before it is read, so LettersTo doesn't count
    // other messages.
    std::erase_if(records, [&](const std::string &folder) {
      TRecord record(TRecordPlaces{folder, ""});
      record.Follow(message);
      record.Read();
      return std::ranges::none_of(people, [&](const std::string &key) { return record.LettersTo(key) > 0; });
    });
  });
  std::vector<std::string> folders, sent;
  for (const std::string &campaigns : places)
    for (const TCampaignFolder &campaign : CampaignFolders(campaigns)) {
      const std::string folder = campaigns + campaign.Name + "/";
      if (std::ranges::find(records, RecordPlacesOf(folder, campaign.RecordId).Shared) == records.end()) continue;
      folders.push_back(folder);
      if (WasSentOrPlanned(folder)) sent.push_back(folder); // a version of it has its record
    }
  // Several folders can share one record. Those that were sent or planned are preferred, and the
  // others are kept only when there are none.
  if (!sent.empty()) folders = std::move(sent);
  // The own folder is removed only if another one remains to be named.
  if (folders.size() > 1)
    std::erase(folders, session.Campaign.Folder); // whose own send was stopped before anybody got it
  return folders;
}

// Tells which of the given addresses belonged to somebody else in other campaigns, as texts of
// address and name for display.
std::vector<std::string> PeopleAtAddressesOfOthers(const TSession &session, const TDataList &list,
                                                   const std::vector<std::string> &addresses,
                                                   const std::vector<std::string> &campaigns) {
  std::unordered_map<std::string, TRow> rows;
  const std::unordered_set<std::string_view> wanted(addresses.begin(), addresses.end());
  const int email = list.GetFieldByContent(ContentKind::Email);
  // Addresses must match the field exactly here, but the rows are kept under lower case for the
  // comparison with the other lists. Of several rows with one address the first is used.
  for (const TRow row : list.Rows())
    if (wanted.contains(row.GetField(email))) rows.emplace(LowerText(row.GetField(email)), row);
  std::set<std::string> people;
  // Without a matching row no campaign is loaded, as each load reads a whole list.
  for (const std::string &folder : rows.empty() ? std::vector<std::string>() : campaigns) {
    if (folder == session.Campaign.Folder) continue;
    TCampaignDocument other;
    try {
      other.Load(folder);
    } catch (const ETovarelle &) { // a colleague's, that this person may not read
      continue;
    }
    const int emailThere = other.Recipients.GetFieldByContent(ContentKind::Email);
    for (const TRow former : other.Recipients.Rows())
      if (const auto row = rows.find(LowerText(TrimView(former.GetField(emailThere))));
          row != rows.end() && IsSuccessorOf(row->second, former)) {
        std::string name;
        // Each name field is put behind a space, and Trim removes the leading one: fields A and B
        // give " A B", then "A B". The set sorts the texts and keeps one when several campaigns
        // give the same.
        for (const int field : list.Fields().OfNames()) (name += ' ') += row->second.GetField(field);
        people.insert(std::string(row->second.GetField(email)) + " (" + Trim(name) + ")");
      }
  }
  return {people.begin(), people.end()};
}

// Looks for campaigns sent lately or planned whose text is the same as this one's though the
// digests may differ. Candidates and older texts are collected first; only when all older ones are
// known can the second loop tell common phrases from a common message.
TSameWords FindSameWords(const TSession &session) {
  constexpr int64_t days = 5; // fewer than between two weekly newsletters
  const TCampaign &campaign = session.Campaign;
  const std::string words = campaign.Words();
  // The later of two moments counts: five days ago, or one second after this campaign's last
  // beginning if it has been sent before and its text is unchanged. If that was two days ago, only
  // sendings of the last two days matter.
  int64_t since = std::time(nullptr) - days * 24 * 3600;
  if (campaign.Preferences.SessionCount > 0 && !campaign.HasNewText()) // somebody was asked about the earlier ones
    since = std::max(since, LastBegun(campaign.RecordPlaces()) + 1);
  const auto isSame = [&](const TCampaignFolder &other) { // an agency changes a letter for the next customer
    // all_of is true for an empty list, so a campaign sent for nobody else is compared loosely as
    // well. One entry without an @ is enough to require equal words.
    const std::vector<std::string> others = campaign.OthersAmong(other.SentFor);
    const bool areColleagues = std::ranges::all_of(others, [](const std::string &company) {
      return company.find('@') != company.npos; // where anybody gets a mailbox
    });
    return areColleagues ? SayNearlySame(words, other.SentWords) : words == other.SentWords;
  };
  std::vector<std::string> message = campaign.SentByOriginals();
  message.push_back(DigestOfMessage(session));
  const auto willLeaveOut = [&](const TRecordPlaces &planned) { // whoever gets the same message from here
    // The file holds digests separated by spaces. One in common with this message or its originals
    // means that plan will pass over people reached from here, so it needn't be reported.
    const std::vector<std::string> there =
        ParseTokens(ReadFileIfExists(planned.Shared + SentWordsFile).value_or(""), " ");
    return std::ranges::find_first_of(there, message) != there.end();
  };
  struct TOther {
    std::string Words, Message, Planned;
  };
  std::vector<TOther> others;
  std::vector<std::string> former; // words of earlier ones
  for (const std::string &campaigns : session.CampaignPlaces())
    for (const TCampaignFolder &other : CampaignFolders(campaigns)) {
      // The same record id means this campaign or a copy that still shares its record.
      if (other.SentWords.empty() || other.RecordId == campaign.Id || !isSame(other)) continue;
      const std::string folder = campaigns + other.Name + "/";
      const TRecordPlaces record = RecordPlacesOf(folder, other.RecordId);
      try {
        const std::optional<std::string> sent = ReadFileIfExists(record.Shared + SentSentencesFile);
        const std::string last = LastMessageSentIn(record.Shared, since);
        const bool isPlanned = !TextOfOthersPlan(record).empty() && !willLeaveOut(record);
        // Neither sent since then nor planned: its words serve as an older text. A recent one goes
        // on to the closer comparison by sentences, or by equal words where no sentences were
        // kept, and if it fails that it is in neither list.
        if (last.empty() && !isPlanned) former.push_back(other.SentWords);
        else if (sent ? HaveSameSentences(campaign.Sentences(), *sent) : words == other.SentWords)
          others.push_back({other.SentWords, last, isPlanned ? folder : ""});
      } catch (const EFileError &) { // a colleague's, that this person may not read
      }
    }
  TSameWords same;
  for (const TOther &other : others) {
    // The two texts must share words that no older text explains. For each older one ShareNewWords
    // must hold, so a single older issue with the same frame can rule a candidate out; without
    // older texts all candidates pass.
    if (!std::ranges::all_of(former, [&](const auto &frame) { return ShareNewWords(words, other.Words, frame); }))
      continue;
    if (!other.Message.empty()) same.Sent.push_back(other.Message);
    if (!other.Planned.empty()) same.Planned.push_back(other.Planned);
  }
  return same;
}

// Compares what the account reports with the records that can be found here, and returns the
// unknown send with the most people, or nullopt if all are known.
std::optional<TReportedSend> SentUnknownHere(const TSession &session) {
  const TCampaign &campaign = session.Campaign;
  const TAccountAnswer &told = session.Account;
  const std::vector<std::string> places = session.CampaignPlaces(); // each is looked for on its disk
  const auto isKnown = [&](const TReportedSend &sent) {
    const bool isInList = sent.Record == campaign.Id && sent.People <= campaign.Reached.Count();
    // An id of the wrong form is treated as known, which drops the report, and isn't made into a
    // path.
    if (isInList || !IsRecordId(sent.Record)) return true;
    try {
      return std::ranges::any_of(places, [&](const std::string &campaigns) {
        // A record here that is smaller than reported lacks something, so only one of at least
        // that size makes the send known.
        return SizeOfRecord(RecordPlacesOf(campaigns + "-/", sent.Record)) >= sent.Size;
      });
    } catch (const EFileError &) { // a colleague's, that this person may not read
      return false;
    }
  };
  std::vector<TReportedSend> all = told.SameMessage;
  // The report is copied into the lambda because erase_if moves the elements that `own` points to.
  // If the own one has time 100 and 50 people, a report of time 90 with 40 people goes, but one of
  // time 90 with 60 people stays.
  if (const auto own = std::ranges::find(all, campaign.Id, &TReportedSend::Record); own != all.end() && isKnown(*own))
    std::erase_if(all, [latest = *own](const TReportedSend &sent) { // whoever sent this one was asked about them
      return sent.Time <= latest.Time && sent.People <= latest.People;
    });
  // The campaign's own report is added after that step, so it has to pass isKnown like the rest.
  all.insert(all.begin(), {campaign.Id, told.RecordSize, told.RecordPeople, told.RecordTime});
  std::erase_if(all, isKnown);
  const auto most = std::ranges::max_element(all, {}, &TReportedSend::People);
  return most == all.end() ? std::nullopt : std::optional(*most);
}

// Gives a copied campaign a record of its own when another folder beside it has the same record
// id. The reached people and the letters sent from here are carried over; without such a folder
// nothing changes.
void TakeOwnRecord(TCampaign &campaign) {
  const std::string campaignsFolder = FolderAbove(campaign.Folder); // who has it shares it there alone
  const auto isShared = [&](const TCampaignFolder &other) {
    return campaignsFolder + other.Name + "/" != campaign.Folder && other.RecordId == campaign.Id;
  };
  if (std::ranges::none_of(CampaignFolders(campaignsFolder), isShared)) return;
  std::vector<std::string> reached; // they are until the campaign is saved
  if (campaign.Record)
    campaign.Record->Each([&](std::string_view key) { reached.emplace_back(key); }, [](std::string_view) {});
  const auto &tracking = campaign.Preferences.Tracking;
  // Must be read while the campaign still has its former id, since RecordPlaces() is used for the
  // new record further down.
  std::vector<std::string> letters = NotedLetters(campaign.RecordPlaces()); // they were sent from here
  // The space keeps the end of one id and the start of the next from forming a match. An empty
  // letter is tested separately, because find would report it at position 0.
  std::erase_if(letters, [own = tracking.Id + " " + tracking.FormerIds](const std::string &letter) {
    return letter.empty() || own.find(letter) == own.npos;
  });
  campaign.ForgetFirstDraft();
  const std::string id = NewRecordId();
  // The file comes before the fields: if writing throws, the campaign in memory still has its
  // former id and record.
  WriteFile(campaign.Folder + CampaignFile::Id, id);
  campaign.Id = id;
  campaign.Record = std::make_shared<TRecord>(campaign.RecordPlaces());
  campaign.Record->Add(reached);
  for (const std::string &letter : letters) NoteLetter(campaign.RecordPlaces(), letter);
}

// Rebuilds an empty record from the people the list counts as reached. Nothing is done if nobody
// is reached or there is no tracking id.
void FillMissingRecord(TSession &session) {
  TCampaign &campaign = session.Campaign;
  const int people = campaign.Reached.Count();
  if (!campaign.Record || people == 0 || campaign.Preferences.Tracking.Id.empty()) return; // it may be a copy
  bool isMissing = true;
  // One callback serves both kinds of entry, so a single entry of either kind shows that the
  // record isn't missing.
  const auto isThere = [&](std::string_view) { isMissing = false; };
  campaign.Record->Each(isThere, isThere);
  if (!isMissing) return;
  const std::shared_ptr<TRecord> record = campaign.Record->Anew(); // windows look into the other one meanwhile
  const auto fill = [&record, reached = campaign.Reached, message = DigestOfMessage(session)] {
    record->Add(reached.Received(), false, message);
    record->Read();
    bool isNew = false;
    // After the read the record may hold more than was just added. A key that isn't reached, or
    // any entry of the second kind, is news and must remain to be told.
    record->Each([&](std::string_view key) { isNew |= !reached.Has(key); }, [&](std::string_view) { isNew = true; });
    if (!isNew) record->HasNews(); // else the list would learn from it what it has told
  };
  constexpr int many = 50'000; // fewer take a moment
  // 49,999 people are filled in directly, 50,000 with a progress window.
  if (people < many) fill();
  else session.Ask.RunWithProgress(Loc("qsOpeningCampaign"), false, [&](TProgress &) { fill(); });
  // Exchanged only when the new record is complete, so an exception in fill leaves the former one
  // in place.
  campaign.Record = record;
}

// Takes back who was reached, except the given ones, and marks the campaign as to be saved. The
// originals are forgotten too, so their messages no longer count as this one.
void EmailsDbClear(TCampaign &campaign, std::span<const std::string> except) {
  // Asked before anything is cleared, so that the steps below can't influence the answer.
  const bool isFollowed = campaign.HasResults();
  campaign.ForgetOriginals();
  campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    if (!isFollowed) ForgetFirstSending(settings); // the results are counted from there
    settings.Tracking.ReachedBefore = 0;
  });
  campaign.FollowAgain();
  campaign.Reached.RazSent(campaign.Recipients, false, except);
  campaign.SetDirty(true);
}

// The new letter begins first, so EmailsDbClear asks HasResults about the campaign as BeginLetter
// leaves it.
void TrackingAndEmailsDBClear(TCampaign &campaign, std::span<const std::string> except) {
  campaign.BeginLetter();
  EmailsDbClear(campaign, except);
}
