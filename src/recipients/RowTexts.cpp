/*
 * Makes short texts from a row for people to read, leaving out blank values and the columns that
 * the program fills. NameOf prefers the name columns, falls back on other values and then on the
 * address; TellNames uses it to explain the addresses in a question.
 */
#include "recipients/RowTexts.h"
#include "data/ContentKind.h"
#include "shared/Strings.h"
#include <string_view>
#include <unordered_map>
#include <vector>

namespace {

/// Columns that the program fills.
bool IsKept(ContentKind kind) {
  // Relies on the order of ContentKind: a kind inserted between Sent and CrmGroup, or anywhere
  // behind AbuseDate, counts as filled by the program.
  return kind == ContentKind::TrackedLink || (kind >= ContentKind::Sent && kind <= ContentKind::CrmGroup) ||
         kind >= ContentKind::AbuseDate;
}

std::string Joined(const TRow &row, const std::vector<int> &columns, size_t most) {
  std::string text;
  for (const int column : columns)
    if (const std::string_view value = TrimView(row.GetField(column)); !value.empty() && most > 0) {
      text.append(text.empty() ? "" : " ").append(value);
      --most;
    }
  return text;
}

} // namespace

std::string NameOf(const TRow &row, const std::string &address) {
  const int email = row.Table().GetFieldByContent(ContentKind::Email);
  const TCustomDataList &list = row.Table();
  std::vector<int> others;
  for (int column = 0; column < list.GetfieldCount(); ++column)
    if (column != email && !IsKept(list.GetFieldContent(column))) others.push_back(column);
  std::string name =
      Joined(row, {list.GetFieldByContent(ContentKind::FirstName), list.GetFieldByContent(ContentKind::LastName)}, 2);
  // One value is enough beside an address; without one, up to three tell who it is. Blank columns
  // don't use up the number.
  if (name.empty()) name = Joined(row, others, address.empty() ? 3 : 1);
  return name.empty() ? address : address.empty() ? name : name + " (" + address + ")";
}

bool IsBlank(const TRow &row) {
  for (int column = 0; column < row.Table().GetfieldCount(); ++column)
    if (!TrimView(row.GetField(column)).empty() && !IsKept(row.Table().GetFieldContent(column))) return false;
  return true;
}

std::string NameOf(const TRow &row) {
  return NameOf(row, Trim(row.GetField(row.Table().GetFieldByContent(ContentKind::Email))));
}

void TellNames(TTicksQuestion &question, const TDataList &list) {
  // Holds pointers to the remarks, so question.rows must not grow or shrink until the end. Of
  // several rows with one name, the first gets the remark.
  std::unordered_map<std::string_view, std::string *> remarks;
  for (TTicksQuestion::TRow &row : question.rows) remarks.emplace(row.name, &row.remark);
  const int email = list.GetFieldByContent(ContentKind::Email);
  // Remarks that have a text already stay, and the first row of the list that yields a name wins.
  // The address is left out, as the question shows it.
  for (const TRow row : list.Rows())
    if (const auto known = remarks.find(TrimView(row.GetField(email)));
        known != remarks.end() && known->second->empty())
      *known->second = NameOf(row, "");
}

// The address is among the values, in the order of the columns.
std::string ValuesOf(const TRow &row) {
  std::string text;
  for (int column = 0; column < row.Table().GetfieldCount(); ++column)
    if (const std::string_view value = TrimView(row.GetField(column));
        !value.empty() && !IsKept(row.Table().GetFieldContent(column)))
      text.append(text.empty() ? "" : ", ").append(value);
  return text;
}
