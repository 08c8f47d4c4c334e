#include "recipients/PersonNumbers.h"
#include "recipients/RenewedPeople.h"
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include <algorithm>
#include <cctype>
#include <initializer_list>
#include <limits>
#include <unordered_map>

namespace {

enum class Numbers { Others, People, Unknown };
/// What a column numbers, by its name: "id", "KdNr", "CustomerNo", "Numéro client". Numbers of phones and towns say nothing of
/// a person.
Numbers WhatIsNumbered(std::string_view column) {
  std::string name;
  for (const char letter : FoldText(column))
    if (std::isalnum(static_cast<unsigned char>(letter))) name += letter;
  const auto has = [&](std::initializer_list<std::string_view> words, const auto &is) {
    return std::ranges::any_of(words, is);
  };
  const auto isPart = [&](std::string_view word) { return name.find(word) != name.npos; };
  const auto isAll = [&](std::string_view word) { return name == word; };
  if (has({"tel", "fax", "phone", "mobil", "handy", "post", "plz", "zip", "country"}, isPart)) return Numbers::Others;
  if (has({"id", "uid", "uuid", "guid", "account", "matricule"}, isAll)) return Numbers::People;
  const bool isOfPeople =
      has({"kunde",       "kd",       "client",  "cust",    "mitglied",   "member",  "membre",
           "miembro",     "adherent", "socio",   "abonn",   "subscriber", "user",    "benutzer",
           "utilisateur", "usuario",  "contact", "kontakt", "person",     "account", "konto"},
          isPart) &&
      (has({"id", "nr", "no", "nummer", "number", "num", "numero", "key", "code", "codigo", "ref"},
           [&](std::string_view word) { return name.ends_with(word); }) ||
       has({"id", "nr", "num", "code", "codigo"}, [&](std::string_view word) { return name.starts_with(word); }));
  return isOfPeople ? Numbers::People : Numbers::Unknown;
}

/// Neither a name nor a date or an amount.
bool LooksLikeNumber(std::string_view value) {
  const auto isDigit = [](unsigned char letter) { return std::isdigit(letter); };
  const auto isOther = [](unsigned char letter) { return !std::isalnum(letter) && letter != '-' && letter != '_'; };
  return value.empty() || (std::ranges::any_of(value, isDigit) && std::ranges::none_of(value, isOther));
}

/// Leaves out those that stand with several people. The number of the others.
size_t DropShared(std::vector<std::string> &numbers, const std::vector<std::string_view> &keys) {
  constexpr size_t shared = std::numeric_limits<size_t>::max();
  std::unordered_map<std::string_view, size_t> first;
  for (size_t i = 0; i < numbers.size(); ++i)
    if (const auto known = first.emplace(numbers[i], i).first;
        known->second != shared && keys[known->second] != keys[i])
      known->second = shared;
  std::vector<size_t> dropped;
  for (size_t i = 0; i < numbers.size(); ++i)
    if (numbers[i].empty() || first[numbers[i]] == shared) dropped.push_back(i);
  for (const size_t i : dropped) numbers[i].clear();
  return numbers.size() - dropped.size();
}

} // namespace

