// The keyword databases that a program has from its start: the one that is part of it, and "Lumasieve.kwo",
// which somebody may have put beside it.
#pragma once
#include "engine/scoring/words/KeywordBase.h"

struct TKeywordDictionaries {
  TKeywordBase::TPointer Embedded; // null when the program brings none along, or a bad one
  TKeywordBase::TPointer File;     // null when there is no file, or a bad one
  std::string KeywordFilePath;     // of the file that was found
  /// What was wrong with the databases and with single lines of the file, for the program's log.
  std::vector<std::string> Problems;
};

/// The folder, with "/" at its end, of the program or library that this code is part of.
std::string ModuleFolder();

/// `embedded` may be empty. The file is `firstPlace`, if there is such a file, else the one in the folder.
TKeywordDictionaries LoadKeywordDictionaries(TBlock embedded, const std::string &firstPlace = {},
                                             const std::string &folder = ModuleFolder());
