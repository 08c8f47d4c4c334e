#include "shared/FreeMemory.h"
#include <malloc.h>

void LimitFreeMemory() {
  constexpr int mostKept = 16 << 20, alone = 32 << 20; // bytes; larger pieces come from the system one by one
  mallopt(M_TRIM_THRESHOLD, mostKept);
  mallopt(M_MMAP_THRESHOLD, alone);
}

void ReturnFreeMemory() { malloc_trim(0); }
