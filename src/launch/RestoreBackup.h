// The lists of who isn't written to, as they were on an earlier day.
#pragma once
class TWorkspace;

/// Asks which copy, and says how many people would be written to again. The present lists are copied first. True when
/// lists were restored.
bool RestoreBackup(TWorkspace &workspace);
