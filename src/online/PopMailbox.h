// A POP3 mailbox, for workers: messages are fetched by number, and those marked as deleted go when the session ends
// with Quit. Without it, whatever happens, all of them stay.
//
//   TPopMailbox mailbox(setup, job.Stop());
//   const int count = mailbox.Connect();
#pragma once
#include "base/Errors.h"
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <vector>

struct TPopSetup {
  std::string Host = {}, UserName = {}, Password = {};
  int TimeOut = 15000; // milliseconds in which nothing moves
  int Port = 110;      // 995 is encrypted from the start; others as the server has it
  bool Apop = false;   // log in with APOP and nothing else, which shows nobody the password
  /// Asked when the server doesn't encrypt and isn't in the own network. Without it the answer is no.
  std::function<bool()> MayBeUnencrypted = {};
};

/// The server couldn't be reached or said nothing in its time.
class EMailboxSilent : public ETovarelle {
public:
  using ETovarelle::ETovarelle;
};

/// All calls throw ETovarelle with the server's own words where it gave some, and EAbort when stopped.
class TPopMailbox {
public:
  TPopMailbox(const TPopSetup &setup, std::stop_token stop);
  ~TPopMailbox();

  /// Called when the server has answered; then comes the login.
  std::function<void()> OnConnected;
  /// Logs in and returns the number of messages.
  int Connect();
  struct TMessage {
    int Number = 0;
    std::string Name; // stays the same in all sessions
  };
  /// All of them by number; none when the server has no names for them, or no end of them.
  std::vector<TMessage> Names();
  /// At most the first `limit` bytes. Messages are numbered from 1.
  std::string Retrieve(int number, size_t limit);
  void Delete(int number);
  /// Removes what was marked.
  void Quit();

private:
  struct TSession;
  const TPopSetup setup_;
  std::unique_ptr<TSession> session_;
};
