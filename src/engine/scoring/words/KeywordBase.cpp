/*
 * Opens a keyword database as one block of bytes and answers lookups by pointing into it. The
 * constructor first checks the tables and the ranges between them, then leaves out lines that
 * don't compile if it owns the bytes, and builds an index per section. The accessors add no range
 * checks of their own, because they rely on that first pass. Regular expressions and the rule book
 * wait for their first use, each behind a once flag, so threads can share one object.
 */
#include "engine/scoring/words/KeywordBase.h"
#include "engine/regex/RegExpr.h"
#include "engine/scoring/words/RuleBook.h"
#include "engine/scoring/words/RuleName.h"
#include <algorithm>
#include <cstring>

namespace {

constexpr uint32_t DigestSize = sizeof(TMD5Digest);

/// Every index and every string of a database lies inside it.
class TChecker {
public:
  explicit TChecker(TBlock database) : database_(database) {}

  // The header comes first, since Table reads offsets and counts from it. After that each kind of
  // record is checked against the table it points into, from sections down to strings.
  void Check() {
    CheckHeader();
    for (const TLsSection &section : Table<TLsSection>(header_.Sections)) CheckSection(section);
    const auto lines = Table<TLsLine>(header_.Lines);
    for (size_t i = 0; i < lines.size(); ++i) CheckLine(lines[i], i);
    for (const TLsTerm &term : Table<TLsTerm>(header_.Terms))
      Require(Fits(term.FirstGroup, term.GroupCount, header_.Groups), "a term");
    for (const TLsGroup &group : Table<TLsGroup>(header_.Groups))
      Require(Fits(group.FirstElement, group.ElementCount, header_.Elements), "a group");
    for (const TLsElement &element : Table<TLsElement>(header_.Elements))
      Require(Fits(element.Offset, element.Length, header_.Strings), "a word");
  }

private:
  static void Require(bool good, const char *what) {
    if (!good) throw EKeywordBase(std::string("Damaged keyword database: ") + what);
  }

  // The sum has 64 bits, so 4294967295 + 1 stays above the table's count and doesn't wrap to 0. An
  // empty range may start right at the end of the table.
  static bool Fits(uint64_t first, uint64_t count, const TLsTable &table) { return first + count <= table.Count; }

  template <class TRecord> std::span<const TRecord> Table(const TLsTable &table) const {
    return {reinterpret_cast<const TRecord *>(database_.Ptr + table.Offset), table.Count};
  }

  void CheckHeader() {
    Require(database_.Len >= static_cast<int32_t>(sizeof header_), "too short");
    std::memcpy(&header_, database_.Ptr, sizeof header_);
    Require(std::equal(std::begin(KeywordMagic), std::end(KeywordMagic), header_.Magic), "no such file type");
    Require(header_.HeaderSize == sizeof header_, "header");
    Require(header_.Size == static_cast<uint32_t>(database_.Len), "size");
    // `end` is where the next table must begin. The tables stand in this order without gaps or
    // overlap: two sections put the lines at the header size plus 2 * sizeof(TLsSection), and the
    // strings must end with the file.
    uint64_t end = sizeof header_;
    CheckTable(header_.Sections, sizeof(TLsSection), end);
    CheckTable(header_.Lines, sizeof(TLsLine), end);
    CheckTable(header_.Terms, sizeof(TLsTerm), end);
    CheckTable(header_.Groups, sizeof(TLsGroup), end);
    CheckTable(header_.Elements, sizeof(TLsElement), end);
    CheckTable(header_.Strings, 1, end);
    Require(end == header_.Size, "end of the strings");
  }

  void CheckTable(const TLsTable &table, uint64_t recordSize, uint64_t &end) const {
    Require(table.Offset == end, "place of a table");
    end += table.Count * recordSize;
    Require(end <= header_.Size, "size of a table");
  }

