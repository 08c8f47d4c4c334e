// Whatever a picture file holds, it is refused or it can be written again in every kind.
#include "composition/pictures/PicturesFX.h"
#include <cstdlib>

// EPictureError is the one accepted refusal; another exception or an abort counts as a finding.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  constexpr qint64 Quick = 100'000;
  try {
    const std::string_view file(reinterpret_cast<const char *>(data), size);
    const TPictureInfo info = ReadPictureInfo(file);
    const TPicture picture = ReadPicture(file);
    // For a JPEG the size told by the header has to match the decoded pixels.
    if (picture.Pixels.size() != info.Size && info.Kind == TPictureKind::itJpeg) std::abort();
    ReadPicture(file, {3, 2});
    // Writing every kind is slow, so larger pictures are only read.
    if (qint64(picture.Pixels.width()) * picture.Pixels.height() > Quick) return 0;
    // The crop reaches below the 5 rows of the resized picture, since 1 + 9 = 10.
    const TPictureChanges changes{.Width = 7, .Height = 5, .MirrorLeftRight = true, .Crop = {1, 1, 4, 9}};
    for (const TPictureChanges &change : {TPictureChanges{}, changes})
      for (const bool reduceColors : {false, true})
        if (ReadPicture(OptimizeImage(picture, change, TPictureKind::ItNone, reduceColors).Bytes).Pixels.isNull())
          std::abort();
  } catch (const EPictureError &) {
  }
  return 0;
}
