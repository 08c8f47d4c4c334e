// What long lists took goes back to the system when they are closed. The C library would keep it: what threads have freed
// at the end of their part of the memory it lets go only above a limit that it raises by itself.
#pragma once

/// Once, when the program starts.
void LimitFreeMemory();
/// After much was freed. Takes a moment; on any thread.
void ReturnFreeMemory();
