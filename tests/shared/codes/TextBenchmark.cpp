// What runs once for each cell or row of a million recipients, beside the plain byte operation it could
// never beat: read the ratios, not the times.
#include "shared/Charsets.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/Strings.h"
#include <algorithm>
#include <benchmark/benchmark.h>
#include <random>

namespace {

constexpr size_t Rows = 100000;

// Builds names such as Martin DUBOIS42 in mixed letter case. The fixed seed gives the same names
// to all benchmarks of a run, so their times can be compared.
std::vector<std::string> Names(bool accents) {
  static const std::vector<std::string> plain = {"Martin",  "bernard", "DUBOIS", "Thomas",  "Robert",
                                                 "richard", "Petit",   "Durand", "Le Goff", "moreau"};
  static const std::vector<std::string> accented = {"Éléonore", "bérénice", "Gaëlle", "FRANÇOISE", "Noël",
                                                    "Hélène",   "Jérôme",   "Müller", "Łukasz",    "Žofie"};
  const auto &words = accents ? accented : plain;
  std::mt19937 random(1);
  std::vector<std::string> names(Rows);
  for (auto &name : names)
    name = words[random() % words.size()] + " " + words[random() % words.size()] + std::to_string(random() % 100);
  return names;
}

template <class TCompare> void Sort(benchmark::State &state, TCompare compare) {
  const auto names = Names(state.range(0));
  std::vector<std::string_view> views;
  for (auto _ : state) {
    // Sorted views would make the next round easier, so each round starts again from the unsorted
    // names. The refill is timed too, equally for both comparisons. The views point into names,
    // which must outlive them.
    views.assign(names.begin(), names.end());
    std::sort(views.begin(), views.end(), compare);
    benchmark::DoNotOptimize(views.data());
  }
  state.SetItemsProcessed(state.iterations() * Rows);
}

void SortByBytes(benchmark::State &state) { Sort(state, std::less<std::string_view>()); }
void SortFolded(benchmark::State &state) {
  // std::sort wants a strict order: equal texts must give false, hence < 0 and not <= 0.
  Sort(state, [](std::string_view a, std::string_view b) { return CompareFolded(a, b) < 0; });
}
// Argument 0 takes the plain names, 1 the accented ones; Names gets it through state.range(0).
BENCHMARK(SortByBytes)->ArgName("accents")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(SortFolded)->ArgName("accents")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// The names are made before the timed loop. DoNotOptimize keeps the compiler from dropping an
// action whose result nobody uses.
template <class TAction> void EachName(benchmark::State &state, TAction action) {
  const auto names = Names(state.range(0));
  for (auto _ : state)
    for (const auto &name : names) benchmark::DoNotOptimize(action(name));
  state.SetItemsProcessed(state.iterations() * Rows);
}

// The measure for the four below: a plain copy of the same string.
void CopyName(benchmark::State &state) {
  EachName(state, [](const std::string &name) { return std::string(name); });
}
void FoldName(benchmark::State &state) {
  EachName(state, [](const std::string &name) { return FoldText(name); });
}
void FindInName(benchmark::State &state) {
  // Among the accented names Gaëlle matches in another letter case; no plain name does, so there
  // the search runs to the end.
  EachName(state, [](const std::string &name) { return PosFromNoCase("ËLLE", name); });
}
void EncodeName(benchmark::State &state) {
  EachName(state, [](const std::string &name) { return EncodeText(name, WindowsCodePage); });
}
void ReadMixedName(benchmark::State &state) {
  EachName(state, [](const std::string &name) { return DecodeMixed(name); });
}
BENCHMARK(CopyName)->ArgName("accents")->Arg(0)->Arg(1);
BENCHMARK(FoldName)->ArgName("accents")->Arg(0)->Arg(1);
BENCHMARK(FindInName)->ArgName("accents")->Arg(0)->Arg(1);
BENCHMARK(EncodeName)->ArgName("accents")->Arg(0)->Arg(1);
BENCHMARK(ReadMixedName)->ArgName("accents")->Arg(0)->Arg(1);

// The addresses differ by a number and are well-formed, so this times the usual case and not the
// repair of bad ones.
void EachAddress(benchmark::State &state, std::string (*action)(std::string_view)) {
  std::vector<std::string> addresses;
  for (size_t i = 0; i < Rows; ++i) addresses.push_back("First.Last" + std::to_string(i) + "@some-site.com");
  for (auto _ : state)
    for (const auto &address : addresses) benchmark::DoNotOptimize(action(address));
  state.SetItemsProcessed(state.iterations() * Rows);
}
BENCHMARK_CAPTURE(EachAddress, copy, [](std::string_view address) { return std::string(address); });
BENCHMARK_CAPTURE(EachAddress, correct, CorrectEmail);
BENCHMARK_CAPTURE(EachAddress, key, [](std::string_view address) { return lowercaseStringToMd5(address); });

void WholeFile(benchmark::State &state, bool (*action)(const std::string &)) {
  std::string text;
  // One line per row with a name, town, address and number, joined to a single text; the speed is
  // therefore reported in bytes and not in rows.
  for (const auto &name : Names(true)) text += name + "\tParis\tfirst.last@site.com\t0123456789\r\n";
  for (auto _ : state) benchmark::DoNotOptimize(action(text));
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK_CAPTURE(WholeFile, copy, [](const std::string &text) { return !std::string(text).empty(); });
BENCHMARK_CAPTURE(WholeFile, validate, [](const std::string &text) { return IsValidUtf8(text); });
BENCHMARK_CAPTURE(WholeFile, encode,
                  [](const std::string &text) { return !EncodeText(text, WindowsCodePage).empty(); });
// Each line holds Paris once, so this makes 100000 replacements, found in another letter case and
// one byte shorter.
BENCHMARK_CAPTURE(WholeFile, replaceNoCase,
                  [](const std::string &text) { return !ReplaceNoCase(text, "paris", "Lyon").empty(); });

} // namespace

BENCHMARK_MAIN();
