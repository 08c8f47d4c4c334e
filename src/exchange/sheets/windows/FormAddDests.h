// Asks which column of another list fills which column of this one, before its people are added.
#pragma once
#include "data/ColumnPairs.h"
#include "ui/TradForm.h"

class QAction;
class QCheckBox;
class QTreeWidget;
class TPropertyEditLink;

class TFormAddDests : public TTradForm {
  Q_OBJECT
public:
  /// Changes `pairs` while it is open. Without `mayAddColumns` the list keeps the columns that it has.
  TFormAddDests(TColumnPairs &pairs, bool mayAddColumns = true);

private:
  QWidget *MakeTools();
  void ShowPairs(int current);
  void ShowPair(int row);
  void RowChosen();
  void Update();
  void TellNeeded();
  std::string SourceName(int field) const;
  std::string TargetName(int row) const;

  TColumnPairs &pairs_;
  QTreeWidget *tree_;
  TPropertyEditLink *editor_;
  QCheckBox *hideChosen_;
  QAction *addAll_ = nullptr, *delete_ = nullptr;
};
