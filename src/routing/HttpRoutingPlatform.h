// The platform as it is reached over HTTP.
//
//   POST /submit             a form with the archive and the fields of the session
//   POST /confirmUpload?id=  the fields once more; the answer is "<id> : Upload Confirmed", "Session Pending", "Upload
//                            Refused" or "Upload not found". Any other leaves it open: so the platform answers when the
//                            time of the field "NotAfter" has passed
//   POST /withdrawUpload?id= answers with the same words
//   POST /leaveOut?id=       addresses, one a line; the same words, or "Session Not Pending" while it leaves
#pragma once
#include "online/HttpClient.h"
#include "routing/RoutingPlatform.h"
#include "shared/Ini.h"
#include <string>

struct TRoutingServerAddress {
  std::string Url;     // see RoutingServers
  int TimeOut = 45000; // milliseconds
  TCredentials Proxy = {};
  std::string Secret = {}; // of the online service
};

class THttpRoutingPlatform : public TRoutingPlatform {
public:
  explicit THttpRoutingPlatform(TRoutingServerAddress server) : server_(std::move(server)) {}

  bool Submit(const TRoutingSubmission &submission, const TOnProgress &onProgress, std::stop_token stop) override;
  RoutingVerdict Confirm(const std::string &id, const TJobFields &fields, std::stop_token stop) override;
  RoutingVerdict Withdraw(const std::string &id, TakeBack what, std::stop_token stop) override;
  RoutingVerdict LeaveOut(const std::string &id, const std::vector<std::string> &addresses,
                          std::stop_token stop) override;
  std::string AnswerPage(const std::string &id, std::stop_token stop) override;
  std::vector<std::string> Doubtful(const std::string &id, std::stop_token stop) override;
  std::optional<TSessionOver> HowItWent(const std::string &id, std::stop_token stop) override;
  TPlatformClock ServerDate(std::stop_token stop) override;

private:
  std::optional<TIni> Told(const std::string &id, std::stop_token stop) const;
  void Address(THttpParams &params, const std::string &path, std::stop_token stop) const;
  RoutingVerdict Ask(const std::string &path, const std::string &id, const std::string &body, const char *type,
                     std::stop_token stop) const;
  const TRoutingServerAddress server_;
};
