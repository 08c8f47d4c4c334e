#include "contents/windows/AddOptionSUB.h"
#include "contents/windows/ContentEdit.h"
#include "contents/windows/EditRefTextSUB.h"
#include "contents/windows/FrameSubstitution.h"
#include "contents/windows/TextForSomeForm.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "ui/Look.h"
#include "workspace/ScriptedDialogs.h"
#include "workspace/Workspace.h"
#include <QApplication>
#include <QDir>

namespace {
void Save(QWidget &widget, const QString &path) {
  widget.show();
  WaitUntil([] { return false; }, 500);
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
      TScriptedDialogs dialogs;
      TWorkspace workspace(settings, ask, dialogs);
      workspace.CheckWorkFolders();
      TFrameSubstitution frame(workspace);
      frame.resize(820, 640); // what the smallest window leaves
      Save(frame, folder + "none.png");
      workspace.CopyExampleCampaign();
      workspace.Campaigns.LoadCampaign(workspace.Folders.Campaigns + Loc("qsDemoCampaign"));
      const TReference &first = workspace.Contents.References().Items.at(0);
      const std::string reference = first.Name, content = first.Contents.at(0).Name;
      workspace.Contents.AddRule(reference, content, {false, "", SeekKind::BeginsWith, "44"});
      workspace.Contents.AddRule(reference, content, {true, "Email", SeekKind::NotEqual, ""});
      Save(frame, folder + "frame.png");
      TTextForSomeForm some(workspace.Contents, "");
      Save(some, folder + "some.png");
      TFAddOptionSUB rule(workspace.Contents, reference, content);
      Save(rule, folder + "rule.png");
      TFEditRefTextSUB contents(workspace, reference);
      Save(contents, folder + "contents.png");
      TContentEdit signature(workspace, {"", "Shop", "<b>Eva</b><br>Shop", "Eva"});
      Save(signature, folder + "signature.png");
    }
}
