// A tool bar of the message page: commands by their names, and what else belongs beside them.
#pragma once
#include <QFrame>
#include <string>
#include <vector>

class QHBoxLayout;
class QMenu;
class QToolButton;
class TEditorCommands;
class TToolRow;

/// Few commands, with their texts as long as there is room.
TToolRow *MakeCommandRow(const TEditorCommands &commands, const char *name, const std::vector<std::string> &shown);

class TEditorToolBar : public QFrame {
  Q_OBJECT
public:
  TEditorToolBar(const TEditorCommands &commands, const char *name);
  /// "-" makes room between two groups.
  void Add(const std::vector<std::string> &commands);
  void AddWidget(QWidget *widget);
  /// A button with a text that opens a menu. Its text is the menu's.
  QToolButton *AddMenu(const char *name, QMenu *menu);
  void AddStretch();

private:
  const TEditorCommands &commands_;
  QHBoxLayout *row_;
};
