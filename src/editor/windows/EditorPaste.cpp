#include "editor/windows/EditorPaste.h"
#include "editor/PastedHtml.h"
#include "editor/windows/Editor.h"
#include "shared/Strings.h"
#include <QApplication>
#include <QBuffer>
#include <QImage>
#include <QMimeData>
#include <QUrl>
#include <algorithm>

namespace {

std::string PicturesOfFiles(const QMimeData &data, const TIncludedPictures &pictures) {
  std::string html;
  for (const QUrl &url : data.urls())
    if (url.isLocalFile()) html += PictureTag(pictures.Take(url.toString(QUrl::FullyEncoded).toStdString()));
  return html;
}

std::string PictureOfMemory(const QMimeData &data, const TIncludedPictures &pictures) {
  const QImage image = qvariant_cast<QImage>(data.imageData());
  QBuffer buffer;
  if (image.isNull() || !buffer.open(QIODevice::WriteOnly) || !image.save(&buffer, "PNG")) return "";
  return PictureTag(pictures.TakeBytes(buffer.data().toStdString(), "image"));
}

} // namespace

std::string PictureTag(const std::string &address) {
  return address.empty() ? "" : "<img src=\"" + address + "\" alt=\"\" border=\"0\">";
}

void PasteInto(Editor &editor, const QMimeData &data, const TIncludedPictures &pictures, bool isOwn) {
  if (data.hasHtml()) {
    const TPastedHtml pasted = CleanPastedHtml(data.html().toStdString(),
                                               [&](const std::string &reference) { return pictures.Take(reference); });
    // A picture copied alone may be named by an address that only its program knows.
    if (!TrimView(pasted.Html).empty()) return editor.InsertFragment(pasted.Html, pasted.Styles, isOwn);
  }
  std::string html = PicturesOfFiles(data, pictures);
  if (html.empty() && data.hasImage()) html = PictureOfMemory(data, pictures);
  const QList<QUrl> urls = data.urls();
  const bool areFiles = std::ranges::any_of(urls, [](const QUrl &url) { return url.isLocalFile(); });
  if (!html.empty()) editor.InsertHTML(html);
  else if (areFiles) QApplication::beep(); // their text is where they are on this computer: nothing for a mail
  else if (!data.text().isEmpty()) editor.SetSelText(data.text().toStdString());
}
