#include "sending/smtp/SPAM.h"
#include "base/SharedRights.h"
#include "engine/blocks/BlockDecode.h"
#include "message/SmtpPorts.h"
#include "shared/Charsets.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Machine.h"
#include "shared/OwnNetwork.h"
#include "shared/Strings.h"
#include <algorithm>
#include <mutex>
#include <set>
#include <unistd.h>
#include <utility>

namespace {

constexpr int TlsPort = 465;                                // encrypted from the first byte
constexpr std::chrono::milliseconds KnownGreetingTime{300}; // where a server has waited for encryption before
constexpr size_t LongestReply = 256 * 1024;
constexpr std::string_view EndOfMessage = "\r\n.\r\n";
constexpr std::string_view RelayGreeting = "220 Drovanta SMTP Relay";

std::string Base64Of(std::string_view text) {
  std::string encoded;
  StrBase64(text, false, Base64Chars, '=', encoded);
  return encoded;
}

bool IsControl(char c) { return static_cast<unsigned char>(c) < ' ' || c == 127; }

/// An address stands between "<" and ">" in a command: nothing in it may end the one or the other.
bool IsSafeAddress(std::string_view address) {
  return !address.empty() &&
         std::none_of(address.begin(), address.end(), [](char c) { return IsControl(c) || c == '<' || c == '>'; });
}

/// The message with "." doubled at the start of every line.
std::vector<std::string_view> StuffDots(const std::vector<std::string_view> &pieces) {
  std::vector<std::string_view> out;
  bool lineStart = true;
  for (auto piece : pieces) {
    if (piece.empty()) continue;
    const bool nextStart = piece.ends_with('\n');
    if (lineStart && piece[0] == '.') out.push_back(piece.substr(0, 1));
    for (size_t dot = piece.find("\n."); dot != std::string_view::npos; dot = piece.find("\n.")) {
      out.push_back(piece.substr(0, dot + 2));
      piece.remove_prefix(dot + 1); // the dot once more
    }
    out.push_back(piece);
    lineStart = nextStart;
  }
  return out;
}

constexpr int GoAhead = 354, ClosingSession = 421;
/// The server has understood and doesn't want to, and the session goes on.
bool IsRefusal(int code) { return code >= 400 && code < 600 && code != ClosingSession; }
DeliveryState StateAfter(int refusal) { return refusal / 100 == 4 ? DeliveryState::Later : DeliveryState::Refused; }

bool IsWaiting(const TDelivery &delivery) { return delivery.State == DeliveryState::Waiting; }

/// The words of a reply without addresses and numbers: the same for everybody whom it is told for the same reason.
std::string KindOf(std::string_view reply) {
  std::string kind(reply.substr(0, 3));
  for (const std::string &word : ParseTokens(reply.substr(std::min<size_t>(3, reply.size())), " "))
    if (word.find('@') == std::string::npos && word.find_first_of("0123456789") == std::string::npos)
      kind += ' ' + word;
  return kind;
}

} // namespace

TSmtpSetup FitOwnServer(TSmtpSetup setup) {
  const bool isProposal = setup.Port == ProvidersSmtpPort && setup.Authentification && setup.UserName.empty();
  const std::string host = Trim(std::string_view(setup.Server).substr(0, setup.Server.find(':')));
  if (!isProposal || host.empty() || !IsOwnNetworkName(host)) return setup;
  setup.Port = TSmtpSetup().Port;
  setup.Authentification = false;
  return setup;
}

int TakePort(std::string &server) {
  if (const size_t scheme = server.find("://"); scheme != std::string::npos) { // as a provider's page shows it
    server.erase(0, scheme + 3);
    server.resize(std::min(server.find('/'), server.size()));
  }
  const size_t colon = server.find(':');
  if (colon == std::string::npos || colon != server.rfind(':')) return 0;
  const int64_t port = converttoint(std::string_view(server).substr(colon + 1));
  const bool isPort = port > 0 && port < 65536;
  if (isPort || colon + 1 == server.size()) server.resize(colon); // else the name stays as it was typed
  return isPort ? static_cast<int>(port) : 0;
}

TSPAM::TSPAM(const TSmtpSetup &setup, std::string logFile)
    : setup_(FitOwnServer(setup)), logFile_(std::move(logFile)), host_(Trim(setup.Server)),
      port_(setup_.Port > 0 ? setup_.Port : 25) {
  if (const int port = TakePort(host_)) port_ = port;
  socket_.TimeOut = std::chrono::seconds(setup.Timeout > 0 ? setup.Timeout : 60);
  StartLog();
}

TSPAM::~TSPAM() {
  socket_.Resume();
  CloseSession();
}

bool TSPAM::IsSimulation() const { return EqualNoCase(host_, "simul"); }

void TSPAM::LogTo(std::string_view line) {
  if (logFile_.empty()) return;
  AppendToFile(logFile_, std::string(line) + "\r\n");
}

