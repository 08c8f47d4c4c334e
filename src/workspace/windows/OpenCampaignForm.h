// The dialog that lists the campaigns and archives: to open one, to take something of it, to archive or to delete them.
#pragma once
#include "ui/TradForm.h"
#include <string>

class QPushButton;
class TSelCmpFrame;
class TWorkspace;

class TOpenCampaignForm : public TTradForm {
  Q_OBJECT
public:
  enum class Purpose { Open, Destroy, Archive, TakeHtml, TakeText, TakeHeader, TakeRecipients };
  TOpenCampaignForm(TWorkspace &workspace, Purpose purpose);

  /// The folder of the chosen campaign, or the chosen archive; empty when none was.
  std::string Execute();

private:
  void FillList();
  void OkButClick();
  void DestroyCampaign();
  void ArchiveMarked();
  TWorkspace &workspace_;
  Purpose purpose_;
  TSelCmpFrame *frame_;
  QPushButton *ok_;
};

/// Lists come in from other campaigns and archives, too.
void AddCampaignSource(TWorkspace &workspace);
