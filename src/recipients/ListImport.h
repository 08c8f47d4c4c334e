// Reads a list from a file that a person chose: any charset, any separator, perhaps no list at all.
#pragma once
#include "data/DataList.h"
#include "shared/Ask.h"
#include <string>

struct TImportedList {
  TDataList List;
  int UnevenRows = 0;  // with more fields than the first line
  int FirstUneven = 0; // its number, from 1
};

/// Nothing is written anywhere. Throws ETovarelle, with a message that tells what is wrong with the file, and EAbort
/// when the person didn't say in which charset it is.
TImportedList RecipientsFileImport(const std::string &path, TAsk &ask);
/// The same for a text at hand; `name` is what messages call it.
TImportedList RecipientsTextImport(std::string text, const std::string &name);
