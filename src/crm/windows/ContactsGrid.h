// The contacts as a grid whose cells are stored as soon as they are edited. What can't be taken is told, and the editor
// opens again on it; the cell itself keeps what is stored.
#pragma once
#include "crm/ContactList.h"
#include "ui/grids/DataView.h"

class TAsk;

class TContactsGrid : public TDataView {
  Q_OBJECT
public:
  TContactsGrid(TContactList &contacts, TAsk &ask);
  void SetCellText(const TCol &col, int row, const std::string &text) override;
  /// The field that the chosen cell shows.
  ContactField FieldOf(const TCol &col) const { return static_cast<ContactField>(col.Field); }
  /// The last edit was refused and its editor is about to open again.
  bool IsRefused() const { return isRefused_; }

signals:
  void CellEdited();
  /// Another has gone into this contact, or somebody else has deleted it.
  void RowsGone(int64_t contact);
  /// Groups are chosen in a tree.
  void GroupsWanted();

protected:
  void closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) override;

private:
  void EditAgain(int64_t id, int field, const std::string &text);
  TContactList &contacts_;
  TAsk &ask_;
  bool isRefused_ = false;
  std::optional<std::string> begun_; // what the cell showed when its editor opened
};
