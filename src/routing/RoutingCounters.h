// What the servers of the routing platform say of a campaign's sessions. All of them are asked at once, and each answer
// is told when it comes: a dead server holds up none of the others.
#pragma once
#include "jobs/Jobs.h"
#include "shared/Ask.h"
#include <functional>
#include <string>
#include <vector>

struct TNumbersRequest {
  std::vector<std::string> Servers; // see RoutingServers
  std::string Ids;                  // as they stand in the query
  int TimeOut = 15000;
  TCredentials Proxy = {};
  std::string Secret = {}; // of the online service
};

struct TNumbersAnswer {
  int Index = 0; // of the server
  std::string Server;
  int Status = 0; // or an HttpResult, with its text
  std::string ErrorText, Answer;
};

class TRoutingCounters {
public:
  explicit TRoutingCounters(TJobs &jobs) : jobs_(jobs) {}
  /// The answers to earlier questions aren't told any more.
  void CollectNumbers(const TNumbersRequest &request, const std::function<void(const TNumbersAnswer &)> &onAnswer);
  void CollectNumbersClear() { running_.clear(); }

private:
  TJobs &jobs_;
  std::vector<TJobHandle> running_;
};
