/*
 * Makes changed versions of a message's pictures, starting from an untouched copy in the quality
 * cache instead of the last result, so that losses don't add up. A picture first has to go through
 * QualityGraphicJobFileNames, which stores that copy; QualityGraphicJob then writes a new file and
 * records which copy it came from, its size and its transforms. RestorePicture uses these records
 * to make a missing file again, and LightenPicture runs the whole chain for a picture that is too
 * large or unfit for mail.
 */
#include "composition/PictureJobs.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/CampaignFiles.h"
#include "campaign/QualityCache.h"
#include "composition/PictureProperties.h"
#include "composition/pictures/PicturesFX.h"
#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>

namespace {

using enum TPictureJob;

// One bit for each transform: 5 is 1 + 4 and sets the first and the third.
TPictureTransforms TransformsOf(int bits) { return {bool(bits & 1), bool(bits & 2), bool(bits & 4)}; }

// The mirrors are packed as 1 and 2 before GetTransforms joins them with the colours; both
// together give 3.
int BitsOf(const TPictureTransforms &transforms) {
  return TQualityCache::GetTransforms(transforms.ReduceColors,
                                      int(transforms.MirrorLeftRight) + 2 * int(transforms.MirrorTopBottom));
}

// Puts the number before the extension: "logo.png" with 7 gives "logo0007.png". The name must come
// without a folder, since the stem's length is used to find the rest.
std::string FourDigits(const std::string &name, int others) {
  const std::string stem = ExtractFilenameNoExt(name);
  return fmt::format("{}{:04}{}", stem, others, name.substr(stem.size()));
}

// The name decides, and the content only when the name tells no kind.
TPictureKind KindOf(const std::string &file, const TPictureInfo &info) {
  const TPictureKind named = GetFileType(file);
  return named == TPictureKind::ItNone ? info.Kind : named;
}

} // namespace

TPictureTransforms QualityGraphicTransformsDetails(const std::string &campaignFolder, const std::string &file) {
  return TransformsOf(TQualityCache(campaignFolder).Transformations(file));
}

std::string QualityGraphicJobFileNames(const std::string &campaignFolder, const std::string &file) {
  // The copy in the campaign is made first, as the cache entry belongs to that path and not to the
  // original file.
  const std::string included = CopyFile2Campaign(campaignFolder, CampaignPart::Included, file);
  TQualityCache(campaignFolder).CopyToQualityCache(included);
  return included;
}

QSize SharpSize(QSize shown, QSize untouched) {
  if (shown.isEmpty() || untouched.isEmpty()) return shown;
  // Keeps the result within the usual width, yet never asks for less than the shown size on that
  // account.
  const double most = std::max(1.0, double(TPictureProperties::UsualWidth) / shown.width());
  // The larger of the two ratios to the untouched picture. For 300 x 200 shown and 450 x 300
  // untouched it is 1.5, and the factor 2 is cut to that if the usual width allows it.
  const double own = std::max(double(untouched.width()) / shown.width(), double(untouched.height()) / shown.height());
  // Rounding may miss the untouched size by a pixel; the next line then takes that size exactly.
  const QSize size = shown * std::min({2.0, most, own}), off = size - untouched;
  return std::abs(off.width()) <= 1 && std::abs(off.height()) <= 1 ? untouched : size;
}

QSize UntouchedSize(const std::string &campaignFolder, const std::string &file) {
  const TQualityCache cache(campaignFolder);
  // The cache is asked only about files in the campaign's folder for included pictures; any other
  // file is its own untouched version.
  const bool isIncluded = FolderOf(file) == campaignFolder + CampaignFolder::Included;
  const std::string copy = isIncluded ? cache.GetQualityNameInCache(file) : "";
  return ReadPictureInfo(ReadFile(copy.empty() ? file : cache.GetQualityFolder() + copy)).Size;
}

