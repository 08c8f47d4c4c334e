// The style rules of a message, reduced to what decides whether text is seen: colour, background, size. Of a
// selector only the first part counts.
#pragma once
#include "engine/blocks/FoldedKey.h"
#include "engine/scoring/reading/Ahead.h"
#include "engine/scoring/reading/HtmlStack.h"
#include <string>
#include <unordered_map>

struct TStyleItem {
  enum TKind : uint8_t {
    Plain = 0,
    Combined = 1, // "td p": applies to some of the elements
    Pseudo = 2,   // "a:hover"
  };
  THtmlTag Tag = tagNone; // tagNone: any
  TBlock Class, Id;
  int32_t Color = NoColor, BgColor = NoColor;
  uint8_t FontSize = TTagParam::NoSize;
  TKind Kind = Plain;

  /// Gives an element what the rule sets. One that doesn't always hold makes a colour unknown.
  void ApplyTo(TTagParam &element) const;
};

class THtmlStyleSheet {
public:
  void Clear();
  /// Reads a STYLE element, from "<style" through "</style>".
  void ParseStyle(TBlock element);
  void GetStyleValues(THtmlTag tag, TBlock className, TBlock id, TTagParam &element) const;

  /// Words outside of rules less those inside: text hidden in a style sheet makes it large.
  int32_t StyleWords = 0;
  /// The rules as written, the first 1,024 bytes.
  std::string StyleText;

private:
  using TItemsByName = std::unordered_map<TBlock, std::vector<TStyleItem>, TFoldedHash, TFoldedEqual>;

  void ParseRule(TBlock selectors, TBlock declarations, bool isClosed);
  void ParseStyleBlock(TBlock selectors, TBlock declarations);
  void AddItem(TBlock selector, TStyleItem item);

  TTagParam byTag_[tagNone + 1]; // what all rules for a tag give together
  TItemsByName byClass_, byId_;
  int32_t count_ = 0;
};
