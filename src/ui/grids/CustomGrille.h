// A grid of any number of rows: it asks for the cells that it draws and knows nothing of the others. Columns are
// moved, sized and hidden; cells are chosen one by one, as whole rows or as a column, with mouse or keyboard.
//
// A plain grid gets its texts from OnGetStringCell. TDataView shows a row table.
//
// Clicks choose a cell; with Shift all rows up to there, with Ctrl one more row, or one less, in tables of people.
//
// Keys: arrows move, with Shift they choose rows; Shift+Space chooses the row, Ctrl+Space the column, Ctrl+A all rows;
// F2 or typing edits, Return then goes to the next row; Space ticks a check cell, or the marks of the chosen rows;
// Return sorts by the chosen column, with Shift after those that the rows are sorted by already.
#pragma once
#include "ui/grids/Col.h"
#include <QTableView>
#include <functional>
#include <memory>
#include <vector>

class QMenu;
class TGridModel;
class TGridHeader;

enum GridOption : unsigned {
  goTag = 1,         // the mark column
  goMultiSelect = 2, // several rows may be chosen
  goCellSelect = 4,  // cells are chosen one by one; without it always whole rows
  goCellEdit = 8,
  goColMove = 16,
  goColSize = 32,
  goIndex = 64,      // the row numbers
  goSort = 128,      // header clicks sort
  goMultiSort = 256, // by several columns
  goLines = 512,
};

enum class SelectMode { Cell = 0, Rows = 1, Column = 2, Editing = 3 };

class TCustomGrille : public QTableView {
  Q_OBJECT
public:
  explicit TCustomGrille(QWidget *parent = nullptr);
  ~TCustomGrille() override;

  void SetOptions(unsigned options);
  unsigned GetOptions() const { return options_; }
  /// For its cells and titles: at the mouse, or at the chosen cell for the menu key.
  void SetPopup(QMenu &popup);
  /// Header clicks sort only with this key held; without one every click sorts.
  void SetSortKey(Qt::KeyboardModifier key) { sortKey_ = key; }

  // Columns, in the order in which they are shown, hidden ones included
  virtual TCol &AddCol(const std::string &caption = "");
  /// Before the column at the position; appended for -1. `field` is that of the row table.
  virtual TCol &InsertCol(int position, int field = -1);
  int GetColCount() const { return static_cast<int>(cols_.size()); }
  TCol *GetCol(int position) const;
  int GetVisibleCount() const;
  /// Positions; -1 when no column is visible.
  int FirstVisible() const;
  /// 1 the row numbers, 2 the mark column.
  TCol &GetSystemCol(int kind);
  void MoveCol(TCol &col, int position);
  virtual void DeleteCol(TCol &col);
  /// Shows what was changed in the columns' captions, kinds and pictures.
  void UpdateCols();
  /// Scrolls the column into view.
  void AdjustLeftCol(const TCol &col);
  /// Fits the width to the content.
  void FitCol(TCol &col);

  // Rows
  void SetRowCount(int count);
  int GetRowCount() const;
  /// What a table without rows says: what comes there, and how.
  void SetEmptyText(const std::string &text);
  void SetRowHeight(int height);

  // What is chosen
  SelectMode GetSelectMode() const;
  void SetSelectMode(SelectMode mode);
  int GetSelectedRow() const;
  /// Held within the rows; -1 for none.
  void SetSelectedRow(int row);
  TCol *GetSelectedCol() const;
  void SetSelectedCol(const TCol &col);
  /// The same without scrolling: whoever edits beside the table goes on seeing what was there.
  void SetSelectedColInPlace(const TCol &col);
  /// Chooses a whole column.
  void SelectCol(int position);
  /// The first and the last chosen row; -1 when there are none. Rows between them may be left out.
  int GetFirstRow() const { return Sync(), chosen_.empty() ? -1 : chosen_.front().First; }
  int GetLastRow() const { return Sync(), chosen_.empty() ? -1 : chosen_.back().Last; }
  void SetFirstRow(int row) { SelectRows(row, std::max(row, GetLastRow())); }
  void SetLastRow(int row) { SelectRows(GetFirstRow() < 0 ? row : std::min(row, GetFirstRow()), row); }
  void SelectRows(int first, int last);
  void SelectAll() { SelectRows(0, GetRowCount() - 1); }
  bool IsSelected(int row) const;
  /// All chosen rows in their order.
  std::vector<int> ChosenRows() const;

  void Edit();
  void EndEdit(bool accept);

  /// Nothing is drawn between the two.
  void BeginUpdate();
  void EndUpdate();
  void Invalidate() { viewport()->update(); }
  void scrollTo(const QModelIndex &index, ScrollHint hint = EnsureVisible) override;