std::string QualityGraphicJob(const std::string &campaignFolder, const std::string &file, const TPictureOrder &order) {
  const TQualityCache cache(campaignFolder);
  // The file needs an entry in the cache: everything below is made from the copy that this names.
  const std::string copy = cache.GetQualityNameInCache(file), folder = FolderOf(file);
  const std::string untouched = ReadFile(cache.GetQualityFolder() + copy);
  if (order.Job == Reset) {
    // The untouched bytes are stored as they are, without being encoded again, and the entry
    // records no transforms.
    const std::string made = KeepFile(folder, copy, untouched, FourDigits);
    cache.AddQualityCacheEntry(made, copy, 0);
    return made;
  }

  const TPictureInfo present = ReadPictureInfo(ReadFile(file));
  // Earlier transforms are carried over, because the work starts from the untouched copy and would
  // lose them. A mirror order gives the wanted state, not a flip of the present one.
  TPictureTransforms transforms = TransformsOf(cache.Transformations(file));
  if (order.Job == LowerWeight) transforms.ReduceColors = order.ReduceColors;
  if (order.Job == Mirror)
    transforms.MirrorLeftRight = order.MirrorLeftRight, transforms.MirrorTopBottom = order.MirrorTopBottom;
  // Jobs other than a resize keep the present size, which may differ from that of the untouched
  // copy.
  const QSize size = order.Job == Resize ? order.Size : present.Size;
  const TPictureChanges changes{.Width = size.width(),
                                .Height = size.height(),
                                .MirrorLeftRight = transforms.MirrorLeftRight,
                                .MirrorTopBottom = transforms.MirrorTopBottom,
                                .Crop = order.Job == Crop ? order.Crop : QRect()};
  const TOptimizedPicture made =
      OptimizeImage(ReadPicture(untouched, size), changes,
                    order.Job == LowerWeight ? order.Kind : KindOf(file, present), transforms.ReduceColors);
  // The name is built from the copy's, not from the last result's, so numbers don't pile up; the
  // extension follows the kind that was really made.
  const std::string path =
      KeepFile(folder, ExtractFilenameNoExt(copy) + std::string(PictureExtension(made.Kind)), made.Bytes, FourDigits);
  // After a crop the result becomes its own untouched copy, and later jobs start from it. After
  // other jobs the entry leads back to the old copy.
  if (order.Job == Crop) cache.CopyToQualityCache(path); // what was cut off is gone for good
  else cache.AddQualityCacheEntry(path, copy, BitsOf(transforms), {size.width(), size.height()});
  return path;
}

bool RestorePicture(const std::string &campaignFolder, const std::string &file) {
  const TQualityCache cache(campaignFolder);
  const std::string copy = cache.GetQualityNameInCache(file);
  // Nothing to do without a copy, and a file that exists is never overwritten.
  if (copy.empty() || FileExists(file)) return false;
  const TPictureTransforms transforms = TransformsOf(cache.Transformations(file));
  const auto [width, height] = cache.SizeOf(file);
  try {
    std::string bytes = ReadFile(cache.GetQualityFolder() + copy);
    // Without a recorded size or transform the copy itself is what the file held, so its bytes are
    // written unchanged.
    if (width > 0 || BitsOf(transforms) != 0)
      bytes = OptimizeImage(ReadPicture(bytes, {width, height}),
                            {.Width = width,
                             .Height = height,
                             .MirrorLeftRight = transforms.MirrorLeftRight,
                             .MirrorTopBottom = transforms.MirrorTopBottom},
                            GetFileType(file), transforms.ReduceColors)
                  .Bytes;
    WriteFile(file, bytes);
    // Records the same facts again once the file is written.
    cache.AddQualityCacheEntry(file, copy, BitsOf(transforms), {width, height});
    return true;
  } catch (const ETovarelle &) {
    return false; // it stays missing, which the message shows
  }
}

std::string LightenPicture(const std::string &folder, const std::string &file) {
  try {
    const TPictureInfo info = ReadPictureInfo(ReadFile(file));
    const QSize size = TPictureProperties::New(info.Size).Size.Pixels();
    const bool isForMail = info.Kind != TPictureKind::ItNone;
    // An animated picture stays as it is, as does one that already has the right size, isn't
    // turned and is of a known kind.
    if (info.IsAnimated || size.isEmpty() || (size == info.Size && !info.IsTurned && isForMail)) return file;
    // The inner call runs first and stores the untouched copy that the job reads.
    return QualityGraphicJob(folder, QualityGraphicJobFileNames(folder, file),
                             {.Job = TPictureJob::Resize, .Size = size});
  } catch (const ETovarelle &) {
    // A picture that can't be read or changed is used as it was, so the caller gets a path either
    // way.
    return file;
  }
}
