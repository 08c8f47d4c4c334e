#include "shared/StoredPaths.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <array>
#include <cctype>
#include <chrono>
#include <climits>
#include <cstdlib>
#include <dirent.h>
#include <map>
#include <memory>
#include <mutex>
#include <sys/stat.h>
#include <vector>

namespace {

bool Exists(const std::string &path) {
  struct stat info;
  return stat(path.c_str(), &info) == 0;
}

/// The person's own home, or a folder that it lies in. Another one whose name differs in case alone is somebody else's.
bool LeadsHome(const std::string &folder) {
  const char *home = std::getenv("HOME");
  return home && AddEndSlash(home).starts_with(folder + "/") && DirectoryExists(folder);
}

/// With "." and "..": none at all are in a folder that can't be read.
std::vector<std::string> NamesIn(const std::string &folder) {
  std::vector<std::string> names;
  DIR *entries = opendir(folder.c_str());
  if (!entries) return names;
  while (const dirent *entry = readdir(entries)) names.push_back(entry->d_name);
  closedir(entries);
  std::sort(names.begin(), names.end());
  return names;
}

/// Those of the folder, which may lie on a slow share and be asked for each picture of a message: it is read again only when
/// it has changed.
std::shared_ptr<const std::vector<std::string>> KnownNamesIn(const std::string &folder) {
  struct TKnown {
    int64_t Time = 0;
    std::shared_ptr<const std::vector<std::string>> Names;
  };
  constexpr size_t mostFolders = 100;
  constexpr int64_t coarsest = 3'000'000'000; // nanoseconds: within two seconds some disks tell no change from another
  static std::mutex mutex;
  static std::map<std::string, TKnown> known;
  const int64_t time = FileTime(folder);
  {
    const std::lock_guard lock(mutex);
    if (const auto found = known.find(folder); found != known.end() && found->second.Time == time)
      return found->second.Names;
  }
  const auto names = std::make_shared<const std::vector<std::string>>(NamesIn(folder));
  const std::chrono::nanoseconds now = std::chrono::system_clock::now().time_since_epoch();
  if (names->empty() || now.count() < time + coarsest) return names;
  const std::lock_guard lock(mutex);
  if (known.size() >= mostFolders) known.clear();
  known[folder] = {time, names};
  return names;
}

/// What exists and has these parts, from `first` on, below `folder`. The exact names come first, then those that differ in
/// case alone: the deepest before others, since the beginning of a path is mostly right.
std::string FindParts(const std::string &folder, const std::vector<std::string_view> &parts, size_t first) {
  std::string path = folder;
  std::vector<size_t> starts;
  for (size_t i = first; i < parts.size(); ++i) {
    starts.push_back(path.size());
    path.append(parts[i]) += i + 1 < parts.size() ? "/" : "";
  }
  if (Exists(path)) return path;
  if (starts.empty()) return "";
  size_t index = starts.size() - 1;
  while (index > 0 && !DirectoryExists(path.substr(0, starts[index]))) --index;
  for (;; --index) {
    const std::string parent = path.substr(0, starts[index]);
    const std::string_view part = parts[first + index];
    if (LeadsHome(parent + std::string(part))) return "";
    const auto names = KnownNamesIn(parent);
    for (const std::string &name : *names) {
      if (name == part || !EqualNoCase(name, part)) continue;
      const bool isLast = first + index + 1 == parts.size();
      const std::string found = FindParts(parent + name + (isLast ? "" : "/"), parts, first + index + 1);
      if (!found.empty()) return found;
    }
    if (index == 0) return "";
  }
}

/// The existing path, empty when there is none.
std::string FindExisting(const std::string &path) {
  if (path.empty() || Exists(path)) return path;
  if (path.size() >= PATH_MAX) return ""; // no system has it, and each of its folders would be looked for
  const std::string start = path.starts_with('/') ? "/" : "./";
  std::string found = FindParts(start, PlainParts(path), 0);
  if (found.empty()) return "";
  if (start == "./") found.erase(0, 2);
  if (path.ends_with('/') && !found.ends_with('/')) found += '/';
  return found;
}

bool BeginsWithDrive(std::string_view path) {
  return path.size() >= 2 && std::isalpha(static_cast<unsigned char>(path[0])) && path[1] == ':' &&
         (path.size() == 2 || path[2] == '/' || path[2] == '\\');
}

/// The scheme in lower case, without ":"; empty without one.
std::string SchemeOf(std::string_view reference) {
  const size_t colon = reference.find(':');
  if (colon == std::string_view::npos || colon == 0 || !std::isalpha(static_cast<unsigned char>(reference[0])))
    return "";
  for (const char c : reference.substr(0, colon))
    if (!std::isalnum(static_cast<unsigned char>(c)) && c != '+' && c != '-' && c != '.') return "";
  return LowerText(reference.substr(0, colon));
}

/// Undoes percent-encoding. A path has no zero byte, behind which the system would see its end.
std::string DecodePath(std::string_view text) {
  std::string path = WithForwardSlashes(HTTPDecode(text, true));
  std::erase(path, '\0');
  return path;
}

/// "Preferences.ini" is in every campaign's folder.
bool IsCampaignFolder(const std::string &folder) { return !FindExisting(folder + "Preferences.ini").empty(); }

/// The entry inside the campaign whose path ends as `path` does; empty when it has none.
std::string FindByTail(const std::string &path, const std::string &campaignFolder) {
  const std::string asItStands = FindExisting(path);
  const auto here = KnownNamesIn(campaignFolder);
  const auto isHere = [&](std::string_view name) {
    return std::any_of(here->begin(), here->end(), [&](const std::string &other) { return EqualNoCase(other, name); });
  };
  for (size_t slash = path.find('/'); slash != std::string::npos; slash = path.find('/', slash + 1)) {
    const std::string root = path.substr(0, slash + 1), tail = path.substr(slash + 1);
    if (tail.empty()) break;
    // A bare file name says too little: it must have been in a folder of the campaign's name.
    if (tail.find('/') == std::string::npos && !EqualNoCase(LastFolder(root), LastFolder(campaignFolder))) continue;
    if (!isHere(tail.substr(0, tail.find('/')))) continue;
    const std::string found = FindExisting(campaignFolder + tail);
    // The same tail outside any campaign is another file ("/home/ann/Html/offer.pdf").
    if (!found.empty() && (asItStands.empty() || IsCampaignFolder(root))) return found;
  }
  // A synchronizing tool may still bring it. Where the path leads to a file, that is the same campaign at another place.
  for (const std::string_view part : {"/Html/Included/", "/Html/Cache/", "/Attached/"})
    if (const size_t at = PosFromNoCase(part, path); at != path.npos)
      if (asItStands.empty() || EqualNoCase(LastFolder(path.substr(0, at + 1)), LastFolder(campaignFolder)))
        return campaignFolder + std::string(part.substr(1)) + path.substr(at + part.size());
  return "";
}

} // namespace

