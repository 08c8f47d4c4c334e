// A small keyword dictionary for tests, built in memory.
#pragma once
#include "engine/scoring/words/LsDico.h"
#include <cstring>

class TTestKeywords {
public:
  /// Lines of Phrases are words with blanks between them.
  TTestKeywords &Add(std::string_view name, TSectionKind kind, const std::vector<std::string_view> &lines) {
    const TMD5Digest digest = TKeywordBase::NameDigest(TBlock(name));
    const auto first = static_cast<uint32_t>(lines_.size());
    for (std::string_view line : lines) AddLine(line, kind == TSectionKind::Phrases);
    sections_.push_back({first, static_cast<int32_t>(lines.size()),
                         AddString({reinterpret_cast<const char *>(digest.data()), digest.size()}), 16,
                         kind == TSectionKind::Values ? TLsSection::Hashed : uint16_t(0), kind});
    return *this;
  }

  TLsDico Dico() const {
    std::string bytes(sizeof(TLsHeader), '\0');
    TLsHeader header{};
    std::memcpy(header.Magic, KeywordMagic, sizeof KeywordMagic);
    header.HeaderSize = sizeof header;
    const auto append = [&](TLsTable &table, const auto &records) {
      table = {static_cast<uint32_t>(records.size()), static_cast<uint32_t>(bytes.size())};
      bytes.append(reinterpret_cast<const char *>(records.data()), records.size() * sizeof records[0]);
    };
    append(header.Sections, sections_);
    append(header.Lines, lines_);
    append(header.Terms, terms_);
    append(header.Groups, groups_);
    append(header.Elements, elements_);
    append(header.Strings, strings_);
    header.Size = static_cast<uint32_t>(bytes.size());
    std::memcpy(bytes.data(), &header, sizeof header);
    return TLsDico(TKeywordBase::FromBytes(std::move(bytes)));
  }

  /// The sections that the readers of links ask.
  static TLsDico Links() {
    return TTestKeywords()
        .Add("Tld", TSectionKind::Values,
             {"com", "net", "org", "fr", "uk", "co.uk", "co", "test", "sample.test", "example"})
        .Add("Tld2", TSectionKind::Values, {"com", "fr"})
        .Add("AdnEmailUsers", TSectionKind::Values, {"info"})
        .Add("UnsubWords", TSectionKind::Phrases, {"unsubscribe", "leave this list"})
        .Add("UnsubRule", TSectionKind::Patterns, {"/optout"})
        .Dico();
  }

private:
  uint32_t AddString(std::string_view text) {
    strings_ += text;
    return static_cast<uint32_t>(strings_.size() - text.size());
  }
  void AddLine(std::string_view text, bool isPhrase) {
    TLsLine line{0, static_cast<uint32_t>(text.size()), 10, static_cast<uint32_t>(lines_.size()), TLsLine::Raw, 0, 0};
    if (isPhrase) {
      line.First = static_cast<uint32_t>(terms_.size());
      line.Length = 1;
      line.Flags = 0;
      terms_.push_back({static_cast<uint32_t>(groups_.size()), 1, TLsTerm::Next, {}});
      TLsGroup group{static_cast<uint32_t>(elements_.size()), 0};
      for (TBlock rest = text, word; IsNotEmptyBlock(rest); ++group.ElementCount) {
        const size_t end = std::min(rest.View().find(' '), rest.View().size());
        elements_.push_back({AddString(rest.View().substr(0, end)), static_cast<uint32_t>(end)});
        OffsetBlock(rest, static_cast<int32_t>(end) + 1);
      }
      groups_.push_back(group);
    } else line.First = AddString(text);
    lines_.push_back(line);
  }

  std::vector<TLsSection> sections_;
  std::vector<TLsLine> lines_;
  std::vector<TLsTerm> terms_;
  std::vector<TLsGroup> groups_;
  std::vector<TLsElement> elements_;
  std::string strings_;
};
