// Makes the report of a campaign while this panel says how far it is. Counting, pages and charts are a job; the picture of
// the message is taken meanwhile, and the page of the links comes last.
#pragma once
#include "jobs/Jobs.h"
#include "reports/statistics/windows/ChartPainter.h"
#include "reports/statistics/windows/MessagePicture.h"
#include <QWidget>
#include <memory>
#include <optional>

class QLabel;
class QProgressBar;
class QPushButton;

class TReportingForm : public QWidget {
  Q_OBJECT
public:
  explicit TReportingForm(TJobs &jobs);

  /// A report that is being made is given up.
  void Execute(TReportSetup setup, const TMessageToPaint &message);
  void GiveUp();
  bool IsRunning() const { return isRunning_; }
  /// The report that was asked for last, with its counts once the first page is there.
  const std::shared_ptr<const TTrackingReport> &Report() const { return shown_; }

signals:
  void PageBuilt(int page);
  /// `problem` is empty when the person stopped it.
  void Ended(bool done, const QString &problem);

private:
  struct TOutcome {
    bool IsDone = false;
    std::string Problem;
  };
  void ShowProgress(int64_t done, int64_t total, const std::string &text);
  void BuildLinks();
  void End(const TOutcome &outcome);

  TJobs &jobs_;
  QLabel *state_;
  QProgressBar *bar_;
  QPushButton *cancel_;
  TJobHandle job_;
  TMessagePicture picture_;
  std::shared_ptr<TTrackingReport> report_;
  std::shared_ptr<const TTrackingReport> shown_;
  std::optional<TPaintedMessage> message_; // none while it is painted
  bool isRunning_ = false, isCounted_ = false;
};
