/*
 * Maps each column of the list to the column of the request that fills it, and reads rows of both
 * kinds through this map: a row of the list by the field itself, a row of the answer by the
 * field's source. Values, names, traits and keys take the same path for both, so somebody gives
 * the same result wherever he is read. TTypedColumns joins the maps of several tables and sorts
 * the remaining columns into filled and typed ones, with the address and the IsOwn columns in
 * neither.
 */
#include "recipients/FilledColumns.h"
#include "recipients/SameValues.h"
#include "shared/Ciphers.h"
#include <algorithm>

/// Of a row that may be shorter than others.
static std::string_view FieldIn(const std::vector<std::string_view> &fields, int field) {
  return static_cast<size_t>(field) < fields.size() ? fields[static_cast<size_t>(field)] : std::string_view();
}

// Each field has one source: when two columns of the request name the same target, the later one
// wins, so targets in columns 2 and 5 leave 5. Captions that the list doesn't have are passed
// over.
TFilledColumns::TFilledColumns(const TAutoUpdateListInfos &infos, const TDataList &list)
    : email_(list.GetFieldByContent(ContentKind::Email)), names_(list.Fields().OfNames()),
      sources_(static_cast<size_t>(list.GetfieldCount()), None) {
  for (size_t column = 0; column < infos.Mapping.size(); ++column)
    for (const std::string &target : infos.Mapping[column].Targets)
      if (const int field = list.Fields().FindByCaption(target); field >= 0 && !list.Fields()[field].IsOwn())
        sources_[static_cast<size_t>(field)] = static_cast<int>(column);
}

int TFilledColumns::FieldOf(int column) const {
  const auto field = std::ranges::find(sources_, column);
  return field == sources_.end() ? None : static_cast<int>(field - sources_.begin());
}

int TFilledColumns::CountEqual(const TRow &row, const TRow &answer) const {
  std::vector<std::string_view> fields, answers;
  row.GetFields(fields);
  answer.GetFields(answers);
  int count = 0;
  // Two empty fields count as equal, and a field that a short row lacks reads as empty.
  for (int field = 0; field < Count(); ++field)
    count += IsValue(field) && FieldIn(fields, field) == FieldIn(answers, (*this)[field]);
  return count;
}

int TFilledColumns::CountValues() const {
  int count = 0;
  for (int field = 0; field < Count(); ++field) count += IsValue(field);
  return count;
}

std::vector<std::string_view> TFilledColumns::ValuesOf(const TRow &row, bool isAnswer) const {
  std::vector<std::string_view> fields, values;
  row.GetFields(fields);
  for (int field = 0; field < Count(); ++field)
    if (IsValue(field)) values.push_back(FieldIn(fields, isAnswer ? (*this)[field] : field));
  return values;
}

std::vector<bool> TFilledColumns::AreNames() const {
  // The loop and the condition are those of ValuesOf, so position i here belongs to position i
  // there. Change both together.
  std::vector<bool> are;
  for (int field = 0; field < Count(); ++field)
    if (IsValue(field)) are.push_back(std::ranges::find(names_, field) != names_.end());
  return are;
}

std::vector<std::string_view> TFilledColumns::NamesOf(const TRow &row, bool isAnswer) const {
  std::vector<std::string_view> names;
  for (const int field : names_)
    if (const int source = field == None ? None : (*this)[field]; source != None)
      if (const std::string_view name = row.GetField(isAnswer ? source : field); !name.empty()) names.push_back(name);
  return names;
}

TTraits TFilledColumns::TraitsOf(const TRow &row, bool isAnswer) const {
  TTraits traits;
  for (const std::string_view value : ValuesOf(row, isAnswer)) traits.Add(value);
  return traits;
}

TTraits TFilledColumns::KnownOf(const TRow &row, bool isAnswer) const {
  TTraits traits = TraitsOf(row, isAnswer);
  for (const std::string_view value : ValuesOf(row, isAnswer))
    if (const auto words = WordsOf(value); words.size() > 1)
      for (const std::string_view word : words) traits.Add(word);
  return traits;
}

std::string TFilledColumns::KeyOf(const TRow &row, bool isAnswer) const {
  std::string values;
  // The tab after each value keeps "ab", "c" apart from "a", "bc", and "~" sets the key apart from
  // a bare digest.
  for (const std::string_view value : ValuesOf(row, isAnswer)) values.append(value) += '\t';
  return "~" + lowercaseStringToMd5(values);
}

TTypedColumns::TTypedColumns(const TDataList &list, std::span<const TAutoUpdateListInfos> tables) : list_(list) {
  const int email = list.GetFieldByContent(ContentKind::Email);
  std::vector<bool> isFilled(static_cast<size_t>(list.GetfieldCount()));
  for (const TAutoUpdateListInfos &infos : tables) {
    const TFilledColumns filling(infos, list);
    for (size_t field = 0; field < isFilled.size(); ++field)
      if (filling[static_cast<int>(field)] != TFilledColumns::None) isFilled[field] = true;
  }
  for (int field = 0; field < list.GetfieldCount(); ++field)
    if (field != email && !list.Fields()[field].IsOwn())
      (isFilled[static_cast<size_t>(field)] ? filled_ : typed_).push_back(field);
}

// Without typed text the result is empty, though filled columns may have values. Otherwise the
// traits of the filled columns come first, then a tab, the caption, a tab and the value for each
// typed one.
std::string TTypedColumns::Of(const TRow &row) const {
  std::vector<std::string_view> fields;
  row.GetFields(fields);
  std::string typed;
  for (const int field : typed_)
    if (const std::string_view value = FieldIn(fields, field); !value.empty())
      typed.append("\t").append(list_.getFieldCaption(field)).append("\t").append(value);
  if (typed.empty()) return "";
  TTraits traits;
  for (const int field : filled_) traits.Add(FieldIn(fields, field));
  return traits.Text() + typed;
}
