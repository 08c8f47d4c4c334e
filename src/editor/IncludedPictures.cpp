/*
 * Copies pictures and other shown files into the campaign's folder and gives back the file address
 * under which the message shows them. Single pictures come through Take, TakeNamed or TakeBytes,
 * whole HTML through TakeData or TakeObjects, a chosen file through CheckFileName. Take, TakeNamed
 * and TakeBytes lead to Taken for each new copy, which keeps an untouched version, lets Lighten
 * make a smaller one and tells OnTaken. These three answer with an empty string where nothing
 * could be taken. The functions given as Draw, Lighten and OnTaken may be unset and are tested
 * before each call.
 */
#include "editor/IncludedPictures.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/QualityCache.h"
#include "message/HtmlReferences.h"
#include "message/HtmlTokens.h"
#include "message/PhotoNotes.h"
#include "message/PhysicalUrl.h"
#include "message/PictureFormats.h"
#include "shared/FileTrees.h"
#include "shared/OwnFiles.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <QByteArray>
#include <ctime>
#include <filesystem>
#include <functional>
#include <optional>
#include <set>

namespace {

// TakeFile compares this with the size on disk before it reads anything, so a larger file is not
// loaded into memory.
constexpr int64_t LargestPicture = 50'000'000; // bytes

/// "data:image/png;base64,..."
std::string BytesOfData(std::string_view address) {
  const size_t comma = address.find(',');
  if (comma == std::string_view::npos) return "";
  const QByteArray data =
      QByteArray::fromPercentEncoding(QByteArray(address.data() + comma + 1, qsizetype(address.size() - comma - 1)));
  // Percent signs are undone first, because the "+" and "=" of base64 may be written as "%2B" and
  // "%3D". The mark counts only before the comma: "data:,a%20b" gives the plain bytes "a b".
  const bool isBase64 = PosFromNoCase(";base64", address.substr(0, comma)) != std::string_view::npos;
  return (isBase64 ? QByteArray::fromBase64(data) : data).toStdString();
}

/// Office programs put the pictures of what is being copied into the temporary folder. Other things lie there for days.
bool IsMadeForClipboard(const std::string &file) {
  // File times are compared in nanoseconds, so the seconds of the clock are scaled up. An hour is
  // 3.6 million million of them, which needs 64 bits.
  constexpr int64_t longest = int64_t{3600} * 1'000'000'000; // nanoseconds
  return FileTime(file) > int64_t{std::time(nullptr)} * 1'000'000'000 - longest &&
         !FileInside(std::filesystem::temp_directory_path().string(), file).empty();
}

/// "/proc/self/cwd/..." and "/dev/fd/7/..." would spare a stranger the name of this person, and a detour hides them.
bool NamesPerson(const std::string &path) {
  // A path with a detour differs from its normal form: "/home/a/../b" becomes "/home/b" and is
  // refused. The comparison works on the text alone.
  return std::filesystem::path(path).lexically_normal().native() == path && !path.starts_with("/proc/") &&
         !path.starts_with("/dev/");
}

/// Also what lies in the folder of a message.
bool IsMadeForOthers(const std::string &file) {
  const std::string folder = FolderOf(file);
  const bool isOfMessage = folder.ends_with(CampaignFolder::Included) || folder.ends_with(CampaignFolder::Cache);
  return isOfMessage ? NamesPerson(file) && !FileInside(folder, file).empty() : IsMadeForClipboard(file);
}

} // namespace

// Compares the whole contents, not checksums, so both files are read into memory. Two files that
// are both missing don't count as the same.
bool SameCRC(const std::string &file1, const std::string &file2) {
  return FileExists(file1) && FileExists(file2) &&
         WithoutPhotoNotes(ReadFile(file1)) == WithoutPhotoNotes(ReadFile(file2));
}

std::string TIncludedPictures::Take(const std::string &reference) const {
  if (BeginsNoCase(reference, "data:")) return TakeBytes(BytesOfData(reference), "image");
  const auto path = PathOfReference(reference);
  if (folder_.empty() || !path) return "";
  const std::string file = FindWhateverCase(*path);
  // What lies in the campaign already gets its address without a second copy, and OnTaken isn't
  // called for it.
  if (IsInside(file, folder_ + CampaignFolder::Included) || IsInside(file, folder_ + CampaignFolder::Cache))
    return FileExists(file) ? FileUrl(file) : "";
  return TakeFile(file);
}

std::string TIncludedPictures::TakeNamed(const std::string &reference) const {
  const auto path = PathOfReference(reference);
  // A reference without a path goes on to Take, which accepts it only as "data:".
  return !path || IsMadeForClipboard(FindWhateverCase(*path)) ? Take(reference) : "";
}

