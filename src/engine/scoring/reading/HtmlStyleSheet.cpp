/*
 * Collects the style rules of a message and gives an element the colours and the size they set.
 * ParseStyle cuts a STYLE element into selectors and declarations; the declarations are read once
 * into an item, which is then added for each selector of the list. Items without a class are
 * merged per tag as they come, those with a class or an id are listed by name. Keys and items
 * point into the parsed text, which must stay in place until Clear. On the way StyleWords weighs
 * loose words against those in rules.
 */
#include "engine/scoring/reading/HtmlStyleSheet.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/reading/ByteGroups.h"
#include "engine/scoring/reading/HtmlText.h"
#include <algorithm>

namespace {

constexpr int32_t mostItems = 1000;
constexpr size_t longestText = 1024;
constexpr std::string_view commentBegin = "<!--", commentEnd = "-->";

/// What stands between "<style ...>" and "</style>".
TBlock StyleContent(TBlock element) {
  TBlock content, start;
  BlockBeforeChar(element, start, '>');
  BlockBeforeStr(element, content, "</style>");
  DecodeBlockEntities(content, nullptr, content);
  BlockTrim(content);
  if (BlockBeginByStr(content, commentBegin)) {
    OffsetBlock(content, static_cast<int32_t>(commentBegin.size()));
    TBlock rest = content;
    BlockBeforeStr(rest, content, commentEnd);
  }
  return BlockTrim(content);
}

/// Behind the comment, if the text begins with one.
void SkipHtmlComment(TBlock &text, TAhead &ends) {
  if (!BlockBeginByStr(text, commentBegin)) return;
  const char *last = text.Ptr + text.Len;
  const char *end = ends.Find(text.Ptr, [last](const char *from) {
    const size_t at = std::string_view(from, static_cast<size_t>(last - from)).find(commentEnd);
    return at == std::string_view::npos ? nullptr : from + at + commentEnd.size();
  });
  // Without an end just the four bytes of the opening mark are passed over, and what follows is
  // read as rules.
  OffsetBlock(text, end ? static_cast<int32_t>(end - text.Ptr) : static_cast<int32_t>(commentBegin.size()));
}

int32_t WordsIn(TBlock selectors, TBlock declarations) {
  return BlockWordCount(selectors) + BlockWordCount(declarations);
}

/// ".class", "#id" or a tag name: cut at the next "." or "#".
void CutSelectorPart(TBlock &selector, TBlock &part) {
  // The search starts at 1, so a leading "." or "#" stays with its part: "p.note#top" gives "p",
  // ".note" and "#top". The selector must not be empty; then each cut takes at least one byte and
  // the loop in AddItem ends.
  size_t end = selector.View().find_first_of(".#", 1);
  end = std::min(end, selector.View().size());
  part = TBlock(selector.Ptr, static_cast<int32_t>(end));
  OffsetBlock(selector, part.Len);
}

} // namespace

void TStyleItem::ApplyTo(TTagParam &element) const {
  // ImageBackground is negative, which ColorCompare never finds close, so a rule that holds only
  // at times can't make text invisible. Its size is ignored for the same reason.
  const bool isSure = Kind == Plain;
  if (Color != NoColor) element.Color = isSure ? Color : ImageBackground;
  if (BgColor != NoColor) element.BgColor = isSure ? BgColor : ImageBackground;
  if (FontSize != TTagParam::NoSize && isSure) element.FontSize = FontSize;
}

void THtmlStyleSheet::Clear() {
  StyleWords = 0;
  StyleText.clear();
  // With no item added the tables are still empty and needn't be refilled. The words and the text
  // are reset before this, since loose words change them without adding an item.
  if (count_ == 0) return;
  std::fill(std::begin(byTag_), std::end(byTag_), TTagParam());
  byClass_.clear();
  byId_.clear();
  count_ = 0;
}

void THtmlStyleSheet::ParseStyle(TBlock element) {
  TBlock content = StyleContent(element);
  // A sheet that mentions a .css file is passed over whole, its own rules included.
  if (BlockContainStr(content, ".css")) return;
  TAhead commentEnds;
  while (IsNotEmptyBlock(content)) {
    SkipHtmlComment(content, commentEnds);
    TBlock selectors, declarations;
    BlockBeforeChar(content, selectors, '{');
    if (BlockCaseStrPos(selectors, "/*") >= 0) {
      TBlock behind;
      BlockAfterStr(selectors, "*/", false, behind);
      selectors = behind;
    }
    const bool isClosed = BlockBeforeChar(content, declarations, '}');
    ParseRule(BlockTrim(selectors), BlockTrim(declarations), isClosed);
    BlockLeftTrim(content);
  }
}

