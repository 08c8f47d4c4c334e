// The hint of something in an HTML page of the program. The page says when the mouse comes over it and when it
// leaves; the hint appears when the mouse stays, as those of windows do, and goes with the first key or click.
#pragma once
#include <string>

/// `text` is plain; `hidePause` is how long the hint stays, in milliseconds.
void WbShowHint(const std::string &text, int hidePause);
void WbHideHint();
