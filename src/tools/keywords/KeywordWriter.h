// Lays out the tables of a keyword database. Sections are added one after the other, each with all its lines.
#pragma once
#include "engine/scoring/words/KeywordFormat.h"
#include <stdexcept>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

class EKeywordLine : public std::runtime_error {
public:
  using std::runtime_error::runtime_error;
};

class TKeywordWriter {
public:
  /// The lines added after it belong to the section.
  void AddSection(std::string_view name, TSectionKind kind, uint16_t flags);
  void AddRawLine(std::string_view text, int32_t score, uint16_t flags);
  /// Throws EKeywordLine when the text isn't a line of words.
  void AddPhrase(std::string_view text, int32_t score, uint16_t flags);
  /// All digests of the section at once.
  void SetDigestArray(std::string_view digests);

  std::string Database() const;

private:
  TLsLine &AddLine(uint32_t first, uint32_t length, int32_t score, uint16_t flags);
  uint32_t AddString(std::string_view text);
  void AddElement(std::string_view text);
  uint8_t KeyOfTerm(const TLsTerm &term) const;

  std::vector<TLsSection> sections_;
  std::vector<TLsLine> lines_;
  std::vector<TLsTerm> terms_;
  std::vector<TLsGroup> groups_;
  std::vector<TLsElement> elements_;
  std::string strings_;
  std::unordered_map<std::string, uint32_t> places_; // of the strings, each of which stands once
};
