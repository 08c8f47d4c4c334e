/*
 * Puts tool buttons in a row and takes texts away from the right when the width doesn't suffice. A
 * new size or a layout request leads to Arrange, which asks WidthWithTexts how many leading texts
 * fit, then sets styles and tool tips. The ways to add a button end in the Add that takes a
 * finished one, so that buttons_ and tips_ stay of equal length.
 */
#include "ui/ToolRow.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include <QButtonGroup>
#include <QEvent>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QMenu>
#include <QToolButton>

namespace {

/// Measured on a button beside the row: a change of the row's own would have it arranged again.
int WidthOf(const QToolButton &button, bool withText) {
  QToolButton like;
  like.setFont(button.font());
  like.setIcon(button.icon());
  like.setIconSize(button.iconSize());
  like.setText(button.text());
  like.setMenu(button.menu());
  like.setPopupMode(button.popupMode());
  // As Add sets it for the buttons of the row, so that both are measured alike.
  like.setAutoRaise(true);
  like.setToolButtonStyle(withText ? Qt::ToolButtonTextBesideIcon : Qt::ToolButtonIconOnly);
  return like.sizeHint().width();
}

/// The arrow key opens the menu of a button, also one that does something else when it is pressed.
class TMenuKey : public QObject {
public:
  using QObject::QObject;

protected:
  bool eventFilter(QObject *object, QEvent *event) override {
    const auto button = qobject_cast<QToolButton *>(object);
    // The event type is tested first, since only a key press may be cast to QKeyEvent.
    if (event->type() != QEvent::KeyPress || static_cast<QKeyEvent *>(event)->key() != Qt::Key_Down || !button->menu())
      return false;
    button->showMenu();
    return true;
  }
};

bool AreOneChoice(const QToolButton &one, const QToolButton &other) {
  // Buttons without a group must not match: two null groups are equal, and unrelated buttons would
  // lose their texts together.
  return one.group() && one.group() == other.group();
}

} // namespace

TToolRow::TToolRow(QWidget *parent) : QFrame(parent), row_(new QHBoxLayout(this)) {
  row_->setContentsMargins(Space::Row, Space::Near, Space::Row, Space::Near);
  row_->setSpacing(Space::Tight);
  // The layout sets no lower limit of its own; minimumSizeHint gives one that counts the pictures
  // alone.
  row_->setSizeConstraint(QLayout::SetNoConstraint);
}

void TToolRow::Add(QToolButton *button) {
  button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  button->setAutoRaise(true);
  // The filter is a child of the button and is deleted with it.
  button->installEventFilter(new TMenuKey(button));
  row_->addWidget(button);
  // Arrange reads both lists with one index, and it uses the pointers for as long as the row
  // exists.
  buttons_.push_back(button);
  tips_.emplace_back();
}

QToolButton *TToolRow::Add(const char *name, const char *icon, std::function<void()> run) {
  const auto button = Named<QToolButton>(name);
  button->setIcon(Icon(icon));
  if (run) connect(button, &QToolButton::clicked, this, std::move(run));
  Add(button);
  return button;
}

QToolButton *TToolRow::Add(const char *name, QMenu *menu) {
  const auto button = Named<QToolButton>(name);
  button->setMenu(menu);
  // The picture is taken once; a later change of the menu's icon doesn't come here.
  button->setIcon(menu->icon());
  button->setPopupMode(QToolButton::InstantPopup);
  Add(button);
  return button;
}

void TToolRow::Add(QAction *command) {
  const auto button = new QToolButton;
  // Text, picture and tool tip come from the command. That tool tip isn't in tips_, so Arrange
  // leaves it alone.
  button->setDefaultAction(command);
  Add(button);
}

void TToolRow::AddSpace() { row_->addSpacing(Space::Row); }
void TToolRow::AddStretch() { row_->addStretch(); }

/// With the texts of the first buttons alone.
int TToolRow::WidthWithTexts(size_t texts) const {
  // Starts from the present width and exchanges each visible button's share: in a row of 300, a
  // button that takes 80 with its text and 30 without makes it 250. The result doesn't depend on
  // the styles set now.
  int width = row_->sizeHint().width();
  for (size_t i = 0; i < buttons_.size(); ++i)
    if (!buttons_[i]->isHidden()) width += WidthOf(*buttons_[i], i < texts) - buttons_[i]->sizeHint().width();
  return width;
}

QSize TToolRow::minimumSizeHint() const { return {WidthWithTexts(0), row_->sizeHint().height()}; }

void TToolRow::Arrange() {
  // Example: of five buttons the last three are one choice, and four texts fit. The second loop
  // goes from 4 to 3 to 2 and stops, as the second and third button aren't of one choice.
  size_t texts = buttons_.size();
  while (texts && WidthWithTexts(texts) > width()) --texts;
  // Choices of one kind lose their texts together.
  while (texts && texts < buttons_.size() && AreOneChoice(*buttons_[texts - 1], *buttons_[texts])) --texts;
  for (size_t i = 0; i < buttons_.size(); ++i) {
    QToolButton &button = *buttons_[i];
    button.setToolButtonStyle(i < texts ? Qt::ToolButtonTextBesideIcon : Qt::ToolButtonIconOnly);
    // A tool tip that differs from the one noted in tips_ came from elsewhere and is kept.
    if (button.toolTip() != tips_[i] && !button.toolTip().isEmpty()) continue; // the owner has more to say
    if (!button.text().isEmpty()) button.setToolTip(tips_[i] = i < texts ? QString() : button.text().remove('&'));
  }
}

void TToolRow::resizeEvent(QResizeEvent *event) {
  QFrame::resizeEvent(event);
  Arrange();
}

bool TToolRow::event(QEvent *event) {
  const bool done = QFrame::event(event);
  // Arrange may itself cause such a request by changing a style. The next round finds the same
  // number of texts, so it comes to rest.
  if (event->type() == QEvent::LayoutRequest) Arrange(); // a button has another text
  return done;
}
