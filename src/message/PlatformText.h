// Texts for the relay and the routing platform, which fill in the fields themselves.
#pragma once
#include "message/Template.h"
#include <string>
#include <string_view>

/// The text in the syntax of the relay or the routing platform, which fill in the fields themselves.
std::string SubstituteForPlatform(std::string_view text, TTemplateContext &context, TextForm form);
/// Such a text in the campaign's charset. The relay finds marked links by the byte A4, whatever the charset.
std::string EncodeForPlatform(std::string_view text, const TTemplateContext &context, TextForm form);
