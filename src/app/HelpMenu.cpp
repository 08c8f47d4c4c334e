#include "app/HelpMenu.h"
#include "shared/Loc.h"
#include "shared/Programs.h"
#include "ui/Icons.h"
#include "ui/dialogs/AboutForm.h"
#include "workspace/Workspace.h"

THelpMenu::THelpMenu(TWorkspace &workspace) {
  setObjectName("TBXSubmenuItem9");
  const auto help = addAction(Icon("question"), "");
  help->setObjectName("Aide1");
  help->setShortcut(QKeySequence(Qt::Key_F1));
  help->setVisible(!Loc("~Help").empty());
  connect(help, &QAction::triggered, this, &THelpMenu::HelpWanted);
  addSeparator();
  AddPage("Questionsrponses1", "lifebuoy", "~Hotline");
  AddPage("TBXEmailReference", "book-open", "~EmailReference");
  const auto courses = AddPage("Formations1", "student", "~Formations");
  AddPage("WebBrixSoftware1", "globe", "~G");
  addSeparator();
  const auto about = addAction(Icon("info"), "");
  about->setObjectName("Apropos1");
  connect(about, &QAction::triggered, this, [&workspace] { TAboutForm(workspace.Options.ShowKeys).ShowModal(); });
  // Courses are held in French only.
  const bool hasCourses = courses->isVisible();
  connect(this, &QMenu::aboutToShow, this, [=] { courses->setVisible(hasCourses && InterfaceLanguage() == "fr"); });
}

QAction *THelpMenu::AddPage(const char *name, const char *icon, const char *service) {
  const auto action = addAction(Icon(icon), "");
  action->setObjectName(name);
  action->setVisible(!Loc(service).empty());
  connect(action, &QAction::triggered, this, [service] { BrowseUrl(Loc(service)); });
  return action;
}
