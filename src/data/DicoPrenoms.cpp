/*
 * Sorts the table by first name at construction, then looks a name up in ever shorter forms until
 * one is found.
 */
#include "data/DicoPrenoms.h"

TDicoPrenoms::TDicoPrenoms(const std::string &name)
    : TDico(name), name_(FindColumn("Prénom")), sex_(FindColumn("Sexe")) {
  if (name_ >= 0) Rows().Sort(name_, CompareType::Plain);
}

bool TDicoPrenoms::GetBestPrenom(std::string_view name, TPrenom &result) const {
  // A failed search leaves an empty name and Gender::Unknown, not what the caller had there.
  result = {};
  if (name_ < 0 || sex_ < 0) return false;
  // In a text of blanks alone nothing is found and min takes the whole length; the name is then
  // empty and each form is skipped.
  name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
  name = name.substr(0, name.find_last_not_of(' ') + 1);
  // "Jean-Paul Marie" is tried as it stands, then as "Jean-Paul", then as "Jean".
  for (const std::string_view form : {name, name.substr(0, name.find(' ')), name.substr(0, name.find_first_of(" -"))}) {
    int index = 0;
    if (form.empty() || !Rows().FindExact(name_, form, index)) continue;
    const TRow row = Get(index);
    const std::string_view sex = row.GetField(sex_);
    result = {std::string(row.GetField(name_)), sex == "M" ? Gender::Man : sex == "F" ? Gender::Woman : Gender::Either};
    return true;
  }
  return false;
}
