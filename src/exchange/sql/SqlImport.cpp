/*
 * Fetches the answers of stored SQL requests and brings them into two places: the recipients of a
 * campaign, and the list files of the blacklists folder. Both ways pass through Fetch, which finds
 * a connection, has the request approved, logs in and reads with ReadSqlList. Recipients are
 * changed once every table has arrived, while a list file takes the entries of one column and
 * loses those that its former renewal brought. What must last between runs stands in the
 * campaign's preferences or in the options file. Questions go through TAsk, so that the same steps
 * also run unattended with TNobody.
 */
#include "exchange/sql/SqlImport.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListEntries.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/RenewedEntries.h"
#include "exchange/sql/RequestApproval.h"
#include "exchange/sql/SqlTables.h"
#include "exchange/sql/SqlTalk.h"
#include "recipients/RenewedPeople.h"
#include "shared/Acts.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include <algorithm>
#include <chrono>
#include <map>

namespace {

/// The program has made this request for a server of that kind.
bool IsMadeFor(SqlKind kind, const std::string &request, const std::string &table,
               const std::vector<std::string> &columns) {
  // "SELECT a\r\nFROM t" and "SELECT a\nFROM t" are the same here. Any other difference, even in
  // blanks, makes the request count as one that the person has written.
  const auto text = [](const std::string &request) { return Replace(request, "\r", ""); }; // files change line ends
  return text(request) == text(GetRequest(kind, table, columns));
}

/// Of this computer, for the server of a list that comes from another one. Empty without one.
std::string DriverFor(const TAutoUpdateListInfos &infos, TAsk &ask) {
  // One driver for each kind of server: emplace leaves the first that was listed and ignores later
  // ones.
  std::map<SqlKind, std::string> drivers;
  for (const std::string &driver : GetDriverODBCList())
    if (IsSQLDriver(driver) || IsMySQLDriver(driver) || IsOracleDriver(driver))
      drivers.emplace(TSqlSettings{.Driver = driver}.Kind(), driver);
  std::vector<std::string> names, choices;
  // A single kind needs no comparison. With several, the text of the request gives the kind away,
  // as each kind is asked to make the request for the same table and columns. A request written by
  // hand fits none of them, and the person has to say it.
  for (const auto &[kind, driver] : drivers) {
    if (drivers.size() == 1 || IsMadeFor(kind, infos.Request, infos.Table, ColumnsOf(infos))) return driver;
    // Both vectors grow together, so that the number of the choice is also the place of its
    // driver.
    names.push_back(driver);
    choices.emplace_back(kind == SqlKind::SqlServer ? "SQL Server" : kind == SqlKind::MySql ? "MySQL" : "Oracle");
  }
  const std::optional<int> chosen = ask.AskChoice(
      {.text = LocFormat("qsSQLKindOfServer", infos.Place.Server), .choices = choices, .picture = Picture::Question});
  if (!chosen) throw EAbort();
  return names[static_cast<size_t>(*chosen)];
}

/// How this person reaches the database of a list, which perhaps a colleague has fetched until now: then all but the password
/// is known.
TSqlSettings SettingsFor(const TSqlConnections &connections, const std::string &applicationData,
                         const TAutoUpdateListInfos &infos, TAsk &ask) {
  // A connection of the same name isn't enough when the list knows its place: it must lead to the
  // same database, or the list must have been approved here. Otherwise the settings are built from
  // the stored place.
  const std::optional<TSqlSettings> own = connections.For(infos);
  const TDatabasePlace &place = infos.Place;
  // Everybody has a "New connection" of his own.
  if (own && (!place.IsKnown() || place.IsSameDatabase(own->Place()) || IsApproved(applicationData, infos)))
    return *own;
  const std::string driver = place.IsKnown() ? DriverFor(infos, ask) : "";
  // Without a known place there is no server to go to, and the name of the connection alone leads
  // nowhere.
  if (driver.empty()) throw ETovarelle(LocFormat("qsSQLNoConnection", infos.Connection));
  // A name that already belongs to another connection of this person is left to it; the new one is
  // then called after its place.
  TSqlSettings settings{.Name = connections.IsFreeName(infos.Connection) ? infos.Connection : TextOf(place),
                        .Driver = driver,
                        .Server = place.Server,
                        .Database = place.Database,
                        .User = place.User};
  // A stored place without a user means a Windows login, but only for SQL Server. For the other
  // kinds the user stays empty and is asked for.
  settings.WindowsLogin = settings.Kind() == SqlKind::SqlServer && place.User.empty();
  return settings;
}

/// Asks for a login that isn't known yet, or that the server doesn't take any more. True when the person has typed one.
bool LogIn(const TSqlConnections &connections, TSqlSettings &settings, TAsk &ask, const std::function<void()> &talk) {
  bool isTyped = false;
  // The first round uses what is known without asking. After a refusal isKnown is false, so each
  // further round asks, until the server accepts or the person cancels, which ends in EAbort.
  for (bool isKnown = settings.WindowsLogin || connections.Find(settings.Name);; isKnown = false) {
    if (!isKnown) {
      // Starts with the values of the last try, so that a mistyped user can be corrected instead
      // of typed again.
      TCredentials login{.userName = settings.User, .password = settings.Password, .server = settings.Server};
      if (!ask.AskCredentials(login)) throw EAbort();
      settings.User = login.userName;
      settings.Password = login.password;
      isTyped = true;
    }
    try {
      connections.LogIn(settings, ask, talk);
      return isTyped;
    } catch (const ELoginRefused &) {
      // A Windows login has no user and password that could be typed differently, so asking again
      // would change nothing.
      if (settings.WindowsLogin) throw;
    }
  }
}

/// `columns`: those that the person can pair anew when a table has others by now.
std::optional<TImportedList> Fetch(const std::string &applicationData, const TAutoUpdateListInfos &infos, TAsk &ask,
                                   const std::vector<std::string> &columns = {}) {
  std::string error;
  // Set just before the login. Errors from before it are told as they are, later ones after a
  // sentence that the table couldn't be read.
  bool isAsked = false; // the server
  try {
    TSqlConnections connections(applicationData);
    TSqlSettings settings = SettingsFor(connections, applicationData, infos, ask);
    // The approval has to be for the connection and place that will really be used, which can
    // differ from the stored ones. The former place is handed over as well.
    TAutoUpdateListInfos now = infos;
    now.Connection = settings.Name;
    now.Place = settings.Place();
    // Must stay before the login, so that a request that the person declines never reaches the
    // server.
    if (!MayRun(applicationData, now, ask, infos.Place)) return std::nullopt;
    TImportedList imported;
    isAsked = true;
    const bool isTyped = LogIn(connections, settings, ask, [&] {
      ask.RunWithProgress(LocFormat("qsImportLabel", infos.Table), true, [&](TProgress &progress) {
        imported = ReadSqlList({.Connection = settings,
                                .Table = infos.Table,
                                .Request = infos.Request,
                                .Columns = columns,
                                .Language = infos.Language},
                               &progress);
      });
    });
    // Reached only when the login and the reading have succeeded, so a wrong password isn't kept.
    // The typed user can make it another place than the one approved above, hence the second
    // approval.
    if (isTyped) {
      connections.KeepLogin(settings);
      now.Place = settings.Place(); // perhaps with another user
      ApproveRequest(applicationData, now);
    }
    return imported;
  } catch (const EAbort &) {
    // Cancelling isn't an error: the caller gets nothing and the person isn't told anything more.
    return std::nullopt;
  } catch (const EUnencrypted &failure) {
    error = failure.what();
    // The text then stands alone, without the sentence about reading the table.
    isAsked = false;
  } catch (const ETovarelle &failure) {
    error = failure.what();
  }
  ask.Tell(isAsked ? LocFormat("qsSQLReadError", infos.Table) + "||" + error : error, Picture::Error);
  return std::nullopt;
}

/// Why the columns of the request can't be taken as they come.
std::string TextOfOtherColumns(const TAutoUpdateListInfos &infos, const std::vector<std::string> &columns,
                               const char *text = "qsSQLOtherColumns") {
  // With a mapping of Mail and Name and an answer of Mail and City, `gone` becomes "Name" and
  // `added` becomes "City".
  std::string gone, added;
  const auto add = [](std::string &text, const std::string &name) { text += (text.empty() ? "" : ", ") + name; };
  for (const auto &[column, targets] : infos.Mapping)
    if (std::ranges::find(columns, column) == columns.end()) add(gone, column);
  for (const std::string &column : columns)
    if (std::ranges::find(infos.Mapping, column, &TAutoUpdateListMapEntry::Source) == infos.Mapping.end())
      add(added, column);
  std::string why = LocFormat(text, infos.Table);
  if (!gone.empty()) why += "||" + LocFormat("qsSQLColumnsGone", gone);
  // The first of the two lines is set off by "||", the second follows it with a single "|".
  if (!added.empty()) why += (gone.empty() ? "||" : "|") + LocFormat("qsSQLColumnsNew", added);
  return why;
}

/// The place of the column that fills this one of the list; -1 for none.
std::ptrdiff_t SourceOf(const std::vector<TAutoUpdateListMapEntry> &mapping, const std::string &target) {
  // Several entries can't be told apart here: the first whose targets include the name wins. The
  // result is also the place of the column in the fetched rows, as the mapping follows their
  // order.
  const auto entry = std::ranges::find_if(mapping, [&](const TAutoUpdateListMapEntry &each) {
    return std::ranges::find(each.Targets, target) != each.Targets.end();
  });
  return entry == mapping.end() ? -1 : entry - mapping.begin();
}

/// Of a table with other columns the one with the addresses alone, known by its name. False when it isn't there.
bool PairAddresses(TAutoUpdateListInfos &infos, const std::vector<std::string> &columns, const std::string &target) {
  const std::ptrdiff_t source = SourceOf(infos.Mapping, target);
  const std::string name = source < 0 ? "" : infos.Mapping[static_cast<size_t>(source)].Source;
  // Two columns of that name are as bad as none, since nothing tells which one holds the
  // addresses.
  if (std::ranges::count(columns, name) != 1) return false;
  infos.Mapping.clear();
  // Every present column gets an entry, also those without a target, so that the places in the
  // mapping fit the places in the answer.
  for (const std::string &column : columns)
    infos.Mapping.push_back({column, column == name ? std::vector{target} : std::vector<std::string>()});
  return true;
}

/// Nobody when a table names nobody.
std::vector<std::string> AddressesIn(const std::vector<TFetchedTable> &tables, const std::string &target) {
  std::vector<std::string> addresses;
  for (const TFetchedTable &table : tables) {
    // Compared after the table: if it added no address, the whole result is empty. With 500
    // addresses from one table and none from the next, returning the 500 would make all people of
    // the second look as if they were gone.
    const size_t before = addresses.size();
    const std::ptrdiff_t column = SourceOf(table.Infos.Mapping, target);
    if (column >= 0)
      for (const TRow row : table.People.Rows())
        if (std::string address = CorrectEmail(row.GetField(static_cast<int>(column))); IsEmail(address))
          addresses.push_back(std::move(address));
    if (addresses.size() == before) return {};
  }
  return addresses;
}

/// Where a column of the former request probably stands in the present one: by its name, also when several have it, or under a
/// new name when all others are as they were. -1 when nobody can tell.
int PlaceNow(const std::vector<TAutoUpdateListMapEntry> &former, std::ptrdiff_t place,
             const std::vector<std::string> &columns) {
  const std::string &name = former[static_cast<size_t>(place)].Source;
  const auto isSo = [&](const TAutoUpdateListMapEntry &entry) { return entry.Source == name; };
  const auto count = std::ranges::count(columns, name);
  // A name that several columns share is followed only when there are as many of them as before;
  // with one more or less, their order says nothing.
  if (count && count == std::ranges::count_if(former, isSo)) {
    // Counts the columns of the same name that stood before this one. From Mail, Name, Name with
    // place 2 it is 1; in Name, Mail, Name the first Name brings it to 0 and the second is taken,
    // so the result is 2.
    auto before = std::count_if(former.begin(), former.begin() + place, isSo);
    for (size_t i = 0; i < columns.size(); ++i)
      if (columns[i] == name && before-- == 0) return static_cast<int>(i);
  }
  size_t changed = 0;
  for (size_t i = 0; i < std::min(columns.size(), former.size()); ++i) changed += columns[i] != former[i].Source;
  // Since the old name is gone, the one difference must be at this very place. Mail, Name that
  // became Mail, FullName gives 1 for Name. A second difference, or another number of columns,
  // gives -1.
  const bool isRenamed = !count && columns.size() == former.size() && changed == 1;
  return isRenamed ? static_cast<int>(place) : -1;
}

/// All tables or none. `pair` is called for one that brings other columns than before.
using TPairColumns = std::function<bool(TAutoUpdateListInfos &infos, const std::vector<std::string> &columns)>;
// The result has the order of `tables`. It is empty as soon as one of them fails or is declined,
// so callers must check for that before they take anybody out.
std::vector<TFetchedTable> FetchTables(const std::string &applicationData,
                                       const std::vector<TAutoUpdateListInfos> &tables, TAsk &ask,
                                       const TPairColumns &pair) {
  std::vector<TFetchedTable> fetched;
  // A copy: the stored settings stay as they are until the caller takes over the results.
  for (TAutoUpdateListInfos infos : tables) {
    std::optional<TImportedList> answer = Fetch(applicationData, infos, ask, ColumnsOf(infos));
    if (!answer) return {};
    // `pair` gets `infos` to change. When it returns true, the mapping has to describe the columns
    // of this answer.
    if (const std::vector<std::string> columns = ColumnsOf(answer->Refresh);
        !infos.FitsColumns(columns) && !pair(infos, columns))
      return {};
    // Filled only when the table had changed and ReadSqlList made a new request for it. The place
    // goes in before the approval, which is given for `infos` as a whole.
    if (const std::string &request = answer->Refresh.Request; !request.empty()) {
      infos.Request = request;
      infos.Place = answer->Refresh.Place;
      ApproveRequest(applicationData, infos);
    }
    // The login of a colleague changes nothing.
    if (!infos.Place.IsSameDatabase(answer->Refresh.Place)) infos.Place = answer->Refresh.Place;
    if (!infos.Given.empty()) { // from now on it is this person's
      infos.Given.clear();
      ApproveRequest(applicationData, infos);
    }
    // Kept from the first fetch on, so that later ones show dates and numbers in the same way,
    // whoever fetches them.
    if (infos.Language.empty()) infos.Language = LanguageOfValues();
    fetched.push_back({std::move(infos), std::move(answer->List)});
  }
  return fetched;
}

// The lists of the blacklists folder: "Options.Ini" [AutoUpdList<n>]

std::vector<TAutoUpdateListInfos> StoredLists(const std::string &applicationData) {
  // Reads what StoreFor writes. A value that shall last needs a line in both, and the request
  // passes through a pair of functions that must stay each other's reverse.
  std::vector<TAutoUpdateListInfos> lists;
  const TIni options = TOptionsFile(applicationData).Read();
  for (const std::string &section : options.Sections()) {
    if (!BeginsNoCase(section, "AutoUpdList")) continue;
    lists.push_back({.List = options.ReadString(section, "List"),
                     .Connection = options.ReadString(section, "Connection"),
                     .Table = options.ReadString(section, "Table"),
                     .Request = RequestOfStored(options.ReadString(section, "Request")),
                     .Mapping = ReadMappingString(options.ReadString(section, "Mapping")),
                     .Completion = options.ReadBool(section, "Completion"),
                     .Place = {.Server = options.ReadString(section, "Server"),
                               .Database = options.ReadString(section, "Database"),
                               .User = options.ReadString(section, "User")}});
  }
  return lists;
}

std::optional<TAutoUpdateListInfos> StoredFor(const std::string &applicationData, const std::string &path) {
  // Only the name of the file counts, in capitals or not, because the sections don't store a
  // folder.
  for (const TAutoUpdateListInfos &infos : StoredLists(applicationData))
    if (EqualNoCase(infos.List, FileNameOf(path))) return infos;
  return std::nullopt;
}

/// Without a list it isn't renewed any more.
void StoreFor(const std::string &applicationData, const std::string &path, const TAutoUpdateListInfos &infos) {
  // Starts from all stored lists, because the sections are written anew as a whole. The old entry
  // for this file goes first, so that a file has one entry at most.
  std::vector<TAutoUpdateListInfos> lists = StoredLists(applicationData);
  const std::string name = FileNameOf(path);
  std::erase_if(lists, [&](const TAutoUpdateListInfos &other) { return EqualNoCase(other.List, name); });
  if (infos.IsPresent()) {
    lists.push_back(infos);
    lists.back().List = name;
  }
  // All old sections go before the new ones are written; otherwise a section with a high number
  // would survive when there are fewer lists than before.
  TOptionsFile(applicationData).Change([&](TIni &options) {
    for (const std::string &section : options.Sections())
      if (BeginsNoCase(section, "AutoUpdList")) options.EraseSection(section);
    // Numbers have no gaps and no lasting meaning: of A, B and C, storing B anew gives A, C, B as
    // 0, 1, 2.
    int number = 0;
    for (const TAutoUpdateListInfos &list : lists) {
      const std::string section = "AutoUpdList" + std::to_string(number++);
      options.WriteString(section, "List", list.List);
      options.WriteString(section, "Connection", list.Connection);
      options.WriteString(section, "Server", list.Place.Server);
      options.WriteString(section, "Database", list.Place.Database);
      options.WriteString(section, "User", list.Place.User);
      options.WriteString(section, "Table", list.Table);
      options.WriteString(section, "Request", StoredRequest(list.Request));
      options.WriteString(section, "Mapping", GetMappingString(list));
      options.WriteBool(section, "Completion", list.Completion);
    }
  });
}

/// Nobody stands in the table any more. False when people stay blocked all the same.
bool MayEmpty(const std::string &path, TAsk &ask) {
  const std::vector<std::string> before = RenewedEntries(path);
  // When no entry came from a renewal, an empty answer takes nobody away, so there is nothing to
  // ask.
  if (before.empty()) return true;
  const TActQuestion question{.text = LocFormat("qsListNowEmpty", NameOfList(path), static_cast<int>(before.size())),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsListNowEmptyClear", "qsListNowEmptyKeep"},
                              .enterLeaves = true};
  const TAct act = AskAct(ask, question);
  // Forgetting where they came from keeps later renewals from deleting them. Closing the question
  // instead changes nothing, so that it comes again with the next empty answer.
  if (act == "qsListNowEmptyKeep") // from now on they are the person's own
    WhileNoListChanges(FolderOf(path), [&] { SetRenewedEntries(path, {}); });
  return act == "qsListNowEmptyClear";
}

/// The number of entries that came. `onlyAdds`: nobody goes.
int TakeEntries(const std::string &path, const std::vector<std::string> &entries, bool onlyAdds) {
  // Must run while no other program changes the list, as Renew sees to: it reads the file,
  // compares and writes it back.
  TEditedList list;
  list.Open(path);
  const TBounceColumns columns = list.Columns();
  const std::vector<std::string> before = RenewedEntries(path);
  TEntrySet present, named;
  for (const TRow row : list.Rows.Rows()) present.Add(row.GetField(list.EntryColumn()));
  for (const std::string &entry : entries) named.Add(entry);
  const auto isIn = [](const TEntrySet &set) { return [&set](const std::string &entry) { return set.Has(entry); }; };
  // Nothing is written when all entries are in the list already and nobody of the former renewal
  // has to go. A list with sources always takes the long way.
  if (!list.HasSources() && std::ranges::all_of(entries, isIn(present)) &&
      (onlyAdds || std::ranges::all_of(before, isIn(named))))
    return static_cast<int>(entries.size()); // a file that is written is read again by everybody
  if (!onlyAdds) {
    TEntrySet old;
    for (const std::string &entry : before) old.Add(entry);
    // Takes out everything that the former renewal brought, also what is named again, since Import
    // puts that back. With a and b from last time, c typed by the person, and b and d in the
    // answer, c stays, a goes, and b and d come in.
    list.DeleteAll([&](const TRow &row) {
      return old.Has(row.GetField(list.EntryColumn())) && !(list.HasSources() && IsRoutingRow(row, columns));
    });
  }
  std::vector<std::string> added;
  const int count = list.Import(entries, &added);
  // The earlier ones remain marked as renewed, so that a later full renewal can still take them
  // out.
  if (onlyAdds) added.insert(added.end(), before.begin(), before.end());
  SetRenewedEntries(path, added);
  list.Save();
  return count;
}

/// The one by which the list is renewed. The person is asked when it isn't there any more, or was never chosen.
std::optional<int> ColumnOfEntries(const TAutoUpdateListInfos &infos, const TImportedList &answer, ListKind kind,
                                   TAsk &ask) {
  const std::vector<std::string> columns = ColumnsOf(answer.Refresh);
  const auto isChosen = [](const TAutoUpdateListMapEntry &entry) { return !entry.Targets.empty(); };
  const auto chosen = std::ranges::find_if(infos.Mapping, isChosen);
  // The choice is clear only with exactly one column that has a target. `chosen` may be the end of
  // the mapping otherwise, and is read only when this is true.
  const bool isSure = std::ranges::count_if(infos.Mapping, isChosen) == 1;
  if (isSure)
    if (const auto place = std::ranges::find(columns, chosen->Source); place != columns.end())
      return static_cast<int>(place - columns.begin());
  // Without a clear choice there are no former columns to compare, so the question comes without
  // an explanation.
  return AskEntryColumn(answer.List, kind, ask,
                        isSure ? TextOfOtherColumns(infos, columns, "qsListOtherColumns") + "||" : "");
}

void TakeAnswer(const std::string &applicationData, const std::string &path, TAutoUpdateListInfos &infos,
                const TAutoUpdateListInfos &answer, int column) {
  // Changes are gathered in a copy and compared with the stored state, so that an ordinary renewal
  // leaves the options file alone. A new approval is needed only for another request.
  TAutoUpdateListInfos now = infos;
  now.Mapping = answer.Mapping;
  RenewByColumn(now, column);
  if (!answer.Request.empty()) now.Request = answer.Request;
  if (!now.Place.IsSameDatabase(answer.Place)) now.Place = answer.Place;
  if (now == infos) return;
  if (now.Request != infos.Request) ApproveRequest(applicationData, now);
  infos = now;
  StoreFor(applicationData, path, infos);
}

/// Whole domains that the person doesn't want are asked about once. While nobody can be asked, they wait.
void SettleDomains(const std::string &applicationData, const std::string &path, std::vector<std::string> &entries,
                   TAsk &ask) {
  if (std::ranges::none_of(entries, IsWholeDomain)) return;
  TDataList list;
  LoadList(list, path);
  // A domain that was removed earlier and isn't in the list now is dropped without a question. One
  // that stands in the list again is kept, whatever was removed before.
  TEntrySet removed, present;
  for (const std::string &entry : RemovedEntries(path)) removed.Add(entry);
  for (const TRow row : list.Rows()) present.Add(row.GetField(LookUpColumn(list, ListKind::Emails)));
  std::erase_if(entries, [&](const std::string &entry) {
    return IsWholeDomain(entry) && removed.Has(entry) && !present.Has(entry);
  });
  // What the person leaves out is noted as removed, which is how the filter above knows it next
  // time.
  if (const auto leftOut = LeaveOutDomains(entries, list, AddressesOfWorkstation(applicationData), ask))
    KeepRemoved(path, *leftOut);
}

// Returns the number of entries, or -1 when nothing could be fetched or chosen, or an error was
// told. 0 can also mean that the table was empty and the people stay.
int Renew(const std::string &applicationData, const std::string &path, TAsk &ask) {
  std::optional<TAutoUpdateListInfos> infos = StoredFor(applicationData, path);
  const auto latestRenewal = [&path] { return FileTime(path + BesideLists::Renewed); };
  // Taken before the fetch, which can last long. If the time differs once the list is locked,
  // another program has renewed it meanwhile, and this answer may only add.
  const int64_t before = latestRenewal();
  const std::optional<TImportedList> read =
      infos ? Fetch(applicationData, *infos, ask, ColumnsOf(*infos)) : std::nullopt;
  if (!read) return -1;
  try {
    const ListKind kind = KindOfList(path);
    const std::optional<int> column = ColumnOfEntries(*infos, *read, kind, ask);
    if (!column) return -1;
    std::vector<std::string> entries = EntriesOf(read->List, *column, kind).Entries;
    if (kind == ListKind::Emails) SettleDomains(applicationData, path, entries, ask);
    const bool isEmpty = read->List.GetCount() == 0;
    // Rows without a single usable entry point to a wrong column. Going on would delete all former
    // entries as if the table had dropped them.
    if (entries.empty() && !isEmpty) // other columns than before
      throw ETovarelle(NameOfList(path) + ": " +
                       Loc(kind == ListKind::Domains ? "qsNoDomainsColumn" : "qsNoEmailColumn"));
    // Columns and request are remembered only from an answer with rows.
    if (!isEmpty) TakeAnswer(applicationData, path, *infos, read->Refresh, *column);
    // A list that is only completed never loses anybody, so its empty answer needs no question.
    if (isEmpty && !infos->Completion && !MayEmpty(path, ask)) return 0;
    int count = 0;
    WhileNoListChanges(FolderOf(path), [&] {
      // The answer may be older than that of another program, which knew of somebody more.
      count = TakeEntries(path, entries, infos->Completion || latestRenewal() != before);
    });
    return count;
  } catch (const ETovarelle &error) {
    ask.Tell(error.what(), Picture::Error);
    return -1;
  }
}

/// Says no to everything, and gives up on a server that needs too long.
class TNobody : public TAsk {
public:
  explicit TNobody(std::chrono::seconds patience = std::chrono::seconds(30)) : patience_(patience) {}
  // FetchAlone hands this on as the reason when a fetch brings nothing.
  std::string Told; // the latest

