/*
 * Builds rows of tool buttons from command names. Each command's button takes the QAction that
 * TEditorCommands gives for the name, so its text, icon and enabled state follow that action with
 * no further code here. Menus and other widgets go into the same layout, in the order of the
 * calls.
 */
#include "editor/windows/EditorToolBar.h"
#include "editor/windows/EditorCommands.h"
#include "ui/Look.h"
#include "ui/ToolRow.h"
#include <QAction>
#include <QHBoxLayout>
#include <QMenu>
#include <QToolButton>

// The row has no parent yet; the caller has to put it into a layout or give it one.
TToolRow *MakeCommandRow(const TEditorCommands &commands, const char *name, const std::vector<std::string> &shown) {
  const auto row = new TToolRow;
  row->setObjectName(name);
  for (const std::string &command : shown) {
    const auto button = new QToolButton;
    button->setDefaultAction(commands.Action(command));
    row->Add(button);
  }
  row->AddStretch();
  return row;
}

TEditorToolBar::TEditorToolBar(const TEditorCommands &commands, const char *name)
    : commands_(commands), row_(new QHBoxLayout(this)) {
  setObjectName(name);
  row_->setContentsMargins(Space::Row, Space::Tight, Space::Row, Space::Tight);
  row_->setSpacing(1);
}

void TEditorToolBar::Add(const std::vector<std::string> &commands) {
  for (const std::string &command : commands) {
    if (command == "-") {
      row_->addSpacing(Space::Row);
      continue;
    }
    const auto button = new QToolButton;
    button->setDefaultAction(commands_.Action(command));
    button->setToolButtonStyle(Qt::ToolButtonIconOnly);
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::TabFocus); // the selection in the text stays in sight
    row_->addWidget(button);
  }
}

void TEditorToolBar::AddWidget(QWidget *widget) {
  row_->addWidget(widget);
  row_->addSpacing(Space::Tight);
}

QToolButton *TEditorToolBar::AddMenu(const char *name, QMenu *menu) {
  const auto button = new QToolButton;
  button->setObjectName(name);
  button->setMenu(menu);
  button->setIcon(menu->icon());
  // The button has no act of its own: a click opens the menu at once.
  button->setPopupMode(QToolButton::InstantPopup);
  button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  button->setAutoRaise(true);
  // A button doesn't take over the enabled state of a menu set with setMenu, so it is copied at
  // each change of the menu's action, and once now for the present state. With the button as
  // context the connection ends when the button does.
  const auto follow = [button, action = menu->menuAction()] { button->setEnabled(action->isEnabled()); };
  connect(menu->menuAction(), &QAction::changed, button, follow);
  follow();
  row_->addWidget(button);
  return button;
}

void TEditorToolBar::AddStretch() { row_->addStretch(); }
