/*
 * Keeps a modal window open while a job runs, and returns when the job has ended. One Run wraps a
 * function into a job and carries its exception to the caller; it uses the other, which takes a
 * job started by a callback. Progress goes to ShowProgress, and the job's end closes the window
 * through done. The button, Escape and the window's cross merely ask the job to stop, so the
 * window stays until the work gives in.
 */
#include "ui/WaitForm.h"
#include "shared/Loc.h"
#include "shared/Numbers.h"
#include "ui/Look.h"
#include "ui/NoDialogs.h"
#include "ui/PostOnce.h"
#include <QCloseEvent>
#include <QCoreApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>
#include <exception>

TWaitForm::TWaitForm(const std::string &caption, bool canStop)
    : TTradForm("WaitForm"), caption_(QString::fromStdString(caption)), text_(new QLabel), bar_(new QProgressBar) {
  setWindowTitle(QString::fromStdString(ProductTitle()));
  text_->setTextFormat(Qt::PlainText);
  text_->setWordWrap(true);
  text_->setText(caption_);
  // An empty range shows a bar that moves without an end, until a total is known.
  bar_->setRange(0, 0);
  bar_->setMinimumWidth(360);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Row);
  column->addWidget(text_);
  column->addWidget(bar_);
  // stop_ stays null then, and Stop does nothing, so Escape and the cross have no effect either.
  if (!canStop) return;
  stop_ = new QPushButton(QString::fromStdString(Loc("qsCancel")));
  stop_->setObjectName("StopBut");
  // The button has the focus, but Enter must not stop the work by accident; Space still presses
  // it.
  stop_->setAutoDefault(false);
  connect(stop_, &QPushButton::clicked, this, &TWaitForm::Stop);
  column->addWidget(stop_, 0, Qt::AlignRight);
  stop_->setFocus();
}

void TWaitForm::Run(TJobs &jobs, const std::function<void(TProgress &)> &work) {
  using TFailure = std::exception_ptr;
  // The job refers to this variable and to work, which is possible because the inner Run doesn't
  // return while the job is running.
  TFailure failure;
  Run([&](TJobProgress onProgress, std::function<void()> onEnd) {
    return jobs.Start<TFailure>(
        [this, &work](TJob &job, TFailure &thrown) {
          try {
            work(job);
          } catch (...) {
            // The exception is kept as the job's result and thrown again in Run, after the window
            // has closed.
            thrown = std::current_exception();
          }
        },
        {.OnEnd =
             [&failure, onEnd = std::move(onEnd)](TFailure &thrown) {
               // Stored before onEnd, which closes the window.
               failure = thrown;
               onEnd();
             },
         .OnProgress = std::move(onProgress)});
  });
  if (failure) std::rethrow_exception(failure);
}

void TWaitForm::Run(const TStart &start) {
  TNoDialogs::Check(); // before there is a thread that nobody would wait for
  const THeldWork held;
  job_ =
      start([this](int64_t done, int64_t total, const std::string &text, bool &) { ShowProgress(done, total, text); },
            [this] { done(Modal::Ok); });
  ShowModal();
  // The program may be told to quit meanwhile; the work, which may be asking something, must come to its end.
  job_.Cancel();
  while (job_.Running()) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

void TWaitForm::ShowProgress(int64_t done, int64_t total, const std::string &text) {
  bar_->setRange(0, total > 0 ? 1000 : 0); // the counts may not fit the bar's numbers
  // In thousandths: 3 of 4 gives 750, and so do 3 of 4 billion, which an int couldn't hold.
  if (total > 0) bar_->setValue(int(1000.0 * double(done) / double(total)));
  if (!text.empty()) text_->setText(QString::fromStdString(text));
  // Without an end in sight people see what has come in.
  else if (total <= 0 && done > 1) text_->setText(caption_ + " " + QString::fromStdString(NumberText(done)));
}

// A request only: the disabled button shows that it was taken, and the window waits for the job's
// end.
void TWaitForm::Stop() {
  if (!stop_) return;
  job_.Cancel();
  stop_->setEnabled(false);
}

// The base class isn't called, as it would note the form as closed and let it go while the job
// still runs.
void TWaitForm::closeEvent(QCloseEvent *event) {
  Stop();
  event->ignore();
}
