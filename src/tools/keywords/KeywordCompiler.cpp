/*
 * Compiles keyword sources into the bytes of a keyword database. All sources are added first:
 * AddSource splits them into lines, and headers open sections that are shared by name across
 * sources. Compile then checks the names between sections, writes them all, and reads the result
 * back to check the rules. `place_` tells where the work is, for messages, and a single entry in
 * `errors_` makes the result empty, so one run can report many mistakes.
 */
#include "tools/keywords/KeywordCompiler.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/blocks/Md5.h"
#include "engine/hashing/HashTab.h"
#include "engine/regex/RegExpr.h"
#include "engine/scoring/words/RuleExpression.h"
#include "engine/scoring/words/RuleName.h"
#include "shared/Charsets.h"
#include "tools/keywords/KeywordWriter.h"
#include <algorithm>
#include <charconv>

namespace {

constexpr std::string_view SectionMark = "===";

constexpr std::pair<std::string_view, TSectionKind> KindNames[] = {
    {"phrases", TSectionKind::Phrases},
    {"values", TSectionKind::Values},
    {"rules", TSectionKind::Rules},
    {"named-patterns", TSectionKind::NamedPatterns},
    {"patterns", TSectionKind::Patterns},
    {"digests", TSectionKind::Digests},
    {"digest-array", TSectionKind::DigestArray},
    {"sections", TSectionKind::Sections},
};

/// What the words of a phrase may hold.
constexpr std::pair<std::string_view, uint16_t> OptionNames[] = {
    {"look-alikes", koLookAlike},   // "cas1no"
    {"swapped", koSwap},            // "csaino"
    {"extra", koExtraByte},         // "casxino"
    {"missing", koMissingByte},     // "casno"
    {"doubled", koDoubledLetter},   // "casinno"
    {"last-letter", koFinalLetter}, // "casinox"
    {"plural", koFinalS},           // "casinos"
    {"accents", koReportAccent},    // "cas\u00EDno" counts as written otherwise
    {"cut", koNextWord},            // "cas ino"
};

std::string_view Trimmed(std::string_view text) {
  TBlock block(text);
  return BlockTrim(block).View();
}

std::string Lower(std::string_view text) {
  std::string lower;
  StrToLower(text, lower);
  return lower;
}

template <class TTable> const auto *FindName(const TTable &table, std::string_view name) {
  const auto row =
      std::find_if(std::begin(table), std::end(table), [&](const auto &known) { return known.first == name; });
  return row == std::end(table) ? nullptr : &row->second;
}

/// "<50>" or "<&50>" at the start of the text.
void CutScore(std::string_view &text, int32_t &score, uint16_t &flags) {
  // "<&50>casino" gives the score 50, sets Repeats and leaves "casino". Anything that doesn't fit,
  // such as "<b>", "<50" or a number beyond 32 bits, stays in the text as it is, and the score
  // isn't touched.
  if (!text.starts_with('<')) return;
  const bool repeats = text.substr(1).starts_with('&');
  const char *start = text.data() + (repeats ? 2 : 1), *end = text.data() + text.size();
  int32_t number = 0;
  const auto [rest, error] = std::from_chars(start, end, number);
  if (error != std::errc() || rest == end || *rest != '>') return;
  score = number;
  if (repeats) flags |= TLsLine::Repeats;
  text.remove_prefix(static_cast<size_t>(rest + 1 - text.data()));
}

void CheckPattern(TBlock pattern) {
  try {
    // Only the error matters here, the compiled pattern is dropped. As EKeywordLine it reaches the
    // handler in Compile, which adds the place of the line.
    TRegExpr::Compile(pattern.View());
  } catch (const ERegExpr &error) {
    throw EKeywordLine(error.what());
  }
}

/// What a reader would find nothing with.
void CheckRawLine(TSectionKind kind, TBlock text) {
  TBlock key, value;
  const bool named = kind == TSectionKind::Rules || kind == TSectionKind::NamedPatterns;
  // The value of a rule isn't looked at yet; CheckRules does that once all sections exist.
  if (named && !SplitNamedLine(text, key, value)) throw EKeywordLine("\"name:\" is missing, or what follows it");
  if (kind == TSectionKind::NamedPatterns) CheckPattern(value);
  if (kind == TSectionKind::Patterns) CheckPattern(text);
}

std::string DigestOf(std::string_view value) {
  const TMD5Digest digest = MD5String(value);
  // These are the 16 raw bytes, not hex digits. They may hold zeros, hence the explicit length.
  return {reinterpret_cast<const char *>(digest.data()), digest.size()};
}

} // namespace

