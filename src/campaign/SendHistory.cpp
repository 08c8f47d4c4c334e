#include "campaign/SendHistory.h"
#include "shared/Charsets.h"
#include "shared/DateReader.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/TextStream.h"
#include <algorithm>

namespace {

/// A line of a session with its details.
using TLine = std::vector<THistoryNode>;

struct TSessionNode {
  std::string Day;
  std::vector<TLine> Lines; // the first is its heading
  size_t End = 0;           // the place behind it among the nodes
  /// Several programs add lines to one that is over, as the platform tells them.
  bool operator==(const TSessionNode &other) const {
    const size_t first = std::min({Lines.size(), other.Lines.size(), size_t{2}}); // the second names the platform's id
    return Day == other.Day &&
           std::equal(Lines.begin(), Lines.begin() + static_cast<ptrdiff_t>(first), other.Lines.begin());
  }
};

std::vector<TSessionNode> SessionsOf(const TSendHistory &history) {
  std::vector<TSessionNode> sessions;
  std::string day;
  for (size_t i = 0; i < history.Nodes.size(); ++i) {
    const THistoryNode &node = history.Nodes[i];
    if (node.Depth == 1) day = ShownText(node);
    if (node.Depth == 2) sessions.push_back({day});
    if (node.Depth < 2 || sessions.empty()) continue;
    if (node.Depth <= 3) sessions.back().Lines.emplace_back();
    sessions.back().Lines.back().push_back(node);
    sessions.back().End = i + 1;
  }
  return sessions;
}

} // namespace

std::optional<TSendHistory> TSendHistory::FromText(std::string_view bytes) {
  if (bytes.find('\0') != bytes.npos) return std::nullopt;
  TSendHistory history;
  TTextStream lines(bytes);
  for (std::string line; lines.ReadLine(line);) {
    if (line.empty()) continue;
    const size_t depth = std::min(line.find_first_not_of('\t'), line.size());
    const int deepest = history.Nodes.empty() ? 0 : history.Nodes.back().Depth + 1;
    if (static_cast<int>(depth) > deepest) return std::nullopt;
    history.Nodes.push_back({static_cast<int>(depth), DecodeMixed(line.substr(depth))});
  }
  return history;
}

std::string TSendHistory::ToText() const {
  std::string text;
  for (const THistoryNode &node : Nodes) {
    std::string line = Replace(node.Text, "\r\n", " ");
    std::replace_if(
        line.begin(), line.end(), [](char c) { return c == '\r' || c == '\n' || c == '\0'; }, ' ');
    text.append(static_cast<size_t>(node.Depth), '\t').append(line).append("\r\n");
  }
  return text;
}

void TSendHistory::TakeOver(const TSendHistory &stored, const TSendHistory &before) {
  if (stored == before) return;
  const std::vector<TSessionNode> known = SessionsOf(before);
  for (const TSessionNode &session : SessionsOf(stored)) {
    const std::vector<TSessionNode> sessions = SessionsOf(*this);
    const auto own = std::ranges::find(sessions, session), former = std::ranges::find(known, session);
    if (own == sessions.end() && former != known.end()) continue; // deleted here
    const auto isIn = [](const auto &found, const auto &end, const TLine &line) {
      return found != end && std::ranges::find(found->Lines, line) != found->Lines.end();
    };
    std::vector<THistoryNode> added;
    for (const TLine &line : session.Lines)
      if (!isIn(own, sessions.end(), line) && !isIn(former, known.end(), line))
        added.insert(added.end(), line.begin(), line.end());
    const size_t place = own == sessions.end() ? EndOfDay(session.Day) : own->End;
    Nodes.insert(Nodes.begin() + static_cast<ptrdiff_t>(place), added.begin(), added.end());
  }
}

void TSendHistory::Erase(size_t node) {
  const auto first = Nodes.begin() + static_cast<ptrdiff_t>(node);
  Nodes.erase(first, std::find_if(first + 1, Nodes.end(),
                                  [depth = first->Depth](const THistoryNode &next) { return next.Depth <= depth; }));
}

size_t TSendHistory::EndOfDay(const std::string &day) {
  if (Nodes.empty()) Nodes.push_back({0, Loc("qsHistorycaption")});
  const auto isDay = [&](const THistoryNode &node) { return node.Depth == 1 && ShownText(node) == day; };
  auto place = std::find_if(Nodes.rbegin(), Nodes.rend(), isDay).base(); // behind it
  if (place == Nodes.begin()) place = Nodes.insert(Nodes.end(), {1, day}) + 1;
  place = std::find_if(place, Nodes.end(), [](const THistoryNode &node) { return node.Depth <= 1; });
  return static_cast<size_t>(place - Nodes.begin());
}

std::vector<THistoryNode> HistoryLine(std::string_view line, const std::vector<std::string> &details) {
  constexpr size_t mostDetails = 10'000;
  std::vector<THistoryNode> nodes = {{3, std::string(line)}};
  for (size_t i = 0; i < std::min(details.size(), mostDetails); ++i) nodes.push_back({4, details[i]});
  if (details.size() > mostDetails) nodes.push_back({4, "..."});
  return nodes;
}

std::string ShownText(const THistoryNode &node) {
  if (node.Depth == 0) return Loc("qsHistorycaption");
  const TDateTime day = node.Depth == 1 ? TDateReader().Read(node.Text) : TDateTime();
  return day ? DateInWords(day) : node.Text;
}