  void CheckSection(const TLsSection &section) {
    Require(section.NameLength == DigestSize && Fits(section.Name, DigestSize, header_.Strings), "name of a section");
    // A negative count has to be refused before the cast below, which would turn -1 into a huge
    // unsigned number.
    Require(section.LineCount >= 0, "length of a section");
    const auto count = static_cast<uint64_t>(section.LineCount);
    // Here FirstLine is an offset into the strings, not a line number, and the digests lie there
    // in a row: 3 of them take 3 * 16 = 48 bytes.
    if (section.Kind == TSectionKind::DigestArray) {
      Require(Fits(section.FirstLine, count * DigestSize, header_.Strings), "digests of a section");
      return;
    }
    Require(Fits(section.FirstLine, count, header_.Lines), "lines of a section");
    // Each line belongs to one section. Otherwise a small file could ask for endless indexes, and what is left out of one
    // section would change another.
    linesInSections_.resize(header_.Lines.Count);
    const auto begin = linesInSections_.begin() + section.FirstLine, end = begin + section.LineCount;
    Require(std::find(begin, end, true) == end, "lines of the sections");
    std::fill(begin, end, true);
  }

  void CheckLine(const TLsLine &line, size_t index) const {
    Require(Fits(line.First, line.Length, line.IsRaw() ? header_.Strings : header_.Terms), "a line");
    // HashLines stores this counter and FindLine uses it as an index into the whole line table, so
    // a wrong one could lead outside the table.
    Require(line.Counter == index, "counter of a line");
  }

  TBlock database_;
  TLsHeader header_{};
  std::vector<bool> linesInSections_;
};

/// What is wrong with the pattern of a line, or nothing.
std::string PatternProblem(TSectionKind kind, TBlock line) {
  if (kind != TSectionKind::Patterns && kind != TSectionKind::NamedPatterns) return {};
  TBlock key, pattern = line;
  if (kind == TSectionKind::NamedPatterns && !SplitNamedLine(line, key, pattern)) return "no key or no pattern";
  try {
    TRegExpr::Compile(pattern.View());
    return {};
  } catch (const ERegExpr &error) {
    return error.what();
  }
}

std::string RuleProblem(TSectionKind kind, TBlock line, const TKeywordBase &base) {
  if (kind != TSectionKind::Rules) return {};
  try {
    TRuleExpression::Parse(line, &base);
    return {};
  } catch (const std::runtime_error &error) { // ERuleError, ERegExpr
    return error.what();
  }
}

} // namespace

// Destroying rules_ needs the complete type TRuleBook, which is known here through its include.
TKeywordBase::~TKeywordBase() = default;

TKeywordBase::TKeywordBase(std::string bytes, TBlock database) : bytes_(std::move(bytes)), database_(database) {
  // An empty block means that the bytes are owned, and database_ becomes a view of bytes_, which
  // must then stay in place. If those are empty too, CheckHeader throws. The check has to come
  // before LeaveOutBadLines, which writes through the offsets. A borrowed block isn't changed, so
  // its bad lines stay.
  const bool owned = IsEmptyBlock(database_);
  if (owned) database_ = bytes_;
  TChecker(database_).Check();
  if (owned) LeaveOutBadLines(PatternProblem);
  BuildIndexes();
  // Rules name sections, which can be found now.
  if (owned) LeaveOutBadLines([this](TSectionKind kind, TBlock line) { return RuleProblem(kind, line, *this); });
}

TKeywordBase::TPointer TKeywordBase::FromBlock(TBlock database) {
  if (IsEmptyBlock(database)) throw EKeywordBase("No keyword database");
  // Its numbers are read where they lie.
  if (reinterpret_cast<uintptr_t>(database.Ptr) % alignof(TLsHeader) != 0) return FromBytes(database.Str());
  return TPointer(new TKeywordBase({}, database));
}

TKeywordBase::TPointer TKeywordBase::FromBytes(std::string bytes) {
  return TPointer(new TKeywordBase(std::move(bytes), {}));
}

