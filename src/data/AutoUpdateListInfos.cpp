#include "data/AutoUpdateListInfos.h"
#include "shared/Strings.h"

namespace {
constexpr std::string_view Between = "¤";
constexpr std::string_view OwnBar = "&#124;"; // "||" joins texts in some databases
} // namespace

std::string GetMappingString(const TAutoUpdateListInfos &infos) {
  std::string text;
  for (const auto &[source, target] : infos.Mapping)
    text += (text.empty() ? "" : "|") + target + std::string(Between) + source;
  return text;
}

std::vector<TAutoUpdateListMapEntry> ReadMappingString(std::string_view text) {
  std::vector<TAutoUpdateListMapEntry> mapping;
  for (const std::string &line : ParseTokens(text, "|\r\n"))
    if (const size_t at = line.find(Between); at != std::string::npos)
      mapping.push_back({line.substr(at + Between.size()), line.substr(0, at)});
  return mapping;
}

std::string StoredRequest(std::string_view request) {
  return Replace(Replace(Replace(request, "|", OwnBar), "\r\n", "|"), "\n", "|");
}
std::string RequestOfStored(std::string_view stored) { return Replace(Replace(stored, "|", "\r\n"), OwnBar, "|"); }
