/*
 * Boils a text down to hashes of its words and judges by these how much two messages have in
 * common. SketchOf writes the 96 smallest hashes in ascending order, eight hexadecimal digits
 * apiece, and HashesOf cuts such a string up again for the comparisons. A sketch with 96 may have
 * lost larger ones, so WordsAdded and SayNearlySame leave aside what they can't know about.
 * SketchOfSentences makes a sketch for each sentence, and TracesOfWords turns one into numbers
 * that need only be compared for equality.
 */
#include "campaign/WordSketch.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstdint>
#include <fmt/format.h>
#include <iterator>
#include <limits>
#include <set>
#include <vector>

namespace {

constexpr size_t MostHashes = 96, HashDigits = 8;

// Expects lower case: A to Z would split a word.
bool IsPartOfWord(char32_t c) {
  if (c < 0x80) return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z');
  return c >= 0xC0 && (c < 0x2000 || c > 0x206F); // between them are blanks, dashes and quotes
}

// The result points into `sketch`, which has to outlive it. As the hashes are equally long, their
// order as text is that of the numbers.
std::vector<std::string_view> HashesOf(std::string_view sketch) {
  std::vector<std::string_view> hashes;
  for (; !sketch.empty() && hashes.size() < MostHashes; sketch.remove_prefix(std::min(HashDigits, sketch.size())))
    hashes.push_back(sketch.substr(0, HashDigits));
  std::ranges::sort(hashes); // anybody may have written them
  return hashes;
}

uint64_t Mix(uint64_t number) {
  number = (number ^ (number >> 30)) * 0xBF58476D1CE4E5B9u;
  number = (number ^ (number >> 27)) * 0x94D049BB133111EBu;
  return number ^ (number >> 31);
}

uint64_t DigestOf(std::string_view text, uint64_t seed) {
  for (const unsigned char c : text) seed = Mix(seed + c);
  return seed;
}

std::string SketchOf(std::string_view text, bool onlyNumbers) {
  constexpr uint32_t none = 2166136261u; // FNV-1a
  std::set<uint32_t> hashes;
  for (const std::string &part : ParseTokens(LowerText(text), " \t\r\n<>")) {
    if (part.find("://") != part.npos || part.find("mailto:") != part.npos) continue;
    // `none` is the start value and also means that no word has begun, so two marks in a row add
    // nothing. "9:30" gives the words 9 and 30.
    uint32_t hash = none;
    bool isNumber = false;
    const auto end = [&] {
      if (hash != none && (isNumber || !onlyNumbers)) hashes.insert(hash);
      hash = none;
      isNumber = false;
    };
    for (const char *at = part.data(), *const last = at + part.size(); at < last;)
      if (const char32_t c = NextCharacter(at, last); IsPartOfWord(c)) {
        hash = (hash ^ c) * 16777619u;
        isNumber |= c >= '0' && c <= '9';
      } else end();
    end();
  }
  std::string sketch; // the smallest are as good as any drawn by chance, and the same in both messages
  for (auto hash = hashes.begin(); hash != hashes.end() && sketch.size() < MostHashes * HashDigits; ++hash)
    fmt::format_to(std::back_inserter(sketch), "{:08x}", *hash);
  return sketch;
}

/// Of the words of a sketch, those that the other one lacks.
std::vector<std::string_view> WordsAdded(std::string_view sketch, std::string_view former) {
  const std::vector<std::string_view> known = HashesOf(former);
  std::vector<std::string_view> added;
  std::ranges::set_difference(HashesOf(sketch), known, std::back_inserter(added));
  // If a sketch held three hashes and `known` were 10, 20 and 30, then 25 would be new, but 40
  // might have been cut off there, so it doesn't count.
  if (known.size() == MostHashes) // what is behind may be missing there
    std::erase_if(added, [&](std::string_view hash) { return hash > known.back(); });
  return added;
}

} // namespace

std::string SketchOfWords(std::string_view text) { return SketchOf(text, false); }
std::string SketchOfNumbers(std::string_view text) { return SketchOf(text, true); }

// Seven tenths of the words of both must be shared. One of ten replaced leaves 9 of 11, 90 against
// 77: nearly the same. Two replaced leave 8 of 12, 80 against 84: not. Two empty sketches are the
// same.
bool SayNearlySame(std::string_view sketch, std::string_view other) {
  const std::vector<std::string_view> ours = HashesOf(sketch), theirs = HashesOf(other);
  std::vector<std::string_view> all, common;
  std::ranges::set_union(ours, theirs, std::back_inserter(all));
  std::ranges::set_intersection(ours, theirs, std::back_inserter(common));
  all.resize(std::min(all.size(), MostHashes)); // what is behind may be missing in one of them
  const auto shared = std::ranges::count_if(common, [&](std::string_view hash) { return hash <= all.back(); });
  return 10 * shared >= 7 * std::ssize(all);
}

// Both must hold: more than five new words, and too little in common. Six words added to ten give
// 100 against 112, something else; added to twenty they give 200 against 182, still the same
// message.
bool SaysSomethingElse(std::string_view sketch, std::string_view later) {
  constexpr int mostCorrected = 5; // words
  std::vector<std::string_view> added;
  std::ranges::set_difference(HashesOf(later), HashesOf(sketch), std::back_inserter(added));
  return std::ssize(added) > mostCorrected && !SayNearlySame(sketch, later);
}

