/*
 * Compares the columns that a request gives with those a list was paired with, and converts
 * pairings and requests to and from the text that is stored. The separators are replaced by
 * character references inside names, so that splitting a stored text finds only real separators.
 */
#include "data/AutoUpdateListInfos.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {
constexpr std::string_view Between = "¤", OwnBetween = "&#164;";
constexpr std::string_view OwnBar = "&#124;"; // "||" joins texts in some databases

std::string Stored(std::string_view name) { return Replace(Replace(name, "|", OwnBar), Between, OwnBetween); }
std::string OfStored(std::string_view name) { return Replace(Replace(name, OwnBar, "|"), OwnBetween, Between); }
} // namespace

bool TDatabasePlace::IsSameDatabase(const TDatabasePlace &other) const {
  return EqualNoCase(Server, other.Server) && EqualNoCase(Database, other.Database);
}

bool TAutoUpdateListInfos::FitsColumns(const std::vector<std::string> &columns) {
  const auto isSource = [](const TAutoUpdateListMapEntry &entry, const std::string &column) {
    return entry.Source == column;
  };
  // For a known place the columns must agree in number, order and exact spelling. Otherwise they
  // are matched by name below, and Mapping is replaced only once every entry has found its column,
  // so a false result leaves it untouched.
  if (Place.IsKnown()) return std::ranges::equal(Mapping, columns, isSource);
  std::vector<TAutoUpdateListMapEntry> all;
  for (const std::string &column : columns) all.push_back({column, {}});
  for (const TAutoUpdateListMapEntry &entry : Mapping) {
    // Exactly one match is required, which also guarantees that the search in the next line finds
    // an entry.
    if (std::ranges::count(columns, entry.Source) != 1) return false;
    std::vector<std::string> &targets = std::ranges::find(all, entry.Source, &TAutoUpdateListMapEntry::Source)->Targets;
    targets.insert(targets.end(), entry.Targets.begin(), entry.Targets.end());
  }
  Mapping = std::move(all);
  return true;
}

std::string GetMappingString(const TAutoUpdateListInfos &infos) {
  std::string text;
  for (const auto &[source, targets] : infos.Mapping) {
    if (&source != &infos.Mapping.front().Source) text += '|';
    for (const std::string &target : targets) text += Stored(target) + std::string(Between);
    // Targets A and B of source S give "A¤B¤S". A source without targets gives "¤S", and the
    // reader skips the empty text before the separator.
    text += (targets.empty() ? std::string(Between) : "") + Stored(source);
  }
  return text;
}

std::vector<TAutoUpdateListMapEntry> ReadMappingString(std::string_view text) {
  std::vector<TAutoUpdateListMapEntry> mapping;
  for (std::string_view line : ParseTokens(text, "|\r\n")) {
    TAutoUpdateListMapEntry entry;
    for (size_t at; (at = line.find(Between)) != std::string_view::npos; line.remove_prefix(at + Between.size()))
      if (at) entry.Targets.push_back(OfStored(line.substr(0, at)));
    entry.Source = OfStored(line);
    mapping.push_back(std::move(entry));
  }
  return mapping;
}

std::string StoredRequest(std::string_view request) {
  // Its own bars go first, or they would mix with those that stand for line breaks. "\r\n" goes
  // before "\n", or a "\r" would be left over.
  return Replace(Replace(Replace(request, "|", OwnBar), "\r\n", "|"), "\n", "|");
}
// The reverse order: bars become line breaks before the references become bars again. A plain "\n"
// comes back as "\r\n".
std::string RequestOfStored(std::string_view stored) { return Replace(Replace(stored, "|", "\r\n"), OwnBar, "|"); }
