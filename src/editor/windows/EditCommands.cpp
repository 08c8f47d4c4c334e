/*
 * Connects undo, redo, clipboard and selection commands once for all views. At each call the
 * command goes either to another text field that has the focus or to the view that is shown at
 * that moment.
 */
#include "editor/windows/EditCommands.h"
#include "editor/windows/EditView.h"
#include "editor/windows/EditorCommands.h"
#include "ui/EditText.h"
#include <QApplication>
#include <QWidget>

/// Such as the search field: what is cut and pasted there doesn't concern the message.
static bool IsInOtherText(const TEditView *view) {
  QWidget *focus = QApplication::focusWidget();
  // A cast across to the widget that the same object also is. Without a view it gives null, and
  // then a text cursor anywhere counts as another text.
  const auto shown = dynamic_cast<const QWidget *>(view);
  return HasTextCursor() && shown != focus && !(shown && shown->isAncestorOf(focus));
}

void ConnectEditCommands(TEditorCommands &commands, const std::function<TEditView *()> &view) {
  for (const auto &[name, item, inText] : {std::tuple("TBXUndo", EditItem::Undo, EditCommand::Undo),
                                           {"TBXCut", EditItem::Cut, EditCommand::Cut},
                                           {"TBXCopy", EditItem::Copy, EditCommand::Copy},
                                           {"TBXPaste", EditItem::Paste, EditCommand::Paste},
                                           {"TBX_Delete", EditItem::Delete, EditCommand::Delete},
                                           {"TBX_SelectAll", EditItem::SelectAll, EditCommand::SelectAll}})
    commands.Connect(
        name,
        [view, item = item, inText = inText] {
          // The cast to void gives both branches the same type, as the operator needs.
          IsInOtherText(view()) ? void(EditText(inText)) : view()->DoEditAction(item);
        },
        [view, item = item] { return IsInOtherText(view()) || (view() && view()->CanDo(item)); });
  // Apart from the list, since views have a Redo method of their own instead of an EditItem.
  commands.Connect(
      "TBXRedo", [view] { IsInOtherText(view()) ? void(EditText(EditCommand::Redo)) : view()->Redo(); },
      [view] { return IsInOtherText(view()) || (view() && view()->CanRedo()); });
}
