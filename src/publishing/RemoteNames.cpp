/*
 * Decides by content first and name second what may lie on a web site, and under which name. A
 * picture is known by its bytes, anything else by an extension in the plain list. Names are made
 * safe, then kept apart by TRemoteNames, and encoded last, since the encoded form belongs in an
 * address and not on the server's disk.
 */
#include "publishing/RemoteNames.h"
#include "base/Paths.h"
#include "base/Utf8.h"
#include "message/PictureFormats.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <algorithm>

namespace {

constexpr std::string_view PictureNames[] = {"png", "jpg", "jpeg", "gif", "bmp", "webp"};
/// What servers hand out as it is, and browsers only show.
constexpr std::string_view PlainNames[] = {"css",  "svg", "ico", "mp3",  "wav",  "mid",
                                           "midi", "ttf", "otf", "woff", "woff2"};

template <class TNames> bool IsOneOf(std::string_view extension, const TNames &names) {
  return std::find(std::begin(names), std::end(names), extension) != std::end(names);
}

} // namespace

bool MayLieOnSite(std::string_view name, std::string_view content) {
  return !PictureExtension(content).empty() ||
         (IsOneOf(ExtensionOf(GetFileName(TrimCtrlChars(name))), PlainNames) && !IsDrawingWithProgram(content));
}

std::string SafeRemoteName(std::string_view name, std::string_view content) {
  // Some servers write other letters in a way of their own, and then nobody finds the file.
  std::string safe;
  const std::string whole = GetFileName(TrimCtrlChars(name));
  for (const char *at = whole.data(), *end = at + whole.size(); at < end;) {
    const char *const from = at;
    const bool isPlain = NextCharacter(at, end) < 0x80;
    safe += isPlain ? std::string(from, at) : FoldText({from, at});
  }
  std::string extension = ExtensionOf(safe);
  std::ranges::replace_if(
      safe,
      [](char c) {
        return !((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '.' || c == '-');
      },
      '_');
  const std::string kind = PictureExtension(content);
  // A picture may keep any picture extension, even that of another format. Otherwise the whole
  // name becomes the stem and the bytes give the extension: "a.php" that holds a PNG turns into
  // "a_php.png", and without a known kind it ends as "a_php".
  const bool fits = kind.empty() ? IsOneOf(extension, PlainNames) : IsOneOf(extension, PictureNames);
  // Some servers look at each part between dots.
  std::string stem = fits ? ExtractFilenameNoExt(safe) : safe;
  if (!fits) extension = kind;
  std::replace(stem.begin(), stem.end(), '.', '_');
  if (Trim(stem).empty()) stem = "object";
  return extension.empty() ? stem : stem + "." + extension;
}

std::string EncodeRemoteName(std::string_view name) { return Replace(HTTPEncode(name), "%40", "@"); }

std::string TRemoteNames::Take(const std::string &name) {
  const std::string stem = ExtractFilenameNoExt(name), extension = name.substr(stem.size());
  std::string free = name;
  // The insert both tests and reserves. After "a.png", the name "A.png" is found in lower case and
  // becomes "A_1.png", with its own letter case kept.
  for (int number = 1; !names_.insert(LowerText(free)).second; ++number)
    free = stem + "_" + std::to_string(number) + extension;
  return free;
}
