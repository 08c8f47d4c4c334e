// The entries of a list. Of bounces and complaints only the address is a column; what else is known of it stands in the
// status bar. A single column takes the whole width.
#pragma once
#include "deliverability/Blacklists.h"
#include "ui/grids/DataView.h"

class TListGrid : public TDataView {
  Q_OBJECT
public:
  TListGrid(TBlacklists &lists, TBlacklists::TList &list);
  /// Somebody is typing into a cell.
  bool IsEditing() const { return state() == EditingState; }

signals:
  /// A cell got another text: the groups are to be gathered anew.
  void Edited();

protected:
  void ShowField(TCol &col) override;
  void resizeEvent(QResizeEvent *event) override;

private:
  /// To be called when columns or the width have changed.
  void ResizeEntryColumn();
  TBlacklists::TList &list_;
  bool isSizing_ = false;
};
