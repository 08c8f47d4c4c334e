/*
 * Sends files to a site over FTP and reports for each one its web address or the reason it has
 * none. LogInto gathers the login, the person's earlier consent to an unencrypted server and the
 * proxy. The transfers then run behind the progress window and leave their outcome in captured
 * variables, which are read once the window is gone. A server that doesn't encrypt ends the first
 * run. If the person agrees, the same function runs a second time from the start.
 */
#include "publishing/SiteUploads.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "online/ProxyAuthenticate.h"
#include "online/Unencrypted.h"
#include "publishing/RemoteNames.h"
#include "session/WebCopyLink.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

/// False when it was stopped.
bool Run(const TFtpUpload &upload, TProgress &progress, TFtpResult &result, TFtpConnection *connection = nullptr) {
  // A file error becomes the result of this one upload, so a loop over several files can go on
  // with the next.
  try {
    result = FtpUpload(upload, progress, connection);
  } catch (const EFileError &error) {
    result = {.State = FtpState::Error, .LastFtpError = error.what()};
  }
  return result.State != FtpState::Cancelled && result.State != FtpState::WebCancelled;
}

// Host and port together are the key under which consent is stored, so a yes for one port doesn't
// count for another.
std::string ServerOf(const TFtpUpload &upload) { return upload.HostName + ":" + std::to_string(upload.Port); }

} // namespace

TFtpUpload ConnectionTo(const TUploadFtpSite &site, const TCredentials &login) {
  TFtpUpload upload;
  upload.HostName = Trim(site.HostName);
  upload.Port = site.HostPort;
  upload.Passive = site.TransfertMode == TFtpTransfertMode::ftmPassive;
  // The lower limit applies before the factor: a site with timeout 0 gets LowestTimeout * 1000.
  // Likewise, 0 retries become 1.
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
  upload.MayBeUnencrypted = MayBeUnencrypted(session.Folders.ApplicationData(), ServerOf(upload));
  upload.ProxyHttp = TProxyAuthenticate::InitProxyAuthenticate(session.Folders.ApplicationData()).Authenticate();
  return upload;
}

bool AgreesToUnencrypted(TSession &session, TFtpUpload &login) {
  if (!AskAct(session.Ask, UnencryptedQuestion(login.HostName))) return false;
  // Consent goes to two places: into this login, so that the caller's second try passes, and into
  // the stored list, where LogInto finds it next time.
  login.MayBeUnencrypted = true;
  AllowUnencrypted(session.Folders.ApplicationData(), ServerOf(login));
  return true;
}

std::string FailureOf(const TFtpResult &result) {
  if (result.State == FtpState::Done) return "";
  return result.IsDenied ? LocFormat("qsSiteLoginDenied", result.LastFtpError) : result.LastFtpError;
}

bool UploadFilesToFtp(TSession &session, const TUploadFtpSite &site, const std::string &subFolder,
                      std::vector<TSiteFile> &files) {
  auto login = LogInto(session, site);
  if (!login) return false;
  const std::string folder = subFolder.empty() ? "" : AddEndSlash(subFolder);
  bool isWhole = true, isUnencrypted = false;
  const auto upload = [&](TProgress &progress) {
    TFtpConnection connection;
    isUnencrypted = false;
    bool isSeen = false; // the first file tells whether the web address leads to this folder
    TFtpResult result;
    for (TSiteFile &file : files) {
      progress.Say(LocFormat("qsSendFileToSite", file.RemoteName, site.NickName));
      TFtpUpload upload = *login;
      upload.localFile = file.LocalFile;
      upload.ftpFile = site.HostFolder + folder + file.RemoteName;
      // The web address is tested until a first file has arrived. After that the folder counts as
      // reachable and the others go up without the test.
      upload.TestWebAccess = !isSeen;
      upload.WebAccessPath = WebAddressOf(site) + folder;
      // `result` outlives the turn of the loop on purpose. After a denied login or a wrong web
      // address nothing more is sent, and the remaining files get the same error: if the first of
      // three is denied, the second and third are marked without another login. An ordinary error
      // concerns its own file, and the next one is still tried.
      if (!result.IsDenied && result.State != FtpState::WebError) isWhole = Run(upload, progress, result, &connection);
      // Leaves this file and the later ones with neither address nor error. The assignment inside
      // the condition is intended: it tells the code after the window whether to ask for consent.
      if (!isWhole || (isUnencrypted = result.IsUnencrypted)) return;
      if (result.State == FtpState::Done) {
        // The address takes the encoded name, while `ftpFile` above has the plain one.
        file.WebAddress = upload.WebAccessPath + EncodeRemoteName(file.RemoteName);
        isSeen = true;
      } else if (result.State == FtpState::WebError)
        file.Error = LocFormat("qsSiteWebAddressWrong", upload.WebAccessPath);
      else file.Error = FailureOf(result);
    }
  };
  session.Ask.RunWithProgress(site.NickName, true, upload);
  if (!isUnencrypted) return isWhole;
  if (!AgreesToUnencrypted(session, *login)) return false;
  session.Ask.RunWithProgress(site.NickName, true, upload);
  return isWhole;
}

TSiteTest TestSite(TSession &session, const TUploadFtpSite &site) {
  const auto login = LogInto(session, site);
  if (!login) return {.GaveUp = true};
  TFtpUpload upload = *login;
  upload.localFile = session.Folders.ApplicationData() + "logo.gif";
  // The time down to the minute is part of the name, so that a picture left by an earlier test
  // isn't mistaken for this one.
  upload.ftpFile = site.HostFolder + "logo_" + FormatDateTime("yyyymmddhhnn", TDateTime::Now()) + "_.gif";
  upload.TestWebAccess = true;
  upload.WebAccessPath = WebAddressOf(site);
  TFtpResult result;
  bool isWhole = true;
  const auto test = [&](TProgress &progress) {
    TFtpConnection connection;
    isWhole = Run(upload, progress, result, &connection);
    // Also after a stop or a failed look at the web site, since the picture may have arrived by
    // then.
    if (result.State != FtpState::Error) FtpDelete(upload, progress, &connection);
  };
  session.Ask.RunWithProgress(LocFormat("qsTestingsite", site.NickName), true, test);
  if (result.IsUnencrypted) {
    // Consent must go into `upload`, which the lambda captures by reference. `login` has already
    // been copied and would change nothing.
    if (!AgreesToUnencrypted(session, upload)) return {.GaveUp = true};
    session.Ask.RunWithProgress(LocFormat("qsTestingsite", site.NickName), true, test);
  }
  if (!isWhole) return {.GaveUp = true};
  if (result.State == FtpState::Error) return {.Error = FailureOf(result)};
  // Arriving isn't enough: the web address must also give the same file back. What is left after
  // this line is reported as a wrong web address.
  if (result.State == FtpState::Done && result.WebAccess == WebAccess::Same) return {.IsOk = true};
  return {.Error = LocFormat("qsSiteWebAddressWrong", site.HostWebFolder)};
}
