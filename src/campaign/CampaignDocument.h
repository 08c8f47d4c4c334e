// All that the files of one campaign hold, as a value: it needs neither a window nor the rest of the program, and a
// copy, which shares the text of the list, can be written or sent on another thread while the campaign is edited.
#pragma once
#include "campaign/CampaignPreferences.h"
#include "campaign/MessageContent.h"
#include "campaign/ReachedPeople.h"
#include "campaign/Record.h"
#include "campaign/SeenFiles.h"
#include "campaign/SendHistory.h"
#include "data/DataList.h"
#include "message/MessageSnapshot.h"
#include "message/References.h"
#include "shared/Ask.h"
#include "shared/Dates.h"
#include <memory>
#include <string>
#include <vector>

class TCampaignDocument {
public:
  std::string Folder; // empty while no campaign is open
  TCampaignPreferences Preferences;
  TMessageContent Content;
  TDataList Recipients;
  TReachedPeople Reached;
  std::string Id;                  // of the record; copies that write to the same people have the same
  std::shared_ptr<TRecord> Record; // none until the list is prepared
  std::string OwnData;             // where the person keeps a copy of the record; empty: nowhere
  TRecordPlaces RecordPlaces() const { return RecordPlacesOf(Folder, Id, OwnData); }
  std::string Renewed; // the text of CampaignFile::Renewed, which goes with the list
  TSendHistory History;
  TSeenFiles Seen; // as Load found them
  /// Conditional contents: their texts belong to the installation, their rules to the campaign. Before Load they are those of
  /// the installation; the folder may hold other words for some (KeptTexts.h).
  TReferences References;
  /// Those that the message names, also by way of another.
  std::vector<const TReference *> UsedTexts() const;
  std::vector<std::string> Captions() const; // of the list's columns
  std::string EmailField() const;            // the placeholder of that with the addresses
  /// Those that rules may name. None before there are people: the columns come with their list.
  std::vector<std::string> RuleCaptions() const {
    return Recipients.GetCount() ? Captions() : std::vector<std::string>();
  }

  /// Opens the folder. What an older file doesn't say stays as it is here. True when something was mended or added
  /// that the next save stores. Throws EFileError, or ETovarelle for a folder that is no campaign.
  bool Load(const std::string &folder);

  /// Reads the message alone, for who takes it elsewhere: HTML, text version, links, and the settings.
  bool LoadMessage(const std::string &folder);

  /// Writes all files as one unit: until it is whole the folder keeps the old ones, also when the program dies.
  /// A file that can't be written is asked about; false when the person gave up, and then nothing has changed.
  /// Pictures, local copies and attachments that the message no longer uses stay (ClearUnusedFromHtmlCacheIncluded).
  /// Nobody else deletes files of a campaign, since what an editor dropped is still the saved message's.
  ///
  /// With `seen` nothing is written either when another program has written there since: then `seen` still says so
  /// (AreTouched). After a save it is what was written.
  bool Save(const std::string &folder, TAsk &ask, TSeenFiles *seen = nullptr) const;
  /// The same for the list alone, with all that tells who was reached.
  bool SaveRecipients(TAsk &ask) const;
  /// The sessions that another program has written into the folder join those known here, with their counts.
  void TakeOverSending();
  /// The folders and files of a campaign without content.
  void SaveNew() const;

  /// LossIn of the campaign's texts, in the message's charset.
  std::string FindLoss() const;
  /// Of the files' charset, which is the message's; UTF-8 for one that nobody knows.
  int CodePage() const;

  /// All HTML that recipients may get, with the campaign's variables, which may hold any part of it.
  std::string WholeHtml() const;

  /// Another name for a merge field ("{Ville}", "{Town}"), or another address, in the message and in the rules.
  void ReplaceEverywhere(std::string_view oldText, std::string_view newText);

  /// Reads the list alone anew. True when its file has a form that the next save changes.
  bool LoadRecipients();
  /// Writes the number of recipients alone, after the list was changed on the disk.
  bool ForceSaveNbDestsIni() const;

  int SentCount() const;   // recipients that count as reached
  int BarredCount() const; // whom the latest checks have left out as bounces or complaints
  /// People who got the present letter, whether they still stand in the list or not.
  int ReachedCount() const;
  /// One message of it has left for the person, and none since.
  bool HasOneLetter(std::string_view key) const;
  /// By the clock of this machine, when the present letter left for the person; none for who didn't get it.
  TDateTime GotLetter(std::string_view key) const;
  /// The record, which knows more of them. None before the list is prepared.
  TRecord *LetterRecord() const;
  bool AllDestHaveReceived() const;
  /// As a campaign that was never sent and never followed: nobody counts as reached.
  void ForgetSending();
  /// What the message says now, for SentWords.
  std::string Words() const;
  /// The same of its sentences and attachments (WordSketch.h).
  std::string Sentences() const;
  /// Of a message that was sent days ago, and said these.
  bool IsNextIssueOf(std::string_view words) const;
  /// It says something else than the latest send did, which isn't only a correction.
  bool HasNewText() const;
  /// By their digests, the messages that the original of this copy, and those before it, had sent last: as long as somebody has
  /// only corrected the copy it is the same one to people, whatever was corrected in the original since. Else none, but
  /// those of a draft, whose copies may be sent first; a new text in a sent campaign is one, too.
  std::vector<std::string> SentByOriginals() const;
  /// For a copy of this one. `last`: by its digest, what was sent last here.
  std::vector<std::string> OriginalsOfCopy(const std::string &last) const;
  /// To be called when all else is copied.
  void NoteOriginals(const std::vector<std::string> &sent);
  /// Everybody is included again: what comes next is no draft of what was sent. But copies and versions may have sent the same
  /// message, or will.
  void ForgetOriginals();
  /// What was sent as the first draft stands in a record that is left to other versions: it is no message of theirs.
  void ForgetFirstDraft();
  /// The next letter is tracked again when only the last one had to leave without that.
  void FollowAgain();
  /// What sends and the online services have left in a copy of a campaign.
  static void DeleteFilesOfSending(const std::string &folder);
  /// Makes references into another campaign's folder, from which the files were copied, lead into `folder`.
  void ChangeRootFolder(const std::string &folder);

  /// The parts of a snapshot that change while a send is being prepared.
  std::vector<TMessageColumn> MessageColumns() const;
  TTrackingInfos TrackingInfos() const;

  /// `companies` have blanks between them. None when the sender's own is one of them.
  std::vector<std::string> OthersAmong(const std::string &companies) const;

  /// Deletes pictures and attachments of the folder that this campaign doesn't use: for who has saved it there, and is alone
  /// (TOpenFolder::WhileAlone).
  void ClearUnusedFromHtmlCacheIncluded(const std::string &folder) const;

private:
  friend class TSession;
  /// What the campaign gives to a message. TSession::Snapshot adds options, signature and the service's addresses.
  TMessageSnapshot Snapshot(BuildPurpose purpose, SendMode mode) const;
  void LoadHistory();
  std::vector<std::string> TracesOfDraft() const;
};

/// The words around the first character that the charset lacks, as people see them; empty without one.
std::string LossIn(std::string_view text, int codePage);

/// Puts a campaign's list among files that are replaced together. Throws ETovarelle.
void PutRecipientList(TFileSet &files, TDataList &list);
