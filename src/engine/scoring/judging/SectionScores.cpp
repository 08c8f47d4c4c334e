// How lines of the dictionary that matched become points. All checks do it here, so that a line counts the same
// whoever finds it. A format is the cause, with "%s" for the text of the line; an empty one stands for "%s".
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/judging/LsMsg.h"
#include <cstdlib>

namespace {

constexpr size_t LongestText = 20;

std::string CauseOf(std::string_view format, std::string_view text) {
  if (format.empty()) return std::string(text);
  // Only the first "%s" is replaced, and a format without one drops the text: "Word: %s" with
  // "abc" gives "Word: abc", plain "Word" stays as it is.
  std::string cause(format);
  const size_t place = cause.find("%s");
  return place == std::string::npos ? cause : cause.replace(place, 2, text);
}

std::string Shortened(std::string text) {
  // The three dots come on top, so a shortened text has 23 characters.
  if (text.size() > LongestText) text.replace(LongestText, std::string::npos, "...");
  return text;
}

} // namespace

int32_t TlsMsg::ScoreSectionLines(std::string_view name, int32_t weight, std::string_view format) {
  if (!Dico) return 0;
  int32_t total = 0;
  for (const TLsLine &line : Dico->Lines(name)) {
    // The counts come from an earlier match of the section, which therefore has to run before this
    // method; lines without a match give no points.
    const uint16_t matches = Dico->GetLineCounts(line).Matches;
    if (matches == 0) continue;
    // The weight pushes a score away from zero, whatever its own sign: with a weight of 10, 5
    // becomes 15 and -5 becomes -15. A line with 0 gets 10.
    const int32_t score = line.Score < 0 ? line.Score - std::abs(weight) : line.Score + std::abs(weight);
    // The sum is made of what AddScore returns, not of the score passed in.
    total += SpamState.AddScore(score, CauseOf(format, Shortened(Dico->GetLineText(line, false))), matches);
  }
  return total;
}

int32_t TlsMsg::MatchSectionScore(std::string_view name, const TBlockList &words, int32_t weight, bool approxOnly,
                                  std::string_view format) {
  const TLsSection *section = Dico ? Dico->SectionByName(name) : nullptr;
  // The switch is asked again at each level, so a section reached through another one can be
  // turned off by its own name.
  if (!section || Holds("No-" + std::string(name))) return 0;
  if (section->Kind == TSectionKind::Phrases) {
    if (Dico->MatchSectionLines(section, words, RecipientBox.Address, 0, approxOnly) == 0) return 0;
    // MatchSectionLines has just filled the counts that this call reads.
    return ScoreSectionLines(name, weight, format);
  }
  int32_t total = 0;
  if (section->Kind != TSectionKind::Sections) return total;
  for (const TLsLine &line : Dico->Lines(section)) {
    // Lines of such a section are names of other sections. The recursion ends at sections of
    // another kind, so these must not lead back to themselves.
    const int32_t added = MatchSectionScore(Dico->LineStringBlock(&line).View(), words, weight, approxOnly, format);
    // The outer line is credited with points, not with a number of matches, and without their
    // sign, so that negative points count as well.
    Dico->AddMatches(line, std::abs(added));
    total += added;
  }
  return total;
}

// Follows the same switches and nested sections as MatchSectionScore but gives no points. The
// limit goes unchanged to each nested section and isn't lowered by what others have found.
int32_t TlsMsg::CountSectionMatches(std::string_view name, const TBlockList &words, int32_t limit, bool approxOnly) {
  const TLsSection *section = Dico ? Dico->SectionByName(name) : nullptr;
  if (!section || Holds("No-" + std::string(name))) return 0;
  if (section->Kind == TSectionKind::Phrases)
    return Dico->MatchSectionLines(section, words, RecipientBox.Address, limit, approxOnly);
  int32_t total = 0;
  if (section->Kind == TSectionKind::Sections)
    for (const TLsLine &line : Dico->Lines(section))
      total += CountSectionMatches(Dico->LineStringBlock(&line).View(), words, limit, approxOnly);
  return total;
}

