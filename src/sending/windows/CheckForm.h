// The checklist before a send. People confirm, give up, print it, or follow one of its links to the place where something
// is mended, which ends the send.
#pragma once
#include "sending/CampaignChecks.h"
#include "sending/Checklist.h"
#include "sending/SendOrder.h"
#include "ui/TradForm.h"
#include "ui/web/IE4WebBrowser.h"

class TCheckForm : public TTradForm {
  Q_OBJECT
public:
  /// `missing`: what keeps the campaign from being sent, each with its place. `onlyShows`: no send waits for an answer.
  explicit TCheckForm(const TChecklist &checklist, const std::vector<TSendRefusal> &missing = {},
                      bool onlyShows = false);
  ~TCheckForm() override;
  /// The button says to how many people the message goes, and when.
  void TellNumbers(const TSendNumbers &numbers);
  /// Where the link led that closed the form.
  SendPlace Place() const { return place_; }
  const std::string &Field() const { return field_; }

private:
  bool ViewerBeforeNavigate2(const std::string &address);
  void PrintBtnClick();
  bool ShowSection(const std::string &name) const;

  const TChecklist &checklist_;
  std::string missing_; // HTML
  std::shared_ptr<TIEExternalAutoObject> external_;
  TIE4WebBrowser *viewer_;
  std::unique_ptr<TIE4WebBrowser> printed_;
  SendPlace place_ = SendPlace::None;
  std::string field_;
};
