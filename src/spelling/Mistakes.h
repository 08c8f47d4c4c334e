// Which words of a text are wrong.
#pragma once
#include "spelling/SpellWords.h"
#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct TSpellMistake {
  size_t Begin = 0, End = 0; // bytes; of a repeated word both, with what stands between them
  std::string Word;          // as dictionaries write it; of a repeated word both, "the the"
  bool IsRepeated = false;
  /// What to write for a repeated word.
  std::string Once() const { return Word.substr(0, Word.size() / 2); }
};

std::vector<TSpellMistake> FindMistakes(std::string_view text, const TSpellRules &rules,
                                        const std::function<bool(const std::string &word)> &knows);
