#include "editor/windows/EditCommands.h"
#include "editor/windows/EditView.h"
#include "editor/windows/EditorCommands.h"

void ConnectEditCommands(TEditorCommands &commands, const std::function<TEditView *()> &view) {
  for (const auto &[name, item] : {std::pair("TBXUndo", EditItem::Undo),
                                   {"TBXCut", EditItem::Cut},
                                   {"TBXCopy", EditItem::Copy},
                                   {"TBXPaste", EditItem::Paste},
                                   {"TBX_Delete", EditItem::Delete},
                                   {"TBX_SelectAll", EditItem::SelectAll}})
    commands.Connect(
        name, [view, item = item] { view()->DoEditAction(item); },
        [view, item = item] { return view() && view()->CanDo(item); });
  commands.Connect(
      "TBXRedo", [view] { view()->Redo(); }, [view] { return view() && view()->CanRedo(); });
}
