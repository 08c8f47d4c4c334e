#include "ui/WaitForm.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/NoDialogs.h"
#include <QCloseEvent>
#include <QCoreApplication>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>
#include <QVBoxLayout>
#include <exception>
#include <thread>

class TWaitForm::TReport : public TProgress {
public:
  explicit TReport(TWaitForm &form) : form_(form) {}
  bool Step(int64_t done, int64_t total) override {
    form_.done_.store(done, std::memory_order_relaxed);
    form_.total_.store(total, std::memory_order_relaxed);
    return !form_.stopped_.load(std::memory_order_relaxed);
  }
  void Say(std::string_view text) override {
    const std::lock_guard lock(form_.textLock_);
    form_.said_ = text;
  }

private:
  TWaitForm &form_;
};

TWaitForm::TWaitForm(const std::string &caption, bool canStop)
    : TTradForm("WaitForm"), text_(new QLabel), bar_(new QProgressBar), said_(caption) {
  setWindowTitle(QString::fromStdString(ProductTitle()));
  text_->setTextFormat(Qt::PlainText);
  text_->setWordWrap(true);
  bar_->setRange(0, 0);
  bar_->setMinimumWidth(360);
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  column->setSpacing(Space::Row);
  column->addWidget(text_);
  column->addWidget(bar_);
  if (canStop) {
    stop_ = new QPushButton(QString::fromStdString(Loc("qsCancel")));
    stop_->setObjectName("StopBut");
    stop_->setAutoDefault(false);
    connect(stop_, &QPushButton::clicked, this, &TWaitForm::Stop);
    column->addWidget(stop_, 0, Qt::AlignRight);
  }
  ShowProgress();
}

void TWaitForm::Run(const std::function<void(TProgress &)> &work) {
  TNoDialogs::Check(); // before there is a thread that nobody would wait for
  std::exception_ptr failure;
  bool ended = false;
  std::thread worker([&] {
    TReport report(*this);
    try {
      work(report);
    } catch (...) {
      failure = std::current_exception();
    }
    QMetaObject::invokeMethod(
        this, [&, this] { ended = true, done(Modal::Ok); }, Qt::QueuedConnection);
  });
  QTimer paint;
  connect(&paint, &QTimer::timeout, this, &TWaitForm::ShowProgress);
  paint.start(100);
  ShowModal();
  // The program may be told to quit meanwhile; the work, which may be asking something, must come to its end.
  stopped_ = true;
  while (!ended) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
  worker.join();
  if (failure) std::rethrow_exception(failure);
}

void TWaitForm::ShowProgress() {
  const auto total = total_.load(), done = done_.load();
  bar_->setRange(0, total > 0 ? 1000 : 0); // the counts may not fit the bar's numbers
  if (total > 0) bar_->setValue(int(1000.0 * double(done) / double(total)));
  const std::lock_guard lock(textLock_);
  text_->setText(QString::fromStdString(said_));
}

void TWaitForm::Stop() {
  if (!stop_) return;
  stopped_ = true;
  stop_->setEnabled(false);
}

void TWaitForm::closeEvent(QCloseEvent *event) {
  Stop();
  event->ignore();
}
