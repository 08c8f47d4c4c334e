/*
 * Loads one table of texts for each language and hands them out plain or as HTML. The tables are
 * filled in the constructor and only read afterwards. LanguageOf turns a visitor's wishes into one
 * of the language names that the other methods expect.
 */
#include "shared/PageTexts.h"
#include "base/Files.h"
#include "shared/Entities.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {
size_t IndexOfLanguage(std::string_view language) {
  // Languages.size() for an unknown language. LanguageOf tests for that; Plain and Html don't, so
  // they must be given a name from Languages.
  return static_cast<size_t>(std::ranges::find(Languages, language) - Languages.begin());
}
} // namespace

TPageTexts::TPageTexts(const std::string &folder) {
  for (size_t i = 0; i < Languages.size(); ++i)
    for (const std::string &row : StringToList(ReadFile(folder + std::string(Languages[i]) + ".dat"), '\n')) {
      const std::vector<std::string> columns = StringToList(row, '\t');
      if (columns.size() > 1) texts_[i][columns[0]] = columns[1];
    }
}

std::string_view TPageTexts::LanguageOf(std::string_view code, std::string_view acceptLanguage) {
  for (const std::string_view wish : {code, acceptLanguage})
    for (const std::string &each : ParseTokens(wish, ", ;", TokenLower)) {
      // Two letters are enough: "de-AT" finds "de". Wishes count in the order they are written,
      // and a piece such as "q=0.8" matches no language.
      const std::string_view language = std::string_view(each).substr(0, 2);
      if (language == "en" || language == "uk") return "us";
      if (const size_t index = IndexOfLanguage(language); index < Languages.size()) return Languages[index];
    }
  return "us";
}

std::string TPageTexts::Plain(std::string_view language, std::string_view key) const {
  const TNameMap<std::string> &texts = texts_[IndexOfLanguage(language)];
  const auto found = texts.find(key);
  return found == texts.end() ? "" : found->second;
}

std::string TPageTexts::Html(std::string_view language, std::string_view key, std::string_view value) const {
  const TNameMap<std::string> &texts = texts_[IndexOfLanguage(language)];
  const auto found = texts.find(key);
  if (found == texts.end()) return std::string(key);
  // The tags come in after HtmlToText has handled the text, and the value last, so that a "|" in
  // it doesn't become a line break.
  const std::string text = Replace(HtmlToText(found->second), "|", "<br>");
  return Replace(text, "%s", "<b>" + HtmlToText(value) + "</b>");
}

std::string TPageTexts::HtmlForAll(std::string_view key) const {
  std::string html;
  for (const std::string_view language : Languages)
    html +=
        "<p lang=\"" + std::string(CommonLanguageCode(language)) + "\">" + StringToHtml(Plain(language, key)) + "</p>";
  return html;
}
