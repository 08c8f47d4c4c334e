// Why the addresses bounced, with how many did for each cause. An eye shows or hides them: click it, or press Space.
#pragma once
#include "deliverability/Blacklists.h"
#include "ui/grids/CustomGrille.h"

class TCausesView : public TCustomGrille {
  Q_OBJECT
public:
  explicit TCausesView(TBlacklists &lists);
  /// The causes and their numbers as they are now.
  void Refresh();

  std::string GetCellText(const TCol &col, int row) const override;
  bool IsChecked(const TCol &col, int row) const override;
  void SetChecked(const TCol &col, int row, bool checked) override;

protected:
  void resizeEvent(QResizeEvent *event) override;
  void ToggleMarks() override { SetChecked(*name_, GetSelectedRow(), false); }

private:
  const TBounceCause *Cause(int row) const;
  TBlacklists &lists_;
  TCol *name_, *count_;
};
