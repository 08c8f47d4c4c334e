// Whoever presses Enter twice, or clicks twice, has answered one question. The second press would answer the next one, or press
// what lies behind: it goes to nobody.
#pragma once

void DropSecondPresses();
