/*
 * Finds the default sending account in Thunderbird's files and turns it into SMTP settings.
 * GetSmtpInfo tries the known folders: ProfilePath picks a profile, ReadPrefs makes a map of its
 * settings, and ReadAccount follows the names in that map from account to identity to server. A
 * setting that isn't there reads as empty, so a gap leaves fields blank.
 */
#include "sending/MailAccount.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "session/ProgramSettings.h"
#include "shared/Emails.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <charconv>
#include <map>
#include <optional>

namespace {

/// Where packages of the different kinds keep the profiles.
constexpr const char *ProfileFolders[] = {".thunderbird/", ".var/app/org.mozilla.Thunderbird/.thunderbird/",
                                          "snap/thunderbird/common/.thunderbird/"};

using TPrefs = std::map<std::string, std::string, std::less<>>;

// Reads the number at the front and ignores what follows: "587 x" gives 587. Text without one, or
// a number too large for an int, leaves 0.
int NumberOf(std::string_view text) {
  int number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

/// A text between quotes at `position`, which moves behind it.
std::optional<std::string> TakeQuoted(std::string_view line, size_t &position) {
  const size_t start = line.find('"', position);
  if (start == std::string_view::npos) return std::nullopt;
  std::string text;
  for (size_t i = start + 1; i < line.size(); ++i) {
    if (line[i] == '"') {
      position = i + 1;
      return text;
    }
    // The character behind a backslash is taken as it is, so an escaped quote doesn't end the
    // text.
    if (line[i] == '\\' && i + 1 < line.size()) ++i;
    text += line[i];
  }
  return std::nullopt;
}

TPrefs ReadPrefs(std::string_view text) {
  TPrefs prefs;
  for (const std::string &line : StringToList(text, '\n')) {
    size_t position = 0;
    if (!BeginsNoCase(line, "user_pref(")) continue;
    const auto name = TakeQuoted(line, position);
    if (!name) continue;
    // The search begins behind the name, so a comma in the name doesn't count. In
    // user_pref("a.port", 587); no quoted value follows, and the text between comma and last
    // parenthesis gives 587.
    const size_t comma = line.find(',', position), end = line.rfind(')');
    if (comma == std::string::npos || end == std::string::npos || end < comma) continue;
    const auto quoted = TakeQuoted(line, position);
    prefs[*name] = quoted ? *quoted : Trim(std::string_view(line).substr(comma + 1, end - comma - 1));
  }
  return prefs;
}

/// The profile that the installed program uses. Programs before it had one for all, marked by "Default" or the first.
std::string ProfilePath(const TIni &profiles) {
  // In an Install section "Default" holds a path, in a Profile section a yes or no.
  for (const std::string &section : profiles.Sections())
    if (BeginsNoCase(section, "Install"))
      if (const std::string path = profiles.ReadString(section, "Default"); !path.empty()) return path;
  for (const std::string &section : profiles.Sections())
    if (BeginsNoCase(section, "Profile") && profiles.ReadBool(section, "Default"))
      return profiles.ReadString(section, "Path");
  return profiles.ReadString("Profile0", "Path");
}

TMailAccount ReadAccount(const TPrefs &prefs) {
  const auto value = [&](const std::string &name) {
    const auto found = prefs.find(name);
    return found == prefs.end() ? std::string() : Trim(found->second);
  };
  // If the default account is "account1", this reads "mail.account.account1.identities"; a value
  // of "id1,id2" then leads to "mail.identity.id1".
  const std::string identities = value("mail.account." + value("mail.accountmanager.defaultaccount") + ".identities");
  // The account's default one stands first.
  const std::string identity = "mail.identity." + Trim(identities.substr(0, identities.find(',')));
  TMailAccount account{.Program = "Thunderbird", .Address = value(identity + ".useremail")};
  std::string key = value(identity + ".smtpServer");
  if (key.empty()) key = value("mail.smtp.defaultserver");
  const std::string server = "mail.smtpserver." + key;
  account.Server = value(server + ".hostname");
  account.DisplayName = value(server + ".description");
  account.Port = NumberOf(value(server + ".port"));
  constexpr std::string_view noLogin = "1";
  if (value(server + ".authMethod") != noLogin) account.UserName = value(server + ".username");
  return account;
}

} // namespace

// The first folder whose profile has a "prefs.js" decides, even when no account is in it. An
// EFileError only sends the search on to the next folder.
TMailAccount GetSmtpInfo(const std::string &home) {
  for (const char *folder : ProfileFolders) {
    try {
      const std::string root = home + folder;
      const std::string path = ProfilePath(TIni::FromFile(root + "profiles.ini"));
      if (path.empty()) continue;
      const auto prefs = ReadFileIfExists(AddEndSlash(MakeFilename(path, root)) + "prefs.js");
      if (prefs) return ReadAccount(ReadPrefs(*prefs));
    } catch (const EFileError &) {
      // Nobody asked for it, and nothing is missing without it.
    }
  }
  return {};
}

TSmtpSetup SmtpSetupOf(const TMailAccount &account) {
  TSmtpSetup setup;
  setup.Server = account.Server;
  setup.Sender = account.Address;
  setup.UserName = account.UserName;
  setup.Authentification = !account.UserName.empty();
  // A 0 would overwrite the port that TSmtpSetup begins with.
  if (account.Port > 0) setup.Port = account.Port;
  return setup;
}

void GiveMailAccount(const TMailAccount &account, TProgramSettings &program) {
  // Both must be blank, since the whole setup is replaced: a sender typed in without a server
  // would be lost.
  if (Trim(program.Smtp.Server).empty() && Trim(program.Smtp.Sender).empty() && !account.Server.empty())
    program.Smtp = SmtpSetupOf(account);
  if (Trim(program.TestRepository).empty()) program.TestRepository = KeepOnlyEmails(account.Address);
}
