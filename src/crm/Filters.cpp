#include "crm/Filters.h"
#include "campaign/StoredText.h"
#include "data/CustomDataList.h"
#include "shared/Charsets.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

constexpr const char *Section = "CRM";

std::vector<std::string> Split(std::string_view text, std::string_view separator) {
  std::vector<std::string> parts;
  for (size_t stop; (stop = text.find(separator)) != std::string_view::npos;
       text.remove_prefix(stop + separator.size()))
    parts.emplace_back(text.substr(0, stop));
  parts.emplace_back(text);
  return parts;
}

} // namespace

bool TFilterOption::ComparesText() const {
  return Kind == FilterKind::Company || (Kind >= FilterKind::LastName && Kind <= FilterKind::Email);
}

int64_t TFilterOption::Number(size_t value) const { return value < Values.size() ? converttoint(Values[value]) : 0; }

std::string TFilterOption::ToLine() const {
  std::string values;
  for (size_t i = 0; i < Values.size(); ++i) values += (i ? "©" : "") + Values[i];
  return std::to_string(static_cast<int>(Kind)) + "¤" + values + "¤" + std::to_string(static_cast<int>(Join)) + "¤" +
         std::to_string(static_cast<int>(Operator)) + "¤" + Text + "¤" + (Active ? "1" : "0");
}

std::optional<TFilterOption> TFilterOption::FromLine(std::string_view line) {
  const std::vector<std::string> fields = Split(Replace(Replace(line, "\t", "¤"), "\v", "©"), "¤");
  if (fields.size() < 6) return {};
  for (const size_t number : {0, 2, 3})
    if (!IsMinusDigit(fields[number])) return {};
  const int64_t kind = converttoint(fields[0]), join = converttoint(fields[2]), compare = converttoint(fields[3]);
  if (kind < 0 || kind >= FilterKindCount || join < 0 || join > 2 || compare < -1 || compare > 4) return {};
  return TFilterOption{static_cast<FilterKind>(kind),
                       Split(fields[1], "©"),
                       static_cast<FilterJoin>(join),
                       static_cast<FilterOperator>(compare),
                       fields[4],
                       fields[5] == "1"};
}

std::vector<TFilterOption> ReadFilters(const TIni &options) {
  std::vector<TFilterOption> filters;
  const int64_t count = std::min<int64_t>(options.ReadInteger(Section, "OptionFilterCount"), 10000);
  for (int64_t i = 0; i < count; ++i) {
    const std::string line = options.ReadString(Section, "OptionFilter" + std::to_string(i));
    if (auto filter = TFilterOption::FromLine(DecodeStored(line, WindowsCodePage))) {
      if (filters.empty()) filter->Join = FilterJoin::None;
      else if (filter->Join == FilterJoin::None) filter->Join = FilterJoin::Or;
      filters.push_back(std::move(*filter));
    }
  }
  return filters;
}

void WriteFilters(TIni &options, const std::vector<TFilterOption> &filters) {
  const int64_t before = options.ReadInteger(Section, "OptionFilterCount");
  const auto count = static_cast<int64_t>(filters.size());
  options.WriteInteger(Section, "OptionFilterCount", count);
  for (int64_t i = 0; i < count; ++i)
    options.WriteString(Section, "OptionFilter" + std::to_string(i),
                        EncodeStored(filters[static_cast<size_t>(i)].ToLine(), WindowsCodePage));
  for (int64_t i = count; i < std::min<int64_t>(before, 10000); ++i)
    options.EraseKey(Section, "OptionFilter" + std::to_string(i));
}

void TCrmFilters::AddFilterOptionToList(TFilterOption option) {
  if (Items.empty()) option.Join = FilterJoin::None;
  Items.push_back(std::move(option));
}

void TCrmFilters::RemoveFilterOptionByIndex(size_t index) {
  if (index >= Items.size()) return;
  Items.erase(Items.begin() + static_cast<ptrdiff_t>(index));
  if (!Items.empty()) Items.front().Join = FilterJoin::None;
}

void TCrmFilters::ChangeJointureFilterOptionByIndex(size_t index) {
  if (index >= Items.size() || Items[index].Join == FilterJoin::None) return;
  Items[index].Join = Items[index].Join == FilterJoin::Or ? FilterJoin::And : FilterJoin::Or;
}

int TCrmFilters::GetActiveFilterOptionCount() const {
  return static_cast<int>(std::ranges::count_if(Items, &TFilterOption::Active));
}

bool TCrmFilters::MarkFilteredContactIntoDataView(TCustomDataList &rows) {
  if (GetActiveFilterOptionCount() == 0) return true;
  std::vector<int64_t> contacts;
  const bool succeeded = crm_.Work(rows.GetCount(), [&] { return Find(contacts); });
  MarkContacts(rows, contacts);
  return succeeded;
}

void MarkContacts(TCustomDataList &rows, const std::vector<int64_t> &contacts) {
  rows.BeginUpdate();
  for (const TRow row : rows.Rows())
    row.SetFlag(RowFlag::Marked, std::ranges::binary_search(contacts, row.GetInteger(0)));
  rows.EndUpdate();
}

std::string GetTextOptionJointureByIndex(FilterJoin join) {
  return join == FilterJoin::Or ? Loc("qsCRMLinkOR") : join == FilterJoin::And ? Loc("qsCRMLinkAND") : "";
}
