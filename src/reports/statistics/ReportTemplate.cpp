/*
 * Fills text templates of two kinds: ParseTemplate replaces named markers between "<%" and "%>" by
 * asking a callback, and FormatRowTemplate replaces numbered places by a list of arguments. Both
 * go through the text once and don't look again at what they have put in.
 */
#include "reports/statistics/ReportTemplate.h"
#include "shared/Strings.h"

std::string ParseTemplate(std::string_view text, const TMarkerValue &valueOf) {
  std::string result;
  while (true) {
    const size_t begin = text.find("<%"), end = begin == text.npos ? text.npos : text.find("%>", begin + 2);
    // Without a closing "%>" the rest is kept as it is, an opened marker included.
    if (end == text.npos) return result += text;
    const std::string_view marker = TrimView(text.substr(begin + 2, end - begin - 2));
    const size_t bracket = marker.find('(');
    std::vector<std::string> parameters;
    if (bracket != marker.npos) {
      // "<% NAME(a,b) %>" asks for NAME with the parameters a and b. A missing closing bracket
      // takes everything up to the end of the marker; empty brackets give no parameters.
      const std::string_view list = marker.substr(bracket + 1);
      if (const std::string_view inside = list.substr(0, list.find(')')); !inside.empty())
        parameters = StringToList(inside, ',');
    }
    result += text.substr(0, begin);
    if (const auto value = valueOf(std::string(marker.substr(0, bracket)), parameters)) result += *value;
    else result += text.substr(begin, end + 2 - begin);
    text.remove_prefix(end + 2);
  }
}

std::string FormatRowTemplate(std::string_view row, const std::vector<std::string> &arguments) {
  std::string result;
  for (size_t i = 0; i < row.size(); ++i) {
    // "$1: $$$2" with "a" and "5" becomes "a: $5". Only one digit is read, so "$10" is the first
    // argument and a 0. A number without an argument vanishes, and any other "$" stays.
    const char next = row[i] == '$' && i + 1 < row.size() ? row[i + 1] : '\0';
    if (next == '$') {
      result += '$';
    } else if (next >= '1' && next <= '9') {
      if (const auto index = static_cast<size_t>(next - '1'); index < arguments.size()) result += arguments[index];
    } else {
      result += row[i];
      continue;
    }
    ++i;
  }
  return result;
}