void TSPAM::LogEvent(std::string_view kind, std::string_view text) {
  if (!logFile_.empty())
    LogTo("[" + InterfaceDateTime(TDateTime::Now()) + "] " + std::string(kind) + " : " + std::string(text));
}

void TSPAM::StartLog() {
  if (logFile_.empty() || IsSimulation()) return;
  unlink(logFile_.c_str());
  AppendToFile(logFile_, InterfaceDateTime(TDateTime::Now()) + "\r\n");
  LogTo("--------------------");
  LogTo("Serveur : " + host_ + " (" + std::to_string(port_) + ") : " + std::to_string(setup_.Timeout));
  LogTo("");
  LogTo("Emetteur : " + setup_.Sender);
  if (setup_.Authentification) {
    LogTo("Authentification : " + setup_.UserName + " (XXXXXX)");
    LogTo("                   mot de passe caché par sécurité");
  } else {
    LogTo("Pas d'authentification.");
  }
  LogTo("====================");
}

/// A reply of several lines ends with the first line of its code that has no "-" behind it.
TSPAM::TReply TSPAM::ReadReply(std::chrono::seconds timeOut) {
  const auto end = TLineSocket::TClock::now() + timeOut;
  TReply reply;
  size_t size = 0;
  for (bool first = true, more = true; more; first = false) {
    reply.Text = socket_.ReadLine(end);
    size += reply.Text.size() + 1;
    if (size > LongestReply) Refuse(AnswerTo::Connecting, {});
    const int code = ReplyCode(reply.Text);
    if (first) reply.Code = code;
    if (reply.Text.size() > 4) reply.Lines.push_back(reply.Text.substr(4));
    more = (code > 0 && reply.Text.size() > 3 && reply.Text[3] == '-') || code != reply.Code;
  }
  LogEvent("<<<", reply.Text);
  LogEvent("---", "fReply = " + std::to_string(reply.Code));
  return reply;
}

/// A reply that nobody asked for would be taken for the next one, and somebody be counted as sent who isn't.
void TSPAM::ExpectSilence() {
  if (!socket_.IsQuiet()) Refuse(AnswerTo::Connecting, ReadReply());
}

/// Several commands in one piece. Each is answered in its turn.
void TSPAM::SendAhead(const std::vector<std::string> &commands) {
  std::string lines;
  for (const std::string &command : commands) {
    if (std::any_of(command.begin(), command.end(), IsControl)) throw ESpamError(Loc("qsSmtpBadAddress"));
    lines += command + "\r\n";
  }
  ExpectSilence();
  for (const std::string &command : commands) LogEvent(">>>", command);
  socket_.Write(lines);
}

TSPAM::TReply TSPAM::SendCommand(std::string_view command, std::string_view logged) {
  if (std::any_of(command.begin(), command.end(), IsControl)) throw ESpamError(Loc("qsSmtpBadAddress"));
  ExpectSilence();
  LogEvent(">>>", logged.empty() ? command : logged);
  const std::string_view line[] = {command, "\r\n"};
  socket_.Write(line);
  return ReadReply();
}

std::string TSPAM::TReply::Words() const {
  constexpr size_t most = 400; // bytes
  if (Lines.size() < 2) return Text;
  std::string words = Text.substr(0, 4);
  words.replace(3, 1, " ");
  const std::string extended = Lines[0].substr(0, Lines[0].find(' ') + 1); // of each line
  for (size_t i = 0; i < Lines.size() && words.size() < most; ++i) {
    const bool repeats = i > 0 && IsNumeric(TrimView(extended)) && Lines[i].starts_with(extended);
    words += (i > 0 ? " " : "") + (repeats ? Lines[i].substr(extended.size()) : Lines[i]);
  }
  return words;
}

void TSPAM::Refuse(AnswerTo step, const TReply &reply) {
  const TServerAnswer answer(reply.Words(), step);
  const std::string text = Told(answer);
  LogEvent("---", text);
  saidLater_ = reply.Code / 100 == 4;
  lastWords_ = reply.Words();
  CloseSession();
  if (answer.IsFinal()) throw EFinalRefusal(text, PlaceOf(answer));
  throw ESpamError(text, PlaceOf(answer));
}

/// EHLO tells what the server can do; old ones know only HELO. Some want no name.
void TSPAM::Greet() {
  const std::string machine = GetHostName();
  const std::string self = machine.find('.') == std::string::npos ? socket_.AddressLiteral() : machine;
  TReply reply;
  for (const std::string &greeting : {"EHLO " + self, std::string("EHLO"), "HELO " + self, std::string("HELO")}) {
    reply = SendCommand(greeting);
    if (reply.Code != 250) continue;
    offer_.clear();
    for (const auto &line : reply.Lines) offer_.push_back(UpperText(line));
    knowsLogin_ = greeting.starts_with('E');
    return;
  }
  Refuse(AnswerTo::Connecting, reply);
}

