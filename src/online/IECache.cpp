/*
 * Keeps web answers as pairs of files in one folder; the object itself holds nothing but the
 * folder's name. Store writes the data and then, through WriteHead, the head that points at it;
 * WriteHead also removes the data file it replaces and calls MakeRoom. Renew takes the same path
 * with the old data, which only moves the time of fetching. GetEntryInfo reads a head back, checks
 * it and works out from the stored headers how long the copy is fresh, so a change to the head's
 * layout must be made both there and in WriteHead.
 */
#include "online/IECache.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "engine/blocks/Md5.h"
#include "online/AnswerText.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <ctime>
#include <curl/curl.h>
#include <filesystem>
#include <vector>

namespace fs = std::filesystem;

namespace {

// In bytes: 20 MiB for one answer, 200 MiB for the folder.
constexpr int64_t largestEntry = 20 << 20, largestCache = 200 << 20;

// curl_getdate gives -1 for a date it can't read, so missing, unreadable and pre-1970 dates all
// become 0, which LocalFromSeconds turns into no date.
int64_t HttpSeconds(const std::string &date) {
  return date.empty() ? 0 : std::max<int64_t>(curl_getdate(date.c_str(), nullptr), 0);
}

TDateTime LocalFromSeconds(int64_t seconds) {
  return seconds <= 0 ? TDateTime() : UTCToLocal(TDateTime::FromUnixTime(seconds * 1000));
}

bool HasDirective(const std::string &cacheControl, std::string_view directive) {
  return PosFromNoCase(directive, cacheControl) != std::string_view::npos;
}

/// Until when the answer may be used without asking; a server that says nothing gets a tenth of the age that its
/// document had, at most a day.
int64_t ExpirySeconds(std::string_view headers, int64_t fetched) {
  // The first rule that applies wins: no-cache, max-age, Expires, then the guess from the
  // document's age.
  const std::string control = HeaderValue(headers, "Cache-Control");
  if (HasDirective(control, "no-cache")) return 0;
  // The 8 skips "max-age=" and atoll stops at the first character that is no digit: fetched at
  // 1000, "public, max-age=60, private" gives 1060.
  if (const size_t at = PosFromNoCase("max-age=", control); at != std::string::npos)
    return fetched + std::atoll(control.c_str() + at + 8);
  if (const std::string expires = HeaderValue(headers, "Expires"); !expires.empty()) return HttpSeconds(expires);
  const int64_t modified = HttpSeconds(HeaderValue(headers, "Last-Modified"));
  // A document changed 100 hours before it was fetched stays fresh for 10 hours, one older than
  // ten days for 24. A change date after the fetch gives a negative age, held at 0, so the copy is
  // stale at once.
  return modified == 0 ? 0 : fetched + std::clamp<int64_t>((fetched - modified) / 10, 0, 24 * 3600);
}

bool MayBeKept(std::string_view headers) {
  return !HasDirective(HeaderValue(headers, "Cache-Control"), "no-store") && HeaderValue(headers, "Vary") != "*";
}

} // namespace

std::string TIECache::DefaultFolder() {
  // Only absolute paths count; without a usable HOME either, the folder for temporary files takes
  // its place.
  if (const char *caches = std::getenv("XDG_CACHE_HOME"); caches && *caches == '/')
    return AddEndSlash(caches) + "Tovarelle/Web/";
  const char *home = std::getenv("HOME");
  return AddEndSlash(home && *home == '/' ? home : fs::temp_directory_path().string()) + ".cache/Tovarelle/Web/";
}

TIECache::TIECache(const std::string &folder) : folder_(AddEndSlash(folder)) {}

std::string TIECache::HeadFile(std::string_view url) const {
  // The digest makes a file name of fixed length from any address. The address itself is the
  // head's first line, so GetEntryInfo notices when two share a digest.
  return folder_ + MD5DigestToStr(MD5String(url)) + ".head";
}

std::string TIECache::DataFile(std::string_view url) const {
  // A new name each time: who reads the former copy reads it to its end.
  static std::atomic<unsigned> count = 0;
  const std::string extension = UrlToExt(url);
  // An extension that is longer than five characters or holds anything but letters and digits is
  // left out of the name.
  const bool plain =
      extension.size() <= 5 && std::ranges::all_of(extension, [](unsigned char c) { return std::isalnum(c); });
  // The time keeps names apart between runs of the program, the counter within the same second.
  return MD5DigestToStr(MD5String(url)) + "-" + std::to_string(std::time(nullptr)) + "-" + std::to_string(++count) +
         (plain && !extension.empty() ? "." + extension : "");
}

