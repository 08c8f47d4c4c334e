// What was sent, as people read it: a tree with a node for the campaign, the days, their sessions and each line
// of a session.
//
// "History.datas": a line a node in the order of the tree, with as many tabs before its text as the node is deep.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class TIni;

struct THistoryNode {
  int Depth = 0; // 0 is the root
  std::string Text;
  bool operator==(const THistoryNode &) const = default;
};

/// A line of a session. `details` stand below it, closed until somebody wants to read them.
std::vector<THistoryNode> HistoryLine(std::string_view line, const std::vector<std::string> &details);

struct TSendHistory {
  std::vector<THistoryNode> Nodes;       // in the order of the tree
  std::vector<std::string> Deleted = {}; // digests of what people don't want to see, whichever program still has it

  /// None when the bytes are no such tree.
  static std::optional<TSendHistory> FromText(std::string_view bytes);
  std::string ToText() const;
  /// `Deleted` stands in the campaign's settings.
  void ReadDeleted(const TIni &settings);
  void WriteDeleted(TIni &settings) const;
  /// Adds the sessions and lines of another program, which has `stored` the history since it was as `before`, and takes away
  /// what was deleted there.
  void TakeOver(const TSendHistory &stored, const TSendHistory &before);
  /// With all that lies below it.
  void Erase(size_t node);
  /// The same with the day, and the root, that hold nothing else.
  void EraseWhole(size_t node);
  /// A person does so: it goes for colleagues, too.
  void Delete(size_t node);
  /// The place behind the last session of a day ("Tuesday, December 29, 2026"), which is made when it isn't there.
  size_t EndOfDay(const std::string &day);
  bool operator==(const TSendHistory &) const = default;

private:
  void EraseDeleted();
};

/// Root and days in the language of this person, whichever the colleague has who wrote them.
std::string ShownText(const THistoryNode &node);
