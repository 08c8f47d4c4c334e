// A regular expression for texts of the program. The engine matches bytes of Windows-1252, in which every
// character is one; a text that Windows-1252 can't hold is matched as UTF-8.
#pragma once
#include "engine/regex/RegExpr.h"
#include <string_view>

class TTextPattern {
public:
  /// Throws ERegExpr for a faulty pattern.
  explicit TTextPattern(std::string_view pattern);
  bool Matches(std::string_view text) const;

private:
  TRegExpr bytes_, utf8_;
  bool isPlain_; // both are the same
};
