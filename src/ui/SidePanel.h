// A panel beside a table: its name and one button above what it shows. Texts come by the names of label and button.
#pragma once

class QToolButton;
class QWidget;

struct TSidePanel {
  QWidget *Panel;
  QToolButton *Button;
};
TSidePanel MakeSidePanel(const char *label, const char *button, const char *icon, QWidget *content);
