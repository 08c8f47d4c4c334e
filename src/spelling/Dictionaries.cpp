/*
 * Checks words against several Hunspell dictionaries and gathers suggestions from them. Knows and
 * Suggest both take the lock, load the dictionaries on first use and remember their answers by
 * word, so that a repeated question seldom reaches Hunspell. Each dictionary gets the word in its
 * own charset, and its suggestions are decoded again before DistanceOf ranks them. Load and Find
 * take no lock of their own and rely on the caller to hold it.
 */
#include "spelling/Dictionaries.h"
#include "base/Files.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cmath>
#include <hunspell/hunspell.hxx>

namespace {
constexpr size_t MostSuggestions = 8, MostRemembered = 200'000;
constexpr size_t LongestWord = 100; // bytes; nobody writes longer ones, and they take long

std::u32string Characters(const std::string &text) {
  std::u32string characters;
  for (const char *at = text.data(), *end = at + text.size(); at < end;) characters += NextCharacter(at, end);
  return characters;
}
} // namespace

/// Its words are in its own charset.
struct TDictionaries::TDictionary {
  explicit TDictionary(const std::string &path)
      : words((path + ".aff").c_str(), (path + ".dic").c_str()),
        codePage(GetCodepageFromCharset(words.get_dict_encoding())) {}
  // Without a code page the word passes unchanged and `lost` isn't touched, so callers set it to
  // false first.
  std::string Encode(const std::string &word, bool *lost) const {
    return codePage > 0 ? EncodeText(word, codePage, lost) : word;
  }
  Hunspell words;
  // Has to stay behind `words`: members are built in this order, and the encoding is asked of the
  // dictionary that was just read.
  int codePage;
};

TDictionaries::TDictionaries(std::vector<std::string> paths) : paths_(std::move(paths)) {}
TDictionaries::~TDictionaries() = default;

void TDictionaries::Load() {
  // The flag is set before the work, so when no files are found they aren't looked for again with
  // each word.
  if (std::exchange(isLoaded_, true)) return;
  for (const std::string &path : paths_)
    if (FileExists(path + ".aff") && FileExists(path + ".dic"))
      dictionaries_.push_back(std::make_unique<TDictionary>(path));
}

bool TDictionaries::Find(const std::string &word) {
  for (const auto &dictionary : dictionaries_) {
    bool lost = false;
    // A word that this charset can't hold would be looked up as another word, so this dictionary
    // is passed over.
    const std::string encoded = dictionary->Encode(word, &lost);
    if (!lost && dictionary->words.spell(encoded)) return true;
  }
  return false;
}

/// Without any dictionary everything is right.
bool TDictionaries::Knows(const std::string &word) {
  const std::lock_guard lock(mutex_);
  Load();
  if (dictionaries_.empty() || word.size() > LongestWord) return true;
  // Forgetting costs only time, since answers are worked out again. It comes before the insertion,
  // because clearing later would leave `known` pointing to nothing.
  if (known_.size() > MostRemembered) known_.clear();
  const auto [known, isNew] = known_.try_emplace(word, false);
  if (!isNew) return known->second;
  bool isRight = Find(word);
  if (!isRight && word.find('-') != std::string::npos) { // its parts may be of several languages
    // "E-Mail" is right when "Mail" is in any dictionary: "E" has one byte and passes unasked, as
    // does an empty part.
    const auto parts = StringToList(word, '-');
    isRight = std::ranges::all_of(parts, [&](const std::string &part) { return part.size() < 2 || Find(part); });
  }
  return known->second = isRight;
}

std::vector<std::string> TDictionaries::Suggest(const std::string &word) {
  const std::lock_guard lock(mutex_);
  Load();
  // A busy machine finds fewer within the time that the library gives itself: the first answer holds.
  const auto [known, isNew] = suggested_.try_emplace(word);
  // The new entry is filled in place. A word without suggestions keeps its empty list and isn't
  // looked up again either.
  std::vector<std::string> &suggestions = known->second;
  if (!isNew) return suggestions;
  std::vector<std::pair<double, std::string>> found;
  for (const auto &dictionary : dictionaries_) {
    bool lost = false;
    const std::string encoded = dictionary->Encode(word, &lost);
    if (lost || word.size() > LongestWord) continue;
    // Starts anew for each dictionary, so that the second one isn't put behind the first. A first
    // suggestion at distance 1 gets 1.1 and a third one 1.3, but a second one at distance 0.5 gets
    // 0.7 and leads.
    double order = 0; // the dictionary's own, where words are equally near
    for (const std::string &suggestion : dictionary->words.suggest(encoded)) {
      const std::string text = dictionary->codePage > 0 ? DecodeText(suggestion, dictionary->codePage) : suggestion;
      const bool isPart = text.starts_with('-') != word.starts_with('-') || text.ends_with('-') != word.ends_with('-');
      if (!isPart) found.emplace_back(DistanceOf(word, text) + (order += 0.1), text);
    }
  }
  // Sorted by the number alone; equal ones stay in the order of the dictionaries. As the nearest
  // come first, a text that two dictionaries suggest keeps its better place below.
  std::ranges::stable_sort(found, {}, &std::pair<double, std::string>::first);
  for (auto &[distance, text] : found)
    if (suggestions.size() < MostSuggestions && std::ranges::find(suggestions, text) == suggestions.end())
      suggestions.push_back(std::move(text));
  return suggestions;
}

// Fills a table in which rows[i][j] is the least cost of turning the first i characters of `a`
// into the first j of `b`. Characters are compared, not bytes, so "é" counts as one.
double DistanceOf(const std::string &a, const std::string &b) {
  const std::u32string from = Characters(a), to = Characters(b);
  const std::u32string plainFrom = Characters(FoldText(a)), plainTo = Characters(FoldText(b));
  // Folded letters are compared by the index of the unfolded ones, which only works while the
  // lengths agree.
  const bool canFold = plainFrom.size() == from.size() && plainTo.size() == to.size(); // "ß" becomes two letters
  const auto cost = [&](size_t i, size_t j) {
    return from[i] == to[j] ? 0 : canFold && plainFrom[i] == plainTo[j] ? 0.5 : 1;
  };
  std::vector<std::vector<double>> rows(from.size() + 1, std::vector<double>(to.size() + 1));
  for (size_t i = 0; i <= from.size(); ++i)
    for (size_t j = 0; j <= to.size(); ++j) {
      double &best = rows[i][j];
      if (!i || !j) {
        best = double(i + j);
        continue;
      }
      best = std::min({rows[i - 1][j] + 1, rows[i][j - 1] + 1, rows[i - 1][j - 1] + cost(i - 1, j - 1)});
      // Two neighbours swapped cost 1 instead of 2: for "teh" and "the" the last cell takes
      // rows[1][1], which is 0, plus 1.
      if (i > 1 && j > 1 && from[i - 1] == to[j - 2] && from[i - 2] == to[j - 1])
        best = std::min(best, rows[i - 2][j - 2] + 1);
    }
  return rows[from.size()][to.size()];
}
