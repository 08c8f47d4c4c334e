// A mail server on loopback that keeps what it takes. Tests give it their own answers to addresses and messages.
#pragma once
#include "support/ScriptedServer.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

class TMailServer {
public:
  struct TMail {
    std::vector<std::string> Recipients;
    std::string Text;
  };

  /// Empty answers mean yes. After "421..." the server hangs up, without a word for "-". "+": it has taken the message, and
  /// hangs up without a word.
  std::function<std::string(const std::string &login)> OnLogin; // in base64, as it comes; without it nobody logs in
  std::function<std::string(const std::string &address)> OnRecipient;
  std::function<std::string(const TMail &mail)> OnData;
  std::function<std::string(const TMail &mail)> OnMessage;
  bool TakesCommandsAhead = true;
  std::chrono::milliseconds Distance{0}; // how long everything takes to come here
  std::atomic<int> Flights = 0;          // how often something came
  int IdleSeconds = 0;                   // it hangs up on whoever says nothing for so long

  /// Without a port it takes a free one.
  explicit TMailServer(int port = 0)
      : server_([this](TScriptedServer::TConnection &connection, int) { Serve(connection); }, port) {}
  int Port() const { return server_.Port(); }
  std::vector<TMail> Mails() const {
    const std::lock_guard lock(mutex_);
    return mails_;
  }
  /// Everybody who got a message, sorted; somebody who got two stands there twice.
  std::vector<std::string> Reached() const {
    std::vector<std::string> all;
    for (const TMail &mail : Mails()) all.insert(all.end(), mail.Recipients.begin(), mail.Recipients.end());
    std::sort(all.begin(), all.end());
    return all;
  }

private:
  void Serve(TScriptedServer::TConnection &connection) {
    const timeval idle{.tv_sec = IdleSeconds, .tv_usec = 0};
    setsockopt(connection.Handle(), SOL_SOCKET, SO_RCVTIMEO, &idle, sizeof idle);
    connection.Distance = Distance;
    connection.Write("220 test\r\n");
    TMail mail;
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      Flights = connection.Flights;
      if (line.starts_with("RCPT TO:<")) {
        const std::string address = line.substr(9, line.find('>') - 9);
        const std::string refusal = OnRecipient ? OnRecipient(address) : "";
        if (refusal.empty()) mail.Recipients.push_back(address);
        if (!Answer(connection, refusal.empty() ? "250 ok" : refusal)) return;
      } else if (line.starts_with("EHLO") && TakesCommandsAhead) {
        connection.Write(OnLogin ? "250-test\r\n250-AUTH PLAIN\r\n250 PIPELINING\r\n"
                                 : "250-test\r\n250 PIPELINING\r\n");
      } else if (line.starts_with("AUTH PLAIN ") && OnLogin) {
        const std::string refusal = OnLogin(line.substr(11, line.size() - 13));
        if (!Answer(connection, refusal.empty() ? "235 welcome" : refusal)) return;
      } else if (line.starts_with("DATA") && mail.Recipients.empty()) {
        connection.Write("503 for whom?\r\n");
      } else if (line.starts_with("DATA")) {
        if (const std::string refusal = OnData ? OnData(mail) : ""; !refusal.empty()) {
          if (!Answer(connection, refusal)) return;
          continue;
        }
        connection.Write("354 go\r\n");
        mail.Text.clear();
        for (line = connection.ReadLine(); !line.empty() && line != ".\r\n"; line = connection.ReadLine())
          mail.Text += line;
        if (line.empty()) return;
        const std::string answer = OnMessage ? OnMessage(mail) : "";
        if (answer.empty() || answer == "+") Keep(mail);
        mail = {};
        if (!Answer(connection, answer.empty() ? "250 taken" : answer)) return;
      } else if (line.starts_with("QUIT")) {
        connection.Write("221 bye\r\n");
        return;
      } else {
        if (line.starts_with("MAIL") || line.starts_with("RSET")) mail = {};
        connection.Write("250 ok\r\n");
      }
    }
  }
  static bool Answer(TScriptedServer::TConnection &connection, const std::string &reply) {
    return reply != "-" && reply != "+" && connection.Write(reply + "\r\n") && !reply.starts_with("421");
  }
  void Keep(const TMail &mail) {
    const std::lock_guard lock(mutex_);
    mails_.push_back(mail);
  }

  mutable std::mutex mutex_;
  std::vector<TMail> mails_;
  TScriptedServer server_;
};
