// Lists of words. Behind the words of a text may stand the parts of its compound words, each group of them
// after a separator mark.
#pragma once
#include "engine/blocks/BlockList.h"

inline constexpr TBlock WordSeparatorMark = std::string_view("/");

/// Adds the words of a text, until the list holds `max` of them (0: all).
void BlockToWords(TBlock text, TBlockList &words, int32_t max = 0);
/// Adds the parts of words such as "anti-spam" and "l'offre", until the list holds `max` (0: all).
void ParseDashWords(TBlockList &words, int32_t max = 0);
