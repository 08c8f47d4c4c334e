/*
 * Collects the records of a keyword database in flat tables and joins them behind a header at the
 * end. Records point to their children by the index of the first and a count, which works because
 * children are only ever appended; all text lies in one pool of bytes. A section must be opened
 * before its lines, since each new line is counted for the section opened last. A phrase is cut
 * into terms, each with groups as its choices, each group with one element for each word.
 */
#include "tools/keywords/KeywordWriter.h"
#include "engine/scoring/words/LsDico.h"
#include <algorithm>

namespace {

template <class TRecord> void AppendTable(std::string &database, TLsTable &table, const std::vector<TRecord> &records) {
  // Taken before the records are appended, so the place is that of the first one, counted from the
  // start of the database.
  table = {static_cast<uint32_t>(records.size()), static_cast<uint32_t>(database.size())};
  database.append(reinterpret_cast<const char *>(records.data()), records.size() * sizeof(TRecord));
}

/// A keyword is compared with letters without case and accents.
void CheckKeyword(std::string_view text) {
  for (const char c : text)
    if (CharClassTable.Has(c, cbLowerAccent | cbUpperAccent) && LowerNoAccentTable[c] != static_cast<uint8_t>(c))
      throw EKeywordLine("a keyword is written without accents: " + std::string(text));
}

} // namespace

void TKeywordWriter::AddSection(std::string_view name, TSectionKind kind, uint16_t flags) {
  const TMD5Digest digest = TKeywordBase::NameDigest(name);
  const uint32_t place = AddString({reinterpret_cast<const char *>(digest.data()), digest.size()});
  sections_.push_back({static_cast<uint32_t>(lines_.size()), 0, place, sizeof digest, flags, kind});
}

// The reference holds only until the next line is added, since the vector may move.
TLsLine &TKeywordWriter::AddLine(uint32_t first, uint32_t length, int32_t score, uint16_t flags) {
  ++sections_.back().LineCount;
  return lines_.emplace_back(TLsLine{first, length, score, static_cast<uint32_t>(lines_.size()), flags, 0, 0});
}

void TKeywordWriter::AddRawLine(std::string_view text, int32_t score, uint16_t flags) {
  // Here the range is one of bytes in the pool, while for a phrase it is one of terms; the flag
  // Raw tells them apart.
  AddLine(AddString(text), static_cast<uint32_t>(text.size()), score, flags | TLsLine::Raw);
}

// "buy now|order>cheap" gives two terms: the first with the groups "buy now" and "order", the
// second, placed by ">", with "cheap".
void TKeywordWriter::AddPhrase(std::string_view text, int32_t score, uint16_t flags) {
  const auto firstTerm = static_cast<uint32_t>(terms_.size());
  const auto openGroup = [&] { groups_.push_back({static_cast<uint32_t>(elements_.size()), 0}); };
  const auto openTerm = [&](char placement) {
    terms_.push_back({static_cast<uint32_t>(groups_.size()), 0, static_cast<uint8_t>(placement), {}});
    openGroup();
  };
  const auto closeGroup = [&] {
    if (groups_.back().ElementCount == 0) throw EKeywordLine("a word is missing");
    ++terms_.back().GroupCount;
  };
  openTerm(TLsTerm::Next);
  // Runs once more when a sign ends the text, so that "a+" opens a term that stays empty and is
  // refused. An empty text is refused in the same way.
  for (size_t at = 0; at <= text.size();) {
    size_t end = at;
    while (end < text.size() && std::string_view("+>,| ").find(text[end]) == std::string_view::npos)
      end += text[end] == '\\' ? 2 : 1;
    // A backslash as the last character has carried the end one too far.
    end = std::min(end, text.size());
    if (end > at) AddElement(text.substr(at, end - at));
    const char sign = end < text.size() ? text[end] : '\0';
    // A blank leaves the group open, so the next word joins it; two blanks in a row give an empty
    // piece, which is skipped above.
    if (sign != ' ') closeGroup();
    if (sign == '|') openGroup();
    else if (sign != ' ' && sign != '\0') openTerm(sign);
    at = end + 1;
  }
  const auto termCount = static_cast<uint32_t>(terms_.size()) - firstTerm;
  AddLine(firstTerm, termCount, score, flags).Key = KeyOfTerm(terms_[firstTerm]);
}

void TKeywordWriter::AddElement(std::string_view text) {
  CheckKeyword(text);
  elements_.push_back({AddString(text), static_cast<uint32_t>(text.size())});
  ++groups_.back().ElementCount;
}

/// The key that every word has with which the term can begin, or 0.
uint8_t TKeywordWriter::KeyOfTerm(const TLsTerm &term) const {
  uint8_t common = 0;
  // Only the first word of each choice matters. One choice without a key, or two whose keys
  // differ, leaves the whole term without one.
  for (uint32_t i = 0; i < term.GroupCount; ++i) {
    const TLsElement &first = elements_[groups_[term.FirstGroup + i].FirstElement];
    std::string_view text = std::string_view(strings_).substr(first.Offset, first.Length);
    const bool special = text == "@" || text == "@@" || text.ends_with('?');
    text.remove_prefix(std::min(text.find_first_not_of('\\'), text.size()));
    const uint8_t key = special || text.starts_with('*') || text.starts_with('~') ? 0 : TLsDico::WordKey(text);
    if (key == 0 || (i > 0 && key != common)) return 0;
    common = key;
  }
  return common;
}

void TKeywordWriter::SetDigestArray(std::string_view digests) {
  // For digests the section points to bytes in the pool instead of lines, so the values that
  // AddSection set are replaced.
  sections_.back().FirstLine = static_cast<uint32_t>(strings_.size());
  sections_.back().LineCount = static_cast<int32_t>(digests.size() / sizeof(TMD5Digest));
  strings_ += digests;
}

uint32_t TKeywordWriter::AddString(std::string_view text) {
  // The offset is that of the end of the pool, and is used only if the text is new; otherwise the
  // earlier one is returned.
  const auto [place, isNew] = places_.try_emplace(std::string(text), static_cast<uint32_t>(strings_.size()));
  if (isNew) strings_ += text;
  return place->second;
}

std::string TKeywordWriter::Database() const {
  TLsHeader header{};
  std::copy(std::begin(KeywordMagic), std::end(KeywordMagic), header.Magic);
  header.HeaderSize = sizeof header;
  // Room for the header, so that the offsets of the tables count it. It is filled in last, when
  // the whole size is known.
  std::string database(sizeof header, '\0');
  AppendTable(database, header.Sections, sections_);
  AppendTable(database, header.Lines, lines_);
  AppendTable(database, header.Terms, terms_);
  AppendTable(database, header.Groups, groups_);
  AppendTable(database, header.Elements, elements_);
  header.Strings = {static_cast<uint32_t>(strings_.size()), static_cast<uint32_t>(database.size())};
  database += strings_;
  header.Size = static_cast<uint32_t>(database.size());
  database.replace(0, sizeof header, reinterpret_cast<const char *>(&header), sizeof header);
  return database;
}
