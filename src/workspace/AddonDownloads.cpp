/*
 * Asks the service for two data files when today's check is still to come, and stores answers that
 * pass as such files. DownloadAddons reads the dates of both into addons_ and starts a job for
 * each that is due. Every job ends in DownloadAddonEndJob, and the last to end makes EndCheck
 * write the dates and clear addons_. As long as that list has entries Running is true and no
 * second check starts.
 */
#include "workspace/AddonDownloads.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "deliverability/Blacklists.h"
#include "online/InternetContext.h"
#include "online/ProxyAuthenticate.h"
#include "online/TrackingActions.h"
#include "shared/Charsets.h"
#include "shared/Logs.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

constexpr const char *datesSection = "AddonsDownload", *bouncesDef = "BouncesDef", *bouncesDefDates = "BouncesDef2",
                     *rejectCauses = "ModerationRejectCauses";
// One byte, as in the Windows code page; GetAddonLastDates brings the value into that code page
// before it searches.
constexpr std::string_view datesSeparator = "\xA4", wholeMark = "|COK"; // the first is "¤" as the file has it
// Its year lies below the 1900 that DateOfDigits demands, so it reads back as no date.
constexpr const char *noDate = "18991230000000";                        // as older versions read it

/// None for a text that is no number, and for 0.
TDateTime DateOfDayCount(std::string_view text) {
  // Day 0 of this count is 30 December 1899. 40210.5 is 14641.5 days after the start of 1970: noon
  // of 1 February 2010.
  constexpr double firstDayOf1970 = 25569, millisecondsOfDay = 86'400'000;
  double days = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), days);
  // The whole text must be used up, so a number with something behind it is no date. The bounds
  // also keep the product below within range.
  const bool isDate = error == std::errc() && end == text.data() + text.size() && days >= 1 && days < 100'000;
  return isDate ? TDateTime::FromUnixTime(std::llround((days - firstDayOf1970) * millisecondsOfDay)) : TDateTime();
}

TDateTime DateOfDigits(std::string text) {
  // "20240315" becomes "20240315000000"; a longer text is cut to 14 characters.
  text.resize(14, '0'); // a day has no time, which is then midnight
  const TDateTime date = ReadStamp(text);
  return date.Fields().year >= 1900 ? date : TDateTime();
}

std::string Digits(const char *mask, TDateTime date) { return date ? FormatDateTime(mask, date) : noDate; }

// One numbered cause with a text, in any section, is enough. A page of HTML that comes with status
// 200 has none and is refused.
bool IsRejectCauses(std::string_view text) {
  const TIni ini(text);
  return std::ranges::any_of(ini.Sections(), [&](const std::string &language) {
    return std::ranges::any_of(ini.Values(language),
                               [](const auto &cause) { return IsMinusDigit(cause.first) && !cause.second.empty(); });
  });
}

std::string DatesOf(const TIni &options, const std::string &name) {
  std::optional<std::string> dates;
  // The newer key wins when it is there, even if its value is empty; otherwise the older one is
  // read.
  if (name == bouncesDef) dates = options.Find(datesSection, bouncesDefDates);
  return dates ? *dates : options.ReadString(datesSection, name);
}

} // namespace

bool HasCausesOfService(const std::string &applicationData) {
  TDateTime fileDate, checkDate;
  // The check date is written after failed downloads too, so only the file date tells that a file
  // of the service has come.
  GetAddonLastDates(DatesOf(TOptionsFile(applicationData).Read(), bouncesDef), fileDate, checkDate);
  return static_cast<bool>(fileDate);
}

void GetAddonLastDates(std::string_view value, TDateTime &fileDate, TDateTime &checkDate) {
  const std::string bytes = EncodeText(DecodeMixed(value), WindowsCodePage); // some copies are UTF-8
  const size_t at = std::min(bytes.find(datesSeparator), bytes.size());
  // Without a separator the whole value is the file date and the check date is read from an empty
  // text.
  const std::string file = bytes.substr(0, at), check = bytes.substr(std::min(at + 1, bytes.size()));
  // The file date decides how both are read: a point in "40210.5" makes the check date "40211.0" a
  // day count as well.
  const auto read = file.find_first_of(".,") == file.npos
                        ? [](const std::string &text) { return DateOfDigits(text); }
                        : [](const std::string &text) { return DateOfDayCount(text); };
  fileDate = read(file);
  checkDate = read(check);
}

void TAddonDownloads::DownloadAddons() {
  const std::string &server = workspace_.Account.GetUrl;
  if (Running() || server.empty() || !workspace_.Internet.CanReach(server)) return;
  const TIni options = TOptionsFile(workspace_.Folders.ApplicationData()).Read();
  // All entries are added before the first job starts, because the jobs keep references to them
  // and a growing vector would move them.
  for (const char *name : {bouncesDef, rejectCauses}) AddDownload(options, name);
  for (TDownloadAddonInfos &addon : addons_) LaunchDownloadIfNecessary(addon);
  // For the case that neither file is due: no job would then come to clear addons_.
  EndCheck();
}

