// The account that this person's mail program sends with, so that a new campaign begins with a usable server and sender.
// Read is what Thunderbird stores: "profiles.ini" names the profile in use, whose "prefs.js" has a line for each setting:
//
//   user_pref("mail.identity.id1.useremail", "jane@example.org");
//
// Passwords lie elsewhere and are never looked for.
#pragma once
#include "message/SmtpSetup.h"
#include <string>

struct TProgramSettings;

struct TMailAccount {
  std::string Program; // empty when nothing was found
  std::string Server, Address, DisplayName;
  std::string UserName; // empty when the server wants no login
  int Port = 0;         // 0 when the usual one was left
};

/// `home` is the person's own folder.
TMailAccount GetSmtpInfo(const std::string &home);

/// What a campaign that never had a server starts with.
TSmtpSetup SmtpSetupOf(const TMailAccount &account);
/// Fills what nobody has set yet: the server of new campaigns, and the addresses offered for tests.
void GiveMailAccount(const TMailAccount &account, TProgramSettings &program);
