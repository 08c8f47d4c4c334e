// The words that introduce a link by which people leave a list.
#pragma once
#include "engine/scoring/words/LsDico.h"
#include <string>
#include <vector>

/// Does the text before an address, or the address itself, say so? `found` becomes the wording. `words` is a list
/// to work with.
bool BlockFindUnsub(TBlock url, TBlock text, TBlock &found, TBlockList &words, TLsDico *dico);

// Without a dictionary: the wordings themselves, as letters and digits in lower case.

void AddUnsubText(TBlock text, std::vector<std::string> &list);
/// Replaces the list by short texts that stand before an address which ends its line.
void GetUnsubText(TBlock text, std::vector<std::string> &list);
