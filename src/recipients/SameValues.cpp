#include "recipients/SameValues.h"
#include "data/Folding.h"
#include "shared/Charsets.h"
#include "shared/Folders.h"
#include "shared/Ini.h"
#include "shared/Strings.h"
#include <algorithm>
#include <unordered_set>

namespace {

/// Folded, and without dots.
std::unordered_set<std::string> ReadTitles() {
  std::unordered_set<std::string> titles;
  for (const auto &[code, spellings] : TIni::FromFile(AssetsFolder() + "Loc/Greetings.dat").Values("Greeting"))
    for (std::string &word : ParseTokens(FoldText(Replace(DecodeMixed(spellings), "¤", " ")), " -./,&"))
      titles.insert(std::move(word));
  return titles;
}

bool IsAlike(std::string_view one, std::string_view other, int slips) {
  const auto differs = std::ranges::mismatch(one, other);
  one.remove_prefix(static_cast<size_t>(differs.in1 - one.begin()));
  other.remove_prefix(static_cast<size_t>(differs.in2 - other.begin()));
  if (one.empty() && other.empty()) return true;
  if (!slips--) return false;
  const auto behind = [](std::string_view text, size_t letters) { return text.substr(std::min(letters, text.size())); };
  const bool isSwapped = one.size() > 1 && other.size() > 1 && one[0] == other[1] && one[1] == other[0];
  return IsAlike(behind(one, 1), behind(other, 1), slips) || IsAlike(behind(one, 1), other, slips) ||
         IsAlike(one, behind(other, 1), slips) || (isSwapped && IsAlike(one.substr(2), other.substr(2), slips));
}

} // namespace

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

bool IsMistyped(std::string_view address, std::string_view other) {
  constexpr int most = 2;
  const std::string one = LowerText(address), two = LowerText(other);
  if (one.empty() || two.empty() || one == two) return false;
  const auto withoutEnding = [](std::string_view text) { return text.substr(0, text.rfind('.')); };
  return IsAlike(one, two, most) || withoutEnding(one) == withoutEnding(two);
}

bool IsTitle(std::string_view word) {
  static const std::unordered_set<std::string> titles = ReadTitles();
  const std::vector<std::string> parts = ParseTokens(FoldText(word), "."); // "Dr.med."
  return std::ranges::all_of(parts, [](const std::string &part) { return titles.contains(part); });
}