/// A line that is left out gives its place to the next one, since the lines of a section stand in a row.
template <class TFindProblem> void TKeywordBase::LeaveOutBadLines(TFindProblem findProblem) {
  auto *sections = reinterpret_cast<TLsSection *>(bytes_.data() + Header().Sections.Offset);
  auto *lines = reinterpret_cast<TLsLine *>(bytes_.data() + Header().Lines.Offset);
  for (uint32_t i = 0; i < Header().Sections.Count; ++i) {
    TLsSection &section = sections[i];
    const bool hasCode = section.Kind == TSectionKind::Patterns || section.Kind == TSectionKind::NamedPatterns ||
                         section.Kind == TSectionKind::Rules;
    if (!hasCode) continue;
    TLsLine *kept = lines + section.FirstLine;
    // `end` keeps the old count while `kept` falls behind. If the second of 5 lines is bad, the
    // last three move up by one and LineCount becomes 4. Other sections stay untouched, because
    // CheckSection allowed no shared lines.
    for (const TLsLine *line = kept, *end = kept + section.LineCount; line < end; ++line) {
      const TBlock text = line->IsRaw() ? String(line->First, line->Length) : TBlock();
      const std::string problem = findProblem(section.Kind, text);
      if (problem.empty()) *kept++ = *line;
      else leftOut_.push_back("section " + std::to_string(i + 1) + ", \"" + text.Str() + "\": " + problem);
    }
    section.LineCount = static_cast<int32_t>(kept - (lines + section.FirstLine));
  }
}

void TKeywordBase::BuildIndexes() {
  const auto sections = Sections();
  names_.SetCapacity(static_cast<int32_t>(sections.size()));
  for (const TLsSection &section : sections) {
    // hashes_ hasn't grown for this section yet, so its size is the section's index. The vectors
    // below get an entry for each section, null where there is nothing, to keep their positions
    // equal.
    names_.Insert(String(section.Name, section.NameLength), static_cast<uint32_t>(hashes_.size()));
    hashes_.push_back(section.Flags & TLsSection::Hashed ? HashLines(section) : nullptr);
    phrases_.push_back(section.Kind == TSectionKind::Phrases ? IndexPhrases(section) : nullptr);
    const bool hasPatterns = section.Kind == TSectionKind::Patterns || section.Kind == TSectionKind::NamedPatterns;
    // This only makes the holder; Patterns fills it later. It is held by pointer because a once
    // flag can't be moved when the vector grows.
    patterns_.push_back(hasPatterns ? std::make_unique<TPatterns>() : nullptr);
  }
}

std::unique_ptr<THashTab> TKeywordBase::HashLines(const TLsSection &section) const {
  const bool digests = section.Kind == TSectionKind::Digests;
  // Digests are raw bytes, and lowering those that happen to look like capital letters would make
  // different digests equal.
  auto table = std::make_unique<THashTab>(digests ? THashTab::ExactKeys : THashTab::AsciiLowerKeys);
  const auto lines = Lines(section);
  table->SetCapacity(static_cast<int32_t>(lines.size()));
  for (const TLsLine &line : lines)
    if (line.IsRaw()) table->Insert(String(line.First, line.Length), line.Counter);
  return table;
}

std::unique_ptr<TPhraseIndex> TKeywordBase::IndexPhrases(const TLsSection &section) const {
  auto index = std::make_unique<TPhraseIndex>();
  std::vector<TPhraseIndex::TKeyword> keywords;
  for (const TLsLine &line : Lines(section)) {
    keywords.clear();
    const auto terms = Terms(line);
    for (const TLsGroup &group : terms.empty() ? std::span<const TLsGroup>() : Groups(terms.front())) {
      const auto elements = Elements(group);
      const TBlock word = elements.empty() ? TBlock() : String(elements.front().Offset, elements.front().Length);
      // An optional word leaves its place to the next one, and "@" tests any.
      const bool anyWord = IsEmptyBlock(word) || word.View().ends_with('?') || word.Ptr[0] == '@';
      if (anyWord) {
        keywords.clear();
        break;
      }
      keywords.push_back({word, line.Options()});
    }
    // A raw line, or one with a word that may be anything, is still added, but with no keywords.
    // Finish comes after the last line.
    index->Add(line, keywords);
  }
  index->Finish();
  return index;
}

