// The one door of the program to its online services: the exchange with the account, the test of an address, a
// post. One request runs at a time: the next one drops it. A call returns at once; its answer is in this object when
// OnEnd is called.
//
//   tracking.OnEnd = [](TTrackingActions &tracking, TrackingResult result) { ... };
//   tracking.CheckRegister({.KindOfRequest = KindOfRequest::Account});
//
// What the account service told last is in Account; other requests leave it alone.
#pragma once
#include "online/CheckRegister.h"
#include "online/InternetContext.h"
#include "online/NetworkJobs.h"
#include <functional>
#include <istream>
#include <memory>
#include <string>

enum class TrackingResult : uint8_t {
  Done = 0, // with status 200, or a post that got any answer: its owner judges LastStatus
  Failed = 2,
  Offline = 3 // no request was made
};

struct TTestUrlInfos {
  std::string Url = {}; // empty: the server of the results
  bool BodyOnly = true;
  bool FollowRedirects = true;
  bool UseCache = false;
};

struct THttpPostInfos {
  std::string Host = {}, Port = {}, Referrer = {}, Path = {}, Headers = {};
  std::shared_ptr<std::istream> Body = {};
  bool Secure = false;
};

class TTrackingActions {
public:
  /// `account` takes what the account service tells.
  TTrackingActions(TJobs &jobs, const TInternetContext &internet, std::string applicationData, TAccountAnswer &account);

  // Set by whoever prepares a send
  bool IsTestSend = false;
  int TotalDest = 0, TotalCampaign = 0, GenericsCampaign = 0, TrapsCampaign = 0, MsgSize = 0;

  // The last answers
  TAccountAnswer &Account;
  std::string RawAnswer; // of the account service
  int LastStatus = 0;    // the server's or an HttpResult
  std::string LastErrorText;
  int LastErrorCode = 0;
  std::string AnswerText; // of a test or post
  std::string TestedUrl, RedirectUrl;

  /// Set before each request, which keeps it: a later request may have another.
  std::function<void(TTrackingActions &, TrackingResult)> OnEnd;
  /// True while a request runs: windows then show that people have to wait.
  std::function<void(bool waiting)> OnWaiting;
  /// Of the account exchange, in milliseconds.
  int TIMEOUTTRACK = 5000;

  void CheckRegister(const TCheckRegisterInfos &infos);
  void TestUrl(const TTestUrlInfos &infos);
  void HttpPost(const THttpPostInfos &infos);
  /// The request ends at once, as a failed one.
  void Cancel() { job_.Cancel(); }

private:
  using TOnEnd = decltype(OnEnd);
  bool StartAllowed(const std::string &url);
  int CheckTimeout() const;
  TCredentials ProxyLogin() const;
  void Wait(bool waiting) const;
  /// Takes an answer in, then tells the owner, who may destroy this object.
  template <class TResult> TJobCallbacks<TResult> EndWith(TrackingResult (TTrackingActions::*take)(TResult &));
  TrackingResult EndCheckRegisterJob(TCheckRegisterResult &result);
  TrackingResult EndTestUrlJob(TTestUrlResult &result);
  TrackingResult EndHttpPost(THttpAnswer &result);

  TJobs &jobs_;
  const TInternetContext &internet_;
  std::string applicationData_;
  TJobHandle job_;
};