void TKeywordCompiler::AddSource(const std::string &name, std::string_view text) {
  // Lines at the start of a source must not slip into the last section of the source before it.
  section_ = nullptr;
  int number = 0;
  for (size_t at = 0; at < text.size();) {
    // The last line may lack its line break; `at` then lands beyond the end and the loop stops.
    const size_t end = std::min(text.find('\n', at), text.size());
    const std::string_view line = Trimmed(text.substr(at, end - at));
    at = end + 1;
    // Empty lines and comments are counted too, so the number is that in the file.
    place_ = name + ":" + std::to_string(++number);
    if (line.empty() || line.starts_with(';')) continue;
    if (line.starts_with(SectionMark)) OpenSection(line.substr(SectionMark.size()));
    else if (section_) AddLine(line);
    else Refuse("a line before the first section");
  }
}

void TKeywordCompiler::OpenSection(std::string_view header) {
  const size_t colon = std::min(header.find(':'), header.size());
  const std::string name(Trimmed(header.substr(0, colon)));
  TSourceSection section{name, {}, false, 0, {}};
  // Without a colon the start is held at the end of the header, where substr gives an empty text;
  // beyond it substr would throw. ReadKind then refuses the header for its missing kind.
  ReadKind(section, header.substr(std::min(colon + 1, header.size())));
  TSourceSection *&known = byName_[Lower(name)];
  if (!known) {
    // `byName_` and `section_` keep addresses of these elements, so growing `sections_` must not
    // move them.
    known = &sections_.emplace_back(section);
  } else if (known->Kind != section.Kind || known->Hashed != section.Hashed) {
    Refuse("the section " + name + " has another kind elsewhere");
  }
  // A refused header still opens its section, so the lines below it are checked as well.
  section_ = known;
  // Options belong to a header, not to the whole section: when a section is opened again they are
  // replaced, while earlier lines keep the flags that AddLine copied.
  section_->Options = section.Options;
}

void TKeywordCompiler::ReadKind(TSourceSection &section, std::string_view words) {
  TBlock rest(words), word;
  BlockFirstWhiteSpace(rest, word);
  const TSectionKind *kind = FindName(KindNames, word.View());
  const auto isPlain = [](char c) { return c > ' ' && c < 0x7F; };
  // A name must be printable ASCII without blanks. Such names are the same bytes in UTF-8 and
  // Windows-1252, so Find can match them with the encoded lines.
  const bool named = !section.Name.empty() && std::all_of(section.Name.begin(), section.Name.end(), isPlain);
  if (!named || !kind) return Refuse("a section begins with \"=== Name: kind\"");
  section.Kind = *kind;
  // Digests are hashed without asking; values are only with the word "hashed".
  section.Hashed = *kind == TSectionKind::Digests;
  for (BlockFirstWhiteSpace(rest, word); IsNotEmptyBlock(word); BlockFirstWhiteSpace(rest, word)) {
    const uint16_t *option = FindName(OptionNames, word.View());
    if (*kind == TSectionKind::Values && word.View() == "hashed") section.Hashed = true;
    else if (*kind == TSectionKind::Phrases && option) section.Options |= *option;
    else Refuse("unknown option " + word.Str());
  }
}

void TKeywordCompiler::AddLine(std::string_view text) {
  TSourceLine line;
  line.Place = place_;
  if (section_->Kind == TSectionKind::Phrases) line.Flags = section_->Options;
  // Comes after the flags of the section were set, as it may add Repeats to them.
  CutScore(text, line.Score, line.Flags);
  bool lost = !IsValidUtf8(text);
  if (!lost) line.Text = EncodeText(Trimmed(text), WindowsCodePage, &lost);
  if (lost) return Refuse("a character that Windows-1252 doesn't have");
  // True for a line like "<50>", which has lost all its text to the score.
  if (line.Text.empty()) return Refuse("nothing follows the score");
  section_->Lines.push_back(std::move(line));
}

