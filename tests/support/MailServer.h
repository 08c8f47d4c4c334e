// A mail server on loopback that keeps what it takes. Tests give it their own answers to addresses and messages.
#pragma once
#include "support/ScriptedServer.h"
#include <algorithm>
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

  /// Empty answers mean yes.
  std::function<std::string(const std::string &address)> OnRecipient;
  std::function<std::string(const TMail &mail)> OnMessage;
  int IdleSeconds = 0; // it hangs up on whoever says nothing for so long

  TMailServer() : server_([this](TScriptedServer::TConnection &connection, int) { Serve(connection); }) {}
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
    connection.Write("220 test\r\n");
    TMail mail;
    for (std::string line = connection.ReadLine(); !line.empty(); line = connection.ReadLine()) {
      if (line.starts_with("RCPT TO:<")) {
        const std::string address = line.substr(9, line.find('>') - 9);
        const std::string refusal = OnRecipient ? OnRecipient(address) : "";
        if (refusal.empty()) mail.Recipients.push_back(address);
        connection.Write(refusal.empty() ? "250 ok\r\n" : refusal + "\r\n");
      } else if (line.starts_with("DATA")) {
        connection.Write("354 go\r\n");
        mail.Text.clear();
        for (line = connection.ReadLine(); !line.empty() && line != ".\r\n"; line = connection.ReadLine())
          mail.Text += line;
        if (line.empty()) return;
        const std::string answer = OnMessage ? OnMessage(mail) : "";
        if (answer.empty()) Keep(mail);
        mail = {};
        connection.Write(answer.empty() ? "250 taken\r\n" : answer + "\r\n");
      } else if (line.starts_with("QUIT")) {
        connection.Write("221 bye\r\n");
        return;
      } else {
        if (line.starts_with("MAIL") || line.starts_with("RSET")) mail = {};
        connection.Write("250 ok\r\n");
      }
    }
  }
  void Keep(const TMail &mail) {
    const std::lock_guard lock(mutex_);
    mails_.push_back(mail);
  }

  mutable std::mutex mutex_;
  std::vector<TMail> mails_;
  TScriptedServer server_;
};
