// The commands that every view has: steps, clipboard and search.
#pragma once
#include <functional>

class TEditView;
class TEditorCommands;

/// `view` gives the one that is shown; none on a tab that edits nothing.
void ConnectEditCommands(TEditorCommands &commands, const std::function<TEditView *()> &view);
