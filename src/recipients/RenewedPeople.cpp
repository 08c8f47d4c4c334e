/*
 * Keeps what is known of the people named by databases, and reads and writes it as lines of text.
 * The constructor sorts each line by its first sign into containers that share the key of an
 * address, and Text writes them so that it can read them again. A new answer comes in through Add,
 * row by row; AddFormer then brings over from the object before whoever isn't named now. Tables
 * are bits in a person's entry and letters at the start of a number, so Forget has to move both.
 */
#include "recipients/RenewedPeople.h"
#include "recipients/SameValues.h"
#include <algorithm>
#include <utility>
#include <vector>

namespace {

constexpr uint32_t FirstTable = 1;
constexpr char NumberMark = '#', TypedMark = '>', KeptMark = '!';
constexpr char FormerNumberMark = '='; // older programs made other numbers and traits, which say nothing now
constexpr size_t MostTables = 26;      // the last letter stands for all that follow

// From index 25 on, tables share one bit and the letter "z", so the shift stays within 32 bits.
uint32_t BitOf(size_t table) { return FirstTable << std::min(table, MostTables - 1); }
char LetterOf(size_t table) { return static_cast<char>('a' + std::min(table, MostTables - 1)); }

} // namespace

TRenewedPeople::TRenewedPeople(std::string_view text) {
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const size_t end = std::min(line.find('\t'), line.size());
    if (end == 0 || line[0] == FormerNumberMark) continue;
    if (line[0] == KeptMark) {
      // Keep looks the key up in people_, so the person's own line must have been read already.
      // Text writes people first for this reason, and a KeptLine added at the end of the text
      // works, too.
      Keep(std::string(line.substr(1)));
      continue;
    }
    if (line[0] == NumberMark || line[0] == TypedMark) {
      std::string_view rest = line.substr(1);
      const std::string first(TakeField(rest));
      if (line[0] == TypedMark) typed_.emplace(first, rest);
      else if (const std::string_view key = TakeField(rest); !rest.empty())
        numbers_.emplace(first, TKnown{std::string(key), std::string(rest)});
      continue;
    }
    // Behind the tab, "+3bc" gives WasInList, 3 rows and the bits 2 and 4, so Tables is 6. Without
    // letters or digits the defaults below put back table "a" and one row, which Text leaves out;
    // "/" prevents both, and Tables stays 0.
    bool isNamed = true;
    TPerson person;
    for (const char mark : line.substr(end)) {
      person.WasInList |= mark == '+';
      person.IsTakenOut |= mark == '-';
      isNamed &= mark != '/';
      if (mark >= '0' && mark <= '9') person.Rows = person.Rows * 10 + (mark - '0');
      if (mark >= 'a' && mark <= 'z') person.Tables |= BitOf(static_cast<size_t>(mark - 'a'));
    }
    if (isNamed && !person.Tables) person.Tables = FirstTable;
    if (isNamed && !person.Rows) person.Rows = 1;
    people_.emplace(line.substr(0, end), person);
  }
}

std::string TRenewedPeople::Text() const {
  std::string text;
  for (const auto &[key, person] : people_) {
    text += key;
    if (person.WasInList || person.IsTakenOut || person.Rows > 1 || person.Tables != FirstTable) text += '\t';
    if (person.WasInList) text += '+';
    if (person.IsTakenOut) text += '-';
    if (!person.Tables) text += '/';
    if (person.Rows > 1) text += std::to_string(person.Rows);
    // Skipped when the first table stands alone, but with others its letter is needed: Tables 3 is
    // written as "ab", since "b" by itself would be read as 2.
    for (size_t table = 0; table < MostTables && person.Tables != FirstTable; ++table)
      if (person.Tables & BitOf(table)) text += LetterOf(table);
    text += '\n';
  }
  for (const auto &[key, typed] : typed_) text += TypedMark + key + '\t' + typed + '\n';
  for (const std::string &key : beside_) text += KeptLine(key);
  for (const auto &[number, known] : numbers_)
    text += NumberMark + number + '\t' + known.Key + '\t' + known.Traits + '\n';
  return text;
}

std::string TRenewedPeople::NumberIn(size_t table, std::string_view number) {
  return LetterOf(table) + std::string(number);
}

// The pointer leads into numbers_ and must not be used after its entry is erased or Forget has
// built the map anew.
const TRenewedPeople::TKnown *TRenewedPeople::Find(const std::string &number) const {
  const auto known = numbers_.find(number);
  return known == numbers_.end() ? nullptr : &known->second;
}

