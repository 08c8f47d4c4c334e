// Reads any bytes as an HTML message, the way both readers of mail do.
#include "TestKeywords.h"
#include "Touch.h"
#include "engine/scoring/reading/HtmlContext.h"

namespace {

/// A vector, since a string has a byte behind its end that may be read unnoticed.
void ReadHtml(std::vector<char> source, THtmlContext &context, TLsDico *dico) {
  LsHtmlparse(TBlock(source.data(), static_cast<int32_t>(source.size())), context, dico);
  Touch(context.Text);
  Touch(context.Title);
  Touch(context.Links);
  for (TBlock meta : context.Metas) Touch(meta);
  for (const TBlockList *list : {&context.LinkWords, &context.AltTexts, &context.UnsubUrls, &context.UnsubTexts,
                                 &context.Backgrounds, &context.InvisibleTexts, &context.Tags, &context.ParamValues,
                                 &context.Comments, &context.Classes, &context.Names})
    Touch(*list);
  for (int32_t i = 0; i < context.Images.Count(); ++i) {
    Touch(context.Images.Get(i)->Url);
    Touch(context.Images.Get(i)->Link);
    Touch(context.Images.Get(i)->Alt);
  }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static TLsDico dico = TestDico();
  static THtmlContext scoring, returned(ReturnedMail); // used again, as for the messages of one run
  const std::vector<char> source(data, data + size);
  ReadHtml(source, scoring, &dico);
  ReadHtml(source, returned, nullptr);
  return 0;
}