const TKeywordCompiler::TSourceSection *TKeywordCompiler::Find(std::string_view name) const {
  const auto found = byName_.find(Lower(name));
  return found == byName_.end() ? nullptr : found->second;
}

// Follows the names depth first. `around` holds just the path to this section, which is why each
// call takes its entry off again: when A names B and C, and both name D, that is no circle, but A
// to B to A is.
bool TKeywordCompiler::NamesItself(const TSourceSection &section, std::vector<const TSourceSection *> &around) const {
  if (std::find(around.begin(), around.end(), &section) != around.end()) return true;
  if (section.Kind != TSectionKind::Sections) return false;
  around.push_back(&section);
  const bool circle = std::any_of(section.Lines.begin(), section.Lines.end(), [&](const TSourceLine &line) {
    const TSourceSection *named = Find(line.Text);
    // Unknown names end the path here; CheckNames reports them.
    return named && NamesItself(*named, around);
  });
  around.pop_back();
  return circle;
}

void TKeywordCompiler::CheckNames() {
  for (const TSourceSection &section : sections_) {
    if (section.Kind != TSectionKind::Sections) continue;
    for (const TSourceLine &line : section.Lines) {
      // All sources are read by now, so `place_` has to be set back to the line in question.
      place_ = line.Place;
      if (!Find(line.Text)) Refuse("there is no section " + line.Text);
    }
    std::vector<const TSourceSection *> around;
    if (NamesItself(section, around)) Refuse("the section " + section.Name + " leads back to itself");
  }
}

std::string TKeywordCompiler::Compile() {
  CheckNames();
  TKeywordWriter writer;
  for (const TSourceSection &section : sections_) {
    writer.AddSection(section.Name, section.Kind, section.Hashed ? TLsSection::Hashed : 0);
    // Digests depend on the case of a letter, so "Casino" and "casino" are two entries there;
    // elsewhere they count as one. The table is used only for hashed sections, where a second
    // entry is refused.
    THashTab values(section.Kind == TSectionKind::Digests ? THashTab::ExactKeys : THashTab::AsciiLowerKeys);
    std::vector<std::string> digests;
    // The try stands inside the loop, so a bad line is noted and the next ones are still checked.
    for (const TSourceLine &line : section.Lines) try {
        if (section.Hashed && !values.Insert(line.Text, 0)) throw EKeywordLine("the section holds this already");
        switch (section.Kind) {
        case TSectionKind::Phrases: writer.AddPhrase(line.Text, line.Score, line.Flags); break;
        case TSectionKind::Digests: writer.AddRawLine(DigestOf(line.Text), line.Score, line.Flags); break;
        case TSectionKind::DigestArray: digests.push_back(DigestOf(line.Text)); break;
        default: CheckRawLine(section.Kind, line.Text); writer.AddRawLine(line.Text, line.Score, line.Flags);
        }
      } catch (const EKeywordLine &error) {
        errors_.push_back(line.Place + ": " + error.what());
      }
    if (section.Kind != TSectionKind::DigestArray) continue;
    // The array is one block in rising byte order, 16 bytes for each digest: three lines give 48.
    std::sort(digests.begin(), digests.end());
    std::string all;
    for (const std::string &digest : digests) all += digest;
    writer.SetDigestArray(all);
  }
  // Rules are checked only against a database without errors, as a section with lines left out
  // would be no sound base for them.
  if (!errors_.empty()) return {};
  std::string database = writer.Database();
  CheckRules(database);
  return errors_.empty() ? database : std::string();
}

/// Rules name sections, so this takes the whole database.
void TKeywordCompiler::CheckRules(const std::string &database) {
  // Reads back the very bytes that were written, so the names in rules are looked up in the
  // finished database.
  const TKeywordBase::TPointer base = TKeywordBase::FromBytes(database);
  for (const TSourceSection &section : sections_) {
    if (section.Kind != TSectionKind::Rules) continue;
    for (const TSourceLine &line : section.Lines) try {
        if (!TRuleExpression::Parse(line.Text, base.get()).IsWhole) throw ERuleError("parentheses or signs are wrong");
      } catch (const std::runtime_error &error) {
        errors_.push_back(line.Place + ": " + error.what());
      }
  }
}
