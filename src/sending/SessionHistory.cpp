/*
 * Keeps the story of a campaign's sends in a flat list of nodes, where depth alone says what
 * belongs to what: the deeper nodes behind one are its own. TSessionHistory puts in a heading and
 * finds it again by its value before adding a line, so no position has to stay valid between
 * calls. The free functions write whole sessions through it, except WriteRepeated, which rewords
 * lines that stand there, and HistoryReport, which turns the list into nested HTML lists.
 */
#include "sending/SessionHistory.h"
#include "base/Files.h"
#include "campaign/CampaignDocument.h"
#include "sending/RecipientPass.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include <algorithm>
#include <span>

namespace {

// The first four are also indexes into the list tags of HistoryReport, so their order and the
// start at 0 matter.
enum Depth { Root = 0, Day = 1, Session = 2, Line = 3, Detail = 4 };

std::string TimeText(TDateTime time) {
  return FormatDateTime(IsDayFirstLanguage() ? "hh:nn:ss" : "h:nn:ss AM/PM", time);
}

} // namespace

void TSessionHistory::Begin(const std::string &text, TDateTime now) {
  heading_ = {Session, text};
  // The end of its day needn't be the end of the history: an interrupted session is written later,
  // under its own time.
  const size_t place = history_.EndOfDay(DateInWords(now));
  history_.Nodes.insert(history_.Nodes.begin() + static_cast<ptrdiff_t>(place), heading_);
}

void TSessionHistory::HistoryWrite(std::string_view line, const std::vector<std::string> &details, TDateTime now) {
  auto &nodes = history_.Nodes;
  // Others add to the history too, and the person may have gone on in a copy meanwhile, which has another one.
  const auto find = [&] { return std::find(nodes.rbegin(), nodes.rend(), heading_).base(); };
  // The search runs backwards, so the latest of equal headings wins. base() points behind it, and
  // equals begin() only when there is none.
  if (find() == nodes.begin()) Begin(LocFormat(isTest_ ? "qsBeginTestSession" : "qsBeginSession", TimeText(now)), now);
  if (line.empty()) return;
  const std::vector<THistoryNode> added = HistoryLine(line, details);
  // Searched anew, since Begin may have moved the nodes. The line goes behind the earlier ones of
  // this session and before the next session or day, even when others were added meanwhile.
  const auto end = std::find_if(find(), nodes.end(), [](const THistoryNode &node) { return node.Depth <= Session; });
  nodes.insert(end, added.begin(), added.end());
}

THistoryNode WriteDeleted(TSendHistory &history, const TDeletedPeople &people) {
  if (people.Blocked.empty() && people.Duplicates.empty()) return {};
  const TDateTime now = TDateTime::Now();
  TSessionHistory session(history, false);
  session.Begin(LocFormat("qsDeletedBySend", TimeText(now)), now);
  for (const auto &[key, deleted] :
       {std::pair("qsDeletedBlocked", &people.Blocked), std::pair("qsDeletedDuplicates", &people.Duplicates)})
    if (!deleted->empty()) session.HistoryWrite(LocFormat(key, static_cast<int>(deleted->size())), *deleted, now);
  return session.heading_;
}

void WriteHaveMessage(TSendHistory &history, const std::vector<std::string> &people,
                      const std::vector<std::string> &successors) {
  const TDateTime now = TDateTime::Now();
  TSessionHistory session(history, false);
  session.Begin(LocFormat("qsLeftOutBySend", TimeText(now)), now);
  session.HistoryWrite(LocFormat("qsHaveMessageResult", static_cast<int>(people.size())), people, now);
  if (!successors.empty())
    session.HistoryWrite(LocFormat("qsSuccessorsResult", static_cast<int>(successors.size())), successors, now);
}

bool WriteReachedTwice(TSendHistory &history, const std::vector<std::string> &people) {
  const std::vector<THistoryNode> names = HistoryLine("", people);
  // Only the details are compared, not the line above them: the same names in the same order, also
  // amid a longer list, count as told.
  if (!std::ranges::search(history.Nodes, std::span(names).subspan(1)).empty()) return false;
  const TDateTime now = TDateTime::Now();
  TSessionHistory session(history, false);
  session.Begin(LocFormat("qsReachedTwiceSession", TimeText(now)), now);
  session.HistoryWrite(LocFormat("qsReachedTwiceResult", static_cast<int>(people.size())), people, now);
  return true;
}

