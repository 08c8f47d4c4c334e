/*
 * Builds a centred card with a picture, a title, an explanation and two buttons, and passes the
 * clicks on as NewWanted and EmptyWanted. It sets no wording itself: the labels and buttons only
 * get object names.
 */
#include "contents/windows/NoContents.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

TNoContents::TNoContents() {
  const auto label = [](const char *name, Type type, QPalette::ColorRole role) {
    const auto made = new QLabel;
    made->setObjectName(name);
    made->setFont(Face(type));
    made->setForegroundRole(role);
    made->setAlignment(Qt::AlignCenter);
    made->setWordWrap(true);
    return made;
  };
  const auto picture = new QLabel;
  picture->setPixmap(Icon("user-switch", Tone::Accent).pixmap(Size::LargeIcon));
  const auto button = new QPushButton(Icon("user-plus", Tone::OnFill), "");
  button->setObjectName("BtnFirstText");
  button->setDefault(true);
  connect(button, &QPushButton::clicked, this, &TNoContents::NewWanted);
  const auto empty = new QPushButton;
  empty->setObjectName("BtnFirstEmpty");
  empty->setFlat(true);
  connect(empty, &QPushButton::clicked, this, &TNoContents::EmptyWanted);

  const auto card = new QWidget;
  // The wrapped labels need a known width, from which their height follows.
  card->setFixedWidth(480);
  // The widgets are made without a parent; the layout hands them to the card, which then deletes
  // them.
  const auto column = new QVBoxLayout(card);
  column->setSpacing(Space::Row);
  column->addWidget(picture, 0, Qt::AlignHCenter);
  column->addWidget(label("lblNoneTitle", Type::Title, QPalette::WindowText));
  column->addWidget(label("lblNoneText", Type::Body, QPalette::PlaceholderText));
  column->addSpacing(Space::Near);
  column->addWidget(button, 0, Qt::AlignHCenter);
  column->addWidget(empty, 0, Qt::AlignHCenter);
  const auto page = new QVBoxLayout(this);
  // With 2 parts above and 3 below, the card stands a little above the middle: of 500 spare pixels
  // 200 go above it.
  page->addStretch(2);
  const auto middle = new QHBoxLayout; // knows how high the text gets
  middle->addStretch();
  middle->addWidget(card);
  middle->addStretch();
  page->addLayout(middle);
  page->addStretch(3);
}
