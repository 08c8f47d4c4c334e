/*
 * Fills the place of an empty table with a card, or a small view with one line of text and a
 * button. TEmptyCard lays out labels and buttons as widgets, while its paintEvent draws the frame
 * and the picture behind them, in room that the layout leaves free. ShowWhileEmpty puts its
 * widgets into the view's viewport and lets the signals of the model show and hide them. The
 * labels and buttons of the card get object names but no texts here.
 */
#include "ui/EmptyCard.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include <QAction>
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

TEmptyCard::TEmptyCard(const char *icon) : icon_(icon), card_(new QWidget), column_(new QVBoxLayout(card_)) {
  card_->setFixedWidth(CardWidth);
  // The extra height at the top is for the circle, which no layout knows of: it is 64 high, so 96
  // leaves 32 between it and the title.
  column_->setContentsMargins(Space::Page, Space::Page + PictureHeight, Space::Page, Space::Page);
  column_->setSpacing(Space::Row);
  column_->addWidget(CentredLabel("lblEmptyTitle", Type::Title, QPalette::WindowText));
  column_->addWidget(CentredLabel("lblEmptyText", Type::Body, QPalette::PlaceholderText));
  column_->addSpacing(Space::Near);
  const auto page = new QVBoxLayout(this);
  // With 3 below, the card stands a little above the middle: of 100 spare pixels 40 go above it
  // and 60 below.
  page->addStretch(2);
  const auto middle = new QHBoxLayout; // knows how high the text gets
  middle->addStretch();
  middle->addWidget(card_);
  middle->addStretch();
  page->addLayout(middle);
  page->addStretch(3);
}

QPushButton *TEmptyCard::AddButton(const char *name, const char *icon) {
  const auto button = new QPushButton;
  button->setObjectName(name);
  // Title, text and spacing make 3 items, so this holds for the first button alone. Anything else
  // added to the column in the constructor has to change the number.
  if (column_->count() == 3) {
    button->setIcon(Icon(icon, Tone::OnFill));
    button->setDefault(true);
    column_->addWidget(button, 0, Qt::AlignHCenter);
    return button;
  }
  button->setIcon(Icon(icon));
  if (!others_) {
    others_ = new QHBoxLayout;
    others_->setSpacing(Space::Near);
    others_->addStretch();
    others_->addStretch();
    column_->addLayout(others_);
  }
  // Goes before the closing stretch, so the buttons stay centred in the order of the calls: the
  // first at index 1, the second at 2.
  others_->insertWidget(others_->count() - 1, button);
  return button;
}

void TEmptyCard::SetDropping(bool dropping) {
  dropping_ = dropping;
  update();
}

void TEmptyCard::paintEvent(QPaintEvent *) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  const QRect card = card_->geometry();
  painter.setPen(QPen(dropping_ ? Colors().accent : Colors().control, dropping_ ? 2 : 1, Qt::DashLine));
  painter.setBrush(dropping_ ? Colors().accentSoft : Colors().surface);
  // Half a pixel inwards puts a line of width 1 on the middle of the pixels, where smoothing
  // doesn't blur it.
  painter.drawRoundedRect(QRectF(card).adjusted(0.5, 0.5, -0.5, -0.5), 10, 10);
  const QRect circle(card.center().x() - 32, card.y() + Space::Page, 64, 64);
  painter.setPen(Qt::NoPen);
  painter.setBrush(dropping_ ? Colors().surface : Colors().accentSoft);
  painter.drawEllipse(circle);
  // 14 off each side of the circle leaves 64 - 28 = 36 for the picture.
  Icon(dropping_ ? "file-arrow-down" : icon_, Tone::Accent).paint(&painter, circle.adjusted(14, 14, -14, -14));
}

void ShowWhileEmpty(QAbstractItemView &view, const char *textKey, QAction *command) {
  const auto label = new QLabel(QString::fromStdString(Loc(textKey)));
  label->setForegroundRole(QPalette::PlaceholderText);
  label->setAlignment(Qt::AlignCenter);
  label->setWordWrap(true);
  // Clicks on the text reach the view beneath it, as if the label weren't there.
  label->setAttribute(Qt::WA_TransparentForMouseEvents);
  const auto layout = new QVBoxLayout(view.viewport());
  layout->setSpacing(Space::Near);
  layout->addStretch();
  layout->addWidget(label);
  QPushButton *button = nullptr;
  if (command) {
    button = new QPushButton;
    // In a dialog the button would otherwise become the default one on getting the focus, and
    // Return would press it.
    button->setAutoDefault(false);
    layout->addWidget(button, 0, Qt::AlignHCenter);
    // The button copies text, picture and state of the command, once now and again whenever the
    // command changes.
    const auto follow = [button, command] {
      button->setText(command->text());
      button->setIcon(command->icon());
      button->setEnabled(command->isEnabled());
    };
    follow();
    QObject::connect(command, &QAction::changed, button, follow);
    QObject::connect(button, &QPushButton::clicked, command, &QAction::trigger);
  }
  layout->addStretch();
  // The view needs its model before this call; one that is set later isn't watched.
  const QAbstractItemModel *model = view.model();
  const auto show = [label, button, model] {
    label->setVisible(model->rowCount() == 0);
    if (button) button->setVisible(model->rowCount() == 0);
  };
  QObject::connect(model, &QAbstractItemModel::rowsInserted, label, show);
  QObject::connect(model, &QAbstractItemModel::rowsRemoved, label, show);
  QObject::connect(model, &QAbstractItemModel::modelReset, label, show);
  show();
}
