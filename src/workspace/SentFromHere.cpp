/*
 * Compares the message ids that a campaign folder names in its preferences with the notes in the
 * local record, and so tells a person's own campaigns from copies, foreign folders and ones that
 * were archived or deleted. LettersOf reads the ids from the folder and NotesOf the notes from the
 * record; most answers come from holding one against the other. EnterMessages and NoteGone write
 * to the record when a campaign comes or goes, while the functions that take back or keep
 * something change the folder or document to fit. EnterPresentMessages leaves a mark that decides
 * what WasHereBefore answers from then on.
 */
#include "workspace/SentFromHere.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignDocument.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ForeignFiles.h"
#include "campaign/FormerMessages.h"
#include "campaign/KnownComputers.h"
#include "campaign/LateFiles.h"
#include "campaign/RecordFile.h"
#include "recipients/Placeholders.h"
#include "reports/LinkCounters.h"
#include "reports/ResultsMerge.h"
#include "reports/SentMessages.h"
#include "reports/Unsubscribed.h"
#include "routing/NotedSessions.h"
#include "routing/OpenSessions.h"
#include "routing/RoutingRecords.h"
#include "routing/SessionPeople.h"
#include "sending/DoubtfulPeople.h"
#include "session/CampaignFolders.h"
#include "shared/Acts.h"
#include "shared/Ciphers.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/OwnFiles.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/WorkFolder.h"
#include "workspace/CopiedCampaign.h"
#include "workspace/KnownCampaigns.h"
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <set>
#include <utility>
#include <vector>

namespace {

// The file is empty: that it exists is all it says.
std::string BeginningOf(const std::string &campaignsFolder) { return campaignsFolder + RecordsFolder + "/begun"; }

// False when the campaign names no letter or the set is empty, so two campaigns without any
// message don't count as sharing one.
bool HasOneOf(const std::string &campaignFolder, const std::set<std::string> &letters) {
  return std::ranges::any_of(LettersOf(campaignFolder), [&](const std::string &id) { return letters.contains(id); });
}

/// What the record says of a campaign that lies in the archive, or was deleted: digests of its words, since it may have two
/// archives, and its letters. "back:3" ends the first three of these notes, in whatever order they come.
constexpr const char *goneMark = "gone:", *backMark = "back:";
// Notes counts the notes that were ended, too, because a "back:" note names a total and not single
// notes.
struct TGone {
  std::set<std::string> Words, Letters;
  int Notes = 0;
};
// A note "gone:d:a:b" puts d into Words and a and b into Letters. With two such notes and
// "back:2", 2 > 2 fails and the result is empty; a third one makes it 3 > 2, and the result then
// holds the words and letters of all three, since their order tells nothing about which were
// ended.
TGone GoneIn(const std::vector<std::string> &notes) {
  TGone gone;
  int ended = 0;
  for (const std::string &note : notes) {
    const std::vector<std::string> parts = ParseTokens(note, ":");
    // Notes of plain letters have no colon and end here; parts[1] and begin() + 2 below need at
    // least two parts.
    if (parts.size() < 2) continue;
    // The highest total holds, whichever "back:" note is read first. One without a number gives 0
    // and ends nothing.
    if (note.starts_with(backMark)) ended = std::max(ended, std::atoi(parts[1].c_str()));
    if (!note.starts_with(goneMark)) continue;
    ++gone.Notes;
    gone.Words.insert(parts[1]);
    gone.Letters.insert(parts.begin() + 2, parts.end());
  }
  return gone.Notes > ended ? gone : TGone();
}

// The record's id comes from `campaignFolder`, but its places from `place`, so a campaign can be
// looked up for the folder that it is going to get while its files still lie elsewhere.
std::vector<std::string> NotesOf(const std::string &campaignFolder, const std::string &place,
                                 const std::string &ownData) {
  return NotedLetters(RecordPlacesOf(place, RecordIdOf(campaignFolder), ownData));
}

TGone GoneOf(const std::string &campaignFolder, const std::string &place, const std::string &ownData) {
  return GoneIn(NotesOf(campaignFolder, place, ownData));
}

} // namespace

