/*
 * Finds misspelled and repeated words by asking the caller's function about each word that WordsOf
 * cuts out. The former word is kept in lower case, so that "The the" counts as a repetition.
 */
#include "spelling/Mistakes.h"
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include <algorithm>

namespace {

/// Words that grammar doubles: "nous nous réjouissons", "die, die die Karten haben".
constexpr std::string_view Doubled[] = {"nous", "vous", "die", "der", "das", "sie"};

// Counts characters, not bytes, so "é" is one letter; an empty word passes too.
bool IsOneLetter(const std::string &word) {
  const char *at = word.data(), *end = at + word.size();
  if (at < end) NextCharacter(at, end);
  return at == end;
}

} // namespace

std::vector<TSpellMistake> FindMistakes(std::string_view text, const TSpellRules &rules,
                                        const std::function<bool(const std::string &word)> &knows) {
  std::vector<TSpellMistake> mistakes;
  std::string former;
  size_t formerBegin = 0;
  for (const TTextWord &found : WordsOf(text, rules)) {
    const std::string word = PlainWord(text.substr(found.Begin, found.End - found.Begin));
    const std::string lower = LowerText(word);
    // A word ends before its dot, so an abbreviation listed as "etc." needs the second question.
    const bool isRight = found.HasDigit || found.IsForeign || IsOneLetter(word) || knows(word) ||
                         (found.End < text.size() && text[found.End] == '.' && knows(word + "."));
    if (!isRight) {
      mistakes.push_back({found.Begin, found.End, word});
    } else if (rules.RepeatedWords && found.FollowsWord && lower == former && !found.HasDigit &&
               std::ranges::find(Doubled, lower) == std::end(Doubled)) {
      // In "The the" this is "The " with the blank; cut to three bytes it gives "The the", which
      // Once() halves.
      const std::string first = PlainWord(text.substr(formerBegin, found.Begin - formerBegin));
      mistakes.push_back({formerBegin, found.End, first.substr(0, word.size()) + " " + word, true});
      former.clear(); // a third one is the first of the next pair
      continue;
    }
    // After a wrong word nothing counts as repeated.
    former = isRight ? lower : "";
    formerBegin = found.Begin;
  }
  return mistakes;
}
