/*
 * Turns the server names of the account into URLs and prepares requests to them.
 */
#include "routing/RoutingServer.h"
#include "online/AccountService.h"
#include "shared/Services.h"
#include "shared/Strings.h"

std::string FailureText(int status, const THttpParams &params) {
  return params.ErrorText.empty() ? std::to_string(status) : params.ErrorText;
}

std::vector<std::string> RoutingServers(const TAccountAnswer &account, std::string_view servers) {
  if (IsOfFormerAddress(account)) return {};
  std::vector<std::string> urls;
  const std::string service = ServiceServer();
  const std::string scheme = service.substr(0, service.find("://") + 3);
  for (const std::string &server : ParseTokens(servers, "|\r\n")) urls.push_back(scheme + server);
  return urls;
}

void AddressRoutingServer(THttpParams &params, const std::string &url, const std::string &secret) {
  params.SetAddress(ParseURL(url));
  const TUrlParts service = TServiceInfos::Load().Account;
  // Host and port must both match the configured service; otherwise the request leaves here
  // without the secret. Below, encryption is only ever added.
  if (!EqualNoCase(service.Host, params.Host) || service.Port != params.Port) return;
  params.Secure = params.Secure || service.Secure;
  params.ServiceSecret = secret;
}
