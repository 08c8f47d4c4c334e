// The shape of an address text: its marks, words that repeat, endings and user names that the dictionary lists,
// and runs of letters and digits by kind and length.
//
//   n d D   one digit, two, more          W0 w0   the first long word again, as written or not
//   m u U   the same for capitals         com     behind a dot: a listed ending
//   c l L   and for small letters         info    before the "@": a listed user name
#pragma once
#include "engine/scoring/words/LsDico.h"

void GetEmailRegex(TBlock text, const TLsDico *dico, std::string &signature);
