// Two readers of received mail share one parser. The scoring rules look at every kind of attachment, link and
// trick; the reader of returned mail needs texts and reports, and must find again what it quotes in the
// body's own bytes.
#pragma once

struct TMimeProfile {
  /// Look for the returned message, and leave Base64 bodies as they came.
  bool ReturnedMail = false;
  /// Off: the content is decoded to the bytes that the sender's program had, in the sender's charset.
  bool ConvertCharsets = true;

  // How text and HTML are read.

  /// Plain text loses the HTML tags in it; otherwise they are only counted.
  bool RemoveTags = false;
  /// Text that nobody sees is left out inside links too.
  bool HideTextInLinks = false;
  /// Only links that the HTML or a plain address makes, none that shown text or other parameters hint at.
  bool PlainLinksOnly = false;
  /// "VV" is read as "W".
  bool JoinDoubleV = false;
};

inline constexpr TMimeProfile ScoringMail{};
inline constexpr TMimeProfile ReturnedMail{
    .ReturnedMail = true, .RemoveTags = true, .HideTextInLinks = true, .PlainLinksOnly = true, .JoinDoubleV = true};
