// The endings under which domains are registered one label deeper than usual: "co.uk", "com.fr", "uk.com".
// A host of three labels or more is looked up by its last two.
#pragma once
#include "engine/hashing/HashFile.h"

namespace HashTld {

/// The table as a hash file. The number of a suffix is the day it was listed, as a packed date in the upper
/// 16 bits; the key "<last update>" has the day of the whole list.
std::string_view GetData();

/// The table loaded once, for all threads to read.
const THashFile &Suffixes();

} // namespace HashTld
