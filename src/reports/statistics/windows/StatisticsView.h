// The tab of the statistics: the pages of the campaign's report, which is made when somebody looks at it and something has
// changed since, and the commands to print and export them.
#pragma once
#include "base/Paths.h"
#include "reports/statistics/ReportDocument.h"
#include "ui/web/IE4WebBrowser.h"
#include <QWidget>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

class QAction;
class QLabel;
class QPushButton;
class QStackedWidget;
class QToolButton;
class TFormTexts;
class TReportingForm;
class TToolRow;
class TWorkspace;

class TStatisticsView : public QWidget {
  Q_OBJECT
public:
  explicit TStatisticsView(TWorkspace &workspace);
  ~TStatisticsView() override;
  /// The tab came into view.
  void Entered();
  /// Something the report shows is another than when it was made.
  bool ParamsChanged() const { return made_ != State(CountMails()); }
  /// How many people hit each link, by its id; empty while there is no report of the present results.
  std::map<int32_t, int64_t> DistinctHits() const;

  /// The section of the help that tells of the page shown.
  std::string HelpTopic() const { return "hprp" + ExtractFilenameNoExt(TTrackingReport::FileOf(page_)); }

  void ShowPage(ReportPage page);
  /// Into a PDF file when one is given.
  void Print(const std::vector<TDocumentPage> &pages, const std::string &pdf = "");

signals:
  /// A report was made, or the one that was there isn't true any more.
  void ReportChanged();

private:
  void MakeToolBar(TToolRow &row);
  void AddMenu(TToolRow &row, const char *name, const char *icon,
               const std::vector<std::pair<const char *, std::function<void()>>> &entries);
  std::shared_ptr<TIEExternalAutoObject> MakeExternal();
  void Follow(const std::string &address);
  std::optional<TContentFile> Serve(const std::string &path) const;

  std::optional<int64_t> CountComplaints() const;
  int64_t CountReturned() const;
  /// Looks through all bounces: once for each click.
  struct TMails {
    int64_t Returned;
    std::optional<int64_t> Complaints;
  };
  TMails CountMails() const { return {CountReturned(), CountComplaints()}; }
  std::string State(const TMails &mails) const;
  void Build(const TMails &mails);
  void DropBitmaps() const;
  void PageBuilt(ReportPage page);
  /// Where the pages would be. What can be repeated has left no report.
  void Tell(const std::string &text, bool canRepeat);
  std::set<ReportPage> EmptyPages() const;
  void ShowCommands();
  void FillTexts();

  /// Without one there is at least the list of links.
  std::shared_ptr<const TTrackingReport> Report() const;
  std::string Served(const std::string &file) const;
  std::string AddressOf(const TDocumentPage &page) const;
  TDocumentPage Shown() const;
  void PrintMore();
  void Export(const std::vector<TDocumentPage> &pages, RtfForm form);
  void ExportMore(RtfForm form);

  TWorkspace &workspace_;
  TFormTexts *texts_;
  QStackedWidget *stack_;
  TIE4WebBrowser *browser_;
  TReportingForm *reporting_;
  QWidget *message_;
  QLabel *messageText_;
  QPushButton *repeat_;
  std::map<ReportPage, QToolButton *> pageButtons_;
  std::vector<QAction *> pageCommands_, listCommands_; // what needs a report, and what needs links
  std::map<ReportPage, size_t> periods_{{ReportPage::Global, 0}, {ReportPage::Clicks, 0}, {ReportPage::Opens, 0}};
  ReportPage page_ = ReportPage::Global;
  std::set<ReportPage> built_;
  int builds_ = 0;
  std::string made_; // State when the report was begun; empty without one
  int waiting_ = 0;  // people who still waited at the platform then
};
