#include "sending/smtp/SPAM.h"
#include "engine/blocks/BlockDecode.h"
#include "shared/Charsets.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Machine.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>
#include <fstream>

namespace {

constexpr int TlsPort = 465; // encrypted from the first byte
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

/// -1 for what is no reply.
int CodeOf(std::string_view line) {
  int code = -1;
  const bool hasCode = line.size() >= 3 && std::from_chars(line.data(), line.data() + 3, code).ptr == line.data() + 3;
  return hasCode && code >= 100 ? code : -1;
}

constexpr int ClosingSession = 421;
bool IsRefusal(int code) { return code >= 400 && code < 600; }

/// A name that the person's own network gives. Any other could lead anywhere on a strange one.
bool IsLocalName(std::string_view host) {
  constexpr std::string_view endings[] = {".local",    ".lan",  ".home.arpa", ".internal", ".localdomain",
                                          ".intranet", ".corp", ".home",      ".private"};
  const bool isNumber =
      host.find(':') != std::string_view::npos || host.find_first_not_of("0123456789.") == std::string_view::npos;
  return isNumber || host.find('.') == std::string_view::npos ||
         std::any_of(std::begin(endings), std::end(endings),
                     [host = LowerText(host)](std::string_view ending) { return host.ends_with(ending); });
}

} // namespace

TSPAM::TSPAM(const TSmtpSetup &setup, std::string logFile)
    : setup_(setup), logFile_(std::move(logFile)), host_(setup.Server), port_(setup.Port > 0 ? setup.Port : 25) {
  // A port behind the server's name wins.
  if (const size_t colon = host_.find(':'); colon != std::string::npos && colon == host_.rfind(':')) {
    const int64_t port = converttoint(std::string_view(host_).substr(colon + 1));
    if (port > 0 && port < 65536) port_ = static_cast<int>(port);
    host_.resize(colon);
  }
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
  std::ofstream(logFile_, std::ios::app | std::ios::binary) << line << "\r\n";
}

void TSPAM::LogEvent(std::string_view kind, std::string_view text) {
  if (!logFile_.empty())
    LogTo("[" + InterfaceDateTime(TDateTime::Now()) + "] " + std::string(kind) + " : " + std::string(text));
}

void TSPAM::StartLog() {
  if (logFile_.empty() || IsSimulation()) return;
  std::ofstream(logFile_, std::ios::trunc | std::ios::binary) << InterfaceDateTime(TDateTime::Now()) << "\r\n";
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
    if (size > LongestReply) Refuse("qsSmtpOpenError", {});
    const int code = CodeOf(reply.Text);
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
  if (!socket_.IsQuiet()) Refuse("qsSmtpError", ReadReply());
}

TSPAM::TReply TSPAM::SendCommand(std::string_view command, std::string_view logged) {
  if (std::any_of(command.begin(), command.end(), IsControl)) throw ESpamError(Loc("qsSmtpBadAddress"));
  ExpectSilence();
  LogEvent(">>>", logged.empty() ? command : logged);
  const std::string_view line[] = {command, "\r\n"};
  socket_.Write(line);
  return ReadReply();
}

template <class TError> void TSPAM::Refuse(std::string_view key, const TReply &reply) {
  const std::string text = Loc(key) + (reply.Text.empty() ? "" : "\r\n" + reply.Text);
  LogEvent("---", text);
  CloseSession();
  throw TError(text);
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
  Refuse("qsSmtpOpenError", reply);
}

/// The server's line "AUTH LOGIN PLAIN" offers the extension "AUTH" with the value "PLAIN"; some write "AUTH=PLAIN".
bool TSPAM::Offers(std::string_view extension, std::string_view value) const {
  return std::any_of(offer_.begin(), offer_.end(), [&](const auto &line) {
    const auto words = ParseTokens(line, " =");
    return !words.empty() && words[0] == extension &&
           (value.empty() || std::find(words.begin() + 1, words.end(), value) != words.end());
  });
}

/// Without a login there is nothing to protect from a false server: a certificate that nobody vouches for is still
/// better than none.
void TSPAM::Encrypt() {
  try {
    socket_.StartTls(host_, !setup_.Authentification);
  } catch (const ECertificateError &error) {
    LogEvent("---", error.what());
    throw ELoginError(error.what());
  }
}

