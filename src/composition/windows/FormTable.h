// The properties of a table and of its cells.
#pragma once
#include "composition/TableProperties.h"
#include "ui/TradForm.h"
#include <memory>

class TAsk;
namespace Ui {
class FormTable;
}

class TFormTable : public TTradForm {
  Q_OBJECT
public:
  enum TPurpose { Insert, Change };
  /// `folder`: where people have looked for pictures last; it follows them.
  TFormTable(TPurpose purpose, const TTableProperties &table, std::string &folder, TAsk &ask);
  ~TFormTable() override;

  void ShowCells();
  /// Without a cell there is nothing to say about cells.
  void EnableCells(bool on);
  /// As the fields show it. Before anything is typed these are the values to compare with, since a field may not be able
  /// to hold what a tag says.
  TTableProperties Values() const;

private:
  void accept() override;
  void LanguageChanged() override;
  void FillLists();

  std::unique_ptr<Ui::FormTable> ui_;
  TPurpose purpose_;
  TAsk &ask_;
  const int cells_; // at first
};
