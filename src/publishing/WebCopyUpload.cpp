#include "publishing/WebCopyUpload.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "message/MsgBuilder.h"
#include "message/WebCopyPage.h"
#include "publishing/RemoteNames.h"
#include "publishing/SiteUploads.h"
#include "publishing/WebCopyTrial.h"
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
  taken.Take(code.GetPageName());
  for (const TMsgBuilder::TObject &object : TMsgBuilder(message).Objects()) {
    const std::string name = WebString(UrlToFilename(object.Address));
    const std::string remote = taken.Take(SafeRemoteName(name, ReadFile(object.File)));
    names.emplace(object.Address, EncodeRemoteName(remote));
    files.push_back({object.File, remote});
  }
  return names;
}

class TGrids {
public:
  TGrids(const TWebCopyPage &page, const TWorkFolder &folder) : page_(page), folder_(folder) {}

  void Add(const TRecipient &recipient) {
    const int grid = TWebCopyPage::GridOf(recipient);
    if (open_.empty() || grid != number_) {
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
    WriteQuickly(folder_ / page_.Code().GetGridFileName(number_), std::exchange(open_, {}));
    written_.insert(number_);
  }
  const TWebCopyPage &page_;
  const TWorkFolder &folder_;
  std::string open_;
  int number_ = 0;
  std::set<int> written_;
};

/// A send is published for the whole list, also for those whom an earlier session has reached.
void WriteRows(const TDataList &list, const TRowlists *lists, TGrids &grids, TProgress &progress) {
  const int email = list.GetFieldByContent(ContentKind::Email), count = list.GetCount();
  std::vector<std::string_view> fields;
  for (int i = 0; i < count; ++i) {
    if (i % 256 == 0 && !progress.Step(i, count)) throw EAbort();
    const TRow row = list.Get(i);
    const std::string_view address = TrimView(row.GetField(email));
    if (address.empty() || (lists && lists->IsInBlackList(address))) continue;
    row.GetFields(fields);
    grids.Add({fields, i + 1});
  }
}

void WriteTests(const TDataList &list, const TTestAddresses &tests, TGrids &grids) {
  TRecipientWalk walk(list, tests, true, nullptr);
  for (TNextDest next; walk.GetNextDest(next);) grids.Add(next.Recipient);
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

class TPublication {
public:
  TPublication(TSession &session, const TWebCopyInfos &copy, const TUploadFtpSite &site, const TFtpUpload &login)
      : session_(session), copy_(copy), site_(site), login_(login),
        folder_(WebCopyFolder(session.Campaign.Preferences.CampaignId) + "/") {}

  std::string Publish(const TWebCopyRequest &request) {
    if (const std::string refusal = WhyNotHere(); !refusal.empty()) return refusal;
    const TCampaign &campaign = session_.Campaign;
    const TWorkFolder folder;
    std::vector<TSiteFile> files;
    const TMessageSnapshot message = session_.Snapshot(BuildPurpose::Send);
    const TWebCopyPage page(message, copy_.PageType, TakeObjects(message, TWebCopyCode(copy_.PageType), files));
    const std::string gone = TPageTexts(AssetsFolder() + "Loc/").HtmlForAll("qsWebCopyGone");
    TFtpResult result;
    session_.Ask.RunWithProgress(Loc("qsHistoWebCopyPrepare"), true, [&](TProgress &progress) {
      TGrids grids(page, folder);
      if (request.IsTest) WriteTests(campaign.Recipients, request.Tests, grids);
      else WriteRows(campaign.Recipients, request.Lists.get(), grids, progress);
      const int last = grids.End(files);
      // The page comes last: whoever opens it meanwhile finds the old one whole.
      WriteQuickly(folder / page.Code().GetPageName(), page.Page(last, gone));
      files.push_back({folder / page.Code().GetPageName(), page.Code().GetPageName()});
      result = Upload(files, progress);
      if (result.State == FtpState::Done) DropGridsAfter(last, progress);
    });
    return result.State == FtpState::Done ? "" : result.LastFtpError;
  }

private:
  TFtpResult Upload(const std::vector<TSiteFile> &files, TProgress &progress) {
    std::vector<TFtpFile> remote;
    for (const TSiteFile &file : files)
      remote.push_back({file.LocalFile, site_.HostFolder + folder_ + file.RemoteName});
    TFileProgress named(progress, site_.NickName);
    TFtpResult result = FtpUploadTogether(login_, remote, named, &connection_);
    if (result.State == FtpState::Cancelled) result.LastFtpError = Loc("qsNetErrorStopped");
    return result;
  }

  /// Those of a longer list hold people whom somebody may have deleted since.
  void DropGridsAfter(int last, TProgress &progress) {
    constexpr int most = 10'000; // should a server say yes to everything
    TFtpUpload grid = login_;
    for (int number = last + 1; number < last + most && !progress.Stop().stop_requested(); ++number) {
      grid.ftpFile = site_.HostFolder + folder_ + TWebCopyCode(copy_.PageType).GetGridFileName(number);
      if (!FtpDelete(grid, progress, &connection_)) return;
    }
  }

  /// Empty when no stranger will read the addresses there.
  std::string WhyNotHere() {
    const char *language = copy_.PageType == TWebCopyPageType::wcptPHP ? "PHP" : "ASP";
    TWebCopyTrial trial;
    session_.Ask.RunWithProgress(LocFormat("qsTestingsite", site_.NickName), true, [&](TProgress &progress) {
      trial = TryWebCopy(login_, site_.HostFolder + folder_, site_.HostWebFolder + folder_, copy_.PageType, progress,
                         connection_);
    });
    switch (trial.Result) {
    case TrialResult::Runs: return "";
    case TrialResult::ShowsText: return LocFormat("qsWebCopyShowsText", site_.HostWebFolder, language);
    case TrialResult::NotUploaded: return trial.Error;
    case TrialResult::Stopped: return Loc("qsNetErrorStopped");
    case TrialResult::Unknown: break;
    }
    const TActQuestion question{.text = LocFormat("qsWebCopyUnknownSite", site_.HostWebFolder, language),
                                .caption = Loc("qsDialogCaptionAttention"),
                                .acts = {"qsPublishCopy"},
                                .destroys = true};
    return AskAct(session_.Ask, question) ? "" : LocFormat("qsWebCopyNotSeen", site_.HostWebFolder);
  }

  TSession &session_;
  const TWebCopyInfos &copy_;
  const TUploadFtpSite &site_;
  const TFtpUpload &login_;
  const std::string folder_;
  TFtpConnection connection_;
};

} // namespace

std::string PublishWebCopy(TSession &session, const TWebCopyRequest &request) {
  const TWebCopyInfos *copy = session.WebCopy();
  const TUploadFtpSite *site = session.WebCopySite();
  if (!site) return Loc("qsWebCopyMustSelectFTP");
  const auto login = LogInto(session, *site);
  if (!login) return Loc("qsNetErrorStopped");
  try {
    return TPublication(session, *copy, *site, *login).Publish(request);
  } catch (const EAbort &) {
    return Loc("qsNetErrorStopped");
  }
}
