/*
 * Saves pictures of the program's pages, in four languages and in the light and dark schemes,
 * below the folder given as first argument. For each language a workspace and a window are built
 * anew in a temporary home; the window then changes its scheme in place, and each page is shown,
 * given time to draw and grabbed.
 */
#include "app/MainForm.h"
#include "app/Pages.h"
#include "recipients/Recipients.h"
#include "sending/windows/CheckForm.h"
#include "shared/Loc.h"
#include "support/OffscreenProgram.h"
#include "support/WaitUntil.h"
#include "ui/BoxAsk.h"
#include "ui/Look.h"
#include "workspace/Campaigns.h"
#include "workspace/Workspace.h"
#include "workspace/windows/CampaignWindows.h"
#include <QDir>

/// Another process draws the web pages, slowly on a busy machine.
static void LetDraw() {
  // The condition is never met, so this waits the full 3000 milliseconds.
  WaitUntil([] { return false; }, 3000);
}

int main(int argc, char **argv) {
  if (argc < 2) return 1;
  const TOffscreenProgram program(argc, argv);
  const TTemporaryFolder &home = program.Home;
  for (const auto language : {"fr", "us", "de", "es"}) {
    SetLanguage(language);
    LoadLanguage();
    const auto own = home / language;
    TSettings settings(own + ".ini");
    // Written before the workspace is built on these settings, so that each language has a data
    // folder of its own.
    settings.Write("\\Paths", "AppData", own + "/");
    TBoxAsk ask;
    TCampaignWindows dialogs;
    TWorkspace workspace(settings, ask, dialogs);
    dialogs.Serve(workspace);
    workspace.CheckWorkFolders();
    workspace.CopyExampleCampaign();
    // The folder's name is itself a translated text, so the language must be loaded and the
    // example copied before.
    workspace.Campaigns.LoadCampaign(workspace.Folders.Campaigns + Loc("qsDemoCampaign"));
    TMainForm window(workspace);
    window.HasLaunchActions = false;
    window.Start({});
    window.setMinimumSize(1024, 738); // the display has no size to speak of
    WaitUntil([&] { return workspace.Flags.GetAppFlag(AppFlag::Started); });
    for (const auto &[scheme, name] : {std::pair(Scheme::Light, "light"), std::pair(Scheme::Dark, "dark")}) {
      SetScheme(scheme);
      const auto folder = QString("%1/%2-%3/").arg(argv[1], language, name);
      QDir().mkpath(folder);
      for (const auto &page : Pages()) {
        window.ShowPage(page.name);
        LetDraw();
        window.grab().save(folder + page.name + ".png");
      }
      for (const auto tab : {"tsTestOrSend", "tsSuivi"}) {
        window.ShowPage("nbpEnvoi", tab);
        LetDraw();
        window.grab().save(folder + tab + ".png");
      }
      window.ShowPage("nbpEnvoi", "tsSendProperties");
      const TChecklist checklist(workspace, workspace.Recipients, true, {.Filtered = 2, .Checked = 14});
      TCheckForm form(checklist);
      // Fixed numbers and a fixed date keep these parts of the picture the same from run to run.
      form.TellNumbers({.TotalDest = 60, .ScheduledSendDate = TDateTime(2027, 3, 15, 9)});
      form.show();
      LetDraw();
      form.grab().save(folder + "CheckForm.png");
    }
  }
}
