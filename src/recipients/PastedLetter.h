// People in the text of a letter, as somebody copies it: between a greeting and regards, with notes beside them, or with a wish that
// holds for all of them.
#pragma once
#include <string>
#include <string_view>

/// Rows as RowsOfMailboxes makes them; what else stands there when it names nobody so.
std::string PeopleOfMail(std::string_view text, bool areNamesDivided);
/// The same of a file, which is a letter when it has such words around several people on a line; else empty.
std::string RowsOfLetter(std::string_view text);
