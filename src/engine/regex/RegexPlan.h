// Derives from a finished program what lets the matcher pass over hopeless positions quickly.
#pragma once
#include "engine/regex/RegexProgram.h"

void PlanRegexSearch(RegexProgram &program);