  TAnswer Ask(const TQuestion &question) override {
    Told = question.text;
    return {.closed = true};
  }
  TTextAnswer AskText(const TTextQuestion &question) override { return {.value = question.value}; }
  std::optional<int> AskChoice(const TChoiceQuestion &) override { return std::nullopt; }
  std::optional<std::string> AskFile(const TFileQuestion &) override { return std::nullopt; }
  // A refused login ends as EAbort, which Fetch passes over in silence, so the reason has to be
  // noted here.
  bool AskCredentials(TCredentials &login) override {
    Told = LocFormat("qsCredentialsSite", login.server);
    return false;
  }
  void RunWithProgress(const std::string &, bool, const std::function<void(TProgress &)> &work) override {
    using TClock = std::chrono::steady_clock;
    // The time starts with each piece of work and not with the TNobody: two tables with a patience
    // of ten minutes can take up to twenty together. Step answers false from then on.
    struct TPatience : TProgress {
      explicit TPatience(std::chrono::seconds patience) : End(TClock::now() + patience) {}
      const TClock::time_point End;
      bool Step(int64_t, int64_t) override { return TClock::now() < End; }
      void Say(std::string_view) override {}
    } progress(patience_);
    work(progress);
  }

private:
  const std::chrono::seconds patience_;
};

/// Shops empty their tables and fill them again: whoever asks in between finds a part of the people.
bool MayGo(const TUnnamedPeople &gone, const std::string &leave, TAsk &ask) {
  const size_t count = gone.Addresses.size();
  // Up to 10 people go without a question, and so does up to a fifth of those before. 11 of 55
  // pass, as 5 * 11 is 55; 11 of 54 are asked about.
  if (count <= 10 || 5 * count <= gone.Before) return true;
  const TActQuestion question{.text = LocFormat("qsSQLManyGone", static_cast<int>(count), static_cast<int>(gone.Before),
                                                NamesOf(gone.Addresses)),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsGoOnWithoutThem"},
                              .leave = leave,
                              .enterLeaves = true};
  return AskAct(ask, question).has_value();
}

std::string CaptionOfAddresses(const TDataList &list) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  return email < 0 ? "" : list.getFieldCaption(email);
}

