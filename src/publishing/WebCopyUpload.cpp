/*
 * Publishes a web copy in two stages that share the site, page type and login kept in
 * TWebCopyUpload. Try stores them and lets a trial page prove that the site runs such pages;
 * Publish relies on them and so must come after it. Publish writes everything into a work folder
 * first: the rows of the recipients go through TGrids into numbered files, and the page is made
 * last, since it needs the number of the last one. Then all files go up together. A denied login
 * is remembered until Try runs again or a new password is found.
 */
#include "publishing/WebCopyUpload.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "message/MsgBuilder.h"
#include "message/WebCopyPage.h"
#include "publishing/RemoteNames.h"
#include "publishing/SiteUploads.h"
#include "publishing/WebCopyTrial.h"
#include "session/WebCopyLink.h"
#include "shared/Acts.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "shared/PageTexts.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/WorkFolder.h"
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <set>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

/// Without the care of WriteFile, which waits for the disk: there may be thousands, and none outlives this run.
void WriteQuickly(const std::string &path, std::string_view content, std::ios::openmode mode = std::ios::trunc) {
  std::ofstream file(path, std::ios::binary | mode);
  // Cleared so that an error from earlier work isn't reported for this file; when the stream fails
  // without setting it, EIO stands in. The check waits for `close`, because buffered content may
  // not reach the file before that.
  errno = 0;
  file.write(content.data(), static_cast<std::streamsize>(content.size()));
  file.close();
  if (!file) throw EFileError(path, errno ? errno : EIO);
}

/// What travels inside the message lies beside the page, each under a name of its own. The rest stays on the web.
TEmbeddedAddresses TakeObjects(const TMessageSnapshot &message, const TWebCopyCode &code,
                               std::vector<TSiteFile> &files) {
  TEmbeddedAddresses names;
  TRemoteNames taken;
  // Reserved before any object, so that none can take the page's place.
  taken.Take(code.GetPageName());
  for (const TMsgBuilder::TObject &object : TMsgBuilder(message).Objects()) {
    const std::string name = WebString(UrlToFilename(object.Address)), content = ReadFile(object.File);
    if (!MayLieOnSite(name, content)) {
      // The empty name records that this object has no place beside the page, and nothing is
      // uploaded for it.
      names.emplace(object.Address, "");
      continue;
    }
    const std::string remote = taken.Take(SafeRemoteName(name, content));
    names.emplace(object.Address, EncodeRemoteName(remote));
    files.push_back({object.File, remote});
  }
  return names;
}

// Spreads the recipients' lines over numbered files while holding the text of one in memory.
// `open_` is that text, empty when none is open, `number_` says whose it is, and `written_` lists
// those already on disk. Page and folder are references and must outlive it.
class TGrids {
public:
  TGrids(const TWebCopyPage &page, const TWorkFolder &folder) : page_(page), folder_(folder) {}

  void Add(const TRecipient &recipient) {
    const int grid = TWebCopyPage::GridOf(recipient);
    if (open_.empty() || grid != number_) {
      // Closing comes before the number changes, since Close writes under the old one. For
      // recipients in grids 0, 1, 0 the file of 0 is written, then that of 1, and 0 is read back,
      // continued and later written again as a whole.
      Close();
      number_ = grid;
      // Test addresses come in an order of their own.
      const std::string path = folder_ / page_.Code().GetGridFileName(grid);
      open_ = written_.contains(grid) ? ReadFile(path) : page_.GridHeader();
    }
    page_.AppendLine(recipient, open_);
  }

  /// All numbers up to the last one have a file. Gives that number.
  int End(std::vector<TSiteFile> &files) {
    // Call it once, after the last Add: footers are put on here because a grid may be reopened
    // until then. With grids 0 and 2 written, file 1 is made from header and footer alone and the
    // result is 2. Without recipients there is still an empty grid 0.
    Close();
    const int last = written_.empty() ? 0 : *written_.rbegin();
    for (int grid = 0; grid <= last; ++grid) {
      const std::string name = page_.Code().GetGridFileName(grid), path = folder_ / name;
      if (!written_.contains(grid)) WriteQuickly(path, page_.GridHeader());
      WriteQuickly(path, page_.Code().GetGridFooter(), std::ios::app);
      files.push_back({path, name});
    }
    return last;
  }

private:
  void Close() {
    if (open_.empty()) return;
    // The exchange also marks that nothing is open, so a second Close does nothing.
    WriteQuickly(folder_ / page_.Code().GetGridFileName(number_), std::exchange(open_, {}));
    written_.insert(number_);
  }
  const TWebCopyPage &page_;
  const TWorkFolder &folder_;
  std::string open_;
  int number_ = 0;
  std::set<int> written_;
};

/// Those whom the send is going to reach.
void WriteRows(const TSendOrder &order, TGrids &grids, TProgress &progress) {
  TRecipientWalk walk(order.People, order.Tests, order.IsTest(), order.Lists);
  int count = 0;
  for (TNextDest next; walk.GetNextDest(next); ++count) {
    // Asks at the first recipient and at every 256th after it, to keep long lists quick. A stop
    // leaves by EAbort, which Publish turns into its message.
    if (count % 256 == 0 && !progress.Step(count, order.Numbers.TotalDest)) throw EAbort();
    if (!next.Address.empty()) grids.Add(next.Recipient);
  }
}

/// Says which file travels.
class TFileProgress : public TProgress {
public:
  TFileProgress(TProgress &progress, const std::string &site) : progress_(progress), site_(site) {}
  bool Step(int64_t done, int64_t total) override { return progress_.Step(done, total); }
  void Say(std::string_view file) override { progress_.Say(LocFormat("qsSendFileToSite", file, site_)); }
  std::stop_token Stop() const override { return progress_.Stop(); }

private:
  TProgress &progress_;
  const std::string &site_;
};

} // namespace

