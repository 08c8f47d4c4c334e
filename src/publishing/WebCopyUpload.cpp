#include "publishing/WebCopyUpload.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "message/MsgBuilder.h"
#include "message/WebCopyPage.h"
#include "publishing/RemoteNames.h"
#include "publishing/SiteUploads.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <filesystem>
#include <set>
#include <stdlib.h>

namespace {

/// A folder that nobody else can read: the grids hold the addresses of the recipients.
class TPrivateFolder {
public:
  TPrivateFolder() : path_((std::filesystem::temp_directory_path() / "webcopyXXXXXX").string()) {
    if (!mkdtemp(path_.data())) throw EFileError(path_, errno);
  }
  ~TPrivateFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TPrivateFolder(const TPrivateFolder &) = delete;
  TPrivateFolder &operator=(const TPrivateFolder &) = delete;
  std::string operator/(const std::string &name) const { return path_ + "/" + name; }

private:
  std::string path_;
};

/// What travels inside the message lies beside the page, each under a name of its own. The rest stays on the web.
TEmbeddedAddresses TakeObjects(const TMessageSnapshot &message, const TWebCopyCode &code,
                               std::vector<TSiteFile> &files) {
  TEmbeddedAddresses names;
  TRemoteNames taken;
  taken.Take(code.GetPageName());
  for (const TMsgBuilder::TObject &object : TMsgBuilder(message).Objects()) {
    const std::string name = WebString(UrlToFilename(object.Address));
    const std::string remote = taken.Take(SafeRemoteName(name, ReadFile(object.File)));
    names.emplace(object.Address, HTTPEncode(remote));
    files.push_back({object.File, remote});
  }
  return names;
}

class TGrids {
public:
  TGrids(const TWebCopyPage &page, const TPrivateFolder &folder) : page_(page), folder_(folder) {}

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
      WriteFile(path, (written_.contains(grid) ? ReadFile(path) : page_.GridHeader()) + page_.Code().GetGridFooter());
      files.push_back({path, name});
    }
    return last;
  }

private:
  void Close() {
    if (open_.empty()) return;
    WriteFile(folder_ / page_.Code().GetGridFileName(number_), std::exchange(open_, {}));
    written_.insert(number_);
  }
  const TWebCopyPage &page_;
  const TPrivateFolder &folder_;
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

} // namespace

std::string PublishWebCopy(TSession &session, const TWebCopyRequest &request) {
  const TCampaign &campaign = session.Campaign;
  const TWebCopyInfos *copy = session.WebCopies.GetItemByID(campaign.Preferences.WebCopyId);
  const TUploadFtpSite *site = copy ? session.UploadSites.Find(copy->FTPNickName) : nullptr;
  if (!site) return Loc("qsWebCopyMustSelectFTP");
  const TPrivateFolder folder;
  std::vector<TSiteFile> files;
  const TMessageSnapshot message = session.Snapshot(BuildPurpose::Send);
  const TWebCopyPage page(message, copy->PageType, TakeObjects(message, TWebCopyCode(copy->PageType), files));
  try {
    session.Ask.RunWithProgress(Loc("qsHistoWebCopyPrepare"), true, [&](TProgress &progress) {
      TGrids grids(page, folder);
      if (request.IsTest) WriteTests(campaign.Recipients, request.Tests, grids);
      else WriteRows(campaign.Recipients, request.Lists.get(), grids, progress);
      const int last = grids.End(files);
      // The page comes last: whoever opens it meanwhile finds the old one whole.
      WriteFile(folder / page.Code().GetPageName(), page.Page(last));
      files.push_back({folder / page.Code().GetPageName(), page.Code().GetPageName()});
    });
  } catch (const EAbort &) {
    return Loc("qsNetErrorStopped");
  }
  if (UploadFilesToFtp(session, *site, WebCopyFolder(campaign.Preferences.CampaignId), files, true)) return "";
  for (const TSiteFile &file : files)
    if (!file.Error.empty()) return file.Error;
  return Loc("qsNetErrorStopped");
}
