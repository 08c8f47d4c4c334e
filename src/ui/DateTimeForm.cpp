/*
 * Asks for a day in a calendar and a time in an editable list, and spells the two out as one
 * sentence below. Any change of either runs ShowChosen, which takes the moment from Chosen, writes
 * the sentence and enables OK if there is one. The form keeps no copy of the moment: the widgets
 * hold it, so Run fills them before showing the form and reads them afterwards. ReadTime turns
 * typed text into a time for the list, the sentence and the result alike.
 */
#include "ui/DateTimeForm.h"
#include "shared/Ask.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "ui/Language.h"
#include "ui/Look.h"
#include <QCalendarWidget>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QRegularExpression>
#include <QShortcut>
#include <QTextCharFormat>
#include <QToolButton>

namespace {
/// The calendar refuses days outside its range but writes them like the others: six weeks around are seen with it.
void GreyOutside(QCalendarWidget &calendar) {
  QTextCharFormat grey;
  grey.setForeground(Colors().disabledText);
  // Counts from 1, so that the first and the last allowed day keep their normal colour. The
  // formats belong to fixed dates and not to the range, so the range has to be set before this
  // runs.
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

// ReadTime has to understand both forms, since the entries of the list and the text put into the
// field are written here and read back there.
QString TimeText(QTime time) { return InterfaceLocale().toString(time, IsDayFirstLanguage() ? "HH:mm" : "h:mm AP"); }

/// Its list opens at the time in the field, also at one that was typed.
class TTimeBox : public QComboBox {
public:
  void showPopup() override {
    const QString text = currentText();
    if (const QTime time = ReadTime(text); time.isValid()) {
      // Two entries an hour, counted from midnight: 14:45 gives 14 * 2 + 45 / 30 = 29, the entry
      // for 14:30.
      setCurrentIndex(time.hour() * 2 + time.minute() / 30);
      // Choosing an entry writes its text into the field; this puts back what was typed, so that
      // opening the list changes no time.
      setEditText(text);
    }
    QComboBox::showPopup();
  }
};
} // namespace

TDateTime DateTimeOf(const QDateTime &when) {
  const QDate date = when.date();
  const QTime time = when.time();
  return {date.year(), date.month(), date.day(), time.hour(), time.minute()};
}

QTime ReadTime(const QString &text) {
  // Group 1 is the hour, 2 the minutes after a separator, 3 minutes that follow without one, 4 the
  // half of the day. With "930" the hour first takes "93", finds one digit left and falls back to
  // "9", which leaves "30" for group 3.
  static const QRegularExpression form(R"(^\s*(\d{1,2})(?:\s*[:.h]\s*(\d{2})?|(\d{2}))?\s*(?:([ap])\.?(?:m\.?)?)?\s*$)",
                                       QRegularExpression::CaseInsensitiveOption);
  const QRegularExpressionMatch found = form.match(text);
  if (!found.hasMatch()) return {};
  int hour = found.captured(1).toInt();
  // At most one of the two groups has text; with "9" both are empty, and the empty text counts as
  // 0 minutes.
  const int minute = (found.captured(2) + found.captured(3)).toInt();
  if (const QString half = found.captured(4).toLower(); !half.isEmpty()) {
    if (hour < 1 || hour > 12) return {};
    // The remainder makes 12 the start of its half: "12:01 a" becomes 0:01, "12 p" stays 12 and "3
    // p" becomes 15.
    hour = hour % 12 + (half == "p" ? 12 : 0);
  }
  // The pattern lets "25:00" and "9:75" through; QTime makes an invalid time of them, the same
  // answer as for unreadable text.
  return QTime(hour, minute);
}

TDateTimeForm::TDateTimeForm(bool notBeforeToday, int days, const std::string &help)
    : TBoxForm("DateTimeForm", "", Picture::None), calendar_(new QCalendarWidget), time_(new TTimeBox),
      chosen_(new QLabel) {
  const auto now = QDateTime::currentDateTime();
  SetText(help);
  calendar_->setObjectName("Calendar");
  calendar_->setLocale(InterfaceLocale());
  calendar_->setVerticalHeaderFormat(QCalendarWidget::NoVerticalHeader);
  calendar_->setDateEditEnabled(false); // its field for typed digits knows no dates that are out of reach
  calendar_->setSelectedDate(now.date());
  if (notBeforeToday) calendar_->setMinimumDate(now.date());
  // Today counts as one of the days: 7 ends the range 6 days from now.
  if (days > 0) calendar_->setMaximumDate(now.date().addDays(days - 1));
  GreyOutside(*calendar_);
  ShowMonthAndYear(*calendar_);

  time_->setObjectName("Time");
  time_->setEditable(true);
  time_->setInsertPolicy(QComboBox::NoInsert);
  time_->setCompleter(nullptr); // it would finish "9" as "9:30"
  for (int half = 0; half < 48; ++half) time_->addItem(TimeText(QTime(half / 2, half % 2 * 30)));
  // Comes after the entries, because the first one added to an empty box becomes current and
  // writes its own text into the field.
  time_->setEditText(TimeText(now.time()));
  chosen_->setObjectName("Chosen");
  chosen_->setFont(Face(Type::Strong));
  const auto label = new QLabel;
  label->setObjectName("TimeLabel");
  label->setBuddy(time_);
  const auto row = new QHBoxLayout;
  row->addWidget(label);
  row->addWidget(time_);
  row->addStretch();

  Content()->addWidget(calendar_);
  Content()->addLayout(row);
  Content()->addWidget(chosen_);
  SetButtons(Buttons::OkCancel);
  SetDefault(Modal::Ok);
  TradControls();
  // Connected once the fields are filled and OK exists, because ShowChosen reads the former and
  // switches the latter.
  connect(calendar_, &QCalendarWidget::selectionChanged, this, &TDateTimeForm::ShowChosen);
  connect(time_, &QComboBox::editTextChanged, this, &TDateTimeForm::ShowChosen);
  // A click on a disabled button does nothing, so these keys can't confirm a time that makes no
  // sense.
  for (const auto key : {Qt::Key_Return, Qt::Key_Enter}) // the calendar would keep them
    new QShortcut(
        key, calendar_, [this] { Button(Modal::Ok)->click(); }, Qt::WidgetWithChildrenShortcut);
  ShowChosen();
  calendar_->setFocus();
}

QDateTime TDateTimeForm::Chosen() const {
  const QTime time = ReadTime(time_->currentText());
  return time.isValid() ? QDateTime(calendar_->selectedDate(), time) : QDateTime();
}

/// In words, so that a wrong day or half of the day shows before anything happens.
void TDateTimeForm::ShowChosen() {
  const QDateTime when = Chosen();
  // Tells the two reasons for a missing moment apart: text that is no time, and a time that can be
  // read but doesn't occur on the chosen day.
  const bool isSkipped = !when.isValid() && ReadTime(time_->currentText()).isValid(); // clocks are put forward then
  chosen_->setText(QString::fromStdString(when.isValid()
                                              ? DateAndTimeInWords(DateTimeOf(when))
                                              : Loc(isSkipped ? "qsDateTimeSkipped" : "qsDateTimeUnreadable")));
  Button(Modal::Ok)->setEnabled(when.isValid());
}

// `when` is overwritten after a cancel, too, and becomes invalid if the text in the field is no
// time then. Seconds are lost on the way, as the field holds hours and minutes.
bool TDateTimeForm::Run(QDateTime &when) {
  if (when.isValid()) {
    calendar_->setSelectedDate(when.date());
    time_->setEditText(TimeText(when.time()));
  }
  const bool confirmed = ShowModal() == Modal::Ok;
  when = Chosen();
  return confirmed;
}
