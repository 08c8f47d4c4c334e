// An online service that was restored from a backup has forgotten what programs told it since: it is told again. Said twice,
// that does no harm. Of sessions it hears how they ended; it names those that it doesn't know.
#pragma once
#include "online/HttpClient.h"
#include <stop_token>
#include <string>
#include <vector>

struct TForgetfulService {
  std::string Url;  // any address of it
  std::string Id;   // see TAccountAnswer::Service
  std::string Mark; // of its present life
  std::string ApplicationData, Blacklists;
  int TimeOut = 0;
  TCredentials Proxy = {};
  std::string Secret = {};
};
/// On any thread, and once the platform knows whom it must leave out: it sends again from then on. `unknown`: sessions of which
/// nobody knows what became. False when it has to be done again.
bool TellServiceAgain(const TForgetfulService &service, std::vector<std::string> &unknown, std::stop_token stop);
