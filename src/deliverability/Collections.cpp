#include "deliverability/Collections.h"
#include "base/Errors.h"
#include "deliverability/RoutingIdTable.h"
#include "deliverability/lists/EntrySet.h"
#include "deliverability/lists/ListTexts.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "online/AccountService.h"
#include "online/ProxyAuthenticate.h"
#include "online/SilentServers.h"
#include "routing/RoutingServer.h"
#include "routing/SessionPeople.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <mutex>

namespace {

template <class TRequest> void Complete(TRequest &request, const TSession &session, const TTrackingActions &tracking) {
  const std::string &data = session.Folders.ApplicationData();
  request.ApplicationData = data;
  request.BlacklistsFolder = session.Folders.Blacklists;
  if constexpr (requires { request.CampaignsFolder; }) request.CampaignsFolder = session.Folders.Campaigns;
  request.TimeOut = session.Options.TimeOut_Com;
  request.Proxy = TProxyAuthenticate::InitProxyAuthenticate(data).Authenticate();
  request.Secret = tracking.Secret();
}

/// Everybody whom this workstation has written to, and who stands in the open campaign: mails come back from any of them.
TIsRecipient RecipientsOf(const TSession &session) {
  struct TPeople {
    std::once_flag Read;
    TEntrySet Known;
  };
  const auto people = std::make_shared<TPeople>();
  const TDataList &list = session.Campaign.Recipients;
  const int email = list.GetFieldByContent(ContentKind::Email);
  people->Known.Reserve(list.GetCount());
  for (const TRow row : list.Rows()) people->Known.Add(row.GetField(email));
  return [people, each = AddressesOfWorkstation(session.Folders.ApplicationData())](std::string_view address) {
    std::call_once(people->Read, [&] { each([&](std::string_view known) { people->Known.Add(known); }); });
    return people->Known.Has(address);
  };
}

std::string WithError(std::string report, const char *format, const std::string &error) {
  return error.empty() ? report : report + "\r\n\r\n" + LocFormat(format, error);
}

} // namespace

void TCollections::Cancel() const {
  bounces_.Cancel();
  abuses_.Cancel();
}

bool TCollections::MayStart(bool isRunning, const char *message) {
  if (isRunning)
    session_.Ask.Ask(
        {.text = Loc(message), .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Information});
  return !isRunning;
}

bool TCollections::UpdateBounces(TBouncesRequest request, TCallbacks callbacks) {
  if (!MayStart(IsBounceRuning(), "qsBounceIsRunning")) return false;
  Complete(request, session_, tracking_);
  request.IsRecipient = RecipientsOf(session_);
  bounces_ = DownloadBounces(session_.Jobs, std::move(request), std::move(callbacks));
  return true;
}

TJobHandle TCollections::CollectSession(const std::string &id, TCallbacks callbacks) const {
  TBouncesRequest request = RoutingRequestOf(session_.Campaign.Preferences.CampaignId, id, session_.Campaign.Folder);
  request.Silent = std::make_shared<TSilentServers>();
  return DownloadBounces(session_.Jobs, std::move(request), std::move(callbacks));
}

void TCollections::KeepRoutingIds() const {
  const std::string &data = session_.Folders.ApplicationData();
  const TCampaignPreferences &campaign = session_.Campaign.Preferences;
  if (!campaign.Routing.Ids.empty()) AppendIDsToDB(data, campaign.CampaignId, campaign.Routing.Ids);
  const auto append = [data, id = campaign.CampaignId, folder = session_.Campaign.Folder](TJob &, bool &) {
    try { // on a share it takes a while
      AppendIDsHistoKDWToDB(data, id, folder);
    } catch (const ETovarelle &) { // the next time it is opened
    }
  };
  session_.Jobs.Start<bool>(append, {}).Detach();
}

