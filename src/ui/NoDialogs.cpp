/*
 * Throws while at least one TNoDialogs lives; nested ones are counted.
 */
#include "ui/NoDialogs.h"
#include <stdexcept>

void TNoDialogs::Check() {
  if (depth_ > 0) throw std::logic_error("a dialog was opened inside a call of the web engine; post it");
}
