/*
 * Stores a cell as soon as its edit ends and deals with a refusal afterwards. SetCellText passes a
 * changed text to the contact list; if that fails, a posted step asks the person and either
 * finishes or calls EditAgain with the typed text. The step carries the contact's id and not its
 * row number, because the rows may have moved by then. isRefused_ stays true from the refusal
 * until that step has an outcome.
 */
#include "crm/windows/ContactsGrid.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include <QHeaderView>
#include <QLineEdit>
#include <algorithm>

TContactsGrid::TContactsGrid(TContactList &contacts, TAsk &ask) : contacts_(contacts), ask_(ask) {
  setObjectName("DVContact");
  SetOptions(goTag | goMultiSelect | goCellSelect | goCellEdit | goColMove | goColSize | goIndex | goSort |
             goMultiSort | goLines);
  CreateContactColumns(contacts.Table);
  Bind(contacts.View);
  for (int i = 0; i < GetColCount(); ++i) {
    TCol &col = *GetCol(i);
    const int caption = horizontalHeader()->fontMetrics().horizontalAdvance(QString::fromStdString(col.Caption));
    // A column is never narrower than its caption with some room beside it.
    col.SetWidth(std::max(WidthOfColumn(FieldOf(col)), caption + int(Size::LargeIcon)));
  }
  OnBeginEdit = [this](const TCol &col) {
    // Returning false keeps the cell's editor closed; the signal leaves the choice of groups to
    // others.
    if (FieldOf(col) == ContactField::Group) {
      emit GroupsWanted();
      return false;
    }
    const TRow contact = GetCurrentRow();
    contacts_.Read(contact); // others may have changed it
    // Taken after the fresh read, so that the edit is later compared with what the person really
    // saw.
    begun_ = TContactList::CellOf(contact, FieldOf(col));
    return true;
  };
}

void TContactsGrid::closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) {
  begun_.reset();
  TDataView::closeEditor(editor, hint);
}

void TContactsGrid::SetCellText(const TCol &col, int row, const std::string &text) {
  const TRow contact = GetRow(row);
  // Outside an editor begun_ is empty and the present cell counts. An unchanged text is not
  // stored, even if the cell has changed behind the editor.
  const std::string shown = begun_.value_or(TContactList::CellOf(contact, FieldOf(col)));
  if (!contact || text == shown) return void(isRefused_ = false);
  // A grid shows line breaks as "|".
  std::string value = text;
  if (FieldOf(col) == ContactField::Comment)
    for (size_t at = 0; (at = value.find('|', at)) != std::string::npos; at += 2) value.replace(at, 1, "\r\n");
  std::string problem = contacts_.Set(contact, FieldOf(col), value, shown);
  // Set at once, so that IsRefused already answers while the question is still waiting.
  isRefused_ = !problem.empty();
  if (!isRefused_) return void(emit CellEdited());
  PostOnce(
      this, "refused", [this, problem, id = TContactList::IdOf(contact), field = col.Field, text, value]() mutable {
        if (problem == TContactList::OthersText) {
          problem = contacts_.SetOrLeave(contacts_.RowOf(id), static_cast<ContactField>(field), value);
          if (problem == TContactList::OthersText) return EditAgain(id, field, text);
          if (problem.empty()) {
            isRefused_ = false;
            return void(emit CellEdited());
          }
        }
        if (problem == TContactList::TakenAddress) {
          if (!contacts_.OfferToJoin(contacts_.RowOf(id), text)) return EditAgain(id, field, text);
          isRefused_ = false;
          return void(emit RowsGone(id));
        }
        ask_.Ask({.text = contacts_.TextOf(problem), .caption = Loc("qsCRMBeCarefull"), .picture = Picture::Stopped});
        if (problem != TContactList::Gone) return EditAgain(id, field, text);
        isRefused_ = false;
        contacts_.Forget(contacts_.RowOf(id));
        emit RowsGone(id);
      });
}

/// The click that ended the edit may have sorted the rows or chosen others.
void TContactsGrid::EditAgain(int64_t id, int field, const std::string &text) {
  // Any editor still open is closed first, as the right cell gets its own below. If the contact or
  // the column is no longer shown, the typed text is given up.
  EndEdit(true); // a key may have gone on to the next cell
  isRefused_ = false;
  const TCol *col = getColByField(field);
  const int row = getRowIndex(contacts_.RowOf(id));
  if (!col || row < 0) return;
  SetSelectedRow(row);
  SetSelectedCol(*col);
  setFocus();
  Edit();
  // The new editor opens with the stored value, so the refused text is put back for the person to
  // correct.
  if (const auto editor = qobject_cast<QLineEdit *>(focusWidget())) editor->setText(QString::fromStdString(text));
}
