/*
 * Reads or writes a text as a whole line of its section, so that its quotes and leading blanks
 * survive.
 */
#include "campaign/IniRecord.h"
#include "shared/Strings.h"
#include <algorithm>
#include <optional>

namespace {

/// What follows "=" when the line is that of the key.
std::optional<std::string_view> RawValue(std::string_view line, std::string_view key) {
  line = TrimView(line);
  const size_t equals = line.find('=');
  if (equals == line.npos || !EqualNoCase(TrimView(line.substr(0, equals)), key)) return std::nullopt;
  return line.substr(equals + 1);
}

} // namespace

void TIniRecord::RawField(std::string_view section, std::string_view key, std::string &value) {
  std::vector<std::string> lines = in_->Lines(section);
  const auto line =
      std::find_if(lines.begin(), lines.end(), [&](const std::string &other) { return RawValue(other, key); });
  // A missing key empties `value` here, whatever it held before.
  if (!out_) {
    value = line == lines.end() ? "" : DecodeStored(*RawValue(*line, key), codePage_);
    return;
  }
  const std::string written = std::string(key) + "=" + EncodeStored(value, codePage_);
  if (line == lines.end()) lines.push_back(written);
  else *line = written;
  // The whole section is replaced, so `lines` has to hold its other lines too.
  out_->SetLines(section, lines);
}
