// The SMTP client of a send: one session, over which message after message is handed to the server. It blocks,
// so it lives on the worker thread of the send; Interrupt may come from any thread.
//
// Nobody may get a message twice. Until the line that ends a message has left, any failure is followed by another
// try over a new session, after a pause. From then on only the server knows: when its answer is lost, the addresses
// are marked Unconfirmed, which counts as sent, and are never tried again. So that a server which breaks off in
// every message can't turn a whole list into Unconfirmed, that last line is held back until the server has taken the
// rest, until a row of messages went well.
//
// A refusal belongs to whom it is about. What the server says to an address or to a message is that person's result, and
// the next one follows; a message that several share goes to them in smaller and smaller groups. Some refusals mean the
// message or the connection, which has had its share: then the same people are asked for once more, apart or over another
// connection, and from then on the server gets no more than it takes. Only what concerns everybody ends the session: no
// connection, a refused login or sender, several people refused in a row for a reason that isn't theirs (ServerAnswer.h).
// Who is put off says nothing of the others; who sends looks at PutOffInRow.
//
// A server that has served before and is away now comes back: it is tried again for as long as Patience says.
//
// Encryption is used whenever the server offers it. A password leaves only behind it, with a certificate that is the
// server's own; without encryption only on this machine or in a private network.
#pragma once
#include "base/Errors.h"
#include "message/BuiltMessage.h"
#include "message/SmtpSetup.h"
#include "sending/smtp/LineSocket.h"
#include "sending/smtp/ServerAnswer.h"
#include <cstdint>
#include <exception>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// The server takes nothing more from anybody; the text is for the person. It ends the session of the send.
class ESpamError : public ETovarelle {
public:
  explicit ESpamError(const std::string &text, MendAt place = MendAt::Nowhere) : ETovarelle(text), Place(place) {}
  MendAt Place;
};

/// Another try would end the same way: the server refuses the login, the sender or this network, or can't be trusted.
class EFinalRefusal : public ESpamError {
public:
  using ESpamError::ESpamError;
};

/// Several people were refused in a row, perhaps only by their provider: those of another may be tried.
class ERefusedInRow : public ESpamError {
public:
  using ESpamError::ESpamError;
};

enum class DeliveryState : int8_t {
  Refused = -2,    // the server won't take this address, or its message (5xx): final for the session
  Failed = -1,     // the server took nothing, and `send` told why by an exception: the next session may reach it
  Waiting = 0,     // not tried, or stopped before it was sent
  Delivered = 1,   // the server has taken the message
  Accepted = 2,    // the server knows the address, but not the message yet; never at the end of `send`
  Unconfirmed = 3, // all of it was sent, the answer is missing: it may have arrived, and counts as sent
  Later = 4,       // not now (4xx: greylisting, a full mailbox; or the server hung up): to be sent again later
  LeftOut = 5      // by MayGet
};

struct TDelivery {
  std::string Address;
  DeliveryState State = DeliveryState::Waiting;
  std::string Reply; // of a server that refused it or put it off
  int Breaks = 0;    // connections that ended when it was the turn of this one
};

/// A name that the person's own network gives. Any other could lead anywhere on a strange one.
bool IsOwnNetworkName(std::string_view host);

/// As it is used: new campaigns propose what providers want, and a server of the company's own network takes messages as
/// ever. The campaign keeps the proposal, since the name may only be half written.
TSmtpSetup FitOwnServer(TSmtpSetup setup);

/// A port behind a server's name wins over that of the settings: takes it from there. 0 without one.
int TakePort(std::string &server);

/// Where people mend that no session could be opened with a server that has never served.
MendAt PlaceOfFailure(const std::exception &error);

/// The SMTP client.
class TSPAM {
public:
  static constexpr int MostLostAnswers = 3;
  static constexpr int MostRefusedInRow = 3; // addresses, until another connection is asked
  static constexpr int GoodMessagesForTrust = 20;
  /// People refused in a row for a reason that isn't theirs, until it is everybody's: when the reason is clear and nobody
  /// was accepted before; and else.
  static constexpr int FewForeign = 3, ManyForeign = 10;

  /// `logFile` empty: no protocol. Passwords never stand in it.
  explicit TSPAM(const TSmtpSetup &setup, std::string logFile = {});
  ~TSPAM();

  void OpenSession();
  void CloseSession();

  /// Hands one message to the addresses. Each has its result afterwards, also when it throws: ESpamError when the server
  /// failed MaxTry times, when MostFailedInRow people were refused in a row, or when the answers to MostLostAnswers
  /// messages in a row were lost (these addresses are Unconfirmed); EAbort after Interrupt.
  void send(std::vector<TDelivery> &deliveries, const TBuiltMessage &message);

