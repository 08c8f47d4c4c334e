/*
 * Holds the one choice whether help zones are shown, and signals only real changes.
 */
#include "ui/HintZones.h"

THintZones &THintZones::Instance() {
  static THintZones zones;
  return zones;
}

void THintZones::Remember(TSettings &settings) {
  settings_ = &settings;
  const bool shown = settings.ReadInteger("\\Options", "ShowHintZones", 1) == 1;
  if (shown != shown_) emit Changed(shown_ = shown);
}

void THintZones::ShowAllHintZones(bool show) {
  if (show == shown_) return;
  shown_ = show;
  // Before Remember there are no settings, and the choice lasts only for this run.
  if (settings_) settings_->Write("\\Options", "ShowHintZones", int64_t(show));
  emit Changed(show);
}
