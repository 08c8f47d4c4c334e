/*
 * Answers one run's questions to a keyword database and keeps what matched in counts_, one slot
 * for each line of the database. A look-up turns the section's name into a pointer through
 * SectionByName, then goes the way of the section's kind: phrases through an index, wildcard
 * values by a scan, regular expressions through a compiled set, hashed values and digests by a
 * table or a binary search. ComparePattern, CompareString and CompareStringAll count their finds,
 * which GetSectionScore later adds up. Replacing the base resets both the counters and the
 * remembered sections.
 */
#include "engine/scoring/words/LsDico.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/words/RuleName.h"
#include "engine/scoring/words/WordSplit.h"
#include <algorithm>

namespace {

// The result is a view of the digest's 16 bytes, so the digest must outlive it.
TBlock DigestBlock(const TMD5Digest &digest) {
  return TBlock(reinterpret_cast<const char *>(digest.data()), sizeof digest);
}

} // namespace

/// Sections may name each other in a circle, or so often that a walk would never end.
class TLsDico::TSectionWalk {
public:
  /// False when the section must not be entered (again).
  bool Enter(const TLsSection *section) {
    // entered_ holds just the path from the outermost section to this one, so a section may come
    // up twice side by side but not inside itself. left_ counts attempts, refused ones too: the
    // 10,001st is turned down.
    if (--left_ < 0 || std::find(entered_.begin(), entered_.end(), section) != entered_.end()) return false;
    entered_.push_back(section);
    return true;
  }
  // Belongs to an Enter that gave true. After a refusal it would take a section off the path that
  // is still open.
  void Leave() { entered_.pop_back(); }

private:
  int left_ = 10'000;
  std::vector<const TLsSection *> entered_;
};

// The remembered sections point into the old base, so they go with it. The counters cover all
// lines of the new base because a line's Counter is its number in the whole database, not in its
// section.
void TLsDico::SetBase(TKeywordBase::TPointer base) {
  base_ = std::move(base);
  sections_.clear();
  counts_.assign(base_ ? base_->LineCount() : 0, {});
}

void TLsDico::LoadFromBlock(TBlock database) {
  // Emptying first matters when FromBlock throws: no base is left then, rather than the old one.
  Clear();
  SetBase(TKeywordBase::FromBlock(database));
}

void TLsDico::LoadFromFile(const std::string &path) {
  try {
    std::optional<std::string> bytes = ReadFileIfExists(path);
    // The file is read before anything is cleared, so a missing one leaves the present base and
    // its counts alone.
    if (!bytes) return;
    Clear();
    SetBase(TKeywordBase::FromBytes(std::move(*bytes)));
  } catch (const EFileError &) {
    Clear();
  } catch (const EKeywordBase &) {
    Clear();
  }
}

const TLsSection *TLsDico::SectionByName(std::string_view name) const {
  if (!base_) return nullptr;
  // An unknown name is remembered too, as null. The key is the spelling asked with: "Spam" and
  // "spam" become two entries for the same section. As this const method writes to the map, even
  // plain look-ups mustn't run in two threads on one dictionary.
  if (const auto known = sections_.find(name); known != sections_.end()) return known->second;
  const TLsSection *section = base_->FindSection(name);
  sections_.emplace(name, section);
  return section;
}

TBlock TLsDico::SectionNameBlock(const TLsSection *section) const {
  return base_ && section ? base_->String(section->Name, section->NameLength) : TBlock();
}

std::span<const TLsLine> TLsDico::Lines(const TLsSection *section) const {
  return base_ && section ? base_->Lines(*section) : std::span<const TLsLine>();
}

int32_t TLsDico::LineIndexInSection(std::string_view name, const TLsLine *line) const {
  const TLsSection *section = SectionByName(name);
  // A plain distance between pointers: the line must belong to this very section, or the number
  // means nothing.
  return section ? static_cast<int32_t>(line - Lines(section).data()) : -1;
}

TBlock TLsDico::LineStringBlock(const TLsLine *line) const {
  return base_ && line && line->IsRaw() ? base_->String(line->First, line->Length) : TBlock();
}

TBlock TLsDico::LineKey(const TLsLine *line) const {
  TBlock key, text = LineStringBlock(line);
  SplitRuleName(text, key);
  return key;
}

