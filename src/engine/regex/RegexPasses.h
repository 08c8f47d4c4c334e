// Finishes a parsed program: rewrites it so that every alternative that can begin a match begins with a
// mandatory item, measures it, adds the flat program and what the matcher derives from the nodes.
#pragma once
#include "engine/regex/RegexProgram.h"

/// Throws RegexError::NoMemory when the program would grow out of all proportion.
void FinishRegexProgram(RegexProgram &program);
