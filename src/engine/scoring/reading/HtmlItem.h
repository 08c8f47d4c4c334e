// Cuts HTML into texts, tags and comments without building a tree, the way mail programs of all ages did. Its
// quirks are part of what rules compare: it never fails, and never corrects.
//
//   THtmlItemRec item;
//   for (GetFirstHtmlItem(source, item); item.Kind != THtmlItemKind::Null; GetNextHtmlItem(source, item)) ...
#pragma once
#include "engine/scoring/reading/Ahead.h"
#include "engine/scoring/reading/HtmlTags.h"
#include <array>

enum class THtmlItemKind : uint8_t {
  Text,
  Tag,
  EndTag,
  Comment,
  // Elements whose content isn't HTML, up to their end tag. Without one they are their start tag alone.
  Title,
  Script,
  Style,
  Xml,
  Useless,
  // Never read from a text.
  Macro,
  EndMacro,
  Null, // the end
};

struct THtmlItemRec {
  enum TFlag : uint8_t {
    InWord = 1,    // the text so far ended inside a word, so blanks at the start of the next one count
    Break = 2,     // a start tag that begins a line or a paragraph
    Blank = 4,     // the decoded text holds only blanks and no-break spaces
    WhiteOnly = 8, // only blanks
  };
  TBlock Text; // with "<" and ">"
  uint8_t Flags = 0;
  THtmlItemKind Kind = THtmlItemKind::Null;
  THtmlTag Tag = tagNone;

  bool Has(TFlag flag) const { return (Flags & flag) != 0; }
  void SetFlag(TFlag flag, bool value) { Flags = static_cast<uint8_t>(value ? Flags | flag : Flags & ~flag); }

  /// What the source holds further on.
  struct TSearches {
    const char *End = nullptr; // of the source that they belong to
    TAhead CommentEnd, Greater;
    std::array<TAhead, 6> EndTags;
  } Searches;
};

void ClearHtmlItem(THtmlItemRec &item, uint8_t flags);
void GetFirstHtmlItem(TBlock &source, THtmlItemRec &item);
void GetNextHtmlItem(TBlock &source, THtmlItemRec &item);
/// The tag or comment at the start of a source that begins with "<". Null, and the source as it was, when there is none.
void ParseTagItem(TBlock &source, THtmlItemRec &item);

// Parameters of a tag

/// The value of the first parameter of that name.
bool GetTagParam(TBlock tag, std::string_view name, TBlock &value);
/// One after the other, `tag` shrinks: for (bool is = GetFirstTagParam(...); is; is = GetNextTagParam(...)). They
/// end at the first parameter without a value.
bool GetFirstTagParam(TBlock &tag, TBlock &name, TBlock &value);
bool GetNextTagParam(TBlock &tag, TBlock &name, TBlock &value);