// With people_ empty, IsKnown is false afterwards. Numbers made of a row's values go as well,
// since they hold only from one answer to the next.
void TRenewedPeople::KeepNumbers() {
  people_.clear();
  beside_.clear();
  typed_.clear();
  std::erase_if(numbers_, [](const auto &each) { return IsOfValues(each.first); });
}

void TRenewedPeople::Rename(const std::string &former, const std::string &key, bool isKept) {
  const auto person = people_.find(former);
  if (person == people_.end()) return;
  // A copy, because inserting may rehash the map and make the iterator invalid. That is also why
  // the former entry is erased by its key.
  const auto known = person->second;
  people_.insert_or_assign(key, known);
  if (!isKept) people_.erase(former);
}

bool TRenewedPeople::IsNamed(const std::string &key) const {
  const auto person = people_.find(key);
  return person != people_.end() && person->second.Tables;
}

// Entries that no table names now count as well, so a deletion is remembered through later
// answers. Whoever was taken out by TakeOut doesn't count as deleted.
bool TRenewedPeople::WasDeleted(const std::string &key, bool isInList) const {
  const auto person = people_.find(key);
  return !isInList && person != people_.end() && !person->second.IsTakenOut;
}

int TRenewedPeople::RowsOf(const std::string &key) const {
  const auto person = people_.find(key);
  return person == people_.end() ? 0 : person->second.Rows;
}

bool TRenewedPeople::CameAlone(const std::string &key) const {
  const auto person = people_.find(key);
  return person != people_.end() && person->second.Tables && !person->second.WasInList;
}

// The stored flag counts only while a table names him: then his being in the list may be due to
// that table. For anybody else the list itself tells.
bool TRenewedPeople::WasInList(const std::string &key, bool isInList) const {
  const auto person = people_.find(key);
  return person == people_.end() || !person->second.Tables ? isInList : person->second.WasInList;
}

bool TRenewedPeople::CameFrom(const std::string &key, size_t table) const {
  const auto person = people_.find(key);
  return person != people_.end() && (person->second.Tables & BitOf(table));
}

// Tables that share the last bit can't be told apart here: for index 26, one at index 25 is no
// other.
bool TRenewedPeople::CameFromOther(const std::string &key, size_t table) const {
  const auto person = people_.find(key);
  return person != people_.end() && (person->second.Tables & ~BitOf(table));
}

std::string TRenewedPeople::KeptLine(const std::string &key) { return KeptMark + key + '\n'; }

void TRenewedPeople::Keep(const std::string &key) {
  if (const auto person = people_.find(key); person != people_.end()) person->second.WasInList = true;
  else beside_.insert(key);
}

void TRenewedPeople::Add(const std::string &key, bool wasInList, size_t table) {
  TPerson &person = people_[key];
  // The first row that names somebody starts his entry afresh, also when he was known as a former
  // one. Later rows ignore wasInList and only add their table and count: two rows in table 0 and
  // one in table 1 give Rows 3 and Tables 3.
  if (!person.Tables) person = {.WasInList = wasInList};
  person.Tables |= BitOf(table);
  person.IsTakenOut = false;
  ++person.Rows;
}

void TRenewedPeople::TakeOut(const std::string &key, const std::string &typed) {
  const auto person = people_.find(key);
  if (person == people_.end()) return;
  // The entry stays, marked, so that his absence isn't taken for a person's deletion. For an
  // unknown key nothing is stored, not even the typed values.
  person->second.IsTakenOut = true;
  if (!typed.empty()) typed_.emplace(key, typed);
}

std::string_view TRenewedPeople::TypedFor(const std::string &key, std::string_view traits, int least) const {
  std::string_view found;
  const auto [first, last] = typed_.equal_range(key);
  for (auto each = first; each != last; ++each) {
    std::string_view typed = each->second;
    const int common = CountCommonTraits(traits, TakeField(typed));
    if (common < least) continue;
    // Two who fit equally well but have different values cancel each other, and from then on only
    // a better one counts. With least 2, a first match of 3 is found; another of 3 empties it and
    // raises least to 4.
    const bool isEither = common == least && !found.empty() && typed != found;
    found = isEither ? std::string_view() : typed;
    least = common + isEither;
  }
  return found;
}

