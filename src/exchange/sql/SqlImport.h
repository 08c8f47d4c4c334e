// Lists that come from a database, once or again and again: before each send the recipients and the blacklists that were
// fetched so are fetched anew. A list changes only when the whole answer is there.
#pragma once
#include "deliverability/Blacklists.h"
#include "exchange/sql/SqlConnections.h"
#include "recipients/ListRefresh.h"
#include "recipients/Recipients.h"
#include <optional>

/// What a person has chosen.
struct TSqlChoice {
  TSqlSettings Connection;
  std::string Table, Request;
  bool Refresh = false;                  // fetched again before each send
  std::vector<std::string> Columns = {}; // those of the request
  std::string Language = {};             // whose dates and numbers it shows; else that of the program
};

/// Those that the request gave when the list was made.
std::vector<std::string> ColumnsOf(const TAutoUpdateListInfos &infos);
/// What the program would ask of a table whose columns have other names by now. Empty for a request that a person wrote.
std::string RequestOfChangedTable(TSqlConnection &connection, const TSqlChoice &choice);
/// Asks nothing. `Refresh` of the result names the columns, which are all there. Throws what the driver says, and
/// EAbort when the person gives up; a server that doesn't answer is left to itself then.
TImportedList ReadSqlList(const TSqlChoice &choice, TProgress *progress);
/// At least one driver of the servers that are known.
bool CanImportExportSQL();

class TSqlImports : public TSqlLists {
public:
  TSqlImports(TSession &session, TRecipients &recipients) : session_(session), recipients_(recipients) {}

  /// With progress; failures are told.
  std::optional<TImportedList> Import(const TSqlChoice &choice);
  bool CanUpdateNow() const;
  /// Fetches the recipients again, from all their tables. True when there is nothing to fetch; else failures are told. When
  /// many people aren't named any more, the person is asked; `leave` is the caption of the way out.
  bool UpdateRecipients(const std::string &leave = "qsCancel");
  /// The same in two steps for who has nobody to ask: the first runs on any thread and needs nothing of the program.
  struct TFetched {
    std::vector<TFetchedTable> Tables = {}; // all or none
    // Instead of them when one has other columns, and its people can't be taken over:
    std::vector<std::string> Addresses = {};
    std::vector<TDataList> People = {};
    std::string Error = {}; // empty without a database, too
  };
  std::function<TFetched()> FetchOfRecipients() const;
  /// The stored list of any campaign without those whom its databases don't name any more; nothing when they can't be asked.
  /// On any thread, also later. Throws ETovarelle.
  std::function<std::optional<TDataList>(const std::string &campaignFolder)> ReaderOfNamed() const;
  /// Asks; then the people of that table stay as they are from now on.
  void StopUpdating();
  /// One of the tables that the recipients come from: its number. Asks when there are several; none when the person gives up.
  std::optional<size_t> ChooseTable() const;
  /// Which of these columns fill which of the list: the person says so. False when they give up.
  bool PairColumns(TAutoUpdateListInfos &infos, const std::vector<std::string> &columns) const;

  /// The person has typed or seen this request: it may run from now on.
  void Approve(const TAutoUpdateListInfos &infos);

  std::vector<TRenewed> AutoUpdateLists() const override;
  std::optional<TAutoUpdateListInfos> AutoUpdateOf(const std::string &path) const override;
  int SqlImportUpdate(const std::string &path, TAsk &ask) override;
  std::function<void()> Renewal(const std::vector<std::string> &paths) const override;
  void SetAutoUpdate(const std::string &path, const TAutoUpdateListInfos &infos) override;

private:
  TSession &session_;
  TRecipients &recipients_;
};
