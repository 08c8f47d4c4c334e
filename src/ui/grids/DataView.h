// A grid over a row table. It shows the rows that its view of the table shows, in that view's order, and follows the
// table when rows or columns change. Sorting the grid sorts the view (see RowView.h).
#pragma once
#include "data/RowView.h"
#include "ui/grids/CustomGrille.h"

class TDataView : public TCustomGrille, private TTableListener {
  Q_OBJECT
public:
  /// Has a table of its own until it is bound to another.
  explicit TDataView(QWidget *parent = nullptr);
  ~TDataView() override;
  /// The view must live as long as the grid is bound to it.
  void Bind(TRowView &view);
  TDataList &Table() const { return view_->Table(); }
  TRowView &View() const { return *view_; }

  bool LoadFromFile(const std::string &path, const TLoadOptions &options = {});
  const std::string &GetFileName() const { return Table().GetFileName(); }
  void Clear();

  /// Makes the columns anew from the table's.
  void RecreateCols();
  /// Takes the rows to show anew. The current row stays the same one.
  void UpdateRows();
  void refreshRow(const TRow &row);
  /// -1 for a hidden row.
  int getRowIndex(const TRow &row) const { return ShownRows().IndexOf(row); }
  TRow GetRow(int index) const { return ShownRows().Get(index); }
  TRow GetCurrentRow() const { return GetRow(GetSelectedRow()); }
  /// After many were marked at once, so that people see some of them.
  void GoToFirstMarked();
  std::vector<TRow> SelectedRows() const;
  const TRowList &ShownRows() const { return Sync(), *shown_; }

  TCol *getColByCaption(std::string_view caption) const;
  TCol *getColByField(int field) const;
  TCol *EmailCol() const;

  /// A new column without a field gets one at the table's end. A deleted column takes its field along.
  TCol &AddCol(const std::string &caption = "") override;
  TCol &InsertCol(int position, int field = -1) override;
  void DeleteCol(TCol &col) override;
  /// A new empty row before the shown one; at the end for -1. The current row stays the same one.
  TRow InsertRow(int index);
  void DeleteRow(int index);

  void DoColSort(TCol &col, CompareType type = CompareType::ByType);
  void DoMultiColSort(const std::vector<TCol *> &cols);
  /// Shows the arrow of the sort at this column alone; none switches sorting off.
  void SetSortCol(TCol *col);
  bool IsColSorted(const TCol &col) const;
  const std::vector<TCol *> &GetSortList() const { return sortList_; }
  void ClearSortList() { SetSortCol(nullptr); }
  void AddColToSortList(TCol &col);
  enum ColAction { FitWidth = 10, SortByChance = 30, SortByFrequency = 31 };
  void DoColAction(ColAction action, TCol &col);

  /// Select goes to the first match and gives its place + 1; the other actions give the number of marked rows.
  int FullSearch(const TSearchOptions &options);

  std::string GetCellText(const TCol &col, int row) const override;
  void SetCellText(const TCol &col, int row, const std::string &text) override;
  bool IsChecked(const TCol &col, int row) const override;
  void SetChecked(const TCol &col, int row, bool checked) override;
  std::vector<std::string> ValuesOf(const TCol &col) const override;

signals:
  void Sorted();
  /// Marks have changed.
  void RowStateChanged();

protected:
  void SortByHeader(TCol &col, bool add) override;
  void ToggleMarks() override;
  void showEvent(QShowEvent *event) override;
  int ContentWidth(const TCol &col) const override;
  /// Brings the rows into another order.
  virtual void Sort(const std::function<void(TRowList &)> &sort);
  /// Gives a column the caption, kind and width that the table's has.
  virtual void ShowField(TCol &col);
  /// For values that can't be right. The text comes above the line.
  void UnderlineFault(QPainter &painter, const std::string &value, const QRect &area) const;

private:
  void ColumnsChanged(const std::vector<int> &origins) override;
  void Arrange();
  void ColMoved() override;
  void RowsChanged() override;
  void Sync() const override;
  bool IsBehind() const override { return stale_ && state() != EditingState; }
  void RowChanged(const TRow &row) override { refreshRow(row); }
  void Sort(std::vector<TSortKey> keys);

  std::unique_ptr<TDataList> ownTable_;
  std::unique_ptr<TRowView> ownView_;
  TRowView *view_;
  std::unique_ptr<TRowList> shown_;
  std::vector<TCol *> sortList_;
  bool stale_ = false;    // the table's rows have changed since they were taken
  bool queued_ = false;   // and will be
  bool changing_ = false; // the grid itself changes the table's columns
};
