// People in a text that somebody copies or saves: a line of a mail program, a letter between a greeting and regards, a list with
// notes. Whatever isn't known to be harmless there is a note, which holds for its line, for all below a heading, or for all that stand
// together: they can't be written to before a person has read it.
#pragma once
#include <string>
#include <string_view>

/// A line for each, the address and the names between tabs. The text itself when it is a table, or names nobody.
std::string PeopleOfMail(std::string_view text, bool areNamesDivided);
/// The same of a file, which is mostly a table; empty then.
std::string RowsOfLetter(std::string_view text);
