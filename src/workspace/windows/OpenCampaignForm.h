// The dialog that lists the campaigns: to open one, to take its message or text version, or to delete them.
#pragma once
#include "ui/TradForm.h"
#include <string>

class QPushButton;
class TSelCmpFrame;
class TWorkspace;

class TOpenCampaignForm : public TTradForm {
  Q_OBJECT
public:
  enum class Purpose { Open, Destroy, TakeHtml, TakeText };
  TOpenCampaignForm(TWorkspace &workspace, Purpose purpose);

  /// The folder of the chosen campaign; empty when none was.
  std::string Execute();

private:
  void FillList();
  void OkButClick();
  void DestroyCampaign();
  TWorkspace &workspace_;
  Purpose purpose_;
  TSelCmpFrame *frame_;
  QPushButton *ok_;
};
