// The routing platform's servers are named by the account. A company's own online service may be one of them: it answers
// only who knows its secret, which no other server may learn.
#pragma once
#include "online/HttpClient.h"
#include "session/AccountAnswer.h"
#include <string>
#include <string_view>
#include <vector>

/// "https://host:port" of each that `servers` names, between "|" or line ends. They are reached encrypted when the account is, as they
/// hear of people. None once the service has got another address here: the account is to be asked again.
std::vector<std::string> RoutingServers(const TAccountAnswer &account, std::string_view servers);

void AddressRoutingServer(THttpParams &params, const std::string &url, const std::string &secret);

/// Why an exchange failed: the server's status, or why there was none.
std::string FailureText(int status, const THttpParams &params);
