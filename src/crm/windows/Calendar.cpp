/*
 * Gives a date field a button that pops up a calendar. A click on a day closes it, writes the day
 * into the field and only then calls `chosen`, if given, which can thus read the new text.
 */
#include "crm/windows/Calendar.h"
#include "shared/Dates.h"
#include "ui/Icons.h"
#include "ui/Language.h"
#include <QAction>
#include <QCalendarWidget>
#include <QLineEdit>
#include <QMenu>
#include <QWidgetAction>

void AddCalendar(QLineEdit &field, std::function<void()> chosen) {
  field.setPlaceholderText(QString::fromStdString(GetShortDateMask()));
  // The field owns the menu, and through its action the calendar, so the pointers captured below
  // live as long as the field.
  const auto menu = new QMenu(&field);
  const auto calendar = new QCalendarWidget;
  calendar->setLocale(InterfaceLocale());
  const auto item = new QWidgetAction(menu);
  item->setDefaultWidget(calendar);
  menu->addAction(item);
  const QString format = InterfaceDateFormat();
  QAction *open = field.addAction(Icon("calendar-blank", Tone::Muted), QLineEdit::TrailingPosition);
  QObject::connect(open, &QAction::triggered, menu, [&field, menu, calendar, format] {
    // Text that does not fit the format opens the calendar at today.
    const QDate date = QDate::fromString(field.text(), format);
    calendar->setSelectedDate(date.isValid() ? date : QDate::currentDate());
    menu->popup(field.mapToGlobal(QPoint(0, field.height())));
  });
  QObject::connect(calendar, &QCalendarWidget::clicked, &field, [&field, menu, format, chosen](const QDate &date) {
    menu->close();
    field.setText(date.toString(format));
    if (chosen) chosen();
  });
}
