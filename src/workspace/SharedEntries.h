// What all campaigns use, others change while this program is open.
#pragma once

class TWorkspace;

/// Takes their texts for some people, and the pages show them. Looks at one file only: whenever nothing else goes on, before
/// each send, and at the minute of a planned one.
void TakeSharedEntries(TWorkspace &workspace);