/// `address`: the list's column for them.
TSqlImports::TFetched FetchAlone(const std::string &applicationData, const std::vector<TAutoUpdateListInfos> &tables,
                                 const std::string &address) {
  if (tables.empty()) return {};
  TNobody nobody(std::chrono::minutes(10));
  bool haveOthers = false;
  // Nobody can pair columns here, so a changed table is narrowed to its addresses. The text is
  // noted first, because it is needed whether that works or not.
  std::vector<TFetchedTable> fetched = FetchTables(
      applicationData, tables, nobody, [&](TAutoUpdateListInfos &infos, const std::vector<std::string> &columns) {
        nobody.Told = TextOfOtherColumns(infos, columns);
        // One failure ends the whole fetch, so with a result in hand this is true exactly when
        // some table was narrowed.
        return haveOthers = PairAddresses(infos, columns, address);
      });
  if (!fetched.empty() && haveOthers) {
    // The addresses are read before the loop moves the people away. `Tables` stays empty, which
    // tells callers that there are only addresses and no values to merge.
    TSqlImports::TFetched others{.Addresses = AddressesIn(fetched, address), .Error = nobody.Told};
    for (TFetchedTable &table : fetched) {
      if (const std::ptrdiff_t column = SourceOf(table.Infos.Mapping, address); column >= 0)
        table.People.Fields()[static_cast<int>(column)].Content = ContentKind::Email;
      others.People.push_back(std::move(table.People));
    }
    return others;
  }
  if (!fetched.empty()) return {.Tables = std::move(fetched)};
  return {.Error = nobody.Told.empty() ? LocFormat("qsSQLReadError", tables.front().Table) : nobody.Told};
}

} // namespace

