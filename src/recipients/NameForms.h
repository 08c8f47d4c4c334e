// The ways in which lists write one name: "Marie-Luise von der Au" is "Marieluise v. d. Au", "AU, M.-L." and "Marie Au".
#pragma once
#include "recipients/SameValues.h"
#include <string>
#include <string_view>
#include <vector>

/// "von", "de la": some lists leave them out. In small letters.
bool IsParticle(std::string_view word);
/// The same however a name is divided, whichever part of it comes first, and for "Jäger" and "Jaeger".
std::string InOneWord(const std::vector<std::string> &words);
/// In their order, each once, without titles and what some lists leave out.
std::vector<std::string> TellingNames(const std::vector<std::string_view> &names);

/// As InOneWord gives them. Two are perhaps one person when the whole name of one is whole or short for the other: "Jean-Luc" and
/// "Jean-Paul" are both "Jean", and two.
struct TNameForms {
  std::vector<std::string> Whole, Short;
  std::string Initial; // "H. Baum" for "Hans-Peter Baum", and for "Heike Baum"
};
/// `names`: all that stands in the columns of names. Nothing for a single word.
TNameForms NameForms(const std::vector<std::string_view> &names, const TNameParts &parts);
bool MayBeOnePerson(const TNameForms &one, const TNameForms &other);