// The current message comes first, then the former ones. The result is empty for a campaign that
// names none, and callers rely on that.
std::vector<std::string> LettersOf(const std::string &campaignFolder) {
  const TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  std::vector<std::string> letters{settings.ReadString("Tracking", "IDCMP")};
  for (const TFormerMessage &message : ReadFormerMessages(settings.ReadString("Tracking", "FormerIDs")))
    letters.push_back(message.Id);
  // An empty id would match the empty id of any other campaign that has no message.
  std::erase(letters, "");
  return letters;
}

// The zero character keeps the two parts apart, so that words moved from the end of one to the
// start of the other give another digest. The folder's own path is taken out, or the same campaign
// would have another digest after a move.
std::string DigestOfWords(const std::string &campaignFolder) {
  TCampaignDocument document;
  document.LoadMessage(campaignFolder);
  const std::string words = document.Content.GetSource() + '\0' + document.Content.GetText();
  return lowercaseStringToMd5(WithoutFolder(words, campaignFolder));
}

// Has to run while the folder can still be read: the digest and the letters come from its files.
// ForgetCampaign comes last, when the notes are written.
void NoteGone(const std::string &campaignFolder, const std::string &ownData) {
  const std::string campaigns = FolderAbove(campaignFolder);
  ForgetMessagesOfOthers(campaigns, ownData);                                         // copies that stay
  const std::set<std::string> ofOthers = MessagesOfOthers(campaigns, campaignFolder); // this may be one
  const TRecordPlaces places = RecordPlacesOf(campaignFolder, RecordIdOf(campaignFolder), ownData);
  const std::string start = goneMark + DigestOfWords(campaignFolder);
  std::string note = start;
  constexpr size_t longest = 500; // as much as the line of a record may have
  for (const std::string &letter : LettersOf(campaignFolder)) {
    // A letter that another campaign here also names isn't gone. Noted as such, it would make
    // IsFromElsewhere true for the campaign that stays.
    if (ofOthers.contains(letter)) continue;
    // Each further note starts with the digest again, so GoneIn can read it by itself and counts
    // it as one more. With ids of 36 characters the start has 37 and each letter adds 37: after 13
    // letters the note has 518, and the 14th begins a new one.
    if (note.size() > longest) AddNote(places, std::exchange(note, start));
    note += ":" + letter;
  }
  // Written even when no letter is left, since IsGoneOne needs only the digest.
  AddNote(places, note);
  ForgetCampaign(campaignFolder, ownData);
}

// Notes is the total so far, ended ones included. After two "gone:" notes, "back:2" and one more
// "gone:", this writes "back:3". When nothing is open, GoneOf gives 0 and the record stays as it
// is, so a second call adds nothing.
void ForgetGone(const std::string &campaignFolder, const std::string &place, const std::string &ownData) {
  if (const int notes = GoneOf(campaignFolder, place, ownData).Notes)
    AddNote(RecordPlacesOf(place, RecordIdOf(campaignFolder), ownData), backMark + std::to_string(notes));
}

// None means that no "gone:" note is open, false that what went had other words. An optional that
// holds false still counts as true in a condition, so callers have to compare the value.
std::optional<bool> IsGoneOne(const std::string &campaignFolder, const std::string &place, const std::string &ownData) {
  const TGone gone = GoneOf(campaignFolder, place, ownData);
  return gone.Words.empty() ? std::nullopt : std::optional(gone.Words.contains(DigestOfWords(campaignFolder)));
}

bool HasLetterOfGone(const std::string &campaignFolder, const std::string &ownData) {
  return HasOneOf(campaignFolder, GoneOf(campaignFolder, campaignFolder, ownData).Letters);
}

// The id is read once, before the id file may be written, so the file and the record places agree.
// A folder that lacks files gets no id file but is entered all the same.
void EnterMessages(const std::string &campaignFolder, const std::string &place, const std::string &ownData) {
  const std::string id = RecordIdOf(campaignFolder);
  if (!FileExists(campaignFolder + CampaignFile::Id) && MissingFiles(campaignFolder).empty())
    WriteFile(campaignFolder + CampaignFile::Id, id); // it may be renamed
  const TRecordPlaces places = RecordPlacesOf(place, id, ownData);
  KnowComputersOf(places);
  // Ends the open "gone:" notes. Without this the letters noted below would still be found among
  // the gone ones, and IsFromElsewhere would stay true.
  ForgetGone(campaignFolder, place, ownData);
  for (const std::string &letter : LettersOf(campaignFolder)) NoteLetter(places, letter);
}

