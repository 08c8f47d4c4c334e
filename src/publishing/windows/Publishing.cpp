/*
 * Puts the links tab and the publish menu into an existing message page, and lets both report
 * through the page's StatusChanged. The page must already hold its objects grid and their toolbar,
 * since both are looked up in it and used at once. The texts are filled last, when the new widgets
 * are in place.
 */
#include "publishing/windows/Publishing.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "editor/windows/ObjectsGrid.h"
#include "publishing/windows/LinksView.h"
#include "publishing/windows/PublishMenu.h"
#include "ui/ToolRow.h"
#include "workspace/Workspace.h"

void ConnectPublishing(TMessagePage &page, TWorkspace &workspace) {
  const auto tell = [&page](const QString &status) { emit page.StatusChanged(status); };
  const auto links = new TLinksView(workspace);
  page.AddTab(links, "tsLinks");
  QObject::connect(links, &TLinksView::StatusChanged, &page, tell);
  page.Commands().Connect(
      "TBXVerifLinks",
      [&page, links] {
        page.Show("tsLinks");
        links->Links().InitCheck();
      },
      [&workspace] { return workspace.Campaign.Content.HasHtml(); });

  const auto objects = page.findChild<TObjectsGrid *>();
  const auto menu = new TPublishMenu(workspace, *objects, &page);
  page.findChild<TToolRow *>("TBXToolbarObjects")->Add("tbxPublish", menu);
  QObject::connect(menu, &TPublishMenu::StatusChanged, &page, tell);
  QObject::connect(objects, &TObjectsGrid::MenuWanted, menu, [&page, menu](const QPoint &at) {
    // Comes first, so that the picture action handed to the menu has its current state.
    page.Commands().Update();
    menu->PopupAtObject(at, page.Commands().Action("tbxEditImage"));
  });
  page.FillTexts();
}