std::span<const TLsLine> TKeywordBase::Lines(const TLsSection &section) const {
  // FirstLine of such a section counts bytes in the strings, so taking it as a line number would
  // give unrelated lines.
  if (section.Kind == TSectionKind::DigestArray) return {};
  return Table<TLsLine>(Header().Lines).subspan(section.FirstLine, static_cast<size_t>(section.LineCount));
}

std::span<const TLsTerm> TKeywordBase::Terms(const TLsLine &line) const {
  if (line.IsRaw()) return {};
  return Table<TLsTerm>(Header().Terms).subspan(line.First, line.Length);
}

std::span<const TLsGroup> TKeywordBase::Groups(const TLsTerm &term) const {
  return Table<TLsGroup>(Header().Groups).subspan(term.FirstGroup, term.GroupCount);
}

std::span<const TLsElement> TKeywordBase::Elements(const TLsGroup &group) const {
  return Table<TLsElement>(Header().Elements).subspan(group.FirstElement, group.ElementCount);
}

TBlock TKeywordBase::String(uint32_t offset, uint32_t length) const {
  return TBlock(database_.Ptr + Header().Strings.Offset + offset, static_cast<int32_t>(length));
}

// Names are lowered before hashing, so a lookup ignores case, and the database must hold digests
// of lowered names.
TMD5Digest TKeywordBase::NameDigest(TBlock name) {
  std::string lower;
  StrToLower(name.View(), lower);
  return MD5String(lower);
}

const TLsSection *TKeywordBase::FindSection(TBlock name) const {
  return IsEmptyBlock(name) ? nullptr : FindSection(NameDigest(name));
}

const TLsSection *TKeywordBase::FindSection(const TMD5Digest &name) const {
  uint32_t index = 0;
  const TBlock key(reinterpret_cast<const char *>(name.data()), DigestSize);
  return names_.Find(key, index) < 0 ? nullptr : &Sections()[index];
}

const TPhraseIndex *TKeywordBase::Phrases(const TLsSection &section) const { return phrases_[IndexOf(section)].get(); }

const TRegexSet &TKeywordBase::Patterns(const TLsSection &section) const {
  TPatterns &patterns = *patterns_[IndexOf(section)];
  // Call this for the two pattern kinds only, since other sections have a null holder. One thread
  // compiles while others wait. If Compile throws, the flag stays unset and the next call tries
  // again.
  std::call_once(patterns.Compiled, [&] {
    std::vector<TRegExpr::TProgram> programs;
    for (const TLsLine &line : Lines(section)) {
      TBlock key, pattern = line.IsRaw() ? String(line.First, line.Length) : TBlock();
      const bool named = section.Kind == TSectionKind::NamedPatterns;
      // A line that can't be split still adds a program, so that the position of a program stays
      // that of its line.
      if (named && !SplitNamedLine(pattern, key, pattern)) pattern = {};
      programs.push_back(TRegExpr::Compile(pattern.View()));
    }
    patterns.Set = std::make_unique<const TRegexSet>(std::move(programs));
  });
  return *patterns.Set;
}

const TRuleBook &TKeywordBase::Rules() const {
  std::call_once(rulesParsed_, [this] { rules_ = std::make_unique<const TRuleBook>(*this); });
  return *rules_;
}

// Gives null both for a section without the Hashed flag and for a value that isn't there. The
// number found counts from the start of the whole line table, not from the section's first line.
const TLsLine *TKeywordBase::FindLine(const TLsSection &section, TBlock value) const {
  const THashTab *table = hashes_[IndexOf(section)].get();
  uint32_t line = 0;
  return table && table->Find(value, line) >= 0 ? &Table<TLsLine>(Header().Lines)[line] : nullptr;
}
