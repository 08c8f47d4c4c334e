// Two readers of received mail share one parser. The scoring rules look at every kind of attachment; the
// reader of returned mail needs texts and reports, and must find again what it quotes in the body's own bytes.
#pragma once

struct TMimeProfile {
  /// Look for the returned message, and leave Base64 bodies as they came.
  bool ReturnedMail = false;
  /// Off: the content is decoded to the bytes that the sender's program had, in the sender's charset.
  bool ConvertCharsets = true;
};

inline constexpr TMimeProfile ScoringMail{};
inline constexpr TMimeProfile ReturnedMail{true, true};
