// Paths and references as files written on any machine hold them: with "\\", drive letters and other letter case, or
// as addresses of a page. Only the operations here know that.
#pragma once
#include <optional>
#include <string>
#include <string_view>

/// When the path lies in `oldRoot`, whatever the letter case, it moves to `newRoot`. Neither root ends with "/".
void ReplacePath(std::string &path, std::string_view oldRoot, std::string_view newRoot);

/// The existing file or folder that `path` names when letter case doesn't count; `path` itself when none does.
std::string FindWhateverCase(const std::string &path);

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
/// What tells the same text from another wherever the folder lies: it leaves out the folder, also in addresses.
std::string WithoutFolder(const std::string &text, const std::string &folder);
/// The path of a local reference in any of its forms, "/" for "\", percent escapes decoded; none for other kinds.
std::optional<std::string> PathOfReference(std::string_view reference);
