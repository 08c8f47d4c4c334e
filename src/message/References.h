// Conditional content. "{ref_<name>}" in a message stands for the first content of that reference whose
// rules hold for the recipient. References and their contents belong to the installation, the rules to the
// campaign. This is the model that is edited; what a send reads is a compiled, immutable copy of it.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum class SeekKind : uint8_t { Contains = 0, Equal = 1, BeginsWith = 2, EndsWith = 3, Pattern = 4, NotEqual = 5 };

struct TRegle {
  bool And = true;       // how it joins the result of the rules before it; the first rule's is never used
  std::string Field;     // caption of a recipient column; empty: its column is gone
  SeekKind Kind = SeekKind::Contains;
  std::string Value;
  bool operator==(const TRegle &) const = default;
};

struct TContenu {
  std::string Name, Text;
  bool Inverted = false;
  std::vector<TRegle> Rules;
  bool operator==(const TContenu &) const = default;
};

struct TReference {
  std::string Name;
  std::vector<TContenu> Contents;
  std::string ID() const { return "ref_" + Name; }
  bool operator==(const TReference &) const = default;
};

/// The references in their order. Names compare without letter case.
struct TReferences {
  std::vector<TReference> Items;

  TReference *GetReferenceWithName(std::string_view name);
  const TReference *GetReferenceWithName(std::string_view name) const;
  /// By the text that stands in a placeholder: "ref_<name>".
  const TReference *GetReferenceWithID(std::string_view id) const;
  bool operator==(const TReferences &) const = default;
};
