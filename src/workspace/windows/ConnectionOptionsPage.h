// Options: the way to the internet. The proxy itself is the desktop's; here is its login, and how long the program waits
// for its online services.
#pragma once
#include "online/ProxyAuthenticate.h"
#include "ui/dialogs/FormOptionsAffichage.h"

class QCheckBox;
class QLabel;
class QLineEdit;
class TFormTexts;
class TNumberEdit;
class TWorkspace;

class TConnectionOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  explicit TConnectionOptionsPage(TWorkspace &workspace);
  bool Check() override;
  void Apply() override;

private:
  void ShowSystemProxy();
  TWorkspace &workspace_;
  TProxyAuthenticate stored_;
  QLabel *proxy_;
  QCheckBox *active_;
  QLineEdit *login_, *password_;
  TNumberEdit *timeOut_;
  TFormTexts *texts_;
};
