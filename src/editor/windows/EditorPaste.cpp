#include "editor/windows/EditorPaste.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/ForeignFiles.h"
#include "campaign/PageImport.h"
#include "editor/PastedHtml.h"
#include "editor/windows/Editor.h"
#include "message/HtmlReferences.h"
#include "message/PictureFormats.h"
#include "shared/Charsets.h"
#include "shared/OwnFiles.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include <QApplication>
#include <QBuffer>
#include <QDataStream>
#include <QImage>
#include <QMimeData>
#include <QPainter>
#include <QSvgRenderer>
#include <QUrl>
#include <algorithm>
#include <cstdint>
#include <optional>

namespace {

constexpr const char *FormatOfPictures = "application/x-tovarelle-pictures";

std::string PicturesOfFiles(const QMimeData &data, const TIncludedPictures &pictures) {
  std::string html;
  for (const QUrl &url : data.urls())
    if (url.isLocalFile()) html += PictureTag(pictures.Take(url.toString(QUrl::FullyEncoded).toStdString()));
  return html;
}

QByteArray Written(const QImage &image, const char *format, int quality) {
  QBuffer buffer;
  return buffer.open(QIODevice::WriteOnly) && image.save(&buffer, format, quality) ? buffer.data() : QByteArray();
}

bool IsOpaque(const QImage &image) {
  if (!image.hasAlphaChannel()) return true;
  const QImage pixels = image.convertToFormat(QImage::Format_ARGB32);
  for (int y = 0; y < pixels.height(); ++y) {
    const auto line = reinterpret_cast<const QRgb *>(pixels.constScanLine(y));
    if (std::any_of(line, line + pixels.width(), [](QRgb pixel) { return qAlpha(pixel) < 255; })) return false;
  }
  return true;
}

/// Photos are many times lighter as JPEG; drawings and texts are sharper, and hardly heavier, as PNG.
std::string PictureOfMemory(const QMimeData &data, const TIncludedPictures &pictures) {
  constexpr int JpegQuality = 90, PngQuality = -1;
  const QImage image = qvariant_cast<QImage>(data.imageData());
  if (image.isNull()) return "";
  const QByteArray png = Written(image, "PNG", PngQuality),
                   jpeg = IsOpaque(image) ? Written(image.convertToFormat(QImage::Format_RGB32), "JPEG", JpegQuality)
                                          : QByteArray();
  const bool isPhoto = !jpeg.isEmpty() && jpeg.size() * 2 < png.size();
  return PictureTag(pictures.TakeBytes((isPhoto ? jpeg : png).toStdString(), "image"));
}

/// Its address may be of a place that readers don't reach. A GIF may move, which its copy in the memory doesn't.
bool IsStillPictureOfWeb(std::string_view html) {
  html = TrimView(html);
  return html.starts_with("<img ") && html.ends_with('>') && html.find('<', 1) == std::string_view::npos &&
         PosFromNoCase("src=\"http", html) != std::string_view::npos &&
         PosFromNoCase(".gif", html) == std::string_view::npos;
}

/// Browsers tell from which page they have copied. It can't say so itself.
QUrl CopiedPage(const QMimeData &data) {
  const QByteArray wide = data.data("text/x-moz-url-priv");
  QString address = QString::fromUtf8(data.data("chromium/x-source-url"));
  if (address.isEmpty()) address = QString::fromUtf16(reinterpret_cast<const char16_t *>(wide.data()), wide.size() / 2);
  return QUrl(address.remove(QChar(0)));
}

/// A page that was opened from a disk, whose pictures lie beside it or further down.
class TPageOnDisk {
public:
  explicit TPageOnDisk(const QUrl &page) : page_(page), file_(page.toLocalFile().toStdString()) {}
  explicit operator bool() const { return page_.isLocalFile(); }

  std::string Picture(const std::string &reference) const {
    const std::string path = PathOf(reference);
    return path.empty() ? "" : ForeignFile(FolderOf(file_), path, CampaignPart::Included);
  }
  std::vector<std::string> FilesByChance(const std::string &html) const {
    constexpr int64_t longest = 10 << 20; // bytes
    const auto shownBy = [&](const std::string &piece) {
      return CleanPastedHtml(piece,
                             [&](const std::string &reference) {
                               const std::string path = PathOf(reference);
                               return path.empty() ? "" : FileUrl(path);
                             })
          .Html;
    };
    const bool isThere = FileExists(file_) && FileSize(file_) <= longest;
    return FilesBesideByChance(shownBy(html), file_, isThere ? shownBy(DecodeMixed(ReadFile(file_))) : "");
  }

private:
  std::string PathOf(const std::string &reference) const {
    if (BeginsNoCase(reference, "data:")) return "";
    return page_.resolved(QUrl(QString::fromStdString(reference))).toLocalFile().toStdString();
  }
  const QUrl page_;
  const std::string file_;
};

} // namespace

TCopiedPictures CopiedPictures(const QMimeData &data) {
  TCopiedPictures pictures;
  QDataStream stream(data.data(FormatOfPictures));
  stream >> pictures;
  return pictures;
}