bool TCollections::UpdateAbuses(TCallbacks callbacks) {
  if (!MayStart(IsAbusesRuning(), "qsAbusesIsRunning")) return false;
  abuses_ = DownloadAbuses(session_.Jobs, AbusesRequest(), std::move(callbacks));
  return true;
}

TAbusesRequest TCollections::AbusesRequest() const {
  const std::string &account = session_.Account.RoutID;
  TAbusesRequest request{.Account = account.empty() ? "0" : account};
  Complete(request, session_, tracking_);
  return request;
}

std::vector<std::pair<std::string, TBouncesRequest>> TCollections::MailboxRequests() const {
  TPOPSites sites;
  sites.Load(session_.Folders.ApplicationData() + TPOPSites::FileName);
  std::vector<std::pair<std::string, TBouncesRequest>> requests;
  std::erase_if(sites.Sites, [](const TPOPSite &site) { return Trim(site.HostName).empty(); }); // added, and left empty
  if (sites.Sites.empty()) return requests;
  const TIsRecipient isRecipient = RecipientsOf(session_);
  for (const TPOPSite &site : sites.Sites) {
    TBouncesRequest &request = requests.emplace_back(site.NickName, TBouncesRequest()).second;
    request.Accounts = {site.Account()};
    request.IsRecipient = isRecipient;
    Complete(request, session_, tracking_);
  }
  return requests;
}

TBouncesRequest TCollections::RoutingRequestOf(const std::string &campaignId, const std::string &ids,
                                               const std::string &campaignFolder) const {
  const bool overridden = cheats_.Activated && !cheats_.RoutPolling.empty();
  TBouncesRequest request;
  request.Routing = {
      .Servers = RoutingServers(session_.Account, overridden ? cheats_.RoutPolling : session_.Account.RoutServers),
      .CampaignId = campaignId,
      .Ids = ids,
      .CampaignFolder = campaignFolder,
      .OnlyMissing = TSessionPeople::AreAny(campaignFolder)};
  Complete(request, session_, tracking_);
  return request;
}

std::optional<TBouncesRequest> TCollections::RoutingRequest() {
  const TCampaignPreferences &campaign = session_.Campaign.Preferences;
  TBouncesRequest request = RoutingRequestOf(campaign.CampaignId, campaign.Routing.Ids, session_.Campaign.Folder);
  if (!request.Routing.Servers.empty() && !request.Routing.Ids.empty()) return request;
  session_.Ask.Tell(IsOfFormerAddress(session_.Account) ? ServiceFailure(0) : Loc("qsBounceNotRouted"));
  return {};
}

std::string UnsubscribedReport(const TBouncesResults &results) {
  const std::string doubtful = results.Doubtful > 0 ? LocFormat("qsDoubtfulByMail", results.Doubtful) : "";
  if (results.Unsubscribed.empty()) return doubtful;
  std::string lists;
  for (const std::string &name : results.UnsubscribedIn) lists += (lists.empty() ? "" : ", ") + NameOfList(name);
  const std::vector<std::string> people(results.Unsubscribed.begin(), results.Unsubscribed.end());
  return LocFormat("qsUnsubscribedByMail", static_cast<int>(people.size()), lists) + FirstOf(people) +
         (doubtful.empty() ? "" : "\r\n" + doubtful);
}

std::string BounceReport(const TBouncesResults &results, bool fromRouting) {
  std::string report = fromRouting ? LocFormat("qsBounceReportRouting", results.Found, results.Examined)
                                   : LocFormat("qsBounceReport", results.Examined, results.Found);
  if (const std::string people = UnsubscribedReport(results); !people.empty()) report += "\r\n" + people;
  if (results.Complaints > 0) report += "\r\n" + LocFormat("qsComplaintsByMail", results.Complaints);
  return WithError(report, "qsBounceReportError", results.Error);
}

std::string AbusesReport(const TAbusesResults &results) {
  return WithError(LocFormat("qsAbusesReportRouting", results.Found, results.Examined), "qsAbusesReportError",
                   results.Error);
}
