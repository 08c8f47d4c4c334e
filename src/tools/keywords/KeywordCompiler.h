// Makes a keyword database (engine/scoring/words/KeywordFormat.h) of text sources, which are UTF-8:
//
//   ; a comment
//   === HdrCharset: named-patterns
//   W:^windows-125
//   === Blackwords: phrases look-alikes doubled
//   <50>advertise|advertising># million|%%0%%+people|addresses
//   <&20>free
//
// A section goes on when its name comes again, in any source. Its kind is one of KindNames in the .cpp file;
// "hashed" after "values" has them found through a table, where case and accents don't count. After "phrases"
// stand the mistakes that the words may hold (OptionNames); they hold for the lines that follow.
//
// A line may begin with its score, and "&" in front of that lets it count up to three times. Blanks around it
// don't count. Lines of words join terms by "+" (the next word), ">" (up to 20 words later) or "," (anywhere);
// "|" stands between the choices of a term, "\" before a sign that is meant itself. Digests are written as the
// values that they are made of.
//
// What would find nothing or stop a scan is refused: patterns and rules that don't compile, names of sections that don't
// exist or go round in a circle, keywords with accents, values that a section holds already.
#pragma once
#include "engine/scoring/words/KeywordFormat.h"
#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <vector>

class TKeywordCompiler {
public:
  /// `name` is told in errors.
  void AddSource(const std::string &name, std::string_view text);
  /// The database, if there are no errors.
  std::string Compile();
  /// "name:line: what is wrong", in the order of the sources.
  const std::vector<std::string> &Errors() const { return errors_; }

private:
  struct TSourceLine {
    std::string Text; // Windows-1252
    int32_t Score = 0;
    uint16_t Flags = 0;
    std::string Place; // for errors
  };
  struct TSourceSection {
    std::string Name;
    TSectionKind Kind;
    bool Hashed;
    uint16_t Options = 0; // of the lines to come
    std::vector<TSourceLine> Lines;
  };

  void Refuse(const std::string &what) { errors_.push_back(place_ + ": " + what); }
  void OpenSection(std::string_view header);
  void ReadKind(TSourceSection &section, std::string_view words);
  void AddLine(std::string_view text);
  void CheckNames();
  void CheckRules(const std::string &database);
  bool NamesItself(const TSourceSection &section, std::vector<const TSourceSection *> &around) const;
  const TSourceSection *Find(std::string_view name) const;

  std::deque<TSourceSection> sections_;
  std::map<std::string, TSourceSection *, std::less<>> byName_; // in lower case
  TSourceSection *section_ = nullptr;
  std::string place_;
  std::vector<std::string> errors_;
};
