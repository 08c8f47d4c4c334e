/*
 * Opens the table dialog for a new table or for the one at the caret, and turns its values into
 * tag attributes for the editor. A new table is inserted whole. For an existing one the editor's
 * state tells which table and cell are meant, the dialog starts from their attributes, and the
 * differences go back as one alteration. The commands and a double click lead to these two paths.
 */
#include "composition/windows/Tables.h"
#include "composition/windows/Backgrounds.h"
#include "composition/windows/FormTable.h"
#include "editor/windows/DesignView.h"
#include "editor/windows/EditorCommands.h"
#include "editor/windows/MessagePage.h"
#include "workspace/Workspace.h"

namespace {

/// The table that the caret stands in, and its cell; a table that is chosen itself has none.
struct TChosenTable {
  const TEditorElement *Table = nullptr, *Cell = nullptr;
  explicit TChosenTable(const TEditorState &state) {
    // The path has to run from the inside outwards. The walk ends at the first table, so a cell
    // counts only when it comes before it: td, tr, table, td, table gives the inner table and the
    // inner cell.
    for (const TEditorElement &element : state.Path) {
      if (!Cell && (element.Name == "td" || element.Name == "th")) Cell = &element;
      if (element.Name != "table") continue;
      Table = &element;
      return;
    }
  }
};

void InsertTable(TMessagePage &page, TWorkspace &workspace) {
  TFormTable form(TFormTable::Insert, TTableProperties::New(), PictureFolder(workspace), workspace.Ask);
  const bool confirmed = form.ShowModal() == Modal::Ok;
  page.Design().Editor().setFocus();
  TTableProperties table = form.Values();
  if (!confirmed || !table.Rows || !table.Columns) return;
  if (!TakeBackground(page, workspace, table.Table.Background) ||
      !TakeBackground(page, workspace, table.Cell.Background))
    return;
  // Mail programs don't agree on what a tag without these means.
  TTableAttrs none;
  none.BorderSize = none.CellSpacing = none.CellPadding = -1;
  TTagLook tableTag, cellTag;
  table.Table.Write(tableTag, none);
  table.Cell.Write(cellTag, {});
  page.Design().Editor().InsertTable(table.Rows, table.Columns, tableTag.Text(), cellTag.Text());
}

void EditTable(TMessagePage &page, TWorkspace &workspace, bool cells) {
  Editor &editor = page.Design().Editor();
  const TEditorState state = editor.State();
  const TChosenTable chosen(state);
  if (!chosen.Table) return;
  TTagLook tableTag(chosen.Table->Attributes), cellTag(chosen.Cell ? chosen.Cell->Attributes : TTagLook::TAttributes());
  TFormTable form(TFormTable::Change,
                  {state.TableRows, state.TableColumns, TTableAttrs::Read(tableTag), TTableCellAttrs::Read(cellTag)},
                  PictureFolder(workspace), workspace.Ask);
  form.EnableCells(chosen.Cell);
  if (cells && chosen.Cell) form.ShowCells();
  // Taken from the form, not from the tags, so that what the form itself makes of a value doesn't
  // count as a change.
  const TTableProperties before = form.Values();
  const bool confirmed = form.ShowModal() == Modal::Ok;
  editor.setFocus();
  TTableProperties table = form.Values();
  if (!confirmed) return;
  // Only a background that the person has changed is taken in.
  if (table.Table.Background != before.Table.Background && !TakeBackground(page, workspace, table.Table.Background))
    return;
  if (table.Cell.Background != before.Cell.Background && !TakeBackground(page, workspace, table.Cell.Background))
    return;

  table.Table.Write(tableTag, before.Table);
  // Holds copies, so it still works if FindSelectedCells calls it after this function has ended
  // and state is gone.
  const auto alter = [&editor, table, before, id = chosen.Table->Id,
                      tableTag](const std::vector<TEditorElement> &cells) {
    TAttributeChanges changes{{id, tableTag.Changes()}};
    for (const TEditorElement &cell : cells) {
      TTagLook tag(cell.Attributes);
      table.Cell.Write(tag, before.Cell);
      changes[cell.Id] = tag.Changes();
    }
    // Elements without changes drop out, so confirming an untouched dialog doesn't alter the
    // table.
    std::erase_if(changes, [](const auto &element) { return element.second.empty(); });
    const bool isResized = table.Rows != before.Rows || table.Columns != before.Columns;
    if (isResized || !changes.empty()) editor.AlterTable(table.Rows, table.Columns, changes);
  };
  // Without a cell there are no cell tags to change; several selected cells have to be fetched
  // from the editor first.
  if (!chosen.Cell) alter({});
  else if (state.SelectedCells > 1) editor.FindSelectedCells(alter);
  else alter({*chosen.Cell});
}

} // namespace

void ConnectTables(TMessagePage &page, TWorkspace &workspace) {
  Editor &editor = page.Design().Editor();
  const auto isShown = [&] { return page.Design().isVisible() && !editor.Busy(); };
  page.Commands().Connect(
      "TBXTableau", [&] { InsertTable(page, workspace); }, isShown);
  page.Commands().Connect(
      "Propritsdutableau1", [&] { EditTable(page, workspace, false); },
      [&editor, isShown] { return isShown() && TChosenTable(editor.State()).Table; });
  page.Commands().Connect(
      "Propritsdelacellule1", [&] { EditTable(page, workspace, true); },
      [&editor, isShown] { return isShown() && TChosenTable(editor.State()).Cell; });
  QObject::connect(&editor, &Editor::DoubleClicked, &page, [&](const TEditorElement &element) {
    if (element.Name != "table") return;
    // EditTable finds its table through the editor's state, so the table is selected first and the
    // dialog opens from within WithState.
    editor.SelectElement(element.Id);
    editor.WithState([&] { EditTable(page, workspace, false); });
  });
}
