// The groups of a list, with names that people know for the sources.
#pragma once
#include "deliverability/Blacklists.h"
#include "ui/grids/KeyView.h"

class TGroupsView : public TKeyView {
  Q_OBJECT
public:
  TGroupsView(const TBlacklists &lists, const TBlacklists::TList &list);
  std::string GetCellText(const TCol &col, int row) const override;

private:
  const TBlacklists &lists_;
  const TBlacklists::TList &list_;
};
