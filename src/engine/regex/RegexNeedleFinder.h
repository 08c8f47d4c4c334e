// Chooses the needle of an alternative: of all bytes that each of its matches must hold in a row, those that
// ordinary text holds most rarely.
#pragma once
#include "engine/regex/RegexProgram.h"

/// first: the alternative's first node. The needle is empty when none is worth its search.
RegexNeedle FindRegexNeedle(RegexProgram &program, uint32_t first);
