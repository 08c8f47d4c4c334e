// Shortcuts of the map are stored with the key codes of Windows.
#pragma once
#include <cstdint>

class QKeyEvent;

/// With the modifiers that were down; the key is 0 for a modifier alone. 0 for keys that have no code.
uint16_t ShortcutOf(const QKeyEvent &event);