/// The server's line "AUTH LOGIN PLAIN" offers the extension "AUTH" with the value "PLAIN"; some write "AUTH=PLAIN".
bool TSPAM::Offers(std::string_view extension, std::string_view value) const {
  return std::any_of(offer_.begin(), offer_.end(), [&](const auto &line) {
    const auto words = ParseTokens(line, " =");
    return !words.empty() && words[0] == extension &&
           (value.empty() || std::find(words.begin() + 1, words.end(), value) != words.end());
  });
}

/// As CRAM-MD5. A bare "AUTH" says nothing, so that LOGIN is tried there.
bool TSPAM::OffersOnlyOtherLogins() const {
  const bool namesSome = std::ranges::any_of(offer_, [](const std::string &line) {
    const auto words = ParseTokens(line, " =");
    return words.size() > 1 && words[0] == "AUTH";
  });
  return namesSome && !Offers("AUTH", "PLAIN") && !Offers("AUTH", "LOGIN");
}

/// Without a login there is nothing to protect from a false server: a certificate that nobody vouches for is still
/// better than none.
void TSPAM::Encrypt() {
  try {
    socket_.StartTls(host_, !setup_.Authentification);
  } catch (const ECertificateError &error) {
    LogEvent("---", error.what());
    throw EFinalRefusal(error.what(), MendAt::Server);
  }
}

void TSPAM::SecureSession() {
  if (socket_.IsEncrypted() || encryptionFails_ || !Offers("STARTTLS")) return;
  if (const TReply reply = SendCommand("STARTTLS"); reply.Code != 220) {
    if (setup_.Authentification) Refuse(AnswerTo::Connecting, reply);
    return;
  }
  try {
    Encrypt();
  } catch (const ESocketError &error) {
    if (setup_.Authentification || stopping_) throw;
    LogEvent("---", error.what());
    encryptionFails_ = true;
    return TryToOpen();
  }
  Greet();
}

void TSPAM::CheckLoginIsPrivate() {
  if (socket_.IsEncrypted() || socket_.IsPeerLocal() || (socket_.IsPeerPrivate() && IsOwnNetworkName(host_))) return;
  const std::string text = LocFormat("qsSmtpLoginUnencrypted", host_);
  LogEvent("---", text);
  CloseSession();
  throw EFinalRefusal(text, MendAt::Port);
}

void TSPAM::Authenticate() {
  CheckLoginIsPrivate();
  if (OffersOnlyOtherLogins()) {
    CloseSession();
    throw EFinalRefusal(Loc("qsSmtpAuthUnknown"));
  }
  TReply reply;
  if (Offers("AUTH", "PLAIN") && !Offers("AUTH", "LOGIN")) {
    const std::string login = Base64Of('\0' + setup_.UserName + '\0' + setup_.Password);
    reply = SendCommand("AUTH PLAIN " + login, "AUTH PLAIN XXXXXX");
    if (reply.Code == 334) reply = SendCommand(login, "XXXXXX");
  } else {
    reply = LogInByPrompts();
  }
  if (reply.Code / 100 != 2) Refuse(AnswerTo::Login, reply);
}

/// The server asks for name and password. Words that nobody knows are taken to ask for the name first.
TSPAM::TReply TSPAM::LogInByPrompts() {
  TReply reply = SendCommand("AUTH LOGIN");
  for (bool nameGiven = false, passwordGiven = false; reply.Code == 334 && !(nameGiven && passwordGiven);) {
    std::string prompt;
    if (reply.Text.size() >= 5) StrUnBase64(std::string_view(reply.Text).substr(4), prompt);
    const bool wantsPassword = nameGiven || EqualNoCase(prompt, "password:");
    (wantsPassword ? passwordGiven : nameGiven) = true;
    reply = SendCommand(Base64Of(wantsPassword ? setup_.Password : setup_.UserName), "XXXXXX");
  }
  return reply;
}

namespace {

/// Servers that wait for encryption at a port where others speak first: it took a while to find out, and the next send needn't.
class TEncryptedPorts {
public:
  bool Has(const std::string &host, int port) {
    const std::lock_guard lock(mutex_);
    return ports_.contains({host, port});
  }
  void Set(const std::string &host, int port, bool isEncrypted) {
    const std::lock_guard lock(mutex_);
    if (isEncrypted) ports_.emplace(host, port);
    else ports_.erase({host, port});
  }

private:
  std::mutex mutex_;
  std::set<std::pair<std::string, int>> ports_;
};

TEncryptedPorts &EncryptedPorts() {
  static TEncryptedPorts ports;
  return ports;
}

} // namespace

/// False when the other side can't, or doesn't want to.
bool TSPAM::BeginsEncryption(std::string &error) {
  try {
    Encrypt();
  } catch (const ESocketError &failure) {
    if (stopping_) throw;
    LogEvent("---", error = failure.what());
  }
  return socket_.IsEncrypted();
}

