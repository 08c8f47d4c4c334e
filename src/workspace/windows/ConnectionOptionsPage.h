// Options: how the program reaches its online service and the web.
#pragma once
#include "online/ProxyAuthenticate.h"
#include "ui/dialogs/FormOptionsAffichage.h"

class QCheckBox;
class QLineEdit;
class QSpinBox;
class QVBoxLayout;
class TWorkspace;

class TConnectionOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  explicit TConnectionOptionsPage(TWorkspace &workspace);
  bool Check() override;
  void Apply() override;

private:
  void AddServiceKey(QVBoxLayout &column);
  void AddProxy(QVBoxLayout &column);
  void AddTimeOut(QVBoxLayout &column);
  std::string KeyInField() const;
  TWorkspace &workspace_;
  std::string key_; // of the service, as it is stored
  TProxyAuthenticate proxy_;
  QLineEdit *serviceKey_, *proxyLogin_, *proxyPassword_;
  QCheckBox *proxyActive_;
  QSpinBox *timeOut_;
};
