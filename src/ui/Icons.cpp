/*
 * Draws the icons from SVG resources in the colours of the look. Icon wraps a name and a tone in a
 * TIconEngine, which looks up its colours whenever a picture is asked for and leaves the drawing
 * to DrawIcon. Finished pictures are shared through QPixmapCache.
 */
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QFile>
#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QSvgRenderer>

namespace {

QString IconFile(const QString &name) { return ":/icons/" + name + ".svg"; }

/// The outline in one colour; the family's translucent inner part takes that of the look.
QPixmap DrawIcon(const QString &name, const QSize &size, const QColor &line, const QColor &inside) {
  // Both colours are part of the key, so a change of look draws a new picture and does not find
  // the old one.
  const auto key =
      QString("icon/%1/%2x%3/%4/%5").arg(name).arg(size.width()).arg(size.height()).arg(line.rgba()).arg(inside.rgba());
  QPixmap pixmap;
  if (QPixmapCache::find(key, &pixmap)) return pixmap;
  pixmap = QPixmap(size);
  pixmap.fill(Qt::transparent);
  QFile file(IconFile(name));
  // An unreadable file gives a transparent picture, which is not cached, so the next call tries
  // again.
  if (!file.open(QIODevice::ReadOnly)) return pixmap;
  auto drawing = file.readAll();
  drawing.replace("opacity=\"0.2\"", "fill=\"" + inside.name().toLatin1() + "\" fill-opacity=\"0.22\"");
  drawing.replace("currentColor", line.name().toLatin1());
  QSvgRenderer renderer(drawing);
  renderer.setAspectRatioMode(Qt::KeepAspectRatio);
  QPainter painter(&pixmap);
  renderer.render(&painter, QRectF(QPointF(), size));
  // Drawing has to end before the cache takes its copy.
  painter.end();
  QPixmapCache::insert(key, pixmap);
  return pixmap;
}

/// Asks for its colours when it is painted, so that icons already given to buttons follow light and dark.
class TIconEngine : public QIconEngine {
public:
  TIconEngine(const QString &name, Tone tone) : name_(name), tone_(tone) {}

  QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State) override {
    if (mode == QIcon::Disabled) return DrawIcon(name_, size, Colors().disabledText, Colors().disabledText);
    const auto line = ToneColor(tone_);
    // Only the Text tone has an inner part in the accent colour; the others use one colour for
    // both.
    return DrawIcon(name_, size, line, tone_ == Tone::Text ? Colors().accent : line);
  }
  void paint(QPainter *painter, const QRect &area, QIcon::Mode mode, QIcon::State state) override {
    // An area of 20 by 20 at a scale of 1.5 is drawn with 30 by 30 pixels and still covers 20 by
    // 20.
    const double scale = painter->device()->devicePixelRatioF();
    auto picture = pixmap(area.size() * scale, mode, state);
    picture.setDevicePixelRatio(scale);
    painter->drawPixmap(area.topLeft(), picture);
  }
  QIconEngine *clone() const override { return new TIconEngine(*this); }
  QString iconName() override { return name_; }
  // Icon makes an engine only when the file exists.
  bool isNull() override { return false; }

private:
  QString name_;
  Tone tone_;
};

} // namespace

QColor ToneColor(Tone tone) {
  switch (tone) {
  case Tone::Muted: return Colors().mutedText;
  case Tone::Accent: return Colors().accent;
  case Tone::Success: return Colors().success;
  case Tone::Warning: return Colors().warning;
  case Tone::Danger: return Colors().danger;
  case Tone::OnFill: return Colors().onFill;
  default: return Colors().text;
  }
}

QIcon Icon(std::string_view name, Tone tone) {
  // The length is passed along because a string_view need not end with a zero.
  const auto wanted = QString::fromUtf8(name.data(), qsizetype(name.size()));
  return QFile::exists(IconFile(wanted)) ? QIcon(new TIconEngine(wanted, tone)) : QIcon();
}

QPixmap IconPixmap(std::string_view name, int size, double scale, Tone tone) {
  return Icon(name, tone).pixmap(QSize(size, size), scale);
}
