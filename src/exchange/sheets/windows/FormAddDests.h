// Asks which column of another list fills which column of this one: before its people are added, for lists that are
// fetched again and again, and before a table of a database is filled.
#pragma once
#include "data/ColumnPairs.h"
#include "ui/TradForm.h"

class QAction;
class QCheckBox;
class QTreeWidget;
class TPropertyEditLink;

/// What the columns are paired for. A refresh brings no new columns.
enum class Pairing { Add, Refresh, Export, NewTable, Import };

class TFormAddDests : public TTradForm {
  Q_OBJECT
public:
  /// Changes `pairs` while it is open.
  explicit TFormAddDests(TColumnPairs &pairs, Pairing purpose = Pairing::Add);
  /// Pairs that must be filled stand out.
  void Emphasize(int pair);

private:
  QWidget *MakeTools();
  void ShowPairs(int current);
  void ShowPair(int row);
  void RowChosen();
  void Update();
  void TellNeeded();
  std::string ColumnName(const TCustomDataList &list, int field) const;
  std::string SourceName(int field) const;
  std::string TargetName(int row) const;

  TColumnPairs &pairs_;
  const Pairing purpose_;
  std::vector<int> emphasized_;
  QTreeWidget *tree_;
  TPropertyEditLink *editor_;
  QCheckBox *hideChosen_;
  QAction *addAll_ = nullptr, *delete_ = nullptr;
};