/// Port 465 is encrypted from the first byte, and everywhere else the server speaks first. Some have it the other way
/// round: who says nothing waits for encryption, and who speaks in the open can't begin with it.
TSPAM::TReply TSPAM::Connect() {
  const bool isKnown = beginsEncrypted_.has_value();
  std::string error;
  socket_.Connect(host_, port_);
  if (isKnown && *beginsEncrypted_) {
    Encrypt();
  } else if (!isKnown && port_ == TlsPort && !BeginsEncryption(error)) {
    socket_.Connect(host_, port_);
    if (!socket_.HearsWithin(GreetingTime)) throw ESocketError(error);
  } else if (!isKnown && port_ != TlsPort &&
             !socket_.HearsWithin(std::min<std::chrono::milliseconds>(
                 EncryptedPorts().Has(host_, port_) ? KnownGreetingTime : GreetingTime, socket_.TimeOut))) {
    const auto end = TLineSocket::TClock::now() + HandshakeTime;
    const auto timeOut = std::exchange(socket_.TimeOut, std::min(HandshakeTime, socket_.TimeOut));
    const bool isEncrypted = BeginsEncryption(error);
    socket_.TimeOut = timeOut;
    if (!isEncrypted && TLineSocket::TClock::now() >= end)
      throw EFinalRefusal(LocFormat("qsSmtpNoConnection", host_, port_, error), MendAt::Port);
    if (!isEncrypted) socket_.Connect(host_, port_); // it was only slow
  }
  const TReply greeting = ReadReply();
  beginsEncrypted_ = socket_.IsEncrypted();
  if (port_ != TlsPort) EncryptedPorts().Set(host_, port_, *beginsEncrypted_);
  return greeting;
}

MendAt PlaceOfFailure(const std::exception &error) {
  if (const auto *refusal = dynamic_cast<const ESpamError *>(&error)) return refusal->Place;
  return dynamic_cast<const EPortError *>(&error) ? MendAt::Port : MendAt::Server;
}

void TSPAM::OpenSession() {
  const auto end = TLineSocket::TClock::now() + RefusalPatience;
  for (;;) {
    std::string refusal;
    MendAt place = MendAt::Nowhere;
    try {
      return TryToOpen();
    } catch (const EFinalRefusal &error) {
      if (stopping_ || TLineSocket::TClock::now() >= end) throw;
      refusal = std::string(error.what()) + "\r\n" + Loc("qsStopToMend"); // no page opens before
      place = error.Place;
    }
    CloseSession();
    for (int left = RefusalPauses; left > 0; --left) {
      TellAway(TellNextTry(refusal, left * RetryPause), place);
      socket_.Pause(RetryPause);
    }
  }
}

void TSPAM::TryToOpen() {
  if (IsSimulation()) return;
  acceptedHere_ = messagesHere_ = 0;
  const TReply greeting = Connect();
  isRelay_ = greeting.Text.find(RelayGreeting) != std::string::npos;
  if (greeting.Code != 220) Refuse(AnswerTo::Connecting, greeting);
  Greet();
  SecureSession();
  if (!setup_.Authentification) return;
  if (!setup_.UserName.empty() && knowsLogin_) return Authenticate();
  if (!setup_.UserName.empty())
    return CheckLoginIsPrivate(); // else a stranger in its place says so, and gets all messages
  if (!knowsLogin_) return;
  // Nobody has named an account yet: a server that wants none is content.
  if (!Offers("AUTH")) return;
  CloseSession();
  throw EFinalRefusal(Loc("qsAnswerNeedsLogin"), MendAt::Login);
}

void TSPAM::CloseSession() {
  if (IsSimulation() || !socket_.IsOpen()) return;
  try {
    if (socket_.IsQuiet()) {
      LogEvent(">>>", "QUIT");
      socket_.Write("QUIT\r\n");
    }
  } catch (const ESocketError &) {
    // It is over either way.
  }
  socket_.Close();
  LogEvent("---", "Session Closed");
}

/// A server may have closed the session since the last message, or have taken all that it takes over one.
bool TSPAM::EnsureSession() {
  const bool isSpent = mostMessages_ > 0 && messagesHere_ >= mostMessages_;
  if (!isSpent && socket_.IsQuiet()) return false;
  CloseSession();
  SetWaiting(true);
  if (!hasServed_) TellAway(LocFormat("qsSmtpConnects", host_));
  OpenSession();
  SetWaiting(false);
  hasServed_ = true;
  if (isToldAway_) TellAway("");
  return true;
}

void TSPAM::TellAway(const std::string &text, MendAt place) {
  isToldAway_ = !text.empty();
  if (OnAway) OnAway(text, place);
}

