/*
 * Turns what people type about an FTP site into values within their limits, and describes how
 * sites are stored as XML. The setters never report an error: they fall back on the value of a new
 * site or raise a number to its lowest limit. Passwords stay enciphered in the object and in the
 * file, and are deciphered only by ClearPassword.
 */
#include "session/UploadSites.h"
#include "base/Paths.h"
#include "shared/Ciphers.h"
#include "shared/Loc.h"
#include <charconv>

namespace {

/// `missing` for a text that is no number, `lowest` for one below it.
int Typed(std::string_view text, int missing, int lowest, int highest) {
  text = TrimView(text);
  int number = 0;
  // The whole text must be a number: "3x" gives `missing`, and so does one too large for an int.
  // Too high also gives `missing`, but too low gives `lowest`: for the retries "101" becomes 2 and
  // "0" becomes 1.
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size() || number > highest) return missing;
  return std::max(number, lowest);
}

std::string AsFolder(std::string_view text) {
  const std::string folder = Trim(text);
  return folder.empty() ? folder : AddEndSlash(WithForwardSlashes(folder));
}

} // namespace

std::string TUploadFtpSite::ClearPassword() const { return DecodeBlowfish(Password); }

void TUploadFtpSite::SetClearPassword(const std::string &password) { Password = EncodeBlowfish(password); }

void TUploadFtpSite::SetPort(std::string_view text) {
  // Here 0 stands for missing and too low alike, so "", "-5" and "70000" all lead to port 21.
  const int port = Typed(text, 0, 0, 65535);
  HostPort = port == 0 ? TUploadFtpSite().HostPort : static_cast<uint16_t>(port);
}
void TUploadFtpSite::SetRetries(std::string_view text) { NbRetry = Typed(text, TUploadFtpSite().NbRetry, 1, 100); }
void TUploadFtpSite::SetTimeout(std::string_view text) {
  Timeout = Typed(text, TUploadFtpSite().Timeout, LowestTimeout, 3600);
}
void TUploadFtpSite::SetFolder(std::string_view text) { HostFolder = AsFolder(text); }
// Slashes are turned before the scheme is looked for, so one typed with backslashes is still
// recognized.
void TUploadFtpSite::SetWebFolder(std::string_view text) { HostWebFolder = AddHttpToWebAccessPath(AsFolder(text)); }

void TUploadFtpSite::Publish(TXmlProperties &properties) {
  properties.Text("NickName", NickName);
  properties.Text("HostName", HostName);
  properties.Integer("HostPort", HostPort);
  // The words stand in the order of the enumerators' values and are part of the file format, as
  // are the property names with their spelling.
  properties.Enum("TransfertMode", TransfertMode, {"ftmActive", "ftmPassive"});
  properties.Text("HostFolder", HostFolder);
  properties.Text("HostWebFolder", HostWebFolder);
  properties.Enum("AuthenticateMode", AuthenticateMode, {"famAnonymous", "famNormal"});
  properties.Text("UserName", UserName);
  properties.Text("Password", Password);
  properties.Bool("AuthenticateNotSaved", AuthenticateNotSaved);
  properties.Integer("NbRetry", NbRetry);
  properties.Integer("Timeout", Timeout);
}

bool TUploadSites::Load(const std::string &applicationData) {
  return LoadFrom(applicationData + FileName, "UploadSites");
}

void TUploadSites::Save(const std::string &applicationData, TAsk *ask) {
  SaveTo(applicationData + FileName, "UploadSites", ask);
}

const TUploadFtpSite *TUploadSites::Find(std::string_view nickName) const {
  const int index = ExistsNickName(nickName);
  // Points into Sites, so it holds only until the list changes.
  return index < 0 ? nullptr : &Sites[static_cast<size_t>(index)];
}

TUploadFtpSite &TUploadSites::AddSite() { return TSiteList::AddSite(Loc("qsNewSiteInManager")); }

std::string AddHttpToWebAccessPath(std::string_view path) {
  path = TrimView(path);
  // A text of nothing but slashes has no such position; std::min then removes just the whole text.
  // What is left empty gets no scheme, so "no address" stays recognizable.
  path.remove_prefix(std::min(path.find_first_not_of("/\\"), path.size()));
  const bool hasScheme = path.empty() || BeginsNoCase(path, "http://") || BeginsNoCase(path, "https://");
  return (hasScheme ? "" : "http://") + std::string(path);
}
