/*
 * Talks to the service under test with the program's own HTTP client and encodings, and takes the
 * answers apart. Requests go through Ask, which uses the programs' port and the service's secret;
 * HitPath only builds a path, which the caller sends where he likes.
 */
#include "peers/ServiceClient.h"
#include "engine/blocks/Md5.h"
#include "online/AccountService.h"
#include "online/HttpClient.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

std::string Ask(const TServicePeer &service, const std::string &path, const std::string &body, int *status) {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(service.ProgramsUrl() + path));
  params.ServiceSecret = service.Secret();
  // An empty body means a GET, so an empty post can't be sent this way.
  params.IsGet = body.empty();
  params.PostData = body;
  params.Headers = "Content-Type: application/octet-stream";
  // The test is to see the redirect itself and its status, not the page behind it.
  params.FollowRedirects = false;
  const int answered = RequestHttp(params);
  if (status) *status = answered;
  return params.Content;
}

std::string AskResults(const TServicePeer &service, const std::string &command, const std::string &campaign) {
  return Ask(service, "/qv/ev?" + EncodeURLBase64("01\t" + command + "\t" + campaign, true));
}

std::vector<std::string> FetchResults(const TServicePeer &service, const std::string &campaign) {
  const std::vector<std::string> lines = ParseTokens(AskResults(service, "GetResults", campaign), "\r\n");
  // Three lines mean that results are prepared, and the third, decoded, is their name under
  // /qv/results/. Anything else goes back as it is, for the test to look at.
  if (lines.size() != 3) return lines;
  std::vector<std::string> hits = ParseTokens(Ask(service, "/qv/results/" + DecodeURLBase64(lines[2], true)), "\r\n");
  // "a\tb\t#7" becomes "a\tb". A line without the mark makes resize throw, as npos is longer than
  // a string can be.
  for (std::string &hit : hits) hit.resize(hit.rfind("\t#")); // its number
  return hits;
}

std::string CreateCampaign(const TServicePeer &service) {
  TAccountAnswer account;
  ReadAccountAnswer(Ask(service, "/qv/account?" + AccountQuery({.KindOfRequest = KindOfRequest::Session}, "us")),
                    account);
  return account.CampaignID;
}

std::string SaveLinks(const TServicePeer &service, const std::vector<TListedLink> &links) {
  std::string body = "UpdateLinksDatabase\r\n";
  for (const auto &[campaign, link, address] : links)
    body += campaign + "\t" + std::to_string(link) + "\t" + address + "\r\n";
  return Ask(service, "/qv/ev", body);
}

// The same number gives the same digest each time, so a fetched hit can be matched with its click.
std::string RecipientKey(int number) { return StringToMD5("r" + std::to_string(number) + "@example.com"); }

std::string HitPath(const std::string &campaign, int32_t link, int recipient) {
  return "/qv/ev?3&" + campaign + "&" + std::to_string(link) + "&" + HTTPEncode(RecipientKey(recipient));
}
