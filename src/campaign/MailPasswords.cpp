/*
 * Moves the password of a mail server between a campaign's settings and the person's own options.
 * TakeOutMailPassword empties it in the campaign and remembers it under server and user;
 * GiveBackMailPassword looks it up by the same key. In the options it is enciphered, while a
 * campaign may hold it either way, so both convert it by the campaign's version.
 */
#include "campaign/MailPasswords.h"
#include "base/SharedRights.h"
#include "campaign/CampaignFiles.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

constexpr const char *section = "MailPasswords", *smtp = "SMTP", *password = "Password";

// Settings without a version count as enciphered; version 0 means plain text.
bool IsEnciphered(const TIni &settings) { return settings.ReadInteger("Others", "Version", 3) > 0; }

/// Empty for a campaign that names no server or nobody who logs in.
std::string KeyOf(const std::string &server, const std::string &user) {
  // The server counts without regard to case, the user with it. UrlStr makes one key of both,
  // which has to be formed alike for writing and reading.
  return server.empty() || user.empty() ? "" : UrlStr(LowerText(server) + " " + user);
}
std::string KeyOf(const TIni &settings) {
  return KeyOf(settings.ReadString(smtp, "Host"), settings.ReadString(smtp, "UserName"));
}

} // namespace

void KeepMailPasswordPrivate(const std::string &campaignFolder, const TSmtpSetup &smtp) {
  if (!smtp.Password.empty()) KeepFromOthers(campaignFolder + CampaignFile::Preferences);
}

bool TakeOutMailPassword(TIni &settings, const std::string &ownData) {
  const std::string stored = settings.ReadString(smtp, password), key = KeyOf(settings);
  if (stored.empty()) return false;
  if (!ownData.empty() && !key.empty())
    TOptionsFile(ownData).Change([&](TIni &options) {
      options.WriteString(section, key, UrlStr(IsEnciphered(settings) ? stored : EncodeBlowfish(stored)));
    });
  // Comes after the password was remembered: if that throws, the settings still have it.
  settings.WriteString(smtp, password, "");
  return true;
}

void GiveBackMailPassword(const std::string &campaignFolder, const std::string &ownData, const TSmtpSetup &usual) {
  const std::string file = campaignFolder + CampaignFile::Preferences;
  TIni settings = TIni::FromFile(file);
  const std::string key = KeyOf(settings);
  if (key.empty() || !settings.ReadString(smtp, password).empty()) return;
  std::string known = HTTPDecode(TOptionsFile(ownData).Read().ReadString(section, key));
  // The usual password serves only for the same server and user, so it isn't handed to another
  // server.
  if (known.empty() && key == KeyOf(usual.Server, usual.UserName)) known = EncodeBlowfish(usual.Password);
  if (known.empty()) return;
  settings.WriteString(smtp, password, IsEnciphered(settings) ? known : DecodeBlowfish(known));
  // The rights are narrowed before the password gets into the file.
  KeepFromOthers(file);
  settings.SaveTo(file);
}
