/*
 * Shows a page's hint once the mouse has rested. A single object, made at first use, holds the
 * text that waits or is shown: Show starts the timer, Appear puts up the tooltip, and Hide ends
 * either state. Its event filter on the application hides the hint at input or loss of focus.
 */
#include "ui/web/WebHint.h"
#include "ui/RichText.h"
#include <QApplication>
#include <QCursor>
#include <QEvent>
#include <QStyle>
#include <QTimer>
#include <QToolTip>

namespace {

constexpr int StillMouse = 14; // pixels in each direction
constexpr int BelowMouse = 20;

/// One hint at a time: another one takes its place, also while it waits.
class TWebHint : public QObject {
public:
  TWebHint() : QObject(qApp) {
    wait_.setSingleShot(true);
    connect(&wait_, &QTimer::timeout, this, &TWebHint::Appear);
    qApp->installEventFilter(this);
  }

  void Show(const std::string &text, int hidePause) {
    // Comes before the tests, so an empty text also takes away the hint that is there.
    Hide();
    if (text.empty() || QApplication::applicationState() != Qt::ApplicationActive) return;
    text_ = PlainTip(QString::fromStdString(text).replace('|', '\n'));
    hidePause_ = hidePause;
    place_ = QCursor::pos();
    wait_.start(QApplication::style()->styleHint(QStyle::SH_ToolTip_WakeUpDelay));
  }
  void Hide() {
    wait_.stop();
    // Without this test the tooltip of some other widget would be hidden.
    if (shown_) QToolTip::hideText();
    shown_ = false;
  }

protected:
  bool eventFilter(QObject *, QEvent *event) override {
    const auto type = event->type();
    if (type == QEvent::KeyPress || type == QEvent::MouseButtonPress || type == QEvent::ApplicationDeactivate) Hide();
    // The filter only watches; true would swallow the key or click.
    return false;
  }

private:
  void Appear() {
    const auto moved = QCursor::pos() - place_;
    // A move by 14 pixels still counts as resting, one by 15 on either axis doesn't.
    if (std::abs(moved.x()) > StillMouse || std::abs(moved.y()) > StillMouse) return;
    shown_ = true;
    QToolTip::showText(QCursor::pos() + QPoint(0, BelowMouse), text_, nullptr, {}, hidePause_);
  }

  QTimer wait_;
  QString text_;
  QPoint place_;
  int hidePause_ = 0;
  bool shown_ = false;
};

TWebHint &WebHint() {
  static const auto hint = new TWebHint;
  return *hint;
}

} // namespace

void WbShowHint(const std::string &text, int hidePause) { WebHint().Show(text, hidePause); }
void WbHideHint() { WebHint().Hide(); }
