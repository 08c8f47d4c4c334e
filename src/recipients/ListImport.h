// Reads a list from a file that a person chose: any charset, any separator, perhaps no list at all.
#pragma once
#include "data/ImportedList.h"
#include "shared/Ask.h"
#include <optional>
#include <string>
#include <string_view>

/// Nothing is written anywhere. Throws ETovarelle, with a message that tells what is wrong with the file, and EAbort
/// when the person didn't say in which charset it is.
TImportedList RecipientsFileImport(const std::string &path, TAsk &ask);
/// The same for a text at hand; `name` is what messages call it. The separator is recognised when none is given.
TImportedList RecipientsTextImport(std::string text, const std::string &name, char separator = '\0');
/// What spreadsheets show where a formula has failed, "#N/A", is no value of a person.
bool IsSheetError(std::string_view cell);
/// The whole way: asks for the file when none is given, and tells what fails. None when there is no list in the end.
std::optional<TImportedList> ReadListFile(std::string path, const std::string &start, TAsk &ask);