// Computers and campaigns are made known at each call; the letters are entered only while the mark
// is absent.
void EnterPresentMessages(const std::string &campaignsFolder, const std::string &ownData) {
  const std::string beginning = BeginningOf(campaignsFolder);
  if (DirectoryExists(campaignsFolder)) {
    KnowPresentComputers(campaignsFolder, ownData);
    KnowPresentCampaigns(campaignsFolder, ownData);
  }
  if (!DirectoryExists(campaignsFolder) || FileExists(beginning)) return;
  for (const TCampaignFolder &campaign : CampaignFolders(campaignsFolder)) {
    if (campaign.TrackingId.empty() && campaign.FormerMessages.empty()) continue;
    const std::string folder = campaignsFolder + campaign.Name + "/";
    // Only folders older than the record and without foreign entries are taken for this person's
    // own. The others get no entry, so IsFromElsewhere can find them later.
    if (WasHereBefore(folder, campaignsFolder) && ForeignEntries(folder).empty())
      EnterMessages(folder, folder, ownData);
  }
  ForcePath(campaignsFolder + RecordsFolder);
  // Comes after the loop: once the mark exists, WasHereBefore is false for each folder, and
  // nothing more would be entered. If an entry throws, the mark is missing and the next call tries
  // again.
  WriteFile(beginning, "");
}

// Writes the message back only when the folder names none of its own, the record knows one, and
// nothing speaks against it. Each return before the end leaves the preferences as they were.
void TakeBackMessage(const std::string &campaignFolder, const std::string &ownData, const std::string &blacklists) {
  const std::string path = campaignFolder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(path);
  for (const char *known : {"IDCMP", "FormerIDs", "CopiedIDs"})
    if (!settings.ReadString("Tracking", known).empty()) return;
  if (settings.ReadInteger("Tracking", "Letter") != 0) return; // a person has given the message up
  std::vector<std::string> letters = NotesOf(campaignFolder, campaignFolder, ownData);
  // What stays are plain letters: the notes with a colon are marks such as "gone:" and "back:".
  // The last one left is the message that is taken back.
  std::erase_if(letters, [](const std::string &letter) { // none was followed
    return letter.empty() || letter == "-" || letter.find(':') != letter.npos;
  });
  if (letters.empty() || GoneOf(campaignFolder, campaignFolder, ownData).Notes > 0) return;
  if (MessagesOfOthers(FolderAbove(campaignFolder), campaignFolder).contains(letters.back())) return; // it is a copy
  const TLinkCounters links(TIni::FromFile(campaignFolder + CampaignFile::Included));
  // The present links go through the same form in which former messages are stored, so that their
  // unsubscribing ones can be compared directly with those of the message that was sent.
  const auto own = ReadFormerMessages(AddFormerMessage("", letters.back(), links.Items()));
  const std::optional<TFormerMessage> sent = FindSentMessage(letters.back(), blacklists);
  // Without a stored message there is nothing to compare, and the letter is taken back all the
  // same. An empty `own` stands for no unsubscribing links.
  if (sent && sent->Unsubscribing != (own.empty() ? std::vector<int32_t>() : own[0].Unsubscribing)) return;
  settings.WriteString("Tracking", "IDCMP", letters.back());
  settings.SaveTo(path);
}

/// Whom the session writes to. The list may be older than that, too.
static std::vector<std::string> PeopleOf(const TNotedSession &session, const TCampaignDocument &campaign,
                                         const TOpenSessions &open) {
  TRecord record(campaign.RecordPlaces());
  // The send has to be named before reading, since EachOfLetter below gives the keys of what is
  // followed.
  record.Follow({session.Send});
  record.Read();
  std::set<std::string> keys;
  record.EachOfLetter([&](std::string_view key) { keys.emplace(key); });
  std::vector<std::string> people;
  // erase succeeds once for each key, so an address that the session has twice is taken once, and
  // one that the record doesn't know is left out. With the keys a, b, c and a session of a and d,
  // only a is taken here; b and c are looked up in the campaign's list below.
  for (const std::string &address : open.AddressesOf(session.Id))
    if (keys.erase(KeyOfAddress(address, campaign.Recipients))) people.push_back(address);
  std::ranges::move(AddressesOf(campaign.Recipients, std::vector(keys.begin(), keys.end())),
                    std::back_inserter(people));
  return people;
}