void SetCopiedPictures(QMimeData &data, const TCopiedPictures &pictures) {
  QByteArray bytes;
  QDataStream stream(&bytes, QIODevice::WriteOnly);
  stream << pictures;
  data.setData(FormatOfPictures, bytes);
}

void ReadCopiedPictures(TCopiedPictures &pictures, const QString &html, const std::vector<std::string> &folders) {
  const auto read = [&](const std::string &path) {
    for (const std::string &folder : folders)
      if (const std::string file = FileInside(folder, path); !file.empty())
        pictures[QString::fromStdString(path)] = QByteArray::fromStdString(ReadFile(file));
  };
  const auto look = [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    const auto path = IsLink(place) ? std::nullopt : PathOfReference(address);
    if (path && !pictures.contains(QString::fromStdString(*path))) read(*path);
    return {};
  };
  try {
    ChangeAddressesOf(html.toStdString(), look);
  } catch (const EFileError &) {
    // What can't be read can't be shown either.
  }
}

std::string PixelsOfDrawing(std::string_view drawing) {
  constexpr size_t largest = 2'000'000; // bytes
  constexpr int widest = 1200;
  const std::string text = LowerText(drawing.substr(0, largest + 1));
  for (const char *picture : {"<image", ":image", "<feimage", ":feimage", "@import"})
    if (text.find(picture) != text.npos) return "";
  if (drawing.size() > largest || IsDrawingWithProgram(drawing)) return "";
  QSvgRenderer renderer(QByteArray(drawing.data(), qsizetype(drawing.size())));
  QSize size = renderer.defaultSize();
  if (!renderer.isValid() || size.isEmpty()) return "";
  if (size.width() > widest || size.height() > widest) size.scale(widest, widest, Qt::KeepAspectRatio);
  QImage pixels(size.expandedTo({1, 1}), QImage::Format_ARGB32);
  pixels.fill(Qt::transparent);
  QPainter painter(&pixels);
  renderer.render(&painter);
  painter.end();
  return Written(pixels, "PNG", -1).toStdString();
}

std::string PictureTag(const std::string &address) {
  return address.empty() ? ""
                         : "<img src=\"" + address + "\" alt=\"\" border=\"0\" style=\"max-width:100%;height:auto;\">";
}

std::vector<std::string> PasteInto(Editor &editor, const QMimeData &data, const TIncludedPictures &pictures,
                                   bool isOwn) {
  std::vector<std::string> leftOut;
  if (data.hasHtml()) {
    const TCopiedPictures copies = CopiedPictures(data);
    TIncludedPictures own = pictures;
    own.Lighten = nullptr; // a message had them as they are
    const std::string html = data.html().toStdString();
    const TPageOnDisk page(isOwn || !copies.isEmpty() ? QUrl() : CopiedPage(data));
    const bool hasImage = data.hasImage();
    std::vector<std::string> refused = page ? page.FilesByChance(html) : std::vector<std::string>();
    const bool isAsked = !refused.empty() && !hasImage; // else the person has copied what he saw
    if (isAsked && pictures.MayTake) {
      const std::optional<bool> takesThem = pictures.MayTake(refused);
      if (!takesThem) return {};
      if (*takesThem) refused.clear();
    }
    const TPastedHtml pasted = CleanPastedHtml(html, [&](const std::string &reference) -> std::string {
      const auto path = PathOfReference(reference);
      if (page && !BeginsNoCase(reference, "data:")) {
        const std::string file = page.Picture(reference);
        if (file.empty() && path && FileExists(*path)) leftOut.push_back(*path);
        return file.empty() || std::ranges::find(refused, file) != refused.end() ? "" : pictures.Take(FileUrl(file));
      }
      const auto copy = path ? copies.constFind(QString::fromStdString(*path)) : copies.constEnd();
      if (copy != copies.constEnd() && (!FileExists(*path) || ReadFile(*path) != copy->toStdString()))
        return own.TakeBytes(copy->toStdString(), ExtractFilenameNoExt(FileNameOf(*path)));
      const std::string taken = copy != copies.constEnd() ? pictures.Take(reference) : pictures.TakeNamed(reference);
      if (taken.empty() && path && FileExists(*path)) leftOut.push_back(*path);
      return taken;
    });
    // A picture copied alone may be named by an address that only its program knows.
    const bool isInMemory = hasImage && !isOwn && IsStillPictureOfWeb(pasted.Html);
    if (!isInMemory && !TrimView(pasted.Html).empty()) {
      editor.InsertFragment(pasted.Html, pasted.Styles, isOwn);
      return leftOut;
    }
    if (isAsked) return leftOut; // the clipboard may hold something else by now
  }
  std::string html = PicturesOfFiles(data, pictures);
  if (html.empty() && data.hasImage()) html = PictureOfMemory(data, pictures);
  const QList<QUrl> urls = data.urls();
  const bool areFiles = std::ranges::any_of(urls, [](const QUrl &url) { return url.isLocalFile(); });
  if (!html.empty()) editor.InsertHTML(html);
  else if (areFiles) QApplication::beep(); // their text is where they are on this computer: nothing for a mail
  else if (!data.text().isEmpty()) editor.SetSelText(data.text().toStdString());
  return html.empty() ? leftOut : std::vector<std::string>();
}