std::string TIncludedPictures::TakeFile(const std::string &path) const {
  try {
    if (!FileExists(path) || FileSize(path) > LargestPicture) return "";
    const std::string bytes = ReadFile(path);
    // A drawing has to be tried before the next test, which would turn it away. It comes in as PNG
    // under its old name, "logo.svg" as "logo.png".
    if (const std::string drawn = Drawn(bytes); !drawn.empty()) return TakeBytes(drawn, ExtractFilenameNoExt(path));
    if (PictureExtension(bytes).empty()) return "";
    const std::string copy = CopyFile2Campaign(folder_, CampaignPart::Included, path);
    return Taken(copy);
  } catch (const EFileError &) {
    return "";
  }
}

std::string TIncludedPictures::Drawn(std::string_view bytes) const {
  // Bytes with a known picture extension are not drawn. That also ends the recursion in TakeBytes:
  // the PNG that Draw gives has an extension, so the second call goes on to the copy.
  return Draw && PictureExtension(bytes).empty() && IsPictureContent(bytes) ? Draw(bytes) : "";
}

std::string TIncludedPictures::TakeBytes(std::string_view bytes, const std::string &name) const {
  if (const std::string drawn = Drawn(bytes); !drawn.empty()) return TakeBytes(drawn, name);
  const std::string extension = PictureExtension(bytes);
  if (folder_.empty() || extension.empty()) return "";
  const std::string copy = CopyFile2Campaign(folder_, name + "." + extension, bytes);
  return Taken(copy);
}

std::string TIncludedPictures::Taken(const std::string &copy) const {
  // The untouched version has to be kept before Lighten runs, or there would be only the smaller
  // picture to go back to.
  TQualityCache(folder_).CopyToQualityCache(copy);
  const std::string address = FileUrl(Lighten ? Lighten(folder_, copy) : copy);
  if (OnTaken) OnTaken(address);
  return address;
}

std::string TIncludedPictures::TakeData(std::string_view html) const {
  if (PosFromNoCase("data:", html) == html.npos) return std::string(html);
  return THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    ChangeAddresses(item, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
      if (!BeginsNoCase(address, "data:") || place == AddressPlace::Link || place == AddressPlace::FormAction)
        return {};
      const std::string taken = Take(std::string(address));
      // When the picture can't be taken, the address stays as it was, with the data in it.
      return taken.empty() ? std::nullopt : std::optional(taken);
    });
  });
}

std::string TIncludedPictures::TakeObjects(std::string_view html, std::string_view before) const {
  std::set<std::string, std::less<>> known;
  // The walk only collects addresses, and its result is dropped. Without "file:" in the earlier
  // source there is no need for it.
  if (PosFromNoCase("file:", before) != before.npos)
    ChangeAddressesOf(before, [&](std::string_view address, AddressPlace) -> std::optional<std::string> {
      known.emplace(address);
      return {};
    });
  // TakeData goes first: the pictures it brings in get addresses below "Html/", which the test
  // there then passes over.
  return THTMLPARSER::Rewrite(TakeData(html), [&](THTMLITEM &item) {
    ChangeAddresses(item, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
      const auto path = PathOfReference(address);
      if (!path || place == AddressPlace::Link || place == AddressPlace::FormAction) return {};
      if (IsInside(*path, folder_ + "Html/") || known.contains(address)) return {};
      const std::string file = FindWhateverCase(*path);
      if (!FileExists(file) || !IsMadeForOthers(file)) return {};
      const bool isPicture = !PictureExtension(ReadFile(file).substr(0, 64)).empty();
      // The beginning of the file tells whether it is a picture; style sheets and sounds go by
      // extension. Another kind, such as "notes.txt", loses its address, so the message no longer
      // names it.
      if (!isPicture && !IsOneOf(ExtensionOf(file), {"css", "mp3", "wav", "ogg", "mid", "midi", "swf"}))
        return "about:blank";
      return FileUrl(CopyFile2Campaign(folder_, CampaignPart::Included, file));
    });
  });
}

std::string TIncludedPictures::CheckFileName(const std::string &source) const {
  if (IsExternal(source)) return source;
  const auto path = PathOfReference(source);
  const std::string file = path ? FindWhateverCase(*path) : "";
  if (folder_.empty() || !FileExists(file)) return "";
  const std::string copy = CopyFile2Campaign(folder_, CampaignPart::Included, file);
  // When the copy is the chosen file itself, it lay in the campaign before and nothing new came in
  // to be kept.
  if (copy != file) TQualityCache(folder_).CopyToQualityCache(copy);
  return FileUrl(copy);
}
