// Paths and references as the program holds them, and as files written on any machine hold them.
//
// Inside, a path is absolute with "/", and a folder path ends with "/". Stored files come from other
// machines too: with "\", drive letters and other letter case. Only the operations here know that.
#pragma once
#include <optional>
#include <string>
#include <string_view>

/// The path ending with exactly one "/".
std::string AddEndSlash(std::string_view path);
/// Without the folder; and the folder with its "/".
std::string FileNameOf(std::string_view path);
std::string FolderOf(std::string_view path);
/// Without the dot, in lower case; empty without one.
std::string ExtensionOf(std::string_view path);
std::string ExtractFilenameNoExt(std::string_view path);
std::string LastFolder(std::string_view path);
/// The full path of a name, relative names resolved against the folder; empty for an empty name.
std::string MakeFilename(std::string_view name, std::string_view baseFolder);

/// The path with "/" for "\\".
std::string WithForwardSlashes(std::string_view path);
/// What follows the last "/" or "\\" of a path or address, and what stands up to and with it; empty without one.
std::string ExternalFileName(std::string_view pathOrAddress);
std::string ExternalFilePath(std::string_view pathOrAddress);
/// When the path lies in `oldRoot`, whatever the letter case, it moves to `newRoot`. Neither root ends with "/".
void ReplacePath(std::string &path, std::string_view oldRoot, std::string_view newRoot);
/// A text as a name of a file that every system takes: the name of the local copy of an outside object.
std::string GetFileName(std::string_view address);

/// The existing file or folder that `path` names when letter case doesn't count; `path` itself when none does.
std::string FindWhateverCase(const std::string &path);
/// True when `path` lies inside `folder` after "." and ".." are resolved.
bool IsInside(std::string_view path, std::string_view folder);

/// Where a path read from a stored file lies on this machine. An entry that was inside the campaign
/// where it was written ("C:\...\Html\Included\a.png") is found inside `campaignFolder` by its tail;
/// others are taken as they stand, with "/" for "\".
std::string ResolveStoredPath(std::string_view stored, const std::string &campaignFolder);

/// What an address in a message or in the lists of its objects refers to.
enum class ReferenceKind {
  Empty,
  LocalFile,  // "file:///...", a drive letter, "\\server\..." or any path with "\"
  Web,        // a scheme of the network, or "//host/..."
  SitePath,   // "/..." or a relative address: belongs to the page's site, never to the disk
  Cid,        // "cid:...": a part of the same message
  Anchor,     // "#..."
  Mail,       // "mailto:..."
  MergeField, // begins with a field in braces, known only for a recipient
  Other       // "javascript:", "data:", "tel:" ...
};
ReferenceKind KindOfReference(std::string_view reference);
/// "file:///" and the absolute path, with the characters escaped that an address can't hold.
std::string FileUrl(std::string_view path);
/// The path of a local reference in any of its forms, "/" for "\", percent escapes decoded; none for other kinds.
std::optional<std::string> PathOfReference(std::string_view reference);
