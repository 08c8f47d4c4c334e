// Words that stand beside people in a letter. Any of them may say that somebody wants no messages, and nobody knows all words for
// that. So only what is known to be harmless counts as such; a person looks at everything else.
#pragma once
#include <string>
#include <string_view>

enum class Beside { Nothing, Name, Note };
/// How the words lead to the address: "Anne <a@x.example>", "Anne: a@x.example", "Anne a@x.example".
enum class Leading { Bracket, Sign, Blank };

/// `address`: of whom they may be the name; may be empty.
Beside ReadWords(std::string_view words, std::string_view address, Leading leading = Leading::Sign);
/// One that belongs to no telephone and no postal address: "paul@x.example (1941-2024)".
bool HasOtherNumber(std::string_view text);
/// Begins with a first name that the dictionary has.
bool BeginsWithFirstName(std::string_view words);
/// The address has it in it.
bool IsInAddress(std::string_view word, std::string_view address);
/// Nothing but greetings, thanks, numbers, streets and the like.
bool AreHarmless(std::string_view words);
bool IsAnd(std::string_view word);
