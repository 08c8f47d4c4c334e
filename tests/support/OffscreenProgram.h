// For programs that show windows without a display: galleries and benchmarks. They find an empty home.
#pragma once
#include "support/TemporaryFolder.h"
#include "ui/Look.h"
#include <QApplication>

class TOffscreenProgram {
public:
  TOffscreenProgram(int &argc, char **argv) : application_(argc, InHome(argv)) { StartLook(); }

  const TTemporaryFolder Home;

private:
  /// The application reads these when it is made.
  char **InHome(char **argv) const {
    // Another platform has larger screens: QT_SCALE_FACTOR=2 QT_QPA_PLATFORM=xcb xvfb-run -s "-screen 0 2560x1800x24" ...
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    for (const auto variable : {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"})
      qputenv(variable, Home.Path().c_str());
    return argv;
  }
  QApplication application_;
};
