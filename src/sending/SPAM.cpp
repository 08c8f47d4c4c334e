#include "sending/SPAM.h"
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
constexpr int MostPrompts = 10;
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
  extensions_.clear();
  size_t size = 0;
  for (bool first = true, more = true; more; first = false) {
    reply.Text = socket_.ReadLine(end);
    size += reply.Text.size() + 1;
    if (size > LongestReply) Refuse("qsSmtpOpenError", {});
    const int code = CodeOf(reply.Text);
    if (first) reply.Code = code;
    if (reply.Text.size() > 4) extensions_.push_back(UpperText(reply.Text.substr(4)));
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

bool TSPAM::Greet() {
  const std::string self = GetHostName();
  return SendCommand("EHLO " + (self.empty() ? host_ : self)).Code == 250 || SendCommand("EHLO").Code == 250;
}

void TSPAM::Encrypt() {
  try {
    socket_.StartTls(host_);
  } catch (const ECertificateError &error) {
    LogEvent("---", error.what());
    throw ELoginError(error.what());
  }
}

void TSPAM::SecureSession() {
  const bool offered = std::find(extensions_.begin(), extensions_.end(), "STARTTLS") != extensions_.end();
  if (socket_.IsEncrypted() || !offered) return;
  if (const TReply reply = SendCommand("STARTTLS"); reply.Code != 220) Refuse("qsSmtpOpenError", reply);
  Encrypt();
  if (!Greet()) Refuse("qsSmtpOpenError", {});
}

void TSPAM::Authenticate() {
  TReply reply = SendCommand("AUTH LOGIN");
  for (int prompts = 0; reply.Code == 334 && prompts < MostPrompts; ++prompts) {
    std::string prompt;
    if (reply.Text.size() >= 5) StrUnBase64(std::string_view(reply.Text).substr(4), prompt);
    if (EqualNoCase(prompt, "username:")) reply = SendCommand(Base64Of(setup_.UserName), "XXXXXX");
    else if (EqualNoCase(prompt, "password:")) reply = SendCommand(Base64Of(setup_.Password), "XXXXXX");
    else reply = ReadReply();
  }
  if (reply.Code / 100 == 5) Refuse<ELoginError>("qsSmtpAuthError", reply);
  if (reply.Code / 100 != 2) Refuse("qsSmtpAuthError", reply);
}

void TSPAM::OpenSession() {
  if (IsSimulation()) return;
  socket_.Connect(host_, port_);
  if (port_ == TlsPort) Encrypt();
  const TReply greeting = ReadReply();
  isRelay_ = greeting.Text.find(RelayGreeting) != std::string::npos;
  if (greeting.Code != 220) Refuse("qsSmtpOpenError", greeting);
  if (setup_.Authentification && Greet()) {
    SecureSession();
    return Authenticate();
  }
  const std::string self = GetHostName();
  TReply reply = SendCommand("HELO " + (self.empty() ? host_ : self));
  if (reply.Code != 250) reply = SendCommand("HELO");
  if (reply.Code != 250) Refuse("qsSmtpOpenError", reply);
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

void TSPAM::SendDatas(std::vector<TDelivery> &deliveries, const TBuiltMessage &message) {
  const auto change = [&](DeliveryState from, DeliveryState to) {
    for (auto &delivery : deliveries)
      if (delivery.State == from) delivery.State = to;
  };
  WriteMessage(message);
  // The server has the message. Whatever happens now, only its refusal may lead to another try.
  change(DeliveryState::Accepted, DeliveryState::Unconfirmed);
  const TReply reply = ReadVerdict();
  if (reply.Code / 100 == 2) return change(DeliveryState::Unconfirmed, DeliveryState::Delivered);
  if (!IsRefusal(reply.Code)) return CloseSession();
  change(DeliveryState::Unconfirmed, DeliveryState::Waiting);
  LogEvent("---", "Send Datas Error.");
  Refuse("qsSmtpError", reply);
}

void TSPAM::WriteMessage(const TBuiltMessage &message) {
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
    pieces.push_back("\r\n.\r\n");
    if (!logFile_.empty()) LogEvent(">>>", message.Text());
    ExpectSilence();
    if (OnProgress) socket_.Write(pieces, progress);
    else socket_.Write(pieces);
  } catch (const ETovarelle &) {
    LogEvent("---", "Send Datas Error.");
    throw;
  }
  if (OnProgress) progress(0);
}

/// A stop waits for the answer.
TSPAM::TReply TSPAM::ReadVerdict() {
  SetCommitted(true);
  TReply reply;
  try {
    reply = ReadReply(std::max<std::chrono::seconds>(socket_.TimeOut, AnswerTimeOut));
  } catch (const std::exception &error) {
    reply = {};
    LogEvent("---", "Unconfirmed: " + std::string(error.what()));
  }
  SetCommitted(false);
  return reply;
}

void TSPAM::send(std::vector<TDelivery> &deliveries, const TBuiltMessage &message) {
  for (auto &delivery : deliveries) {
    delivery.State = IsSafeAddress(delivery.Address) ? DeliveryState::Waiting : DeliveryState::Refused;
    if (delivery.State == DeliveryState::Refused) delivery.Reply = Loc("qsSmtpBadAddress");
  }
  std::string lastError;
  bool refused = false;
  for (int tries = 0; tries < MaxTry && !stopping_ && !refused; ++tries) {
    try {
      return SendToList(deliveries, message);
    } catch (const std::exception &error) {
      lastError = error.what();
      refused = dynamic_cast<const ELoginError *>(&error);
      for (auto &delivery : deliveries)
        if (delivery.State == DeliveryState::Accepted) delivery.State = DeliveryState::Waiting;
      CloseSession();
    }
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
