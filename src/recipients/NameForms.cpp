/*
 * Turns the names in the columns of a list into forms that can be compared, so that two spellings
 * of one person meet. WordsInOrder splits and folds the columns, TellingOf drops particles,
 * suffixes and stray letters, and Joined and Turned make one word of the rest, whatever its order
 * and spaces. NameForms sorts the results into whole and short forms, and MayBeOnePerson looks for
 * one that two people share. Both lists of forms must stay sorted, as they are searched by halves.
 */
#include "recipients/NameForms.h"
#include "data/Folding.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>
#include <span>
#include <utility>

namespace {

using TWords = std::vector<std::string>;

/// "Jaeger" is "Jäger" in the list of a till, and "Aase" is "Åse".
std::string InPlainLetters(std::string_view word) {
  std::string plain;
  // Goes by bytes: "ß" has two of them in UTF-8, so it is compared as a pair. Of a pair the first
  // letter is kept and the second skipped: "mueller" becomes "muller".
  for (size_t i = 0; i < word.size(); ++i) {
    const std::string_view two = word.substr(i, 2);
    const bool isOne = two == "ae" || two == "oe" || two == "ue" || two == "aa" || two == "ss", isSharp = two == "ß";
    if (word[i] != '.') plain += isSharp ? 's' : word[i];
    i += isOne || isSharp;
  }
  return plain;
}

// Expects a folded word, as it compares in small letters. The table holds for whole words, "mc"
// for the beginning of one: "mcdonald" becomes "macdonald".
std::string WrittenOut(std::string word) {
  constexpr std::array<std::pair<std::string_view, std::string_view>, 5> shortened{
      {{"mª", "maria"}, {"ma", "maria"}, {"fco", "francisco"}, {"st", "saint"}, {"sankt", "saint"}}};
  for (const auto &[written, name] : shortened)
    if (word == written) return std::string(name);
  return word.starts_with("mc") ? "mac" + word.substr(2) : word;
}

/// Each once, without titles.
TWords WordsInOrder(const std::vector<std::string_view> &names) {
  TWords words;
  for (const std::string_view name : names) {
    const std::vector<std::string_view> all = WordsOf(name);
    for (size_t i = 0; i < all.size(); ++i)
      for (const std::string &part : ParseTokens(all[i], ".")) {
        std::string word;
        AppendCompared(word, part);
        // A part cut at a dot gets it back, since the dot may be what makes it a title. A word
        // without one is judged together with the next.
        const bool isTitle =
            part.size() < all[i].size() ? IsTitle(part + ".") : IsTitle(part, i + 1 < all.size() ? all[i + 1] : "");
        // What is a title and also a suffix is dropped only while no word stands before it; later
        // it tells the father from the son. Single letters stay, they may be initials.
        if (word.size() > 1 && isTitle && (words.empty() || !IsSuffix(word))) continue; // "Sr."
        word = WrittenOut(std::move(word));
        // "v. d. Au" arrives as "v", "d" and "au", and becomes "vd" and "au". IsParticle knows
        // "vd", but not the two letters.
        if (word == "d" && !words.empty() && words.back() == "v") words.back() = "vd";
        else if (std::ranges::find(words, word) == words.end()) words.push_back(std::move(word));
      }
  }
  return words;
}

/// As many names as that are left at least, or all.
TWords TellingOf(const TWords &words, size_t fewest, bool areLast = false) {
  TWords names, longer;
  for (const std::string &word : words) {
    const bool isFirst = &word == &words.front() && !areLast; // "Le Van Anh"
    if (IsSuffix(word) || (IsParticle(word) && !isFirst)) continue;
    names.push_back(word);
    if (word.size() > 1 || !(IsTitle(word) || word == "v")) longer.push_back(word); // "D. Juan", "v. d. Au"
  }
  const auto areEnough = [&](const TWords &all) {
    return std::ranges::count_if(all, [](const std::string &word) { return word.size() > 1; }) >=
           static_cast<std::ptrdiff_t>(fewest);
  };
  // With `fewest` 2, "d juan perez" gives "juan perez", but "d juan" keeps its "d", as one long
  // word isn't enough. If `names` is too short as well, all words come back, even particles and
  // suffixes.
  return areEnough(longer) ? longer : names.size() >= fewest ? names : words;
}

std::string Joined(std::span<const std::string> words) {
  std::string all;
  for (const std::string &word : words) all += InPlainLetters(word);
  return all;
}

/// Begins where it comes first in the alphabet: "Anna Berg" and "Berg, Anna" are one circle.
std::string Turned(std::string_view name) {
  // The doubled name holds each rotation in one piece, so none has to wrap round. For "annaberg"
  // and "berganna" the smallest is "abergann".
  const std::string twice = std::string(name).append(name);
  size_t first = 0;
  for (size_t i = 1; i < name.size(); ++i)
    if (twice.compare(i, name.size(), twice, first, name.size()) < 0) first = i;
  return twice.substr(first, name.size());
}

/// "Hans Peter" is "Hans", "Hans P.", "H. P." and "H.", and "García López" is "García".
void AddShort(std::span<const std::string> firstNames, std::span<const std::string> lastNames, TWords &forms) {
  if (firstNames.empty() || lastNames.empty()) return;
  const std::string first = Joined(firstNames.first(1)), initial(Characters(first, 0, 1)), last = Joined(lastNames);
  std::string others;
  for (const std::string &name : firstNames.subspan(1)) others += Characters(name, 0, 1);
  forms.push_back(Turned(initial + last));
  if (!others.empty() || lastNames.size() > 1)
    for (const std::string &names : {initial + others, first + others, first, Joined(firstNames)})
      forms.push_back(Turned(names + last));
  // Who has two last names may be listed under either: "ana" with "garcia" and "lopez" also gives
  // "anagarcia" and "analopez", before they are turned.
  if (lastNames.size() > 1)
    for (const std::string &name : lastNames)
      for (const std::string &names : {first, Joined(firstNames)}) forms.push_back(Turned(names + Joined({&name, 1})));
}

void KeepEachOnce(TWords &forms) {
  std::ranges::sort(forms);
  forms.erase(std::unique(forms.begin(), forms.end()), forms.end());
}

} // namespace