std::string TLsDico::GetLineText(const TLsLine &line, bool withScore) const {
  std::string text;
  if (!base_) return text;
  if (withScore) text = (line.MayRepeat() ? "<&" : "<") + std::to_string(line.Score) + ">";
  if (line.IsRaw()) return text += LineStringBlock(&line).View();
  const auto terms = base_->Terms(line);
  for (const TLsTerm &term : terms) {
    // Comparing addresses finds the first item of a table, which gets no separator. Every later
    // term brings its own sign: "buy|get" and "now", placed with "+", give "buy|get+now".
    if (&term != terms.data()) text += static_cast<char>(term.Placement);
    const auto groups = base_->Groups(term);
    for (const TLsGroup &group : groups) {
      if (&group != groups.data()) text += '|';
      const auto elements = base_->Elements(group);
      for (const TLsElement &element : elements) {
        if (&element != elements.data()) text += ' ';
        text += base_->String(element.Offset, element.Length).View();
      }
    }
  }
  return text;
}

void TLsDico::SectionToBlockList(std::string_view name, TBlockList &list) const {
  list.Clear();
  for (const TLsLine &line : Lines(name)) list.AddBlock(LineStringBlock(&line), false, true);
}

void TLsDico::ClearSectionMatchCount(const TLsSection *section) {
  TSectionWalk walk;
  ClearSections(section, walk);
}

void TLsDico::ClearSections(const TLsSection *section, TSectionWalk &walk) {
  if (!section || !walk.Enter(section)) return;
  for (const TLsLine &line : Lines(section)) {
    Counts(line) = {};
    if (section->Kind == TSectionKind::Sections) ClearSections(SectionByBlockName(LineStringBlock(&line)), walk);
  }
  walk.Leave();
}

void TLsDico::ClearSectionApproxCount(const TLsSection *section) {
  // Matches stays, so a later scoring counts these lines without the multiplier. Sections named by
  // the lines aren't followed here.
  for (const TLsLine &line : Lines(section)) Counts(line).ApproxMatches = 0;
}

int32_t TLsDico::GetSectionScore(std::string_view name, int32_t multiplier, std::vector<std::string> *details,
                                 std::string_view label) const {
  TSectionWalk walk;
  return ScoreSections(name, multiplier, details, label, walk);
}

int32_t TLsDico::ScoreSections(std::string_view name, int32_t multiplier, std::vector<std::string> *details,
                               std::string_view label, TSectionWalk &walk) const {
  const TLsSection *section = SectionByName(name);
  if (!section || !walk.Enter(section)) return 0;
  int32_t total = 0;
  for (const TLsLine &line : Lines(section)) {
    if (section->Kind == TSectionKind::Sections) {
      // Nested sections are scored without the label, so their details show "()" after their own
      // name.
      total += ScoreSections(LineStringBlock(&line).View(), multiplier, details, {}, walk);
      continue;
    }
    const TLineCounts &counts = GetLineCounts(line);
    if (counts.Matches == 0) continue;
    // One forgiven match brings the multiplier to all matches of the line: score 50, 2 matches, 1
    // of them approximate, and multiplier 3 give 2 * 50 * 3 = 300.
    const int32_t score = counts.Matches * line.Score * (counts.ApproxMatches > 0 ? multiplier : 1);
    if (details)
      details->push_back(std::string(name) + " (" + std::string(label) + ") : " + GetLineText(line, false) + "\t" +
                         std::to_string(score));
    total += score;
  }
  walk.Leave();
  return total;
}

// ---- texts ----

bool TLsDico::MayMatch(const TLsLine &line) const {
  // A line marked "&" may match again at 0, 1 and 2, and is done at 3; any other is done at 1.
  const uint16_t matches = GetLineCounts(line).Matches;
  return matches == 0 || (line.MayRepeat() && matches < 3);
}

const TLsLine *TLsDico::ScanBlock(std::string_view name, TBlock text, bool fresh) {
  const TLsSection *section = SectionByName(name);
  if (!section) return nullptr;
  switch (section->Kind) {
  case TSectionKind::Phrases: return ComparePattern(section, text, fresh);
  case TSectionKind::Values: return CompareString(section, text, fresh);
  // `fresh` plays no part here, since regular expressions are matched without counters.
  case TSectionKind::Patterns: return CompareRegex(section, text);
  default: return nullptr;
  }
}

