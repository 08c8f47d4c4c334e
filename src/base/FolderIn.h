// Folders inside one that others may move or delete at any moment, such as a campaign's: what lies in it is made, the
// folder itself never. Else a late write would leave the half of a campaign where it used to be.
#pragma once
#include <string>

/// "Html/Cache/" in a campaign's folder. Throws EFileError when that is gone.
void MakeFolderIn(const std::string &folder, const std::string &name);
/// The same for a whole path, of which the last folder alone may be missing.
void MakeLastFolder(const std::string &path);
/// Throws EFileError also when it is there: a colleague may have chosen the same name just now.
void MakeNewFolder(const std::string &path);
