/*
 * Builds the about box and tells the clicks on its link apart. A mouse press on link_ goes through
 * eventFilter to LabelWebBrixMouseDown, which emits a signal or opens the site; the keyboard comes
 * to OpenSite through linkActivated. Without a site the link is hidden and the version label takes
 * the mouse instead.
 */
#include "ui/dialogs/AboutForm.h"
#include "shared/Loc.h"
#include "shared/Version.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include <QDesktopServices>
#include <QLabel>
#include <QMouseEvent>
#include <QPushButton>
#include <QUrl>
#include <QVBoxLayout>

TAboutForm::TAboutForm(bool showKeys) : TTradForm("AboutForm") {
  // Adds to layout(), so it may only be called once the column below exists.
  const auto addLabel = [this](const char *name, Type type) {
    const auto label = new QLabel;
    label->setObjectName(name);
    label->setFont(Face(type));
    label->setAlignment(Qt::AlignCenter);
    layout()->addWidget(label);
    return label;
  };
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Near);
  addLabel("Picture", Type::Body)->setPixmap(IconPixmap("paper-plane-tilt", 64, devicePixelRatioF(), Tone::Accent));
  addLabel("Title", Type::Heading)->setText(QString::fromStdString(ProductTitle()));
  addLabel("Version", Type::Body)->setText(QString::fromStdString(LocFormat("qsVersion", ProductVersion())));
  const auto link = addLabel("LabelWebBrix", Type::Body);
  // The target "site" is never opened itself: a label doesn't follow links unless told to, and
  // OpenSite looks up the address.
  link->setText("<a href='site'>" + QString::fromStdString(Loc("qsWebSite")) + "</a>");
  link->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
  link->setContextMenuPolicy(Qt::NoContextMenu); // it would take the next click
  connect(link, &QLabel::linkActivated, this, &TAboutForm::OpenSite);
  const bool hasSite = !Loc("~G").empty();
  link->setVisible(hasSite);
  // Found by the object name that addLabel gave it.
  link_ = hasSite ? link : findChild<QLabel *>("Version"); // support clicks there
  link_->installEventFilter(this);                         // the mouse; what is left is the keyboard
  if (showKeys) {
    findChild<QLabel *>("Title")->setToolTip("qsProductName");
    findChild<QLabel *>("Version")->setToolTip("qsVersion");
    link->setToolTip("~G");
  }
  column->addSpacing(Space::Group);
  const auto close = new QPushButton;
  close->setObjectName("CloseBut");
  close->setDefault(true);
  connect(close, &QPushButton::clicked, this, &QDialog::accept);
  column->addWidget(close, 0, Qt::AlignCenter);
  setMinimumWidth(360);
  // The close button got only a name above; its text comes from here, so this follows after the
  // components have their names.
  TradControls();
}

bool TAboutForm::eventFilter(QObject *object, QEvent *event) {
  if (object == link_ && event->type() == QEvent::MouseButtonPress) {
    const auto click = static_cast<QMouseEvent *>(event);
    LabelWebBrixMouseDown(click->button(), click->modifiers());
    // The label doesn't see the press, else a click would also activate the link and open the site
    // a second time.
    return true;
  }
  return TTradForm::eventFilter(object, event);
}

void TAboutForm::LabelWebBrixMouseDown(Qt::MouseButton button, Qt::KeyboardModifiers modifiers) {
  // The modifiers must match exactly: a left click with Ctrl and Shift together opens the site, as
  // does a right click without Shift.
  if (button == Qt::LeftButton && modifiers == Qt::ControlModifier) emit RazSent(false);
  else if (button == Qt::LeftButton && modifiers == Qt::ShiftModifier) emit RazSent(true);
  else if (button == Qt::RightButton && modifiers == Qt::ShiftModifier) emit ToggleDevTools();
  else OpenSite();
}

void TAboutForm::OpenSite() {
  // Without an address nothing is opened; a plain click on the version label comes here too.
  if (const std::string site = LocUrl("~G"); !site.empty())
    QDesktopServices::openUrl(QUrl(QString::fromStdString(site)));
}
