// Asks for a date and a time.
#pragma once
#include "ui/BoxForm.h"
#include <QDateTime>

class QCalendarWidget;
class QComboBox;
class QLabel;
class TDateTime;

/// To the minute.
TDateTime DateTimeOf(const QDateTime &when);
/// As people type it: "9", "9:00", "9h30", "0900", "12:01 a". No time when it isn't one.
QTime ReadTime(const QString &text);

class TDateTimeForm : public TBoxForm {
  Q_OBJECT
public:
  /// With `notBeforeToday` the first day is today; with `days` above 0 the last one is today plus days - 1.
  TDateTimeForm(bool notBeforeToday, int days, const std::string &help);
  /// Begins with `when` if there is one, else now. It becomes what is chosen, confirmed or not.
  bool Run(QDateTime &when);

private:
  /// None while the time makes no sense.
  QDateTime Chosen() const;
  void ShowChosen();
  QCalendarWidget *calendar_;
  QComboBox *time_;
  QLabel *chosen_;
};