void TSPAM::LeaveOut(std::vector<TDelivery> &deliveries) const {
  for (TDelivery &delivery : deliveries)
    if (IsWaiting(delivery) && MayGet && !MayGet(delivery.Address)) delivery.State = DeliveryState::LeftOut;
}

TSPAM::TPeople TSPAM::NextPeople(std::vector<TDelivery> &deliveries) const {
  TPeople people;
  for (auto &delivery : deliveries)
    if (IsWaiting(delivery) && people.size() < std::min(mostRecipients_, share_)) people.push_back(&delivery);
  return people;
}

TSPAM::TPeople TSPAM::Accepted(std::vector<TDelivery> &deliveries) {
  TPeople people;
  for (auto &delivery : deliveries)
    if (delivery.State == DeliveryState::Accepted) people.push_back(&delivery);
  return people;
}

void TSPAM::SendToList(std::vector<TDelivery> &deliveries, const TBuiltMessage &message) {
  isTheirTurn_ = wasAnnounced_ = saidLater_ = false;
  lastWords_.clear();
  if (!IsSimulation() && EnsureSession()) LeaveOut(deliveries);
  const TPeople people = NextPeople(deliveries);
  if (people.empty()) return;
  if (IsSimulation()) {
    for (TDelivery *person : people) person->State = DeliveryState::Accepted;
    AnnounceEnd(deliveries);
    if (AtEnd) AtEnd();
    Conclude(Verdict::Taken);
    for (TDelivery *person : people) person->State = DeliveryState::Delivered;
    return;
  }
  const std::optional<TReply> data = Address(people);
  if (!Accepted(deliveries).empty()) return SendDatas(deliveries, message, data);
  if (doubt_.What == Doubt::Connection) return CloseSession(); // they are asked for again over another one
  if (data && data->Code == GoAhead) {                         // for a message to nobody
    socket_.Write(".\r\n");
    ReadReply();
  }
  Reset();
}

/// For the next message. What was said about the last one holds, whatever comes of it.
void TSPAM::Reset() {
  try {
    if (socket_.IsOpen()) SendCommand("RSET");
  } catch (const ETovarelle &) {
    CloseSession();
  }
}

/// Names the sender and the recipients. A server that takes commands before it has answered the last one gets them at
/// once, with DATA behind them: then the result is the answer to that.
std::optional<TSPAM::TReply> TSPAM::Address(const TPeople &people) {
  std::vector<std::string> commands = {setup_.Sender.empty() ? "MAIL" : "MAIL FROM:<" + setup_.Sender + ">"};
  for (const TDelivery *person : people) commands.push_back("RCPT TO:<" + person->Address + ">");
  const bool isAhead = Offers("PIPELINING");
  if (isAhead) {
    commands.emplace_back("DATA");
    SendAhead(commands);
  }
  const auto answer = [&](size_t command) { return isAhead ? ReadReply() : SendCommand(commands[command]); };
  if (const TReply reply = answer(0); reply.Code != 250) Refuse(AnswerTo::Sender, reply);
  isTheirTurn_ = true;
  std::vector<TReply> replies;
  for (TDelivery *person : people) {
    asked_ = person;
    replies.push_back(answer(replies.size() + 1));
    if (!replies.back().IsYes() && !IsRefusal(replies.back().Code)) Refuse(AnswerTo::Recipient, replies.back());
  }
  asked_ = nullptr;
  JudgeRecipients(people, replies);
  return isAhead ? std::optional(ReadReply()) : std::nullopt;
}

/// A refusal after others were accepted may mean that the message, or the connection, has had its share. It certainly
/// meant the address when somebody was accepted after it, or nobody before.
void TSPAM::JudgeRecipients(const TPeople &people, const std::vector<TReply> &replies) {
  const auto isYes = [](const TReply &reply) { return reply.IsYes(); };
  const size_t certain = static_cast<size_t>(replies.rend() - std::find_if(replies.rbegin(), replies.rend(), isYes));
  const int accepted = static_cast<int>(std::count_if(replies.begin(), replies.end(), isYes));
  if (replies.front().IsYes()) LearnLimits();
  if (accepted > 0) refusedInRow_ = 0, hasAccepted_ = true;
  doubt_ = {};
  for (size_t i = 0; i < people.size(); ++i) {
    TDelivery &person = *people[i];
    if (replies[i].IsYes()) {
      person.State = DeliveryState::Accepted;
      foreignInRow_ = 0;
      continue;
    }
    const std::string kind = KindOf(replies[i].Text);
    const bool isCertain = i < certain || acceptedHere_ + accepted == 0;
    if (isCertain) ownRefusals_.insert(kind);
    if (!isCertain && (refusedInRow_ == MostRefusedInRow || !ownRefusals_.contains(kind))) {
      doubt_ = {.What = accepted > 0 ? Doubt::Message : Doubt::Connection,
                .Kind = kind,
                .Taken = accepted > 0 ? accepted : messagesHere_};
      continue; // still waiting
    }
    person.State = StateAfter(replies[i].Code);
    person.Reply = replies[i].Words();
    refusedInRow_ += i >= certain;
    SeeWhetherAllAreRefused({person.Reply, AnswerTo::Recipient});
  }
  acceptedHere_ += accepted;
}

