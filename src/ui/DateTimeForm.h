// Asks for a date and a time.
#pragma once
#include "ui/BoxForm.h"
#include <QDateTime>

class QCalendarWidget;
class QTimeEdit;

class TDateTimeForm : public TBoxForm {
  Q_OBJECT
public:
  /// With `notBeforeToday` the first day is today; with `days` above 0 the last one is today plus days - 1.
  TDateTimeForm(bool notBeforeToday, int days, const std::string &help);
  /// `when` becomes what is chosen, confirmed or not.
  bool Run(QDateTime &when);

private:
  QCalendarWidget *calendar_;
  QTimeEdit *time_;
};
