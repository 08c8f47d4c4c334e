/*
 * Lists the upload sites as menu entries and publishes the current object, or all that the message
 * includes, to the one chosen. The entries are made anew whenever the menu is about to open, so
 * they follow changes made in the site manager. A click only posts a command; Publish then finds
 * the site by its name and reports failures.
 */
#include "publishing/windows/PublishMenu.h"
#include "editor/windows/ObjectsGrid.h"
#include "message/MergeFields.h"
#include "publishing/PublishedObjects.h"
#include "publishing/windows/FTPSitesForm.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/PostCommand.h"
#include "workspace/Workspace.h"

TPublishMenu::TPublishMenu(TWorkspace &workspace, TObjectsGrid &objects, QWidget *parent)
    : QMenu(parent), workspace_(workspace), objects_(objects) {
  setObjectName("tbxPublish");
  setIcon(Icon("cloud-arrow-up"));
  line_ = addSeparator();
  all_ = addAction("");
  all_->setObjectName("miALLOBJECTSTOSITE");
  all_->setCheckable(true);
  managerLine_ = addSeparator();
  manager_ = addAction(Icon("gear"), "");
  manager_->setObjectName("miSITEMANAGER");
  connect(manager_, &QAction::triggered, this,
          [this] { PostCommand(this, "publish", [this] { TFTPSitesForm(workspace_).ShowFTPSites(); }); });
  connect(this, &QMenu::aboutToShow, this, &TPublishMenu::InitSiteMenu);
}

void TPublishMenu::InitSiteMenu() {
  // Deleting an action also takes it out of the menu, and the exchange leaves no dangling pointers
  // in sites_.
  qDeleteAll(std::exchange(sites_, {}));
  for (const TUploadFtpSite &site : workspace_.UploadSites.Sites) {
    // A single "&" would mark a shortcut letter, so "A&B" is passed as "A&&B" to appear as
    // written.
    const auto action = new QAction(icon(), QString::fromStdString(site.NickName).replace("&", "&&"), this);
    action->setEnabled(objects_.Object());
    // Keeps the name, not the site: the list may have changed by the time the posted command runs.
    connect(action, &QAction::triggered, this, [this, name = site.NickName] {
      // Read at the click, because PopupAtObject shows the tick again as soon as its menu closes.
      // While hidden it counts as off.
      const bool all = all_->isVisible() && all_->isChecked();
      PostCommand(this, "publish", [this, name, all] { Publish(name, all); });
    });
    insertAction(line_, action);
    sites_.push_back(action);
  }
  all_->setText(QString::fromStdString(Loc("qsAllIncludedObjects")));
  all_->setEnabled(objects_.Object());
  manager_->setText(QString::fromStdString(Loc("FTPSitesForm.Caption") + "…"));
}

/// The menu stays open behind the tick: a site is chosen next.
void TPublishMenu::mouseReleaseEvent(QMouseEvent *event) {
  // QMenu would close on this release, so it isn't passed on and the tick is switched by hand.
  if (activeAction() == all_ && all_->isEnabled()) all_->toggle();
  else QMenu::mouseReleaseEvent(event);
}

// Offers just the sites and the given action, for one object. exec returns when the menu has
// closed, and only then are the usual entries restored; the action is taken out but not deleted.
void TPublishMenu::PopupAtObject(const QPoint &at, QAction *editPicture) {
  const QList<QAction *> others{line_, all_, managerLine_, manager_};
  for (QAction *action : others) action->setVisible(false);
  addAction(editPicture);
  exec(at);
  removeAction(editPicture);
  for (QAction *action : others) action->setVisible(true);
}

void TPublishMenu::Publish(const std::string &nickName, bool all) {
  TAsk &ask = workspace_.Ask;
  const TUploadFtpSite *site = workspace_.UploadSites.Find(nickName);
  // Both may have gone since the click; then nothing happens.
  if (!site || !objects_.Object()) return;
  if (site->HostWebFolder.empty()) return ask.Tell(LocFormat("qsSiteHaveWrongParameters", nickName), Picture::Error);
  // Pending edits have to be in the message before its objects are read.
  emit workspace_.Campaign.FlushEdits();
  std::vector<std::string> wanted{objects_.Object()->Address};
  if (all) {
    const auto &objects = workspace_.Campaign.Content.ObjList();
    wanted.assign(objects.begin(), objects.end());
    std::erase_if(wanted, [](const std::string &address) { return !FieldsOf(address).empty(); }); // one for each person
  }
  const TPublishedObjects result = PublishObjects(workspace_, *site, wanted);
  std::string names;
  for (const auto &[name, reason] : result.Failed) names += (names.empty() ? "" : ", ") + name;
  // Failures among all objects are listed in the status text; a single object's failure is told in
  // a dialog with its reason.
  const bool isListed = all && !names.empty(); // else what an earlier one has said goes
  emit StatusChanged(isListed ? QString::fromStdString(LocFormat("qsObjectsNotPublished", names)) : "");
  if (all || result.Failed.empty()) return;
  const auto &[name, reason] = result.Failed.front();
  ask.Tell(LocFormat("qsObjectNotPublished", name, reason), Picture::Stopped);
}