/// For a reason that will be the next person's too.
void TSPAM::SeeWhetherAllAreRefused(const TServerAnswer &answer) {
  if (answer.IsAboutOne()) return;
  if (answer.IsLater()) {
    ++PutOffInRow;
    return;
  }
  foreignInRow_ = refusal_ && KindOf(refusal_->Reply()) == KindOf(answer.Reply()) ? foreignInRow_ + 1 : 1;
  refusal_ = answer;
  if (hasAccepted_ && !answer.IsAboutAll()) return;
  if (foreignInRow_ >= (answer.IsAboutAll() && !hasAccepted_ ? FewForeign : ManyForeign)) refusesAll_ = true;
}

std::optional<ESpamError> TSPAM::WhyNobody() const {
  if (!refusal_ || refusal_->IsAboutOne()) return std::nullopt;
  return ESpamError(Told(*refusal_), PlaceOf(*refusal_));
}

/// Somebody who was refused is accepted now: it wasn't about them.
void TSPAM::LearnLimits() {
  constexpr int fewMessages = 10; // a server that changes its mind sooner has another reason
  if (doubt_.What == Doubt::Message) mostRecipients_ = static_cast<size_t>(doubt_.Taken);
  if (doubt_.What == Doubt::Connection && doubt_.Taken >= fewMessages) mostMessages_ = doubt_.Taken;
  if (doubt_.What != Doubt::None) ownRefusals_.erase(doubt_.Kind);
}

void TSPAM::AnnounceEnd(const std::vector<TDelivery> &deliveries) {
  keptBack_ = wasAnnounced_ = true;
  if (BeforeEnd) BeforeEnd(deliveries);
  keptBack_ = false;
  owesVerdict_ = static_cast<bool>(BeforeEnd); // else nobody was told of the message
}

void TSPAM::Conclude(Verdict verdict) {
  if (std::exchange(owesVerdict_, false) && OnVerdict) OnVerdict(verdict);
}

void TSPAM::SendDatas(std::vector<TDelivery> &deliveries, const TBuiltMessage &message,
                      const std::optional<TReply> &data) {
  const TPeople people = Accepted(deliveries);
  const std::optional<TReply> refusal = WriteMessage(deliveries, message, data);
  // Without one the server has the message. Whatever happens now, only its refusal may lead to another try.
  const TReply reply = refusal ? *refusal : ReadVerdict();
  const bool taken = reply.Code / 100 == 2;
  if (taken || reply.Code / 100 == 4 || reply.Code / 100 == 5) lostAnswers_ = 0;
  if (taken) {
    Conclude(Verdict::Taken);
    ++goodMessages_;
    ++messagesHere_;
    failedInRow_ = PutOffInRow = 0;
    share_ *= 2;
    for (TDelivery *person : people) person->State = DeliveryState::Delivered;
    return;
  }
  if (reply.Code == ClosingSession) Refuse(AnswerTo::Message, reply);
  if (IsRefusal(reply.Code)) {
    LogEvent("---", "Send Datas Error.");
    if (!refusal) ++goodMessages_; // it has read all of it
    Conclude(Verdict::NotTaken);
    MessageFailed(people, StateAfter(reply.Code), reply.Words());
    return Reset();
  }
  Conclude(Verdict::Unknown);
  goodMessages_ = 0;
  for (TDelivery *person : people) person->State = DeliveryState::Unconfirmed;
  CloseSession();
  ++lostAnswers_;
}

/// One of several may be the reason: they get the message in smaller groups.
void TSPAM::MessageFailed(const TPeople &people, DeliveryState state, const std::string &reply) {
  const bool isPutOff = state == DeliveryState::Later && (saidLater_ || ReplyCode(reply) / 100 == 4);
  if (people.size() > 1) {
    for (TDelivery *person : people) person->State = DeliveryState::Waiting;
    share_ = people.size() / 2;
    return;
  }
  people.front()->State = state;
  people.front()->Reply = reply;
  lastRefusal_ = reply;
  if (!isPutOff) refusal_ = TServerAnswer(reply, AnswerTo::Message);
  if (isPutOff) ++PutOffInRow;
  else if (++failedInRow_ == MostFailedInRow) refusesAll_ = true;
}

/// Several of those who share a message were put off one after the other: it isn't about one of them.
void TSPAM::PutOffRest(std::vector<TDelivery> &deliveries) {
  for (TDelivery &delivery : deliveries) {
    if (!IsWaiting(delivery)) continue;
    delivery.State = DeliveryState::Later;
    delivery.Reply = lastRefusal_;
    ++PutOffInRow;
  }
}

