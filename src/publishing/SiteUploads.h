// Puts files on a person's FTP site, behind a window that shows how far it is and can end it.
#pragma once
#include "online/FtpUpload.h"
#include "session/Session.h"
#include "session/UploadSites.h"
#include <optional>
#include <string>
#include <vector>

/// `login` is what was asked for, when the site doesn't keep one.
TFtpUpload ConnectionTo(const TUploadFtpSite &site, const TCredentials &login = {});
/// The same, with logins that the person is asked for; none when he gave up.
std::optional<TFtpUpload> LogInto(TSession &session, const TUploadFtpSite &site);

/// When the server doesn't encrypt, the person is asked once whether it gets the password all the same. True when it does
/// now: then it is worth another try.
bool AgreesToUnencrypted(TSession &session, TFtpUpload &login);

/// Why it failed; empty when it didn't.
std::string FailureOf(const TFtpResult &result);

struct TSiteFile {
  std::string LocalFile, RemoteName; // a plain name
  std::string WebAddress = {};       // where people find it afterwards; empty while it isn't there
  std::string Error = {};            // why it isn't
};

/// One after the other, into a folder below that of the site. What recipients couldn't see there has no address. False when the
/// person gave up; what had gone up until then has its address.
bool UploadFilesToFtp(TSession &session, const TUploadFtpSite &site, const std::string &subFolder,
                      std::vector<TSiteFile> &files);

/// Puts a small picture there and looks whether the web site shows it.
struct TSiteTest {
  bool IsOk = false, GaveUp = false;
  std::string Error = {}; // what the server said
};
TSiteTest TestSite(TSession &session, const TUploadFtpSite &site);
