// Which files belong to a folder. It may come from a stranger, by mail or from a share, and its links lead to this person's
// files: what such a folder holds or names is asked for here before it is read, written or copied.
#pragma once
#include <string>
#include <vector>

/// Where the file really lies when it belongs to the folder: a regular file in it that isn't hidden, perhaps by a link that
/// stays in the folder. Else empty.
std::string FileInside(const std::string &folder, const std::string &path);
/// What lies below the folder and doesn't belong to it: links that lead out, and what is neither a folder nor a file, such
/// as a pipe that never ends. The names are relative to the folder.
std::vector<std::string> ForeignEntries(const std::string &folder);
