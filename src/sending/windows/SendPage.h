// The page of the sending: its settings, test or send, and the progress of a send.
#pragma once
#include "sending/windows/ProgressView.h"
#include "sending/windows/RoutingInfosView.h"
#include "sending/windows/SendViews.h"
#include "sending/windows/SendWindows.h"
#include "workspace/windows/MainPage.h"

class TSendMenu;

class TSendPage : public TMainPage {
  Q_OBJECT
public:
  explicit TSendPage(TWorkspace &workspace);

  /// Gives the page the editor of web copies.
  void EditWebCopy(std::function<bool(TWebCopyInfos &copy)> edit) {
    views_->Commands().EditWebCopy = std::move(edit);
    dialogs_.EditOwnCopy = [this] { return views_->Commands().EditOwnCopy(); };
  }
  /// Gives the page the editor of signatures.
  void EditContent(std::function<bool(TSignature &signature)> edit) {
    views_->Commands().EditContent = std::move(edit);
  }

  /// Fills the tab on which people see the message in other mail programs.
  void SetPreview(QWidget *view);
  /// What a preview has asked to be mended.
  void ShowWantedPlace() { dialogs_.ShowWantedPlace(); }

  std::vector<QMenu *> Menus() override;
  std::vector<QAction *> EditActions() override;
  bool StaysDuringSend(const QMenu *menu) const override;
  void Entered() override;
  /// The progress stays in view while there is any, the settings until what they need is filled in.
  bool MayLeave() override;
  bool MayClose() override;

protected:
  void hideEvent(QHideEvent *event) override;

private:
  void StageChanged(SendStage stage);
  /// The platform is asked how its sessions stand while the page shows anything that depends on them.
  void WatchSessions(bool isShown);
  TSendWindows dialogs_;
  TSendViews *views_;
  QWidget *preview_;
  TProgressView *progress_;
  TRoutingInfosView *routing_;
  TSendMenu *menu_;
};
