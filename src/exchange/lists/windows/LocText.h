#pragma once
#include "shared/Loc.h"
#include <QString>

/// Loc for controls.
inline QString LocText(const char *key) { return QString::fromStdString(Loc(key)); }
