// Writes what a send does into the campaign's history: a node for the day, one for the session and a line for each thing
// worth telling. Also makes the page that people print or pass on.
#pragma once
#include "campaign/SendHistory.h"
#include "shared/Dates.h"
#include <string>
#include <string_view>

class TSessionHistory {
public:
  /// The node of the session is made with the first line, or with an empty one.
  TSessionHistory(TSendHistory &history, bool isTest) : history_(history), isTest_(isTest) {}
  void HistoryWrite(std::string_view line = {}, TDateTime now = TDateTime::Now());

private:
  size_t DayNode(TDateTime now);
  TSendHistory &history_;
  const bool isTest_;
  size_t session_ = 0; // 0: none yet, since the root is the first node
};

/// "Report.html": the whole history as nested lists.
std::string HistoryReport(const TSendHistory &history, std::string_view campaign);

/// "yyyymmddhhnn", or with seconds and milliseconds.
std::string GetStartDateTime(bool withSeconds = false, TDateTime date = TDateTime::Now());
