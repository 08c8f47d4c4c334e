#include "online/AccountService.h"
#include "online/NetworkJobs.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/NameMap.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <fmt/format.h>

namespace {

/// The fields of an answer: missing and unreadable ones give what stands for "not told".
class TAnswerFields {
public:
  explicit TAnswerFields(std::string_view answer) {
    for (const std::string &field : ExtractHTTPFields("|", answer, false)) {
      const size_t equals = field.find('=');
      if (equals != std::string::npos)
        fields_.emplace(Trim(std::string_view(field).substr(0, equals)),
                        Trim(std::string_view(field).substr(equals + 1)));
    }
  }
  std::string ReadString(std::string_view key) const {
    const auto found = fields_.find(key);
    return found == fields_.end() ? "" : found->second;
  }
  int ReadInteger(std::string_view key) const { return static_cast<int>(converttoint(ReadString(key))); }

private:
  TNameMap<std::string> fields_;
};

/// Each server once. Whole lines count: one address may contain another.
std::string RoutingServers(const TAnswerFields &fields) {
  std::vector<std::string> servers;
  const int count = std::min(fields.ReadInteger("NbRoutSrv"), 1000);
  for (int i = 1; i <= count; ++i) {
    const std::string server = fields.ReadString("Routsrv" + std::to_string(i));
    if (!server.empty() && std::ranges::find(servers, server) == servers.end()) servers.push_back(server);
  }
  return fmt::format("{}", fmt::join(servers, "\r\n"));
}

/// Record, size, people and time of each, with ":" between.
std::vector<TReportedSend> SentCampaigns(const std::string &told) {
  std::vector<TReportedSend> campaigns;
  for (const std::string &campaign : ParseTokens(told, ","))
    if (const std::vector<std::string> parts = StringToList(campaign, ':'); parts.size() == 4)
      campaigns.push_back(
          {parts[0], converttoint(parts[1]), static_cast<int>(converttoint(parts[2])), converttoint(parts[3])});
  return campaigns;
}

int RoutStateOf(int told) {
  if (told >= 1 && told <= 5) return told - 1;
  return told == 0 || told == 6 ? 5 : 0;
}

void AskService(TJob &job, const TCheckRegisterJob &request, TCheckRegisterResult &result) {
  const auto ask = [&](auto &params, const auto &exchange) {
    params.SetAddress(TServiceInfos::Load().Account);
    params.Path += "?" + AccountQuery(request.Infos, InterfaceLanguage());
    params.Timeout = request.TimeOut;
    params.Proxy = request.Proxy;
    params.ServiceSecret = request.Secret;
    ConnectToJob(params, job);
    params.OnProgress = nullptr;
    job.StepNumber = 4002;
    result.Status = exchange(params);
    job.StepNumber = 4003;
    result.Answer = Replace(Replace(params.Content, "\r\n", "\n"), "\n", "\r\n");
    result.ErrorNumber = params.ErrorNumber;
    result.ErrorText = params.ErrorText;
    CheckFiltered(params, job);
    if (result.Status == 403) result.ErrorText = Loc("qsServiceSecretUnknown");
  };
  if (request.Infos.PostStream) {
    TPostHttpParams params;
    params.Body = request.Infos.PostStream;
    ask(params, [&](TPostHttpParams &post) { return PostHttp(post, job.StepNumber); });
  } else {
    TRequestHttpParams params;
    ask(params, [](TRequestHttpParams &get) { return RequestHttp(get); });
  }
}

/// The preview of the page that unsubscribes names the next page, "vcf", as no other server would. One try is enough: an office
/// may not reach its own outer address.
bool IsServiceAt(const std::string &pages, const TCheckRegisterJob &request, TJob &job) {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(pages + "0/usb.htm?l=en&p=vl"));
  params.Timeout = 5000;
  params.Attempts = 1;
  params.Proxy = request.Proxy;
  params.Stop = job.Stop();
  return RequestHttp(params) == 200 && params.Content.find("p=vcf") != std::string::npos;
}

std::string ServerOf(const TUrlParts &url) { return (url.Secure ? "https://" : "http://") + url.Host + ":" + url.Port; }

/// The service may tell its platform by another of its names than the one that is set up here. It is reached as the account is, and
/// so is an unencrypted address that an encrypted service tells.
void ReachOwnServers(TAccountAnswer &account) {
  const TUrlParts told = ParseURL(account.GetUrl), service = TServiceInfos::Load().Account;
  account.Server = ServerOf(service);
  for (std::string *address : {&account.GetUrl, &account.DnlUrl, &account.ListUrl})
    if (const TUrlParts url = ParseURL(*address); service.Secure && !url.Host.empty() && !url.Secure)
      *address = account.Server + url.Path;
  if (told.Host.empty() || service.Host.empty()) return;
  const std::string server = told.Host + ":" + told.Port, own = service.Host + ":" + service.Port;
  if (EqualNoCase(account.RoutHost, told.Host) && account.RoutPort == told.Port) {
    account.RoutHost = service.Host;
    account.RoutPort = service.Port;
  }
  std::vector<std::string> servers = ParseTokens(account.RoutServers, "\r\n");
  for (std::string &each : servers)
    if (EqualNoCase(each, server)) each = own;
  account.RoutServers = fmt::format("{}", fmt::join(servers, "\r\n"));
}

} // namespace

