#include "routing/RoutingServer.h"
#include "shared/Strings.h"

std::string FailureText(int status, const THttpParams &params) {
  return params.ErrorText.empty() ? std::to_string(status) : params.ErrorText;
}

void AddressRoutingServer(THttpParams &params, const std::string &url, const std::string &secret) {
  params.SetAddress(ParseURL(url));
  const TUrlParts service = TServiceInfos::Load().Account;
  if (EqualNoCase(service.Host, params.Host) && service.Port == params.Port) {
    params.Secure = service.Secure;
    params.ServiceSecret = secret;
  }
}

std::string RoutingServerUrl(const std::string &url) {
  THttpParams params;
  AddressRoutingServer(params, url, "");
  return (params.Secure ? "https://" : "http://") + params.Host + ":" + params.Port + "/";
}
