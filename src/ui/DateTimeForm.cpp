#include "ui/DateTimeForm.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Language.h"
#include "ui/Look.h"
#include <QCalendarWidget>
#include <QHBoxLayout>
#include <QLabel>
#include <QTextCharFormat>
#include <QTimeEdit>
#include <QToolButton>

namespace {
/// The calendar refuses days outside its range but writes them like the others: six weeks around are seen with it.
void GreyOutside(QCalendarWidget &calendar) {
  QTextCharFormat grey;
  grey.setForeground(Colors().disabledText);
  for (int day = 1; day <= 42; ++day) {
    calendar.setDateTextFormat(calendar.minimumDate().addDays(-day), grey);
    calendar.setDateTextFormat(calendar.maximumDate().addDays(day), grey);
  }
}

/// The calendar writes them for a bar in the colour of chosen text, which ours isn't.
void ShowMonthAndYear(QCalendarWidget &calendar) {
  for (const auto button : calendar.findChildren<QToolButton *>()) {
    QPalette palette = button->palette();
    palette.setColor(QPalette::HighlightedText, palette.color(QPalette::ButtonText));
    button->setPalette(palette);
  }
}
} // namespace

TDateTimeForm::TDateTimeForm(bool notBeforeToday, int days, const std::string &help)
    : TBoxForm("DateTimeForm", "", Picture::None), calendar_(new QCalendarWidget), time_(new QTimeEdit) {
  const auto now = QDateTime::currentDateTime();
  SetText(help);
  calendar_->setObjectName("Calendar");
  calendar_->setLocale(InterfaceLocale());
  calendar_->setVerticalHeaderFormat(QCalendarWidget::NoVerticalHeader);
  calendar_->setSelectedDate(now.date());
  if (notBeforeToday) calendar_->setMinimumDate(now.date());
  if (days > 0) calendar_->setMaximumDate(now.date().addDays(days - 1));
  GreyOutside(*calendar_);
  ShowMonthAndYear(*calendar_);

  time_->setObjectName("Time");
  time_->setLocale(InterfaceLocale());
  time_->setDisplayFormat(IsDayFirstLanguage() ? "HH:mm" : "h:mm AP");
  time_->setTime(now.time());
  const auto label = new QLabel;
  label->setObjectName("TimeLabel");
  label->setBuddy(time_);
  const auto row = new QHBoxLayout;
  row->addWidget(label);
  row->addWidget(time_);
  row->addStretch();

  Content()->addWidget(calendar_);
  Content()->addLayout(row);
  SetButtons(Buttons::OkCancel);
  SetDefault(Modal::Ok);
  TradControls();
  calendar_->setFocus();
}

bool TDateTimeForm::Run(QDateTime &when) {
  const bool confirmed = ShowModal() == Modal::Ok;
  when = QDateTime(calendar_->selectedDate(), time_->time());
  return confirmed;
}
