// What all campaigns use, others change while this program is open: texts for some people, signatures, servers, web copies.
#pragma once

class TWorkspace;

/// Takes what is new, and the pages show it. Looks at a few files only: whenever nothing else goes on, before each send, and
/// at the minute of a planned one.
void TakeSharedEntries(TWorkspace &workspace);
