// From the bytes of a message to Windows-1252 text: transfer encoding and charset undone in one go, and the
// encoded words of header fields and file names ("=?utf-8?Q?caf=C3=A9?=").
#pragma once
#include "engine/scoring/mime/Charset.h"

/// Undoes the transfer encoding ("quoted-printable", "base64" or their letters), then converts from the
/// charset unless it is null. `raw`: a Base64 body is known to hold nothing else. False when the encoding or
/// the charset is unknown; that step is then left out.
bool DecodeCharset(TBlock source, TBlock &result, TCharset *charset, bool raw, TBlock encoding);

struct TEncodedWord {
  TBlock Before, Charset, Encoding, Text, After;
};
/// The first "=?charset?B or Q?text?=" of a header text.
bool GetEncodedWord(TBlock text, TEncodedWord &word);
/// Decodes the encoded words of a header text. `charset` then is that of the last word.
void DecodeInlineCharset(TBlock text, TCharset &charset, std::string &decoded);
