// An INI file: read once, changed in memory, written once for each operation. Sections, lines and
// comments that nobody touched are written back as they were read, in their order, since other versions
// keep keys of their own in the same files. Names of sections and keys compare without letter case.
//
// The text is held as it stands in the file: its charset is its reader's matter. A value is one line (a line
// break in it becomes a blank) and loses the blanks around it, unless it stands in double quotes, which
// WriteString adds where they are needed.
#pragma once
#include "shared/NameMap.h"
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class TIni {
public:
  TIni() = default;
  explicit TIni(std::string_view text) { Parse(text); }
  /// A missing file gives an empty TIni; one that can't be read throws EFileError, so that it is never saved over.
  static TIni FromFile(const std::string &path);

  void Parse(std::string_view text);
  std::string Text() const;
  void SaveTo(const std::string &path) const;

  /// None when the key is missing, empty when it has no value.
  std::optional<std::string> Find(std::string_view section, std::string_view key) const;
  std::string ReadString(std::string_view section, std::string_view key, std::string_view missing = "") const;
  int64_t ReadInteger(std::string_view section, std::string_view key, int64_t missing = 0) const;
  /// Any integer but 0 is true.
  bool ReadBool(std::string_view section, std::string_view key, bool missing = false) const;

  void WriteString(std::string_view section, std::string_view key, std::string_view value);
  void WriteInteger(std::string_view section, std::string_view key, int64_t value);
  void WriteBool(std::string_view section, std::string_view key, bool value);

  bool HasSection(std::string_view section) const;
  std::vector<std::string> Sections() const;
  /// The section's keys with their values, in their order.
  std::vector<std::pair<std::string, std::string>> Values(std::string_view section) const;
  /// The section's lines as they stand, without blank ones: for lists that have no keys.
  std::vector<std::string> Lines(std::string_view section) const;
  void SetLines(std::string_view section, const std::vector<std::string> &lines);
  void EraseKey(std::string_view section, std::string_view key);
  void EraseSection(std::string_view section);

private:
  struct TSection {
    std::string name, header; // the header line as it stands
    std::vector<std::string> lines;
    TNameMap<size_t> keys = {}; // the first line of each key

    void IndexLine(size_t line);
    void Index();
  };
  TSection *FindSection(std::string_view name);
  const TSection *FindSection(std::string_view name) const;
  TSection &NeedSection(std::string_view name);
  void IndexSections();
  std::vector<TSection> sections_; // the first one, without a name, holds what stands before any section
  TNameMap<size_t> byName_;        // the first of each name
  std::string lineEnd_ = "\r\n";
  bool endsOpen_ = false; // the last line had no line end
};
