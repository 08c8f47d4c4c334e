/*
 * Keeps each flag as one bit and signals only real changes.
 */
#include "session/AppFlags.h"

void TAppFlags::SetAppFlag(AppFlag flag, bool on) {
  if (GetAppFlag(flag) == on) return;
  const uint32_t bit = 1u << static_cast<int>(flag);
  flags_ = on ? flags_ | bit : flags_ & ~bit;
  emit Changed(flag);
}
