// What attached documents are like inside.
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/message/AttachmentShape.h"
#include "engine/scoring/message/ParsedMsg.h"
#include <algorithm>

namespace {

// Only a body under 20,480 bytes is searched for the two path marks, first as it stands and, if
// nothing is found, again once DecodeContent has run. A longer one goes straight to PdfShape.
std::string PdfPartShape(TBlockPart &part) {
  constexpr int32_t smallPdf = 20'480;
  const auto attacks = [&](const char *text) { return part.Body.View().find(text) != std::string_view::npos; };
  const bool isSmall = part.BodyLength < smallPdf;
  const auto holdsAttack = [&] {
    return attacks("%/../../../../../../windows/system32") || attacks("%/../../../../../../Windows/system32");
  };
  if (isSmall && holdsAttack()) return "PDF:Exploit";
  const TBlock content = part.DecodeContent();
  return isSmall && holdsAttack() ? "PDF:Exploit" : PdfShape(content.View());
}

bool HoldsScript(TBlock html) {
  constexpr std::string_view marks[] = {"<script", "<SCRIPT", "<Script", "http-equiv=\"refresh\"",
                                        "http-equiv='refresh'"};
  return std::any_of(std::begin(marks), std::end(marks),
                     [html](std::string_view mark) { return html.View().find(mark) != std::string_view::npos; });
}

} // namespace

void TParsedMsg::GetAdnFromAttach(TBlockPart &part, std::string &adn) {
  constexpr int32_t largestMp3 = 184'000, largestHtml = 8'192, smallText = 256;
  // Emptied first, because a kind without a case or a part beyond its size limit sets nothing, and
  // ReadFilePart lists nothing for an empty text.
  adn.clear();
  switch (part.Kind) {
  case akPdf: adn = PdfPartShape(part); break;
  case akMp3:
    // Mp3Info keeps the shape too; with several pieces of music it holds that of the last one
    // within the limit.
    if (part.BodyLength <= largestMp3) adn = Mp3Info = Mp3Shape(part.DecodeContent().View());
    break;
  case akHtml:
    if (part.BodyLength < largestHtml && HoldsScript(part.Body)) adn = "Html::Javascript";
    break;
  case akText:
    if (part.BodyLength < smallText && IsEmptyBlock(part.DecodeContent())) adn = "Txt::Empty";
    break;
  default: break;
  }
}
