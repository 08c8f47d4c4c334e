// The dialogs and pages through which a send asks people.
#pragma once
#include "sending/SendDialogs.h"
#include <QObject>
#include <functional>
#include <string>

class TWorkspace;

class TSendWindows : public QObject, public TSendDialogs {
  Q_OBJECT
public:
  explicit TSendWindows(TWorkspace &workspace);

  void ShowPlace(SendPlace place) override { place_ = place; }
  void ShowMarkedRecipients() override { isMarkedWanted_ = true; }
  int ShowTrackingForm(ServicePage page, const std::string &address) override;
  bool EditWebCopy() override { return EditOwnCopy && EditOwnCopy(); }
  std::function<bool()> EditOwnCopy;
  bool CheckFormDoCheck(const TSendNumbers &numbers, bool html, const TRowFaults &faults) override;

signals:
  void PageWanted(const std::string &page, const std::string &tab);

private:
  /// Pages can't change during a send: the place is shown when it has ended.
  void SendEnded();
  TWorkspace &workspace_;
  SendPlace place_ = SendPlace::None;
  bool isMarkedWanted_ = false;
};
