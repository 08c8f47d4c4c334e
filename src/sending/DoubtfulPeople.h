// People of whom nobody knows whether they got a message: the server had all of it and never answered, or the program or
// the machine ended just then. They count as reached, since nobody is written to twice; they are named, and the person may
// decide otherwise.
#pragma once
#include <span>
#include <string>
#include <vector>

class TAsk;
class TCampaign;
class TCampaignDocument;
class TDataList;
class TRecord;
class TRecipients;

/// Whether to write to somebody again. `leave`: what a "no" is called.
bool MayRepeat(TAsk &ask, const std::string &text, const char *leave = "qsKeepReachedYes");

/// True when they shall get the message with the next send, perhaps for the second time.
bool AskWhetherToRepeat(TAsk &ask, const std::string &campaign, std::span<const std::string> people);

/// About those in nobody's doubt, once for all programs: the record keeps the answer. Gives those who count as reached since
/// nobody knows; the list hears of it by TRecipients::FreePeople. Throws EFileError.
std::vector<std::string> AskAboutUnanswered(TAsk &ask, TCampaignDocument &campaign);

/// Who they are, for people; empty without any. They count as reached, though nobody knows it yet.
std::string TextOfDoubtful(const TDataList &recipients, const TRecord &record);
/// How many it tells of. They count as reached.
int CountDoubtful(const TDataList &recipients, const TRecord &record);
/// Why a send has nobody left: others have sent it, or may be at it still.
std::string TextOfSentMeanwhile(const TDataList &recipients, const TRecord &record);
/// The same for a campaign that isn't open.
std::string TextOfDoubtful(const std::string &campaignFolder);

/// After a send whose program ended before it. Gives those who count as reached since nobody knows.
std::vector<std::string> AskAboutDoubtful(TAsk &ask, TCampaignDocument &campaign);

/// The same for the open campaign, which another program was sending: its history tells of that send then.
void TakeInterruptedSession(TAsk &ask, TCampaign &campaign);
