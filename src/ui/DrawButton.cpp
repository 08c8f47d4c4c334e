/*
 * Draws a checkable tool button with its picture beside or above the text, and presents it to
 * screen readers as the tab of a page. sizeHint and paintEvent each work out the same arrangement
 * from the padding, the icon size and the gap between picture and text, so a change to one needs
 * the same change in the other. TSpokenPage holds no state: it asks the button for its text and
 * whether it is checked, and passes a press on as a click.
 */
#include "ui/DrawButton.h"
#include "ui/Look.h"
#include "ui/LookDrawing.h"
#include <QAccessibleWidget>
#include <QPainter>
#include <QStyleOptionToolButton>

namespace {
constexpr int DrawButtonIcon = 24;
constexpr int DrawButtonPadding = 10;

/// Screen readers would speak of a check box.
class TSpokenPage : public QAccessibleWidget {
public:
  explicit TSpokenPage(TDrawButton *button) : QAccessibleWidget(button, QAccessible::PageTab) {}

  // Qt offers objects of other classes here as well; null leaves those to the other factories.
  static QAccessibleInterface *Make(const QString &className, QObject *object) {
    const auto button =
        className == TDrawButton::staticMetaObject.className() ? dynamic_cast<TDrawButton *>(object) : nullptr;
    return button ? new TSpokenPage(button) : nullptr;
  }

  QString text(QAccessible::Text kind) const override {
    // The ampersand marks the shortcut letter and would otherwise be part of the spoken name.
    return kind == QAccessible::Name ? Button().text().remove('&') : QAccessibleWidget::text(kind);
  }
  QAccessible::State state() const override {
    QAccessible::State state = QAccessibleWidget::state();
    state.selectable = true;
    state.selected = Button().isChecked();
    return state;
  }
  QStringList actionNames() const override { return {pressAction()}; }
  void doAction(const QString &action) override {
    if (action == pressAction()) Button().click();
  }

private:
  // The cast holds because Make creates this object for a TDrawButton and nothing else.
  TDrawButton &Button() const { return *static_cast<TDrawButton *>(object()); }
};
} // namespace

TDrawButton::TDrawButton(QWidget *parent) : QToolButton(parent) {
  setCheckable(true);
  setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  setIconSize({DrawButtonIcon, DrawButtonIcon});
  setFocusPolicy(Qt::TabFocus);
  // The static variable makes the first button install the factory and later ones skip it;
  // otherwise each button would add it again.
  [[maybe_unused]] static const bool isSpoken = (QAccessible::installFactory(TSpokenPage::Make), true);
}

// The text is measured as it is drawn when selected, so that choosing a button moves nothing.
QSize TDrawButton::sizeHint() const {
  const QFontMetrics metrics(Face(Type::Strong));
  const int width = text().isEmpty() ? 0 : metrics.horizontalAdvance(text());
  if (toolButtonStyle() == Qt::ToolButtonTextUnderIcon)
    return {std::max(width, iconSize().width()) + 2 * DrawButtonPadding,
            iconSize().height() + 4 + metrics.height() + 2 * DrawButtonPadding};
  // The gap of 10 counts only when there is text: a text 80 wide gives 24 + 90 + 20 = 134, an icon
  // alone 24 + 20 = 44.
  return {iconSize().width() + (width ? width + 10 : 0) + 2 * DrawButtonPadding,
          std::max(iconSize().height(), metrics.height()) + 2 * DrawButtonPadding};
}

void TDrawButton::paintEvent(QPaintEvent *) {
  QStyleOptionToolButton option;
  initStyleOption(&option);
  QPainter painter(this);
  DrawToolButton(painter, option);
  DrawToolFocus(painter, option);

  const bool under = toolButtonStyle() == Qt::ToolButtonTextUnderIcon;
  const auto inside = rect().adjusted(DrawButtonPadding, DrawButtonPadding, -DrawButtonPadding, -DrawButtonPadding);
  const QRect picture = under ? QRect({inside.center().x() - iconSize().width() / 2, inside.y()}, iconSize())
                              : QRect({inside.x(), inside.center().y() - iconSize().height() / 2 + 1}, iconSize());
  icon().paint(&painter, picture, Qt::AlignCenter, isEnabled() ? QIcon::Normal : QIcon::Disabled);
  painter.setFont(Face(isChecked() ? Type::Strong : Type::Body));
  // Disabled comes first, so a checked button that is disabled is grey and not in the accent
  // colour.
  painter.setPen(!isEnabled() ? Colors().disabledText : isChecked() ? Colors().accent : Colors().text);
  // The text gets what the picture leaves: 4 below it or 10 beside it, the gaps that sizeHint
  // reserved.
  painter.drawText(
      under ? inside.adjusted(0, iconSize().height() + 4, 0, 0) : inside.adjusted(iconSize().width() + 10, 0, 0, 0),
      (under ? Qt::AlignHCenter | Qt::AlignTop : Qt::AlignLeft | Qt::AlignVCenter) | Qt::TextHideMnemonic, text());
}
