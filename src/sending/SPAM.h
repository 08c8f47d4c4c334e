// The SMTP client of a send: one session, over which message after message is handed to the server. It blocks,
// so it lives on the worker thread of the send; Interrupt may come from any thread.
//
// Nobody may get a message twice. Until the last byte of a message has left, any failure is followed by another
// try over a new session. From then on only the server knows: when its answer is lost, the addresses are marked
// Unconfirmed, which counts as sent, and are never tried again.
#pragma once
#include "base/Errors.h"
#include "message/BuiltMessage.h"
#include "message/SmtpSetup.h"
#include "sending/LineSocket.h"
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

/// The server refused; the text is for the person.
class ESpamError : public ETovarelle {
public:
  using ETovarelle::ETovarelle;
};

/// The server refuses the login, or isn't the one it says it is. There is no other try: servers lock accounts.
class ELoginError : public ESpamError {
public:
  using ESpamError::ESpamError;
};

enum class DeliveryState : int8_t {
  Failed = -1,
  Waiting = 0,
  Delivered = 1,
  Accepted = 2,   // the server knows the address, but not the message yet
  Unconfirmed = 3 // everything was sent, the answer is missing
};

struct TDelivery {
  std::string Address;
  DeliveryState State = DeliveryState::Waiting;
  std::string Reply; // of a server that refused the address
};

class TSPAM {
public:
  /// `logFile` empty: no protocol. Passwords never stand in it.
  explicit TSPAM(const TSmtpSetup &setup, std::string logFile = {});
  ~TSPAM();

  void OpenSession();
  void CloseSession();

  /// Hands one message to the addresses, up to MaxTry times. Throws ESpamError when all tries failed.
  void send(std::vector<TDelivery> &deliveries, const TBuiltMessage &message);

  /// The relay's own verbs; 500 from a server that isn't the relay.
  bool IsRelay() const { return isRelay_; }
  int CheckDrovanta();
  int CheckDrovantaTracking(const std::string &webRoot, const std::string &hitUrl, const std::string &usbUrl,
                            const std::string &hitVersion, const std::string &usbVersion);

  /// Ends what it does as soon as that is safe: a message whose last byte has left still gets its answer.
  void Interrupt();
  void Resume();

  /// Told on the sending thread while a message is written, and 0 at its end.
  std::function<void(int percent)> OnProgress;
  int MaxTry = 3;
  /// How long the server may take to judge a message that it has.
  std::chrono::seconds AnswerTimeOut{600};

private:
  struct TReply {
    int Code = 0;
    std::string Text; // its last line
  };
  TReply ReadReply(std::chrono::seconds timeOut);
  TReply ReadReply() { return ReadReply(socket_.TimeOut); }
  TReply SendCommand(std::string_view command, std::string_view logged = {});
  void ExpectSilence();
  void SendToList(std::vector<TDelivery> &deliveries, const TBuiltMessage &message);
  void SendDatas(std::vector<TDelivery> &deliveries, const TBuiltMessage &message);
  void WriteMessage(const TBuiltMessage &message);
  TReply ReadVerdict();
  void EnsureSession();
  int AskRelay(std::string_view what, const std::function<int()> &ask);
  bool Greet();
  void Authenticate();
  void SecureSession();
  void Encrypt();
  /// Ends the session.
  template <class TError = ESpamError> [[noreturn]] void Refuse(std::string_view key, const TReply &reply);
  void LogTo(std::string_view line);
  void LogEvent(std::string_view kind, std::string_view text);
  void StartLog();
  bool IsSimulation() const;
  void SetCommitted(bool committed);

  const TSmtpSetup setup_;
  const std::string logFile_;
  std::string host_;
  int port_ = 25;
  TLineSocket socket_;
  std::vector<std::string> extensions_;
  bool isRelay_ = false;
  std::mutex stopMutex_;
  std::atomic<bool> stopping_ = false;
  bool committed_ = false; // the server has a message and owes its answer
};
