// The one place where a row of the list gets an address, wherever it comes from: typed, mended, or with a list that comes
// in. With the address the row gets its key and the sent flag that belongs to it; nobody else writes the two, but
// TReachedPeople when somebody is reached.
#pragma once
#include "campaign/ReachedPeople.h"
#include <string_view>
#include <vector>

enum class PersonOfRow {
  Same,   // his address is only written otherwise, or he is new with a flag of his own
  Another // whoever stood there before is remembered
};
void SetAddress(TReachedPeople &reached, const TDataList &list, const TRow &row, std::string_view address,
                PersonOfRow person);

/// Anybody can write the key of somebody else into a list. From outside only keys of people whom this campaign has reached
/// are believed: their addresses were mended there. The others get theirs from SetAddress.
void DropUnknownKeys(TDataList &list, const TReachedPeople &reached);
/// Whose key isn't that of his address. Who has the message has moved since. Who is to get it needs his own: it opens his links.
std::vector<TRow> RowsWithForeignKeys(const TDataList &list, bool areSent);
/// Who has moved since may stand there with both addresses. Another message goes to the present one alone.
void DropFormerAddresses(TDataList &list);
