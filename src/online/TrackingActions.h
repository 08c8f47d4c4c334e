// The one door of the program to its online services: the exchange with the account, the test of an address, a
// post. Each call returns at once with the handle of its request and tells its own callback how it ended; any number of
// them may run at the same time. Who drops the handle hears nothing more.
//
//   request_ = tracking.CheckRegister({.KindOfRequest = KindOfRequest::Account},
//                                     [this](const TTrackingAnswer &answer) { ... });
//
// What the account service told last is in the session's Account; other requests leave it alone, and so does an exchange
// for a preview (DRC): what it allows holds for nothing else.
#pragma once
#include "online/AccountService.h"
#include "online/InternetContext.h"
#include "online/NetworkJobs.h"
#include "session/Session.h"
#include <chrono>
#include <functional>
#include <istream>
#include <memory>
#include <optional>
#include <string>

enum class TrackingResult : uint8_t {
  Done = 0, // with status 200, or a post that got any answer: its owner judges LastStatus
  Failed = 2,
  Offline = 3 // no request was made
};

struct TTrackingAnswer {
  TrackingResult Result = TrackingResult::Failed;
  int LastStatus = 0; // the server's or an HttpResult
  std::string LastErrorText = {};
  int LastErrorCode = 0;
  std::string AnswerText = {};                  // as received
  std::string TestedUrl = {}, RedirectUrl = {}; // of a test
  TAccountAnswer Account = {};                  // of an exchange for a preview, which the session doesn't take over
};

/// Why the online service gave nothing: it doesn't answer, or not to this computer, or it can't work. Of one that belongs on this
/// computer also where it comes from. `status`: of its answer, or an HttpResult.
std::string ServiceFailure(int status);
/// It goes on until somebody does what ServiceFailure says.
bool IsServiceRefusal(int status);
/// It has another key than this program.
bool IsKeyRefused(int status);
/// See TTrackingActions::Secret. On any thread.
std::string SecretIn(const std::string &applicationData);

struct TTestUrlInfos {
  std::string Url = {};   // empty: the server of the results
  bool ToService = false; // an address of the online service, which answers only who knows its secret
  bool BodyOnly = true;
  bool FollowRedirects = true;
  bool UseCache = false;
  bool IsAwaited = true; // the person is told that the program waits
};

/// A post to the online service.
struct THttpPostInfos {
  std::string Host = {}, Port = {}, Referrer = {}, Path = {}, Headers = {};
  std::shared_ptr<std::istream> Body = {};
  bool Secure = false;
};

class TTrackingActions {
public:
  TTrackingActions(TSession &session, const TInternetContext &internet) : session_(session), internet_(internet) {}

  // Set by whoever prepares a send
  bool IsTestSend = false;
  int TotalDest = 0, TotalCampaign = 0, GenericsCampaign = 0, TrapsCampaign = 0, MsgSize = 0;

  using TOnEnd = std::function<void(const TTrackingAnswer &)>;
  [[nodiscard]] TJobHandle CheckRegister(const TCheckRegisterInfos &infos, TOnEnd onEnd = {});
  [[nodiscard]] TJobHandle TestUrl(const TTestUrlInfos &infos, TOnEnd onEnd);
  [[nodiscard]] TJobHandle HttpPost(const THttpPostInfos &infos, TOnEnd onEnd);

  /// Anew, as the service may know this computer now.
  void AskForAccount(TOnEnd onEnd = {});
  /// The service has told of another kind of account, or of none any more.
  std::function<void()> OnAccountChanged;

  /// What the online service knows this program by, for jobs that ask it themselves. Empty when it can't be read: the
  /// service then refuses the request, which is told.
  std::string Secret() const;

  /// Where recipients reach the service, as it has told last.
  std::string LinksAddress() const;
  /// The service takes over another address and tells it again. The person is told of a refusal, and when recipients would
  /// look for the service in vain.
  void ChangeLinksAddress(std::string address);
  /// For who goes on with it: told is only a refusal, before `onEnd`.
  [[nodiscard]] TJobHandle ChangeLinksAddress(std::string address, TOnEnd onEnd);

  /// True from the first request to the end of the last: windows then show that people have to wait.
  std::function<void(bool waiting)> OnWaiting;
  /// For as long as somebody holds it, a request runs.
  std::shared_ptr<void> Wait();

  /// The online service has let somebody wait in vain just now. Who can do without it doesn't wait again.
  bool IsSilent() const;
  using TClock = std::chrono::steady_clock;
  /// `status`: of its answer, or an HttpResult.
  void NoteAnswer(TClock::time_point asked, int status) { Note(*silentSince_, asked, status); }

private:
  TJobHandle TellOffline(TOnEnd onEnd);
  void TakeLinksAddress();
  TCredentials ProxyLogin() const;
  /// Turns the result of a job into the answer of its request.
  template <class TResult>
  TJobCallbacks<TResult> EndWith(TTrackingAnswer (*take)(TSession &session, TResult &), TOnEnd onEnd,
                                 bool isAwaited = true);

  TSession &session_;
  const TInternetContext &internet_;
  TJobHandle linksAddress_, account_;
  std::shared_ptr<int> running_ = std::make_shared<int>(0);
  using TMoment = std::optional<TClock::time_point>;
  static void Note(TMoment &silentSince, TClock::time_point asked, int status);
  std::shared_ptr<TMoment> silentSince_ = std::make_shared<TMoment>(); // requests may end after this object
};
