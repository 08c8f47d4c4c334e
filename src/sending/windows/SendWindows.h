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

  void ShowPlace(SendPlace place) override;
  void ShowField(const std::string &field) override { field_ = field; }
  void ShowMarkedRecipients() override { isMarkedWanted_ = true; }
  int ShowTrackingForm(ServicePage page, const std::string &address) override;
  bool EditWebCopy() override { return EditOwnCopy && EditOwnCopy(); }
  std::function<bool()> EditOwnCopy;
  void EnterServiceKey() override;
  bool CheckFormDoCheck(const TSendNumbers &numbers, bool html, const TRowFaults &faults) override;
  /// The checklist for somebody who isn't sending: it names all that is missing.
  void ShowChecklist();

  /// Pages can't change during a send: what was asked for is shown when it has ended.
  void ShowWantedPlace();

signals:
  void PageWanted(const std::string &page, const std::string &tab);
  /// See TMainPage.
  void OptionsWanted(int page);

private:
  bool DoCheck(bool html, const TRowFaults &faults, const TSendNumbers *numbers); // none: nothing is sent
  TWorkspace &workspace_;
  SendPlace place_ = SendPlace::None;
  std::string field_;
  bool isMarkedWanted_ = false;
};
