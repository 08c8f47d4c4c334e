// Paths as the program holds them: absolute with "/", and a folder path ends with "/".
#pragma once
#include <string>
#include <string_view>
#include <vector>

/// The path ending with exactly one "/".
std::string AddEndSlash(std::string_view path);
/// Without the folder; and the folder with its "/".
std::string FileNameOf(std::string_view path);
std::string FolderOf(std::string_view path);
/// That in which the folder lies, whose name ends with "/".
std::string FolderAbove(std::string_view folder);
/// Without the dot, in lower case; empty without one.
std::string ExtensionOf(std::string_view path);
std::string ExtractFilenameNoExt(std::string_view path);
std::string LastFolder(std::string_view path);
/// The full path of a name, relative names resolved against the folder; empty for an empty name.
std::string MakeFilename(std::string_view name, std::string_view baseFolder);

/// The path with "/" for "\\".
std::string WithForwardSlashes(std::string_view path);
/// What follows the last "/" or "\\" of a path or address, and what stands up to and with it.
std::string ExternalFileName(std::string_view pathOrAddress);
std::string ExternalFilePath(std::string_view pathOrAddress);
/// A text as a name of a file that every system takes: the name of the local copy of an outside object.
std::string GetFileName(std::string_view address);

/// The parts between the slashes, without "." and with ".." taken back. A ".." above the start stays.
std::vector<std::string_view> PlainParts(std::string_view path);
/// Without "." and "..", and with single slashes.
std::string PlainPath(std::string_view path);
/// True when `path` lies inside `folder` after "." and ".." are resolved.
bool IsInside(std::string_view path, std::string_view folder);
