/*
 * Paints a message in a browser, finds where its links lie, and writes a picture with those places
 * coloured. Take loads the HTML, and Paint asks for the width, the picture and the links in turn;
 * success, failed loading and the time limit all lead to End, which hands over the result.
 * WriteHotZones is a separate step on that result: it shrinks the picture, scales the places to
 * match, and draws the colours and then the labels.
 */
#include "reports/statistics/windows/MessagePicture.h"
#include "base/Files.h"
#include "shared/Loc.h"
#include "ui/Look.h"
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

// Expects what LinksOfPage returns: [address, [[left, top, right, bottom], ...]]. The script
// rounds the numbers because toInt gives 0 for one that isn't whole. A link without places stays
// in the list.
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
  // Bound to the browser, the timer can't fire once that is deleted. Emptying the result drops a
  // picture that was taken while the links were still awaited.
  QTimer::singleShot(TimeLimit, browser_.get(), [this] { // a page may also hang once it is there
    message_ = {};
    End();
  });
  browser_->ShowHtml(message.Html, message.Folders, message.Files);
  browser_->WhenReady([this](bool loaded) { loaded ? Paint() : End(); });
}

void TMessagePicture::Paint() {
  // Each step starts in the callback of the one before, so the links are read after the picture is
  // there. The time limit may come in between; browser_ is then null and must not be used.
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
  // This may run inside a callback of the browser, so the browser is deleted later, from the event
  // loop. browser_ is null at once, which tells late callbacks that the work is over.
  browser_.release()->deleteLater();
  // then_ is emptied before the call, so that the callback can start a new Take and set it again.
  std::exchange(then_, nullptr)(std::move(message_));
}

namespace {

// Right and Bottom lie just outside, while both corners of a QRect belong to it: 10 to 30 becomes
// 10 to 29, which is 20 wide.
QRect RectOf(const THotspotRect::TRect &rect) {
  return {QPoint(rect.Left, rect.Top), QPoint(rect.Right - 1, rect.Bottom - 1)};
}

/// Each link's share beside it, so that paper tells it too. Labels cover neither each other nor other links: where links
/// stand close together some have none, and the table beside the picture tells.
class TShareLabels {
public:
  /// `links` are the places of all links.
  TShareLabels(QPainter &painter, const QSize &size, std::vector<QRect> links)
      : p_(painter), picture_({}, size), taken_(std::move(links)) {
    QFont font = Face(Type::Strong);
    font.setPixelSize(10);
    p_.setFont(font);
  }
  void Draw(const THotspotRect &zone) {
    const QRect link = RectOf(zone.Rects.front());
    const QString text = QString::fromStdString(LocFormat("qsPercentOf", zone.Percent));
    QRect label({}, QSize(p_.fontMetrics().horizontalAdvance(text) + 6, 13));
    // A label is 13 high and 13 * 3 / 2 is 19, so a link must be at least 20 high, and wide enough
    // too, to hold its label inside.
    if (link.width() > label.width() * 3 / 2 && link.height() > label.height() * 3 / 2) {
      label.moveTopRight(link.topRight() + QPoint(-2, 2));
      return Draw(label, text, zone);
    }
    const QPoint corners[] = {{link.right() + 2, link.top()},
                              {link.right() - label.width(), link.bottom() + 1},
                              {link.right() - label.width(), link.top() - label.height()},
                              {link.left() - label.width() - 1, link.top()},
                              {link.left(), link.bottom() + 1},
                              {link.right() - label.width(), link.top()}}; // the last one lies on the link
    // Places wholly within this link don't count, or the link's own would rule out the last
    // corner.
    const auto isInTheWay = [&](const QRect &other) { return other.intersects(label) && !link.contains(other); };
    // The first free corner inside the picture is taken. Labels drawn earlier stay, so the order
    // of the zones decides who gets a disputed spot.
    for (const QPoint &corner : corners) {
      label.moveTopLeft(corner);
      if (picture_.contains(label) && std::ranges::none_of(taken_, isInTheWay)) return Draw(label, text, zone);
    }
  }

private:
  void Draw(const QRect &label, const QString &text, const THotspotRect &zone) {
    taken_.push_back(label);
    p_.setPen(QColor(HeatColour(zone.Heat)));
    p_.setBrush(Qt::white);
    p_.drawRoundedRect(label, 3, 3);
    p_.setPen(Qt::black);
    p_.drawText(label, Qt::AlignCenter, text);
  }

  QPainter &p_;
  QRect picture_;
  std::vector<QRect> taken_; // by links and labels
};

} // namespace

std::vector<THotspotRect> WriteHotZones(const TPaintedMessage &message, const TReportFigures &figures,
                                        const std::string &folder) {
  if (message.Picture.isNull()) return {};
  // TChartPainter::Read counts on the same 2 when it opens the ".png".
  constexpr int Sharpness = 2; // of the form that pages show
  // An image of 1600 by 2400 with ratio 2 is 800 by 1200 on the page. The scale is 350 / 800 =
  // 0.4375, the size 350 by 525 and the picture 700 by 1050, painted in the coordinates of the
  // small size.
  const QSizeF whole = QSizeF(message.Picture.size()) / message.Picture.devicePixelRatio();
  const double scale = std::min(1.0, WidthInReport / whole.width());
  const QSize size = (whole * scale).toSize();
  QImage picture = message.Picture.convertToFormat(QImage::Format_RGB32)
                       .scaled(size * Sharpness, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
  picture.setDevicePixelRatio(Sharpness);
  std::vector<THotspotRect> zones = HotLinksThumb(message.Links, figures, scale);
  QPainter painter(&picture);
  painter.setRenderHint(QPainter::Antialiasing);
  // All colours come before the first label, or a later zone could tint it.
  for (const THotspotRect &zone : zones) {
    QColor colour(HeatColour(zone.Heat));
    colour.setAlphaF(0.5F);
    for (const auto &rect : zone.Rects) painter.fillRect(RectOf(rect), colour);
  }
  // Taken from the message and not from the zones, so that labels also keep clear of links that
  // have no zone.
  std::vector<QRect> places;
  for (const TFoundLink &link : message.Links)
    for (const auto &rect : link.Rects)
      places.emplace_back(QPoint(qRound(rect.Left * scale), qRound(rect.Top * scale)),
                          QPoint(qRound(rect.Right * scale) - 1, qRound(rect.Bottom * scale) - 1));
  TShareLabels labels(painter, size, std::move(places));
  for (const THotspotRect &zone : zones) labels.Draw(zone);
  painter.setPen(Qt::gray);
  // The labels leave a white brush behind, which would fill the whole picture.
  painter.setBrush(Qt::NoBrush);
  painter.drawRect(QRectF(0, 0, size.width() - 0.5, size.height() - 0.5));
  painter.end();

  picture.setDevicePixelRatio(1);
  // The folder is used as it stands and has to end with a separator. The format is both the
  // encoder's name and the ending of the file.
  const auto write = [&](const QImage &image, const char *format) {
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    image.save(&file, format);
    WriteFile(folder + "HotZones." + format, file.data().toStdString());
  };
  write(picture, "png");
  write(picture.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation), "bmp");
  return zones;
}