// Changes the routing ids in the document and leaves saving the preferences to the caller; the
// people and the delayed ids are written to the folder here.
bool TakeBackSessions(TCampaignDocument &campaign, const std::string &blacklists) {
  const std::vector<TNotedSession> sessions = ForgottenSessions(campaign.Folder, campaign.OwnData);
  if (sessions.empty()) return false;
  const TOpenSessions open(blacklists);
  TRoutingRecords records;
  records.LoadFinishedRoutingIds(campaign.Folder);
  std::string &ids = campaign.Preferences.Routing.Ids;
  for (const TNotedSession &session : sessions) {
    // Done for sessions that are over as well, so their ids are back in the campaign though the
    // rest of the loop passes them by.
    ids = CleanUpRoutIDs(ids + ";" + session.Id);
    const auto people = session.IsOver ? std::vector<std::string>() : PeopleOf(session, campaign, open);
    if (people.empty()) continue; // the platform tells how it ended
    TSessionPeople(campaign.Folder, session.Id).Write(people);
    if (const TDateTime time = session.LeavesAt(blacklists))
      records.AddDelayedRoutingID(session.Id, time, TDateTime::Now());
    // Sessions that still have addresses or a known end there are not added a second time.
    if (!open.AddressesOf(session.Id).empty() || open.EndOf(session.Id)) continue;
    // Start is in seconds, so the time in milliseconds is divided by 1000. It is used only when
    // the session has no start noted.
    const int64_t start = session.Start ? session.Start : UTCTimeIn(blacklists).Milliseconds() / 1000;
    open.Add({session.Id, start, UnsubscribeRulesOf(campaign.Folder).Blacklists, LastFolder(campaign.Folder)}, people);
  }
  records.SaveDelayedRoutingIds(campaign.Folder);
  return true;
}

// When either birth is 0, the time isn't known and the folder counts as older. Equal times count
// as later.
bool WasHereBefore(const std::string &path, const std::string &campaignsFolder) {
  if (FileExists(BeginningOf(campaignsFolder))) return false; // it may have been moved here since, and be older
  const int64_t born = BirthOf(path), began = BirthOf(campaignsFolder + RecordsFolder);
  return !born || !began || born < began;
}

bool IsFromElsewhere(const std::string &campaignFolder, const std::string &ownData) {
  if (WasHereBefore(campaignFolder, FolderAbove(campaignFolder))) return false;
  // A campaign that was ever opened here has its files under their names. One folder that others find in any letter case would
  // name no letters below.
  if (const std::string settings = campaignFolder + CampaignFile::Preferences;
      !FileExists(settings) && FileExists(FindWhateverCase(settings)))
    return true;
  const std::vector<std::string> letters = LettersOf(campaignFolder);
  // Without letters there is nothing to look up, so only results that wait or an archive of them
  // can speak for another origin. An untouched draft gives false.
  if (letters.empty()) return IsMergeDue(campaignFolder) || DirectoryExists(campaignFolder + ResultsFile::Archive);
  const std::vector<std::string> notes = NotesOf(campaignFolder, campaignFolder, ownData);
  const TGone gone = GoneIn(notes);
  // One letter is enough. With the letters A and B and a note for A alone, B makes it true. Whole
  // notes are compared, so a letter inside a "gone:" note doesn't count as entered.
  return std::ranges::any_of(letters, [&](const std::string &letter) {
    return std::ranges::find(notes, letter) == notes.end() || gone.Letters.contains(letter);
  });
}

bool WasSentAtAll(const std::string &campaignFolder, const std::string &ownData) {
  return SizeOfRecord(RecordPlacesOf(campaignFolder, RecordIdOf(campaignFolder), ownData)) > 0;
}

