/*
 * Stacks a heading row above the given content in a new panel without margins. The name takes the
 * spare width, which pushes the button to the edge, and the content takes the spare height. The
 * panel becomes the content's parent but has none itself, so the caller must place it; the button
 * is returned for connecting.
 */
#include "ui/SidePanel.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QHBoxLayout>
#include <QLabel>
#include <QToolButton>

TSidePanel MakeSidePanel(const char *label, const char *button, const char *icon, QWidget *content) {
  const auto name = new QLabel;
  name->setObjectName(label);
  name->setFont(Face(Type::Strong));
  const auto command = new QToolButton;
  command->setObjectName(button);
  command->setIcon(Icon(icon));
  command->setAutoRaise(true);
  const auto panel = new QWidget;
  const auto top = new QHBoxLayout;
  top->setContentsMargins(Space::Row, Space::Tight, Space::Tight, Space::Tight);
  top->addWidget(name, 1);
  top->addWidget(command);
  const auto column = new QVBoxLayout(panel);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  column->addLayout(top);
  column->addWidget(content, 1);
  return {panel, command};
}
