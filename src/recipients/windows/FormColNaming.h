// Asks what a column is called and, when wanted, what it holds.
#pragma once
#include "data/ContentKind.h"
#include "ui/TradForm.h"

class QComboBox;
class QLabel;
class QLineEdit;
class QPushButton;

class TFormColNaming : public TTradForm {
  Q_OBJECT
public:
  TFormColNaming();
  QLineEdit &ColName() const { return *name_; }
  void ShowTypeColumn(bool visible);
  /// Nothing is chosen when no entry has the kind.
  void SelectItem(ContentKind kind);
  /// Of the chosen entry for -1; None when there is no such entry.
  ContentKind GetColumnType(int index = -1) const;

private:
  void KindChanged();
  QLineEdit *name_;
  QLabel *contains_;
  QComboBox *kind_;
  QPushButton *ok_;
};
