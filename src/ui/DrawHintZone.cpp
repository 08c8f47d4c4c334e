/*
 * Shows a picture, a text with links and a close button in a row on a softly coloured card.
 * Whether zones are seen is decided in the shared THintZones object: the close button reports
 * there, and its Changed signal shows or hides each zone, including the one that was clicked. The
 * name of the button and the colour of the picture are set again through NameClose and
 * DrawPicture.
 */
#include "ui/DrawHintZone.h"
#include "ui/HintZones.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include <QEvent>
#include <QHBoxLayout>
#include <QPainter>
#include <QToolButton>

namespace {

/// Around the card, so that it stands apart from tool bars and tables as the cards of pages do.
constexpr int Around = Space::Row;

} // namespace

// The observer is the last member, so close_ exists by the time its callback can run.
TDrawHintZone::TDrawHintZone(QWidget *parent)
    : QFrame(parent), picture_(new QLabel), text_(new THtmlLabel), close_(new QToolButton),
      language_([this] { NameClose(); }) {
  const auto row = new QHBoxLayout(this);
  // The margins count from the widget's edge, while paintEvent insets the card by Around at the
  // left, right and bottom. At the top the card touches the edge, so Around is missing there.
  row->setContentsMargins(Around + Space::Row, Space::Near, Around + Space::Near, Space::Near + Around);
  row->setSpacing(Space::Row);
  row->addWidget(picture_, 0, Qt::AlignTop);
  row->addWidget(text_, 1);
  row->addWidget(close_, 0, Qt::AlignTop);
  picture_->setContentsMargins(0, 7, 0, 0);
  text_->setAlignment(Qt::AlignLeft | Qt::AlignVCenter);
  close_->setObjectName("CloseHintZone");
  close_->setIcon(Icon("x", Tone::Muted));
  close_->setAutoRaise(true);
  close_->setFocusPolicy(Qt::NoFocus); // it hides all tips, which Enter on a page that has just changed mustn't do
  NameClose();
  DrawPicture();
  connect(text_, &QLabel::linkActivated, this, &TDrawHintZone::LinkClicked);
  connect(close_, &QToolButton::clicked, this, [] { THintZones::Instance().ShowAllHintZones(false); });
  connect(&THintZones::Instance(), &THintZones::Changed, this, &QWidget::setVisible);
  // The signal tells of later changes; a zone created while tips are hidden has to ask for itself.
  setVisible(THintZones::Instance().AreShown());
}

void TDrawHintZone::NameClose() {
  const auto hide = QString::fromStdString(Loc("qsHideTips"));
  close_->setAccessibleName(hide);
  close_->setToolTip(hide);
}

void TDrawHintZone::SetIcon(const std::string &name) {
  icon_ = name;
  DrawPicture();
}

// A pixmap keeps the colours it was drawn with, which is why changeEvent calls this for a new
// palette.
void TDrawHintZone::DrawPicture() { picture_->setPixmap(IconPixmap(icon_, 20, devicePixelRatioF(), Tone::Accent)); }

void TDrawHintZone::changeEvent(QEvent *event) {
  QFrame::changeEvent(event);
  if (event->type() == QEvent::PaletteChange) DrawPicture();
}

void TDrawHintZone::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  DrawBox(painter, QRectF(rect()).adjusted(Around, 0, -Around, -Around), Colors().accentSoft, {}, 8);
}
