// The texts of the pages that recipients see, in the four languages at once: each visitor has another one.
#pragma once
#include "shared/NameMap.h"
#include <array>
#include <string>
#include <string_view>

class TPageTexts {
public:
  /// Reads the program's language tables in a folder "Loc/".
  explicit TPageTexts(const std::string &folder);

  /// "fr", "us", "de" or "es" for a code in a link or, when that says nothing, for what the browser accepts.
  static std::string_view LanguageOf(std::string_view code, std::string_view acceptLanguage);
  /// As it stands in the table; empty when there is none.
  std::string Plain(std::string_view language, std::string_view key) const;
  /// Ready for HTML; "%s" takes `value`, which is escaped.
  std::string Html(std::string_view language, std::string_view key, std::string_view value = "") const;
  /// In all four languages, each a paragraph, in plain ASCII: for a page that doesn't know its visitor.
  std::string HtmlForAll(std::string_view key) const;

private:
  std::array<TNameMap<std::string>, 4> texts_;
};
