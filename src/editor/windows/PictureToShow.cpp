/*
 * Reads a picture file into memory and decodes it by the format found in its bytes; what can't be
 * read or recognised gives an empty image.
 */
#include "editor/windows/PictureToShow.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "message/PictureFormats.h"
#include <QBuffer>
#include <QImageReader>

QImage PictureToShow(const std::string &file, QSize most) {
  QByteArray bytes;
  try {
    bytes = QByteArray::fromStdString(ReadFileIfExists(file).value_or(""));
  } catch (const EFileError &) {
    return {};
  }
  const std::string format = PictureExtension({bytes.data(), static_cast<size_t>(bytes.size())});
  if (format.empty()) return {};
  QBuffer buffer(&bytes);
  buffer.open(QIODevice::ReadOnly);
  QImageReader reader(&buffer, QByteArray::fromStdString(format));
  const QSize size = reader.size();
  // An empty `most` sets no limit. Otherwise 800x600 under 640x640 is bounded to 640x600, differs,
  // and is refused.
  return !most.isEmpty() && size.boundedTo(most) != size ? QImage() : reader.read();
}