// Keeps the order of the mapping, on which everything relies that uses a place in it as a place in
// the answer.
std::vector<std::string> ColumnsOf(const TAutoUpdateListInfos &infos) {
  std::vector<std::string> columns;
  for (const TAutoUpdateListMapEntry &entry : infos.Mapping) columns.push_back(entry.Source);
  return columns;
}

std::string RequestOfChangedTable(TSqlConnection &connection, const TSqlChoice &choice) {
  const SqlKind kind = connection.Kind();
  // Only a request that the program made itself is replaced; one that the person wrote stays as it
  // is, whatever happened to the table.
  if (choice.Columns.empty() || !IsMadeFor(kind, choice.Request, choice.Table, choice.Columns)) return "";
  const std::vector<std::string> columns = ListColumns(connection, choice.Table);
  // If the table gives no columns, or the same ones, the failure had another cause. The empty
  // result lets the caller pass on the first error.
  return columns.empty() || columns == choice.Columns ? "" : GetRequest(kind, choice.Table, columns);
}

TImportedList ReadSqlList(const TSqlChoice &choice, TProgress *progress) {
  const auto list = std::make_shared<TImportedList>();
  // The work has its own copy of the choice and shares the list, so it refers to no variable of
  // this function.
  TalkToServer(
      [list, choice](TSqlTalk &talk) {
        TSqlConnection &connection = talk.Connect(choice.Connection);
        // Language and read-only mode belong to the connection and must be set before the first
        // request runs on it.
        if (!choice.Language.empty()) connection.ShowValuesIn(choice.Language);
        connection.ReadOnly();
        // Replaces the whole list, so that a second try starts without the mapping of the first.
        const auto read = [&](const std::string &request) {
          TSheetRows rows(&talk);
          rows.KeepEmptyColumns();
          connection.Read(request, rows);
          *list = rows.TakeList(choice.Table);
          list->Refresh.Place = choice.Connection.Place();
          for (const std::string &name : rows.Names()) list->Refresh.Mapping.push_back({name, {name}});
        };
        try {
          read(choice.Request);
        } catch (const EAbort &) {
          // A stop by the person must not lead to a second request.
          throw;
        } catch (const ETovarelle &) {
          const std::string request = RequestOfChangedTable(connection, choice);
          if (request.empty()) throw;
          read(request);
          // Comes after the reading, which would wipe it out. Filled, it tells callers that the
          // stored request has to be replaced.
          list->Refresh.Request = request;
        }
      },
      progress);
  return std::move(*list);
}

