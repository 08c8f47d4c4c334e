#include "publishing/SiteUploads.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/ProxyAuthenticate.h"
#include "publishing/RemoteNames.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

/// False when it was stopped.
bool Run(const TFtpUpload &upload, TProgress &progress, TFtpResult &result, TFtpConnection *connection = nullptr) {
  try {
    result = FtpUpload(upload, progress, connection);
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

std::optional<TFtpUpload> LogInto(TSession &session, const TUploadFtpSite &site) {
  TCredentials login{.server = site.NickName};
  if (site.NeedsLogin() && !session.Ask.AskCredentials(login)) return {};
  TFtpUpload upload = ConnectionTo(site, login);
  upload.ProxyHttp = TProxyAuthenticate::InitProxyAuthenticate(session.Folders.ApplicationData()).Authenticate();
  return upload;
}

bool UploadFilesToFtp(TSession &session, const TUploadFtpSite &site, const std::string &subFolder,
                      std::vector<TSiteFile> &files) {
  const auto login = LogInto(session, site);
  if (!login) return false;
  const std::string folder = subFolder.empty() ? "" : AddEndSlash(subFolder);
  bool isWhole = true;
  session.Ask.RunWithProgress(site.NickName, true, [&](TProgress &progress) {
    TFtpConnection connection;
    for (TSiteFile &file : files) {
      progress.Say(LocFormat("qsSendFileToSite", file.RemoteName, site.NickName));
      TFtpUpload upload = *login;
      upload.localFile = file.LocalFile;
      upload.ftpFile = site.HostFolder + folder + file.RemoteName;
      TFtpResult result;
      isWhole = Run(upload, progress, result, &connection);
      if (!isWhole) return;
      if (result.State == FtpState::Done)
        file.WebAddress = site.WebFolder() + folder + EncodeRemoteName(file.RemoteName);
      else file.Error = result.LastFtpError;
    }
  });
  return isWhole;
}

TSiteTest TestSite(TSession &session, const TUploadFtpSite &site) {
  const auto login = LogInto(session, site);
  if (!login) return {.GaveUp = true};
  TFtpUpload upload = *login;
  upload.localFile = session.Folders.ApplicationData() + "logo.gif";
  upload.ftpFile = site.HostFolder + "logo_" + FormatDateTime("yyyymmddhhnn", TDateTime::Now()) + "_.gif";
  upload.TestWebAccess = true;
  upload.WebAccessPath = site.WebFolder();
  TFtpResult result;
  bool isWhole = true;
  session.Ask.RunWithProgress(LocFormat("qsTestingsite", site.NickName), true, [&](TProgress &progress) {
    TFtpConnection connection;
    isWhole = Run(upload, progress, result, &connection);
    FtpDelete(upload, progress, &connection);
  });
  if (!isWhole) return {.GaveUp = true};
  if (result.State == FtpState::Error) return {.Error = result.LastFtpError};
  if (result.State == FtpState::Done && result.WebAccess == WebAccess::Same) return {.IsOk = true};
  return {.Error = LocFormat("qsSiteWebAddressWrong", site.HostWebFolder)};
}