  // Events that answer
  /// True when the cell is painted; else the grid draws the text, which may have been changed.
  std::function<bool(QPainter &painter, QString &text, const TCol &col, int row, const QRect &area)> OnPaintCell;
  /// Pictures are drawn at `offset`, which moves on; then the text follows unless `drawText` is cleared.
  std::function<void(QPainter &painter, QString &text, bool &drawText, int &offset, const TCol &col, const QRect &area)>
      OnPaintHeader;
  std::function<std::string(const TCol &col, int row)> OnGetStringCell;
  std::function<void(const TCol &col, int row, const std::string &text)> OnSetStringCell;
  std::function<bool(const TCol &col)> OnBeginEdit;
  /// True when the key has done its work.
  std::function<bool(QKeyEvent &event)> OnKeyDown;

  // What the grid shows; a grid over a table answers from it.
  virtual std::string GetCellText(const TCol &col, int row) const;
  virtual void SetCellText(const TCol &col, int row, const std::string &text);
  virtual bool IsChecked(const TCol &col, int row) const;
  virtual void SetChecked(const TCol &col, int row, bool checked);
  /// Texts to choose from when the cell is edited; none for free text.
  virtual std::vector<std::string> ValuesOf(const TCol &) const { return {}; }

signals:
  void Selected();
  void CellClicked(TCol *col, int row, Qt::KeyboardModifiers keys, bool isDouble);
  void HeaderClicked(TCol *col, Qt::KeyboardModifiers keys, bool isDouble);
  void MouseOverCell(TCol *col, int row);
  void ColsChanged();

protected:
  struct TRowSpan {
    int First, Last;
  };
  /// Rows that others stand between can be chosen: for grids whose commands take every chosen row by itself.
  bool takesGaps_ = false;
  /// The chosen rows as stretches without a gap, in their order.
  const std::vector<TRowSpan> &ChosenSpans() const { return chosen_; }
  void ChooseSpans(std::vector<TRowSpan> spans, int current);

  /// A header was clicked in a way that sorts; `add` keeps the columns sorted by before.
  virtual void SortByHeader(TCol &, bool add) { (void)add; }
  virtual void ToggleMarks() {}
  /// Called before rows are counted or chosen: a grid over a table takes over what has changed there.
  virtual void Sync() const {}
  /// There is something to take over. Nobody may ask for it through the model: rows would go while Qt looks at them.
  virtual bool IsBehind() const { return false; }
  /// A column has another place, by whomever.
  virtual void ColMoved() {}
  /// The width that the content of a column would take.
  virtual int ContentWidth(const TCol &col) const;

  void paintEvent(QPaintEvent *event) override;
  void mousePressEvent(QMouseEvent *event) override;
  void keyPressEvent(QKeyEvent *event) override;
  void inputMethodEvent(QInputMethodEvent *event) override;
  void keyboardSearch(const QString &search) override;
  void mouseMoveEvent(QMouseEvent *event) override;
  void mouseReleaseEvent(QMouseEvent *event) override;
  void mouseDoubleClickEvent(QMouseEvent *event) override;
  void setSelection(const QRect &rect, QItemSelectionModel::SelectionFlags command) override;
  void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;
  void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
  bool edit(const QModelIndex &index, EditTrigger trigger, QEvent *event) override;

private:
  friend class TCol;
  friend class TGridModel;
  friend class TGridHeader;
  friend class TCellDelegate;
  static constexpr int FirstColSection = 1; // section 0 is the mark column

  TCol *ColOfSection(int section) const;
  int SectionOf(const TCol &col) const;
  int PositionOf(const TCol &col) const;
  bool IsCheckCol(const TCol &col) const { return col.Kind == CellKind::Check; }
  bool CanChange(const TCol &col) const;
  void ShowCol(TCol &col);
  void HeaderResized(int section, int width);
  void HeaderMoved();
  void HeaderPressed(int section);
  void HeaderDoubleClicked(int section);
  void RowHeaderPressed(int row);
  void ToggleRow(int row);
  void TellSelected();
  QModelIndex CellIndex(int row, const TCol *col) const;

  TGridModel *model_;
  std::vector<std::unique_ptr<TCol>> cols_; // as they were made; the header knows their order
  TCol markCol_, indexCol_;
  unsigned options_ = 0;
  Qt::KeyboardModifier sortKey_ = Qt::NoModifier;
  SelectMode mode_ = SelectMode::Cell;
  TCol *chosenCol_ = nullptr; // in column mode
  std::vector<TRowSpan> chosen_;
  int anchorRow_ = -1;
  bool byKeys_ = false;
  int updating_ = 0;
  bool choosing_ = false, told_ = false;
  bool toggling_ = false; // since a press with Ctrl: moving the mouse chooses nothing
  QString emptyText_;
};
