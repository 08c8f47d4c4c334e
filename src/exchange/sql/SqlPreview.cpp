#include "exchange/sql/SqlPreview.h"
#include "base/Errors.h"
#include "exchange/sql/SqlImport.h"
#include "exchange/sql/SqlTables.h"
#include "exchange/sql/SqlTalk.h"
#include <stdexcept>

TJobHandle PreviewTable(TJobs &jobs, const TSqlSettings &settings, const std::string &table, const std::string &request,
                        std::function<void(TSqlPreview &)> onEnd, const std::vector<std::string> &columns) {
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
                try {
                  connection.Read(seen->Request, rows, firstRows);
                } catch (const ETovarelle &) {
                  const TSqlChoice choice{
                      .Connection = settings, .Table = table, .Request = request, .Columns = columns};
                  if ((seen->Request = RequestOfChangedTable(connection, choice)).empty()) throw;
                  connection.Read(seen->Request, rows, firstRows);
                }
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

TJobHandle CountTable(TJobs &jobs, const TSqlSettings &settings, const std::string &table,
                      std::function<void(int &)> onEnd) {
  return jobs.Start<int>(
      [=](TJob &job, int &count) {
        count = -1;
        const auto counted = std::make_shared<std::string>();
        try {
          TalkToServer(
              [=](TSqlTalk &talk) {
                TSqlConnection &connection = talk.Connect(settings);
                *counted = connection.Rows("SELECT COUNT(*) FROM " + QuotedTable(connection.Kind(), table)).at(0).at(0);
              },
              &job);
          count = std::stoi(*counted);
        } catch (const ETovarelle &) {
        } catch (const std::logic_error &) { // no number, or more than anybody takes
        }
      },
      {.OnEnd = std::move(onEnd)});
}
