// Conditional content. "{ref_<name>}" in a message stands for the first content of that reference whose
// rules hold for the recipient. References and their contents belong to the installation, the rules to the
// campaign, which may also have words of its own for a name (campaign/KeptTexts.h). This is the model that is edited; a
// send reads a compiled copy of it (TCompiledReferences).
//
// Names and captions compare without letter case; where two records share a name, the first is meant.
// Operations on a name that is empty or unknown do nothing and answer nothing, false or -1.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

enum class SeekKind : uint8_t { Contains = 0, Equal = 1, BeginsWith = 2, EndsWith = 3, Pattern = 4, NotEqual = 5 };

struct TRegle {
  bool And = true;   // how it joins the result of the rules before it; the first rule's is never used
  std::string Field; // caption of a recipient column; empty: its column is gone
  SeekKind Kind = SeekKind::Contains;
  std::string Value;
  bool operator==(const TRegle &) const = default;
};

struct TContenu {
  std::string Name, Text;
  bool Inverted = false;
  std::vector<TRegle> Rules;

  /// False for a rule with a text that the stored files can't hold; also when there is no rule of that index.
  bool AddRule(TRegle rule);
  bool SetRule(size_t index, TRegle rule);
  /// Rules that ask for a column which the list lacks. They keep its name, since it may come back with the right list. Without
  /// any caption all columns count as known.
  int GetCountInvalidRuleOfContent(const std::vector<std::string> &captions) const;
  /// Swaps two neighbours. The joint between the first two rules keeps its place.
  void MoveUpRule(size_t index);
  void MoveDownRule(size_t index) { MoveUpRule(index + 1); }
  bool operator==(const TContenu &) const = default;
};

struct TReference {
  std::string Name;
  std::vector<TContenu> Contents;
  /// The open campaign alone has these words; the installation has others of that name, or none.
  bool Own = false;

  std::string ID() const { return "ref_" + Name; }
  TContenu *GetContentWithName(std::string_view name);
  const TContenu *GetContentWithName(std::string_view name) const;
  bool DeleteContent(std::string_view name);
  bool MoveUpContent(std::string_view name);
  bool MoveDownContent(std::string_view name);
  bool operator==(const TReference &) const = default;
};

/// Whether the rule asks for a column that isn't there; see GetCountInvalidRuleOfContent.
bool IsColumnGone(const TRegle &rule, const std::vector<std::string> &captions);

/// The references in their order.
class TReferences {
public:
  std::vector<TReference> Items;
  /// Rules of the campaign for contents that this installation lacks, as they were stored: another one may have them.
  std::vector<std::string> ForeignRules = {};
  /// Columns that got another name, in their order, while no save has stored it. The texts here follow at once, but those of
  /// the installation are also read by campaigns that know nothing of it.
  std::vector<std::pair<std::string, std::string>> Renamed = {};
  std::string WithNewNames(std::string text) const;
  std::string WithFormerNames(std::string text) const;

  TReference *GetReferenceWithName(std::string_view name);
  const TReference *GetReferenceWithName(std::string_view name) const;
  /// By the text that stands in a placeholder: "ref_<name>".
  const TReference *GetReferenceWithID(std::string_view id) const;
  TContenu *GetContentWithName(std::string_view reference, std::string_view content);

  /// Refuses a name that is empty, taken or not storable.
  bool AddReference(std::string_view name);
  bool RenameReference(std::string_view oldName, std::string_view newName);
  bool DeleteReferenceWithName(std::string_view name);
  bool AddContentReference(std::string_view reference, std::string_view content, std::string_view text, bool inverted);
  /// Refuses a text that isn't storable.
  bool SaveContentText(std::string_view reference, std::string_view content, std::string_view text);
  bool UpdateContentName(std::string_view reference, std::string_view oldName, std::string_view newName);

  void ClearAllRules();
  /// Carries a renamed column along, in the words of the texts that the message shows: campaigns share them. Both captions may
  /// stand in braces.
  void RenameDatabaseFieldInAllRules(std::string_view oldCaption, std::string_view newCaption,
                                     const std::vector<const TReference *> &shown);
  bool operator==(const TReferences &) const = default;
};

/// Spaces become "_".
std::string CorrectReferenceName(std::string_view name);
/// False for a text that the stored files can't hold: with "¤", which stands for a line break there, or U+001F,
/// which parts fields. To be asked wherever such a text is typed, pasted or read.
bool IsStorableReferenceText(std::string_view text);
