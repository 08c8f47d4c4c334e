// Any text against a small dictionary, in words and as a whole; then all that judges single words.
#include "engine/scoring/words/FilterUtil.h"
#include "engine/scoring/words/LsDico.h"
#include "engine/scoring/words/WordSplit.h"
#include "tools/keywords/KeywordCompiler.h"

namespace {

// Compiled in memory, so the fuzzer needs no data file. The many options on Words send the input
// through the tolerant ways of comparing as well.
TKeywordBase::TPointer Base() {
  TKeywordCompiler compiler;
  compiler.AddSource("keywords", "=== Words: phrases look-alikes swapped extra missing doubled last-letter plural cut\n"
                                 "casino\n<&5>free>money,now\n# million|euros+very? good\ndear+? *\n@@ win*\n"
                                 "=== Guilty: values\ncasino\nviagra\nloan&\n.net&\n");
  return TKeywordBase::FromBytes(compiler.Compile());
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  // Compiled once for the process. The dictionary with its counts is made anew for each input, so
  // that a finding can be repeated from that input alone.
  static const TKeywordBase::TPointer base = Base();
  const std::string text(reinterpret_cast<const char *>(data), size);
  TLsDico dico(base);
  std::string broken = text;
  dico.BrokenSearch(broken, "guilty", 0);
  // BrokenSearch may change the text but not its length. The trap turns a breach into a crash that
  // the fuzzer reports.
  if (broken.size() != text.size()) __builtin_trap();
  TBlockList words;
  BlockToWords(text, words, 200);
  ParseDashWords(words);
  dico.MatchSectionByName("words", words, "bob@shop.example");
  dico.ScanBlock("words", text.substr(0, 1000), true);
  int32_t total;
  // A random word has characters, so a count above zero needs a total above zero.
  if (CountRandomWords(text, total) > 0 && total <= 0) __builtin_trap();
  // Cutting the input in two lets the fuzzer vary address and name independently.
  const size_t half = size / 2;
  const TBlock first(text.data(), static_cast<int32_t>(half));
  const std::string name = text.substr(half);
  CheckEmailScheme(first, name);
  AddressNameKind(text, first, name, "qccb");
  AddressNameKind(text, first, name, "qllb");
  IsRandomHostUrl(true, first, "com", name);
  return 0;
}
