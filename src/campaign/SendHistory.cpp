#include "campaign/SendHistory.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include "shared/TextStream.h"
#include <algorithm>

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
