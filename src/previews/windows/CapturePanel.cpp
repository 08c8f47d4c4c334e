/*
 * Shows one capture as a tile with its name below: a ring while it is awaited, then the small
 * picture, or a text if none could be loaded. ShowCapture and SetSelected store what paintEvent
 * later draws. Keys, focus and double clicks only go out as signals, because the owner knows the
 * grid and decides what is selected or opened.
 */
#include "previews/windows/CapturePanel.h"
#include "previews/windows/WaitRing.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include <QKeyEvent>
#include <QPainter>

namespace {
constexpr int Side = 224; // of a small picture
constexpr int Margin = Space::Row, Label = 32;
} // namespace

// Static, so the owner can work out columns and places before any panel exists.
QSize TCapturePanel::Area() { return {Side + 2 * Margin, Side + Label + 2 * Margin}; }

TCapturePanel::TCapturePanel(int number, QWidget *parent) : QWidget(parent), wait_(new TWaitRing(this)) {
  setObjectName("DollyPanelPreview" + QString::number(number));
  wait_->setObjectName(objectName() + "Animation");
  // Centred in the picture's square, not in the whole panel, which also has the label.
  wait_->move((Area().width() - wait_->width()) / 2, Margin + (Side - wait_->height()) / 2);
  setFixedSize(Area());
  setFocusPolicy(Qt::StrongFocus);
  // Makes Qt repaint when the mouse enters or leaves; paintEvent asks underMouse() for the hover
  // colour.
  setAttribute(Qt::WA_Hover);
}

void TCapturePanel::ShowCapture(const TCapture &capture, const std::string &thumbFile) {
  name_ = QString::fromStdString(capture.Name);
  setAccessibleName(name_);
  isFinished_ = capture.State == CaptureState::Finished;
  wait_->setVisible(!isFinished_);
  const std::string file = isFinished_ ? thumbFile : "";
  // The file is read only when its path changes, since the owner refreshes each panel whenever the
  // list changes. An unfinished capture counts as an empty path, which also drops an earlier
  // picture.
  if (file != thumbFile_) {
    thumb_ = file.empty() ? QPixmap() : QPixmap(QString::fromStdString(file));
    thumbFile_ = file;
    setToolTip(thumb_.isNull() ? "" : QString::fromStdString(Loc("qsPreviewEnlarge")));
  }
  update();
}

void TCapturePanel::SetSelected(bool selected) {
  isSelected_ = selected;
  update();
}

void TCapturePanel::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  const TColors &colors = Colors();
  // The selection outlives the focus: without the keyboard the soft fill stays, but the strong
  // border goes.
  const bool isMarked = isSelected_ && hasFocus();
  const QRectF frame = QRectF(rect()).adjusted(1, 1, -1, -1);
  DrawBox(painter, frame,
          isSelected_    ? colors.accentSoft
          : underMouse() ? colors.hover
                         : colors.surface,
          isMarked ? colors.accent : colors.border, Size::Radius, isMarked ? 2 : 1);
  const QRect square(Margin, Margin, Side, Side);
  if (!thumb_.isNull()) {
    // A picture smaller than the square keeps its size: one 200 wide starts (224 - 200) / 2 = 12
    // to the right of the margin.
    const QSize size = thumb_.size().boundedTo(square.size());
    const QRect place(square.left() + (Side - size.width()) / 2, square.top() + (Side - size.height()) / 2,
                      size.width(), size.height());
    painter.drawPixmap(place, thumb_);
    painter.setPen(colors.border);
    painter.drawRect(place);
  } else if (isFinished_) {
    painter.setPen(colors.mutedText);
    painter.drawText(square, Qt::AlignCenter | Qt::TextWordWrap, QString::fromStdString(Loc("qsPreviewNoPicture")));
  }
  painter.setPen(colors.text);
  painter.setFont(Face(Type::Strong));
  const QRect label(Margin, Margin + Side, Side, Label + Margin / 2);
  painter.drawText(label, Qt::AlignCenter, painter.fontMetrics().elidedText(name_, Qt::ElideRight, Side));
}

// Needs no update() here: the owner answers Entered with SetSelected, which repaints.
void TCapturePanel::focusInEvent(QFocusEvent *) { emit Entered(); }
void TCapturePanel::focusOutEvent(QFocusEvent *) { update(); }

// Keys handled here stay accepted, so the arrows don't scroll the area around the panels as well.
// Others go to the base class, which lets the parent have them.
void TCapturePanel::keyPressEvent(QKeyEvent *event) {
  switch (event->key()) {
  case Qt::Key_Left:
  case Qt::Key_Right:
  case Qt::Key_Up:
  case Qt::Key_Down: return emit MoveWanted(event->key());
  case Qt::Key_Return:
  case Qt::Key_Enter:
  case Qt::Key_Space: return emit Opened();
  default: QWidget::keyPressEvent(event);
  }
}

void TCapturePanel::mouseDoubleClickEvent(QMouseEvent *event) {
  if (event->button() == Qt::LeftButton) emit Opened();
}
