// "name:value", the form of rules and of all lines with a key. The name holds letters, digits, ".", "-", "@".
#pragma once
#include "engine/blocks/Block.h"

/// Splits at the ":" after a name: `text` becomes the value. False, and the text as it was, without one.
bool SplitRuleName(TBlock &text, TBlock &name);
/// The name of a line "name:value" whose name and value aren't empty; `value` becomes what follows.
bool SplitNamedLine(TBlock line, TBlock &name, TBlock &value);