bool WriteInterruptedSession(TCampaignDocument &campaign, const std::vector<std::string> &doubtful) {
  if (!campaign.Record) return false;
  bool isWritten = false;
  for (const TRecord::TInterrupted &session : campaign.Record->Settle()) {
    // Doubtful people are named once, in the first session from Settle, even if it reached nobody.
    // With 2 of them and sessions that reached 0, 0 and 5, the first and the third are written.
    const bool namesDoubtful = !doubtful.empty() && !isWritten;
    if (session.Reached <= 0 && !namesDoubtful) continue;
    const TDateTime last = UTCToLocal(TDateTime::FromUnixTime(session.Time * 1000));
    TSessionHistory history(campaign.History, false);
    history.Begin(LocFormat("qsInterruptedSession", TimeText(last)), last);
    history.HistoryWrite(LocFormat("qsSentResult", session.Reached));
    campaign.Preferences.SendCount += session.Reached;
    ++campaign.Preferences.SessionCount;
    if (namesDoubtful) history.HistoryWrite(LocFormat("qsDoubtfulResult", static_cast<int>(doubtful.size())), doubtful);
    isWritten = true;
  }
  if (doubtful.empty() || isWritten) return isWritten;
  // The program ended between its last message and this history, on a full disk say: nothing else names them.
  const TDateTime now = TDateTime::Now();
  // SendCount and SessionCount stay as they are here, since the record gave no session to count.
  TSessionHistory history(campaign.History, false);
  history.Begin(LocFormat("qsInterruptedSession", TimeText(now)), now);
  history.HistoryWrite(LocFormat("qsDoubtfulResult", static_cast<int>(doubtful.size())), doubtful);
  return true;
}

void WriteRepeated(TSendHistory &history, const std::vector<std::string> &people) {
  const auto isOneOf = [&](const THistoryNode &detail) { // the server's words may follow
    return std::ranges::find(people, detail.Text.substr(0, detail.Text.find(": "))) != people.end();
  };
  for (auto line = history.Nodes.begin(); line != history.Nodes.end(); ++line) {
    const auto end =
        std::find_if(line + 1, history.Nodes.end(), [](const THistoryNode &node) { return node.Depth != Detail; });
    const auto count = static_cast<int>(end - line) - 1;
    // The wording must fit the number of details, and everybody below must be among `people`: if
    // one of three isn't, the line stays.
    if (line->Depth == Line && count > 0 && line->Text == LocFormat("qsDoubtfulResult", count) &&
        std::all_of(line + 1, end, isOneOf))
      line->Text = LocFormat("qsRepeatedResult", count);
  }
}

std::string HistoryReport(const TSendHistory &history, std::string_view campaign) {
  std::string page = "<html><head><meta charset=\"utf-8\">\r\n</head><body>\r\n<HR width=\"100%\">\r\n"
                     "<div class=\"header\" align=\"center\">" +
                     HtmlToText(Loc("qsHtmlReport")) + " " + HtmlToText(campaign) + "</div>\r\n<HR width=\"100%\">\r\n";
  int open = -1; // depth of the innermost list
  const auto closeTo = [&](int depth) {
    // Behind a detail the innermost list has depth 3, so a new day, of depth 1, closes 3, 2 and 1.
    // That comes out even only while depth grows one step at a time.
    for (; open >= depth; --open) page += "</ul>\r\n";
  };
  constexpr const char *lists[] = {"<ul type=\"square\">\r\n", "<ul type=\"circle\">\r\n", "<ul type=\"disc\">\r\n",
                                   "<ul>\r\n"};
  for (size_t i = 0; i < history.Nodes.size(); ++i) {
    const THistoryNode &node = history.Nodes[i];
    const bool hasDetails = node.Depth == Line && i + 1 < history.Nodes.size() && history.Nodes[i + 1].Depth > Line;
    closeTo(node.Depth);
    const std::string text = HtmlToText(ShownText(node));
    if (node.Depth == Day) page += "<li><span class=\"bleu\">" + text + "</span>";
    else if (node.Depth != Root) page += "<li>" + text;
    // A line opens a list only when details follow, and a detail opens none, which keeps the index
    // within the four tags.
    if (node.Depth < Line || hasDetails) page += lists[open = node.Depth];
    else page += "\r\n";
  }
  closeTo(Root);
  return page + "</body></html>\r\n";
}
