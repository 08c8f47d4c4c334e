/*
 * Runs the counting as a job and joins its end with the arrival of the message's picture, which
 * may come in either order. Both call BuildLinks, which does nothing until both are there, so the
 * second of them builds the links page. Success, failure and a stop all go through End, which
 * clears the run before it emits Ended. GiveUp clears in the same way but emits no signal itself.
 */
#include "reports/statistics/windows/ReportingForm.h"
#include "base/Errors.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>

TReportingForm::TReportingForm(TJobs &jobs)
    : jobs_(jobs), state_(Named<QLabel>("StateLabel")), bar_(Named<QProgressBar>("ProgressBar")),
      cancel_(Named<QPushButton>("CancelButton")) {
  setObjectName("ReportingForm");
  bar_->setFixedWidth(360);
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Row);
  column->addStretch(2);
  for (QWidget *widget : std::initializer_list<QWidget *>{state_, bar_, cancel_})
    column->addWidget(widget, 0, Qt::AlignHCenter);
  column->addStretch(3);
  connect(cancel_, &QPushButton::clicked, this, [this] {
    cancel_->setEnabled(false);
    // Once counting is over no job is left to cancel and only the picture is awaited, so the run
    // is ended here. The empty outcome means not done and no problem, which is how a stop is told.
    isCounted_ ? End({}) : job_.Cancel();
  });
}

void TReportingForm::Execute(TReportSetup setup, const TMessageToPaint &message) {
  // Has to come before the flag is set, because it resets it.
  GiveUp();
  isRunning_ = true;
  cancel_->setText(QString::fromStdString(Loc("qsCancel")));
  cancel_->setEnabled(true);
  ShowProgress(0, 0, Loc("qsReportPrepareMsg"));
  // GiveUp leaves both pointers alone, so the report can still be read after the run has ended.
  shown_ = report_ = std::make_shared<TTrackingReport>(std::move(setup));
  picture_.Take(message, [this](TPaintedMessage painted) {
    message_ = std::move(painted);
    BuildLinks();
  });
  job_ = jobs_.Start<TOutcome>(
      [this, report = report_](TJob &job, TOutcome &outcome) {
        try {
          report->Initialize();
          report->AnalyzeHits(job);
          job.Say(Loc("qsReportPagesGenerationMsg"));
          constexpr int Pages = static_cast<int>(std::size(HtmlPages));
          for (int page = 0; page < Pages - 1; ++page) { // that of the links waits for the picture
            if (!job.Step(page, Pages)) throw EAbort();
            report->BuildPage(HtmlPages[page], TChartPainter());
            job.Tell([this, page] { emit PageBuilt(page); });
          }
          outcome.IsDone = true;
        } catch (const EAbort &) {
        } catch (const ETovarelle &error) {
          outcome.Problem = error.what();
        }
      },
      {.OnEnd =
           [this](TOutcome &outcome) {
             // Set before BuildLinks, which returns at once without it.
             isCounted_ = outcome.IsDone;
             outcome.IsDone ? BuildLinks() : End(outcome);
           },
       .OnProgress = [this](int64_t done, int64_t total, const std::string &text,
                            bool &) { ShowProgress(done, total, text); }});
}

void TReportingForm::GiveUp() {
  job_.Drop();
  picture_ = {};
  message_.reset();
  isRunning_ = isCounted_ = false;
}

void TReportingForm::BuildLinks() {
  if (!isCounted_ || !message_) return;
  TOutcome outcome{.IsDone = true, .Problem = {}};
  try {
    report_->HotSpots = WriteHotZones(*message_, report_->Figures(), report_->Setup().OutputPath);
    report_->BuildPage(ReportPage::Links, TChartPainter());
    emit PageBuilt(static_cast<int>(ReportPage::Links));
  } catch (const ETovarelle &error) {
    outcome = {.IsDone = false, .Problem = error.what()};
  }
  End(outcome);
}

void TReportingForm::End(const TOutcome &outcome) {
  GiveUp();
  emit Ended(outcome.IsDone, QString::fromStdString(outcome.Problem));
}

void TReportingForm::ShowProgress(int64_t done, int64_t total, const std::string &text) {
  // A range from 0 to 0 makes the bar show activity without an amount. With a total, 3 of 8 gives
  // 300 / 8, cut to 37.
  bar_->setRange(0, total > 0 ? 100 : 0);
  if (total > 0) bar_->setValue(static_cast<int>(done * 100 / total));
  if (!text.empty()) state_->setText(QString::fromStdString(text));
}
