#include "online/AnswerText.h"
#include "shared/Strings.h"
#include <algorithm>

std::string HeaderValue(std::string_view headers, std::string_view name) {
  std::string value;
  for (const std::string &line : ParseTokens(headers, "\r\n"))
    if (BeginsNoCase(line, name) && line.size() > name.size() && line[name.size()] == ':')
      value = Trim(std::string_view(line).substr(name.size() + 1));
  return value;
}

bool TextExistsInStream(std::string_view content, const std::vector<std::string_view> &texts) {
  return !texts.empty() && std::ranges::all_of(texts, [&](std::string_view text) {
    return PosFromNoCase(text, content) != std::string_view::npos;
  });
}

bool CheckInternetFilteringSolution(std::string_view body) {
  return TextExistsInStream(body, {"websense"}) ||
         TextExistsInStream(body, {"Copyright &copy;", "Trend Micro", "Incorporated."}) ||
         TextExistsInStream(body, {"Dyn Internet Guide - This Page is Blocked"});
}

int64_t SeekTextInStream(std::string_view content, std::string_view text, int64_t start, int64_t limit) {
  constexpr size_t foldRoom = 6; // for the line break and blanks inside a match
  if (content.empty() || text.empty() || start < 0) return -1;
  for (size_t at = static_cast<size_t>(start); at < content.size(); ++at) {
    if (limit >= 0 && static_cast<int64_t>(at) > limit) return -2;
    if (content[at] == '\r' || content[at] == '\n') continue;
    size_t removed = 0;
    const std::string_view window = content.substr(at, text.size() + foldRoom);
    if (BeginsNoCase(window, text)) return static_cast<int64_t>(at);
    if (BeginsNoCase(CleanChars(window, "\r\n", &removed), text)) return static_cast<int64_t>(at + removed);
  }
  return -1;
}

std::string CopyFromStream(std::string_view content, int64_t from, int64_t to) {
  if (from < 0 || to <= from || static_cast<size_t>(from) >= content.size()) return "";
  const std::string_view bytes = content.substr(static_cast<size_t>(from), static_cast<size_t>(to - from));
  return std::string(bytes.substr(0, bytes.find('\0')));
}