// Must run after Add has taken in the whole answer, as emplace leaves those named now as they are.
// The others get an entry without tables or rows, of which only IsTakenOut is carried over.
void TRenewedPeople::AddFormer(const TRenewedPeople &before, const std::unordered_set<std::string_view> &others) {
  for (const auto &[key, person] : before.people_)
    if (!others.contains(key)) people_.emplace(key, TPerson{.IsTakenOut = person.IsTakenOut});
  const auto isFormer = [this](const std::string &key) { return people_.contains(key) && !IsNamed(key); };
  for (const auto &[key, typed] : before.typed_)
    if (isFormer(key)) typed_.emplace(key, typed);
  std::vector<const std::pair<const std::string, TKnown> *>
      succeeded; // perhaps: their addresses are named with other numbers
  for (const auto &each : before.numbers_)
    if (IsOfValues(each.first) || numbers_.contains(each.first)) continue;
    else if (IsNamed(each.second.Key)) succeeded.push_back(&each);
    else numbers_.insert(each); // also of a list that came as a file, or whose former address somebody has had since
  if (succeeded.empty()) return;
  std::unordered_multimap<std::string_view, std::string_view> present; // traits by key
  for (const auto &[number, known] : numbers_) present.emplace(known.Key, known.Traits);
  // More than half of his former traits must be found again under the same key. Of 4 traits, 3 are
  // enough (6 > 4) and 2 are not (4 > 4 fails); then somebody else may have the address, and the
  // former number is kept.
  const auto isStillThere = [&](const TKnown &person) { // only the number is another one, such as his points
    const auto [first, end] = present.equal_range(person.Key);
    return std::any_of(first, end, [&](const auto &other) {
      return CountCommonTraits(person.Traits, other.second) * 2 > CountCommonTraits(person.Traits, person.Traits);
    });
  };
  std::erase_if(succeeded, [&](const auto *each) { return isStillThere(each->second); });
  for (const auto *each : succeeded) numbers_.insert(*each);
}

void TRenewedPeople::Forget(size_t table) {
  const uint32_t bit = BitOf(table), before = bit - 1;
  for (auto entry = people_.begin(); entry != people_.end();) {
    TPerson &person = entry->second;
    const bool isNamed = person.Tables;
    if (person.Tables & bit) person.WasInList = true;
    // Bits below the table stay, its own goes, and those above move down by one. Forgetting table
    // 1 turns 13 (a, c, d) into 1 | 6 = 7 (a, b, c).
    person.Tables = (person.Tables & before) | ((person.Tables & ~before & ~bit) >> 1);
    // Who was named by this table alone is erased, so WasInList then goes by the list. Former
    // people had no bit before either, and stay.
    entry = isNamed && !person.Tables ? people_.erase(entry) : std::next(entry);
  }
  // A new map, because keys can't be changed in place and a moved letter could meet an entry that
  // hasn't moved yet: without "b", "c7" becomes "b7".
  std::unordered_map<std::string, TKnown> numbers;
  for (auto &[number, known] : numbers_)
    if (const char letter = LetterOf(table); number[0] != letter)
      numbers.emplace(static_cast<char>(number[0] - (number[0] > letter)) + number.substr(1), std::move(known));
  numbers_ = std::move(numbers);
}

void TTraits::Add(std::string_view value) {
  if (value.empty()) {
    text_ += None;
    return;
  }
  // Saved traits are compared with new ones, so a change to the folding or the hash makes those in
  // existing texts useless.
  std::string compared;
  AppendCompared(compared, value);
  uint32_t hash = 2166136261; // the same on each computer
  for (const char letter : compared) hash = (hash ^ static_cast<unsigned char>(letter)) * 16777619;
  // Takes bits 12 to 26, five for each letter, which gives signs from "A" to "`". None of them is
  // "-", a tab or a line break, so a value can't look like None or break a line.
  for (size_t i = 0; i < Letters; ++i, hash >>= 5) text_ += static_cast<char>('A' + (hash >> 12) % 32);
}

int TTraits::Count() const { return CountCommonTraits(text_, text_); }

// The order of columns doesn't matter, but the order of arguments does: a trait that stands twice
// in traits counts twice, even if others has it once. Empty values never count.
int CountCommonTraits(std::string_view traits, std::string_view others) {
  int count = 0;
  for (; traits.size() >= TTraits::Letters; traits.remove_prefix(TTraits::Letters))
    for (size_t at = 0; at < others.size() && !traits.starts_with(TTraits::None); at += TTraits::Letters)
      if (others.substr(at, TTraits::Letters) == traits.substr(0, TTraits::Letters)) {
        ++count;
        break;
      }
  return count;
}

// Without a tab the whole text is the field and nothing is left, so an empty last field looks the
// same as none.
std::string_view TakeField(std::string_view &fields) {
  const std::string_view field = fields.substr(0, fields.find('\t'));
  fields.remove_prefix(std::min(field.size() + 1, fields.size()));
  return field;
}