  /// The relay's own verbs; 500 from a server that isn't the relay.
  bool IsRelay() const { return isRelay_; }
  int CheckDrovanta();
  int CheckDrovantaTracking(const std::string &webRoot, const std::string &hitUrl, const std::string &usbUrl,
                            const std::string &hitVersion, const std::string &usbVersion);

  /// Ends what it does as soon as that is safe: a message whose last byte has left still gets its answer, unless the server has
  /// owed it for StoppedAnswerTime when this is called again.
  void Interrupt();
  /// The same while no message is on its way: it waits for a server that is away. From now on it waits for none.
  void StopWaiting();

  /// Asked on the sending thread at the beginning of each session: the server may have been away for long, and somebody whom
  /// the message is for may have said no meanwhile.
  std::function<bool(const std::string &address)> MayGet;
  /// Told on the sending thread when all of a message has left but the line that ends it: the addresses that are Accepted
  /// are about to get it. What it throws keeps the message back, and comes out of `send` without another try.
  std::function<void(const std::vector<TDelivery> &deliveries)> BeforeEnd;
  /// Told after that, when nothing can come between it and the end of the message but the death of the program. It must
  /// be quick and not throw.
  std::function<void()> AtEnd;
  /// Told on the sending thread what became of a message after BeforeEnd, before anything else is done: the server has
  /// taken it, or certainly hasn't, or its answer is lost. It must not throw.
  enum class Verdict { Taken, NotTaken, Unknown };
  std::function<void(Verdict verdict)> OnVerdict;
  /// Told before each pause in which a server that is away may come back, with a text for the person, and where he can mend
  /// it; also while it is looked for the first time. Without a text once it is there.
  std::function<void(const std::string &text, MendAt place)> OnAway;
  /// The last try found a server that wants to be asked again: its words, else empty.
  std::string AsksForTime() const { return saidLater_ ? lastWords_ : ""; }
  /// Told on the sending thread while a message is written, and 0 at its end.
  std::function<void(int percent)> OnProgress;
  int MaxTry = 3;
  /// People whose messages were refused one after the other, until the server counts as one that takes nothing.
  static constexpr int FewFailed = 5;
  int MostFailedInRow = FewFailed;
  /// The last refusal, when it wasn't about a mailbox: why nobody got anything, if that is so.
  std::optional<ESpamError> WhyNobody() const;
  /// People in a row whose message was put off after the server had taken their address. Who pauses sets it to 0.
  int PutOffInRow = 0;
  /// Before the second try; before each further one four times as long as before the last, but no longer than LongestPause.
  std::chrono::milliseconds RetryPause{3000};
  std::chrono::milliseconds LongestPause{15000};
  /// How long a server may be away that has served before. Without it MaxTry alone counts.
  std::chrono::seconds Patience{0};
  /// How long a server that refuses the session is tried again: it has taken this login before, and nobody is there to mend it.
  std::chrono::milliseconds RefusalPatience{0};
  /// Of RetryPause, before each such try: servers lock accounts that try often.
  static constexpr int RefusalPauses = 60;
  /// A server that breaks off in the middle of a message does so within this time after it has the last of it.
  std::chrono::milliseconds QuietTime{100};
  /// A server that says nothing for so long waits for encryption.
  std::chrono::seconds GreetingTime{8};
  /// How long it may take to begin one then.
  std::chrono::seconds HandshakeTime{22};
  /// How long the server may take to judge a message that it has.
  std::chrono::seconds AnswerTimeOut{600};
  std::chrono::milliseconds StoppedAnswerTime{30000};

private:
  struct TReply {
    int Code = 0;
    std::string Text;               // its last line
    std::vector<std::string> Lines; // without their codes
    bool IsYes() const { return Code == 250 || Code == 251; }
    /// All that it says, in one line.
    std::string Words() const;
  };
  TReply ReadReply(std::chrono::seconds timeOut);
  TReply ReadReply() { return ReadReply(socket_.TimeOut); }
  TReply SendCommand(std::string_view command, std::string_view logged = {});
  void ExpectSilence();
  void SendAhead(const std::vector<std::string> &commands);

