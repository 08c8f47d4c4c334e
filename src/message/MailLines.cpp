/*
 * Gives text the line ends of mail and looks for lines above a length.
 */
#include "message/MailLines.h"

std::string WithLineEnds(std::string_view bytes) {
  std::string out;
  out.reserve(bytes.size());
  for (char c : bytes) {
    if (c == '\r' || c == '\0') continue;
    if (c == '\n') out += '\r';
    out += c;
  }
  return out;
}

bool HasLineOver(size_t length, std::string_view text) {
  while (text.size() > length) {
    const size_t end = text.find("\r\n");
    // npos exceeds the length too, so an unended last line counts.
    if (end > length) return true;
    text.remove_prefix(end + 2);
  }
  return false;
}
