#include "exchange/lists/CellReader.h"
#include "data/DataContents.h"
#include "data/Folding.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>

namespace {

constexpr std::string_view digits = "0123456789";

bool IsCode(ContentKind content) {
  using enum ContentKind;
  constexpr ContentKind codes[] = {Address, ExtraAddress, ExtraAddress2, Zip, Phone, Mobile, Fax, Email, Url, Md5};
  return std::ranges::find(codes, content) != std::end(codes);
}

/// "Phone (office)", "Code client".
bool NamesCode(std::string_view caption) {
  std::string words;
  AppendFolded(words, caption);
  for (char &c : words)
    if (static_cast<uint8_t>(c) < 'a' && digits.find(c) == digits.npos) c = ' ';
  const std::vector<std::string> parts = ParseTokens(words, " ");
  constexpr std::string_view codes[] = {"code",  "codes", "codigo",        "siret",
                                        "siren", "iban",  "telefonnummer", "postleitzahl"};
  return std::ranges::any_of(parts, [&](const std::string &word) {
    return IsCode(TDataContents::FromHeader(word)) || std::ranges::find(codes, word) != std::end(codes);
  });
}

auto DigitsIn(std::string_view text) {
  return std::ranges::count_if(text, [](char c) { return digits.find(c) != digits.npos; });
}

/// More signs than the one before the parts: "1.234,50", "1 234".
bool HasThousands(std::string_view value) {
  int signs = 0;
  for (size_t i = value.find_first_of(digits); i < value.find_last_of(digits); ++i)
    signs += digits.find(value[i]) != digits.npos && digits.find(value[i + 1]) == digits.npos;
  return signs > (value.find_first_of(".,") != value.npos);
}

/// Spreadsheets show no more digits of a number, and no zero before it. "1E5" names an article.
bool LooksLikeCode(std::string_view value) {
  constexpr auto most = 11;
  if (const size_t power = value.find_first_of("eE"); power != value.npos && power > 0 && power + 1 < value.size())
    if (digits.find(value[power - 1]) != digits.npos &&
        value.find_first_of(digits, power) == power + 1 + (value[power + 1] == '-' || value[power + 1] == '+'))
      return true;
  const size_t first = value.find_first_of(digits);
  return value.starts_with('+') || first == value.npos ||
         (value[first] == '0' && first + 1 < value.size() && digits.find(value[first + 1]) != digits.npos) ||
         DigitsIn(value) > most;
}

/// "##/##/yyyy hh:mm" for "03/04/2025 10:15": others tell which is the day. "yyyy-mm-dd"; empty for what is written otherwise.
std::string NotationOf(std::string_view value) {
  std::string shape; // with a "9" for each digit
  for (const char c : value) shape += digits.find(c) == digits.npos ? c : '9';
  const size_t end = std::min(shape.find_first_of(" T"), shape.size());
  const std::string day = shape.substr(0, end);
  std::string time = shape.substr(end, shape.find('.', end) - end); // no parts of seconds
  if (time.starts_with('T')) time[0] = ' ';
  if (!time.empty() && time != " 99:99" && time != " 99:99:99") return "";
  time = std::string(" hh:mm:ss").substr(0, time.size());
  if (day == "9999-99-99") return "yyyy-mm-dd" + time;
  for (const std::string sign : {"/", ".", "-"}) {
    if (day == "99" + sign + "99" + sign + "9999") return "##" + sign + "##" + sign + "yyyy" + time;
    const bool isShort = day == "9" + sign + "9" + sign + "9999" || day == "99" + sign + "9" + sign + "9999" ||
                         day == "9" + sign + "99" + sign + "9999";
    if (isShort && !value.starts_with('0') && value.find(sign + "0") == value.npos)
      return "#" + sign + "#" + sign + "yyyy" + time;
  }
  return "";
}

} // namespace

TCellReader::TCellReader(const TFieldDef &column)
    : numbers_(column.Numbers), dates_(column.Years(), column.Dates.GetOrder()) {
  if (IsCode(column.Content) || NamesCode(column.FName)) areNumbers_ = areDates_ = false;
}

