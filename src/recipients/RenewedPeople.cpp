#include "recipients/RenewedPeople.h"
#include <algorithm>

namespace {

constexpr uint32_t FirstTable = 1;
constexpr char NumberMark = '=';
constexpr size_t MostTables = 26; // the last letter stands for all that follow

uint32_t BitOf(size_t table) { return FirstTable << std::min(table, MostTables - 1); }

} // namespace

TRenewedPeople::TRenewedPeople(std::string_view text) {
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const size_t end = std::min(line.find('\t'), line.size());
    if (end == 0) continue;
    if (line[0] == NumberMark) {
      if (end < line.size()) numbers_.emplace(line.substr(1, end - 1), line.substr(end + 1));
      continue;
    }
    TPerson person;
    for (const char mark : line.substr(end)) {
      person.WasInList |= mark == '+';
      person.IsTakenOut |= mark == '-';
      if (mark >= '0' && mark <= '9') person.Rows = person.Rows * 10 + (mark - '0');
      if (mark >= 'a' && mark <= 'z') person.Tables |= BitOf(static_cast<size_t>(mark - 'a'));
    }
    if (!person.Tables) person.Tables = FirstTable;
    if (!person.Rows) person.Rows = 1;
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
    if (person.Rows > 1) text += std::to_string(person.Rows);
    for (size_t table = 0; table < MostTables && person.Tables != FirstTable; ++table)
      if (person.Tables & BitOf(table)) text += static_cast<char>('a' + table);
    text += '\n';
  }
  for (const auto &[number, key] : numbers_) text += NumberMark + number + '\t' + key + '\n';
  return text;
}

const std::string &TRenewedPeople::KeyOfNumber(const std::string &number) const {
  static const std::string nobody;
  const auto person = numbers_.find(number);
  return person == numbers_.end() ? nobody : person->second;
}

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
  return person != people_.end() && !person->second.WasInList;
}

bool TRenewedPeople::WasInList(const std::string &key, bool isInList) const {
  const auto person = people_.find(key);
  return person == people_.end() ? isInList : person->second.WasInList;
}

bool TRenewedPeople::CameFromOther(const std::string &key, size_t table) const {
  const auto person = people_.find(key);
  return person != people_.end() && (person->second.Tables & ~BitOf(table));
}

void TRenewedPeople::Add(const std::string &key, bool wasInList, size_t table) {
  TPerson &person = people_.emplace(key, TPerson{wasInList}).first->second;
  person.Tables |= BitOf(table);
  person.IsTakenOut = false;
  ++person.Rows;
}

void TRenewedPeople::TakeOut(const std::string &key) {
  if (const auto person = people_.find(key); person != people_.end()) person->second.IsTakenOut = true;
}

void TRenewedPeople::Forget(size_t table) {
  numbers_.clear(); // another table has numbers of its own
  const uint32_t bit = BitOf(table), before = bit - 1;
  for (auto entry = people_.begin(); entry != people_.end();) {
    TPerson &person = entry->second;
    if (person.Tables & bit) person.WasInList = true;
    person.Tables = (person.Tables & before) | ((person.Tables & ~before & ~bit) >> 1);
    entry = person.Tables ? std::next(entry) : people_.erase(entry);
  }
}
