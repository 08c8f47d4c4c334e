// The list of campaigns and archives that people choose from, with what is known of the chosen one below it. Dialogs
// embed it.
// The order that people sort it in is kept in "Options.Ini".
#pragma once
#include "jobs/Jobs.h"
#include "ui/FormTexts.h"
#include <QTimer>
#include <QWidget>
#include <string>
#include <vector>

class QComboBox;
class QLabel;
class QTreeWidget;
class QTreeWidgetItem;

struct TSelCmpExecInfos {
  std::string CampaignsFolder = {};
  std::string ArchivesFolder = {}; // empty: no archives are offered
  bool ArchivesFirst = false;      // else people change over to them
  std::string OpenCampaign = {};   // its folder: it is chosen at first
  bool IncludeOpen = true;
  bool Ticks = false;       // several campaigns can be ticked
  bool OnlyTracked = false; // those whose statistics are off are left out
  bool StatusLine = true;
};

class TSelCmpFrame : public QWidget {
  Q_OBJECT
public:
  TSelCmpFrame(TJobs &jobs, const std::string &applicationData);
  ~TSelCmpFrame() override;

  /// Fills the list; called again it keeps the place of what was chosen, which may be gone.
  void Execute(const TSelCmpExecInfos &infos);
  bool IsEmpty() const;
  /// The folder of the chosen campaign, or the chosen archive; empty without one.
  std::string GetSelection() const;
  /// The names of the ticked ones.
  std::vector<std::string> GetMarkedCampaigns() const;
  void SetMarked(const std::string &name, bool ticked);

signals:
  /// Double click or Enter.
  void Confirmed();
  void Selected();

private:
  /// What the list shows, as the box over it counts.
  enum class Filter { Campaigns, Archives, All };
  void AddRow(const struct TCampaignEntry &campaign, bool isArchive);
  void AddArchives();
  void cbFilterTypeChange();
  QTreeWidgetItem *ShownRow(int from) const;
  void ReadSummary();
  void ShowSummary(const struct TCampaignSummary &summary);
  void SaveOptions() const;
  TJobs &jobs_;
  std::string applicationData_;
  TSelCmpExecInfos infos_;
  QComboBox *filter_;
  QTreeWidget *list_;
  QLabel *empty_; // where the campaigns would be
  QWidget *status_;
  QLabel *destCount_, *sendCount_, *firstSend_, *size_, *tracking_;
  bool hasArchives_ = false; // in the list
  QTimer selected_;
  TJobHandle reading_;
  TFormTexts *texts_;
};
