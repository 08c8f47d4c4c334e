/*
 * Times the checks: each Touch restarts a single-shot timer, so Mark runs once half a second has
 * gone by without another.
 */
#include "spelling/windows/SpelledView.h"
#include <QEvent>

namespace {
constexpr int LiveSpellPause = 500; // milliseconds
}

TSpelledView::TSpelledView(TSpelling &spelling, QWidget &widget, const char *version)
    : TSpellTarget(&widget), spelling_(spelling), widget_(widget), version_(version) {
  pause_.setSingleShot(true);
  pause_.setInterval(LiveSpellPause);
  connect(&pause_, &QTimer::timeout, this, [this] { Mark(); });
  connect(&spelling, &TSpelling::Changed, this, [this] { MarkAgain(); });
  widget.installEventFilter(this);
}

bool TSpelledView::eventFilter(QObject *object, QEvent *event) {
  if (object == &widget_ && event->type() == QEvent::Show) Touch();
  // A spontaneous hide comes from the window system, as when the window is minimised, and doesn't
  // mean another view.
  if (object == &widget_ && event->type() == QEvent::Hide && !event->spontaneous()) emit Left();
  return TSpellTarget::eventFilter(object, event);
}
