// The commands of the send pages that ask people something. They open dialogs, so they are called from posted code.
#pragma once
#include "jobs/Jobs.h"
#include "sending/SendSettings.h"
#include "session/CampaignFolders.h"
#include <functional>

struct TSignature;
enum class SenderPart;
class TWebCopyInfos;
class TWorkspace;

/// What the main button of the page starts.
enum class SendKind { Test, Now, Scheduled };

class TSendCommands {
public:
  explicit TSendCommands(TWorkspace &workspace);

  void Send(SendKind kind);
  void SmtpSetupButClick();
  /// Everybody counts as not written to again, after a question; a second one when results go with it.
  void InitSentFlags();
  /// What the platform would take for a send, after the account service was asked.
  void DisplayRoutingCost();
  void DeleteSignature();
  /// `id` is what was chosen in the list of web copies: "-1" and "-3" stand for a new one, empty or made from the model.
  void ChooseWebCopy(const std::string &id);
  /// True when it was confirmed.
  bool EditOwnCopy();
  void DeleteOwnCopy();
  /// Lets a person edit a web copy; true when it was confirmed. Given by the room that has the editor.
  std::function<bool(TWebCopyInfos &copy)> EditWebCopy;
  void EditSignature();
  /// The campaign gets the new one when the person makes it.
  void NewSignature();
  /// The former one stays when the person keeps a charset that this one doesn't fit.
  void ChooseSignature(const std::string &id);
  /// Lets a person edit a signature; true when it was confirmed. Given by the room that has the editor.
  std::function<bool(TSignature &signature)> EditContent;
  /// `value` is what was chosen in the list of languages, "-1" for the column of the list that tells it.
  void DoOptionClickEvent(const std::string &value);
  /// The page of the service by which people unsubscribe, in the browser.
  void UnsubscribePreview();
  /// What the platform offers, to people who have just left it and have no account with it.
  /// Offers the platform to who would rather not have to do with mail servers. True when the campaign uses it now.
  bool PromoteKDWOnAction();

private:
  bool IsOfAnotherCompany(SenderPart part, const std::string &id) const;
  std::string UsedElsewhere(std::string TCampaignFolder::*used, const std::string &id) const;
  bool MayLeaveOutEarlier();
  /// False when the person gives it up.
  bool IncludeAgain(const std::vector<std::string> &except);
  void SendScheduled();
  TWorkspace &w_;
  TSendSettings settings_;
  TJobHandle cost_;
};
