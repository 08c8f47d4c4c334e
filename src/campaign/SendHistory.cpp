#include "campaign/SendHistory.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include "shared/TextStream.h"
#include <algorithm>

namespace {

struct TSessionOfDay {
  std::string Day;
  std::vector<THistoryNode> Nodes;
  /// The platform adds a line to one that is over.
  bool Begins(const TSessionOfDay &other) const {
    return Day == other.Day && Nodes.size() <= other.Nodes.size() &&
           std::equal(Nodes.begin(), Nodes.end(), other.Nodes.begin());
  }
};

std::vector<TSessionOfDay> SessionsOf(const TSendHistory &history) {
  std::vector<TSessionOfDay> sessions;
  std::string day;
  for (const THistoryNode &node : history.Nodes) {
    if (node.Depth == 1) day = node.Text;
    if (node.Depth == 2) sessions.push_back({day, {}});
    if (node.Depth >= 2 && !sessions.empty()) sessions.back().Nodes.push_back(node);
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
  const std::vector<TSessionOfDay> known = SessionsOf(before);
  for (const TSessionOfDay &session : SessionsOf(stored)) {
    if (std::ranges::any_of(known, [&](const TSessionOfDay &other) { return other.Begins(session); })) continue;
    if (Nodes.empty()) Nodes.push_back(stored.Nodes.front());
    auto place = std::ranges::find(Nodes, THistoryNode{1, session.Day});
    if (place == Nodes.end()) place = Nodes.insert(place, {1, session.Day});
    place = std::find_if(place + 1, Nodes.end(), [](const THistoryNode &node) { return node.Depth <= 1; });
    Nodes.insert(place, session.Nodes.begin(), session.Nodes.end());
  }
}
