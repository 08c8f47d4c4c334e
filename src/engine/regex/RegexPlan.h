// Derives from a program's nodes what lets the matcher pass over hopeless positions quickly.
#pragma once
#include "engine/regex/RegexProgram.h"

/// Gives each item the set of bytes it can begin with.
void FillFirstBytes(RegexProgram &program);

/// Makes the plan of each alternative that a match can begin with, once the flat program is there too.
void PlanStarts(RegexProgram &program);
