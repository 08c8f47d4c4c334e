// A word hidden in the capitals of another: "VIxAGyRA".
#pragma once
#include "engine/blocks/Block.h"

inline std::string CapitalsOf(TBlock word) {
  std::string capitals;
  for (char c : word.View())
    if (CharClassTable[c] & cbUpper) capitals += c;
  return capitals;
}
