// The kinds of content that a column can have, with the names that people see and the words by which the
// header line of somebody else's file is understood.
#pragma once
#include "data/ContentKind.h"
#include <string>
#include <string_view>

struct TDataContent {
  ContentKind Code;
  std::string Name; // in the present language
};

class TDataContents {
public:
  /// The contents that can be offered for a column.
  static int GetCount();
  static TDataContent Get(int index);
  /// Empty for a kind without a name.
  static std::string NameFromContent(ContentKind kind);
  /// The kind that a header's word names, whole, without letter case and accents; None when it names none.
  static ContentKind FromHeader(std::string_view caption);
  /// Also a second column, or one of somebody else: "Date of birth (child)".
  static bool TellsOfBirth(std::string_view caption);
};

/// The key by which columns are matched: the kind and its sub-index.
constexpr uint32_t ContentField(ContentKind kind, int index = 0) {
  return static_cast<uint32_t>(kind) | static_cast<uint32_t>(index) << 16;
}
