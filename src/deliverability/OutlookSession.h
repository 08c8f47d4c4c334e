// What a collection needs of Outlook: its mail folders and their items. Outlook doesn't exist on this system, so the
// program opens no session; everything behind this interface works with any store that offers one.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

enum class OutlookItem {
  Mail,
  FailureReport, // a mail didn't arrive
  OtherReport,   // it arrived, or was read
  Other
};

/// Items are numbered from 1. Everything may throw when Outlook fails; texts are UTF-8.
class TOutlookFolder {
public:
  using TList = std::vector<std::shared_ptr<TOutlookFolder>>;
  virtual ~TOutlookFolder() = default;
  virtual std::string EntryID() = 0;
  virtual std::string Name() = 0;
  /// Not contacts, a calendar or tasks.
  virtual bool HoldsMail() = 0;
  virtual TList Folders() = 0;
  virtual int ItemCount() = 0;
  virtual OutlookItem Kind(int number) = 0;
  virtual std::string Subject(int number) = 0;
  /// A mail as it was received, with its header; the text of a report.
  virtual std::string Text(int number) = 0;
};

class TOutlookSession {
public:
  virtual ~TOutlookSession() = default;
  /// The top folder of each store.
  virtual TOutlookFolder::TList Stores() = 0;
  /// Empty where Outlook has no such folder.
  virtual std::string NewsFeedsID() = 0;
};

/// Gives none when Outlook isn't installed. A session is used by the thread that opened it.
using TOpenOutlook = std::function<std::unique_ptr<TOutlookSession>()>;
