/*
 * Saves pictures of the composition forms as PNG files in the folder named by the first argument,
 * once for each pairing of four languages and two colour schemes. Every pairing gets its own
 * settings, work folders and copy of the example campaign within a temporary home, so that none
 * depends on the one before. The forms are built directly on that campaign, shown, given time to
 * paint and then grabbed.
 */
#include "composition/windows/FormPageProperties.h"
#include "composition/windows/FormTable.h"
#include "composition/windows/HyperlinkForm.h"
#include "composition/windows/ImgEditorForm.h"
#include "composition/windows/ImgInsertForm.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "ui/Look.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <QApplication>
#include <QDir>
#include <QPushButton>
#include <QTabWidget>

namespace {
void Save(QWidget &widget, const QString &path) {
  // The condition never holds, so this is a plain wait of 300 ms in which the form can finish its
  // layout and painting.
  WaitUntil([] { return false; }, 300);
  widget.grab().save(path);
}
} // namespace

int main(int argc, char **argv) {
  if (argc < 2) return 1;
  // Platform and home folders have to be set before QApplication is constructed, which reads the
  // platform at once. The temporary home keeps the user's own settings out of the pictures.
  qputenv("QT_QPA_PLATFORM", "offscreen");
  const TTemporaryFolder home;
  for (const auto variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
    qputenv(variable, home.Path().c_str());
  QApplication application(argc, argv);
  StartLook();
  QDir().mkpath(argv[1]);
  for (const auto language : {"fr", "us", "de", "es"})
    for (const auto &[scheme, name] : {std::pair(Scheme::Light, "light"), std::pair(Scheme::Dark, "dark")}) {
      // The language comes first because Loc gives the name of the example campaign that is loaded
      // below.
      SetLanguage(language);
      LoadLanguage();
      SetScheme(scheme);
      // This is the beginning of file names rather than a folder: "out" leads to
      // out/fr-light-picture0.png.
      const auto folder = QString("%1/%2-%3-").arg(argv[1], language, name);
      const auto own = home / (std::string(language) + name);
      TSettings settings(own + ".ini");
      settings.Write("\\Paths", "AppData", own + "/");
      TScriptedAsk ask;
      TCampaignWindows dialogs;
      TWorkspace workspace(settings, ask, dialogs);
      // The workspace needs the dialogs when it is built and the dialogs need the workspace, so
      // the second half of the connection is made here.
      dialogs.Serve(workspace);
      workspace.CheckWorkFolders();
      workspace.CopyExampleCampaign();
      workspace.Campaigns.LoadCampaign(workspace.Folders.Campaigns + Loc("qsDemoCampaign"));
      const std::string hero = workspace.Campaign.Folder + "Html/Included/hero.jpg";
      TPictureProperties picture;
      picture.Address = FileUrl(hero);
      picture.Size = TPictureSize({1200, 520}, "600", "");
      TImgInsertForm form(workspace, workspace.Internet, picture);
      form.show();
      // The button is enabled when the picture has been examined. The result is ignored: after two
      // seconds the form is saved as it is.
      WaitUntil([&] { return form.findChild<QPushButton *>("btnApplyWeight")->isEnabled(); }, 2000);
      for (const int tab : {0, 1}) {
        form.findChild<QTabWidget *>("PC")->setCurrentIndex(tab);
        Save(form, folder + "picture" + QString::number(tab) + ".png");
      }
      TImgEditorForm crop(QImage(QString::fromStdString(hero)), {1200, 520}, ask);
      crop.show();
      Save(crop, folder + "crop.png");
      crop.hide();
      std::string pictures;
      TTableProperties properties = TTableProperties::New();
      properties.Table.BgColor = "#ffd8a8";
      TFormTable table(TFormTable::Change, properties, pictures, ask);
      table.show();
      Save(table, folder + "table.png");
      table.ShowCells();
      Save(table, folder + "cells.png");
      TFormPageProperties page({.LinkColor = "#c2255c", .BackColor = "#f5f5f5"}, pictures);
      page.show();
      Save(page, folder + "page.png");
      THyperlinkEdit link(workspace.Campaign.Content, true, "https://example.org/shop");
      THyperlinkForm hyperlink(link, {}, "", ask);
      hyperlink.show();
      Save(hyperlink, folder + "link.png");
    }
}
