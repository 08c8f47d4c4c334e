// Sends the sessions that are due, one after the other, through the company's mail server. It goes on where a former run
// has ended, however it ended. A session whose server is down or puts people off is taken again later, and holds up none
// of the others.
#pragma once
#include "message/SmtpSetup.h"
#include "sending/smtp/SPAM.h"
#include "service/BusyTime.h"
#include "service/PublicAddress.h"
#include "service/SessionFiles.h"
#include "service/SessionStore.h"
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <ctime>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <thread>

class TDeliveryRecord;

class TDeliverer {
public:
  /// `retrySeconds`: the time between two tries.
  TDeliverer(TSessionStore &store, std::string data, const TPublicAddress &address, const TSmtpSetup &mailServer,
             int retrySeconds);
  /// Ends after the message that is on its way.
  ~TDeliverer();
  /// There is something new.
  void Wake();
  /// Of a session: people whom its file can't take now.
  void LeaveOut(const std::string &id, const std::vector<std::string> &addresses);

private:
  enum class Outcome { Done, Later, Broken };
  void Run();
  void RememberBusyTime();
  bool SendNext(int64_t &behind);
  /// Uploads hold people's addresses.
  void DeleteForgotten(int64_t now);
  Outcome Deliver(const TSessionRow &session);
  bool LetOthersFirst(const TSessionRow &session);
  bool AreOthersLeft(const TSessionRow &session);
  bool MayHaveMissedNoes(const TSessionRow &session) const;
  bool MayGoOn(const std::string &id);
  void PutOff(const std::string &id);
  bool HasSaidNo(const TSessionRow &session, std::string_view line);
  bool IsLeftOut(const TSessionRow &session, std::string_view line);
  struct TPass;
  static int64_t PutBehind(TPass &pass);
  void TellProblem(TPass &pass, std::string_view lines);
  static void ForgetServersFault(TPass &pass);
  void TakeRefusals(TPass &pass);
  void Send(TPass &pass, int64_t number, std::string_view line);

  TSessionStore &store_;
  const std::string data_;
  const TPublicAddress &address_;
  const TSmtpSetup mailServer_;
  using TTicks = std::chrono::steady_clock; // a clock that is put right holds nobody up
  const std::chrono::seconds retryTime_;
  const int64_t started_ = std::time(nullptr);
  const TTicks::time_point begun_ = TTicks::now();
  std::map<std::string, TTicks::time_point> retries_; // sessions that wait, and until when
  /// Where a pass has ended, since the server refused several people in a row: the next one begins behind them. Perhaps it
  /// refuses their messages alone. Nobody is tried again before everybody was tried.
  std::map<std::string, int64_t> tried_;
  std::set<std::string> letOthersFirst_; // sessions that begin once the others were tried
  int64_t nextCleaning_ = 0;
  std::map<std::string, std::set<std::string>> leftOut_; // keys by sessions; under the lock
  std::map<std::string, int64_t> leftOutSizes_; // of the sessions' files of them, when they were last looked at
  TBusyTime busy_;
  /// How servers have put people off last, by sessions and domains. What is said of all there outlasts what is said of one.
  struct TAnswer {
    std::string Reply;
    bool IsAboutAll;
  };
  using TAnswers = std::map<std::string, TAnswer>;
  std::map<std::string, TAnswers> answers_;
  bool isFinalRefusal_ = false; // of the session at work: its server wants no other try soon
  std::atomic<TSPAM *> client_ = nullptr;
  std::mutex mutex_;
  std::condition_variable_any changed_;
  bool woken_ = false;
  std::jthread thread_;
};