// Looks only at the installed drivers; no server is contacted.
bool CanImportExportSQL() {
  const std::vector<std::string> drivers = GetDriverODBCList();
  return std::any_of(drivers.begin(), drivers.end(), [](const std::string &driver) {
    return IsSQLDriver(driver) || IsMySQLDriver(driver) || IsOracleDriver(driver);
  });
}

std::optional<TImportedList> TSqlImports::Import(const TSqlChoice &chosen) {
  // A copy, because the language may be replaced by that of a table which the campaign already
  // renews.
  TSqlChoice choice = chosen;
  // Texts for some ask for the dates of this list, whoever imports it once more.
  for (const TAutoUpdateListInfos &known : session_.Campaign.Preferences.AutoUpdate)
    if (known.Table == choice.Table && known.Place.IsSameDatabase(choice.Connection.Place()))
      choice.Language = known.Language;
  if (choice.Language.empty()) choice.Language = LanguageOfValues();
  TImportedList imported;
  try {
    session_.Ask.RunWithProgress(LocFormat("qsImportLabel", choice.Table), true,
                                 [&](TProgress &progress) { imported = ReadSqlList(choice, &progress); });
  } catch (const EAbort &) {
    return std::nullopt;
  } catch (const ETovarelle &error) {
    session_.Ask.Ask({.text = LocFormat("qsSQLReadError", choice.Table) + "||" + error.what(),
                      .caption = Loc("qsImportCaption"),
                      .picture = Picture::Error});
    return std::nullopt;
  }
  imported.Source = "SQL";
  if (!choice.Refresh) return imported;
  imported.Refresh.List = "SQL";
  imported.Refresh.Connection = choice.Connection.Name;
  imported.Refresh.Table = choice.Table;
  // A request that was made anew during the reading goes before the chosen one, which failed.
  if (imported.Refresh.Request.empty()) imported.Refresh.Request = choice.Request;
  imported.Refresh.Language = choice.Language;
  // Comes last, when connection, table, request and language are all filled in.
  Approve(imported.Refresh);
  return imported;
}

