// The window before long work that the person waits for: what happens, how far it is, a button to stop it.
// The work runs on a thread of its own and tells its progress through Report.
#pragma once
#include "shared/Ask.h"
#include "ui/TradForm.h"
#include <atomic>
#include <functional>
#include <mutex>

class QLabel;
class QProgressBar;
class QPushButton;

class TWaitForm : public TTradForm {
  Q_OBJECT
public:
  TWaitForm(const std::string &caption, bool canStop);
  /// Runs the work and returns when it has ended; throws what it throws.
  void Run(const std::function<void(TProgress &)> &work);

protected:
  void reject() override { Stop(); } // only the end of the work closes the window
  void closeEvent(QCloseEvent *event) override;

private:
  class TReport;
  void Stop();
  void ShowProgress();
  QLabel *text_;
  QProgressBar *bar_;
  QPushButton *stop_ = nullptr;
  std::atomic<int64_t> done_ = 0, total_ = 0;
  std::atomic<bool> stopped_ = false;
  std::mutex textLock_;
  std::string said_;
};
