// The checklist before a send. People confirm, give up, print it, or follow one of its links to the place where something
// is mended, which ends the send.
#pragma once
#include "sending/Checklist.h"
#include "ui/TradForm.h"
#include "ui/web/IE4WebBrowser.h"

class TCheckForm : public TTradForm {
  Q_OBJECT
public:
  explicit TCheckForm(const TChecklist &checklist);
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
