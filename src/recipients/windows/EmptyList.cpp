#include "recipients/windows/EmptyList.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QPushButton>

namespace {

constexpr int CardWidth = 520, PictureHeight = 96;

QLabel *CentredLabel(const char *name, Type type, QPalette::ColorRole role) {
  const auto label = new QLabel;
  label->setObjectName(name);
  label->setFont(Face(type));
  label->setForegroundRole(role);
  label->setAlignment(Qt::AlignCenter);
  label->setWordWrap(true);
  return label;
}

} // namespace

TEmptyList::TEmptyList() : card_(new QWidget) {
  const auto button = [this](const char *name, const char *icon, void (TEmptyList::*signal)()) {
    const auto made = new QPushButton;
    made->setObjectName(name);
    made->setIcon(Icon(icon));
    connect(made, &QPushButton::clicked, this, signal);
    return made;
  };
  const auto import = button("BtnEmptyImport", "file-csv", &TEmptyList::ImportWanted);
  import->setIcon(Icon("file-csv", Tone::OnFill));
  import->setDefault(true);
  const auto others = new QHBoxLayout;
  others->setSpacing(Space::Near);
  others->addStretch();
  others->addWidget(button("BtnEmptySource", "download-simple", &TEmptyList::SourceWanted));
  others->addWidget(button("BtnEmptyPaste", "clipboard", &TEmptyList::PasteWanted));
  others->addWidget(button("BtnEmptyInsert", "user-plus", &TEmptyList::InsertWanted));
  others->addStretch();

  card_->setFixedWidth(CardWidth);
  const auto column = new QVBoxLayout(card_);
  column->setContentsMargins(Space::Page, Space::Page + PictureHeight, Space::Page, Space::Page);
  column->setSpacing(Space::Row);
  column->addWidget(CentredLabel("lblEmptyTitle", Type::Title, QPalette::WindowText));
  column->addWidget(CentredLabel("lblEmptyText", Type::Body, QPalette::PlaceholderText));
  column->addSpacing(Space::Near);
  column->addWidget(import, 0, Qt::AlignHCenter);
  column->addLayout(others);
  const auto page = new QVBoxLayout(this);
  page->addStretch(2);
  const auto middle = new QHBoxLayout; // knows how high the text gets
  middle->addStretch();
  middle->addWidget(card_);
  middle->addStretch();
  page->addLayout(middle);
  page->addStretch(3);
}

void TEmptyList::SetDropping(bool dropping) {
  dropping_ = dropping;
  update();
}

void TEmptyList::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  const QRect card = card_->geometry();
  painter.setPen(QPen(dropping_ ? Colors().accent : Colors().control, dropping_ ? 2 : 1, Qt::DashLine));
  painter.setBrush(dropping_ ? Colors().accentSoft : Colors().surface);
  painter.drawRoundedRect(QRectF(card).adjusted(0.5, 0.5, -0.5, -0.5), 10, 10);
  const QRect circle(card.center().x() - 32, card.y() + Space::Page, 64, 64);
  painter.setPen(Qt::NoPen);
  painter.setBrush(dropping_ ? Colors().surface : Colors().accentSoft);
  painter.drawEllipse(circle);
  Icon(dropping_ ? "file-arrow-down" : "users-three", Tone::Accent).paint(&painter, circle.adjusted(14, 14, -14, -14));
}
