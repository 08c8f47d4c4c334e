/*
 * Splits on a copy of the block, so that the caller's text moves on only once the colon is found.
 */
#include "engine/scoring/words/RuleName.h"
#include "engine/blocks/BlockSearch.h"

bool SplitRuleName(TBlock &text, TBlock &name) {
  constexpr uint32_t nameBytes = cbLower | cbUpper | cbDigit | cbDot | cbDash | cbAt | cbLowerAccent | cbUpperAccent;
  TBlock rest = text;
  BlockLeftTrim(rest);
  BlockBeforeBitClear(rest, nameBytes, name);
  BlockLeftTrim(rest);
  if (IsEmptyBlock(name) || IsEmptyBlock(rest) || *rest.Ptr != ':') {
    name = TBlock();
    return false;
  }
  OffsetBlock(rest, 1);
  text = rest;
  return true;
}

bool SplitNamedLine(TBlock line, TBlock &name, TBlock &value) {
  value = line;
  // For "a:" this is false because the value is empty, though `name` already holds "a".
  return SplitRuleName(value, name) && IsNotEmptyBlock(value);
}
