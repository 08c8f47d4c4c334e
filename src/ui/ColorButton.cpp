#include "ui/ColorButton.h"
#include "ui/FileDialogs.h"
#include "ui/FormTexts.h"
#include "ui/Look.h"
#include <QAction>
#include <QEvent>
#include <QGridLayout>
#include <QMenu>
#include <QPainter>
#include <QRegularExpression>
#include <QTimer>
#include <QToolButton>
#include <QWidgetAction>

namespace {

constexpr int Shades = 8;
constexpr const char *Palette[] = {
    "#000000", "#444444", "#666666", "#999999", "#cccccc", "#e9ecef", "#f5f5f5", "#ffffff", //
    "#990000", "#b45f06", "#bf9000", "#38761d", "#134f5c", "#0b5394", "#351c75", "#741b47", //
    "#e03131", "#e8590c", "#f59f00", "#2f9e44", "#0c8599", "#1971c2", "#6741d9", "#c2255c", //
    "#ffc9c9", "#ffd8a8", "#ffec99", "#b2f2bb", "#99e9f2", "#a5d8ff", "#d0bfff", "#fcc2d7"};

/// None is a crossed white square.
QIcon Swatch(const QColor &color) {
  const int size = Size::Icon;
  QPixmap picture(size * 2, size * 2);
  picture.setDevicePixelRatio(2);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  painter.setRenderHint(QPainter::Antialiasing);
  const QRectF square(1, 1, size - 2, size - 2);
  painter.setPen(Colors().control);
  painter.setBrush(color.isValid() ? color : QColor(Qt::white));
  painter.drawRoundedRect(square, 3, 3);
  if (!color.isValid()) painter.drawLine(square.bottomLeft(), square.topRight());
  return picture;
}

} // namespace

QColor ColorOfHtml(const std::string &text) {
  const QString name = QString::fromStdString(text).trimmed();
  static const QRegularExpression numbers("^rgba?\\(\\s*(\\d+)[\\s,]+(\\d+)[\\s,]+(\\d+)");
  if (const auto found = numbers.match(name); found.hasMatch())
    return QColor(found.captured(1).toInt(), found.captured(2).toInt(), found.captured(3).toInt());
  if (QColor::isValidColor(name)) return QColor(name);
  return QColor::isValidColor("#" + name) ? QColor("#" + name) : QColor(); // browsers take "ffffff", too
}

TColorButton::TColorButton(QWidget *parent) : QPushButton(parent) {
  const auto menu = new QMenu(this);
  none_ = menu->addAction("");
  none_->setObjectName("NoColor");
  const auto palette = new QWidget;
  const auto grid = new QGridLayout(palette);
  grid->setSpacing(2);
  grid->setContentsMargins(Space::Near, Space::Tight, Space::Near, Space::Tight);
  int place = 0;
  for (const char *color : Palette) {
    const auto button = new QToolButton;
    button->setAutoRaise(true);
    button->setIcon(Swatch(QColor(color)));
    button->setIconSize(QSize(Size::Icon, Size::Icon));
    button->setToolTip(color);
    button->setAccessibleName(color);
    connect(button, &QToolButton::clicked, this, [this, menu, color] {
      menu->close();
      Choose(color);
    });
    grid->addWidget(button, place / Shades, place % Shades);
    ++place;
  }
  const auto colors = new QWidgetAction(menu);
  colors->setDefaultWidget(palette);
  menu->addAction(colors);
  const auto more = menu->addAction("");
  more->setObjectName("MoreColors");
  connect(none_, &QAction::triggered, this, [this] { Choose(""); });
  connect(more, &QAction::triggered, this, [this] {
    QTimer::singleShot(0, this, [this] {
      QColor color = ColorOfHtml(color_);
      if (ColorDialogExecute(this, color)) Choose(color.name().toStdString());
    });
  });
  setMenu(menu);
  setAutoDefault(false);
  const auto texts = new TFormTexts(this, "ColorButton");
  texts->OnLanguageChange = [this] { Show(); };
  texts->Fill();
  Show();
}

void TColorButton::SetColor(const std::string &color) {
  color_ = color;
  Show();
}

void TColorButton::HideNone() { none_->setVisible(false); }

void TColorButton::Choose(const std::string &color) {
  if (color == color_) return;
  SetColor(color);
  emit ColorChanged();
}

void TColorButton::Show() {
  const QColor color = ColorOfHtml(color_);
  setIcon(Swatch(color));
  none_->setIcon(Swatch({}));
  setText(color_.empty() ? none_->text() : color.isValid() ? color.name() : QString::fromStdString(color_));
}

void TColorButton::changeEvent(QEvent *event) {
  if (event->type() == QEvent::PaletteChange) Show();
  QPushButton::changeEvent(event);
}
