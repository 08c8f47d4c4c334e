// Writes header values: lines of at most 76 characters, folded where mail programs expect it, and text
// outside ASCII as encoded words in the campaign's charset that hold whole characters. Merge tags of the relay
// and the routing platform stay readable inside encoded words.
#pragma once
#include "message/MergeTags.h"
#include <cstddef>
#include <string>
#include <string_view>

/// The place in the table of header names.
enum class HeaderKind : int {
  From,
  To,
  ReplyTo,
  Subject,
  Date,
  Importance,
  XMailer,
  MimeVersion,
  Cc,
  Organization,
  XPriority,
  MessageId,
  Confirmation,
  ListUnsubscribe,
  Count
};
extern const std::string_view HeaderNames[static_cast<size_t>(HeaderKind::Count)];
/// -1 for a name that isn't in the table.
int HeaderIndex(std::string_view name);
bool IsAddressHeader(HeaderKind kind);

struct THeaderCharset {
  explicit THeaderCharset(std::string_view charset);
  std::string Name; // as it is written in encoded words
  int CodePage;
  char Letter = 'Q';    // or 'B'
  TMergeTags MergeTags; // when somebody else fills them in
};

/// The value (UTF-8) of a header as it stands behind "Name: ", without a line end. Line ends and zeros in the
/// value are dropped, so that no value can begin a header of its own.
std::string FoldEmailField(HeaderKind kind, std::string_view value, const THeaderCharset &charset);
/// Encoded words, one a line. `firstColumn` is the room taken on the first line.
std::string EncodeWords(std::string_view text, const THeaderCharset &charset, size_t firstColumn);
/// An address of the web as a header holds it: without blanks, letters outside ASCII percent-encoded.
std::string FoldLink(std::string_view link);
