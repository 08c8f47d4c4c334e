/*
 * Turns Service.ini into TServiceSettings and refuses addresses that can't work. FromFile finds
 * the data folder first, because the default ports depend on it, then fills in missing listen
 * addresses, and derives from their text those URLs that the file doesn't name. DataOf takes the
 * same way to the folder but stops there, so it works even when an address in the file would make
 * FromFile throw.
 */
#include "service/ServiceSettings.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "service/OwnPorts.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/ServiceSecret.h"
#include "shared/Services.h"
#include "shared/Settings.h"
#include "shared/Strings.h"
#include <cerrno>
#include <charconv>
#include <fmt/format.h>

namespace {

/// "127.0.0.1:8750" or "[::1]:8750"
TListenAddress ReadListenAddress(const std::string &text) {
  // The last colon, since an IPv6 host has colons of its own: "[::1]:8750" splits into "[::1]" and
  // "8750".
  const size_t colon = text.rfind(':');
  TListenAddress address;
  // Without a colon, npos + 1 wraps to 0 and the whole text is read as a port. A bare "8750" would
  // pass as a number, so the check for npos below is what rejects it.
  const char *port = text.data() + std::min(colon + 1, text.size()), *end = text.data() + text.size();
  const auto [read, error] = std::from_chars(port, end, address.Port);
  if (colon == std::string::npos || error != std::errc() || read != end || address.Port < 0 || address.Port > 65535)
    throw ETovarelle("Service.ini: \"" + text + "\" is no host:port");
  address.Host = text.substr(0, colon);
  UnWrap(address.Host, '[', ']');
  return address;
}

std::string UrlOf(const TIni &ini, std::string_view key, const std::string &listen) {
  std::string url = ini.ReadString("Service", key);
  if (url.empty()) url = "http://" + listen;
  return TrimRightChars(url, "/");
}

/// Throws for what nobody could follow, such as the address that means "all network cards" to a server.
void CheckUrl(std::string_view key, const std::string &url) {
  const std::string host = ParseURL(url).Host;
  if (host.find_first_not_of("0.") == std::string::npos || host == "[::]" || host == "*")
    throw ETovarelle(fmt::format("Service.ini: \"{0}\" leads nowhere. {1}={0} must name the address at which {2} reach "
                                 "this service.",
                                 url, key, key == "RecipientsUrl" ? "recipients" : "programs"));
}

void ReadMailServer(const TIni &ini, TServiceSettings &settings) {
  TSmtpSetup &server = settings.MailServer;
  server.Server = ini.ReadString("Mail", "Server");
  server.Sender = ini.ReadString("Mail", "Sender");
  server.UserName = ini.ReadString("Mail", "User");
  // A server without a user name is used without a login.
  server.Authentification = !server.UserName.empty();
  settings.MailRetrySeconds = static_cast<int>(ini.ReadInteger("Mail", "RetrySeconds", 900));
}

TIni Open(const std::string &path) {
  if (!FileExists(path)) throw EFileError(path, ENOENT);
  return TIni::FromFile(path);
}

std::string DataFolder(const TIni &ini) {
  const std::string data = ini.ReadString("Service", "Data");
  return data.empty() ? ServiceSecretFolder(TFolders(TSettings(SettingsFile())).ApplicationData()) : AddEndSlash(data);
}

} // namespace

std::string TServiceSettings::DataOf(const std::string &path) { return DataFolder(Open(path)); }

TServiceSettings TServiceSettings::FromFile(const std::string &path) {
  const TIni ini = Open(path);
  std::string programs = ini.ReadString("Service", "Programs"), recipients = ini.ReadString("Service", "Recipients");
  TServiceSettings settings;
  settings.Data = DataFolder(ini);
  settings.IsDataNamed = !ini.ReadString("Service", "Data").empty();
  if (programs.empty() || recipients.empty()) {
    const int port = PortOfOwnService(settings.Data);
    if (programs.empty()) programs = fmt::format("127.0.0.1:{}", port);
    if (recipients.empty()) recipients = fmt::format("127.0.0.1:{}", port + 1);
  }
  settings.Programs = ReadListenAddress(programs);
  settings.Recipients = ReadListenAddress(recipients);
  settings.ProgramsUrl = UrlOf(ini, "ProgramsUrl", programs);
  settings.RecipientsUrl = UrlOf(ini, "RecipientsUrl", recipients);
  // Asks the file again, because RecipientsUrl has been filled in by now either way.
  settings.HasRecipientsUrl = !ini.ReadString("Service", "RecipientsUrl").empty();
  CheckUrl("ProgramsUrl", settings.ProgramsUrl);
  CheckUrl("RecipientsUrl", settings.RecipientsUrl);
  settings.Account = ini.Values("Account");
  settings.SendingServers = ParseTokens(ini.ReadString("Domain", "SendingServers"), ", ;");
  settings.DkimKeys = ParseTokens(ini.ReadString("Domain", "DkimKeys"), ", ;");
  settings.Places = ini.ReadString("Service", "Places");
  settings.Proxies = ParseFields(ini.ReadString("Service", "Proxy"), ",");
  ReadMailServer(ini, settings);
  return settings;
}