bool IsParticle(std::string_view word) {
  constexpr std::string_view particles[] = {"al",  "da",  "das", "de", "del", "dem", "den", "der", "des", "di",
                                            "do",  "dos", "du",  "el", "la",  "las", "le",  "les", "los", "te",
                                            "ten", "ter", "van", "vd", "vom", "von", "zu",  "zum", "zur"};
  return std::ranges::find(particles, word) != std::end(particles);
}

std::string InOneWord(const std::vector<std::string> &words) { return Turned(Joined(words)); }

std::vector<std::string> TellingNames(const std::vector<std::string_view> &names) {
  const TWords all = WordsInOrder(names);
  TWords telling = TellingOf(all, std::min<size_t>(all.size(), 2));
  // A result as long as `all` still has its suffixes, and they would be added twice.
  if (telling.size() < all.size()) std::ranges::copy_if(all, std::back_inserter(telling), IsSuffix); // father and son
  return telling;
}

TNameForms NameForms(const std::vector<std::string_view> &names, const TNameParts &parts) {
  const TWords firstWords = WordsInOrder({parts.First}), lastWords = WordsInOrder({parts.Last});
  TWords all;
  if (names.size() == 2 && !parts.First.empty() && !parts.Last.empty()) { // most lists: a column for each
    all = firstWords;
    std::ranges::copy_if(lastWords, std::back_inserter(all), [&](const std::string &word) {
      return std::ranges::find(firstWords, word) == firstWords.end();
    });
  } else all = WordsInOrder(names);
  if (all.size() < 2) return {};
  const TWords first = TellingOf(firstWords, 1), last = TellingOf(lastWords, 1, true);
  const auto isDivided = [&](const std::string &word) {
    return IsSuffix(word) || std::ranges::find(firstWords, word) != firstWords.end() ||
           std::ranges::find(lastWords, word) != lastWords.end();
  };
  // Letters are folded word by word: "Anna Elisabeth" stays "annaelisabeth", but "Annaelisabeth"
  // becomes "annalisabeth". The form without folding lets them meet.
  std::string written;
  for (const std::string &word : all) written += word;
  TNameForms forms{.Whole = {InOneWord(all)}};
  if (written != Joined(all)) forms.Whole.push_back(Turned(written)); // "Annaelisabeth" has no umlaut
  const auto withInitial = [](const std::string &name, const std::string &lastName) {
    return Turned(std::string(Characters(name, 0, 1)) + Joined({&lastName, 1}));
  };
  TWords known;
  if (!first.empty() && !last.empty() && std::ranges::all_of(all, isDivided)) {
    AddShort(first, last, forms.Short);
    forms.Initial = withInitial(first[0], last[0]);
    known = first;
    known.insert(known.end(), last.begin(), last.end());
  } else { // nobody knows where the last ones begin
    // There are at least two words in `telling`, because `all` has two or more, so telling[1]
    // exists. "Ana Maria Vega" is divided once after "Ana" and once before "Vega".
    const TWords telling = TellingOf(all, 2);
    AddShort(std::span(telling).first(1), std::span(telling).subspan(1), forms.Short);
    AddShort(std::span(telling).first(telling.size() - 1), std::span(telling).last(1), forms.Short);
    forms.Initial = withInitial(telling[0], telling[1]);
    known = telling;
  }
  // "John Smith" may be the father or the son.
  if (known != all) (std::ranges::any_of(all, IsSuffix) ? forms.Short : forms.Whole).push_back(InOneWord(known));
  KeepEachOnce(forms.Whole);
  KeepEachOnce(forms.Short);
  std::erase_if(forms.Short, [&](const std::string &form) { return std::ranges::binary_search(forms.Whole, form); });
  return forms;
}

// Two equal short forms prove nothing: "John Smith Sr." and "John Smith Jr." share the short
// "johnsmith" and stay two people, while a plain "John Smith" may be either. Without forms, as for
// a single word, the answer is no.
bool MayBeOnePerson(const TNameForms &one, const TNameForms &other) {
  const auto share = [](const std::vector<std::string> &forms, const std::vector<std::string> &others) {
    return std::ranges::any_of(forms,
                               [&](const std::string &form) { return std::ranges::binary_search(others, form); });
  };
  return share(one.Whole, other.Whole) || share(one.Whole, other.Short) || share(one.Short, other.Whole);
}
