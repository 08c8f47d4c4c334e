// Reads the mail folders of Outlook and their messages.
//
//   TMicrosoftOutlook outlook(open());
//   outlook.InitArbo();
//   for (const TMAPI_FolderInfo &folder : outlook.Folders()) ...
#pragma once
#include "deliverability/OutlookSession.h"
#include <string_view>

struct TMAPI_FolderInfo {
  std::shared_ptr<TOutlookFolder> Folder;
  std::string EntryID, ParentEntryID; // the top folder of a store has no parent
  std::string Name;
  int Level = 1;
  int MessageCount = 0; // mails and reports
  int ItemCount = 0;
};

class TMicrosoftOutlook {
public:
  /// What the text of a report begins with; its subject and its body follow, each on a new line.
  static constexpr std::string_view ReportMark = "OTLK_ReportItem:\r\n";

  /// Without a session there are no folders.
  explicit TMicrosoftOutlook(std::unique_ptr<TOutlookSession> session) : session_(std::move(session)) {}

  bool IsOpen() const { return session_ != nullptr; }
  /// Reads the tree of folders. When Outlook fails on the way, those found until then stay.
  void InitArbo();
  /// A folder comes behind its parent.
  const std::vector<TMAPI_FolderInfo> &Folders() const { return folders_; }
  int ItemTotal() const { return itemTotal_; }
  const TMAPI_FolderInfo *GetFolderByID(std::string_view entryId) const;
  /// Empty when there is no such folder or message, and for items that tell of no mail that came back.
  std::string GetMessageInFolderID(std::string_view entryId, int number) const;

private:
  void Walk(const TOutlookFolder::TList &folders, const std::string &parent, int level);
  std::unique_ptr<TOutlookSession> session_;
  std::vector<TMAPI_FolderInfo> folders_;
  std::string newsFeeds_;
  int itemTotal_ = 0;
};
