// The two HTML pages "SendPage" (how the campaign is sent) and "SendPage2" (test or send). They show the settings of the
// open campaign and tell each change at once; one script object serves both.
#pragma once
#include "sending/windows/SendCommands.h"
#include "shared/Loc.h"
#include "ui/web/IE4WebBrowser.h"
#include <set>

class TSendViews : public QObject {
  Q_OBJECT
public:
  TSendViews(TWorkspace &workspace, QObject *parent);

  TIE4WebBrowser *const Sendwb, *const Sendwb2;

  /// Writes all settings into both pages.
  void UpdateSendPage();
  /// Who works without a mouse goes on with the choices of the page in sight.
  void TakeKeys();
  TSendCommands &Commands() { return commands_; }

signals:
  /// A link of a page names a section of the help.
  void HelpWanted(const std::string &topic);

private:
  std::shared_ptr<TIEExternalAutoObject> SendwbExternalObject();
  void AddValues(TIEExternalAutoObject &external);
  void AddServices(TIEExternalAutoObject &external);
  void Load();
  void Later(const std::string &name, std::function<void()> work);
  void ComboChanged(const std::string &name, const std::string &value);
  TPageValue BtnClick(const std::string &name, const std::string &argument);
  void CheckClick(TPageCall &call);
  void EditChanged(TPageCall &call);
  void ShowSettings(TPageChanges &page) const;
  void ShowChoices(TPageChanges &page) const;
  /// Whose addresses are taken when nobody enters one.
  void ShowUsual(TPageChanges &page) const;
  void ShowLogin(TPageChanges &page) const;
  void ShowTests(TPageChanges &page) const;
  void ShowSendBtn(TPageChanges &page) const;
  bool SendwbBeforeNavigate2(const std::string &address);

  TWorkspace &workspace_;
  TSendSettings settings_;
  TSendCommands commands_;
  SendKind kind_ = SendKind::Test;
  std::set<const TIE4WebBrowser *> awaited_; // pages that are loaded by the program
  bool isTaking_ = false;                    // a change that comes from a page needn't go back
  TLanguageObserver language_;
};
