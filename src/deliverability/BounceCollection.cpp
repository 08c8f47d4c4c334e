#include "deliverability/BounceCollection.h"
#include "base/Errors.h"
#include "campaign/CampaignFiles.h"
#include "deliverability/bounces/BounceReader.h"
#include "deliverability/lists/CollectedRows.h"
#include "online/NetworkJobs.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Ini.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

/// What the mails of one store told.
struct TFindings {
  std::vector<std::string> addresses;
  std::vector<int> done; // numbers of mails that nobody needs any more
};

void Examine(TMailStore &store, int number, TFindings &findings, std::string &subject) {
  const TReturnedMailResult mail = ReadReturnedMail(store.Read(number));
  subject = DecodeText(mail.Subject, WindowsCodePage);
  const bool isBounce = mail.Bounce && IsEmail(mail.Address);
  if (isBounce) findings.addresses.push_back(mail.Address);
  if (isBounce || mail.AutoReply) findings.done.push_back(number);
}

} // namespace

void CollectMails(TProgress &progress, TMailStore &store, const std::string &blacklistsFolder, std::string_view source,
                  bool deleteMails, std::vector<std::string> &collected, TBouncesResults &results) {
  TFindings findings;
  try {
    const int count = store.Open(progress);
    for (int number = 1; number <= count; ++number) {
      std::string subject;
      Examine(store, number, findings, subject);
      ++results.Examined;
      progress.Say(subject);
      if (!progress.Step(number, count)) throw EAbort();
    }
  } catch (const EAbort &) {
    results.Error = Loc("qsBounceUserAbort");
  } catch (const std::exception &error) {
    results.Error = error.what();
  }
  // What was found until then counts.
  if (!findings.addresses.empty()) AddBounceToList(blacklistsFolder, findings.addresses, source);
  results.Found += static_cast<int>(findings.addresses.size());
  collected.insert(collected.end(), findings.addresses.begin(), findings.addresses.end());
  if (results.Error.empty()) store.Delete(deleteMails ? findings.done : std::vector<int>());
}

namespace {

void CollectAccounts(TJob &job, const TBouncesRequest &request, std::vector<std::string> &collected,
                     TBouncesResults &results) {
  for (const TMailAccount &account : request.Accounts) {
    TPopStore mailbox(account.Setup, job.Stop());
    CollectMails(job, mailbox, request.BlacklistsFolder, ListSource::Pop, account.DeleteIfNPAI, collected, results);
    if (!results.Error.empty()) return;
  }
}

std::vector<std::string> AskRoutingServers(TJob &job, const TBouncesRequest &request, TBouncesResults &results) {
  std::vector<std::string> lines;
  for (const std::string &server : request.Routing.Servers) {
    job.Say(Loc("qsBounceRoutingInit"));
    TRequestHttpParams params;
    ConnectToJob(params, job);
    params.SetAddress(ParseURL("http://" + server));
    params.Path = "/getallbounces?ids=" + Replace(request.Routing.Ids, ";", "+");
    params.Timeout = request.TimeOut;
    params.Proxy = request.Proxy;
    const int status = RequestHttp(params);
    CheckFiltered(params, job);
    if (job.Stop().stop_requested()) throw EAbort();
    if (status != 200) {
      results.Error = std::to_string(status);
      break;
    }
    for (std::string &line : ParseTokens(params.Content, "\r\n")) lines.push_back(std::move(line));
  }
  return lines;
}

/// Tells the account how many more people the campaign couldn't reach. Nobody waits for an answer.
void UpdateCountUnicsNPAI(TJob &job, const TBouncesRequest &request, int added) {
  const TUrlParts service = TServiceInfos::Load().Statistics;
  if (service.Host.empty()) return;
  const TIni preferences = TIni::FromFile(request.Routing.CampaignFolder + CampaignFile::Preferences);
  TRequestHttpParams params;
  params.SetAddress(service);
  params.Path += "?CampaignID=" + EncodeURLBase64(preferences.ReadString("Tracking", "IDCMP"), true) +
                 "&Hits=0&Dest=0&Clics=0&Ouvert=0&Desins=0&npai=" + std::to_string(added) +
                 "&statid=" + UrlStr(preferences.ReadString("Others", "StatID"));
  params.Timeout = request.TimeOut;
  params.Proxy = request.Proxy;
  params.ServiceSecret = request.Secret;
  params.Stop = job.Stop();
  params.Attempts = 1; // the service adds the numbers up
  RequestHttp(params);
}

void CollectRouting(TJob &job, const TBouncesRequest &request, TBouncesResults &results) {
  const std::vector<std::string> lines = AskRoutingServers(job, request, results);
  const bool replaces = !request.Keep && results.Error.empty();
  if (lines.empty() && !replaces) return;
  results.Examined = static_cast<int>(lines.size());
  results.Found = AddBounceToList(request.BlacklistsFolder, lines, request.Routing.CampaignId,
                                  replaces ? ReplacedBounces::Routing : ReplacedBounces::None);
  if (!lines.empty()) UpdateCountUnicsNPAI(job, request, results.Found);
}

void Collect(TJob &job, const TBouncesRequest &request, TBouncesResults &results) {
  if (!request.Routing.Servers.empty()) return CollectRouting(job, request, results);
  std::vector<std::string> collected;
  std::string_view source = ListSource::Pop;
  if (request.MessageFolder.empty()) {
    CollectAccounts(job, request, collected, results);
  } else {
    source = ListSource::MessageFiles;
    TMessageFolder folder(request.MessageFolder);
    CollectMails(job, folder, request.BlacklistsFolder, source, request.DeleteFiles, collected, results);
  }
  if (!request.Keep && results.Error.empty())
    AddBounceToList(request.BlacklistsFolder, collected, source, ReplacedBounces::Collected);
}

} // namespace

TJobHandle DownloadBounces(TJobs &jobs, TBouncesRequest request, TJobCallbacks<TBouncesResults> callbacks) {
  return jobs.Start<TBouncesResults>(
      [request = std::move(request)](TJob &job, TBouncesResults &results) {
        try {
          Collect(job, request, results);
        } catch (const EAbort &) {
          results.Error = Loc("qsBounceUserAbort");
        } catch (const ETovarelle &error) { // a list that can't be saved, a mail that can't be deleted
          results.Error = error.what();
        }
      },
      std::move(callbacks));
}
