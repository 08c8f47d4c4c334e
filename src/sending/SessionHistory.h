// Writes what a send does into the campaign's history: a node for the day, one for the session and a line for each thing
// worth telling. Also makes the page that people print or pass on.
#pragma once
#include "campaign/SendHistory.h"
#include "shared/Dates.h"
#include <string>
#include <string_view>
#include <vector>

class TCampaignDocument;
struct TDeletedPeople;

class TSessionHistory {
public:
  /// The node of the session is made with the first line, or with an empty one.
  TSessionHistory(TSendHistory &history, bool isTest) : history_(history), isTest_(isTest) {}
  /// `details` stand below the line, closed until somebody wants to read them.
  void HistoryWrite(std::string_view line = {}, const std::vector<std::string> &details = {},
                    TDateTime now = TDateTime::Now());

  const THistoryNode &Heading() const { return heading_; }

private:
  friend THistoryNode WriteDeleted(TSendHistory &history, const TDeletedPeople &people);
  friend void WriteHaveMessage(TSendHistory &history, const std::vector<std::string> &people,
                               const std::vector<std::string> &successors);
  friend bool WriteReachedTwice(TSendHistory &history, const std::vector<std::string> &people);
  friend bool WriteInterruptedSession(TCampaignDocument &campaign, const std::vector<std::string> &doubtful);
  void Begin(const std::string &text, TDateTime now);
  TSendHistory &history_;
  const bool isTest_;
  THistoryNode heading_; // of the session, once it is there
};

/// Whom the checks have taken out of the list: nobody is lost without a trace, whatever becomes of the send. The heading, for
/// when they come back.
THistoryNode WriteDeleted(TSendHistory &history, const TDeletedPeople &people);

/// Who is left out of a send since he has its message already. `successors`: those of them at whose address somebody
/// else has got it.
void WriteHaveMessage(TSendHistory &history, const std::vector<std::string> &people,
                      const std::vector<std::string> &successors);

/// Who was killed amid a send wrote none of it into the history: now the record tells how many were reached, and until
/// when. False when there was no such session.
bool WriteInterruptedSession(TCampaignDocument &campaign, const std::vector<std::string> &doubtful);

/// They shall get the message again: a session that has named them as in doubt says so.
void WriteRepeated(TSendHistory &history, const std::vector<std::string> &people);

/// False when a colleague's program has named them there already.
bool WriteReachedTwice(TSendHistory &history, const std::vector<std::string> &people);

/// "Report.html": the whole history as nested lists.
std::string HistoryReport(const TSendHistory &history, std::string_view campaign);
