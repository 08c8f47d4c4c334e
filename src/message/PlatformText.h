// Texts for the relay and the routing platform, which fill in the fields themselves. What a recipient's field becomes
// inside an address only this program knows: such a value travels in a column of its own (TFieldUsage::MadeValues), so
// that its reader gets the address that a direct send writes.
#pragma once
#include "message/QuotedPrintable.h"
#include "message/Template.h"
#include <string>
#include <string_view>
#include <vector>

/// The text in the syntax of the relay or the routing platform.
std::string SubstituteForPlatform(std::string_view text, TTemplateContext &context, TextForm form);
/// Such a text for the relay in the campaign's charset. It finds marked links by the byte A4, whatever the charset.
std::string EncodeForRelay(std::string_view text, const TTemplateContext &context, TextForm form);

/// A text for the routing platform in the campaign's charset, with the places of its merge tags. "[" stands nowhere else,
/// also where it is a byte of a letter, as in ISO-2022-JP: there it is "=5B" already.
struct TTaggedText {
  std::string Bytes;
  std::vector<TKeptSpan> Tags;
};
void AppendForRouting(TTaggedText &out, std::string_view text, const TTemplateContext &context, TextForm form);
