// Which folders of Outlook to collect bounces from. The window stays for further collections.
#pragma once
#include "deliverability/Collections.h"
#include "deliverability/MicrosoftOutlook.h"
#include "ui/TradForm.h"

class QPushButton;
class QTreeWidget;
class TWorkspace;
class QTreeWidgetItem;

class TFormOutlookSelFolder : public TTradForm {
  Q_OBJECT
public:
  TFormOutlookSelFolder(TWorkspace &workspace, std::unique_ptr<TOutlookSession> session, bool keep);

private:
  void ShowFolders(std::vector<TMAPI_FolderInfo> folders);
  void CheckAll(Qt::CheckState state);
  void Check(QTreeWidgetItem *item, Qt::CheckState state);
  std::vector<std::string> Chosen() const;
  void Collect();

  TWorkspace &workspace_;
  QTreeWidget *tree_;
  QPushButton *ok_;
  bool keep_;
};