std::string TWebCopyUpload::Try(const TSendOrder &order) {
  const TUploadFtpSite *site = session_.WebCopySite();
  if (!site) return Loc("qsWebCopyMustSelectFTP");
  // A copy, not the pointer: what is edited in the site's settings between trial and publishing
  // doesn't move the web copy elsewhere.
  site_ = *site;
  type_ = session_.WebCopy()->PageType;
  const auto login = LogInto(session_, site_);
  if (!login) return Loc("qsNetErrorStopped");
  login_ = *login;
  denied_.clear();
  try {
    // The trial uses the folder where the copy itself will lie, as a site may run pages in one
    // folder and not in another.
    return WhyNotHere(order.WebCopyFolder + "/");
  } catch (const ETovarelle &error) {
    return error.what();
  }
}

std::string TWebCopyUpload::WhyNotHere(const std::string &folder) {
  const char *language = type_ == TWebCopyPageType::wcptPHP ? "PHP" : "ASP";
  TWebCopyTrial trial;
  session_.Ask.RunWithProgress(LocFormat("qsTestingsite", site_.NickName), true, [&](TProgress &progress) {
    TFtpConnection connection;
    trial = TryWebCopy(login_, site_.HostFolder + folder, WebAddressOf(site_) + folder, type_, progress, connection);
  });
  switch (trial.Result) {
  case TrialResult::Runs: return "";
  case TrialResult::ShowsText: return LocFormat("qsWebCopyShowsText", site_.HostWebFolder, language);
  case TrialResult::NotUploaded: return trial.Error;
  case TrialResult::Stopped: return Loc("qsNetErrorStopped");
  case TrialResult::Unencrypted:
    // Agreeing has changed `login_`, so the repeated trial goes in with the consent. A refusal
    // ends it with a message.
    return AgreesToUnencrypted(session_, login_) ? WhyNotHere(folder)
                                                 : LocFormat("qsLoginNotEncrypted", login_.HostName);
  case TrialResult::Unknown: break;
  }
  // Neither sign was seen, so the person decides. Only agreement gives the empty text that lets
  // the send go on.
  const TActQuestion question{.text = LocFormat("qsWebCopyUnknownSite", site_.HostWebFolder, language),
                              .caption = Loc("qsDialogCaptionAttention"),
                              .acts = {"qsPublishCopy"},
                              .destroys = true};
  return AskAct(session_.Ask, question) ? "" : LocFormat("qsWebCopyNotSeen", site_.HostWebFolder);
}

/// A planned send publishes hours after the trial.
void TWebCopyUpload::TakeNewLogin() {
  const TUploadFtpSite *site = session_.UploadSites.Find(site_.NickName);
  if (!site || !site->IsSamePlace(site_) || site->NeedsLogin()) return; // it may be another customer's by now
  const TFtpUpload latest = ConnectionTo(*site);
  // Only a changed password under the same user name is taken over. Another user may land in
  // another folder, which the trial didn't see.
  if (latest.UserName != login_.UserName || latest.Password == login_.Password) return;
  login_.Password = latest.Password;
  denied_.clear();
}

std::string TWebCopyUpload::Publish(const TSendOrder &order) {
  // Has to come before the check below, because a new password clears `denied_` and so opens the
  // way for another try.
  TakeNewLogin();
  if (!denied_.empty()) return denied_; // a planned send tries every half minute, and the site would lock it out
  try {
    const TFtpResult result = Upload(order);
    // Other failures aren't kept: after a lost connection, say, the next call uploads again.
    if (result.IsDenied) denied_ = FailureOf(result);
    return FailureOf(result);
  } catch (const EAbort &) {
    return Loc("qsNetErrorStopped");
  }
}

std::string TWebCopyUpload::PlaceOf(const TSendOrder &order) const {
  const std::string folder = site_.HostFolder + order.WebCopyFolder;
  // The slash is added just when the folder lacks one: "www/" and "/www/" both read as "/www/"
  // after the host name.
  return site_.NickName + ", " + site_.HostName + (folder.starts_with('/') ? "" : "/") + folder;
}

TFtpResult TWebCopyUpload::Upload(const TSendOrder &order) {
  // Holds the grids and the page until the upload is over, so it must live as long as this
  // function.
  const TWorkFolder work;
  std::vector<TSiteFile> files;
  // Objects come first: the page needs the names they got, and TakeObjects puts their files at the
  // head of the list.
  const TWebCopyPage page(order.Message, type_, TakeObjects(order.Message, TWebCopyCode(type_), files));
  const std::string gone = TPageTexts(AssetsFolder() + "Loc/").HtmlForAll("qsWebCopyGone");
  TFtpResult result;
  session_.Ask.RunWithProgress(Loc("qsHistoWebCopyPrepare"), true, [&](TProgress &progress) {
    TGrids grids(page, work);
    WriteRows(order, grids, progress);
    // The page can't be written earlier, since it is given the last grid's number.
    const int last = grids.End(files);
    WriteQuickly(work / page.Code().GetPageName(), page.Page(last, gone));
    files.push_back({work / page.Code().GetPageName(), page.Code().GetPageName()});
    std::vector<TFtpFile> remote;
    for (const TSiteFile &file : files)
      remote.push_back({file.LocalFile, site_.HostFolder + order.WebCopyFolder + "/" + file.RemoteName});
    TFileProgress named(progress, site_.NickName);
    result = FtpUploadTogether(login_, remote, named);
  });
  // FailureOf passes this text on, and callers read an empty one as success, so a stopped upload
  // must bring words of its own.
  if (result.State == FtpState::Cancelled) result.LastFtpError = Loc("qsNetErrorStopped");
  return result;
}