std::string AccountQuery(const TCheckRegisterInfos &infos, std::string_view language) {
  const std::string priority = infos.RoutPriority == 0 ? "1" : infos.RoutPriority == 1 ? "0" : "";
  const std::string query = fmt::format(
      "Lng={}&KindOfRequest={}&CampaignID={}&TotalDest={}&RoutID={}&TotalRout={}&RoutPriority={}&MsgSize={}&CallTime={}"
      "&TotalCampaign={}&GenericsCampaign={}&TrapsCampaign={}&DRC={}",
      HTTPEncode(language), static_cast<int>(infos.KindOfRequest) + 1, EncodeURLBase64(infos.CampaignID, true),
      infos.TotalDest, EncodeURLBase64(infos.RoutID, true), infos.TotalRout, priority, infos.MsgSize,
      HTTPEncode(infos.CallTime), infos.TotalCampaign, infos.GenericsCampaign, infos.TrapsCampaign, infos.DRC ? 1 : 0);
  return infos.ExtraParams.empty() ? query : query + "&" + infos.ExtraParams;
}

std::string ServiceServer() { return ServerOf(TServiceInfos::Load().Account); }

bool IsOfFormerAddress(const TAccountAnswer &account) {
  return !account.Server.empty() && account.Server != ServiceServer();
}

bool ReadAccountAnswer(std::string_view answer, TAccountAnswer &account) {
  const std::string text = DecodeMixed(DecodeURLBase64(answer, false));
  if (text.find("|COK") == std::string::npos) return false;
  const TAnswerFields fields(text);

  // "st" counts from 2, the accounts that services knew first.
  const int type = fields.ReadInteger("st");
  account.AccountType = type >= 2 && type <= 9 ? type - 1 : 0;
  if (!fields.ReadString("AccountNumber").empty()) account.AccountNumber = fields.ReadInteger("AccountNumber");
  account.RoutState = RoutStateOf(fields.ReadInteger("RoutState"));
  const int priority = fields.ReadInteger("RoutPriority");
  account.RoutPriority = priority == 0 ? 1 : 0;
  account.RoutServers = RoutingServers(fields);

  const std::pair<std::string_view, std::string TAccountAnswer::*> texts[] = {
      {"ComUrl", &TAccountAnswer::ComUrl},
      {"ComUrlTracking", &TAccountAnswer::ComUrlTracking},
      {"ComUrlRouting", &TAccountAnswer::ComUrlRouting},
      {"Exp", &TAccountAnswer::Exp},
      {"CampaignID", &TAccountAnswer::CampaignID},
      {"HitUrl", &TAccountAnswer::HitUrl},
      {"UsbUrl", &TAccountAnswer::UsbUrl},
      {"wwwRoot", &TAccountAnswer::wwwRoot},
      {"RealHitUrl", &TAccountAnswer::RealHitUrl},
      {"RealUsbUrl", &TAccountAnswer::RealUsbUrl},
      {"GetUrl", &TAccountAnswer::GetUrl},
      {"DnlUrl", &TAccountAnswer::DnlUrl},
      {"ListUrl", &TAccountAnswer::ListUrl},
      {"RoutID", &TAccountAnswer::RoutID},
      {"ValRoutMonth", &TAccountAnswer::ValRoutMonth},
      {"ValRoutYear", &TAccountAnswer::ValRoutYear},
      {"RoutBeginning", &TAccountAnswer::RoutBeginning},
      {"RoutEnd", &TAccountAnswer::RoutEnd},
      {"RoutHost", &TAccountAnswer::RoutHost},
      {"RoutPort", &TAccountAnswer::RoutPort},
      {"LockUrl", &TAccountAnswer::LockUrl},
      {"UnlockUrl", &TAccountAnswer::UnlockUrl},
      {"LinksID", &TAccountAnswer::LinksID},
      {"PersonKey", &TAccountAnswer::PersonKey},
      {"Service", &TAccountAnswer::Service},
      {"Life", &TAccountAnswer::Life}};
  for (const auto &[key, member] : texts) account.*member = fields.ReadString(key);

  const std::pair<std::string_view, int TAccountAnswer::*> numbers[] = {
      {"RoutPerMonth", &TAccountAnswer::RoutPerMonth}, {"RoutMonth", &TAccountAnswer::RoutMonth},
      {"RoutYear", &TAccountAnswer::RoutYear},         {"RoutAsked", &TAccountAnswer::RoutAsked},
      {"RoutDone", &TAccountAnswer::RoutDone},         {"RoutNPAI", &TAccountAnswer::RoutNPAI},
      {"RoutCost", &TAccountAnswer::RoutCost},         {"RecordSize", &TAccountAnswer::RecordSize},
      {"RecordPeople", &TAccountAnswer::RecordPeople}, {"RecordTime", &TAccountAnswer::RecordTime}};
  for (const auto &[key, member] : numbers) account.*member = fields.ReadInteger(key);
  account.SameMessage = SentCampaigns(fields.ReadString("SameMessage"));

  const std::pair<std::string_view, bool TAccountAnswer::*> flags[] = {{"CanTrack", &TAccountAnswer::CanTrack},
                                                                       {"ForceNoTrk", &TAccountAnswer::ForceNoTrk},
                                                                       {"CanRout", &TAccountAnswer::CanRout}};
  for (const auto &[key, member] : flags) account.*member = fields.ReadInteger(key) != 0;
  ReachOwnServers(account);
  return true;
}

TJobHandle CheckRegister(TJobs &jobs, TCheckRegisterJob request, TJobCallbacks<TCheckRegisterResult> callbacks) {
  return jobs.Start<TCheckRegisterResult>(
      [request = std::move(request)](TJob &job, TCheckRegisterResult &result) {
        job.StepNumber = 4000;
        AskService(job, request, result);
        job.StepNumber = 4004;
        TAccountAnswer &account = result.Account;
        if (result.Status == 200) ReadAccountAnswer(result.Answer, account);
        if (request.Infos.TriesLinks && !account.wwwRoot.empty())
          account.IsAtLinks = IsServiceAt(account.wwwRoot, request, job);
        job.StepNumber = 4007;
      },
      std::move(callbacks));
}
