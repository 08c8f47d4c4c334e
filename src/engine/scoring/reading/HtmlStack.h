// The elements that are open at a place of an HTML text, as far as they decide whether a reader sees the text:
// its colour, its background and its size.
#pragma once
#include "engine/scoring/reading/HtmlStyle.h"
#include "engine/scoring/reading/HtmlTags.h"
#include <vector>

struct TTagParam {
  static constexpr uint8_t NoSize = 255;

  THtmlTag Tag = tagNone;
  int32_t Color = NoColor, BgColor = NoColor;
  uint8_t FontSize = NoSize;
};

class THtmlStack {
public:
  THtmlStack() { Clear(); }
  void Clear();

  int32_t CurColor = NoColor, CurBgColor = 0xFFFFFF;
  uint8_t CurFontSize = 16;
  bool Invisible = false; // the colour is too close to the background, or the size is 0
  int32_t TableDepth = 0;

  void Push(const TTagParam &tag);
  void PopTag(THtmlTag tag);

  // Tables close by themselves what is still open in them.

  /// False when the tag has no place here: outside of tables only a table has one.
  bool OpenTable(THtmlTag tag);
  void PushTable(const TTagParam &tag);
  void CloseTable(THtmlTag tag);

private:
  void CloseTo(int level);
  void RestoreFrom(const TTagParam &closed);

  std::vector<TTagParam> tags_; // the most recent last
  std::vector<THtmlTag> table_;
};
