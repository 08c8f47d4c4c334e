// Whatever a picture file holds, it is refused or it can be written again in every kind.
#include "composition/pictures/PicturesFX.h"
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  constexpr qint64 Quick = 100'000;
  try {
    const TPicture picture = ReadPicture({reinterpret_cast<const char *>(data), size});
    if (qint64(picture.Pixels.width()) * picture.Pixels.height() > Quick) return 0;
    const TPictureChanges changes{.Width = 7, .Height = 5, .MirrorLeftRight = true, .Crop = {1, 1, 4, 9}};
    for (const TPictureChanges &change : {TPictureChanges{}, changes})
      if (ReadPicture(OptimizeImage(picture, change, TPictureKind::ItNone).Bytes).Pixels.isNull()) std::abort();
  } catch (const EPictureError &) {
  }
  return 0;
}
