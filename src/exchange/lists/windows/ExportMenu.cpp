#include "exchange/lists/windows/ExportMenu.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsPage.h"
#include "recipients/windows/RecipientsView.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/PostCommand.h"
#include "ui/ToolRow.h"
#include "ui/grids/DataView.h"
#include <QToolButton>

TExportMenu::TExportMenu(TDataView &grid, bool hasCriteria, std::function<void(ExportScope)> run) : grid_(grid) {
  setObjectName("TBXExport");
  setIcon(Icon("export"));
  const auto add = [&](const char *name, const char *icon, ExportScope scope) {
    QAction *action = addAction(Icon(icon), "");
    action->setObjectName(name);
    connect(action, &QAction::triggered, this, [this, run, scope] {
      grid_.EndEdit(true);
      PostCommand(this, "export", [run, scope] { run(scope); });
    });
  };
  add("aExportAll", "users-three", ExportScope::All);
  add("aExportSelected", "selection", ExportScope::Selection);
  add("aExportMarked", "check-square", ExportScope::Marked);
  if (hasCriteria) add("aExportMore", "funnel", ExportScope::Criteria);
  (new TFormTexts(this, "ExportMenu"))->Fill();
  connect(this, &QMenu::aboutToShow, this, &TExportMenu::Update);
}

void TExportMenu::Update() {
  const bool hasRows = grid_.GetRowCount() > 0;
  for (QAction *action : actions()) action->setEnabled(hasRows);
  findChild<QAction *>("aExportSelected")->setEnabled(hasRows && grid_.GetFirstRow() >= 0);
  findChild<QAction *>("aExportMarked")->setEnabled(grid_.View().MarkedCount() > 0);
}

std::vector<TExportColumn> ExportColumns(const std::vector<const TCol *> &columns) {
  std::vector<TExportColumn> exported;
  for (const TCol *col : columns) exported.push_back({col->Field, col->Caption});
  return exported;
}

void ConnectExport(TRecipientsPage &page, TWorkspace &workspace) {
  TRecipientsGrid &grid = page.findChild<TRecipientsView *>()->Grid();
  const auto menu = new TExportMenu(grid, true, [&grid, &workspace](ExportScope scope) {
    MarkExportPlusExecute(workspace, {.Mode = MarkExportMode::Recipients,
                                      .Scope = scope,
                                      .Grid = grid,
                                      .Remembered = CriteriaOfExports(workspace),
                                      .Columns = ExportColumns(grid.GetDVDestHeaderLine())});
  });
  menu->setParent(&page, menu->windowFlags());
  QMenu &main = *page.Menus().front();
  main.insertMenu(main.actions().back(), menu);
  const auto button = new QToolButton;
  button->setObjectName("BtnExport");
  button->setMenu(menu);
  button->setPopupMode(QToolButton::InstantPopup);
  button->setIcon(menu->icon());
  button->setText(menu->title().remove('&'));
  qobject_cast<TToolRow *>(page.findChild<QWidget *>("BtnSource")->parentWidget())->Add(button);
}
