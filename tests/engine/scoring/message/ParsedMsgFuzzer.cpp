// Reads any bytes as a message in both profiles, with the keywords of the scoring library, and asks for every value.
#include "engine/scoring/keywords/KeywordData.h"
#include "engine/scoring/message/ParsedMsg.h"

namespace {

TLsDico LoadKeywords() {
  TBlock database;
  GetKeywordData(database);
  return TLsDico(TKeywordBase::FromBlock(database));
}

void Read(TParsedMsg &message, TBlock text) {
  message.LoadFromBlock(text, true);
  message.ParseWords();
  TBlockList values;
  size_t length = 0;
  for (int32_t id = 1; id <= VariableCount; ++id) {
    message.SetRegexFields(id, "@html-All", &values);
    for (const TBlock value : values)
      for (const char c : value.View()) length += c != 0; // every byte is there
  }
  message.CheckRuleSection("SuspectEmail-Regex", false);
  if (length % 7 == 0) message.LoadOutlookData(text);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static TLsDico dico = LoadKeywords();
  static TParsedMsg scored(&dico), returned(nullptr, ReturnedMail);
  const TBlock text(reinterpret_cast<const char *>(data), static_cast<int32_t>(size));
  Read(scored, text);
  Read(returned, text);
  return 0;
}
