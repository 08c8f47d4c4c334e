// The exchange with the account service: who may send what, which campaign this is at the service, and where its
// hits, results and lists live. The answer is Base64 of key=value fields between "|", with "|COK" among them.
#pragma once
#include "jobs/Jobs.h"
#include "online/HttpClient.h"
#include "session/AccountAnswer.h"
#include <cstdint>
#include <istream>
#include <memory>
#include <string>

/// Sent as a number one higher.
enum class KindOfRequest : uint8_t {
  Account = 0, // what the account allows
  Session = 1, // makes the campaign's session before it is sent
  Results = 2
};

struct TCheckRegisterInfos {
  ::KindOfRequest KindOfRequest = ::KindOfRequest::Account;
  std::string CampaignID = {}; // empty for a new campaign
  int TotalDest = 0, TotalCampaign = 0, GenericsCampaign = 0, TrapsCampaign = 0;
  std::string RoutID = {};
  int TotalRout = 0;
  int RoutPriority = 1; // 0 is sent as 1, 1 as 0
  int MsgSize = 0;
  std::string CallTime = {};
  std::shared_ptr<std::istream> PostStream = {}; // makes it a post
  std::string ExtraParams = {};                  // more of the query, as it is sent
  bool DRC = false;                              // for a rendering preview
  bool TriesLinks = false;                       // fills IsAtLinks, which may take some seconds
  bool IsAwaited = true;                         // the person is told that the program waits
};

struct TCheckRegisterResult {
  int Status = 0;
  std::string ErrorText;
  int ErrorNumber = 0;
  std::string Answer; // as received, its lines ended by CR LF
  TAccountAnswer Account;
};

struct TCheckRegisterJob {
  TCheckRegisterInfos Infos = {};
  int TimeOut = 5000;
  TCredentials Proxy = {};
  std::string Secret = {}; // of the service
};

[[nodiscard]] TJobHandle CheckRegister(TJobs &jobs, TCheckRegisterJob request,
                                       TJobCallbacks<TCheckRegisterResult> callbacks);

/// The query of the request, for other jobs that ask the same service.
std::string AccountQuery(const TCheckRegisterInfos &infos, std::string_view language);
/// "https://host:port", as it is set up now.
std::string ServiceServer();
/// The service has got another address here since: it is to be asked again, and nothing goes to the former one.
bool IsOfFormerAddress(const TAccountAnswer &account);
/// False when the answer isn't one of an account service that knows us.
bool ReadAccountAnswer(std::string_view answer, TAccountAnswer &account);
