// The routing platform's servers are named by the account. A company's own online service may be one of them: it answers
// only who knows its secret, which no other server may learn.
#pragma once
#include "online/HttpClient.h"
#include <string>

void AddressRoutingServer(THttpParams &params, const std::string &url, const std::string &secret);

/// "https://host:port/" of the server that an address leads to.
std::string RoutingServerUrl(const std::string &url);

/// Why an exchange failed: the server's status, or why there was none.
std::string FailureText(int status, const THttpParams &params);
