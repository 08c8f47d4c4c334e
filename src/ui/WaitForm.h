// The window before long work that the person waits for: what happens, how far it is, a button to stop it.
// The work is a job like any other.
#pragma once
#include "jobs/Jobs.h"
#include "ui/TradForm.h"
#include <functional>

class QLabel;
class QProgressBar;
class QPushButton;

class TWaitForm : public TTradForm {
  Q_OBJECT
public:
  TWaitForm(const std::string &caption, bool canStop);
  /// Runs the work and returns when it has ended; throws what it throws.
  void Run(TJobs &jobs, const std::function<void(TProgress &)> &work);
  /// The same for a job that another room starts. It gets these two callbacks.
  using TStart = std::function<TJobHandle(TJobProgress onProgress, std::function<void()> onEnd)>;
  void Run(const TStart &start);

protected:
  void reject() override { Stop(); } // only the end of the work closes the window
  void closeEvent(QCloseEvent *event) override;

private:
  void Stop();
  void ShowProgress(int64_t done, int64_t total, const std::string &text);
  const QString caption_;
  QLabel *text_;
  QProgressBar *bar_;
  QPushButton *stop_ = nullptr;
  TJobHandle job_;
};
