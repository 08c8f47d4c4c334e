// Follows the download of a newer version. It can't be closed before that has ended; then it says where the file lies,
// since the system's packages install it.
#pragma once
#include "online/Updates.h"
#include "ui/TradForm.h"

class QLabel;
class QPushButton;
class THtmlLabel;
class TimGauge;

class TfShowDownload : public TTradForm {
  Q_OBJECT
public:
  TfShowDownload(TSession &session, const TUpdate &update);
  bool IsDownloading() const { return job_.Running(); }
  /// The checked file; empty without.
  const std::string &File() const { return file_; }

protected:
  void reject() override;
  void closeEvent(QCloseEvent *event) override;

private:
  void Ended(const TDownloadedUpdate &result);
  QLabel *text_, *percent_;
  TimGauge *gauge_;
  QPushButton *open_, *close_;
  std::string file_;
  TJobHandle job_;
};
