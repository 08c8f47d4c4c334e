/*
 * Swaps the euro sign of a text between its UTF-8 form and the bytes C2 80, and fits a message's
 * text to its charset.
 */
#include "editor/TextVersion.h"
#include "campaign/MessageContent.h"
#include "shared/Strings.h"

std::string WithEuroSign(std::string_view text, bool asInWindows) {
  constexpr std::string_view Windows = "\xC2\x80", Sign = "€";
  return asInWindows ? Replace(text, Sign, Windows) : Replace(text, Windows, Sign);
}

void FitEuroSign(TMessageContent &content) {
  content.SetText(WithEuroSign(content.GetText(), EqualNoCase(content.GetProjectCharset(), "iso-8859-1")));
}
