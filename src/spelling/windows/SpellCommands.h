// Connects the spelling checker with the places where texts are written: underlines, suggestions in their pop-up menus,
// and the commands for spelling.
#pragma once
#include <functional>
#include <vector>

class Editor;
class QMenu;
class QPlainTextEdit;
class TEditorCommands;
class TMessagePage;
class TWorkspace;

void ConnectSpelling(TMessagePage &page, TWorkspace &workspace);

struct TSpelledPlace {
  TEditorCommands &Commands;
  Editor &Design;                   // which has shown no page yet
  QPlainTextEdit *Text = nullptr;   // where there is one
  std::vector<QMenu *> Popups = {}; // of both; without any they get one
  std::function<void()> ShowOptions = {};
};
/// The same for another place with such views. Gives the menu of all commands for spelling.
QMenu *ConnectSpelling(const TSpelledPlace &place, TWorkspace &workspace);