void TSqlImports::Approve(const TAutoUpdateListInfos &infos) {
  ApproveRequest(session_.Folders.ApplicationData(), infos);
}

bool TSqlImports::CanUpdateNow() const {
  return session_.Campaign.IsOpen() && !session_.Campaign.Preferences.AutoUpdate.empty() && CanImportExportSQL();
}

bool TSqlImports::UpdateRecipients(const std::string &leave) {
  const std::vector<TAutoUpdateListInfos> &tables = session_.Campaign.Preferences.AutoUpdate;
  if (tables.empty()) return true;
  // Everything is fetched before the recipients are touched, so that a failure at the second table
  // leaves no half refreshed list.
  const std::vector<TFetchedTable> fetched =
      FetchTables(session_.Folders.ApplicationData(), tables, session_.Ask,
                  [this](TAutoUpdateListInfos &infos, const std::vector<std::string> &columns) {
                    const TActQuestion question{.text = TextOfOtherColumns(infos, columns),
                                                .caption = Loc("qsDialogCaptionAttention"),
                                                .acts = {"qsChooseColumns"}};
                    // The dialog for pairing opens only when the person has chosen to; closing the
                    // question ends the refresh of all tables.
                    return AskAct(session_.Ask, question) && PairColumns(infos, columns);
                  });
  if (fetched.empty()) return false;
  try {
    recipients_.Refresh(fetched, [&](const TUnnamedPeople &gone) { return MayGo(gone, leave, session_.Ask); });
    return true;
  } catch (const EAbort &) {
    return false;
  } catch (const ETovarelle &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
    return false;
  }
}

