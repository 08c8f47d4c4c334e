// "Publish on a site": the FTP sites, all objects at once or the chosen one, and the manager of the sites. The same menu
// opens at an object of the grid, and then offers the sites alone.
#pragma once
#include <QMenu>
#include <string>

class TObjectsGrid;
class TWorkspace;

class TPublishMenu : public QMenu {
  Q_OBJECT
public:
  TPublishMenu(TWorkspace &workspace, TObjectsGrid &objects, QWidget *parent);
  void PopupAtObject(const QPoint &at, QAction *editPicture);

signals:
  /// What couldn't be published when all were wanted.
  void StatusChanged(const QString &text);

protected:
  void mouseReleaseEvent(QMouseEvent *event) override;

private:
  void InitSiteMenu();
  void Publish(const std::string &nickName, bool all);

  TWorkspace &workspace_;
  TObjectsGrid &objects_;
  QList<QAction *> sites_;
  QAction *line_, *all_, *managerLine_, *manager_;
};
