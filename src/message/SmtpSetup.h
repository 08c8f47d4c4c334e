// Where and as whom messages are handed over.
#pragma once
#include <string>

struct TSmtpSetup {
  std::string Server, Sender;
  bool Authentification = false;
  std::string UserName, Password;
  int Timeout = 60; // seconds
  int Port = 25;
  bool operator==(const TSmtpSetup &) const = default;
};
