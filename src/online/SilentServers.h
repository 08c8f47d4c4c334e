// What a long row of requests has learned about servers: one that couldn't be reached, or said nothing in its time, isn't
// asked again, and whoever needs it hears the same at once.
//
//   const auto silent = std::make_shared<TSilentServers>();    // for one start of the program
//   RequestHttp(params, silent.get());
#pragma once
#include "online/HttpClient.h"
#include <map>
#include <mutex>
#include <string>

/// Any thread may use it.
class TSilentServers {
public:
  /// `server` is "host:port".
  void Note(const std::string &server, const std::string &why);
  /// Why nobody asks it any more; empty while it may be asked.
  std::string Why(const std::string &server) const;

private:
  mutable std::mutex mutex_;
  std::map<std::string, std::string, std::less<>> servers_;
};

std::string ServerOf(const TUrlParts &address);

/// As RequestHttp, once, and not at all for a server that is known to be silent. Without `silent` it is RequestHttp.
int RequestHttp(TRequestHttpParams &params, TSilentServers *silent);
