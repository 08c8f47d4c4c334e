// The one place where a row of the list gets an address, wherever it comes from: typed, mended, or with a list that comes
// in. With the address the row gets its key and the sent flag that belongs to it; nobody else writes the two, but
// TReachedPeople when somebody is reached.
#pragma once
#include "campaign/ReachedPeople.h"
#include <string_view>

enum class PersonOfRow {
  Same,   // his address is only written otherwise, or he is new with a flag of his own
  Another // whoever stood there before is remembered
};
void SetAddress(TReachedPeople &reached, const TDataList &list, const TRow &row, std::string_view address,
                PersonOfRow person);
