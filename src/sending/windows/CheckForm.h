// The checklist before a send. People confirm, give up, print it, or follow one of its links to the place where something
// is mended, which ends the send.
// Its button says to how many people the message goes, and when.
#pragma once
#include "sending/Checklist.h"
#include "sending/SendOrder.h"
#include "ui/TradForm.h"
#include "ui/web/IE4WebBrowser.h"

class TCheckForm : public TTradForm {
  Q_OBJECT
public:
  TCheckForm(const TChecklist &checklist, const TSendNumbers &numbers);
  ~TCheckForm() override;
  /// Where the link led that closed the form.
  SendPlace Place() const { return place_; }

private:
  bool ViewerBeforeNavigate2(const std::string &address);
  void PrintBtnClick();

  const TChecklist &checklist_;
  std::shared_ptr<TIEExternalAutoObject> external_;
  TIE4WebBrowser *viewer_;
  std::unique_ptr<TIE4WebBrowser> printed_;
  SendPlace place_ = SendPlace::None;
};
