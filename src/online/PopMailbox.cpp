#include "online/PopMailbox.h"
#include "online/Transfer.h"
#include "online/Unencrypted.h"
#include "shared/Loc.h"
#include "shared/OwnNetwork.h"
#include "shared/Strings.h"
#include <algorithm>
#include <chrono>
#include <sstream>

struct TPopMailbox::TSession {
  static constexpr std::string_view Refusal = "-ERR";

  TSession(const TPopSetup &setup, std::stop_token stopped)
      : stop(std::move(stopped)), silence(setup.TimeOut), host(setup.Host), port(static_cast<unsigned>(setup.Port)),
        mayBeUnencrypted(setup.MayBeUnencrypted), isChecked(!setup.Apop) {
    BeginEncrypted(setup.Port == 995);
    transfer.Set(CURLOPT_PROTOCOLS_STR, "pop3,pop3s");
    transfer.Set(CURLOPT_PROXY, "");
    transfer.Set(CURLOPT_USE_SSL, static_cast<long>(CURLUSESSL_TRY));
    if (isChecked) SetEncryption(transfer, Encryption::Checked);
    if (setup.Apop) {
      transfer.Set(CURLOPT_LOGIN_OPTIONS, "AUTH=+APOP");
      GiveLogin(setup);
    }
    transfer.Set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(setup.TimeOut));
    transfer.Set(CURLOPT_MAXAGE_CONN, 3600L);
    transfer.OnHeader = [this](std::string_view line) {
      transfer.LongestPause = {};
      if (!connected && !line.starts_with('+') && !line.starts_with('-')) // a server for IMAP, say
        throw ETovarelle(LocFormat("qsPopOtherServer", port, host));
      if (reply.empty() && !connected && onConnected) onConnected();
      connected = true;
      if (!reply.starts_with(Refusal)) reply = TrimView(line); // libcurl then says goodbye, which is answered, too
    };
  }

  void BeginEncrypted(bool encrypted) {
    beginsEncrypted = encrypted;
    transfer.SetUrl((encrypted ? "pop3s://" : "pop3://") + host + ":" + std::to_string(port) + "/");
  }

  CURLcode Exchange() { return transfer.Run(stop, {silence, silence}, &connections); }

  /// Port 995 is encrypted from the first byte, and everywhere else the server speaks first. Who says nothing there waits for
  /// encryption, most likely.
  CURLcode Begin() {
    constexpr std::chrono::milliseconds longestGreeting(3000);
    if (connected || beginsEncrypted || silence <= longestGreeting) return Exchange(); // no time to try both
    transfer.LongestPause = longestGreeting;
    const CURLcode result = Exchange();
    transfer.LongestPause = {};
    if (result != CURLE_OPERATION_TIMEDOUT || connected || stop.stop_requested()) return result;
    if (transfer.Info<curl_off_t>(CURLINFO_CONNECT_TIME_T) > 0) {
      BeginEncrypted(true);
      if (const CURLcode encrypted = Exchange(); encrypted != CURLE_SSL_CONNECT_ERROR) return encrypted;
      BeginEncrypted(false);
    }
    return Exchange(); // it was only slow
  }

  void GiveLogin(const TPopSetup &setup) {
    transfer.Set(CURLOPT_USERNAME, setup.UserName);
    transfer.Set(CURLOPT_PASSWORD, setup.Password);
  }

  /// libcurl would take APOP wherever a greeting offers it, also with servers that no longer know how. Without a login
  /// it leaves that to us.
  void LogIn(const TPopSetup &setup) {
    if (setup.Apop) return;
    if ((setup.UserName + setup.Password).find_first_of("\r\n") != std::string::npos)
      throw ETovarelle(NetErrorText(CURLE_LOGIN_DENIED));
    try {
      Run("USER " + setup.UserName);
    } catch (const ETovarelle &) {
      if (!reply.starts_with(Refusal)) throw;
      GiveLogin(setup); // some servers have other ways only, and libcurl knows them
      connected = false;
      return;
    }
    Run("PASS " + setup.Password);
  }

  /// Runs one command; `answer` takes what follows the server's reply, if any is to follow.
  void Run(const std::string &command, std::function<void(std::string_view)> answer = {}) {
    const bool first = !connected;
    reply.clear();
    transfer.Set(CURLOPT_CUSTOMREQUEST, Replace(command, "%", "%25")); // libcurl reads it as a part of an address
    transfer.Set(CURLOPT_NOBODY, answer ? 0L : 1L);
    transfer.OnData = std::move(answer);
    CURLcode result = Begin();
    // Then the server has heard nothing of the login yet.
    if (const Encryption next = EncryptionAfter(result); next != Encryption::Checked && isChecked) {
      reply.clear();
      if (!IsInOwnNetwork(host, transfer.TextInfo(CURLINFO_PRIMARY_IP)) && !(mayBeUnencrypted && mayBeUnencrypted()))
        throw ETovarelle(LocFormat("qsLoginNotEncrypted", host));
      SetEncryption(transfer, next);
      result = Exchange();
    }
    if (stop.stop_requested() && result != CURLE_OK) throw EAbort();
    if (!reply.starts_with(Refusal) &&
        (result == CURLE_OPERATION_TIMEDOUT || result == CURLE_COULDNT_CONNECT || result == CURLE_COULDNT_RESOLVE_HOST))
      throw EMailboxSilent(SilenceText(result));
    if (result != CURLE_OK) throw ETovarelle(ErrorText(result));
    // In another session the numbers belong to other messages.
    if (!first && transfer.Info<long>(CURLINFO_NUM_CONNECTS) > 0) {
      Forget();
      throw ETovarelle(NetErrorText(CURLE_RECV_ERROR));
    }
  }

  /// Takes back what was marked in a session that isn't ours.
  void Forget() {
    transfer.Set(CURLOPT_CUSTOMREQUEST, "RSET");
    transfer.Set(CURLOPT_NOBODY, 1L);
    Exchange();
  }

  std::string ErrorText(CURLcode result) const {
    if (!reply.starts_with(Refusal)) return NetErrorText(result);
    const std::string words = Trim(std::string_view(reply).substr(Refusal.size()));
    if (words.empty()) return NetErrorText(result);
    // Other marks tell of a mailbox that is in use, or of a server that has troubles of its own.
    constexpr std::string_view wrongLogin = "[AUTH]";
    if (!isLoggedIn && (!words.starts_with('[') || words.starts_with(wrongLogin)))
      return LocFormat("qsPopLoginRefused", host, TrimRightChars(Trim(Replace(words, wrongLogin, "")), "."));
    return words;
  }

  std::string SilenceText(CURLcode result) const {
    if (connected) return NetErrorText(result);
    return result == CURLE_COULDNT_RESOLVE_HOST ? LocFormat("qsPopUnknownServer", host)
                                                : LocFormat("qsPopNoConnection", host, port);
  }

  std::stop_token stop;
  std::chrono::milliseconds silence;
  const std::string host;
  const unsigned port;
  const std::function<bool()> mayBeUnencrypted;
  const bool isChecked; // the login needs the encryption that a server offers
  std::function<void()> onConnected;
  bool beginsEncrypted = false, connected = false, isLoggedIn = false;
  std::string reply; // the server's last line
  TOpenConnections connections;
  TTransfer transfer;
};