const TLsLine *TLsDico::ComparePattern(const TLsSection *section, TBlock text, bool fresh) {
  if (!section || IsEmptyBlock(text)) return nullptr;
  TBlockList words;
  BlockToWords(text, words);
  ParseDashWords(words);
  // An empty text has returned before this, so it leaves earlier counts in place.
  if (fresh) ClearSectionMatchCount(section);
  const TPhraseIndex *lines = base_->Phrases(*section);
  std::vector<const TLsLine *> candidates;
  // Going word by word, a line that matches at an earlier word wins over one that stands higher in
  // the section. `lines` is null for a section of another kind, which ends the loop at once.
  for (int32_t i = 0; lines && i < words.Count(); ++i) {
    candidates.clear();
    // The index narrows the choice by how the word starts; MatchLine makes the real test and
    // counts the line.
    lines->ForEach(TWordStart(words[i]), [&](const TLsLine &line) { candidates.push_back(&line); });
    std::sort(candidates.begin(), candidates.end()); // the first line of the section counts
    for (const TLsLine *line : candidates)
      if (MatchLine(*line, words, i, {}, false)) return line;
  }
  return nullptr;
}

const TLsLine *TLsDico::CompareString(const TLsSection *section, TBlock text, bool fresh) {
  if (!section || IsEmptyBlock(text)) return nullptr;
  if (fresh) ClearSectionMatchCount(section);
  for (const TLsLine &line : Lines(section)) {
    if (GetLineCounts(line).Matches > 0 && !line.MayRepeat()) continue;
    TBlock pattern = LineStringBlock(&line);
    // Of "label|pattern" just the part after the bar is matched: "Bank|*loan*" tests "*loan*".
    if (const int32_t bar = BlockChrPos(pattern, '|'); bar >= 0) OffsetBlock(pattern, bar + 1);
    if (IsEmptyBlock(pattern) || !BlockMatchPattern(text, pattern)) continue;
    Count(line, false);
    return &line;
  }
  return nullptr;
}

bool TLsDico::CompareStringAll(std::string_view name, TBlock text, bool fresh) {
  const TLsSection *section = SectionByName(name);
  if (!section || section->Kind != TSectionKind::Values || IsEmptyBlock(text)) return false;
  if (fresh) ClearSectionMatchCount(section);
  bool found = false;
  for (const TLsLine &line : Lines(section)) {
    // Right after clearing no line has a count, so this matters only when a pass goes on from
    // earlier ones.
    if (!fresh && !line.MayRepeat() && GetLineCounts(line).Matches > 0) continue;
    // The whole line is the pattern here; no label is split off as in CompareString.
    if (!BlockMatchPattern(text, LineStringBlock(&line))) continue;
    Count(line, false);
    found = true;
  }
  return found;
}

/// The first line whose expression matches.
const TLsLine *TLsDico::FindPattern(const TLsSection *section, TSectionKind kind, TBlock text) const {
  if (!section || section->Kind != kind || IsEmptyBlock(text)) return nullptr;
  // The first use compiles the section's expressions, so ERegExpr can come out of a look-up.
  const TRegexSet &patterns = base_->Patterns(*section);
  const TLsLine *line = nullptr;
  // The set offers the numbers worth trying, and ExecRegex decides. A number is also the line's
  // place in its section, so both must keep the same order.
  patterns.ForEachPossible(text, [&](size_t number) {
    if (ExecRegex(text, patterns[number])) line = &Lines(section)[number];
    return line != nullptr;
  });
  return line;
}

const TLsLine *TLsDico::CompareRegex(const TLsSection *section, TBlock text) const {
  return FindPattern(section, TSectionKind::Patterns, text);
}

const TLsLine *TLsDico::CompareNamedRegex(const TLsSection *section, TBlock text) const {
  return FindPattern(section, TSectionKind::NamedPatterns, text);
}

const TLsLine *TLsDico::MatchFirstPattern(const TLsSection *section, TBlock text) const {
  if (!section || section->Kind != TSectionKind::Values || IsEmptyBlock(text)) return nullptr;
  for (const TLsLine &line : Lines(section))
    if (BlockMatchPattern(text, LineStringBlock(&line))) return &line;
  return nullptr;
}

bool TLsDico::MatchFirstNamedLine(std::string_view name, TBlock text, TBlock &key) const {
  const TLsLine *line = CompareNamedRegex(SectionByName(name), text);
  // Written even without a match, so that nothing of the caller's old key remains.
  key = LineKey(line);
  return line != nullptr;
}

bool TLsDico::MatchFirstNamedPattern(std::string_view name, TBlock text, TBlock &key) const {
  const TLsSection *section = SectionByName(name);
  key = TBlock();
  if (!section || section->Kind != TSectionKind::Values || IsEmptyBlock(text)) return false;
  TBlock found, pattern;
  for (const TLsLine &line : Lines(section)) {
    // A line can have a key and still not match, so the key waits in `found` and the caller's
    // stays empty until one does.
    if (!SplitNamedLine(LineStringBlock(&line), found, pattern) || !BlockMatchPattern(text, pattern)) continue;
    key = found;
    return true;
  }
  return false;
}

