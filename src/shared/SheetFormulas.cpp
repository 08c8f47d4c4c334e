#include "shared/SheetFormulas.h"
#include <algorithm>

bool MayActInSheets(std::string_view cell) {
  cell.remove_prefix(std::min(cell.find_first_not_of('\''), cell.size()));
  if (cell.empty() || std::string_view("=+-@").find(cell.front()) == std::string_view::npos) return false;
  char before = ' '; // the last character that is no blank
  for (const char c : cell) {
    const bool isAfterName = (before >= 'a' && before <= 'z') || (before >= 'A' && before <= 'Z') ||
                             static_cast<unsigned char>(before) >= 0x80;
    if (c == '|' || (c == '(' && isAfterName)) return true;
    if (c != ' ') before = c;
  }
  return false;
}
