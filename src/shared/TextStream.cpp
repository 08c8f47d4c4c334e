#include "shared/TextStream.h"
#include "shared/Charsets.h"
#include <algorithm>

namespace {

constexpr int WideCodePage = 1200;
constexpr std::string_view WideLineFeed("\n\0", 2), WideCarriageReturn("\r\0", 2);

// Units of two bytes: a line feed never begins in the middle of one.
size_t FindWideLineFeed(std::string_view bytes) {
  size_t at = bytes.find(WideLineFeed);
  while (at != std::string_view::npos && at % 2 != 0) at = bytes.find(WideLineFeed, at + 1);
  return std::min(at, bytes.size());
}

} // namespace

bool TTextStream::ReadLine(std::string &line) {
  if (rest_.empty()) return false;
  const size_t end = std::min(rest_.find('\n'), rest_.size());
  line = rest_.substr(0, end);
  if (line.ends_with('\r')) line.pop_back();
  rest_.remove_prefix(std::min(end + 1, rest_.size()));
  return true;
}

bool TTextStream::ReadLineWide(std::string &line) {
  if (rest_.empty()) return false;
  const size_t end = FindWideLineFeed(rest_);
  std::string_view wide = rest_.substr(0, end);
  if (wide.ends_with(WideCarriageReturn)) wide.remove_suffix(WideCarriageReturn.size());
  line = DecodeText(wide, WideCodePage);
  rest_.remove_prefix(std::min(end + WideLineFeed.size(), rest_.size()));
  return true;
}

void TTextStream::WriteLineWide(std::string &bytes, std::string_view line) {
  bytes.append(EncodeText(line, WideCodePage)).append(WideCarriageReturn).append(WideLineFeed);
}
