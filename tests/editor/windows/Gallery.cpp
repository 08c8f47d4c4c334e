/*
 * Opens the example campaign and saves a picture of each tab of a message page, of four of its
 * menus and of the options page. The same page serves for everything but the options, so the
 * editor has to have loaded before the first picture.
 */
#include "support/Gallery.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/HtmlOptionsPage.h"
#include "editor/windows/MessagePage.h"
#include <QAction>
#include <QMenu>

int main(int argc, char **argv) {
  return MakeGallery(argc, argv, [&](TWindowWorkspace &windows, const QString &folder, const std::string &) {
    TWorkspace &workspace = windows.workspace;
    windows.OpenExample();
    TMessagePage page(workspace);
    page.resize(820, 700); // what the smallest window leaves
    page.show();
    page.ShowTab("tsWysiwyg"); // a view that nobody sees doesn't load
    WaitUntil([&] { return !page.Design().Editor().Busy(); });
    for (const char *tab : {"tsHeader", "tsWysiwyg", "tsSource", "tsText", "tsObjects"}) {
      page.ShowTab(tab);
      if (std::string(tab) != "tsHeader" && std::string(tab) != "tsObjects")
        page.Commands().Action("aShowSeek")->trigger();
      Save(page, folder + tab + ".png");
    }
    page.ShowTab("tsWysiwyg");
    for (const char *menu : {"TBXMessage", "TBXEditionHTML", "TBXNewHtmlPopup", "Tableau1"}) {
      auto &shown = *page.findChild<QMenu *>(menu);
      // popup() returns at once, where exec() would wait for a choice, so the open menu can be
      // saved and closed by the next lines.
      shown.popup({0, 0});
      Save(shown, folder + menu + ".png");
      shown.close();
    }
    THtmlOptionsPage options(workspace);
    options.resize(520, 480);
    options.show();
    Save(options, folder + "options.png");
  });
}
