#include "deliverability/lists/EarlierRows.h"
#include "base/Files.h"
#include "data/TabFields.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListFiles.h"
#include "deliverability/lists/RoutingBounces.h"
#include "shared/Strings.h"
#include <unordered_set>

namespace {

/// Nothing for a row that names no sending. What came by mail and quotes no message is known by its date alone.
std::string LineOf(const TRow &row, const TBounceColumns &columns, bool withDate) {
  const std::string_view source = row.GetField(columns.Source);
  const TSourceOfRow named(source);
  if (source.empty() || source == ListSource::File) return "";
  std::string line = Trim(row.GetField(columns.Email)) + "\t" + std::string(named.Name) + std::string(named.Message);
  if (withDate || (named.IsMail() && named.Message.empty())) (line += "\t") += row.GetField(columns.Date);
  return line;
}

} // namespace

void KeepEarlierRows(const std::string &listPath, const TCustomDataList &before, const TCustomDataList &now) {
  const TBounceColumns columns(before), nowColumns(now);
  if (before.GetCount() == 0 || !columns.IsComplete() || !nowColumns.IsComplete()) return;
  std::unordered_set<std::string> present;
  for (const TRow row : now.Rows()) present.insert(LineOf(row, nowColumns, false));
  std::string gone;
  for (const TRow row : before.Rows())
    if (!present.contains(LineOf(row, columns, false))) gone += LineOf(row, columns, true) + "\n";
  if (gone.empty()) return;
  const std::string path = listPath + BesideLists::Earlier;
  WriteFile(path, ReadFileIfExists(path).value_or("") + gone);
}

void ForEachEarlierRow(const std::string &listPath, const std::function<void(const TEarlierRow &row)> &take) {
  const std::string text = ReadFileIfExists(listPath + BesideLists::Earlier).value_or("");
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    if (!line.empty()) take({FieldOfLine(line, 0), FieldOfLine(line, 1), FieldOfLine(line, 2)});
  }
}

void ForEachRowSoFar(const std::string &listPath, const std::function<void(const TEarlierRow &row)> &take) {
  TDataList list;
  LoadList(list, listPath);
  const TBounceColumns columns(list);
  for (const TRow row : list.Rows())
    take({row.GetField(columns.Email), row.GetField(columns.Source), row.GetField(columns.Date)});
  ForEachEarlierRow(listPath, take);
}