TPopMailbox::TPopMailbox(const TPopSetup &setup, std::stop_token stop)
    : setup_(setup), session_(std::make_unique<TSession>(setup, std::move(stop))) {}

TPopMailbox::~TPopMailbox() = default;

int TPopMailbox::Connect() {
  session_->onConnected = OnConnected;
  session_->LogIn(setup_);
  session_->Run("STAT");
  session_->isLoggedIn = true;
  std::istringstream reply(session_->reply);
  std::string ok;
  int count = 0;
  reply >> ok >> count;
  return std::max(count, 0);
}

std::vector<TPopMailbox::TMessage> TPopMailbox::Names() {
  constexpr size_t limit = 32 << 20, longest = 70; // as the protocol has it
  struct TEndless {};
  std::string list;
  bool hasNames = true;
  try {
    session_->Run("UIDL", [&](std::string_view bytes) {
      if (list.size() + bytes.size() > limit) throw TEndless();
      list += bytes;
    });
  } catch (const TEndless &) {
    hasNames = false;
  } catch (const ETovarelle &) {
    if (!session_->reply.starts_with(TSession::Refusal)) throw;
    hasNames = false;
  }
  if (!hasNames) { // and the session has ended
    session_->connected = false;
    Connect();
    return {};
  }
  std::istringstream lines(list);
  std::vector<TMessage> messages;
  for (TMessage message; lines >> message.Number >> message.Name;)
    if (message.Number > 0 && message.Name.size() <= longest) messages.push_back(message);
  std::ranges::sort(messages, {}, &TMessage::Number);
  return messages;
}

std::string TPopMailbox::Retrieve(int number, size_t limit) {
  std::string message;
  session_->Run("RETR " + std::to_string(number), [&](std::string_view bytes) {
    message.append(bytes.substr(0, std::min(bytes.size(), limit - message.size())));
  });
  return message;
}

void TPopMailbox::Delete(int number) { session_->Run("DELE " + std::to_string(number)); }

void TPopMailbox::Quit() {
  // The connection is of no more use: else libcurl would say goodbye again.
  session_->transfer.Set(CURLOPT_FORBID_REUSE, 1L);
  session_->Run("QUIT");
}