/// The connection has ended, or nothing that came over it makes sense. Once that happens; when it happens twice on the
/// turn of the same people, it is about them.
void TSPAM::TakeBreak(std::vector<TDelivery> &deliveries, const std::string &error) {
  const TPeople accepted = Accepted(deliveries), turn = asked_ ? TPeople{asked_} : accepted;
  asked_ = nullptr;
  Conclude(Verdict::NotTaken);
  for (TDelivery *person : accepted) person->State = DeliveryState::Waiting;
  CloseSession();
  // One that has served before may have had its share: the next is tried at once.
  if ((messagesHere_ == 0 || wasAnnounced_) && ++failures_ == 1) failsSince_ = TLineSocket::TClock::now();
  if (!isTheirTurn_ || keptBack_ || stopping_) return;
  int breaks = 0;
  for (TDelivery *person : turn) breaks = std::max(breaks, ++person->Breaks);
  if (breaks < std::min(2, MaxTry)) return;
  MessageFailed(turn, DeliveryState::Later, error);
  failures_ = 0;
}

/// When it returns, all of the message has left, or it was refused before.
std::optional<TSPAM::TReply> TSPAM::WriteMessage(const std::vector<TDelivery> &deliveries, const TBuiltMessage &message,
                                                 const std::optional<TReply> &data) {
  const size_t size = message.Size() + 1;
  const auto progress = [&](size_t written) {
    try {
      OnProgress(static_cast<int>(std::min(written, size) * 100 / size));
    } catch (...) {
      // The last byte may have left: that must not look like a failure.
    }
  };
  try {
    if (const TReply reply = data ? *data : SendCommand("DATA"); reply.Code != GoAhead) {
      if (!IsRefusal(reply.Code)) Refuse(AnswerTo::Message, reply);
      return reply;
    }
    std::vector<std::string_view> pieces = message.MayHoldDots() ? StuffDots(message.Pieces()) : message.Pieces();
    const bool waitsForServer = goodMessages_ < GoodMessagesForTrust, endsApart = waitsForServer || BeforeEnd || AtEnd;
    if (!endsApart) pieces.push_back(EndOfMessage);
    if (!logFile_.empty()) LogEvent(">>>", message.Text());
    ExpectSilence();
    if (OnProgress) socket_.Write(pieces, progress);
    else socket_.Write(pieces);
    if (waitsForServer) {
      socket_.WaitUntilTaken(QuietTime);
      if (!socket_.IsQuiet()) { // it wants no more of it
        const TReply reply = ReadReply();
        if (!IsRefusal(reply.Code)) Refuse(AnswerTo::Message, reply);
        CloseSession();
        return reply;
      }
    }
    AnnounceEnd(deliveries);
    if (AtEnd) socket_.Write(EndOfMessage, AtEnd);
    else if (endsApart) socket_.Write(EndOfMessage);
  } catch (const ETovarelle &) {
    goodMessages_ = 0;
    LogEvent("---", "Send Datas Error.");
    throw;
  }
  if (OnProgress) progress(0);
  return std::nullopt;
}

/// A stop waits for the answer. Throws when the connection broke before the end of the message had left.
TSPAM::TReply TSPAM::ReadVerdict() {
  SetCommitted(true);
  TReply reply;
  std::string error;
  try {
    reply = ReadReply(std::max<std::chrono::seconds>(socket_.TimeOut, AnswerTimeOut));
  } catch (const std::exception &failure) {
    reply = {};
    error = failure.what();
  }
  SetCommitted(false);
  if (error.empty()) return reply;
  LogEvent("---", (socket_.HasLostEnd() ? "Send Datas Error: " : "Unconfirmed: ") + error);
  if (socket_.HasLostEnd()) throw ESocketError(error);
  return reply;
}

bool TSPAM::MayTryAgain() {
  if (failures_ < MaxTry) return true;
  return hasServed_ && isAway_ && TLineSocket::TClock::now() < failsSince_ + Patience;
}

/// False when the tries are over.
bool TSPAM::PauseBeforeTry() {
  if (!MayTryAgain()) return false;
  const auto longest = saidLater_ ? 4 * LongestPause : LongestPause; // it has asked for time
  auto pause = std::min(RetryPause, longest);
  for (int i = 1; i < failures_ && pause < longest; ++i) pause = std::min(4 * pause, longest);
  try {
    SetWaiting(failures_ > 0);
    if (failures_ > 1 && (hasServed_ || !lastWords_.empty()))
      TellAway(lastWords_.empty() ? LocFormat("qsSmtpAway", host_) : TellRetry(lastWords_, pause));
    if (failures_ > 0) socket_.Pause(pause);
  } catch (const ESocketError &) {
    return false;
  }
  return !stopping_;
}

