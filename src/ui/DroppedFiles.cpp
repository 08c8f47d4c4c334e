/*
 * Picks the local files out of dragged data, in their order, and skips other addresses.
 */
#include "ui/DroppedFiles.h"
#include <QMimeData>
#include <QUrl>

std::vector<std::string> FilesOf(const QMimeData &data) {
  std::vector<std::string> files;
  for (const QUrl &url : data.urls())
    if (url.isLocalFile()) files.push_back(url.toLocalFile().toStdString());
  return files;
}
