// What "Service.ini" says: see there.
#pragma once
#include "message/SmtpSetup.h"
#include <string>
#include <utility>
#include <vector>

struct TListenAddress {
  std::string Host;
  int Port = 0; // 0: any free one
};

struct TServiceSettings {
  TListenAddress Programs, Recipients;
  std::string ProgramsUrl, RecipientsUrl; // without a "/" at their end
  bool HasRecipientsUrl = false;          // it was given, not made of where the service listens
  std::string Data;
  bool IsDataNamed = false;         // by the company; else the folder is the user's own
  std::string Places;               // the database of places; none: hits don't tell where they came from
  std::vector<std::string> Proxies; // addresses that name the visitor whom they serve
  TSmtpSetup MailServer;            // none: campaigns aren't delivered here. Its password stays in its file
  int MailRetrySeconds = 0;         // between two tries
  std::vector<std::pair<std::string, std::string>> Account;
  std::vector<std::string> SendingServers, DkimKeys; // of the company's domain

  /// Throws ETovarelle when an address can't be read.
  static TServiceSettings FromFile(const std::string &path);
  /// Data alone: commands need no more, and nothing in there yet.
  static std::string DataOf(const std::string &path);
};
