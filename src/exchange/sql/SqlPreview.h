// What people see of a database before they take a list from it.
#pragma once
#include "exchange/sql/SqlConnections.h"
#include "jobs/Jobs.h"

struct TSqlPreview {
  std::string Request; // that of the whole table when none was given
  TDataList Rows;      // the first ten
  std::vector<std::string> Columns;
  std::string Error; // the driver's words
};
/// A connection of its own: a look that nobody waits for any more disturbs no other. `columns` are those that the request gave
/// before: when they have other names now, the program asks for these.
[[nodiscard]] TJobHandle PreviewTable(TJobs &jobs, const TSqlSettings &settings, const std::string &table,
                                      const std::string &request, std::function<void(TSqlPreview &)> onEnd,
                                      const std::vector<std::string> &columns = {});
/// How many rows the table has, which may take a server a while; negative when it doesn't tell.
[[nodiscard]] TJobHandle CountTable(TJobs &jobs, const TSqlSettings &settings, const std::string &table,
                                    std::function<void(int &)> onEnd);
