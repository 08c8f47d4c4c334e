/*
 * Decides how long a bounce counts and removes those whose time is over. Settings come from an INI
 * section, are completed from the known causes and go back as a flag, the marker and a number of
 * days. Deletion turns a row's code into the name of a cause, and that into days through the
 * settings. A cause without a setting never expires, so settings have to be loaded with the same
 * causes before rows are deleted.
 */
#include "deliverability/lists/RoutingBounces.h"
#include "deliverability/lists/ListFiles.h"
#include "shared/Charsets.h"
#include "shared/NameMap.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>

namespace {

constexpr const char *settingsSection = "BouncesCauses";
constexpr std::string_view marker = "¤";

// Takes the whole text or nothing: "30" gives 30, while "30 days", "" and a number too big for an
// int give none.
std::optional<int> ReadNumber(std::string_view text) {
  int number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

/// None for what is none.
std::optional<TRoutingCauseSetting> ReadSetting(const std::string &cause, std::string_view value) {
  const size_t end = value.find(marker);
  if (end == value.npos) return {};
  const std::optional<int> days = ReadNumber(TrimView(value.substr(end + marker.size())));
  if (!days || *days < 0) return {};
  // Whatever isn't exactly "1" before the marker counts as inactive.
  return TRoutingCauseSetting{.Cause = cause, .Active = value.substr(0, end) == "1", .Days = *days};
}

TRoutingCauseSetting UsualSetting(const TBounceCause &cause) {
  // The defaults of the struct stay, inactive and 1 day: a hard cause never expires.
  if (cause.Hard) return {.Cause = cause.Name};
  for (const auto &[soon, days] : {std::pair("rc_Refused", 1), {"rc_TooLarge", 1}, {"rc_Unreachable", 7}})
    if (EqualNoCase(cause.Name, soon)) return {.Cause = cause.Name, .Active = true, .Days = days};
  return {.Cause = cause.Name, .Active = true, .Days = 30};
}

/// Only an earlier version has written so of this one.
bool IsOfEarlierVersion(const TRoutingCauseSettings &settings) {
  return std::ranges::any_of(settings, [](const TRoutingCauseSetting &setting) {
    return EqualNoCase(setting.Cause, "rc_Unreachable") && !setting.Active && setting.Days == 1;
  });
}

} // namespace

TRoutingCauseSettings LoadRoutingBouncesConfig(const TIni &options, const TBounceCauses &causes) {
  TRoutingCauseSettings settings;
  for (const auto &[cause, value] : options.Values(settingsSection))
    if (const auto setting = ReadSetting(cause, DecodeMixed(value))) settings.push_back(*setting);
  // Asked before the loop, which may replace the very setting of rc_Unreachable that gives the
  // earlier version away.
  const bool isEarlier = IsOfEarlierVersion(settings);
  for (const TBounceCause &cause : causes.Causes()) {
    const TRoutingCauseSetting usual = UsualSetting(cause);
    const auto known = std::ranges::find_if(
        settings, [&](const TRoutingCauseSetting &setting) { return EqualNoCase(setting.Cause, cause.Name); });
    // "0¤1" gives way to the default if the default has other days: a soft cause with 30 days
    // becomes active again. For rc_Refused, whose default is 1 day too, "0¤1" may be somebody's
    // choice and stays, unless the whole file is of an earlier version.
    if (known == settings.end()) settings.push_back(usual);
    else if (!known->Active && known->Days == 1 && (isEarlier || usual.Days != 1)) *known = usual; // untouched
  }
  return settings;
}

void SaveRoutingBouncesConfig(TIni &options, const TRoutingCauseSettings &settings) {
  // Lines of causes that aren't in the settings any more would otherwise stay.
  options.EraseSection(settingsSection);
  for (const auto &[cause, active, days] : settings)
    options.WriteString(settingsSection, cause,
                        EncodeText((active ? "1" : "0") + std::string(marker) + std::to_string(days), WindowsCodePage));
}

int DelayForRoutingCause(std::string_view cause, const TRoutingCauseSettings &settings) {
  for (const TRoutingCauseSetting &setting : settings)
    if (EqualNoCase(setting.Cause, cause)) return setting.Active ? setting.Days : NeverExpires;
  return NeverExpires;
}

TBounceColumns::TBounceColumns(const TCustomDataList &list) {
  const auto find = [&](ContentKind bounce, ContentKind abuse) {
    const int column = list.GetFieldByContent(bounce);
    return column >= 0 ? column : list.GetFieldByContent(abuse);
  };
  Email = list.GetFieldByContent(ContentKind::Email);
  Source = find(ContentKind::CampaignId, ContentKind::AbuseCampaignId);
  Cause = find(ContentKind::BounceCause, ContentKind::AbuseType);
  Date = find(ContentKind::BounceDate, ContentKind::AbuseDate);
}

bool IsRoutingRow(const TRow &bounce, const TBounceColumns &columns) {
  if (!bounce.IsEmptyField(columns.Cause)) return true;
  const std::string_view source = bounce.GetField(columns.Source);
  return !source.empty() && !source.starts_with(marker);
}

bool DeleteRoutingBounceExpired(TCustomDataList &bounces, const TBounceCauses &causes,
                                const TRoutingCauseSettings &settings, TDateTime now) {
  const TBounceColumns columns(bounces);
  if (!columns.IsComplete() || columns.Date < 0) return false;
  TNameMap<int> delays; // by code
  // A code without a text falls under OtherCause, and so under the days set for that.
  const auto causeOf = [&](std::string_view code) {
    const std::string cause = causes.GetCauseText(code);
    return cause.empty() ? std::string(TBounceCauses::OtherCause) : cause;
  };
  const auto delayOf = [&](std::string_view code) {
    auto known = delays.find(code);
    if (known == delays.end()) known = delays.emplace(code, DelayForRoutingCause(causeOf(code), settings)).first;
    return known->second;
  };
  const auto isExpired = [&](const TRow &bounce) {
    const bool isRouting = IsRoutingRow(bounce, columns);
    const std::string_view date = bounce.GetField(columns.Date);
    const std::string_view code =
        isRouting ? bounce.GetField(columns.Cause) : TSourceOfRow(bounce.GetField(columns.Source)).Cause;
    if (!isRouting && code.empty()) return false;
    if (date.empty()) return isRouting;
    const int days = delayOf(code.empty() ? TBounceCauses::NoCode : code);
    // NeverExpires is INT_MAX, a mark and not a count: it must not get as far as IncDay.
    if (days == NeverExpires) return false;
    const TDateTime day = ReadListDate(date);
    // A bounce of midnight, 1 March, with 30 days goes once midnight of 31 March is past.
    return day && now > IncDay(day, days);
  };
  bool found = false;
  bounces.BeginUpdate();
  for (const TRow bounce : bounces.Rows()) {
    const bool expired = isExpired(bounce);
    // Also takes the flag off rows that had it before and haven't expired, or packing would remove
    // them along with the others.
    if (expired || bounce.GetFlag(RowFlag::ToDelete)) bounce.SetFlag(RowFlag::ToDelete, expired);
    found |= expired;
  }
  if (found) bounces.Rows().PackToDelete();
  bounces.EndUpdate();
  return found;
}
