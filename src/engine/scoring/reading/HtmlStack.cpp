/*
 * Tracks the elements open at each point of an HTML text and keeps the current colour, background,
 * size and Invisible in step with them. tags_ holds what each open element set, table_ just the
 * order of the open table parts. Plain elements go through Push and PopTag. For a table part,
 * OpenTable must come first, as it closes what the new part ends, then PushTable; CloseTable ends
 * it, and CloseTo shrinks both vectors together.
 */
#include "engine/scoring/reading/HtmlStack.h"
#include <algorithm>

namespace {

/// Of more open elements the outermost are forgotten.
constexpr size_t deepestTag = 500;
constexpr int noLevel = -1, cellLevel = 3;

int TableLevel(THtmlTag tag) {
  switch (tag) {
  case tagTABLE: return 0;
  case tagBODY: return 1;
  case tagTR: return 2;
  case tagTD:
  case tagTH: return cellLevel;
  default: return noLevel;
  }
}

bool IsTablePart(THtmlTag tag) { return tag == tagTD || tag == tagTR || tag == tagTABLE; }

/// A cell isn't closed from outside its row, a row not from outside its table.
bool StopsSearch(THtmlTag sought, THtmlTag open) {
  return (sought == tagTD && open == tagTR) || ((sought == tagTD || sought == tagTR) && open == tagTABLE);
}

} // namespace

void THtmlStack::Clear() {
  CurColor = NoColor;
  CurBgColor = 0xFFFFFF;
  CurFontSize = 16;
  Invisible = false;
  TableDepth = 0;
  // The bottom entry sets colour, background and size, so RestoreFrom finds a value even when no
  // other open element has one.
  tags_.assign(1, {tagNone, 0, 0xFFFFFF, 16});
  table_.clear();
}

void THtmlStack::Push(const TTagParam &tag) {
  // Index 0 is the bottom entry from Clear and must stay, so the outermost real element goes.
  if (tags_.size() == deepestTag) tags_.erase(tags_.begin() + 1);
  tags_.push_back(tag);
  if (tag.Color != NoColor) CurColor = tag.Color;
  if (tag.BgColor != NoColor) CurBgColor = tag.BgColor;
  if (tag.FontSize != TTagParam::NoSize) CurFontSize = tag.FontSize;
  Invisible = ColorCompare(CurColor, CurBgColor) || CurFontSize == 0;
}

void THtmlStack::PopTag(THtmlTag tag) {
  size_t found = tags_.size();
  while (found > 0 && tags_[found - 1].Tag != tag)
    if (StopsSearch(tag, tags_[--found].Tag)) return;
  if (found == 0) return;
  // Copied because the erase below destroys the entry, while RestoreFrom still needs to know what
  // it had set.
  const TTagParam closed = tags_[--found];
  const auto at = tags_.begin() + static_cast<std::ptrdiff_t>(found);
  if (IsTablePart(tag))
    tags_.erase(std::remove_if(at + 1, tags_.end(), [](const TTagParam &inner) { return IsTablePart(inner.Tag); }),
                tags_.end());
  tags_.erase(at);
  RestoreFrom(closed);
}

/// What the closed element had set is again as the elements around it say.
void THtmlStack::RestoreFrom(const TTagParam &closed) {
  const auto latest = [&](auto member, auto none, auto otherwise) {
    const auto found =
        std::find_if(tags_.rbegin(), tags_.rend(), [&](const TTagParam &open) { return open.*member != none; });
    return found == tags_.rend() ? otherwise : (*found).*member;
  };
  if (closed.Color != NoColor) CurColor = latest(&TTagParam::Color, NoColor, NoColor);
  if (closed.BgColor != NoColor) CurBgColor = latest(&TTagParam::BgColor, NoColor, NoColor);
  if (closed.FontSize != TTagParam::NoSize) CurFontSize = latest(&TTagParam::FontSize, TTagParam::NoSize, uint8_t(16));
  Invisible = ColorCompare(CurColor, CurBgColor);
}

bool THtmlStack::OpenTable(THtmlTag tag) {
  if (table_.empty()) return tag == tagTABLE;
  // A table directly inside a cell nests and closes nothing. Otherwise a new TR with TABLE, TR and
  // TD open closes the TD (3) and the TR (2) and leaves the TABLE (0).
  if (tag != tagTABLE || TableLevel(table_.back()) != cellLevel) CloseTo(TableLevel(tag));
  return true;
}

void THtmlStack::PushTable(const TTagParam &tag) {
  table_.push_back(tag.Tag);
  if (tag.Tag == tagTABLE) ++TableDepth;
  Push(tag);
}

void THtmlStack::CloseTable(THtmlTag tag) {
  if (const int level = TableLevel(tag); level != noLevel) CloseTo(level);
}

void THtmlStack::CloseTo(int level) {
  // An inner TABLE has level 0 and so shields the row and cell around it: closing a TD with a
  // TABLE on top does nothing.
  while (!table_.empty() && TableLevel(table_.back()) >= level) {
    const THtmlTag tag = table_.back();
    table_.pop_back();
    if (tag == tagTABLE) --TableDepth;
    PopTag(tag);
    if (TableLevel(tag) == level) return;
  }
}