std::string TLsDico::ReplaceRegexMacro(std::string_view name, TBlock text, std::string_view prefix,
                                       std::string_view suffix) const {
  std::string result = text.Str();
  const TLsSection *section = SectionByName(name);
  if (!section || section->Kind != TSectionKind::NamedPatterns || IsEmptyBlock(text)) return result;
  TBlock key, pattern;
  for (const TLsLine &line : Lines(section)) {
    if (!SplitNamedLine(LineStringBlock(&line), key, pattern)) continue;
    // With "[" and "]" around the key, the line "num:\d+" turns "call 555" into "call [num]". Each
    // line works on what the ones before it left, so their order matters, and a later pattern may
    // match text put in by an earlier one.
    const std::string replacement = std::string(prefix) + key.Str() + std::string(suffix);
    result = NewRegex(pattern.View()).Replace(result, replacement);
  }
  // When the replacements leave nothing at all, the original text is given back.
  return result.empty() ? text.Str() : result;
}

// ---- single values ----

bool TLsDico::FindInSection(const TLsSection *section, TBlock value, const TLsLine *&line) {
  line = nullptr;
  if (!base_ || !section || IsEmptyBlock(value)) return false;
  if (section->Flags == TLsSection::Hashed) return (line = FindHashed(*section, value)) != nullptr;
  switch (section->Kind) {
  // Clears the section's counters, so that a value found before is found again. Counts still to be
  // scored must be used before this call.
  case TSectionKind::Values: line = CompareString(section, value, true); break;
  case TSectionKind::NamedPatterns: line = CompareNamedRegex(section, value); break;
  case TSectionKind::Patterns: line = CompareRegex(section, value); break;
  // A hit here returns true with `line` null, so callers must go by the result.
  case TSectionKind::DigestArray: return HasDigest(*section, BlockToMD5Digest(value));
  default: break;
  }
  return line != nullptr;
}

bool TLsDico::HasDigest(const TLsSection &section, const TMD5Digest &digest) const {
  const TBlock digests = base_->Digests(section);
  // Relies on the digests lying in ascending order, 16 bytes each.
  return BlockBinarySearch(digest.data(), digests.Ptr, section.LineCount, sizeof digest);
}

/// The section when its lines are found through a hash table.
const TLsSection *TLsDico::HashedSection(std::string_view name) const {
  const TLsSection *section = SectionByName(name);
  return section && (section->Flags & TLsSection::Hashed) ? section : nullptr;
}

const TLsLine *TLsDico::FindHashed(const TLsSection &section, TBlock value) const {
  if (IsEmptyBlock(value)) return nullptr;
  // The table of a digest section is keyed by raw digests, so the value is hashed first; elsewhere
  // its text is the key.
  if (section.Kind != TSectionKind::Digests) return base_->FindLine(section, value);
  const TMD5Digest digest = BlockToMD5Digest(value);
  return base_->FindLine(section, DigestBlock(digest));
}

const TLsLine *TLsDico::HashFind(std::string_view name, TBlock value) const {
  const TLsSection *section = HashedSection(name);
  return section ? FindHashed(*section, value) : nullptr;
}

const TLsLine *TLsDico::HashFindList(std::string_view name, const TBlockList &values, int32_t count,
                                     bool afterAt) const {
  const TLsSection *section = HashedSection(name);
  if (!section) return nullptr;
  // The order of the values decides, not that of the lines. A count beyond the list is cut to its
  // length; 0 or less finds nothing.
  for (int32_t i = 0; i < std::min(count, values.Count()); ++i) {
    TBlock value = values[i];
    // "name@host" is looked up as "host". For a digest section the value stays whole, since a
    // digest of a part would differ.
    if (afterAt && section->Kind != TSectionKind::Digests) BlockAfterLastChar(value, '@', false, value);
    if (const TLsLine *line = FindHashed(*section, value)) return line;
  }
  return nullptr;
}

const TLsLine *TLsDico::HashFindDigest(std::string_view name, const TMD5Digest &digest) const {
  const TLsSection *section = HashedSection(name);
  // Other hashed sections are keyed by text, where a raw digest has no meaning.
  return section && section->Kind == TSectionKind::Digests ? base_->FindLine(*section, DigestBlock(digest)) : nullptr;
}

bool TLsDico::DigestSearch(std::string_view name, const TMD5Digest &digest) const {
  const TLsSection *section = SectionByName(name);
  // Tells just whether the digest is there; HashFindDigest serves the sections whose digests have
  // lines with scores.
  return section && section->Kind == TSectionKind::DigestArray && HasDigest(*section, digest);
}