std::function<TSqlImports::TFetched()> TSqlImports::FetchOfRecipients() const {
  // Takes copies of all it needs, also of the caption as it is now, so that the function can run
  // later without this object.
  return [data = session_.Folders.ApplicationData(), tables = session_.Campaign.Preferences.AutoUpdate,
          address = CaptionOfAddresses(recipients_.List())] { return FetchAlone(data, tables, address); };
}

std::function<std::optional<TDataList>(const std::string &)> TSqlImports::ReaderOfNamed() const {
  return [data = session_.Folders.ApplicationData()](const std::string &folder) -> std::optional<TDataList> {
    TCampaignDocument campaign;
    campaign.LoadMessage(folder);
    const std::vector<TAutoUpdateListInfos> &tables = campaign.Preferences.AutoUpdate;
    // Asked before the recipients are loaded, which spares that work for campaigns without tables.
    if (tables.empty()) return std::nullopt;
    campaign.LoadRecipients();
    TDataList &list = campaign.Recipients;
    const std::string address = CaptionOfAddresses(list);
    const TFetched fetched = FetchAlone(data, tables, address);
    // Changed columns still give addresses, and those suffice here, as people are only taken out
    // and no values are merged.
    const std::vector<std::string> named =
        fetched.Tables.empty() ? fetched.Addresses : AddressesIn(fetched.Tables, address);
    // No addresses means that the fetch failed or a table was empty, never that everybody should
    // go.
    if (named.empty()) return std::nullopt;
    // Rows are only marked in the loop and taken out together afterwards, so that the remaining
    // ones don't move while it runs.
    for (const TRow &row : UnnamedRows(list, TRenewedPeople(campaign.Renewed), named))
      row.SetFlag(RowFlag::ToDelete, true);
    list.Rows().PackToDelete();
    // `list` is a reference into the local campaign, so without the move the whole list would be
    // copied.
    return std::move(list);
  };
}