// Returns 1 for a hit, whatever points the line has, and stops after one.
int32_t TlsMsg::ScanSectionFirst(std::string_view name, TBlock text, std::string_view format) {
  const TLsLine *line = Dico ? Dico->ScanBlock(name, text, true) : nullptr;
  if (!line) return 0;
  AddLine(line, CauseOf(format, Dico->GetLineText(*line, false)));
  return 1;
}

void TlsMsg::ScanSectionAll(std::string_view name, TBlock text, std::string_view format) {
  if (!Dico) return;
  Dico->ClearMatchCount(name);
  // Patterns are found from the start each time.
  const TLsSection *section = Dico->SectionByName(name);
  // Such a section would give the same line again and again, and the loop below would not end.
  const bool once = section && section->Kind == TSectionKind::Patterns;
  while (const TLsLine *line = Dico->ScanBlock(name, text, false)) {
    AddLine(line, CauseOf(format, Dico->GetLineText(*line, false)));
    if (once) break;
  }
}

// Hands back the condition, not the points, so callers can pass it on as their own result. The
// cause is built by the caller even when the condition is false.
bool TlsMsg::AddScoreIf(bool condition, int32_t score, std::string_view cause) {
  if (condition) SpamState.AddScore(score, cause);
  return condition;
}

int32_t TlsMsg::AddLine(const TLsLine *line, std::string_view cause) {
  return line ? SpamState.AddScore(line->Score, cause) : 0;
}

/// Lines "field=pattern". "*" asks all fields, an empty pattern (in a section of regular expressions "^$") wants the
/// field to be missing.
int32_t TlsMsg::MatchHeaderSection(std::string_view name, TBlockPart *part) {
  const TLsSection *section = Dico ? Dico->SectionByName(name) : nullptr;
  if (!section || (section->Kind != TSectionKind::Values && section->Kind != TSectionKind::Patterns)) return 0;
  const bool regex = section->Kind == TSectionKind::Patterns;
  const auto matches = [&](TBlock value, TBlock pattern) {
    return regex ? ExecRegex(value, pattern.View()) : BlockMatchPattern(value, pattern);
  };
  if (!part) part = &Mime;
  int32_t total = 0;
  for (const TLsLine &line : Dico->Lines(section)) {
    TBlock pattern = Dico->LineStringBlock(&line), field, value;
    // Cuts the line in two: "subject=abc" leaves "subject" in the field and "abc" in the pattern.
    BlockBeforeChar(pattern, field, '=');
    bool found = false;
    if (field.View() == "*") {
      for (TBlock text : part->Fields) {
        BlockAfterStr(text, ": ", false, value);
        // One fitting field is enough, so a line counts once however many fields fit.
        if ((found = matches(value, pattern))) break;
      }
    } else if (part->HeaderFieldIndex(field.View(), value) >= 0 && IsNotEmptyBlock(value)) {
      found = matches(value, pattern);
    } else {
      // Reached when the field is missing and also when it is there but empty.
      found = regex ? pattern.View() == "^$" : IsEmptyBlock(pattern);
    }
    if (found) total += line.Score;
  }
  return total;
}

bool TlsMsg::ScoreHeaderSection(std::string_view name, TBlockPart *part) {
  const int32_t total = MatchHeaderSection(name, part);
  // Scores of opposite sign can cancel out: lines with 5 and -5 leave 0, which adds nothing and
  // returns false.
  return AddScoreIf(total != 0, total, std::string(name) + " Header scoring");
}

bool TlsMsg::MatchContextFields(std::string_view name, bool silent) {
  if (!Dico) return false;
  bool matched = false;
  for (const TLsLine &line : Dico->Lines(name)) {
    TBlock pattern = Dico->LineStringBlock(&line), field;
    BlockBeforeChar(pattern, field, '=');
    if (IsEmptyBlock(pattern)) continue;
    for (size_t i = 0; i < std::size(MetaNames); ++i) {
      // Names and contents share an index, so both lists must keep the same order.
      if (!BlockCompareStr(field, MetaNames[i]) || !BlockMatchPattern(HtmlContext.Metas[i], pattern)) continue;
      // Silent only empties the cause; the points are added all the same.
      SpamState.AddScore(line.Score, silent ? std::string() : field.Str() + ":" + pattern.Str());
      matched = true;
      // Ends the search for this line, so it scores once at most.
      break;
    }
  }
  return matched;
}
