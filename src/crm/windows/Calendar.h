// Fields for dates, which people type as they like or choose in a calendar.
#pragma once
#include <functional>

class QLineEdit;

/// A button in the field opens it. `chosen` hears that a date came into the field that way.
void AddCalendar(QLineEdit &field, std::function<void()> chosen = {});
