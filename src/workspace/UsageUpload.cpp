/*
 * Packs the recorded actions together with the campaign's ids into a zip and posts it as a job.
 * Whatever can call the upload off is checked before the zip is made. The handler of the answer
 * deletes the actions, so a post that fails leaves them for another call.
 */
#include "workspace/UsageUpload.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "online/InternetContext.h"
#include "online/ProxyAuthenticate.h"
#include "online/TrackingActions.h"
#include "shared/Archive.h"
#include "shared/Logs.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <sstream>

namespace {

constexpr const char *actionsFile = "GeoTrackingActions.dat";

/// Written beside the actions, and gone before it is posted.
std::string ArchiveOf(const std::string &data, const std::string &ids) {
  const std::string path = data + "!QVUsage.zip";
  CompressStreams(path, {{.name = actionsFile, .file = data + actionsFile}, {.name = "ID", .content = ids}});
  const std::string archive = ReadFile(path);
  DeleteFile(path);
  return archive;
}

// An id without a hyphen comes back whole, because find then gives npos: "12-34" gives "12", "12"
// stays "12", and an empty id stays empty.
std::string FirstPart(const std::string &id) { return id.substr(0, id.find('-')); }

} // namespace

void TUsageUpload::UploadActionsIfNecessary() {
  const std::string data = workspace_.Folders.ApplicationData(), &server = workspace_.Account.GetUrl;
  if (Running() || server.empty() || FileSize(data + actionsFile) == 0 || !workspace_.Internet.CanReach(server)) return;
  const TCampaignPreferences &campaign = workspace_.Campaign.Preferences;
  const std::string &routing = campaign.Routing.Ids, &tracking = campaign.Tracking.Id;
  const std::string ids = "Routings_IDS=" + routing + "\r\nTracking_ID=" + tracking + "\r\n";
  // The tracking id counts only when the routing id has no first part. The archive carries both
  // ids whole.
  const std::string id = FirstPart(routing).empty() ? FirstPart(tracking) : FirstPart(routing);

  TPostHttpParams request;
  request.SetAddress(ParseURL(server));
  request.Path = "/qv/use?ID=" + UrlStr(id);
  request.Referrer = "QVPOST";
  request.Timeout = workspace_.Options.TimeOut_Check;
  request.Proxy = TProxyAuthenticate::InitProxyAuthenticate(data).Authenticate();
  request.ServiceSecret = workspace_.Tracking.Secret();
  try {
    request.Body = std::make_shared<std::istringstream>(ArchiveOf(data, ids));
  } catch (const ETovarelle &error) { // nobody asked for it, so nobody is told
    return DebugHandleException(error, data);
  }
  job_ = HttpPost(workspace_.Jobs, std::move(request), {.OnEnd = [data](const THttpAnswer &answer) {
                    // Status 200 alone isn't enough: a proxy's page can come with it too, and the
                    // actions would be lost.
                    if (answer.Status == 200 && EqualNoCase(answer.Answer, "use OK")) DeleteFile(data + actionsFile);
                  }});
}
