/*
 * Offers the greetings of a list's greeting column and fills them in from first names by way of a
 * dictionary. It also tells from the values whether a column called "title" holds job titles
 * instead. Columns are found by their kind, and a list without the needed one is left untouched.
 */
#include "recipients/GreetingColumn.h"
#include "data/DictionaryList.h"
#include "shared/Charsets.h"
#include "shared/Greetings.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_map>

void InitEnumsGreetingColumn(TDataList &list) {
  const int field = list.GetFieldByContent(ContentKind::Greeting);
  if (field < 0) return;
  const auto choices = GreetingChoices();
  list.Fields()[field].ValueList.assign(choices.begin(), choices.end());
}

bool IsColumnOfJobTitles(const TDataList &list, int field) {
  const std::string caption = LowerText(list.getFieldCaption(field));
  if (caption != "title" && caption != "titre") return false;
  constexpr int enough = 100;
  constexpr std::string_view greetings[] = {"m",    "mr",   "mrs", "ms",  "miss", "mme", "mlle",  "monsieur", "madame",
                                            "herr", "frau", "sr",  "sra", "srta", "don", "señor", "señora",   "dr"};
  int values = 0;
  // One greeting among the first 100 filled values is enough to refuse, and a column without
  // values is refused too.
  for (const TRow row : list.Rows()) {
    const std::string value = LowerText(TrimView(row.GetField(field)));
    if (value.empty()) continue;
    // "Mr. Smith" gives "mr", and "Head of sales" gives "head". Without a separator the whole
    // value is the word.
    const std::string_view word = std::string_view(value).substr(0, value.find_first_of(" ./"));
    if (std::find(std::begin(greetings), std::end(greetings), word) != std::end(greetings)) return false;
    if (++values == enough) break;
  }
  return values > 0;
}

std::string GreetingOfFirstName(std::string_view firstName) {
  TDicoPrenoms::TPrenom found;
  const auto names = LockDictionaries().GetDefault(2);
  if (firstName.empty() || !names || !names->GetBestPrenom(firstName, found)) return "";
  switch (found.Sex) {
  case Gender::Man: return GetGreetingToWriteInQV(Greeting::Man);
  case Gender::Woman: return GetGreetingToWriteInQV(Greeting::Woman);
  case Gender::Either: return GetGreetingToWriteInQV(Greeting::ManOrWoman);
  default: return "";
  }
}

void UpdateGreetingColumnWithFirstName(TDataList &list, const TRowList &rows) {
  const int greeting = list.GetFieldByContent(ContentKind::Greeting),
            firstName = list.GetFieldByContent(ContentKind::FirstName);
  if (greeting < 0 || firstName < 0) return;
  std::unordered_map<std::string, std::string> known; // large lists hold the same names again and again
  list.BeginUpdate();
  for (const TRow row : rows) {
    // A new name gets an empty entry first, which stays when the dictionary gives no greeting. So
    // unknown names are looked up once as well, and their cells aren't touched.
    const auto [found, isNew] = known.try_emplace(std::string(row.GetField(firstName)));
    if (isNew) found->second = GreetingOfFirstName(found->first);
    if (!found->second.empty()) row.SetField(greeting, found->second);
  }
  list.EndUpdate();
}
