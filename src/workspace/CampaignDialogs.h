// The questions that need a window of their own. The program answers them with its dialogs, a test with a script.
#pragma once
#include <optional>
#include <string>
#include <vector>

struct TArchiveInfo;

/// A new campaign, or one of those that are there?
struct TNewOrExisting {
  std::string Caption, Text, NewChoice, ExistingChoice;
  std::vector<std::string> Campaigns; // names
  bool CanCancel = true;
  std::string Proposed = {}; // one of them, else the first
};

class TCampaignDialogs {
public:
  virtual ~TCampaignDialogs() = default;
  /// The folder of a campaign to open, or an archive; empty when none was chosen.
  virtual std::string SelectCampaign() = 0;
  /// The name of an existing campaign, empty for a new one, none when the person cancelled.
  virtual std::optional<std::string> ActionNewOrExisting(const TNewOrExisting &question) = 0;
  /// Tells which campaigns went into the archive.
  virtual void ShowArchiveReport(const std::vector<TArchiveInfo> &batch) = 0;
  /// Empty when none was chosen.
  virtual std::string SelectFolder(const std::string &title, const std::string &text, const std::string &start) = 0;
  /// A setting of the send page has to be completed first.
  virtual void ShowSendProperties() = 0;
  virtual void CopyToClipboard(const std::string &text) = 0;
};
