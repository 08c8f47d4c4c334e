/*
 * Builds the readable text of a shortcut from its number: the modifier bits first, in the order
 * Shift, Ctrl, Alt, then the key in the low byte, joined by " + ". Words such as the one for Enter
 * come from Loc; digits, letters and function keys are made here.
 */
#include "reports/map/ShortcutText.h"
#include "reports/map/MapOptions.h"
#include "shared/Loc.h"
#include <string_view>

namespace {

std::string NameOfKey(int key) {
  if ((key >= '0' && key <= '9') || (key >= 'A' && key <= 'Z')) return {static_cast<char>(key)};
  // The digits of the number pad read as bare digits: 101 gives "5".
  if (key >= 96 && key <= 105) return std::to_string(key - 96);
  // 116 gives "F5", 135 gives "F24".
  if (key >= 112 && key <= 135) return "F" + std::to_string(key - 111);
  switch (key) {
  case 8: return Loc("qsKeyBackspace");
  case 9: return Loc("qsKeyTab");
  case 13: return Loc("qsKeyEnter");
  case 27: return Loc("qsKeyEscape");
  case 32: return Loc("qsKeySpace");
  case 33: return Loc("qsKeyPageUp");
  case 34: return Loc("qsKeyPageDown");
  case 35: return Loc("qsKeyEnd");
  case 36: return Loc("qsKeyHome");
  case 37: return Loc("qsKeyLeft");
  case 38: return Loc("qsKeyUp");
  case 39: return Loc("qsKeyRight");
  case 40: return Loc("qsKeyDown");
  case 45: return Loc("qsKeyInsert");
  case 46: return Loc("qsKeyDelete");
  case 106: return Loc("qsKeyNumTimes");
  case 107: return Loc("qsKeyNumPlus");
  case 109: return Loc("qsKeyNumMinus");
  case 111: return Loc("qsKeyNumDivide");
  default: return "";
  }
}

} // namespace

std::string ShortcutText(uint16_t shortcut) {
  std::string text;
  const auto add = [&text](const std::string &name) {
    // A key without a name adds no separator, so Ctrl with an unknown key reads as Ctrl alone.
    if (!text.empty() && !name.empty()) text += " + ";
    text += name;
  };
  if (shortcut & TShortcut::Shift) add(Loc("qsKeyShift"));
  if (shortcut & TShortcut::Ctrl) add(Loc("qsKeyCtrl"));
  if (shortcut & TShortcut::Alt) add(Loc("qsKeyAlt"));
  add(NameOfKey(shortcut & 0xFF));
  return text;
}
