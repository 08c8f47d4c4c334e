// How long a large keyword database takes: to load, and for a message of 1,024 words.
// Run: build/benchmarks/words_benchmark
#include "engine/scoring/words/FilterUtil.h"
#include "engine/scoring/words/LsDico.h"
#include "engine/scoring/words/WordSplit.h"
#include "tools/keywords/KeywordCompiler.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <random>

namespace {

// The fixed seed gives each run the same database and the same message, so figures from two builds
// can be compared. Sources() draws from it before the message does: an extra draw there changes
// the message too.
std::mt19937 numbers(1);

/// Pronounceable, so that words share their beginnings as real ones do.
std::string Word() {
  std::string word;
  // 2 + 0..2 syllables of two letters each, so a word has 4, 6 or 8 letters.
  for (size_t syllables = 2 + numbers() % 3; syllables > 0; --syllables) {
    word += "bcdfglmnprstv"[numbers() % 13];
    word += "aeiou"[numbers() % 5];
  }
  return word;
}

std::string Sources() {
  std::string text = "=== Words: phrases look-alikes doubled plural\n";
  for (int i = 0; i < 7000; ++i) text += "<5>" + Word() + "|" + Word() + "+" + Word() + "\n";
  text += "=== Guilty: values\n";
  for (int i = 0; i < 300; ++i) text += Word() + "\n";
  text += "=== Names: values hashed\n";
  // Word() can repeat itself; the number behind it keeps the 30,000 names distinct.
  for (int i = 0; i < 30000; ++i) text += Word() + std::to_string(i) + "\n";
  return text;
}

template <class TAction> void Print(const char *what, TAction action) {
  std::vector<double> times;
  for (int round = 0; round < 11; ++round) {
    const auto start = std::chrono::steady_clock::now();
    action();
    times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  }
  // Puts the sixth smallest of the eleven times at index 5, which is the median: a slow first
  // round or a busy moment doesn't move the figure.
  std::nth_element(times.begin(), times.begin() + 5, times.end());
  std::printf("%-50s %7.3f ms\n", what, times[5]);
}

} // namespace

int main() {
  TKeywordCompiler compiler;
  compiler.AddSource("words", Sources());
  const std::string database = compiler.Compile();
  std::string text;
  for (int i = 0; i < 1024; ++i) text += Word() + ' ';
  TLsDico dico(TKeywordBase::FromBytes(database));
  TBlockList words;
  // Split once, outside the clock, so that the phrase search is timed alone.
  BlockToWords(text, words);

  std::printf("%zu bytes, %u lines\n", database.size(), dico.Base()->LineCount());
  Print("Load", [&] { TKeywordBase::FromBlock(database); });
  Print("7,000 phrases at 1,024 words", [&] { dico.MatchSectionByName("words", words, {}); });
  Print("300 broken words at 200 words", [&] {
    // A fresh copy gives each round the same text; making it counts in the time shown.
    std::string copy = text;
    dico.BrokenSearch(copy, "guilty", 200);
  });
  Print("Random words among 1,024", [&] {
    int32_t total;
    CountRandomWords(text, total);
  });
  return 0;
}
