#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/HtmlOptionsPage.h"
#include "editor/windows/MessagePage.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <QAction>
#include <QApplication>
#include <QDir>
#include <QMenu>

namespace {
void Save(QWidget &widget, const QString &path) {
  WaitUntil([] { return false; }, 400);
  widget.grab().save(path);
}
} // namespace

int main(int argc, char **argv) {
  if (argc < 2) return 1;
  qputenv("QT_QPA_PLATFORM", "offscreen");
  const TTemporaryFolder home;
  for (const auto variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
    qputenv(variable, home.Path().c_str());
  QApplication application(argc, argv);
  StartLook();
  QDir().mkpath(argv[1]);
  for (const auto language : {"fr", "us", "de", "es"})
    for (const auto &[scheme, name] : {std::pair(Scheme::Light, "light"), std::pair(Scheme::Dark, "dark")}) {
      SetLanguage(language);
      LoadLanguage();
      SetScheme(scheme);
      const auto folder = QString("%1/%2-%3-").arg(argv[1], language, name);
      const auto own = home / (std::string(language) + name);
      TSettings settings(own + ".ini");
      settings.Write("\\Paths", "AppData", own + "/");
      TScriptedAsk ask;
      TCampaignWindows dialogs;
      TWorkspace workspace(settings, ask, dialogs);
      dialogs.Serve(workspace);
      workspace.CheckWorkFolders();
      workspace.CopyExampleCampaign();
      workspace.Campaigns.LoadCampaign(workspace.Folders.Campaigns + Loc("qsDemoCampaign"));
      TMessagePage page(workspace);
      page.resize(820, 700); // what the smallest window leaves
      page.show();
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
        shown.popup({0, 0});
        Save(shown, folder + menu + ".png");
        shown.close();
      }
      THtmlOptionsPage options(workspace);
      options.resize(520, 480);
      options.show();
      Save(options, folder + "options.png");
    }
}
