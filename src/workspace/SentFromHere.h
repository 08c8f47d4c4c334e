// Which of the messages that the campaigns name were sent from here: the rule of campaign/ForeignFiles.h for folders that people
// put among their campaigns, and for archives.
//
// The record of what was sent knows every message (campaign/Record.h). It begins at the first start that finds some: these are
// entered, once; what comes later without an entry is somebody else's.
#pragma once
#include "campaign/Record.h"
#include "shared/Ask.h"
#include <optional>
#include <string>
#include <vector>

class TCampaignDocument;

/// All that the campaign names as its own, as the online service knows them.
std::vector<std::string> LettersOf(const std::string &campaignFolder);
/// Of what people read. Whoever once got the archive of a newsletter has its ids, and may write another one under them.
std::string DigestOfWords(const std::string &campaignFolder);
/// While the campaign lies in the archive, or when it was deleted, its record has a digest of its words and its letters. `place`:
/// the folder that it gets.
void NoteGone(const std::string &campaignFolder, const std::string &ownData);
void ForgetGone(const std::string &campaignFolder, const std::string &place, const std::string &ownData);
/// Whether this is the one that went under its record; none when no one did.
std::optional<bool> IsGoneOne(const std::string &campaignFolder, const std::string &place, const std::string &ownData);
/// The folder names a letter of one that went, and didn't come back by the program.
bool HasLetterOfGone(const std::string &campaignFolder, const std::string &ownData);

/// They were sent from here. `place`: the folder that the campaign gets.
void EnterMessages(const std::string &campaignFolder, const std::string &place, const std::string &ownData);
/// Does so for all campaigns of the folder, unless it was done. The folder's file ".sent/begun" tells.
void EnterPresentMessages(const std::string &campaignsFolder, const std::string &ownData);
/// A folder from before the campaign was sent came back, from a backup, say: the record knows the message by which its results go
/// on arriving. Not when other links unsubscribe in it: whoever clicks there is listed. Throws ETovarelle.
void TakeBackMessage(const std::string &campaignFolder, const std::string &ownData, const std::string &blacklists);
/// The same for sessions at the platform: it is asked about them again, and they can be canceled. True when there were any.
/// Throws EFileError.
bool TakeBackSessions(TCampaignDocument &campaign, const std::string &blacklists);
/// The folder or archive lay there before the record began, which it hasn't yet.
bool WasHereBefore(const std::string &path, const std::string &campaignsFolder);
/// The record doesn't know the message by which the campaign would fetch results or block people: it is somebody else's, or its
/// record comes later or was left behind, since it is hidden. The program does nothing for it by itself until a person says.
bool IsFromElsewhere(const std::string &campaignFolder, const std::string &ownData);
/// Its record has somebody.
bool WasSentAtAll(const std::string &campaignFolder, const std::string &ownData);
/// Both name a message.
bool SharesLetter(const std::string &campaignFolder, const std::string &other);
/// Another campaign here had one of its messages before: what waits in this folder may come from somebody else.
bool IsCopy(const std::string &campaignFolder);
/// Neither is it: what waits there are its own results.
bool IsOriginal(const std::string &campaignFolder, const std::string &ownData);
/// True: this person or a colleague. None when he doesn't say. `ours` and `theirs` are the acts.
std::optional<bool> AskWhose(TAsk &ask, const std::string &text, const char *ours, const char *theirs);
std::optional<bool> AskWhoHasSent(TAsk &ask, const std::string &campaign);
/// Takes from the campaign what it says of messages that weren't sent from here. Throws ETovarelle.
void KeepOwnMessages(const std::string &campaignFolder, const std::string &ownData);
/// Whoever had the campaign may have named other links that unsubscribe, and other addresses for those that people have in their
/// mails. The next send gives these no new ones.
void KeepOwnLinks(const std::string &campaignFolder, const std::string &blacklists);
/// It gets one when it is opened.
void ForgetCampaignId(const std::string &campaignFolder);
/// A stranger may know this person's customers, and say that they have got it already: only whom the campaign's own list shows
/// counts as reached. Returns their addresses, but for those whom the `known` record has reached.
std::vector<std::string> KeepReachedOfItsList(const std::string &folder, TAsk &ask, const TRecordPlaces &known = {});
/// The campaign was given another record than it had, `former`: it may be a corrected version of what people here have got.
/// A person decides whether these get it, too, whatever its own list says: they aren't among the `leftOut` any more. Throws
/// ETovarelle.
void AskAboutFormerReaders(TAsk &ask, const std::string &folder, const std::string &former, const std::string &ownData,
                           std::vector<std::string> &leftOut);
void TellLeftOutByArchive(TAsk &ask, const std::vector<std::string> &people);
