// Two people of one computer may work in one folder, which its group, or everybody, may write to. Whoever makes something
// there leaves it to the others with the rights of the folder: the usual mask would let them read it and no more.
#pragma once
#include <string>
#include <string_view>

/// Both are open handles, of what was just made and of the folder that it lies in. Never takes a right away.
void ShareWithFolder(int made, int folder);
/// The same for a file or folder by its path.
void ShareWithFolder(const std::string &made);
/// For a file that holds a password: whoever may not write to its folder can't read it either.
void KeepFromOthers(const std::string &file);
/// As open() with these flags, none of which makes a file, for one that isn't there yet. -1 and "errno" after a failure.
int MakeFile(const std::string &path, int flags);
/// The same for a file that is made when it is missing.
int OpenOrMake(const std::string &path, int flags);
/// At the end of a file, which isn't a link: in a shared folder it could lead to one of this person's own. False when it can't be
/// written.
bool AppendToFile(const std::string &path, std::string_view text);
