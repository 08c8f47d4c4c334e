// How a list is fetched again from the database that it came from. The open campaign has one for its recipients
// ("Preferences.ini" [AutoUpdate]), the lists of the blacklists folder have theirs in "Options.Ini".
#pragma once
#include <string>
#include <string_view>
#include <vector>

struct TAutoUpdateListMapEntry {
  std::string Source, Target; // columns of the request and of the list
  bool operator==(const TAutoUpdateListMapEntry &) const = default;
};

struct TAutoUpdateListInfos {
  std::string List; // the name of its file; empty: the list isn't fetched again
  std::string Connection, Table;
  std::string Request; // with its line breaks
  std::vector<TAutoUpdateListMapEntry> Mapping;
  bool Completion = false; // people who aren't in the database stay
  bool IsPresent() const { return !List.empty(); }
  bool operator==(const TAutoUpdateListInfos &) const = default;
};

/// As files keep it: "target¤source" for each column, with "|" between them.
std::string GetMappingString(const TAutoUpdateListInfos &infos);
std::vector<TAutoUpdateListMapEntry> ReadMappingString(std::string_view text);
/// The request on one line, with "|" for its line breaks and "&#124;" for its own "|", and back.
std::string StoredRequest(std::string_view request);
std::string RequestOfStored(std::string_view stored);
