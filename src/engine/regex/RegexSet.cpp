/*
 * Chooses for each pattern the literals that a matching text must contain, then looks for all of
 * them at once. The constructor passes each pattern to AddPattern, which takes one literal per
 * start from TRarest and files it under the hash of its first three letters, puts it in a list of
 * shorter ones, or marks the pattern for every text. MarkPossible rolls the same hash over the
 * upper-cased text and only reads these tables.
 */
#include "engine/regex/RegexSet.h"

#include <algorithm>

#include "engine/regex/RegexNeedleFinder.h"

namespace {

// Bound to Hash, which shifts by 5 within 15 bits: a character has left the value after three more
// steps.
constexpr size_t GramLength = 3;

uint8_t Upper(char c) { return RegexFold(static_cast<uint8_t>(c), RegexFoldMask); }

/// The one letter, in upper case, that all bytes of the set are; 0 when there are several.
char LetterOf(const RegexBytes &bytes) {
  char letter = 0;
  for (size_t c = 0; c < 256; ++c) {
    if (!bytes[c]) continue;
    const char upper = static_cast<char>(Upper(static_cast<char>(c)));
    if (letter != 0 && upper != letter) return 0;
    letter = upper;
  }
  return letter;
}

/// The part of what a pattern needs that begins with the rarest letters.
struct TRarest {
  std::string Text;
  double Share = 1;

  void Consider(const RegexProgram &program, const RegexNeedle &needle) {
    std::string letters;
    std::vector<double> shares;
    // Tries each window of three letters in the run, or the whole run if it is shorter, and
    // multiplies the shares. Shares of 0.05, 0.01, 0.02 and 0.01 give 0.00001 and 0.000002, so the
    // second window wins.
    const auto takeRun = [&] {
      const size_t length = std::min(letters.size(), GramLength);
      for (size_t at = 0; length > 0 && at + length <= letters.size(); ++at) {
        double share = 1;
        for (size_t i = at; i < at + length; ++i) share *= shares[i];
        // Three letters beat a shorter text whatever the shares, since only they can be hashed.
        const bool better = length == GramLength ? Text.size() < GramLength || share < Share
                                                 : Text.size() < GramLength && share < Share;
        if (!better) continue;
        Text = letters.substr(at);
        Share = share;
      }
      letters.clear();
      shares.clear();
    };
    for (const uint32_t set : needle.Sets) {
      const RegexBytes &bytes = program.ByteSets.Get(set);
      if (const char letter = LetterOf(bytes)) {
        letters += letter;
        shares.push_back(RegexShare(bytes));
      } else {
        takeRun();
      }
    }
    takeRun();
  }
};

void Mark(TRegexSet::TMarks &marks, uint32_t number) { marks[number / 64] |= uint64_t{1} << (number % 64); }

bool BeginsWith(std::string_view text, std::string_view upper) {
  return text.size() >= upper.size() && std::equal(upper.begin(), upper.end(), text.begin(), [](char letter, char c) {
           return static_cast<uint8_t>(letter) == Upper(c);
         });
}

} // namespace

// programs_ is declared first, so the other initialisers can use its size. literals_ begins with
// an unused entry because index 0 ends a chain. The mask in Place needs a power of two: 100
// patterns ask for 400 places and get 512.
TRegexSet::TRegexSet(std::vector<TRegExpr::TProgram> programs)
    : programs_(std::move(programs)), always_((programs_.size() + 63) / 64), literals_(1),
      first_(std::bit_ceil(std::clamp<size_t>(programs_.size() * 4, 64, size_t{1} << HashBits))) {
  for (uint32_t number = 0; number < programs_.size(); ++number)
    if (programs_[number]) AddPattern(number);
}

void TRegexSet::AddPattern(uint32_t number) {
  const RegexProgram &program = *programs_[number];
  std::vector<std::string> literals;
  for (const RegexStart &start : program.Starts) {
    if (start.Places == RegexStart::Where::Nowhere) continue;
    TRarest rarest;
    for (const RegexNeedle &needle : start.Needed) rarest.Consider(program, needle);
    literals.push_back(rarest.Text);
  }
  // If one start needs nothing, a text can match without any of the other literals, so the pattern
  // can't be ruled out.
  const bool needsNothing = std::find(literals.begin(), literals.end(), "") != literals.end();
  if (program.Starts.empty() || program.MinLength == 0 || needsNothing) return Mark(always_, number);
  for (std::string &literal : literals) AddLiteral(std::move(literal), number);
}

void TRegexSet::AddLiteral(std::string text, uint32_t pattern) {
  if (text.size() < GramLength) {
    short_.push_back({std::move(text), pattern, 0});
    return;
  }
  uint32_t hash = 0;
  for (size_t i = 0; i < GramLength; ++i) hash = Hash(hash, static_cast<uint8_t>(text[i]));
  hashes_[hash / 64] |= uint64_t{1} << (hash % 64);
  literals_.push_back({std::move(text), pattern, first_[Place(hash)]});
  first_[Place(hash)] = static_cast<uint32_t>(literals_.size() - 1);
}

void TRegexSet::MarkLiterals(uint32_t hash, std::string_view text, TMarks &marks) const {
  for (uint32_t i = first_[Place(hash)]; i != 0; i = literals_[i].Next)
    if (BeginsWith(text, literals_[i].Text)) Mark(marks, literals_[i].Pattern);
}

void TRegexSet::MarkPossible(const TBlock &text, TMarks &marks) const {
  marks = always_;
  const std::string_view view = text.View();
  std::array<bool, 256> seen{};
  uint32_t hash = 0;
  for (size_t i = 0; i < view.size(); ++i) {
    const uint8_t c = Upper(view[i]);
    seen[c] = true;
    hash = Hash(hash, c);
    // The bit test spares a walk along the chain when no literal has this hash. The length test
    // keeps substr from starting before the text.
    if ((hashes_[hash / 64] >> (hash % 64) & 1) && i + 1 >= GramLength)
      MarkLiterals(hash, view.substr(i + 1 - GramLength), marks);
  }
  // The letters may stand anywhere: "AB" is also marked when b comes before a. A mark too many
  // only costs a match that fails; a missing one would lose a pattern.
  for (const TLiteral &literal : short_)
    if (std::all_of(literal.Text.begin(), literal.Text.end(), [&](char c) { return seen[static_cast<uint8_t>(c)]; }))
      Mark(marks, literal.Pattern);
}
