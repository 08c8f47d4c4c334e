// What the program is doing right now. The main window enables its menus and pages by it, and long work asks it
// before it begins. Nothing stores these flags.
#pragma once
#include <QObject>
#include <cstdint>

enum class AppFlag : int {
  Started = 0,  // the start has ended; never cleared
  StopSend = 1, // the person asked the send to stop
  SendPaused = 2,
  Sending = 3,
  Loading = 5, // a campaign is being opened: what editors report is no change
  TestSend = 6,
  Saving = 7,
  Blocking = 8,  // a job must end before pages change or the program closes
  Importing = 9, // the recipient list is being filled
  ScheduledSend = 11,
  PreparingWebCopy = 12,
  HeatPicture = 13,
  BrowserPreview = 14,
  CampaignFromAnother = 15,
  LastStartStep = 16, // set once, when the last step of the start begins
  PreviewSend = 17,
  DeveloperTools = 18 // their menus are shown
};

class TAppFlags : public QObject {
  Q_OBJECT
public:
  void SetAppFlag(AppFlag flag, bool on);
  bool GetAppFlag(AppFlag flag) const { return flags_ >> static_cast<int>(flag) & 1; }
  /// All flags as one number.
  uint32_t All() const { return flags_; }

  bool AreMenusEnabled() const { return !GetAppFlag(AppFlag::Sending); }
  bool ArePagesEnabled() const { return AreMenusEnabled() && GetAppFlag(AppFlag::Started); }

signals:
  void Changed(AppFlag flag);

private:
  uint32_t flags_ = 0;
};

/// Holds a flag for as long as it lives.
class TFlagged {
public:
  TFlagged(TAppFlags &flags, AppFlag flag) : flags_(flags), flag_(flag) { flags_.SetAppFlag(flag, true); }
  ~TFlagged() { flags_.SetAppFlag(flag_, false); }
  TFlagged(const TFlagged &) = delete;
  TFlagged &operator=(const TFlagged &) = delete;

private:
  TAppFlags &flags_;
  AppFlag flag_;
};
