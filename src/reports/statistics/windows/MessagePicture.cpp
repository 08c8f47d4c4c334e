#include "reports/statistics/windows/MessagePicture.h"
#include "base/Files.h"
#include <QBuffer>
#include <QJsonArray>
#include <QPainter>
#include <QTimer>
#include <QWebEngineSettings>
#include <algorithm>
#include <utility>

namespace {

constexpr int LeastWidth = 640, MostWidth = 4000;
constexpr int WidthInReport = 350;

/// Each link with its places. An area has the place that its map gives it on a picture; a picture inside a link is larger
/// than the link itself.
constexpr const char *LinksOfPage = R"((() => {
  const rect = r => [r.left + scrollX, r.top + scrollY, r.right + scrollX, r.bottom + scrollY].map(Math.round);
  const links = [];
  for (const a of document.querySelectorAll('a[href]')) {
    const pictures = [...a.querySelectorAll('img')].map(img => img.getBoundingClientRect());
    const own = [...a.getClientRects()].filter(r => !pictures.some(p =>
      r.left < p.right && r.right > p.left && r.top < p.bottom && r.bottom > p.top));
    links.push([a.href, [...pictures, ...own].map(rect)]);
  }
  for (const area of document.querySelectorAll('area[href]')) {
    const name = area.parentElement && area.parentElement.name;
    const on = [...document.querySelectorAll('img[usemap]')].find(img => img.useMap.split('#').pop() === name);
    const c = area.coords.split(/[\s,;]+/).map(Number);
    if (!on || c.length < 3 || c.some(isNaN)) continue;
    const box = on.getBoundingClientRect();
    const xs = c.length === 3 ? [c[0] - c[2], c[0] + c[2]] : c.filter((_, i) => i % 2 === 0);
    const ys = c.length === 3 ? [c[1] - c[2], c[1] + c[2]] : c.filter((_, i) => i % 2 === 1);
    links.push([area.href, [rect({left: box.left + Math.min(...xs), top: box.top + Math.min(...ys),
                                  right: box.left + Math.max(...xs), bottom: box.top + Math.max(...ys)})]]);
  }
  return links;
})())";

std::vector<TFoundLink> ReadLinks(const QJsonArray &list) {
  std::vector<TFoundLink> links;
  for (const auto &entry : list) {
    TFoundLink link{.Address = entry[0].toString().toStdString(), .Rects = {}};
    for (const auto &rect : entry[1].toArray())
      link.Rects.push_back({rect[0].toInt(), rect[1].toInt(), rect[2].toInt(), rect[3].toInt()});
    links.push_back(std::move(link));
  }
  return links;
}

} // namespace

void TMessagePicture::Take(const TMessageToPaint &message, std::function<void(TPaintedMessage)> then) {
  if (message.Html.empty()) return then({});
  then_ = std::move(then);
  message_ = {};
  browser_ = std::make_unique<TIE4WebBrowser>(PageKind::Content);
  browser_->settings()->setAttribute(QWebEngineSettings::ShowScrollBars, false);
  browser_->resize(LeastWidth, 800);
  QTimer::singleShot(TimeLimit, browser_.get(), [this] { // a page may also hang once it is there
    message_ = {};
    End();
  });
  browser_->ShowHtml(message.Html, message.Folders, message.Files);
  browser_->WhenReady([this](bool loaded) { loaded ? Paint() : End(); });
}

void TMessagePicture::Paint() {
  browser_->RunScript("document.documentElement.scrollWidth", [this](const TPageValue &width) {
    if (!browser_) return;
    browser_->TakePicture(std::clamp(width.Integer(), LeastWidth, MostWidth), [this](const QImage &picture) {
      if (!browser_) return;
      message_.Picture = picture;
      browser_->RunScript(LinksOfPage, [this](const TPageValue &links) {
        message_.Links = ReadLinks(links.Json().toArray());
        End();
      });
    });
  });
}

void TMessagePicture::End() {
  if (!browser_) return; // the limit came first
  browser_.release()->deleteLater();
  std::exchange(then_, nullptr)(std::move(message_));
}

std::vector<THotspotRect> WriteHotZones(const TPaintedMessage &message, const TReportFigures &figures,
                                        const std::string &folder) {
  if (message.Picture.isNull()) return {};
  QImage picture = message.Picture.convertToFormat(QImage::Format_RGB32);
  const double pixels = picture.devicePixelRatio();
  picture.setDevicePixelRatio(1);
  QPainter painter(&picture);
  for (const THotspotRect &zone : HotLinksThumb(message.Links, figures, pixels)) {
    QColor colour(HeatColour(zone.Percent));
    colour.setAlphaF(0.5F);
    for (const auto &rect : zone.Rects)
      painter.fillRect(QRect(QPoint(rect.Left, rect.Top), QPoint(rect.Right - 1, rect.Bottom - 1)), colour);
  }
  painter.setPen(Qt::gray);
  painter.drawRect(picture.rect().adjusted(0, 0, -1, -1));
  painter.end();

  const double width = picture.width() / pixels, scale = std::min(1.0, WidthInReport / width);
  const QSize size(qRound(width * scale), qRound(picture.height() / pixels * scale));
  const auto write = [&](const QSize &wanted, const char *format) {
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    picture.scaled(wanted, Qt::IgnoreAspectRatio, Qt::SmoothTransformation).save(&file, format);
    WriteFile(folder + "HotZones." + format, file.data().toStdString());
  };
  write(size, "bmp");
  write(size * 2, "png");
  return HotLinksThumb(message.Links, figures, scale);
}
