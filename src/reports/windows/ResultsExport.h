// What leaves the page of the results: people who did something are marked, or written into files of other programs.
#pragma once
#include <QWidget>

class QMenu;
class TRecipientsView;
class TWorkspace;

/// The menus "Mark" and "Export"; `page` owns them and what they remember.
struct TResultsMenus {
  QMenu *Mark, *Export;
};
TResultsMenus MakeResultsMenus(QWidget &page, TWorkspace &workspace, TRecipientsView &view);
