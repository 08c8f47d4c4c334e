// The window behind "More..." and all exports: criteria, and for an export its format, its file and how far it is.
#pragma once
#include "exchange/lists/ExportFormats.h"
#include "exchange/lists/windows/MarkExport.h"
#include "jobs/Jobs.h"
#include "ui/TradForm.h"

class QProgressBar;
class QPushButton;
class QStackedWidget;
class TCriteriaPage;
class TFilePage;
class TFormatPage;

class TFormMarkExport : public TTradForm {
  Q_OBJECT
public:
  TFormMarkExport(TWorkspace &workspace, TMarkExport &request);
  ~TFormMarkExport() override;
  void Run();

protected:
  void done(int result) override;

private:
  enum Page { CriteriaStep, FormatStep, FileStep, ProgressStep };
  bool IsExport() const;
  void MakeButtons();
  void ShowPage(int page);
  void UpdateWizardButtons();
  void Next();
  void Previous();

  /// Marks those who meet the criteria, or gives them to the map.
  void DoMark();
  std::vector<TRow> ShownRows() const;
  /// Of the scope; criteria are asked on the worker.
  std::vector<TRowId> ChosenRows() const;

  struct TResult {
    bool IsDone = false;
    std::optional<TDataList> Table; // for a database of the company
  };
  void Start();
  /// Everything that the worker needs, with copies of its own.
  std::function<void(TJob &, TResult &)> Work(std::optional<TExportOptions> options) const;
  void Ended(TResult &result);

  TWorkspace &workspace_;
  TMarkExport &request_;
  QStackedWidget *pages_;
  TCriteriaPage *criteria_;
  TFormatPage *format_ = nullptr;
  TFilePage *file_ = nullptr;
  QProgressBar *progress_ = nullptr;
  QPushButton *previous_, *next_, *cancel_;
  TJobHandle job_;
  std::optional<TDataList> forDatabase_;
};
