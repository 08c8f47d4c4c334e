// A page of the main window, such as the message or the recipients. The window shows one of them at a time and
// knows them by this class alone; app/Pages.cpp lists them.
//
//   TRecipientsPage::TRecipientsPage(TWorkspace &workspace) : TMainPage("RecipientsPage", workspace) {
//     AddTab(new TRecipientsTab(workspace), "tsDestinataires");
//     TradControls();
//   }
//
// A page shows what the workspace holds and follows its signals: nobody tells it that a campaign was opened. Texts
// come from the rows "<form>.<component>.Caption" and, for tabs, "<form>.<tab>.Tab".
#pragma once
#include "ui/FormTexts.h"
#include <QWidget>
#include <string>
#include <vector>

class QAction;
class QMenu;
class TDrawTab;
class TWorkspace;

class TMainPage : public QWidget {
  Q_OBJECT
public:
  TMainPage(const std::string &form, TWorkspace &workspace);

  std::string ActiveTab() const;
  /// Does nothing for a tab that is hidden or unknown, or when the page doesn't let go of the present one.
  void ShowTab(const std::string &tab);

  /// What the page adds to the menu bar, whichever page is shown. The window disables all menus during a send.
  virtual std::vector<QMenu *> Menus() { return {}; }
  /// One of them that people need during a send, too: it disables by itself what can't be used then.
  virtual bool StaysDuringSend(const QMenu *menu) const { return (void)menu, false; }
  /// What the menu "Edit" holds while this page is shown; null for a line between. Asked at each change of tab, and
  /// again before the menu opens: so the page enables now what can be done.
  virtual std::vector<QAction *> EditActions() { return {}; }
  /// The page came into view, or another tab of it did.
  virtual void Entered() {}
  /// Another page is wanted. False keeps the person here, who has been told why.
  virtual bool MayLeave() { return true; }
  /// The same for another of its tabs.
  virtual bool MayTurn() { return MayLeave(); }
  /// The program is to be closed.
  virtual bool MayClose() { return MayLeave(); }
  /// The program ends: what the page remembers from one run to the next is stored now.
  virtual void KeepState() {}
  /// The section of the help that F1 opens; see Help.h.
  virtual std::string HelpTopic() const { return ActiveTab(); }

signals:
  /// Another page is wanted, and perhaps a tab of it. Names of pages: app/Pages.cpp.
  void PageWanted(const std::string &page, const std::string &tab);
  /// The options dialog is wanted, with this page of it.
  void OptionsWanted(int page);
  /// What the status bar says while this page is shown, such as the number of marked rows.
  void StatusChanged(const QString &status);
  /// The same with a picture before it.
  void MarkedStatusChanged(const QString &status, const QString &icon);
  /// Another tab came into view.
  void TabChanged();

protected:
  void AddTab(QWidget *content, const std::string &tab);
  TDrawTab &Tabs() { return *tabs_; }
  /// Fills the texts: at the end of the constructor, and after components were added.
  void TradControls() { texts_->Fill(); }
  TWorkspace &Workspace() const { return workspace_; }

private:
  void TabWanted();
  TWorkspace &workspace_;
  TDrawTab *tabs_;
  TFormTexts *texts_;
  int shownTab_ = -1;
};