// The same in both directions, and false when either names no letter.
bool SharesLetter(const std::string &campaignFolder, const std::string &other) {
  const std::vector<std::string> letters = LettersOf(other);
  return HasOneOf(campaignFolder, {letters.begin(), letters.end()});
}

bool IsCopy(const std::string &campaignFolder) {
  return HasOneOf(campaignFolder, MessagesOfOthers(FolderAbove(campaignFolder), campaignFolder));
}

bool IsOriginal(const std::string &campaignFolder, const std::string &ownData) {
  return !IsFromElsewhere(campaignFolder, ownData) && !IsCopy(campaignFolder);
}

// None when the question was left without an act, so that callers can put off the decision instead
// of taking silence for "theirs".
std::optional<bool> AskWhose(TAsk &ask, const std::string &text, const char *ours, const char *theirs) {
  const TAct act = AskAct(
      ask, {.text = text, .caption = Loc("qsDialogCaptionAttention"), .acts = {ours, theirs}, .enterLeaves = true});
  return act ? std::optional(act == ours) : std::nullopt;
}

std::optional<bool> AskWhoHasSent(TAsk &ask, const std::string &campaign) {
  return AskWhose(ask, LocFormat("qsWhoHasSent", campaign), "qsWhoHasSentWe", "qsWhoHasSentOthers");
}

// When the campaign is from here, only the former messages that aren't go. Otherwise the foreign
// messages are forgotten, and a campaign that names a letter of one that went also loses its
// campaign id.
void KeepOwnMessages(const std::string &campaignFolder, const std::string &ownData) {
  // Asked first, because the answer rests on the letters that the calls below may remove.
  const bool isAnother = HasLetterOfGone(campaignFolder, ownData);
  if (!isAnother && WasSentFromHere(campaignFolder, campaignFolder, ownData))
    return ForgetFormerMessages(campaignFolder, FormerMessagesNotSentFromHere(campaignFolder, campaignFolder, ownData));
  ForgetForeignMessages(campaignFolder);
  if (!isAnother) return;
  // Compared with false on purpose: none isn't equal to it. With the same words the id stays, and
  // with it the record of whom the campaign has reached.
  if (IsGoneOne(campaignFolder, campaignFolder, ownData) == false) // whom the one that went has reached may get this
    WriteFile(campaignFolder + CampaignFile::Id, NewRecordId());
  ForgetCampaignId(campaignFolder);
}

void KeepOwnLinks(const std::string &campaignFolder, const std::string &blacklists) {
  const std::string file = campaignFolder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(file);
  const std::string message = settings.ReadString("Tracking", "IDCMP");
  if (message.empty()) return;
  // Saved before the sent message is looked up, so it holds even when none is found and the links
  // stay unchanged.
  settings.WriteBool("Tracking", "LinksGiven", true);
  settings.SaveTo(file);
  const std::optional<TFormerMessage> sent = FindSentMessage(message, blacklists);
  if (!sent) return;
  TIni included = TIni::FromFile(campaignFolder + CampaignFile::Included);
  TLinkCounters links(included);
  // A copy, because MarkUnsubscribing changes the links in place; the files are written only when
  // something differs from it.
  const std::vector<TTrackedLink> before = links.Items();
  links.MarkUnsubscribing(*sent);
  if (links.Items() == before) return;
  links.Save(included);
  TFileSet files(campaignFolder);
  files.Put(CampaignFile::Included, included.Text());
  NoteChangedFiles(files, campaignFolder);
  files.Commit();
}

void ForgetCampaignId(const std::string &campaignFolder) {
  TIni settings = TIni::FromFile(campaignFolder + CampaignFile::Preferences);
  settings.EraseKey("Others", "CampaignID");
  settings.SaveTo(campaignFolder + CampaignFile::Preferences);
}

