#include "recipients/SameValues.h"
#include "data/Folding.h"
#include <algorithm>

std::string_view PlainNumber(std::string_view value) {
  std::string_view digits = value;
  if (digits.ends_with(".0") || digits.ends_with(",0")) digits.remove_suffix(2);
  const size_t other = digits.find_first_not_of("0123456789");
  if (digits.empty() || other != digits.npos) return value;
  return digits.substr(std::min(digits.find_first_not_of('0'), digits.size() - 1));
}

void AppendCompared(std::string &out, std::string_view value) { AppendFolded(out, PlainNumber(value)); }

std::vector<std::string_view> WordsOf(std::string_view value) {
  std::vector<std::string_view> words;
  while (!value.empty()) {
    const std::string_view word = value.substr(0, value.find_first_of(" ,-"));
    value.remove_prefix(std::min(word.size() + 1, value.size()));
    if (!word.empty() && !(word[0] >= '0' && word[0] <= '9')) words.push_back(word);
  }
  return words;
}
