// The clocks that mail programs leave in their identifiers: 16 hexadecimal digits, or 8 bytes, that count 100
// nanoseconds since 1601.
#pragma once
#include "engine/scoring/mime/BlockDate.h"

bool IsHexa(TBlock text);
/// Days since 1899-12-30, to the second; 0 for a count that is no time.
double FileTimeToDays(uint64_t fileTime);
/// Can such a clock belong to a message of that date? A time out of all bounds passes when the date says the same.
bool IsPlausibleClock(double days, TTime time, const TBlockDate &date);
