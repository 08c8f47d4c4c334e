#include "message/MergeFields.h"
#include "message/HtmlParser.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>

namespace {

constexpr std::array<std::string_view, 16> VariableNames = {
    "date", "day", "month", "year", "dayname", "monthname", "message-id", "webcopydatanum", "calclng",
    "list-unsubscribe", "campaignname", "time", "routingid", "timehms", "dateymd", "recipientcount"};

bool HasMergeField(std::string_view text, const TMessageSnapshot &campaign) { return !MergeFieldsOf(text, campaign).empty(); }

bool HtmlHasMergeField(const TMessageSnapshot &campaign) {
  bool found = false, inScript = false, inStyle = false;
  THTMLPARSER::Parse(campaign.Html, [&](const THTMLITEM &item) {
    if (item.Tag == HtmlTag::SCRIPT) inScript = item.Kind == HtmlItemKind::OpeningTag;
    if (item.Tag == HtmlTag::STYLE) inStyle = item.Kind == HtmlItemKind::OpeningTag;
    if (!found && !inScript && !inStyle) found = HasMergeField(item.Source, campaign);
  });
  return found;
}

} // namespace

SystemVariable SystemVariableNamed(std::string_view name) {
  const std::string lower = LowerText(name);
  return static_cast<SystemVariable>(std::find(VariableNames.begin(), VariableNames.end(), lower) - VariableNames.begin());
}

std::vector<std::string_view> FieldsOf(std::string_view text) {
  std::vector<std::string_view> fields;
  for (size_t open = text.find('{'); open != std::string_view::npos; open = text.find('{', open)) {
    const size_t close = text.find('}', open);
    if (close == std::string_view::npos) break;
    fields.push_back(text.substr(open + 1, close - open - 1));
    open = close;
  }
  return fields;
}

bool CheckTovarellePersoField(std::string_view field, const TMessageSnapshot &campaign) {
  if (field.size() < 2 || (field[0] != '$' && field[0] != '*'))
    return ColumnNamed(campaign, field) >= 0 || (campaign.References && campaign.References->GetReferenceWithID(field));
  const SystemVariable variable = SystemVariableNamed(field.substr(1));
  return variable == SystemVariable::None || (variable == SystemVariable::CalcLng && field[0] == '$');
}

std::vector<std::string_view> MergeFieldsOf(std::string_view text, const TMessageSnapshot &campaign) {
  auto fields = FieldsOf(text);
  std::erase_if(fields, [&](std::string_view field) { return !CheckTovarellePersoField(field, campaign); });
  return fields;
}

bool CheckPerso(const TMessageSnapshot &campaign, bool withHtml) {
  return campaign.WebCopy || campaign.Tracking.Active ||
         std::any_of(campaign.HeaderLines.begin(), campaign.HeaderLines.end(),
                     [&](const auto &line) { return HasMergeField(line.second, campaign); }) ||
         HasMergeField(campaign.Text, campaign) || (withHtml && HtmlHasMergeField(campaign));
}

int ColumnNamed(const TMessageSnapshot &campaign, std::string_view caption) {
  if (caption.empty()) return -1;
  for (size_t i = 0; i < campaign.Columns.size(); ++i)
    if (EqualNoCase(campaign.Columns[i].Caption, caption)) return static_cast<int>(i);
  return -1;
}

int ColumnOfContent(const TMessageSnapshot &campaign, uint16_t content) {
  for (size_t i = 0; i < campaign.Columns.size(); ++i)
    if (campaign.Columns[i].Content == content) return static_cast<int>(i);
  return -1;
}