// Works out who is reached from the folder's own files, then reduces those files to people on the
// list. Addresses are returned once each, without those whom `known` has.
std::vector<std::string> KeepReachedOfItsList(const std::string &folder, TAsk &ask, const TRecordPlaces &known) {
  TRecord record(known);
  // With the default `known` the place is empty, nothing is read, and the record leaves nobody
  // out.
  if (DirectoryExists(known.Shared)) record.Read();
  const TWorkFolder aside; // its id may be that of a campaign here, whose record it has nothing to say in
  TCampaignDocument document;
  document.Load(folder);
  // Set before PrepareRecipients, so that the list is prepared with an empty record and not with
  // the one its id leads to.
  document.Record = std::make_shared<TRecord>(TRecordPlaces{aside.Path() + "record/", ""});
  PrepareRecipients(document);
  std::set<std::string, std::less<>> people, reachedPeople;
  std::vector<std::string> addresses;
  const int email = document.Recipients.GetFieldByContent(ContentKind::Email),
            md5 = document.Recipients.GetFieldByContent(ContentKind::Md5),
            sent = document.Recipients.GetFieldByContent(ContentKind::Sent);
  bool hasWrongKeys = false;
  for (const TRow row : document.Recipients.Rows()) {
    const std::string key = KeyOfAddress(row.GetField(email), document.Recipients);
    // Either sign is enough: an entry among the reached, or a state other than not sent in the
    // row.
    const bool isReached = document.Reached.Has(key) || ReadSentState(row.GetField(sent)) != SentState::NotSent;
    people.insert(key);
    // insert tells whether the key is new. An address in three rows, two of them marked as sent,
    // is returned once.
    if (isReached && !record.HasReached(key) && reachedPeople.insert(key).second)
      addresses.emplace_back(row.GetField(email)); // by any of his rows
    if (row.IsEmptyField(md5) || row.GetField(md5) == key) continue;
    hasWrongKeys = true; // of other people, who would never get it
    row.SetField(md5, key);
  }
  // Comes before any file is deleted, so a save that fails leaves the files about reached people
  // as they were.
  if (hasWrongKeys && !document.SaveRecipients(ask)) throw EAbort();
  std::string reached;
  // The key ends at the first tab or carriage return: "abc\t5" gives "abc". A line without either
  // is taken whole, since substr with npos goes to the end.
  for (const std::string &line : StringToList(document.Reached.Text(TDataList()), '\n'))
    if (people.contains(line.substr(0, line.find_first_of("\t\r")))) reached += line + "\n";
  for (const char *file : {CampaignFile::Reached, CampaignFile::Received, CampaignFile::Tried, CampaignFile::Elsewhere,
                           CampaignFile::Renewed})
    if (FileExists(folder + file)) DeleteFile(folder + file);
  // The former file is deleted by now, so when nobody on the list was reached, none remains.
  if (!reached.empty()) WriteFile(folder + CampaignFile::Reached, reached);
  return addresses;
}

// With an unchanged id there is nothing to ask. Otherwise the keys come from the record under
// `former`, and only those that the present list also has are asked about.
void AskAboutFormerReaders(TAsk &ask, const std::string &folder, const std::string &former, const std::string &ownData,
                           std::vector<std::string> &leftOut) {
  if (RecordIdOf(folder) == former) return;
  TCampaignDocument document;
  document.Load(folder);
  PrepareRecipients(document);
  TRecord record(RecordPlacesOf(folder, former, ownData));
  record.Read();
  std::vector<std::string> keys;
  record.Each([&](std::string_view key) { keys.emplace_back(key); }, [](std::string_view) {});
  const std::vector<std::string> people = AddressesOf(document.Recipients, keys);
  if (people.empty()) return;
  // Yes frees these people for the send, no marks them as reached. Either way the matter is
  // settled for them, which is why they leave `leftOut` below.
  MayRepeat(ask, LocFormat("qsOtherVersionReached", static_cast<int>(people.size()), NamesOf(people)))
      ? document.Reached.Free(document.Recipients, people)
      : document.Reached.Reach(document.Recipients, people);
  document.SaveRecipients(ask);
  const std::set<std::string> asked(people.begin(), people.end());
  std::erase_if(leftOut, [&](const std::string &address) { return asked.contains(address); });
}

void TellLeftOutByArchive(TAsk &ask, const std::vector<std::string> &people) {
  if (!people.empty())
    ask.Tell(LocFormat("qsArchiveLeavesOut", static_cast<int>(people.size()), NamesOf(people), Loc("qsSendReset")),
             Picture::Information);
}
