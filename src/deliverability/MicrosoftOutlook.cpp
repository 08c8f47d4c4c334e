#include "deliverability/MicrosoftOutlook.h"
#include "shared/Strings.h"
#include <algorithm>
#include <exception>

namespace {

int CountMessages(TOutlookFolder &folder, int items) {
  int count = 0;
  for (int number = 1; number <= items; ++number) count += folder.Kind(number) != OutlookItem::Other;
  return count;
}

} // namespace

void TMicrosoftOutlook::InitArbo() {
  folders_.clear();
  itemTotal_ = 0;
  if (!session_) return;
  try {
    newsFeeds_ = session_->NewsFeedsID();
    TOutlookFolder::TList stores = session_->Stores();
    std::reverse(stores.begin(), stores.end());
    Walk(stores, "", 1);
  } catch (const std::exception &) {
    // What was found until then can be collected from.
  }
}

void TMicrosoftOutlook::Walk(const TOutlookFolder::TList &folders, const std::string &parent, int level) {
  for (const auto &folder : folders) {
    if (!folder->HoldsMail()) continue;
    const std::string id = folder->EntryID();
    if (!newsFeeds_.empty() && EqualNoCase(id, newsFeeds_)) continue;
    const int items = folder->ItemCount();
    folders_.push_back({.Folder = folder,
                        .EntryID = id,
                        .ParentEntryID = parent,
                        .Name = folder->Name(),
                        .Level = level,
                        .MessageCount = CountMessages(*folder, items),
                        .ItemCount = items});
    itemTotal_ += items;
    Walk(folder->Folders(), id, level + 1);
  }
}

const TMAPI_FolderInfo *TMicrosoftOutlook::GetFolderByID(std::string_view entryId) const {
  const auto found = std::find_if(folders_.begin(), folders_.end(), [entryId](const TMAPI_FolderInfo &folder) {
    return EqualNoCase(folder.EntryID, entryId);
  });
  return found == folders_.end() ? nullptr : &*found;
}

std::string TMicrosoftOutlook::GetMessageInFolderID(std::string_view entryId, int number) const {
  const TMAPI_FolderInfo *info = GetFolderByID(entryId);
  if (!info || number < 1 || number > info->Folder->ItemCount()) return {};
  TOutlookFolder &folder = *info->Folder;
  switch (folder.Kind(number)) {
  case OutlookItem::Mail: return folder.Text(number);
  case OutlookItem::FailureReport:
    return std::string(ReportMark) + folder.Subject(number) + "\r\n" + folder.Text(number);
  default: return {};
  }
}
