// How a list is fetched again from the database that it came from. The open campaign has one for each table that its
// recipients come from ("Preferences.ini" [AutoUpdate]), the lists of the blacklists folder have theirs in "Options.Ini".
//
// A source is known by what it is: the place of the database, the request, and the columns that it gives in their order.
// Names of connections and columns lead elsewhere a month later.
#pragma once
#include <string>
#include <string_view>
#include <vector>

/// Where a connection leads. Passwords stay with the person's own connections.
struct TDatabasePlace {
  std::string Server, Database, User;
  bool IsKnown() const { return !Server.empty(); } // older programs remembered the connection's name alone
  /// Servers and databases are the same whatever their letter case; a login isn't.
  bool IsSameDatabase(const TDatabasePlace &other) const;
  bool operator==(const TDatabasePlace &other) const { return IsSameDatabase(other) && User == other.User; }
};

struct TAutoUpdateListMapEntry {
  std::string Source;               // a column of the request
  std::vector<std::string> Targets; // those of the list that it fills
  bool operator==(const TAutoUpdateListMapEntry &) const = default;
};

struct TAutoUpdateListInfos {
  std::string List; // the name of its file; empty: the list isn't fetched again
  std::string Connection, Table;
  std::string Request; // with its line breaks
  /// All columns of the request in their order. Of a place that isn't known only those that fill one.
  std::vector<TAutoUpdateListMapEntry> Mapping;
  bool Completion = false; // people who aren't in the database stay
  TDatabasePlace Place;
  std::string Language; // whose dates and numbers the list shows, whoever fetches it
  /// The record of the campaign that came from elsewhere with this request, until the person has let it run there.
  std::string Given = {};
  bool IsPresent() const { return !List.empty(); }
  bool operator==(const TAutoUpdateListInfos &) const = default;

  /// The same table in the same place.
  bool IsSameSource(const TAutoUpdateListInfos &other) const {
    return Place == other.Place && Request == other.Request;
  }
  /// The request gives the columns that the list was paired with. Takes those of older programs over, which are known by
  /// name, when each name stands there once.
  bool FitsColumns(const std::vector<std::string> &columns);
};

/// As files keep it: "target¤source" for each column, with "|" between them, and "¤" between targets.
std::string GetMappingString(const TAutoUpdateListInfos &infos);
std::vector<TAutoUpdateListMapEntry> ReadMappingString(std::string_view text);
/// The request on one line, with "|" for its line breaks and "&#124;" for its own "|", and back.
std::string StoredRequest(std::string_view request);
std::string RequestOfStored(std::string_view stored);
