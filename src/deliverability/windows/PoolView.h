// The blacklists of the person: a tick says that the campaign minds the list, choosing one opens it.
#pragma once
#include "deliverability/Blacklists.h"
#include "ui/grids/CustomGrille.h"

class TPoolView : public TCustomGrille {
  Q_OBJECT
public:
  explicit TPoolView(TBlacklists &lists);
  /// Null when none is chosen.
  const TDataItem *Item() const { return ItemAt(GetSelectedRow()); }
  /// Chooses the list and opens it.
  void Open(int index);

  std::string GetCellText(const TCol &col, int row) const override;
  bool IsChecked(const TCol &col, int row) const override;
  void SetChecked(const TCol &col, int row, bool checked) override;

protected:
  void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
  void mousePressEvent(QMouseEvent *event) override;
  void ToggleMarks() override { SetChecked(*name_, GetSelectedRow(), !IsChecked(*name_, GetSelectedRow())); }
  void resizeEvent(QResizeEvent *event) override;
  bool viewportEvent(QEvent *event) override;

private:
  const TDataItem *ItemAt(int row) const;
  void Refresh();
  void OpenChosen();
  TBlacklists &lists_;
  TCol *name_;
  bool isTicking_ = false; // the row is clicked for its tick box alone, or chosen by the program
};
