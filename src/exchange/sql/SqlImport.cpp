#include "exchange/sql/SqlImport.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListEntries.h"
#include "deliverability/lists/RenewedEntries.h"
#include "exchange/sql/RequestApproval.h"
#include "exchange/sql/SqlTalk.h"
#include "shared/Acts.h"
#include "shared/Loc.h"
#include "shared/OptionsFile.h"
#include "shared/Programs.h"
#include "shared/Strings.h"
#include <algorithm>
#include <chrono>

namespace {

std::optional<TImportedList> Fetch(const std::string &applicationData, const TAutoUpdateListInfos &infos, TAsk &ask) {
  std::string error;
  bool isAsked = false; // the server
  try {
    const TSqlConnections connections(applicationData);
    const TSqlSettings *settings = connections.Find(infos.Connection);
    if (!settings) throw ETovarelle(LocFormat("qsSQLNoConnection", infos.Connection));
    if (!MayRun(applicationData, infos, ask)) return std::nullopt;
    TImportedList imported;
    isAsked = true;
    ask.RunWithProgress(LocFormat("qsImportLabel", infos.Table), true, [&](TProgress &progress) {
      imported = ReadSqlList({.Connection = *settings, .Table = infos.Table, .Request = infos.Request}, &progress);
    });
    return imported;
  } catch (const EAbort &) {
    return std::nullopt;
  } catch (const ETovarelle &failure) {
    error = failure.what();
  }
  ask.Tell(isAsked ? LocFormat("qsSQLReadError", infos.Table) + "||" + error : error, Picture::Error);
  return std::nullopt;
}

// The lists of the blacklists folder: "Options.Ini" [AutoUpdList<n>]

std::vector<TAutoUpdateListInfos> StoredLists(const std::string &applicationData) {
  std::vector<TAutoUpdateListInfos> lists;
  const TIni options = TOptionsFile(applicationData).Read();
  for (const std::string &section : options.Sections()) {
    if (!BeginsNoCase(section, "AutoUpdList")) continue;
    lists.push_back({.List = options.ReadString(section, "List"),
                     .Connection = options.ReadString(section, "Connection"),
                     .Table = options.ReadString(section, "Table"),
                     .Request = RequestOfStored(options.ReadString(section, "Request")),
                     .Mapping = ReadMappingString(options.ReadString(section, "Mapping")),
                     .Completion = options.ReadBool(section, "Completion")});
  }
  return lists;
}

std::optional<TAutoUpdateListInfos> StoredFor(const std::string &applicationData, const std::string &path) {
  for (const TAutoUpdateListInfos &infos : StoredLists(applicationData))
    if (EqualNoCase(infos.List, FileNameOf(path))) return infos;
  return std::nullopt;
}

/// Nobody stands in the table any more. False when people stay blocked all the same.
bool MayEmpty(const std::string &path, TAsk &ask) {
  const std::vector<std::string> before = RenewedEntries(path);
  if (before.empty()) return true;
  const TActQuestion question{.text = LocFormat("qsListNowEmpty", NameOfList(path), static_cast<int>(before.size())),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsListNowEmptyClear", "qsListNowEmptyKeep"},
                              .enterLeaves = true};
  const TAct act = AskAct(ask, question);
  if (act == "qsListNowEmptyKeep") // from now on they are the person's own
    WhileNoListChanges(FolderOf(path), [&] { SetRenewedEntries(path, {}); });
  return act == "qsListNowEmptyClear";
}

/// The number of entries that came. `onlyAdds`: nobody goes.
int TakeEntries(const std::string &path, const std::vector<std::string> &entries, bool onlyAdds) {
  TEditedList list;
  list.Open(path);
  const TBounceColumns columns = list.Columns();
  const std::vector<std::string> before = RenewedEntries(path);
  TEntrySet present, named;
  for (const TRow row : list.Rows.Rows()) present.Add(row.GetField(list.EntryColumn()));
  for (const std::string &entry : entries) named.Add(entry);
  const auto isIn = [](const TEntrySet &set) { return [&set](const std::string &entry) { return set.Has(entry); }; };
  if (!list.HasSources() && std::ranges::all_of(entries, isIn(present)) &&
      (onlyAdds || std::ranges::all_of(before, isIn(named))))
    return static_cast<int>(entries.size()); // a file that is written is read again by everybody
  if (!onlyAdds) {
    TEntrySet old;
    for (const std::string &entry : before) old.Add(entry);
    list.DeleteAll([&](const TRow &row) {
      return old.Has(row.GetField(list.EntryColumn())) && !(list.HasSources() && IsRoutingRow(row, columns));
    });
  }
  std::vector<std::string> added;
  const int count = list.Import(entries, &added);
  if (onlyAdds) added.insert(added.end(), before.begin(), before.end());
  SetRenewedEntries(path, added);
  list.Save();
  return count;
}

int Renew(const std::string &applicationData, const std::string &path, TAsk &ask) {
  const std::optional<TAutoUpdateListInfos> infos = StoredFor(applicationData, path);
  const auto latestRenewal = [&path] { return FileTime(path + BesideLists::Renewed); };
  const int64_t before = latestRenewal();
  const std::optional<TImportedList> read = infos ? Fetch(applicationData, *infos, ask) : std::nullopt;
  if (!read) return -1;
  try {
    const ListKind kind = KindOfList(path);
    const std::vector<std::string> entries = EntriesOf(read->List, kind).Entries;
    const bool isEmpty = read->List.GetCount() == 0;
    if (entries.empty() && !isEmpty) // other columns than before
      throw ETovarelle(NameOfList(path) + ": " +
                       Loc(kind == ListKind::Domains ? "qsNoDomainsColumn" : "qsNoEmailColumn"));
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
  std::string Told; // the latest

  TAnswer Ask(const TQuestion &question) override {
    Told = question.text;
    return {.closed = true};
  }
  TTextAnswer AskText(const TTextQuestion &question) override { return {.value = question.value}; }
  std::optional<int> AskChoice(const TChoiceQuestion &) override { return std::nullopt; }
  std::optional<std::string> AskFile(const TFileQuestion &) override { return std::nullopt; }
  bool AskCredentials(TCredentials &) override { return false; }
  void RunWithProgress(const std::string &, bool, const std::function<void(TProgress &)> &work) override {
    using TClock = std::chrono::steady_clock;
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

} // namespace

TImportedList ReadSqlList(const TSqlChoice &choice, TProgress *progress) {
  const auto list = std::make_shared<TImportedList>();
  TalkToServer(
      [list, choice](TSqlTalk &talk) {
        TSheetRows rows(&talk);
        TSqlConnection &connection = talk.Connect(choice.Connection);
        try {
          connection.ReadOnly();
          connection.Read(choice.Request, rows);
        } catch (const EAbort &) {
          throw;
        } catch (const ETovarelle &) {
          if (!talk.HasEnough) throw; // the person didn't want to wait for the rest
        }
        *list = rows.TakeList(choice.Table);
      },
      progress);
  return std::move(*list);
}

bool CanImportExportSQL() {
  const std::vector<std::string> drivers = GetDriverODBCList();
  return std::any_of(drivers.begin(), drivers.end(), [](const std::string &driver) {
    return IsSQLDriver(driver) || IsMySQLDriver(driver) || IsOracleDriver(driver);
  });
}

std::optional<TImportedList> TSqlImports::Import(const TSqlChoice &choice) {
  TImportedList imported;
  try {
    session_.Ask.RunUntilEnough(LocFormat("qsImportLabel", choice.Table),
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
  imported.Refresh = {
      .List = "SQL", .Connection = choice.Connection.Name, .Table = choice.Table, .Request = choice.Request};
  Approve(imported.Refresh);
  return imported;
}

void TSqlImports::Approve(const TAutoUpdateListInfos &infos) {
  ApproveRequest(session_.Folders.ApplicationData(), infos);
}

bool TSqlImports::CanUpdateNow() const {
  return session_.Campaign.IsOpen() && session_.Campaign.Preferences.AutoUpdate.IsPresent() && CanImportExportSQL();
}

bool TSqlImports::UpdateRecipients() {
  if (!session_.Campaign.Preferences.AutoUpdate.IsPresent()) return true;
  const std::optional<TImportedList> imported =
      Fetch(session_.Folders.ApplicationData(), session_.Campaign.Preferences.AutoUpdate, session_.Ask);
  if (!imported) return false;
  try {
    recipients_.Refresh(imported->List);
    return true;
  } catch (const ETovarelle &error) {
    session_.Ask.Tell(error.what(), Picture::Error);
    return false;
  }
}

std::function<TSqlImports::TFetched()> TSqlImports::FetchOfRecipients() const {
  return [data = session_.Folders.ApplicationData(), infos = session_.Campaign.Preferences.AutoUpdate]() -> TFetched {
    if (!infos.IsPresent()) return {};
    TNobody nobody(std::chrono::minutes(10));
    std::optional<TImportedList> people = Fetch(data, infos, nobody);
    if (people) return {.People = std::move(people)};
    return {.Error = nobody.Told.empty() ? LocFormat("qsSQLReadError", infos.Table) : nobody.Told};
  };
}

void TSqlImports::StopUpdating() {
  const TAutoUpdateListInfos &infos = session_.Campaign.Preferences.AutoUpdate;
  const TActQuestion question{.text = LocFormat("qsSQLImportAutoDeleteConfirmation", infos.Table),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsStopRefreshing"}};
  if (!infos.IsPresent() || !AskAct(session_.Ask, question)) return;
  session_.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.AutoUpdate = {}; });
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

void TSqlImports::SetAutoUpdate(const std::string &path, const TAutoUpdateListInfos &infos) {
  std::vector<TAutoUpdateListInfos> lists = StoredLists(session_.Folders.ApplicationData());
  const std::string name = FileNameOf(path);
  std::erase_if(lists, [&](const TAutoUpdateListInfos &other) { return EqualNoCase(other.List, name); });
  if (infos.IsPresent()) {
    lists.push_back(infos);
    lists.back().List = name;
  }
  TOptionsFile(session_.Folders.ApplicationData()).Change([&](TIni &options) {
    for (const std::string &section : options.Sections())
      if (BeginsNoCase(section, "AutoUpdList")) options.EraseSection(section);
    int number = 0;
    for (const TAutoUpdateListInfos &list : lists) {
      const std::string section = "AutoUpdList" + std::to_string(number++);
      options.WriteString(section, "List", list.List);
      options.WriteString(section, "Connection", list.Connection);
      options.WriteString(section, "Table", list.Table);
      options.WriteString(section, "Request", StoredRequest(list.Request));
      options.WriteString(section, "Mapping", GetMappingString(list));
      options.WriteBool(section, "Completion", list.Completion);
    }
  });
}

int TSqlImports::SqlImportUpdate(const std::string &path, TAsk &ask) {
  return Renew(session_.Folders.ApplicationData(), path, ask);
}

std::function<void()> TSqlImports::Renewal(const std::vector<std::string> &paths) const {
  return [paths, data = session_.Folders.ApplicationData()] {
    TNobody nobody;
    for (const std::string &path : paths) Renew(data, path, nobody);
  };
}
