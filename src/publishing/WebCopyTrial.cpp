/*
 * Finds out whether a site runs pages by sending one up, fetching it over the web and deleting it
 * again. The page is built around two random signs: one that shows in the answer when the text is
 * given out, and one that shows when the page has run. Each try has new signs and a new file name,
 * so an older answer can't match.
 */
#include "publishing/WebCopyTrial.h"
#include "base/Files.h"
#include "online/HttpClient.h"
#include "publishing/SiteUploads.h"
#include "shared/Urls.h"
#include "shared/WorkFolder.h"
#include <random>

namespace {

/// Such that no other page of the site holds it, and no memory on the way an older answer.
std::string NewSign() {
  std::random_device random;
  return "t" + std::to_string(random()) + "x" + std::to_string(random());
}

TWebCopyTrial Fetch(const std::string &address, const std::string &sign, const std::string &proof,
                    const TFtpUpload &site, TProgress &progress) {
  TRequestHttpParams params;
  params.SetAddress(ParseURL(address));
  params.Timeout = site.Timeout;
  params.Attempts = 1;
  params.Proxy = site.ProxyHttp;
  params.Stop = progress.Stop();
  params.LargestAnswer = 1 << 20;
  params.KeepWaiting = [&progress] { return progress.Step(0, 0); };
  const int status = RequestHttp(params);
  if (status == HttpResult::NotSent) return {};
  // Comes first and counts with any status: text given out beside an error code is still given
  // out. The proof counts with status 200 alone.
  if (params.Content.find(sign) != std::string::npos) return {TrialResult::ShowsText};
  if (status == 200 && params.Content.find(proof) != std::string::npos) return {TrialResult::Runs};
  return {TrialResult::Unknown, params.ErrorText};
}

} // namespace

TWebCopyTrial TryWebCopy(const TFtpUpload &site, const std::string &folder, const std::string &webFolder,
                         TWebCopyPageType type, TProgress &progress, TFtpConnection &connection) {
  const std::string sign = NewSign(), proof = NewSign();
  const TWebCopyCode code(type);
  const TWorkFolder work;
  // The random name keeps the extension of the real page, because servers commonly choose by it
  // whether to run a file. The page name must contain a dot, else `substr` throws.
  const std::string name = NewSign() + code.GetPageName().substr(code.GetPageName().rfind('.'));
  TFtpUpload upload = site;
  upload.localFile = work / "page";
  WriteFile(upload.localFile, code.GetTrial(sign, proof));
  upload.ftpFile = folder + name;
  const TFtpResult sent = FtpUpload(upload, progress, &connection);
  if (sent.State == FtpState::Cancelled) return {};
  // Must stand before the general failure, or the caller would never get to ask for consent.
  if (sent.IsUnencrypted) return {TrialResult::Unencrypted};
  if (sent.State != FtpState::Done) return {TrialResult::NotUploaded, FailureOf(sent)};
  const TWebCopyTrial trial = Fetch(webFolder + name, sign, proof, site, progress);
  // Before the result is looked at, so the page goes whatever the fetch found.
  FtpDelete(upload, progress, &connection);
  return trial;
}