void THtmlStyleSheet::ParseRule(TBlock selectors, TBlock declarations, bool isClosed) {
  if (isClosed && IsEmptyBlock(declarations)) return;
  // A closed block with a colon is a rule, and its words are subtracted; without selectors it
  // counts neither way. All else, such as a block that is never closed, is loose text and adds its
  // words.
  if (isClosed && BlockChrPos(declarations, ':') >= 0) {
    if (IsEmptyBlock(selectors)) return;
    StyleWords -= WordsIn(selectors, declarations);
    ParseStyleBlock(selectors, declarations);
    return;
  }
  BlockTrimBitClear(selectors, AsciiLetters);
  BlockTrimBitClear(declarations, AsciiLetters);
  StyleWords += WordsIn(selectors, declarations);
}

void THtmlStyleSheet::ParseStyleBlock(TBlock selectors, TBlock declarations) {
  // The 3 is for "{", "} " around the declarations. A rule that doesn't fit is missing from
  // StyleText but still takes effect below.
  const auto length = static_cast<size_t>(selectors.Len + declarations.Len) + 3;
  if (StyleText.size() + length <= longestText)
    StyleText.append(selectors.View()).append("{").append(declarations.View()).append("} ");
  TStyleItem item;
  GetStyleColor(declarations, item.Color);
  GetStyleBackgroundColor(declarations, item.BgColor);
  GetStyleFontSize(declarations, item.FontSize);
  for (TBlock selector; IsNotEmptyBlock(selectors);) {
    BlockBeforeChar(selectors, ',', true, selector);
    if (IsNotEmptyBlock(selector) && BlockChrPos(selector, '@') < 0) AddItem(selector, item);
  }
}

void THtmlStyleSheet::AddItem(TBlock selector, TStyleItem item) {
  if (count_ >= mostItems) return;
  ++count_;
  // "td p" becomes "td" and Combined, "a:hover" becomes "a" and Pseudo. With both, as in "a:hover
  // b", Pseudo replaces Combined, which ApplyTo treats alike.
  if (const size_t end = selector.View().find_first_of(" +>"); end != std::string_view::npos) {
    selector.Len = static_cast<int32_t>(end);
    item.Kind = TStyleItem::Combined;
  }
  if (const int32_t colon = BlockChrPos(selector, ':'); colon >= 0) {
    selector.Len = colon;
    item.Kind = TStyleItem::Pseudo;
  }
  for (TBlock part; IsNotEmptyBlock(selector);) {
    CutSelectorPart(selector, part);
    if (*part.Ptr == '#') item.Id = TBlock(part.Ptr + 1, part.Len - 1);
    else if (*part.Ptr == '.') item.Class = TBlock(part.Ptr + 1, part.Len - 1);
    else item.Tag = FindHtmlTag(part);
  }
  if (IsEmptyBlock(item.Class)) item.ApplyTo(byTag_[item.Tag]);
  else byClass_[item.Class].push_back(item);
  if (IsNotEmptyBlock(item.Id)) byId_[item.Id].push_back(item);
}

void THtmlStyleSheet::GetStyleValues(THtmlTag tag, TBlock className, TBlock id, TTagParam &element) const {
  if (count_ == 0) return;
  const TTagParam &all = byTag_[tag];
  if (all.Color != NoColor) element.Color = all.Color;
  if (all.BgColor != NoColor) element.BgColor = all.BgColor;
  if (all.FontSize != TTagParam::NoSize) element.FontSize = all.FontSize;
  const auto apply = [&](const TItemsByName &items, TBlock name) {
    const auto found = IsEmptyBlock(name) ? items.end() : items.find(name);
    if (found == items.end()) return;
    for (const TStyleItem &item : found->second)
      if (item.Tag == tagNone || item.Tag == tag) item.ApplyTo(element);
  };
  // Later calls overwrite earlier ones: an id wins over a class, a class over the tag, and within
  // one name the rule written last. className is looked up as one name and isn't split at blanks.
  apply(byClass_, className);
  apply(byId_, id);
}