void TSPAM::SecureSession() {
  if (socket_.IsEncrypted() || encryptionFails_ || !Offers("STARTTLS")) return;
  if (const TReply reply = SendCommand("STARTTLS"); reply.Code != 220) {
    if (setup_.Authentification) Refuse("qsSmtpOpenError", reply);
    return;
  }
  try {
    Encrypt();
  } catch (const ESocketError &error) {
    if (setup_.Authentification || stopping_) throw;
    LogEvent("---", error.what());
    encryptionFails_ = true;
    return OpenSession();
  }
  Greet();
}

void TSPAM::CheckLoginIsPrivate() {
  if (socket_.IsEncrypted() || socket_.IsPeerLocal() || (socket_.IsPeerPrivate() && IsLocalName(host_))) return;
  const std::string text = LocFormat("qsSmtpLoginUnencrypted", host_);
  LogEvent("---", text);
  CloseSession();
  throw ELoginError(text);
}

void TSPAM::Authenticate() {
  CheckLoginIsPrivate();
  TReply reply;
  if (Offers("AUTH", "PLAIN") && !Offers("AUTH", "LOGIN")) {
    const std::string login = Base64Of('\0' + setup_.UserName + '\0' + setup_.Password);
    reply = SendCommand("AUTH PLAIN " + login, "AUTH PLAIN XXXXXX");
    if (reply.Code == 334) reply = SendCommand(login, "XXXXXX");
  } else {
    reply = LogInByPrompts();
  }
  if (reply.Code / 100 == 5) Refuse<ELoginError>("qsSmtpAuthError", reply);
  if (reply.Code / 100 != 2) Refuse("qsSmtpAuthError", reply);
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

void TSPAM::OpenSession() {
  if (IsSimulation()) return;
  socket_.Connect(host_, port_);
  if (port_ == TlsPort) Encrypt();
  const TReply greeting = ReadReply();
  isRelay_ = greeting.Text.find(RelayGreeting) != std::string::npos;
  if (greeting.Code != 220) Refuse("qsSmtpOpenError", greeting);
  Greet();
  SecureSession();
  if (setup_.Authentification && knowsLogin_) Authenticate();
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

/// A server may have closed the session since the last message.
void TSPAM::EnsureSession() {
  if (socket_.IsQuiet()) return;
  CloseSession();
  OpenSession();
}

void TSPAM::SendToList(std::vector<TDelivery> &deliveries, const TBuiltMessage &message) {
  const auto waiting = [](const TDelivery &delivery) { return delivery.State == DeliveryState::Waiting; };
  if (std::none_of(deliveries.begin(), deliveries.end(), waiting)) return;
  if (IsSimulation()) {
    for (auto &delivery : deliveries) delivery.State = DeliveryState::Accepted;
    AnnounceEnd(deliveries);
    if (AtEnd) AtEnd();
    for (auto &delivery : deliveries) delivery.State = DeliveryState::Delivered;
    return;
  }
  EnsureSession();
  const std::string from = setup_.Sender.empty() ? "MAIL" : "MAIL FROM:<" + setup_.Sender + ">";
  if (const TReply reply = SendCommand(from); reply.Code != 250) Refuse("qsSmtpError", reply);
  bool accepted = false;
  for (auto &delivery : deliveries) {
    if (delivery.State != DeliveryState::Waiting) continue;
    const TReply reply = SendCommand("RCPT TO:<" + delivery.Address + ">");
    const bool known = reply.Code == 250 || reply.Code == 251;
    if (!known && (!IsRefusal(reply.Code) || reply.Code == ClosingSession)) Refuse("qsSmtpError", reply);
    delivery.State = known                   ? DeliveryState::Accepted
                     : reply.Code / 100 == 4 ? DeliveryState::Later
                                             : DeliveryState::Refused;
    if (!known) delivery.Reply = reply.Text;
    accepted |= known;
  }
  if (accepted) SendDatas(deliveries, message);
  else SendCommand("RSET");
}

void TSPAM::AnnounceEnd(const std::vector<TDelivery> &deliveries) {
  keptBack_ = true;
  if (BeforeEnd) BeforeEnd(deliveries);
  keptBack_ = false;
}

void TSPAM::SendDatas(std::vector<TDelivery> &deliveries, const TBuiltMessage &message) {
  const auto change = [&](DeliveryState to) {
    for (auto &delivery : deliveries)
      if (delivery.State == DeliveryState::Accepted) delivery.State = to;
  };
  WriteMessage(deliveries, message);
  // The server has the message. Whatever happens now, only its refusal may lead to another try.
  const TReply reply = ReadVerdict();
  const bool taken = reply.Code / 100 == 2;
  if (taken || IsRefusal(reply.Code)) lostAnswers_ = 0;
  if (taken) {
    ++goodMessages_;
    return change(DeliveryState::Delivered);
  }
  goodMessages_ = 0;
  if (IsRefusal(reply.Code)) {
    LogEvent("---", "Send Datas Error.");
    Refuse("qsSmtpError", reply);
  }
  change(DeliveryState::Unconfirmed);
  CloseSession();
  ++lostAnswers_;
}

/// When it returns, all of the message has left.
void TSPAM::WriteMessage(const std::vector<TDelivery> &deliveries, const TBuiltMessage &message) {
  const size_t size = message.Size() + 1;
  const auto progress = [&](size_t written) {
    try {
      OnProgress(static_cast<int>(std::min(written, size) * 100 / size));
    } catch (...) {
      // The last byte may have left: that must not look like a failure.
    }
  };
  try {
    if (const TReply reply = SendCommand("DATA"); reply.Code != 354) Refuse("qsSmtpError", reply);
    std::vector<std::string_view> pieces = message.MayHoldDots() ? StuffDots(message.Pieces()) : message.Pieces();
    const bool waitsForServer = goodMessages_ < GoodMessagesForTrust, endsApart = waitsForServer || BeforeEnd || AtEnd;
    if (!endsApart) pieces.push_back(EndOfMessage);
    if (!logFile_.empty()) LogEvent(">>>", message.Text());
    ExpectSilence();
    if (OnProgress) socket_.Write(pieces, progress);
    else socket_.Write(pieces);
    if (waitsForServer) {
      socket_.WaitUntilTaken(QuietTime);
      ExpectSilence();
    }
    AnnounceEnd(deliveries);
    if (AtEnd) socket_.Write(EndOfMessage, AtEnd);
    else if (endsApart) socket_.Write(EndOfMessage);
  } catch (const ETovarelle &) {
    LogEvent("---", "Send Datas Error.");
    throw;
  }
  if (OnProgress) progress(0);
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

/// False when the tries are over.
bool TSPAM::PauseBeforeTry(int tries) {
  if (tries >= MaxTry) return false;
  auto pause = RetryPause;
  for (int i = 1; i < tries; ++i) pause *= 4;
  try {
    if (tries > 0) socket_.Pause(pause);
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
  bool refused = false, sent = false;
  keptBack_ = false;
  for (int tries = 0; !refused && !keptBack_ && !sent && PauseBeforeTry(tries); ++tries) {
    try {
      SendToList(deliveries, message);
      sent = true;
    } catch (const std::exception &error) {
      lastError = error.what();
      refused = dynamic_cast<const ELoginError *>(&error);
      goodMessages_ = 0;
      for (auto &delivery : deliveries)
        if (delivery.State == DeliveryState::Accepted) delivery.State = DeliveryState::Waiting;
      CloseSession();
    }
  }
  if (sent) {
    if (lostAnswers_ < MostLostAnswers) return;
    lostAnswers_ = 0; // the person may begin another session
    throw ESpamError(Loc("qsSmtpAnswersLost"));
  }
  // What a stop left undone isn't a failure of the address.
  if (stopping_) throw EAbort();
  for (auto &delivery : deliveries)
    if (delivery.State == DeliveryState::Waiting) delivery.State = DeliveryState::Failed;
  LogEvent("---", "Send Error : " + lastError);
  if (refused) throw ELoginError(lastError);
  throw ESpamError(lastError);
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
  if (!stopping_) return;
  if (committed) socket_.Resume();
  else socket_.Interrupt();
}

void TSPAM::Interrupt() {
  const std::lock_guard lock(stopMutex_);
  stopping_ = true;
  if (!committed_) socket_.Interrupt();
}

void TSPAM::Resume() {
  const std::lock_guard lock(stopMutex_);
  stopping_ = false;
  socket_.Resume();
}