std::vector<std::string> NumbersOf(const TAutoUpdateListInfos &infos, size_t table, const TFilledColumns &filling,
                                   const TRowsOfTable &people) {
  const size_t count = people.Rows.size();
  const auto digest = [](const std::string &text) { return lowercaseStringToMd5(text).substr(0, 13); };
  std::vector<std::string> numbers(count);
  for (size_t column = 0; column < infos.Mapping.size(); ++column) {
    const int source = static_cast<int>(column), target = filling.FieldOf(source);
    const std::string &name = infos.Mapping[column].Source;
    const Numbers what = WhatIsNumbered(name);
    const auto value = [&](const TRow &row) { return row.GetField(people.AreAnswer ? source : target); };
    if (target == TFilledColumns::None || source == filling.Address() || what == Numbers::Others) continue;
    if (what == Numbers::Unknown && (column > 0 || !std::ranges::all_of(people.Rows, LooksLikeNumber, value))) continue;
    for (size_t i = 0; i < count; ++i)
      if (const std::string_view number = value(people.Rows[i]); !number.empty())
        numbers[i] = TRenewedPeople::NumberIn(table, digest(name + '\t' + std::string(number)));
    if (DropShared(numbers, people.Keys) * 2 > count) break;
    numbers.assign(count, "");
  }
  constexpr size_t mostNamesakes = 9;
  std::unordered_map<std::string, std::vector<std::string_view>> namesakes; // their keys, by their values
  std::vector<size_t> unnumbered;
  for (size_t i = 0; i < count; ++i) {
    const TRow &row = people.Rows[i];
    if (!numbers[i].empty() || (people.AreAnswer ? filling.TraitsOfAnswer(row) : filling.TraitsOfRow(row)).Count() < 2)
      continue;
    numbers[i] = digest(people.AreAnswer ? filling.KeyOfAnswer(row) : filling.KeyOfRow(row));
    unnumbered.push_back(i);
    std::vector<std::string_view> &keys = namesakes[numbers[i]];
    if (keys.size() <= mostNamesakes && std::ranges::find(keys, people.Keys[i]) == keys.end())
      keys.push_back(people.Keys[i]);
  }
  for (const size_t i : unnumbered) {
    const std::vector<std::string_view> &keys = namesakes[numbers[i]];
    const auto place = std::ranges::find(keys, people.Keys[i]) - keys.begin();
    numbers[i] = keys.size() > mostNamesakes
                     ? ""
                     : TRenewedPeople::NumberIn(table, "~" + numbers[i] + static_cast<char>('0' + place));
  }
  return numbers;
}

void TTellingValues::Add(const TFilledColumns &filled, const TRow &answer) {
  ++people_;
  for (const std::string_view value : filled.ValuesOfAnswer(answer))
    if (!LooksLikeNumber(value)) ++counts_[TTraits(value).Text()];
}

bool TTellingValues::AreSame(const TFilledColumns &filled, const TRow &answer, std::string_view traits) const {
  const std::vector<std::string_view> names = filled.NamesOfAnswer(answer);
  const auto isSame = [&](std::string_view name) { return CountCommonTraits(TTraits(name).Text(), traits) > 0; };
  if (std::ranges::any_of(names, isSame)) return true;
  if (names.size() > 1) return false;
  bool areTelling = false;
  for (const std::string_view value : filled.ValuesOfAnswer(answer)) {
    const TTraits trait(value);
    const auto known = counts_.find(trait.Text());
    if (LooksLikeNumber(value) || (known != counts_.end() && known->second > std::max(2, people_ / 50))) continue;
    if (CountCommonTraits(trait.Text(), traits)) return true;
    areTelling = true;
  }
  const TTraits all = filled.TraitsOfAnswer(answer);
  return !areTelling && CountCommonTraits(all.Text(), traits) == all.Count();
}

void TLastingColumns::AddChanged(const TRow &row, const TRow &answer) {
  const std::string before = filled_.TraitsOfRow(row).Text(), now = filled_.TraitsOfAnswer(answer).Text();
  ++people_;
  for (size_t i = 0; i < changes_.size(); ++i)
    changes_[i] +=
        before.compare(i * TTraits::Letters, TTraits::Letters, now, i * TTraits::Letters, TTraits::Letters) != 0;
}

void TLastingColumns::AddNewcomer(const TRow &answer) {
  const std::vector<std::string_view> values = filled_.ValuesOfAnswer(answer);
  const auto isLetter = [](unsigned char letter) { return std::isalpha(letter) || letter >= 0x80; };
  for (size_t i = 0; i < values.size(); ++i)
    if (!LooksLikeNumber(values[i]) && std::ranges::none_of(values[i], isLetter)) changes_[i] = people_ + 1;
}

std::string TLastingColumns::TraitsIn(std::string_view traits) const {
  const std::vector<bool> areNames = filled_.AreNames();
  const bool hasNames = std::ranges::find(areNames, true) != areNames.end();
  const int64_t few = hasNames ? 200 : 1; // one of so many moves to another town; else any column may be the name
  std::string lasting;
  for (size_t i = 0; i < changes_.size(); ++i)
    if (areNames[i] || changes_[i] * few <= people_)
      lasting += traits.substr(std::min(i * TTraits::Letters, traits.size()), TTraits::Letters);
  return lasting.size() < 2 * TTraits::Letters ? std::string(traits) : lasting;
}
