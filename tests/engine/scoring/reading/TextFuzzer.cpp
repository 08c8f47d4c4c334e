// Reads any bytes as the plain text of a message: its addresses, words and phone numbers.
#include "TestKeywords.h"
#include "Touch.h"
#include "engine/scoring/reading/BlockPhone.h"
#include "engine/scoring/reading/ParseWords.h"
#include "engine/scoring/reading/TextContext.h"
#include "engine/scoring/reading/UnsubWording.h"

namespace {

// Takes a copy of the bytes, since reading may rewrite them and the next reader must start from
// the same input.
void ReadText(std::vector<char> source, TTextContext &context, TLsDico *dico) {
  LsTextParse(TBlock(source.data(), static_cast<int32_t>(source.size())), context, dico);
  Touch(context.Text);
  Touch(context.Links);
  Touch(context.UnsubUrls);
  Touch(context.UnsubTexts);
}

void ReadWords(std::vector<char> source) {
  const TBlock text(source.data(), static_cast<int32_t>(source.size()));
  // This rewrites the bytes that text points to, though the block itself is const, so all the
  // steps below read the changed text.
  CheckForgedChars(text, true);
  TBlockPhoneList phones;
  BlockParsePhones(text, phones);
  for (int32_t i = 0; i < phones.Count(); ++i) Touch(phones[i].Text);
  std::vector<std::string> texts;
  GetUnsubText(text, texts);

  TBlockList lines, words, emails;
  std::string kinds;
  // The lines, and the words found in them, point into source and must be used before it ends with
  // this call.
  BlockToBlockList(text, lines, '\n', true);
  ParseLinesWords(lines, words, &emails, kinds);
  CountListWords(words, 3);
  Touch(words);
  Touch(emails);
}

} // namespace

// Contexts and dictionary live through all inputs, so what one input leaves behind meets the next.
// The second reading has no dictionary, which takes the readers through their null case.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static TLsDico dico = TestDico();
  static TTextContext scoring, returned(ReturnedMail);
  const std::vector<char> source(data, data + size);
  ReadText(source, scoring, &dico);
  ReadText(source, returned, nullptr);
  ReadWords(source);
  return 0;
}
