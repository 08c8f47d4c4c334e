#include "contents/OpenWorkspace.h"
#include "contents/windows/ContentEdit.h"
#include "contents/windows/ContentTabs.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "spelling/Spelling.h"
#include "spelling/windows/SpellCommands.h"
#include "spelling/windows/SpellDialog.h"
#include "spelling/windows/SpellOptionsPage.h"
#include "support/WaitUntil.h"
#include "ui/Look.h"
#include <QAction>
#include <QApplication>
#include <QDir>

namespace {
void Save(QWidget &widget, const QString &path) {
  WaitUntil([] { return false; }, 1500);
  widget.grab().save(path);
}
} // namespace

int main(int argc, char **argv) {
  if (argc < 2) return 1;
  qputenv("QT_QPA_PLATFORM", "offscreen");
  QApplication application(argc, argv);
  StartLook();
  QDir().mkpath(argv[1]);
  for (const auto &[language, scheme] :
       {std::pair("fr", Scheme::Dark), {"us", Scheme::Light}, {"de", Scheme::Light}, {"es", Scheme::Dark}}) {
    SetScheme(scheme);
    TOpenWorkspace open;
    SetLanguage(language);
    LoadLanguage();
    TWorkspace &workspace = *open.workspace;
    workspace.Spelling.PrepareDictionnaries();
    workspace.Spelling.Add("tovarelle");
    workspace.Spelling.AddCorrection("teh", "the");
    workspace.Campaign.Content.SetSource("<h2>Helo qwertx qwertx</h2><p>xordinateur, 2 2 <b>Straase</b> {Name}</p>");
    const QString folder = QString("%1/%2-").arg(argv[1], language);
    TMessagePage page(workspace);
    ConnectSpelling(page, workspace);
    page.resize(820, 600);
    page.show();
    page.ShowTab("tsWysiwyg");
    Save(page, folder + "page.png");
    page.Commands().Update();
    page.Commands().Action("SpellOnDemand")->trigger();
    TTovarelleSpellDialog *dialog = nullptr;
    WaitUntil([&] { return (dialog = page.findChild<TTovarelleSpellDialog *>()) && dialog->isVisible(); });
    if (dialog) Save(*dialog, folder + "dialog.png");
    TSpellOptionsPage options(workspace.Spelling);
    options.resize(540, 440);
    options.show();
    Save(options, folder + "options.png");
    TSignature signature;
    signature.Html = "<p>Helo qwertx</p>";
    TContentEdit edit(workspace, signature);
    edit.show();
    Save(edit, folder + "signature.png");
  }
}