void TSPAM::send(std::vector<TDelivery> &deliveries, const TBuiltMessage &message) {
  for (auto &delivery : deliveries) {
    delivery.State = IsSafeAddress(delivery.Address) ? DeliveryState::Waiting : DeliveryState::Refused;
    if (delivery.State == DeliveryState::Refused) delivery.Reply = Loc("qsSmtpBadAddress");
  }
  std::string lastError;
  MendAt place = MendAt::Nowhere;
  std::exception_ptr keptBackBy;
  bool isOver = false;
  keptBack_ = refusesAll_ = false;
  share_ = deliveries.size();
  const auto goesOn = [&] {
    return !isOver && !refusesAll_ && lostAnswers_ < MostLostAnswers &&
           std::any_of(deliveries.begin(), deliveries.end(), IsWaiting);
  };
  const int putOffBefore = PutOffInRow;
  for (failures_ = 0; goesOn() && PauseBeforeTry();) {
    try {
      SendToList(deliveries, message);
      failures_ = 0;
      if (PutOffInRow - putOffBefore >= MostFailedInRow) PutOffRest(deliveries);
    } catch (const std::exception &error) {
      lastError = error.what();
      place = hasServed_ && !dynamic_cast<const ESpamError *>(&error) ? MendAt::Nowhere : PlaceOfFailure(error);
      isAway_ = saidLater_ || dynamic_cast<const ESocketError *>(&error);
      if (keptBack_) keptBackBy = std::current_exception();
      isOver = keptBack_ || dynamic_cast<const EFinalRefusal *>(&error);
      TakeBreak(deliveries, lastError);
    }
  }
  if (refusesAll_) lastError = Told(*refusal_), place = PlaceOf(*refusal_);
  if (lostAnswers_ >= MostLostAnswers) lastError = Loc("qsSmtpAnswersLost");
  else if (!isOver && !refusesAll_ && !goesOn()) return;
  failedInRow_ = lostAnswers_ = 0; // the person may begin another session
  // What a stop left undone isn't a failure of the address.
  if (stopping_) throw EAbort();
  for (auto &delivery : deliveries)
    if (IsWaiting(delivery)) delivery.State = DeliveryState::Failed;
  LogEvent("---", "Send Error : " + lastError);
  if (keptBackBy) std::rethrow_exception(keptBackBy);
  if (isOver) throw EFinalRefusal(lastError, place);
  if (refusesAll_ && refusal_->MayBeOfProvider()) throw ERefusedInRow(lastError, place);
  throw ESpamError(lastError, place);
}

int TSPAM::AskRelay(std::string_view what, const std::function<int()> &ask) {
  try {
    if (IsSimulation()) return 500;
    EnsureSession();
    return isRelay_ ? ask() : 500;
  } catch (const ETovarelle &error) {
    LogEvent("---", std::string(what) + " Error : " + error.what());
    if (dynamic_cast<const ESpamError *>(&error)) throw;
    throw ESpamError(error.what());
  }
}

int TSPAM::CheckDrovanta() {
  return AskRelay("CheckDrovanta", [this] { return SendCommand("DROVANTA").Code; });
}

int TSPAM::CheckDrovantaTracking(const std::string &webRoot, const std::string &hitUrl, const std::string &usbUrl,
                                 const std::string &hitVersion, const std::string &usbVersion) {
  return AskRelay("CheckDrovantaTracking", [&] {
    if (const int code = SendCommand("TRK_DROVANTA").Code; code != 250) return code;
    const std::string commands[] = {"TRK_WWWROOT " + webRoot, "TRK_HITURL " + hitUrl, "TRK_USBURL " + usbUrl,
                                    "TRK_HITLINKVERSION " + hitVersion, "TRK_USBLINKVERSION " + usbVersion};
    for (int i = 0; i < 5; ++i)
      if (SendCommand(commands[i]).Code != 250) return -1 - i;
    SendCommand("TRK_LANGUAGE " + LowerText(InterfaceLanguage()));
    return 250;
  });
}

/// While the server judges a message, a stop waits.
void TSPAM::SetCommitted(bool committed) {
  const std::lock_guard lock(stopMutex_);
  committed_ = committed;
  committedSince_ = TLineSocket::TClock::now();
  if (!stopping_) return;
  if (committed) socket_.Resume();
  else socket_.Interrupt();
}

void TSPAM::SetWaiting(bool isWaiting) {
  const std::lock_guard lock(stopMutex_);
  isWaiting_ = isWaiting;
  if (!isWaiting || !mayNotWait_) return;
  stopping_ = true;
  socket_.Interrupt();
}

void TSPAM::StopWaiting() {
  const std::lock_guard lock(stopMutex_);
  mayNotWait_ = true;
  if (!isWaiting_) return;
  stopping_ = true;
  socket_.Interrupt();
}

void TSPAM::Interrupt() {
  const std::lock_guard lock(stopMutex_);
  stopping_ = true;
  if (!committed_ || TLineSocket::TClock::now() > committedSince_ + StoppedAnswerTime) socket_.Interrupt();
}
