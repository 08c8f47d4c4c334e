// Finds the needles of an alternative: bytes that each of its matches must hold in a row.
#pragma once
#include "engine/regex/RegexProgram.h"

/// The share of these bytes among all bytes of ordinary text, roughly.
double RegexShare(const RegexBytes &bytes);

/// Sets the needle that ordinary text holds most rarely, if one is worth its search, and those that are needed.
/// first: the alternative's first node.
void FindRegexNeedles(RegexProgram &program, uint32_t first, RegexStart &start);
