#include "exchange/sql/SqlPreview.h"
#include "base/Errors.h"
#include "exchange/sql/SqlTables.h"

TJobHandle PreviewTable(TJobs &jobs, const TSqlSettings &settings, const std::string &table, const std::string &request,
                        std::function<void(TSqlPreview &)> onEnd) {
  constexpr int firstRows = 10;
  return jobs.Start<TSqlPreview>(
      [=](TJob &, TSqlPreview &preview) {
        try {
          TSqlConnection connection(settings);
          preview.Request = request;
          if (request.empty()) preview.Request = GetRequest(connection.Kind(), table, ListColumns(connection, table));
          connection.ReadOnly();
          TSheetRows rows;
          connection.Read(preview.Request, rows, firstRows);
          preview.Rows = rows.TakeList(table).List;
        } catch (const ETovarelle &error) {
          preview.Error = error.what();
        }
      },
      {.OnEnd = std::move(onEnd)});
}
