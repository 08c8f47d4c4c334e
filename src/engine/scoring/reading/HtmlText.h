// What stands in HTML and in web addresses, turned into the text that a reader sees: Windows-1252, in place.
// The result is never longer; what it frees is filled with spaces.
#pragma once
#include "engine/scoring/mime/Charset.h"
#include "engine/scoring/reading/HtmlItem.h"

/// Reads the character reference at the start of a text that begins with "&"; "&" itself when there is none. What
/// looks like a Latin letter becomes one. Without a charset nobody counts the foreign characters.
uint8_t DecodeEntity(TBlock &text, TCharset *charset);

/// Decodes the text of a text item. Blanks become one space, lines stay when asked.
void DecodeText(THtmlItemRec &item, TCharset *charset, bool keepLines);
/// The same without a space at the start. `result` becomes a part of the source.
void DecodeBlockEntities(TBlock source, TCharset *charset, TBlock &result);

/// Undoes what hides the true address. `obfuscations` grows by one when letters or digits were written as codes.
/// `blankTail` fills the freed bytes.
void DecodeUrl(TBlock source, int32_t &obfuscations, bool blankTail, TBlock &result);
