#include "sending/SessionHistory.h"
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "sending/RecipientPass.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include <algorithm>

namespace {

enum Depth { Root = 0, Day = 1, Session = 2, Line = 3, Detail = 4 };
constexpr size_t MostDetails = 10'000;

/// The place behind the node and all that lies below it.
size_t EndOf(const std::vector<THistoryNode> &nodes, size_t node) {
  size_t end = node + 1;
  while (end < nodes.size() && nodes[end].Depth > nodes[node].Depth) ++end;
  return end;
}

std::string TimeText(TDateTime time) {
  return FormatDateTime(IsDayFirstLanguage() ? "hh:nn:ss" : "h:nn:ss AM/PM", time);
}

} // namespace

size_t TSessionHistory::DayNode(TDateTime now) {
  auto &nodes = history_.Nodes;
  if (nodes.empty()) nodes.push_back({Root, Loc("qsHistorycaption")});
  const std::string today = DateInWords(now);
  for (size_t i = nodes.size(); i-- > 1;)
    if (nodes[i].Depth == Day && nodes[i].Text == today) return i;
  nodes.push_back({Day, today});
  return nodes.size() - 1;
}

void TSessionHistory::Begin(const std::string &text, TDateTime now) {
  auto &nodes = history_.Nodes;
  session_ = EndOf(nodes, DayNode(now));
  nodes.insert(nodes.begin() + static_cast<ptrdiff_t>(session_), {Session, text});
}

void TSessionHistory::HistoryWrite(std::string_view line, const std::vector<std::string> &details, TDateTime now) {
  auto &nodes = history_.Nodes;
  // The person may have gone on in a copy meanwhile, whose history is another one.
  const bool isThere = session_ > 0 && session_ < nodes.size() && nodes[session_].Depth == Session;
  if (!isThere) Begin(LocFormat(isTest_ ? "qsBeginTestSession" : "qsBeginSession", TimeText(now)), now);
  if (line.empty()) return;
  std::vector<THistoryNode> added = {{Line, std::string(line)}};
  for (size_t i = 0; i < std::min(details.size(), MostDetails); ++i) added.push_back({Detail, details[i]});
  if (details.size() > MostDetails) added.push_back({Detail, "..."});
  nodes.insert(nodes.begin() + static_cast<ptrdiff_t>(EndOf(nodes, session_)), added.begin(), added.end());
}

void WriteDeleted(TSendHistory &history, const TDeletedPeople &people) {
  if (people.Blocked.empty() && people.Duplicates.empty()) return;
  const TDateTime now = TDateTime::Now();
  TSessionHistory session(history, false);
  session.Begin(LocFormat("qsDeletedBySend", TimeText(now)), now);
  for (const auto &[key, deleted] :
       {std::pair("qsDeletedBlocked", &people.Blocked), std::pair("qsDeletedDuplicates", &people.Duplicates)})
    if (!deleted->empty()) session.HistoryWrite(LocFormat(key, static_cast<int>(deleted->size())), *deleted, now);
}

bool WriteInterruptedSession(TCampaignDocument &campaign, const std::vector<std::string> &doubtful) {
  if (!campaign.Record) return false;
  bool isWritten = false;
  for (const TRecord::TInterrupted &session : campaign.Record->Settle()) {
    if (session.Reached <= 0) continue;
    const TDateTime last = UTCToLocal(TDateTime::FromUnixTime(session.Time * 1000));
    TSessionHistory history(campaign.History, false);
    history.Begin(LocFormat("qsInterruptedSession", TimeText(last)), last);
    history.HistoryWrite(LocFormat("qsSentResult", session.Reached));
    campaign.Preferences.SendCount += session.Reached;
    ++campaign.Preferences.SessionCount;
    if (const int count = static_cast<int>(doubtful.size()); count > 0 && !isWritten)
      history.HistoryWrite(LocFormat("qsDoubtfulResult", count), doubtful);
    isWritten = true;
  }
  return isWritten;
}

std::string HistoryReport(const TSendHistory &history, std::string_view campaign) {
  std::string page = "<html><head><meta charset=\"utf-8\">\r\n</head><body>\r\n<HR width=\"100%\">\r\n"
                     "<div class=\"header\" align=\"center\">" +
                     HtmlToText(Loc("qsHtmlReport")) + " " + HtmlToText(campaign) + "</div>\r\n<HR width=\"100%\">\r\n";
  int open = -1; // depth of the innermost list
  const auto closeTo = [&](int depth) {
    for (; open >= depth; --open) page += "</ul>\r\n";
  };
  constexpr const char *lists[] = {"<ul type=\"square\">\r\n", "<ul type=\"circle\">\r\n", "<ul type=\"disc\">\r\n",
                                   "<ul>\r\n"};
  for (size_t i = 0; i < history.Nodes.size(); ++i) {
    const THistoryNode &node = history.Nodes[i];
    const bool hasDetails = node.Depth == Line && i + 1 < history.Nodes.size() && history.Nodes[i + 1].Depth > Line;
    closeTo(node.Depth);
    const std::string text = HtmlToText(node.Text);
    if (node.Depth == Day) page += "<li><span class=\"bleu\">" + text + "</span>";
    else if (node.Depth != Root) page += "<li>" + text;
    if (node.Depth < Line || hasDetails) page += lists[open = node.Depth];
    else page += "\r\n";
  }
  closeTo(Root);
  return page + "</body></html>\r\n";
}
