// Sending a campaign anew: who was reached, and what came of it, is forgotten. Take in the record of sends before
// (TRecipients::EmailsDbMerge), else it brings the flags back.
#pragma once
#include "data/ImportedList.h"
#include "session/AccountAnswer.h"
#include <optional>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

class TCampaign;
class TRowlists;
class TSession;

/// Says how many people another send would write to once more, and whether they know the message already. `lists`: who may not
/// be written to. Throws EFileError.
std::string QuestionBeforeClear(const TSession &session, const TRowlists *lists);
/// How many another send would leave out, since they have got an earlier message of this campaign, and not this one: nobody while
/// the latest send isn't at its end, and may go on with this text. Throws EFileError.
int CountOfEarlierMessages(const TSession &session);
/// This very message has left from here, perhaps before everybody was included again: an archive of it came back, say.
bool WasSentBefore(const TSession &session);
/// Who has got this very message, or nobody knows which one, while others have only got earlier ones: keys. Throws EFileError.
std::vector<std::string> WhoHasThisMessage(const TSession &session);
/// The message with these digests, by those of all its wordings: somebody may have corrected the original after its send, or the
/// copy before its own. Throws EFileError.
std::vector<std::string> InAllWordings(const TSession &session, std::vector<std::string> message);
/// A copy that says something else than its originals did days ago, another date, say, is no version of them: to be called before
/// it leaves. Throws EFileError.
void ForgetEarlierIssues(TSession &session);
/// Who has got this message from other campaigns, in whatever wording (WordingsOf), or will get it as planned: keys. Not whose
/// mail came back from there.
std::unordered_set<std::string> WhoHasItElsewhere(const TSession &session);
/// Who isn't reached here and has got this message, in whatever wording, by whichever campaign: it is a copy in which somebody
/// forgot to write another one, or a copy has gone on with the send that was stopped here. When nobody is reached here, also by
/// this one: perhaps a colleague has included everybody again and is about to write another message. Not who was to get it again
/// from here (TSendRecord::Repeat), unless others have written to him since. `known`: by which records (KnownOfMessage).
std::vector<std::string> WhoWouldGetItAgain(const TSession &session, std::string *known = nullptr);
/// Who has got the message with these digests, or will get it as planned; without `areMarked` only whom nobody has reached here.
std::vector<std::string> WhoWouldGetItAgain(const TSession &session, const std::vector<std::string> &digests,
                                            bool areMarked = false, std::string *known = nullptr);
/// Who has it from this very campaign. Since then somebody has typed a new address into his row. `list`: that of the campaign, or
/// its copy on another thread.
std::vector<TMovedPerson> WhoHasItAtFormerAddress(const TSession &session, const TDataList &list);
/// The folders of the campaigns that have sent the open one's message, in whatever wording, or will, to one of these people: keys.
std::vector<std::string> CampaignsWithMessage(const TSession &session, const std::vector<std::string> &people);
/// Of these addresses in the list, whose were somebody else's in the lists of those campaigns: their present people, with names.
std::vector<std::string> PeopleAtAddressesOfOthers(const TSession &session, const TDataList &list,
                                                   const std::vector<std::string> &addresses,
                                                   const std::vector<std::string> &campaigns);
/// Colleagues may have typed nearly the same text into campaigns of their own. Not those with next week's newsletter, nor with
/// the next offers in the same frame.
struct TSameWords {
  std::vector<std::string> Sent;    // in the last days: digests of messages
  std::vector<std::string> Planned; // folders of campaigns that wait for their time
};
TSameWords FindSameWords(const TSession &session);
/// Of the campaigns that the online service knows as sent, this one or another with this very message, but whose record lacks
/// people here: the one that had reached most.
std::optional<TReportedSend> SentUnknownHere(const TSession &session);
/// A campaign that was copied in the file manager has its original's record, so that nobody gets a message twice. What one of them
/// is about to forget doesn't concern the other. Throws EFileError.
void TakeOwnRecord(TCampaign &campaign);
/// The record is hidden, and stayed behind when somebody copied his campaigns to another computer. Their lists know whom they
/// reached: without a record a copy of the message would go to the same people. Throws ETovarelle.
void FillMissingRecord(TSession &session);
/// Nobody counts as reached but these keys, and the campaign as never sent.
void EmailsDbClear(TCampaign &campaign, std::span<const std::string> except = {});
/// The same, and the results go. Throws ETovarelle when their files have to stay (see TCampaign::DeleteResults); then nothing
/// has changed.
void TrackingAndEmailsDBClear(TCampaign &campaign, std::span<const std::string> except = {});
