// The window before a collection of bounces or complaints: what happens, how far it is, then what it has brought. Whoever seems to
// want no more messages is asked about right after it.
#pragma once
#include "deliverability/Collections.h"
#include "ui/TradForm.h"
#include <functional>

class QLabel;
class QProgressBar;
class QPushButton;
class TWorkspace;

class TCollectionForm : public TTradForm {
  Q_OBJECT
public:
  /// Starts the collection with these callbacks; false when it can't start.
  using TStart = std::function<bool(TCollections::TCallbacks)>;
  using TReport = std::string (*)(const TBouncesResults &results);
  TCollectionForm(TWorkspace &workspace, TReport report);
  /// Returns when the person has read the report. True when all went well.
  bool Run(const TStart &start);

protected:
  void reject() override;
  void closeEvent(QCloseEvent *event) override;

private:
  void ShowProgress(int64_t done, int64_t total, const std::string &text);
  void ShowReport(const TBouncesResults &results);
  void Stop();

  TWorkspace &workspace_;
  TReport report_;
  QLabel *picture_, *text_;
  QProgressBar *bar_;
  QPushButton *button_;
  bool isRunning_ = false, wentWell_ = false;
};
