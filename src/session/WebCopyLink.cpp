/*
 * Turns the web folder typed for a site into an address, draws a folder name for a new copy, and
 * points the message's copy line at such a folder. Both folder functions start from WebCopyFolder,
 * so the drawn name extends the general one.
 */
#include "session/WebCopyLink.h"
#include "session/Session.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <random>

std::string WebAddressOf(const TUploadFtpSite &site) {
  const std::string &typed = site.HostWebFolder;
  const size_t scheme = typed.find("://"), host = scheme == std::string::npos ? 0 : scheme + 3;
  const size_t path = std::min(typed.find('/', host), typed.size());
  std::string address = typed.substr(0, path);
  for (const char c : typed.substr(path)) {
    // "%" stays, so a typed "%20" isn't encoded twice.
    const bool isPlain = c > ' ' && c <= '~' && std::string_view("\"<>{}\\^`|'").find(c) == std::string_view::npos;
    address += isPlain ? std::string(1, c) : HTTPEncode(std::string_view(&c, 1));
  }
  return address;
}

std::string NewWebCopyFolder(std::string_view campaignId) {
  constexpr std::string_view signs = "abcdefghijklmnopqrstuvwxyz0123456789";
  std::random_device random;
  std::string name = WebCopyFolder(campaignId) + "_";
  for (int i = 0; i < 10; ++i) name += signs[random() % signs.size()];
  return name;
}

std::optional<TSignatureText> WebCopyLine(const TSession &session, const std::string &folder) {
  const TUploadFtpSite *site = session.WebCopySite();
  if (!site) return {};
  const std::string &id = session.Campaign.Preferences.CampaignId;
  TSignatureText line = session.WebCopy()->GetContent(*site, id, session.Options.CorrectHTMLLinksSep ? "&amp;" : "&");
  // The slashes limit the replacement to whole folder names.
  const std::string general = "/" + WebCopyFolder(id) + "/", own = "/" + folder + "/";
  return TSignatureText{Replace(line.Html, general, own), Replace(line.Text, general, own)};
}
