/*
 * Connects the results page with the dialog for marking and exporting. MakeResultsMenus builds a
 * menu that marks people, after renewing the results, and one that exports them with the columns
 * from ColumnsOf. MoreForMap returns a function that opens the same dialog for the map. The
 * handlers hold the workspace and the view by reference, so both must outlive the menus and that
 * function.
 */
#include "reports/windows/ResultsExport.h"
#include "exchange/lists/windows/ExportMenu.h"
#include "recipients/windows/RecipientsGrid.h"
#include "recipients/windows/RecipientsView.h"
#include "reports/LinkResults.h"
#include "reports/windows/ResultsUpdate.h"
#include "ui/FormTexts.h"
#include "ui/Icons.h"
#include "ui/Named.h"
#include "ui/PostOnce.h"
#include "ui/grids/KeyView.h"
#include "workspace/Workspace.h"
#include <algorithm>
#include <map>

namespace {

/// Links are called as everywhere on the page, and stand in the same order.
std::vector<TExportColumn> ColumnsOf(const TRecipientsGrid &grid, TWorkspace &workspace) {
  std::vector<TExportColumn> columns = ExportColumns(grid.GetDVDestHeaderLine());
  const std::vector<TLinkResult> links = LinksOf(workspace);
  // Holds the positions of link columns in rising order. Only these are filled anew below; the
  // other columns stay where they are.
  std::vector<size_t> places;
  std::multimap<size_t, TExportColumn> ordered; // by the place of the link on the page
  for (size_t i = 0; i < columns.size(); ++i) {
    if (grid.Table().GetFieldContent(columns[i].Field) != ContentKind::TrackedLink) continue;
    // The caption of a link's field is its id as text, which is what the links are compared by.
    const auto link = std::ranges::find(links, grid.Table().getFieldCaption(columns[i].Field),
                                        [](const TLinkResult &each) { return std::to_string(each.LinkId); });
    if (link != links.end()) columns[i].Name = link->Caption;
    places.push_back(i);
    // A column whose link isn't found gets the number of links as its key and so sorts behind the
    // known ones. Several can share that key, which is why this is a multimap: a plain map would
    // drop all but one.
    ordered.emplace(link - links.begin(), columns[i]);
  }
  // If positions 2 and 4 hold the links that come second and first on the page, position 2 gets
  // the column from 4 and position 4 the one from 2. Both containers grew together, so the
  // iterator can't run past the end.
  for (auto place = places.begin(); const auto &[number, column] : ordered) columns[*place++] = column;
  return columns;
}

} // namespace

TResultsMenus MakeResultsMenus(QWidget &page, TWorkspace &workspace, TRecipientsView &view) {
  // Shared with the handlers, so the criteria outlive this function and each run of the command
  // gets the same object.
  const auto marking = std::make_shared<TRememberedCriteria>();
  const auto mark = Named<QMenu>("TBXMarquerResultats", &page);
  mark->setIcon(Icon("check-square"));
  QAction *more = mark->addAction(Icon("funnel"), "");
  more->setObjectName("TBXItem34");
  (new TFormTexts(mark, "ResultsMark"))->Fill();
  // Checked at each opening, because the table can fill or empty while the menu exists.
  QObject::connect(mark, &QMenu::aboutToShow, more,
                   [more, &view] { more->setEnabled(view.Grid().Table().GetCount() > 0); });
  QObject::connect(more, &QAction::triggered, &page, [&page, &workspace, &view, marking] {
    const auto choose = [&workspace, &view, marking] {
      const auto show = [&view] { view.IndexationBtnClick(Indexation::Marks); };
      MarkExportPlusExecute(workspace, {.Mode = MarkExportMode::Mark,
                                        .Grid = view.Grid(),
                                        .Remembered = *marking,
                                        .ShowAll =
                                            [&view] {
                                              if (view.IndexedBy() == Indexation::Marks) view.Keys().SelectKey(0);
                                            },
                                        .ShowMarked = show});
    };
    PostOnce(&page, "renewal", [&page, &workspace, choose] {
      RenewResults(workspace);
      PostOnce(&page, "mark", choose); // behind what shows them
    });
  });
  const auto exports = new TExportMenu(view.Grid(), true, [&workspace, &view](ExportScope scope) {
    // The columns are worked out when a scope is chosen, so they follow the grid and the links as
    // they are then.
    MarkExportPlusExecute(workspace, {.Mode = MarkExportMode::Results,
                                      .Scope = scope,
                                      .Grid = view.Grid(),
                                      .Remembered = CriteriaOfExports(workspace),
                                      .Columns = ColumnsOf(view.Grid(), workspace)});
  });
  // Setting a parent without flags would reset the window flags and turn the popup into an
  // ordinary child of the page, so its own are passed along.
  exports->setParent(&page, exports->windowFlags());
  return {mark, exports};
}

std::function<void()> MoreForMap(TWorkspace &workspace, TRecipientsView &view,
                                 std::function<void(const std::vector<TRow> &people)> show) {
  // The criteria belong to the returned function and are shared by its copies, apart from those
  // used for marking. The callback is copied on each call, so the function can be called again and
  // again.
  return [&workspace, &view, show = std::move(show), remembered = std::make_shared<TRememberedCriteria>()] {
    MarkExportPlusExecute(
        workspace, {.Mode = MarkExportMode::Map, .Grid = view.Grid(), .Remembered = *remembered, .OnPeople = show});
  };
}
