// Options: the way to the internet. The key of the online service, for programs on another computer than the service. The
// proxy itself is the desktop's; here is its login, and how long the program waits for its online services.
#pragma once
#include "online/ProxyAuthenticate.h"
#include "ui/dialogs/FormOptionsAffichage.h"

class QCheckBox;
class QFormLayout;
class QLabel;
class QLineEdit;
class TFormTexts;
class TNumberEdit;
class TWorkspace;

class TConnectionOptionsPage : public TOptionsPage {
  Q_OBJECT
public:
  explicit TConnectionOptionsPage(TWorkspace &workspace);
  /// The service doesn't know this computer, and whoever shows the page asks it again afterwards.
  void BeginWithKey();
  bool Check() override;
  void Apply() override;

private:
  void ShowSystemProxy();
  /// The field with the key, a button that copies it, and what it is for.
  void AddServiceKey(QFormLayout &fields);
  void AddLinksAddress(QFormLayout &fields);
  std::string KeyInField() const;
  TWorkspace &workspace_;
  std::string key_; // as it is stored
  bool isAskedAgain_ = false;
  TProxyAuthenticate stored_;
  QLabel *proxy_;
  QCheckBox *active_;
  QLineEdit *serviceKey_, *linksAddress_, *login_, *password_;
  TNumberEdit *timeOut_;
  TFormTexts *texts_;
};
