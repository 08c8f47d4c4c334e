/*
 * Writes a whole number in decimal, its digits in groups of three.
 */
#include "shared/Numbers.h"
#include "shared/Loc.h"

std::string NumberText(int64_t number) {
  const std::string language = InterfaceLanguage();
  const char *const separator = language == "fr" ? "\u00A0" : language == "de" || language == "es" ? "." : ",";
  const size_t least = language == "es" ? 5 : 4; // Spanish writes 1234 in one piece
  std::string digits = std::to_string(number);
  const size_t sign = number < 0;
  if (digits.size() - sign < least) return digits;
  // Goes from the back, so that the positions still to come stay valid; "-123456" stops before a
  // separator could follow the minus.
  for (size_t at = digits.size() - 3; at > sign; at = at > 3 ? at - 3 : 0) digits.insert(at, separator);
  return digits;
}