std::optional<size_t> TSqlImports::ChooseTable() const {
  const std::vector<TAutoUpdateListInfos> &tables = session_.Campaign.Preferences.AutoUpdate;
  // The result is a place in AutoUpdate. A single table is taken without a question; nothing comes
  // back when there is none.
  if (tables.size() < 2) return tables.empty() ? std::nullopt : std::optional<size_t>(0);
  TChoiceQuestion question{.text = Loc("qsSQLChooseTable"), .picture = Picture::Question};
  for (const TAutoUpdateListInfos &infos : tables)
    question.choices.push_back(infos.Table + (infos.Place.IsKnown() ? "  –  " + TextOf(infos.Place) : ""));
  const std::optional<int> chosen = session_.Ask.AskChoice(question);
  return chosen ? std::optional(static_cast<size_t>(*chosen)) : std::nullopt;
}

bool TSqlImports::PairColumns(TAutoUpdateListInfos &infos, const std::vector<std::string> &columns) const {
  const TDataList source = ListOfColumns(columns);
  const TDataList &list = recipients_.List();
  TColumnPairs pairs(list, source);
  pairs.NeedsAddress = true;
  // Starts from the pairs that TColumnPairs proposes and corrects them by the former mapping.
  // Where PlaceNow can't tell, the proposal stays for the person to judge.
  for (int pair = 0; pair < static_cast<int>(pairs.Pairs().size()); ++pair) {
    const std::string target = list.getFieldCaption(pairs.Pairs()[static_cast<size_t>(pair)].Target);
    if (const std::ptrdiff_t source = SourceOf(infos.Mapping, target); source >= 0) {
      if (const int column = PlaceNow(infos.Mapping, source, columns); column >= 0) pairs.Choose(pair, column);
    } else if (!infos.Mapping.empty()) {
      pairs.Choose(pair, TColumnPairs::Nothing); // what stands there is the person's own
    }
  }
  // `infos` is changed only after this, so that cancelling leaves the former mapping whole.
  if (!recipients_.Dialogs || !recipients_.Dialogs->PairRefreshed(pairs)) return false;
  infos.Mapping.clear();
  for (const std::string &column : columns) infos.Mapping.push_back({column, {}});
  // `from` is a place in `columns` and thereby in the new mapping. One column can fill several of
  // the list; new columns are passed over, as the list has no caption for them yet.
  for (const auto &[target, from] : pairs.Pairs())
    if (from != TColumnPairs::Nothing && target != TColumnPairs::New)
      infos.Mapping[static_cast<size_t>(from)].Targets.push_back(list.getFieldCaption(target));
  return true;
}

void TSqlImports::StopUpdating() {
  const std::optional<size_t> table = ChooseTable();
  if (!table) return;
  const std::string name = session_.Campaign.Preferences.AutoUpdate[*table].Table;
  if (!ConfirmAct(session_.Ask, LocFormat("qsSQLImportAutoDeleteConfirmation", name), "qsStopRefreshing")) return;
  session_.Campaign.ChangePreferences([&](TCampaignPreferences &settings) {
    settings.AutoUpdate.erase(settings.AutoUpdate.begin() + static_cast<std::ptrdiff_t>(*table));
  });
  // The record of who came from which table goes by the number of the table, so it has to be given
  // the same place that was erased above. The recipients themselves stay.
  TRenewedPeople renewed(session_.Campaign.Renewed);
  renewed.Forget(*table);
  session_.Campaign.Renewed = renewed.Text();
  session_.Campaign.SetDirty(true);
}

// The lists of the blacklists folder

std::optional<TAutoUpdateListInfos> TSqlImports::AutoUpdateOf(const std::string &path) const {
  return StoredFor(session_.Folders.ApplicationData(), path);
}

std::vector<TSqlLists::TRenewed> TSqlImports::AutoUpdateLists() const {
  std::vector<TRenewed> lists;
  for (const TAutoUpdateListInfos &infos : StoredLists(session_.Folders.ApplicationData()))
    lists.push_back({infos.List, infos.Connection});
  return lists;
}

// An `infos` that isn't present ends the renewal of this list, as StoreFor then only removes the
// old entry.
void TSqlImports::SetAutoUpdate(const std::string &path, const TAutoUpdateListInfos &infos) {
  StoreFor(session_.Folders.ApplicationData(), path, infos);
}

int TSqlImports::SqlImportUpdate(const std::string &path, TAsk &ask) {
  return Renew(session_.Folders.ApplicationData(), path, ask);
}

std::function<void()> TSqlImports::Renewal(const std::vector<std::string> &paths) const {
  return [paths, data = session_.Folders.ApplicationData()] {
    // Each list gets its own patience, and a list that fails returns -1, which is ignored here, so
    // that the next one still has its turn.
    TNobody nobody;
    for (const std::string &path : paths) Renew(data, path, nobody);
  };
}
