// The recipient list as a grid. It shows the person's own columns; what sending and tracking know of each recipient
// is shown by pictures, on the results page only.
#pragma once
#include "message/TrackedLinks.h"
#include "ui/grids/DataView.h"
#include <utility>
#include <vector>

class TWorkspace;

/// What the results page shows for each tracked link.
enum class TrackingView { None, Hits, FirstDate, LastDate };

class TRecipientsGrid : public TDataView {
  Q_OBJECT
public:
  TRecipientsGrid(TWorkspace &workspace, bool forResults);

  /// Only for links that are tracked. The list isn't sorted any more when columns were sorted by that aren't shown now.
  void SetTrackedLinksColVisible(TrackingView view);
  /// After results have changed: a list that is sorted by them stays so.
  void SortResultsAgain();
  /// After columns got other names or contents.
  void RefreshCols();
  /// The columns with the person's values, as the grid shows them: fields of the table.
  std::vector<int> ShownFields() const;
  /// What a sent flag or a hit looks like; none for other fields.
  QIcon PictureOf(int field, std::string_view value) const;
  /// What an exported list holds: the columns in their order, without those that nobody needs outside.
  std::vector<const TCol *> GetDVDestHeaderLine() const;

signals:
  /// By a person.
  void CellEdited();

protected:
  void ShowField(TCol &col) override;
  void Sort(const std::function<void(TRowList &)> &sort) override;
  void showEvent(QShowEvent *event) override;

private:
  void FitToFirstRows();
  void SortAgain();
  bool IsSortedByResults() const;
  const TTrackedLink *LinkOf(int field) const;
  bool IsOfPage(const TFieldDef &field) const;
  bool IsShown(const TFieldDef &field) const;
  std::string CaptionOf(int field) const;
  bool PaintCell(QPainter &painter, const std::string &value, int field, const QRect &area) const;
  void PaintHeader(QPainter &painter, QString &text, bool &drawText, int &offset, const TCol &col,
                   const QRect &area) const;

  TWorkspace &workspace_;
  const bool forResults_;
  TrackingView tracking_ = TrackingView::Hits;
  std::vector<std::pair<int, bool>> sorting_; // fields before a refresh, and whether they were descending
};
