/*
 * Reads and writes the history of sends, merges what other programs have stored, and remembers
 * what was deleted so that it doesn't come back with an older copy. The tree is a flat list in
 * which each node has its depth: 0 the root, 1 a day, 2 the heading of a session, 3 a line, 4 a
 * detail. What belongs to a node is thus the run of deeper ones behind it. Deleted nodes are known
 * by digests of their paths, which EraseDeleted looks for after each reading or merging.
 */
#include "campaign/SendHistory.h"
#include "engine/blocks/Md5.h"
#include "shared/Charsets.h"
#include "shared/DateReader.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/TextStream.h"
#include <algorithm>

namespace {

constexpr const char *settingsSection = "History", *deletedKey = "Deleted";

/// A line of a session with its details.
using TLine = std::vector<THistoryNode>;

struct TSessionNode {
  std::string Day;
  std::vector<TLine> Lines; // the first is its heading
  size_t End = 0;           // the place behind it among the nodes
  /// Several programs add lines to one that is over, as the platform tells them.
  bool operator==(const TSessionNode &other) const {
    // Where one of them has only its heading, day and heading decide.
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
    // What stands before the first session belongs to none. Depths 2 and 3 each begin a line, and
    // deeper nodes join the latest one.
    if (node.Depth < 2 || sessions.empty()) continue;
    if (node.Depth <= 3) sessions.back().Lines.emplace_back();
    sessions.back().Lines.back().push_back(node);
    sessions.back().End = i + 1;
  }
  return sessions;
}

/// For each node: the same in every copy of the history, whatever language its day is written in.
std::vector<std::string> DigestsOf(const std::vector<THistoryNode> &nodes) {
  constexpr size_t length = 12;
  std::vector<std::string> digests, paths{""}; // the latter: from the day to the latest node of each depth
  for (const THistoryNode &node : nodes) {
    const TDateTime day = node.Depth == 1 ? TDateReader().Read(node.Text) : TDateTime();
    // Cuts the paths back to the parent's: for depth 3 the empty one, the day's and the session's
    // remain. For a day only the empty one does, so the root's caption, which depends on the
    // language, gets into no digest of a day or what is below it.
    paths.resize(static_cast<size_t>(std::max(node.Depth, 1)));
    paths.push_back(paths.back() + (day ? FormatDateTime("yyyymmdd", day) : node.Text) + "\n");
    digests.push_back(StringToMD5(paths.back()).substr(0, length));
  }
  return digests;
}

} // namespace

std::optional<TSendHistory> TSendHistory::FromText(std::string_view bytes) {
  if (bytes.find('\0') != bytes.npos) return std::nullopt;
  TSendHistory history;
  TTextStream lines(bytes);
  for (std::string line; lines.ReadLine(line);) {
    if (line.empty()) continue;
    const size_t depth = std::min(line.find_first_not_of('\t'), line.size());
    // The first node must have depth 0, and each further one at most one more than the node before
    // it: after depth 2 three tabs are accepted, while four make the whole text invalid.
    const int deepest = history.Nodes.empty() ? 0 : history.Nodes.back().Depth + 1;
    if (static_cast<int>(depth) > deepest) return std::nullopt;
    history.Nodes.push_back({static_cast<int>(depth), DecodeMixed(line.substr(depth))});
  }
  return history;
}

std::string TSendHistory::ToText() const {
  std::string text;
  for (const THistoryNode &node : Nodes) {
    // A line break within a node would make two nodes of it when it is read again.
    std::string line = Replace(node.Text, "\r\n", " ");
    std::replace_if(
        line.begin(), line.end(), [](char c) { return c == '\r' || c == '\n' || c == '\0'; }, ' ');
    text.append(static_cast<size_t>(node.Depth), '\t').append(line).append("\r\n");
  }
  return text;
}

void TSendHistory::ReadDeleted(const TIni &settings) {
  // Replaces the digests known so far; the nodes must already be there.
  Deleted = ParseTokens(settings.ReadString(settingsSection, deletedKey), " ");
  EraseDeleted(); // a sync tool may have brought an older tree
}

void TSendHistory::WriteDeleted(TIni &settings) const {
  std::string text;
  for (const std::string &digest : Deleted) text += (text.empty() ? "" : " ") + digest;
  text.empty() ? settings.EraseKey(settingsSection, deletedKey)
               : settings.WriteString(settingsSection, deletedKey, text);
}

