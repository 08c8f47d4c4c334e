// The fields of a stored line: what stands between its tabs.
#pragma once
#include <cstring>
#include <string_view>

/// Empty beyond the last field, and then without an address.
inline std::string_view FieldOfLine(std::string_view line, int field) {
  const char *at = line.data(), *end = at + line.size();
  if (!at) return {};
  for (; field > 0; --field) {
    at = static_cast<const char *>(std::memchr(at, '\t', static_cast<size_t>(end - at)));
    if (!at) return {};
    ++at;
  }
  const void *stop = std::memchr(at, '\t', static_cast<size_t>(end - at));
  return {at, static_cast<size_t>((stop ? static_cast<const char *>(stop) : end) - at)};
}
