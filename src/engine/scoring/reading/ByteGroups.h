// Groups of byte classes that several readers share.
#pragma once
#include "engine/blocks/CharTables.h"

inline constexpr uint32_t AsciiLetters = cbLower | cbUpper;
inline constexpr uint32_t SmallLetters = cbLower | cbLowerAccent, CapitalLetters = cbUpper | cbUpperAccent;
inline constexpr uint32_t AllLetters = SmallLetters | CapitalLetters;
inline constexpr uint32_t WordSeparators = cbBlank | cbNbsp | cbPunct;
// Only ASCII letters count here. DomainFinder adds AllLetters while it looks for names as they are
// written, and cuts its finds down to this group.
inline constexpr uint32_t HostBytes = AsciiLetters | cbDigit | cbDot | cbDash;
inline constexpr uint32_t UrlBytes = AsciiLetters | cbDigit | cbUrlSpecial;

// The mask may join several classes; one of them is enough.
constexpr bool HasClass(char c, uint32_t mask) { return CharClassTable.Has(c, mask); }
