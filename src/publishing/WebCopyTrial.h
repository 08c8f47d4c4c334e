// Whether a web site runs the pages of a web copy. One that doesn't gives out their text, and with it the addresses of
// all recipients: so a small page without any goes up first and is fetched as visitors fetch it.
#pragma once
#include "message/WebCopyCode.h"
#include "online/FtpUpload.h"
#include <string>

enum class TrialResult {
  Runs,
  ShowsText,
  Unknown,     // something else came, or nothing
  Unencrypted, // its server wants the password without encryption
  NotUploaded,
  Stopped
};
struct TWebCopyTrial {
  TrialResult Result = TrialResult::Stopped;
  std::string Error = {}; // why it isn't uploaded
};

/// `folder` is where the copy will be, `webFolder` its address; both end with "/". Nothing is left there.
TWebCopyTrial TryWebCopy(const TFtpUpload &site, const std::string &folder, const std::string &webFolder,
                         TWebCopyPageType type, TProgress &progress, TFtpConnection &connection);