bool ShareNewWords(std::string_view sketch, std::string_view other, std::string_view former) {
  constexpr int mostMistyped = 3; // words
  const std::vector<std::string_view> theirs = HashesOf(other);
  std::vector<std::string_view> added = WordsAdded(sketch, former), common;
  if (theirs.size() == MostHashes) // what is behind may be missing there
    std::erase_if(added, [&](std::string_view hash) { return hash > theirs.back(); });
  std::ranges::set_intersection(added, theirs, std::back_inserter(common));
  // Of eight new words the other one needs four; with three or fewer the answer is yes without a
  // look at them.
  return std::ssize(added) <= mostMistyped || 2 * common.size() >= added.size();
}

std::string SketchOfSentences(std::string_view text) {
  constexpr size_t most = 5000;
  std::set<std::string> sentences;
  size_t from = 0;
  const auto end = [&](size_t to) {
    if (std::string words = SketchOfWords(text.substr(from, to - from)); !words.empty())
      sentences.insert(std::move(words));
    from = to;
  };
  // A mark ends a sentence only before a blank or at the end of the text, so "3.50" and "10:30"
  // stay whole.
  for (size_t i = 0; i < text.size() && sentences.size() < most; ++i) {
    const bool isMark = text[i] == '.' || text[i] == '!' || text[i] == '?' || text[i] == ':';
    if (text[i] == '\n' || (isMark && (i + 1 == text.size() || text[i + 1] == ' '))) end(i + 1);
  }
  // Takes the rest as one sentence, also when the limit has stopped the loop.
  end(text.size());
  std::string sketch;
  for (const std::string &words : sentences) sketch += (sketch.empty() ? "" : " ") + words;
  return sketch + '\n' + SketchOfNumbers(text);
}

/// "Thursday 9" and "Saturday 11" are two evenings, however alike their invitations are.
static bool HaveOtherNumbers(std::string_view numbers, std::string_view others) {
  // Both sides need a number that the other lacks: 9 against 11 is another evening, 9 against 9
  // and 20 is not.
  return !WordsAdded(numbers, others).empty() && !WordsAdded(others, numbers).empty();
}

bool HaveSameSentences(std::string_view sentences, std::string_view others) {
  const auto read = [](std::string_view sketch) {
    const std::vector<std::string> each = ParseTokens(sketch, " ");
    return std::set<std::string>(each.begin(), each.end());
  };
  const size_t end = std::min(sentences.find('\n'), sentences.size()),
               otherEnd = std::min(others.find('\n'), others.size());
  if (HaveOtherNumbers(TrimView(sentences.substr(end)), TrimView(others.substr(otherEnd)))) return false;
  const std::set<std::string> ours = read(sentences.substr(0, end)), theirs = read(others.substr(0, otherEnd));
  const auto wordsWithout = [](const std::set<std::string> &all, const std::set<std::string> &known) {
    // These views point into the strings of `ours` and `theirs`, which therefore have to live
    // until the end.
    std::set<std::string_view> words;
    for (const std::string &sentence : all)
      if (!known.contains(sentence))
        for (const std::string_view hash : HashesOf(sentence)) words.insert(hash);
    return words;
  };
  const std::set<std::string_view> here = wordsWithout(ours, theirs), there = wordsWithout(theirs, ours);
  const auto common = std::ranges::count_if(here, [&](std::string_view hash) { return there.contains(hash); });
  const auto fewer = std::min(std::ssize(here), std::ssize(there)); // somebody may only have added a sentence
  // More than three quarters of the smaller side: with 8 words here and 20 there, 7 in common are
  // enough (28 > 24), 6 are not (24 = 24). Zero means that one side has no words left of its own,
  // which also holds for an empty text.
  return fewer == 0 || 4 * common > 3 * fewer;
}

// What comes back is a sketch again, in order and fit for the other functions: six new words make
// 48 digits.
std::string NewWords(std::string_view sketch, std::string_view former) {
  constexpr int mostCorrected = 5; // words
  const std::vector<std::string_view> added = WordsAdded(sketch, former);
  if (std::ssize(added) <= mostCorrected) return std::string(sketch);
  std::string words;
  for (const std::string_view hash : added) words += hash;
  return words;
}

bool IsNextIssue(std::string_view sketch, std::string_view later, std::string_view numbers) {
  constexpr size_t mostMistyped = 3;                    // words
  const size_t gone = WordsAdded(sketch, later).size(); // none where only a foot was added
  // Four words replaced by four others are a next issue, one replaced is not, unless the later
  // text has a number that the earlier lacks, such as 16 for 9. Numbers can be looked up among all
  // words, since both kinds of sketch hash a word alike.
  return gone > 0 &&
         (std::min(WordsAdded(later, sketch).size(), gone) > mostMistyped || !WordsAdded(numbers, sketch).empty());
}

std::vector<std::string> TracesOfWords(std::string_view sketch, std::string_view family) {
  constexpr int traces = 12,
                draws = 6; // each draws some of the words, the same ones from both messages if these have them all
  const std::vector<std::string_view> words = HashesOf(sketch);
  std::vector<std::string> found;
  // The word with the smallest digest under a seed is the one drawn, and the 72 seeds differ. If
  // two messages share nine tenths of their words, a draw agrees with a chance of 0.9 and a trace
  // of six with about 0.53, so it is very rare that all twelve differ. No words give no traces.
  for (int trace = 0; trace < traces && !words.empty(); ++trace) {
    uint64_t digest = DigestOf(family, trace);
    for (int draw = 0; draw < draws; ++draw) {
      uint64_t smallest = std::numeric_limits<uint64_t>::max();
      for (const std::string_view word : words) smallest = std::min(smallest, DigestOf(word, trace * draws + draw));
      digest = Mix(digest ^ smallest);
    }
    found.push_back(std::to_string(digest));
  }
  return found;
}