void ReplacePath(std::string &path, std::string_view oldRoot, std::string_view newRoot) {
  if (path.size() > oldRoot.size() && path[oldRoot.size()] == '/' && BeginsNoCase(path, oldRoot))
    path.replace(0, oldRoot.size(), newRoot);
}

std::string FindWhateverCase(const std::string &path) {
  const std::string found = FindExisting(path);
  return found.empty() ? path : found;
}

std::string ResolveStoredPath(std::string_view stored, const std::string &campaignFolder) {
  if (SchemeOf(stored) == "file") return ResolveStoredPath(PathOfReference(stored).value_or(""), campaignFolder);
  if (stored.empty()) return "";
  const std::string folder = AddEndSlash(campaignFolder);
  std::string path = WithForwardSlashes(stored);
  if (!IsValidUtf8(path) && !Exists(path)) path = DecodeMixed(path); // "th%E9.png" of an older page
  if (!path.starts_with('/') && !BeginsWithDrive(path)) return FindWhateverCase(MakeFilename(path, folder));
  // "C:" and the first "/" of "//server" can't be taken back by "..".
  const size_t start = BeginsWithDrive(path) ? 2 : path.starts_with("//") ? 1 : 0;
  path = path.substr(0, start) + PlainPath(path.substr(start));
  if (IsInside(path, folder)) return FindWhateverCase(path);
  const std::string inside = FindByTail(path, folder);
  return inside.empty() ? FindWhateverCase(path) : inside;
}

ReferenceKind KindOfReference(std::string_view reference) {
  reference = TrimView(reference);
  if (reference.empty()) return ReferenceKind::Empty;
  if (reference.front() == '#') return ReferenceKind::Anchor;
  if (reference.front() == '{') return ReferenceKind::MergeField;
  if (BeginsWithDrive(reference)) return ReferenceKind::LocalFile;
  const std::string scheme = SchemeOf(reference);
  if (scheme == "file") return ReferenceKind::LocalFile;
  if (scheme == "cid") return ReferenceKind::Cid;
  if (scheme == "mailto") return ReferenceKind::Mail;
  static constexpr std::array network = {"http", "https", "ftp", "ftps", "news", "telnet", "wais", "gopher"};
  if (std::find(network.begin(), network.end(), scheme) != network.end()) return ReferenceKind::Web;
  if (!scheme.empty()) return ReferenceKind::Other;
  if (reference.starts_with("//")) return ReferenceKind::Web;
  const bool backslash = reference.substr(0, reference.find_first_of("?#")).find('\\') != std::string_view::npos;
  return backslash ? ReferenceKind::LocalFile : ReferenceKind::SitePath;
}

std::string FileUrl(std::string_view path) {
  std::string url = path.starts_with('/') ? "file://" : "file:///";
  for (const char c : path) {
    const auto byte = static_cast<unsigned char>(c);
    if ((byte < 128 && std::isalnum(byte)) || std::string_view("/-_.~:,").find(c) != std::string_view::npos) url += c;
    else url.append({'%', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]});
  }
  return url;
}

std::string WithoutFolder(const std::string &text, const std::string &folder) {
  return Replace(Replace(text, FileUrl(folder), ""), folder, "");
}

std::optional<std::string> PathOfReference(std::string_view reference) {
  reference = TrimView(reference);
  if (KindOfReference(reference) != ReferenceKind::LocalFile) return std::nullopt;
  if (SchemeOf(reference) != "file") return DecodePath(reference);
  reference.remove_prefix(5);
  std::string path = DecodePath(reference.substr(0, reference.find_first_of("?#")));
  if (path.starts_with("///")) path.erase(0, 2);
  else if (BeginsNoCase(path, "//localhost/")) path.erase(0, 11);
  // "file:///C|/" is an older form; the "|" of a name is escaped.
  const bool olderDrive = reference.find('|') != std::string_view::npos;
  if (olderDrive && path.size() > 2 && path[0] == '/' && path[2] == '|') path[2] = ':';
  if (path.starts_with('/') && BeginsWithDrive(std::string_view(path).substr(1))) path.erase(0, 1);
  return path;
}
