/*
 * One scan decides whether a cell holds a formula that reaches beyond its sheet, and the same
 * verdict governs both adding the apostrophe and taking it away.
 */
#include "shared/SheetFormulas.h"
#include <algorithm>

bool MayActInSheets(std::string_view cell) {
  // With nothing but apostrophes the search gives npos, which min() turns into the whole length.
  cell.remove_prefix(std::min(cell.find_first_not_of('\''), cell.size()));
  if (cell.empty() || std::string_view("=+-@").find(cell.front()) == std::string_view::npos) return false;
  char before = ' ';    // the last character that is no blank
  bool hasPath = false; // "\\server\[list.xlsx]Sheet", "http://..."
  for (const char c : cell) {
    const bool isAfterName = (before >= 'a' && before <= 'z') || (before >= 'A' && before <= 'Z') ||
                             static_cast<unsigned char>(before) >= 0x80;
    // "=2*(3+4)" passes, as "*" stands before the parenthesis; "=SUM(A1)" is a call.
    if (c == '|' || (c == '(' && isAfterName)) return true;
    if ((c == '!' || c == '#') && (before == '\'' || hasPath)) return true; // a cell there
    hasPath |= c == '\\' || c == ']' || (c == '/' && before == '/');
    if (c != ' ') before = c;
  }
  return false;
}

std::string AsTextInSheets(std::string_view cell) { return (MayActInSheets(cell) ? "'" : "") + std::string(cell); }

std::string_view WithoutTextMark(std::string_view cell) {
  return cell.starts_with('\'') && MayActInSheets(cell) ? cell.substr(1) : cell;
}