void TAddonDownloads::AddDownload(const TIni &options, const std::string &name) {
  TDownloadAddonInfos &addon = addons_.emplace_back(TDownloadAddonInfos{.AddonName = name});
  GetAddonLastDates(DatesOf(options, name), addon.FileDate, addon.CheckDate);
}

void TAddonDownloads::LaunchDownloadIfNecessary(TDownloadAddonInfos &addon) {
  // The stored check date is a day without time, so it holds from midnight to midnight. After a
  // check at 23:00 the file is due again at 00:00, not a day later.
  const TDateTime now = TDateTime::Now();
  // A day to come means that the clock was wrong.
  addon.Done = addon.CheckDate && addon.CheckDate <= now && now < IncDay(addon.CheckDate, 1);
  if (addon.Done) return;
  const TUrlParts server = ParseURL(workspace_.Account.GetUrl);
  // The service has the bounces under another name than the one Store writes.
  const std::string file = addon.AddonName == bouncesDef ? "BouncesDef3024" : addon.AddonName + ".dat";
  addon.Job = DownloadAddon(
      workspace_.Jobs,
      {.Url = (server.Secure ? "https://" : "http://") + server.Host + ":" + server.Port + "/[%20Addons%20]/" + file,
       .IfModifiedSince = addon.FileDate,
       .TimeOut = workspace_.Options.TimeOut_Check,
       .Proxy = TProxyAuthenticate::InitProxyAuthenticate(workspace_.Folders.ApplicationData()).Authenticate(),
       .Secret = workspace_.Tracking.Secret()},
      {.OnEnd = [this, &addon](const TDownloadAddonResult &result) { DownloadAddonEndJob(addon, result); }});
}

void TAddonDownloads::DownloadAddonEndJob(TDownloadAddonInfos &addon, const TDownloadAddonResult &result) {
  // FileDate is kept in UTC, hence the conversion when the answer names no date. With another
  // status, or a body that Store refuses, the former date stays.
  if (result.Status == 200 && Store(addon.AddonName, result.Body))
    addon.FileDate = result.LastModified ? result.LastModified : LocalToUTC(TDateTime::Now()); // it has come
  // A failure counts as today's check too. EndCheck must come last: it may clear addons_, and then
  // `addon` no longer exists.
  addon.Done = true;
  EndCheck();
}

bool TAddonDownloads::Store(const std::string &name, std::string_view body) {
  const bool isBouncesDef = name == bouncesDef;
  if (isBouncesDef) {
    // A bounces file without the mark at its end may have been cut off on the way. The mark is
    // taken off before the text is read and written.
    if (!body.ends_with(wholeMark)) return false;
    body.remove_suffix(wholeMark.size());
  }
  if (isBouncesDef ? TBounceCauses::ReadCauses(body).empty() : !IsRejectCauses(body)) return false;
  const std::string &data = workspace_.Folders.ApplicationData();
  try {
    WriteFile(data + name + ".dat", body);
  } catch (const ETovarelle &error) { // nobody asked for it, so nobody is told
    DebugHandleException(error, data);
    return false;
  }
  // Only after the file has been written, since the lists are to take up the new one.
  if (isBouncesDef) workspace_.Blacklists.ReloadBouncesDef();
  return true;
}

bool TAddonDownloads::AllAddonsDownloaded() const { return std::ranges::all_of(addons_, &TDownloadAddonInfos::Done); }

void TAddonDownloads::EndCheck() {
  if (!AllAddonsDownloaded()) return;
  const std::string &data = workspace_.Folders.ApplicationData();
  try {
    WriteDownloadAddonDates();
  } catch (const ETovarelle &error) {
    DebugHandleException(error, data);
  }
  // Also after a failed write; otherwise Running would stay true and no further check could start.
  addons_.clear();
}

void TAddonDownloads::WriteDownloadAddonDates() {
  // The day is local, as LaunchDownloadIfNecessary compares it with the local time, while the file
  // date beside it is UTC.
  const std::string today = FormatDateTime("yyyymmdd", TDateTime::Now());
  TOptionsFile(workspace_.Folders.ApplicationData()).Change([&](TIni &options) {
    for (const TDownloadAddonInfos &addon : addons_) {
      const bool isBouncesDef = addon.AddonName == bouncesDef;
      // The former key goes as the new one is written, so that one pair of dates remains.
      if (isBouncesDef) options.EraseKey(datesSection, bouncesDef);
      options.WriteString(datesSection, isBouncesDef ? bouncesDefDates : addon.AddonName,
                          Digits("yyyymmddhhnnss", addon.FileDate).append(datesSeparator) + today);
    }
  });
}
