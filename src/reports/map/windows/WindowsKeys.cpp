/*
 * Turns a key event of Qt into one number that can be compared with a stored shortcut: the key
 * code in the low byte, with flags for Shift, Ctrl and Alt added to it. Zero means that there is
 * no shortcut.
 */
#include "reports/map/windows/WindowsKeys.h"
#include "reports/map/MapOptions.h"
#include <QKeyEvent>

namespace {

uint16_t CodeOf(const QKeyEvent &event) {
  const int key = event.key();
  const bool isOnPad = event.modifiers() & Qt::KeypadModifier;
  // Qt has one key for both digits, and only the modifier tells the pad: 5 is 53 in the upper row
  // and 101 on the pad.
  if (key >= Qt::Key_0 && key <= Qt::Key_9) return static_cast<uint16_t>(key - Qt::Key_0 + (isOnPad ? 96 : '0'));
  if (key >= Qt::Key_A && key <= Qt::Key_Z) return static_cast<uint16_t>(key);
  if (key >= Qt::Key_F1 && key <= Qt::Key_F24) return static_cast<uint16_t>(key - Qt::Key_F1 + 112);
  switch (key) {
  case Qt::Key_Backspace: return 8;
  case Qt::Key_Tab:
  case Qt::Key_Backtab: return 9;
  case Qt::Key_Return:
  case Qt::Key_Enter: return 13;
  case Qt::Key_Escape: return 27;
  case Qt::Key_Space: return 32;
  case Qt::Key_PageUp: return 33;
  case Qt::Key_PageDown: return 34;
  case Qt::Key_End: return 35;
  case Qt::Key_Home: return 36;
  case Qt::Key_Left: return 37;
  case Qt::Key_Up: return 38;
  case Qt::Key_Right: return 39;
  case Qt::Key_Down: return 40;
  case Qt::Key_Insert: return 45;
  case Qt::Key_Delete: return 46;
  // These signs have a code only on the pad; elsewhere they give 0 and make no shortcut.
  case Qt::Key_Asterisk: return isOnPad ? 106 : 0;
  case Qt::Key_Plus: return isOnPad ? 107 : 0;
  case Qt::Key_Minus: return isOnPad ? 109 : 0;
  case Qt::Key_Slash: return isOnPad ? 111 : 0;
  default: return 0;
  }
}

} // namespace

uint16_t ShortcutOf(const QKeyEvent &event) {
  const int key = event.key();
  const Qt::KeyboardModifiers down = event.modifiers();
  const bool isModifier = key == Qt::Key_Shift || key == Qt::Key_Control || key == Qt::Key_Alt;
  const uint16_t code = CodeOf(event);
  if (!code && !isModifier) return 0;
  unsigned shortcut = code;
  // The event of a modifier itself may come without its own flag, depending on the platform, so
  // the key is asked as well.
  if (down & Qt::ShiftModifier || key == Qt::Key_Shift) shortcut |= TShortcut::Shift;
  if (down & Qt::ControlModifier || key == Qt::Key_Control) shortcut |= TShortcut::Ctrl;
  if (down & Qt::AltModifier || key == Qt::Key_Alt) shortcut |= TShortcut::Alt;
  return static_cast<uint16_t>(shortcut);
}
