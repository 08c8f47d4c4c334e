// The keys of another grid's table, each with the number of its rows. Choosing a line shows the rows of that key,
// ticking lines those of several. The first line stands for all rows; a key's line is its index + 1.
#pragma once
#include "ui/grids/DataView.h"

class TKeyView : public TCustomGrille {
  Q_OBJECT
public:
  explicit TKeyView(QWidget *parent = nullptr);
  /// The grid must live as long as the key view is bound to it.
  void Bind(TDataView &grid);

  /// Groups the rows by a column; -1 for none.
  void ChangeKeyField(int field, const KeySpec &spec = {});
  /// Gathers the keys anew after rows were changed. Filters stay as far as their keys do.
  void RefreshKeys();
  /// The same after single edits: every row that is shown stays, whatever its group is now.
  void CountKeys();
  /// Shows the keys as they are in the table, for callers that fill them themselves.
  void ShowKeys();

  /// False when there is no such key.
  bool SelectKeyValue(std::string_view value);
  /// A line; 0 shows all rows.
  void SelectKey(int line);
  bool GetInFilters(int line) const;
  /// At least one key is ticked.
  bool HasTickedKey() const { return grid_ && grid_->View().Filters().GetCount() > 0; }

  /// The last ticked key can't be unticked, and filters whose keys are gone stay.
  bool ClearDisabled = false;
  int Tag = 0;
  TCol &KeyCol() const { return *keyCol_; }

  std::string GetCellText(const TCol &col, int row) const override;
  bool IsChecked(const TCol &col, int row) const override;
  void SetChecked(const TCol &col, int row, bool checked) override;

signals:
  void FiltersChanged();

protected:
  void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
  void mousePressEvent(QMouseEvent *event) override;
  void resizeEvent(QResizeEvent *event) override;

private:
  void ApplyFilters();
  TDataView *grid_ = nullptr;
  TCol *keyCol_, *countCol_;
  bool ticking_ = false; // the line is clicked for its tick box alone
};
