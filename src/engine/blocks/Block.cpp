#include "engine/blocks/Block.h"
#include <cstddef>

static_assert(offsetof(TBlock, Len) == 0, "the length comes first in the scoring library's records");
