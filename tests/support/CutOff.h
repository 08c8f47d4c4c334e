// Finds what a window shows incompletely: texts wider than their component, and components that overlap.
// Meant to be asked in each language.
#pragma once
#include <QAbstractButton>
#include <QAbstractScrollArea>
#include <QLabel>
#include <QLayout>
#include <QLineEdit>
#include <QStyle>
#include <QStyleOptionFrame>
#include <QWidget>
#include <string>

/// One line for each fault; empty when all is well. The window must have been shown.
inline std::string CutOff(const QWidget &window) {
  std::string faults;
  const auto tell = [&](const QWidget *widget, const std::string &what) {
    faults += widget->objectName().toStdString() + " (" + widget->metaObject()->className() + ") " + what + "\n";
  };
  for (const auto widget : window.findChildren<QWidget *>()) {
    if (!widget->isVisibleTo(&window) || widget->objectName().startsWith("qt_") ||
        widget->inherits("QLineEditIconButton"))
      continue;
    const auto label = qobject_cast<const QLabel *>(widget);
    const bool hasText = label || qobject_cast<const QAbstractButton *>(widget);
    const int height =
        label && label->wordWrap() ? label->heightForWidth(label->width()) : widget->minimumSizeHint().height();
    if (hasText && widget->width() < widget->minimumSizeHint().width()) tell(widget, "is too narrow");
    if (hasText && widget->height() < height) tell(widget, "is too low");
    if (const auto edit = qobject_cast<const QLineEdit *>(widget); edit && !edit->placeholderText().isEmpty()) {
      constexpr int margins = 4; // beside the text, as Qt has them
      QStyleOptionFrame option;
      option.initFrom(edit);
      option.lineWidth = edit->hasFrame() ? edit->style()->pixelMetric(QStyle::PM_DefaultFrameWidth, &option, edit) : 0;
      const int room = edit->style()->subElementRect(QStyle::SE_LineEditContents, &option, edit).width() - margins;
      if (const int width = edit->fontMetrics().horizontalAdvance(edit->placeholderText()); width > room)
        tell(widget, "cuts its hint by " + std::to_string(width - room));
    }
    const auto parent = widget->parentWidget();
    if (!parent || !parent->layout() || qobject_cast<const QAbstractScrollArea *>(parent)) continue;
    if (!parent->rect().contains(widget->geometry())) tell(widget, "sticks out of its window");
    for (const auto other : parent->findChildren<QWidget *>(Qt::FindDirectChildrenOnly))
      if (other > widget && other->isVisibleTo(&window) && parent->layout()->indexOf(other) >= 0 &&
          parent->layout()->indexOf(widget) >= 0 && other->geometry().intersects(widget->geometry()))
        tell(widget, "overlaps " + other->objectName().toStdString());
  }
  return faults;
}