void TCellReader::Learn(std::string_view value) {
  value = TrimView(value);
  if (value.empty() || (!areNumbers_ && !areDates_)) return;
  if (areNumbers_) {
    constexpr std::string_view written = "0123456789.,-()";
    const size_t begin = value.find_first_of(written), end = value.find_last_of(written);
    constexpr std::string_view fixedBlank = "\u00A0";
    const std::string_view before = begin == value.npos ? value : TrimView(value.substr(0, begin)),
                           rest = begin == value.npos ? "" : value.substr(end + 1);
    const size_t gap = rest.starts_with(fixedBlank) ? fixedBlank.size() : rest.size() - TrimView(rest).size();
    const std::string_view behind = rest.substr(gap);
    const size_t sign = value.find_last_of(".,");
    const auto parts = sign == value.npos ? 0 : static_cast<int>(DigitsIn(value.substr(sign)));
    if (isEmpty_) before_ = before, behind_ = behind, gap_ = rest.substr(0, gap), parts_ = parts;
    haveThousands_ |= HasThousands(value);
    if (parts != parts_) parts_ = Various;
    if (parts) sign_ = value[sign];
    areNumbers_ = !LooksLikeCode(value) && before == before_ && behind == behind_ && numbers_.Learn(value);
  }
  areDates_ = areDates_ && dates_.Learn(value);
  if (areDates_) ++notations_[NotationOf(value)];
  haveTime_ |= value.find(':') != value.npos;
  isEmpty_ = false;
}

TCellReader::Kind TCellReader::GetKind() const {
  if (isEmpty_) return Kind::Text;
  if (areNumbers_) return Kind::Number;
  using enum TDateReader::Order;
  if (!areDates_ || dates_.GetOrder() == Mixed || (dates_.GetOrder() == Language && dates_.NeedsOrder()))
    return Kind::Text;
  return haveTime_ ? Kind::DateTime : Kind::Date;
}

std::optional<double> TCellReader::Number(std::string_view value) const {
  const std::optional<std::string> text = numbers_.Read(value);
  double number = 0;
  if (!text || std::from_chars(text->data(), text->data() + text->size(), number).ec != std::errc()) return {};
  return number;
}

TDateTime TCellReader::Date(std::string_view value) const {
  constexpr int firstYear = 1901; // spreadsheets differ before it
  const TDateTime date = dates_.Read(value);
  return date && date.Fields().year >= firstYear ? date : TDateTime();
}

std::string TCellReader::Parts() const {
  if (parts_ == Various) return behind_ == "%" ? ".0#" : ".00";
  const bool areThousands = parts_ && numbers_.Read(std::string("1") + sign_ + "500") != "1.5";
  return parts_ && !areThousands ? "." + std::string(static_cast<size_t>(parts_), '0') : "";
}

std::string TCellReader::FormatOfDates() const {
  int most = 0;
  std::string format;
  for (const auto &[notation, count] : notations_)
    if (count > most && (notation.empty() || !haveTime_ || notation.find(':') != notation.npos)) {
      format = notation;
      most = count;
    }
  const bool isMonthFirst = format.find('.') == format.npos && dates_.GetOrder() == TDateReader::Order::MonthFirst;
  char letter = isMonthFirst ? 'm' : 'd';
  for (size_t i = 0; i < format.size(); ++i) {
    if (format[i] != '#') continue;
    format[i] = letter;
    if (format[i + 1] != '#') letter = letter == 'm' ? 'd' : 'm';
  }
  return Replace(format, "/", "\\/"); // a "/" alone is the sign of the spreadsheet's language
}

std::string TCellReader::Format() const {
  if (!areNumbers_) return FormatOfDates();
  const std::string parts = Parts();
  const std::string whole = haveThousands_ ? "#,##0" : "0";
  if (before_.empty() && behind_.empty())
    return parts_ == Various || (parts.empty() && !haveThousands_) ? "" : whole + parts;
  const auto quoted = [](const std::string &text) { return text.empty() ? "" : "\"" + Replace(text, "\"", "") + "\""; };
  if (behind_ == "%") return whole + parts + quoted(gap_) + "%";
  return quoted(before_) + "#,##0" + parts + quoted(gap_ + behind_);
}
