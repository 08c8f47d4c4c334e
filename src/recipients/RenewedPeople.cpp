#include "recipients/RenewedPeople.h"
#include <algorithm>

TRenewedPeople::TRenewedPeople(std::string_view text) {
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const size_t end = std::min(line.find('\t'), line.size());
    const std::string_view marks = line.substr(end);
    if (end > 0)
      people_.emplace(line.substr(0, end), TPerson{marks.find('+') != marks.npos, marks.find('-') != marks.npos});
  }
}

std::string TRenewedPeople::Text() const {
  std::string text;
  for (const auto &[key, person] : people_) {
    text += key;
    if (person.WasInList || person.IsTakenOut) text += '\t';
    if (person.WasInList) text += '+';
    if (person.IsTakenOut) text += '-';
    text += '\n';
  }
  return text;
}

bool TRenewedPeople::WasDeleted(const std::string &key, bool isInList) const {
  const auto person = people_.find(key);
  return !isInList && person != people_.end() && !person->second.IsTakenOut;
}

bool TRenewedPeople::CameAlone(const std::string &key) const {
  const auto person = people_.find(key);
  return person != people_.end() && !person->second.WasInList;
}

bool TRenewedPeople::WasInList(const std::string &key, bool isInList) const {
  const auto person = people_.find(key);
  return person == people_.end() ? isInList : person->second.WasInList;
}

void TRenewedPeople::TakeOut(const std::string &key) {
  if (const auto person = people_.find(key); person != people_.end()) person->second.IsTakenOut = true;
}
