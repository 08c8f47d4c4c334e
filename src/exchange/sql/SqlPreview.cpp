#include "exchange/sql/SqlPreview.h"
#include "base/Errors.h"
#include "exchange/sql/SqlTables.h"
#include "exchange/sql/SqlTalk.h"

TJobHandle PreviewTable(TJobs &jobs, const TSqlSettings &settings, const std::string &table, const std::string &request,
                        std::function<void(TSqlPreview &)> onEnd) {
  constexpr int firstRows = 10;
  return jobs.Start<TSqlPreview>(
      [=](TJob &job, TSqlPreview &preview) {
        const auto seen = std::make_shared<TSqlPreview>();
        try {
          TalkToServer(
              [=](TSqlTalk &talk) {
                TSqlConnection &connection = talk.Connect(settings);
                seen->Request = request;
                if (request.empty())
                  seen->Request = GetRequest(connection.Kind(), table, ListColumns(connection, table));
                connection.ReadOnly();
                TSheetRows rows;
                connection.Read(seen->Request, rows, firstRows);
                seen->Columns = rows.Names();
                seen->Rows = rows.TakeRows();
                TFieldList &fields = seen->Rows.Fields();
                for (int i = 0; i < static_cast<int>(seen->Columns.size()); ++i) {
                  const std::string &name = seen->Columns[static_cast<size_t>(i)];
                  if (i < fields.GetCount()) fields[i].FName = name;
                  else seen->Rows.InsertColumn(-1, FieldType::Str, ContentKind::None, name);
                }
              },
              &job);
          preview = std::move(*seen);
        } catch (const ETovarelle &error) {
          preview.Request = request;
          preview.Error = error.what();
        }
      },
      {.OnEnd = std::move(onEnd)});
}
