// What leaves the page of the results: people who did something are marked, or written into files of other programs.
#pragma once
#include "data/Row.h"
#include <QWidget>
#include <functional>
#include <vector>

class QMenu;
class TRecipientsView;
class TWorkspace;

/// The menus "Mark" and "Export"; `page` owns them and what they remember.
struct TResultsMenus {
  QMenu *Mark, *Export;
};
TResultsMenus MakeResultsMenus(QWidget &page, TWorkspace &workspace, TRecipientsView &view);

/// What "Plus..." of the map does: `show` takes the people who are chosen by what they did.
std::function<void()> MoreForMap(TWorkspace &workspace, TRecipientsView &view,
                                 std::function<void(const std::vector<TRow> &people)> show);