std::optional<TCacheEntry> TIECache::GetEntryInfo(std::string_view url) const {
  std::optional<std::string> head;
  try {
    head = ReadFileIfExists(HeadFile(url));
  } catch (const EFileError &) {
  }
  if (!head) return std::nullopt;
  const std::vector<std::string> lines = StringToList(*head, '\n');
  if (lines.size() < 4 || lines[0] != url) return std::nullopt;
  TCacheEntry entry;
  entry.SourceUrlName = url;
  entry.LocalFileName = folder_ + FileNameOf(lines[1]);
  if (!FileExists(entry.LocalFileName)) return std::nullopt;
  entry.FileExtension = ExtensionOf(entry.LocalFileName);
  // The 3 stands for the line ends after address, file name and time: in "u\nd\n5\nHTTP" the
  // headers begin at 1 + 1 + 1 + 3 = 6.
  entry.HeaderInfo = head->substr(lines[0].size() + lines[1].size() + lines[2].size() + 3);

  const int64_t fetched = converttoint(lines[2]), expires = ExpirySeconds(entry.HeaderInfo, fetched);
  entry.LastSyncTime = LocalFromSeconds(fetched);
  entry.ExpireTime = LocalFromSeconds(expires);
  entry.Fresh = std::time(nullptr) < expires;
  entry.LastModifiedTime = LocalFromSeconds(HttpSeconds(HeaderValue(entry.HeaderInfo, "Last-Modified")));
  // FileTime counts in nanoseconds. It is read before the file is touched below, so the entry
  // shows the use before this one.
  entry.LastAccessTime = LocalFromSeconds(FileTime(entry.LocalFileName) / 1'000'000'000);
  std::error_code ignored;
  fs::last_write_time(entry.LocalFileName, fs::file_time_type::clock::now(), ignored); // what is used stays longest
  return entry;
}

bool TIECache::DeleteEntry(std::string_view url) const {
  const std::optional<TCacheEntry> entry = GetEntryInfo(url);
  if (!entry) return false;
  std::error_code ignored;
  fs::remove(HeadFile(url), ignored);
  fs::remove(entry->LocalFileName, ignored);
  // Errors while removing are ignored: true says that there was an entry, not that both files are
  // gone.
  return true;
}

void TIECache::Store(std::string_view url, std::string_view headers, std::string_view content) const {
  if (!MayBeKept(headers) || static_cast<int64_t>(content.size()) > largestEntry) return;
  try {
    ForcePath(folder_);
    const std::string name = DataFile(url);
    // Data before head: a head never names a file that isn't written yet, and when the data can't
    // be written, the former entry stays whole.
    WritePrivateFile(folder_ + name, content);
    WriteHead(url, name, headers);
  } catch (const EFileError &) { // a full disk costs the copy, not the answer
  }
}

void TIECache::StoreFile(std::string_view url, std::string_view headers, const std::string &file) const {
  // Asked before reading, so that a huge file isn't loaded only for Store to refuse it.
  if (FileSize(file) > largestEntry) return;
  try {
    Store(url, headers, ReadFile(file));
  } catch (const EFileError &) {
  }
}

void TIECache::Renew(const TCacheEntry &entry) const {
  try {
    // The stored headers count anew from now: with max-age=60, a copy renewed at 5000 is fresh
    // until 5060.
    WriteHead(entry.SourceUrlName, FileNameOf(entry.LocalFileName), entry.HeaderInfo);
  } catch (const EFileError &) {
  }
}

void TIECache::WriteHead(std::string_view url, const std::string &dataFile, std::string_view headers) const {
  // Must be read before the new head overwrites the old one, or the name of the replaced data file
  // would be lost. Renew passes the same name, and then nothing is removed.
  const std::optional<TCacheEntry> former = GetEntryInfo(url);
  std::string head(url);
  head += "\n" + dataFile + "\n" + std::to_string(std::time(nullptr)) + "\n";
  WritePrivateFile(HeadFile(url), head.append(headers));
  std::error_code ignored;
  if (former && FileNameOf(former->LocalFileName) != dataFile) fs::remove(former->LocalFileName, ignored);
  MakeRoom();
}

void TIECache::MakeRoom() const {
  struct TFile {
    fs::file_time_type time;
    int64_t size;
    fs::path path;
  };
  std::vector<TFile> files;
  int64_t total = 0;
  std::error_code ignored;
  for (const auto &item : fs::directory_iterator(folder_, ignored)) {
    files.push_back({item.last_write_time(ignored), static_cast<int64_t>(item.file_size(ignored)), item.path()});
    total += files.back().size;
  }
  if (total <= largestCache) return;
  std::ranges::sort(files, {}, &TFile::time);
  for (const TFile &file : files) {
    // Clears down to 150 MiB rather than just below the limit, so that the next answers fit
    // without another clearing. Head and data count as separate files here; once either is gone,
    // GetEntryInfo finds no entry.
    if (total <= largestCache * 3 / 4) break;
    total -= file.size;
    fs::remove(file.path, ignored);
  }
}