  using TPeople = std::vector<TDelivery *>;
  void SendToList(std::vector<TDelivery> &deliveries, const TBuiltMessage &message);
  void LeaveOut(std::vector<TDelivery> &deliveries) const;
  TPeople NextPeople(std::vector<TDelivery> &deliveries) const;
  static TPeople Accepted(std::vector<TDelivery> &deliveries);
  std::optional<TReply> Address(const TPeople &people);
  void JudgeRecipients(const TPeople &people, const std::vector<TReply> &replies);
  void LearnLimits();
  void Reset();
  void AnnounceEnd(const std::vector<TDelivery> &deliveries);
  void SendDatas(std::vector<TDelivery> &deliveries, const TBuiltMessage &message, const std::optional<TReply> &data);
  std::optional<TReply> WriteMessage(const std::vector<TDelivery> &deliveries, const TBuiltMessage &message,
                                     const std::optional<TReply> &data);
  TReply ReadVerdict();
  void MessageFailed(const TPeople &people, DeliveryState state, const std::string &reply);
  void TakeBreak(std::vector<TDelivery> &deliveries, const std::string &error);
  /// True when it is a new one.
  bool EnsureSession();
  void TryToOpen();
  TReply Connect();
  bool BeginsEncryption(std::string &error);
  int AskRelay(std::string_view what, const std::function<int()> &ask);
  void Greet();
  void SecureSession();
  void Encrypt();
  bool Offers(std::string_view extension, std::string_view value = {}) const;
  bool OffersOnlyOtherLogins() const;
  void Authenticate();
  void CheckLoginIsPrivate();
  TReply LogInByPrompts();
  bool PauseBeforeTry();
  bool MayTryAgain();
  void Conclude(Verdict verdict);
  void PutOffRest(std::vector<TDelivery> &deliveries);
  void SetWaiting(bool isWaiting);
  void TellAway(const std::string &text, MendAt place = MendAt::Nowhere);
  /// Ends the session.
  [[noreturn]] void Refuse(AnswerTo step, const TReply &reply);
  std::string Told(const TServerAnswer &answer) const { return answer.Text(setup_.Authentification); }
  MendAt PlaceOf(const TServerAnswer &answer) const { return answer.Place(setup_.Authentification); }
  void SeeWhetherAllAreRefused(const TServerAnswer &answer);
  void LogTo(std::string_view line);
  void LogEvent(std::string_view kind, std::string_view text);
  void StartLog();
  bool IsSimulation() const;
  void SetCommitted(bool committed);

  bool keptBack_ = false; // by BeforeEnd
  const TSmtpSetup setup_;
  const std::string logFile_;
  std::string host_;
  int port_ = 25;
  TLineSocket socket_;
  std::vector<std::string> offer_; // what the server says it can do, in capitals
  bool isRelay_ = false;
  bool knowsLogin_ = false;      // it answers EHLO
  bool encryptionFails_ = false; // though the server offers it
  int goodMessages_ = 0;         // in a row
  int lostAnswers_ = 0;          // in a row
  int failedInRow_ = 0;          // people
  int failures_ = 0;             // of the server, in a row
  TLineSocket::TClock::time_point failsSince_;
  bool hasServed_ = false; // a session was opened once
  bool isToldAway_ = false;
  std::optional<bool> beginsEncrypted_;
  bool saidLater_ = false; // the server, by the reply that failed last
  bool isAway_ = false;    // it did so, or there was no connection
  bool refusesAll_ = false;
  std::string lastRefusal_;
  std::optional<TServerAnswer> refusal_; // the last one that wasn't about a mailbox
  int foreignInRow_ = 0;
  bool hasAccepted_ = false; // anybody
  std::string lastWords_;    // of the server when it ended the session; empty when the connection failed

  bool isTheirTurn_ = false;  // the server has taken the sender: a failure is no longer everybody's
  bool wasAnnounced_ = false; // BeforeEnd and AtEnd may have said more than is true
  bool owesVerdict_ = false;
  TDelivery *asked_ = nullptr;

  // What a server takes, as far as it has shown
  enum class Doubt { None, Message, Connection };
  struct TDoubt {
    Doubt What = Doubt::None; // may have had its share
    std::string Kind;         // of the refusal
    int Taken = 0;            // recipients or messages until then
  };
  TDoubt doubt_;
  size_t mostRecipients_ = 1000; // of a message
  size_t share_ = 1;             // the same, for a message that was refused
  int mostMessages_ = 0;         // of a connection; 0: unknown
  int acceptedHere_ = 0;         // addresses over this connection
  int messagesHere_ = 0;
  int refusedInRow_ = 0;              // addresses, since one was accepted
  std::set<std::string> ownRefusals_; // kinds of replies that certainly meant an address
  std::mutex stopMutex_;
  std::atomic<bool> stopping_ = false;
  bool committed_ = false; // the server has a message and owes its answer
  TLineSocket::TClock::time_point committedSince_;
  bool isWaiting_ = false; // for a connection
  bool mayNotWait_ = false;
};