// Compares three states: `stored` is what the folder holds now, `before` what this program knew of
// it, and the object itself may have changed since. Only what is in neither of the latter two is
// new. With lines a and b before, a alone here, and a, b and c stored, c is added and b stays
// away.
void TSendHistory::TakeOver(const TSendHistory &stored, const TSendHistory &before) {
  if (stored == before) return;
  const std::vector<TSessionNode> known = SessionsOf(before);
  for (const TSessionNode &session : SessionsOf(stored)) {
    // Made anew for each session, since every insertion moves the places behind it.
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
    // EndOfDay may itself add nodes, so it has to run before an iterator into them is taken.
    const size_t place = own == sessions.end() ? EndOfDay(session.Day) : own->End;
    Nodes.insert(Nodes.begin() + static_cast<ptrdiff_t>(place), added.begin(), added.end());
  }
  for (const std::string &digest : stored.Deleted)
    if (std::ranges::find(Deleted, digest) == Deleted.end()) Deleted.push_back(digest);
  EraseDeleted();
}

void TSendHistory::EraseDeleted() {
  if (Deleted.empty()) return;
  const std::vector<std::string> digests = DigestsOf(Nodes);
  // From the back: erasing moves only what comes later, so the digests of earlier nodes still
  // match their places.
  for (size_t node = Nodes.size(); node-- > 0;)
    if (std::ranges::find(Deleted, digests[node]) != Deleted.end()) EraseWhole(node);
}

void TSendHistory::Erase(size_t node) {
  const auto first = Nodes.begin() + static_cast<ptrdiff_t>(node);
  // Up to the next node that isn't deeper: of the depths 1 2 3 2 1, erasing the first 2 takes 2 3
  // along.
  Nodes.erase(first, std::find_if(first + 1, Nodes.end(),
                                  [depth = first->Depth](const THistoryNode &next) { return next.Depth <= depth; }));
}

void TSendHistory::EraseWhole(size_t node) {
  Erase(node);
  const auto isEmpty = [this](size_t above) { // a day, or the root
    // A heading of a session stays even without lines. If the only session of the only day goes,
    // the day and then the root go with it.
    return Nodes[above].Depth < 2 && (above + 1 == Nodes.size() || Nodes[above + 1].Depth <= Nodes[above].Depth);
  };
  while (node > 0 && isEmpty(node - 1)) Erase(--node);
}

void TSendHistory::Delete(size_t node) {
  // Taken while the nodes still stand, as each digest needs those above it.
  const std::vector<std::string> digests = DigestsOf(Nodes);
  const int depth = Nodes[node].Depth;
  // From a session downwards the digest of the node itself is enough, because erasing it takes
  // along what is below.
  for (size_t i = node; i < Nodes.size() && (i == node || Nodes[i].Depth > depth); ++i)
    if (Nodes[i].Depth == std::max(depth, 2)) Deleted.push_back(digests[i]); // of a day its sessions: others may follow
  EraseWhole(node);
}

size_t TSendHistory::EndOfDay(const std::string &day) {
  if (Nodes.empty()) Nodes.push_back({0, Loc("qsHistorycaption")});
  const auto isDay = [&](const THistoryNode &node) { return node.Depth == 1 && ShownText(node) == day; };
  // Still the beginning if no such day was found: a match gives at least the place after it. The
  // search runs from the back, so the latest of equal days counts.
  auto place = std::find_if(Nodes.rbegin(), Nodes.rend(), isDay).base(); // behind it
  if (place == Nodes.begin()) place = Nodes.insert(Nodes.end(), {1, day}) + 1;
  place = std::find_if(place, Nodes.end(), [](const THistoryNode &node) { return node.Depth <= 1; });
  // An index, as the caller's insertion would make an iterator invalid.
  return static_cast<size_t>(place - Nodes.begin());
}

std::vector<THistoryNode> HistoryLine(std::string_view line, const std::vector<std::string> &details) {
  constexpr size_t mostDetails = 10'000;
  std::vector<THistoryNode> nodes = {{3, std::string(line)}};
  for (size_t i = 0; i < std::min(details.size(), mostDetails); ++i) nodes.push_back({4, details[i]});
  // 10'005 details become 10'002 nodes: the line, the first 10'000 and the dots.
  if (details.size() > mostDetails) nodes.push_back({4, "..."});
  return nodes;
}

std::string ShownText(const THistoryNode &node) {
  if (node.Depth == 0) return Loc("qsHistorycaption");
  // Days written in different languages get the same words here, by which sessions are compared
  // and days found. What can't be read as a date stays as it is.
  const TDateTime day = node.Depth == 1 ? TDateReader().Read(node.Text) : TDateTime();
  return day ? DateInWords(day) : node.Text;
}
