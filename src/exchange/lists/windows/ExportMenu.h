// "Export" of a page with a list: all rows that are shown, the chosen or the marked ones, or those who did something.
#pragma once
#include "exchange/lists/windows/MarkExport.h"
#include <QMenu>

class TCol;
class TRecipientsPage;

class TExportMenu : public QMenu {
  Q_OBJECT
public:
  /// `run` is called from posted work.
  TExportMenu(TDataView &grid, bool hasCriteria, std::function<void(ExportScope)> run);

private:
  void Update();
  TDataView &grid_;
};

/// Puts the menu into that of the recipients.
void ConnectExport(TRecipientsPage &page, TWorkspace &workspace);

/// The columns of a grid in their order, with the headers that people see there.
std::vector<TExportColumn> ExportColumns(const std::vector<const TCol *> &columns);
