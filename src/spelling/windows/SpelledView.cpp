#include "spelling/windows/SpelledView.h"

namespace {
constexpr int LiveSpellPause = 500; // milliseconds
}

TSpelledView::TSpelledView(TSpelling &spelling, QWidget &widget, const char *version)
    : TSpellTarget(&widget), spelling_(spelling), widget_(widget), version_(version) {
  pause_.setSingleShot(true);
  pause_.setInterval(LiveSpellPause);
  connect(&pause_, &QTimer::timeout, this, [this] { Mark(); });
  connect(&spelling, &TSpelling::Changed, this, [this] { MarkAgain(); });
}
