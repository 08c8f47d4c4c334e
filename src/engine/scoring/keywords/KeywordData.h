// The keyword database that is part of the scoring library, compiled from the texts in sources/.
#pragma once
#include "engine/blocks/Block.h"

/// The bytes live as long as the program.
void GetKeywordData(TBlock &database);
