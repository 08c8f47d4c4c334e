/*
 * Asks for a code, builds a query from the state of the program and the open campaign, and
 * requests it as a web address from the account's server. The answer arrives later and is told in
 * a second dialog.
 */
#include "workspace/SupportReport.h"
#include "base/Paths.h"
#include "online/TrackingActions.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/Version.h"

void TSupportReport::SendWithCode() {
  const std::string caption = Loc("qsDialogCaptionAttention");
  const TTextAnswer answer = workspace_.Ask.AskText({.text = Loc("qsHotlineInfosExplain"), .caption = caption});
  const std::string code = Trim(answer.value);
  if (!answer.confirmed || code.empty()) return;
  const std::string &known = workspace_.Account.GetUrl;
  // Without an account address the built-in one is used. Only scheme, host and port are taken
  // over; the path is fixed.
  const TUrlParts server = ParseURL(known.empty() ? Loc("~qvsupport") : known);
  const std::string url =
      (server.Secure ? "https://" : "http://") + server.Host + ":" + server.Port + "/qv/hot?" + Query(code);
  // The answer comes after this method has returned, so the caption is captured by copy; only the
  // workspace's Ask, which outlives the call, is held by reference.
  request_ = workspace_.Tracking.TestUrl(
      {.Url = url, .ToService = true}, [&ask = workspace_.Ask, caption](const TTrackingAnswer &told) {
        const bool isSent = told.Result == TrackingResult::Done;
        ask.Ask({.text = isSent ? Loc("qsHotlineInfosSent") : LocFormat("qsHotlineInfosSendError", told.LastStatus),
                 .caption = caption,
                 .picture = isSent ? Picture::Information : Picture::Error});
      });
}

std::string TSupportReport::Query(const std::string &code) const {
  const TCampaignPreferences &campaign = workspace_.Campaign.Preferences;
  const auto yesNo = [](bool value) { return value ? "Oui" : "Non"; };
  const std::pair<const char *, std::string> fields[] = {
      {"code", code},
      {"Date", InterfaceDateTime(TDateTime::Now())},
      {"version", ProductVersion() + "." + std::to_string(ProgramVersion.Build)},
      {"Name", workspace_.Campaign.IsOpen() ? LastFolder(workspace_.Campaign.Folder) : ""},
      {"routing", yesNo(campaign.Routing.Use)},
      {"RoutingIds", campaign.Routing.Ids},
      {"LastRoutingIDDate", campaign.Routing.LastIdDate},
      {"KDWAuthenticated", yesNo(campaign.Routing.Authenticated)},
      {"tracking", yesNo(workspace_.Campaign.Content.TrackingActive)},
      {"trackingId", campaign.Tracking.Id},
      {"trackingIdDate", campaign.Tracking.IdDate},
      {"ForceNoTrk", yesNo(workspace_.Account.ForceNoTrk)}};
  // Each value is encoded before it is joined, so an "&" in a campaign's name can't begin another
  // field: "ac=mem&code=123&Date=" and so on.
  std::string query = "ac=mem";
  for (const auto &[name, value] : fields) query += "&" + std::string(name) + "=" + UrlStr(value);
  return query;
}
