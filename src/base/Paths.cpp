/*
 * Works on the text of paths alone and never asks the disk, so links aren't followed and ".."
 * takes back the name before it. PlainParts does the splitting on which PlainPath, MakeFilename
 * and IsInside rest; its views point into the caller's text, which must outlive them. The other
 * functions mostly cut at the last slash or dot.
 */
#include "base/Paths.h"
#include <algorithm>
#include <vector>

std::vector<std::string_view> PlainParts(std::string_view path) {
  std::vector<std::string_view> parts;
  const bool absolute = path.starts_with('/');
  while (!path.empty()) {
    const std::string_view part = path.substr(0, path.find('/'));
    // The last part has no slash behind it, so the step is capped at what is left.
    path.remove_prefix(std::min(path.size(), part.size() + 1));
    if (part.empty() || part == ".") continue;
    // With nothing left to take back, ".." is dropped from an absolute path and kept in a relative
    // one: "/a/../../b" gives "b", but "a/../../b" gives ".." and "b".
    if (part != "..") parts.push_back(part);
    else if (!parts.empty() && parts.back() != "..") parts.pop_back();
    else if (!absolute) parts.push_back(part);
  }
  return parts;
}

std::string PlainPath(std::string_view path) {
  std::string result = path.starts_with('/') ? "/" : "";
  for (const std::string_view part : PlainParts(path)) result.append(part) += '/';
  // The size test spares the slash of the root.
  if (!path.ends_with('/') && result.size() > 1) result.pop_back();
  return result;
}

std::string AddEndSlash(std::string_view path) {
  const size_t last = path.find_last_not_of('/');
  // An empty path becomes "/", as does one of slashes only.
  return std::string(path.substr(0, last == std::string_view::npos ? 0 : last + 1)) + "/";
}

// Without a slash rfind gives npos, and npos + 1 is 0: the whole text is the name, and FolderOf
// gives nothing.
std::string FileNameOf(std::string_view path) { return std::string(path.substr(path.rfind('/') + 1)); }

std::string FolderOf(std::string_view path) { return std::string(path.substr(0, path.rfind('/') + 1)); }

// The end slash goes first, so that the search finds the one before it: "/a/b/" gives "/a/", and
// "/" gives an empty text.
std::string FolderAbove(std::string_view folder) { return FolderOf(folder.substr(0, folder.size() - 1)); }

std::string ExtensionOf(std::string_view path) {
  const std::string name = FileNameOf(path);
  // Sought in the name only, since folders may have dots too: "/a.b/c" has no extension.
  const size_t dot = name.rfind('.');
  if (dot == std::string::npos) return "";
  std::string extension = name.substr(dot + 1);
  for (char &letter : extension)
    if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
  return extension;
}

std::string ExtractFilenameNoExt(std::string_view path) {
  const std::string name = FileNameOf(path);
  return name.substr(0, name.rfind('.'));
}

std::string LastFolder(std::string_view path) {
  // "/a/b/" and "/a/b" both give "b"; a bare name lies in no folder that could be told.
  if (path.ends_with('/')) path.remove_suffix(1);
  else if (path.find('/') == std::string_view::npos) return "";
  return FileNameOf(path);
}

std::string MakeFilename(std::string_view name, std::string_view baseFolder) {
  if (name.empty()) return "";
  return PlainPath(name.starts_with('/') ? std::string(name) : AddEndSlash(baseFolder) + std::string(name));
}

std::string WithForwardSlashes(std::string_view path) {
  std::string result(path);
  std::replace(result.begin(), result.end(), '\\', '/');
  return result;
}

std::string ExternalFileName(std::string_view pathOrAddress) {
  return std::string(pathOrAddress.substr(pathOrAddress.find_last_of("/\\") + 1));
}

std::string ExternalFilePath(std::string_view pathOrAddress) {
  return std::string(pathOrAddress.substr(0, pathOrAddress.find_last_of("/\\") + 1));
}

std::string GetFileName(std::string_view address) {
  std::string name(address);
  std::replace_if(
      name.begin(), name.end(),
      [](char c) { return std::string_view("\"*/:<>?\\|").find(c) != std::string_view::npos; }, '_');
  return name;
}

bool IsInside(std::string_view path, std::string_view folder) {
  const auto parts = PlainParts(path), outer = PlainParts(folder);
  // Whole parts are compared, so "/ab" isn't inside "/a", nor is a folder inside itself. The last
  // test matters for relative paths: "../../x" begins like ".." but leads above it.
  return path.starts_with('/') == folder.starts_with('/') && parts.size() > outer.size() &&
         std::equal(outer.begin(), outer.end(), parts.begin()) && parts[outer.size()] != "..";
}
