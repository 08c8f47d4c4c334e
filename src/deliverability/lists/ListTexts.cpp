#include "deliverability/lists/ListTexts.h"
#include "base/Paths.h"
#include "deliverability/lists/ListFiles.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <optional>

namespace {

std::string DateText(std::string_view value) { return value.size() == 8 ? InterfaceDate(ReadListDate(value)) : ""; }

/// None for a campaign.
std::optional<std::string> SourceText(std::string_view value) {
  const std::string_view name = TSourceOfRow(value).Name;
  for (const auto &[source, text] : {std::pair(ListSource::Outlook, "qsOutlook"),
                                     {ListSource::Manual, "qsManualInsert"},
                                     {ListSource::MessageFiles, "qsMail"},
                                     {ListSource::Pop, "qsMailAccount"},
                                     {ListSource::File, "qsFile"}})
    if (EqualNoCase(name, source)) return Loc(text);
  return {};
}

} // namespace

std::string FirstOf(std::span<const std::string> lines) {
  constexpr size_t shown = 10;
  std::string text;
  for (size_t i = 0; i < std::min(lines.size(), shown); ++i) text += "\r\n" + lines[i];
  return lines.size() > shown ? text + "\r\n..." : text;
}

std::string NameOfList(std::string_view path) {
  for (const auto &[name, key] : {std::pair(ListName::DefaultEmails, "qsDefaultNameBlacklistEmails"),
                                  {ListName::DefaultDomains, "qsDefaultNameBlacklistDomains"},
                                  {ListName::Bounces, "qsDefaultNameBlacklistBounces"},
                                  {ListName::Abuses, "qsDefaultNameBlacklistAbuses"}})
    if (EqualNoCase(FileNameOf(path), name)) return Loc(key);
  return ExtractFilenameNoExt(path);
}

std::string TListTexts::CalculateBounceField(ContentKind kind, std::string_view value) const {
  if (kind == ContentKind::BounceDate) return DateText(value);
  if (kind == ContentKind::BounceCause) {
    const std::string cause = causes_.GetCauseText(value);
    return Loc(cause.empty() ? "qsna" : cause);
  }
  if (kind != ContentKind::CampaignId) return "";
  const auto source = SourceText(value);
  return source ? *source : campaignName_(value);
}

std::string TListTexts::CalculateAbusesField(ContentKind kind, std::string_view value) const {
  if (kind == ContentKind::AbuseDate) return DateText(value);
  if (kind == ContentKind::AbuseType) return Loc(value.empty() ? "qsna" : value);
  if (kind != ContentKind::AbuseCampaignId) return "";
  const auto source = SourceText(value);
  return source ? *source : campaignName_(value);
}
