/*
 * Downloads an ini file as a job, checks it, puts it into the application-data folder and has the
 * options read anew. Start decides whether to ask, and Take gets the answer. The day is noted only
 * after the file was written, so a failed write lets the next call fetch it again.
 */
#include "workspace/WorkOptionsDownload.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "online/InternetContext.h"
#include "online/ProxyAuthenticate.h"
#include "online/TrackingActions.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Logs.h"
#include "shared/OptionsFile.h"

namespace {

constexpr size_t longestWorkOptions = 100'000;

std::string Today() { return FormatDateTime("yyyymmdd", TDateTime::Now()); }

} // namespace

void TWorkOptionsDownload::Start() {
  const std::string &data = workspace_.Folders.ApplicationData();
  const std::string url = Loc("~qvupdatedownload") + "?qv/addons/WorkOptions.ini";
  if (TOptionsFile(data).Read().ReadString("DNL", "WorkOptions") == Today() || !workspace_.Internet.CanReach(url))
    return;
  const TCredentials proxy = TProxyAuthenticate::InitProxyAuthenticate(data).Authenticate();
  job_ = TestUrl(
      workspace_.Jobs,
      {.Url = url, .TimeOut = workspace_.Options.TimeOut_Com, .Proxy = proxy, .Secret = workspace_.Tracking.Secret()},
      {.OnEnd = [this](TTestUrlResult &answer) { Take(answer); }});
}

void TWorkOptionsDownload::Take(const TTestUrlResult &answer) {
  // Some error pages come with status 200: without the section "General" they don't replace the
  // file. The size is tested first, so an overlong answer isn't even parsed.
  if (answer.Status != 200 || answer.Answer.size() > longestWorkOptions || !TIni(answer.Answer).HasSection("General"))
    return;
  const std::string &data = workspace_.Folders.ApplicationData();
  try {
    WriteFile(data + "WorkOptions.Ini", answer.Answer);
    TOptionsFile(data).Change([](TIni &options) { options.WriteString("DNL", "WorkOptions", Today()); });
    workspace_.Options.ReadWorkOptions(data);
  } catch (const ETovarelle &error) { // nobody asked for it, so nobody is told
    DebugHandleException(error, data);
  }
}
