#include "publishing/SiteUploads.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/ProxyAuthenticate.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

/// None when the person gave up.
std::optional<TFtpUpload> Connection(TSession &session, const TUploadFtpSite &site) {
  TCredentials login{.server = site.NickName};
  if (site.NeedsLogin() && !session.Ask.AskCredentials(login)) return {};
  TFtpUpload upload = ConnectionTo(site, login);
  upload.ProxyHttp = TProxyAuthenticate::InitProxyAuthenticate(session.Folders.ApplicationData()).Authenticate();
  return upload;
}

/// False when it was stopped.
bool Run(const TFtpUpload &upload, TProgress &progress, TFtpResult &result) {
  try {
    result = FtpUpload(upload, progress);
  } catch (const EFileError &error) {
    result = {.State = FtpState::Error, .LastFtpError = error.what()};
  }
  return result.State != FtpState::Cancelled && result.State != FtpState::WebCancelled;
}

} // namespace

TFtpUpload ConnectionTo(const TUploadFtpSite &site, const TCredentials &login) {
  TFtpUpload upload;
  upload.HostName = Trim(site.HostName);
  upload.Port = site.HostPort;
  upload.Passive = site.TransfertMode == TFtpTransfertMode::ftmPassive;
  upload.Timeout = std::max(site.Timeout, TUploadFtpSite::LowestTimeout) * 1000;
  upload.NbRetries = std::max(site.NbRetry, 1);
  if (site.AuthenticateMode == TFtpAuthenticateMode::famAnonymous) {
    upload.LogInAnonymously();
  } else {
    upload.UserName = site.AuthenticateNotSaved ? login.userName : site.UserName;
    upload.Password = site.AuthenticateNotSaved ? login.password : site.ClearPassword();
  }
  return upload;
}

bool UploadFilesToFtp(TSession &session, const TUploadFtpSite &site, const std::string &subFolder,
                      std::vector<TSiteFile> &files, bool together) {
  const auto connection = Connection(session, site);
  if (!connection) return false;
  const std::string folder = subFolder.empty() ? "" : AddEndSlash(subFolder);
  bool isWhole = true;
  session.Ask.RunWithProgress(site.NickName, true, [&](TProgress &progress) {
    for (TSiteFile &file : files) {
      progress.Say(LocFormat("qsSendFileToSite", file.RemoteName, site.NickName));
      TFtpUpload upload = *connection;
      upload.localFile = file.LocalFile;
      upload.ftpFile = site.HostFolder + folder + file.RemoteName;
      TFtpResult result;
      isWhole = Run(upload, progress, result);
      if (!isWhole) return;
      if (result.State == FtpState::Done) file.WebAddress = site.HostWebFolder + folder + HTTPEncode(file.RemoteName);
      else file.Error = result.LastFtpError;
      if (together && !file.Error.empty()) return void(isWhole = false);
    }
  });
  return isWhole;
}

TSiteTest TestSite(TSession &session, const TUploadFtpSite &site) {
  const auto connection = Connection(session, site);
  if (!connection) return {.GaveUp = true};
  TFtpUpload upload = *connection;
  upload.localFile = session.Folders.ApplicationData() + "logo.gif";
  upload.ftpFile = site.HostFolder + "logo_" + FormatDateTime("yyyymmddhhnn", TDateTime::Now()) + "_.gif";
  upload.TestWebAccess = true;
  upload.WebAccessPath = site.HostWebFolder;
  TFtpResult result;
  bool isWhole = true;
  session.Ask.RunWithProgress(LocFormat("qsTestingsite", site.NickName), true,
                              [&](TProgress &progress) { isWhole = Run(upload, progress, result); });
  if (!isWhole) return {.GaveUp = true};
  if (result.State == FtpState::Error) return {.Error = result.LastFtpError};
  if (result.State == FtpState::Done && result.WebAccess == WebAccess::Same) return {.IsOk = true};
  return {.Error = LocFormat("qsSiteWebAddressWrong", site.HostWebFolder)};
}
