// Any bytes as a keyword database: refused, or every question to it has an answer.
#include "engine/scoring/words/LsDico.h"
#include "engine/scoring/words/WordSplit.h"

// EKeywordBase is the one accepted way to refuse the bytes. Another exception or a memory fault
// ends the run as a finding.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  TKeywordBase::TPointer base;
  try {
    base = TKeywordBase::FromBytes({reinterpret_cast<const char *>(data), size});
  } catch (const EKeywordBase &) {
    return 0;
  }
  TLsDico dico(base);
  TBlockList words;
  BlockToWords("Dear bob, you won 5 million dollars", words);
  // Sections get these questions whatever their kind, because a database may hold a kind that a
  // question isn't meant for, and that must be answered too.
  for (const TLsSection &section : base->Sections()) {
    const TLsLine *line;
    dico.MatchSectionLines(&section, words, "bob@shop.example", 0, false);
    dico.FindInSection(&section, "bob", line);
    dico.ComparePattern(&section, "you won", true);
    for (const TLsLine &each : dico.Lines(&section)) dico.GetLineText(each, true);
  }
  std::string text = "B.o.b won";
  for (const char *name : {"a", "b", "c"}) {
    dico.GetSectionScore(name, 2);
    dico.ClearMatchCount(name);
    dico.BrokenSearch(text, name, 0);
  }
  return 0;
}
