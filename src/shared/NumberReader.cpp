/*
 * Turns the ways people write a number into one plain form. ReadWritten strips brackets, signs,
 * currencies, percent and exponent, settles the separators as far as that one text allows, and
 * marks a text such as "1.234" as open. Learn counts what these results show about a column. Read
 * strips its text anew and asks BeforeParts, which weighs those counts, only when the text is
 * open. A text that fits none of the patterns gives no number.
 */
#include "shared/NumberReader.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <charconv>

namespace {

constexpr std::string_view Digits = "0123456789";

/// A number without what stands around it.
struct TWrittenNumber {
  std::string Text; // digits, "." and ","
  bool IsNegative = false;
  int Shift = 0;        // of the point to the right
  char BeforeParts = 0; // "." or ","; 0 when there are none
  bool IsOpen = false;  // "1.234": BeforeParts may stand before thousands
};

/// Takes one of the texts from either end.
template <size_t Count> bool Take(std::string_view &text, const std::string_view (&marks)[Count]) {
  for (const std::string_view mark : marks) {
    if (text.starts_with(mark)) text.remove_prefix(mark.size());
    else if (text.ends_with(mark)) text.remove_suffix(mark.size());
    else continue;
    text = TrimView(text);
    return true;
  }
  return false;
}

/// Three digits behind each sign, and at most three before the first.
bool AreThousands(std::string_view text, char sign) {
  // In "1.234.567" the signs are at 1 and 5 and the end is 9, so each distance is 4: the sign and
  // three digits. Without any sign the position is npos, which is above 3, so the answer is false.
  size_t at = text.find(sign);
  if (at == 0 || at > 3) return false;
  for (; at != text.npos; at = text.find(sign, at + 1))
    if (std::min(text.find(sign, at + 1), text.size()) - at != 4) return false;
  return true;
}

/// Blanks and apostrophes stand before thousands only.
bool TakeBlanks(std::string &text) {
  for (const std::string_view blank : {"\u00A0", "\u202F", "\u2009", "\u2019"}) text = Replace(text, blank, " ");
  std::ranges::replace(text, '\'', ' ');
  if (text.find(' ') == text.npos) return true;
  // Only what stands before the first "." or "," is checked: "1 234,56" passes with "1 234", while
  // "12 34" fails because two digits follow the blank.
  if (!AreThousands(std::string_view(text).substr(0, text.find_first_of(".,")), ' ')) return false;
  std::erase(text, ' ');
  return true;
}

/// Which sign stands before the parts; the other kind goes.
bool TakeThousands(TWrittenNumber &number, bool hadBlanks) {
  std::string &text = number.Text;
  const size_t last = text.find_last_of(".,");
  if (last == text.npos) return true;
  // The last sign decides. "1.234,56" has one "," behind a well-formed "1.234", so the point goes
  // and "1234,56" stays with "," before the parts. In "1.234.567" the point repeats, so it can
  // only stand before thousands, and "," is noted as the sign for parts although none are there.
  const char sign = text[last], other = sign == '.' ? ',' : '.';
  const bool isOnce = text.find(sign) == last, hasOther = text.find(other) != text.npos;
  if (hasOther && (!isOnce || !AreThousands(std::string_view(text).substr(0, last), other))) return false;
  if (!isOnce && !AreThousands(text, sign)) return false;
  std::erase(text, isOnce ? other : sign);
  number.BeforeParts = isOnce ? sign : other;
  // "0.234" isn't open, since no thousands begin with a zero, and neither is "1234.567", with four
  // digits before the point.
  number.IsOpen = isOnce && !hasOther && !hadBlanks && text[0] != '0' && AreThousands(text, sign);
  return true;
}

// The marks are taken from the outside in, so the order of the steps matters. `text` is a view
// into `plain` after the first replacement and is copied into number.Text only at the end.
std::optional<TWrittenNumber> ReadWritten(std::string_view text) {
  // Take stops at the first mark that fits, so "US$" has to come before "$": otherwise "5 US$"
  // would leave "5 US", which is no number.
  static constexpr std::string_view moneys[] = {"€",   "US$", "$",   "£",   "¥",   "EUR", "USD",
                                                "GBP", "CHF", "CAD", "AUD", "JPY", "Fr."};
  static constexpr std::string_view signs[] = {"-", "\u2212"}, hundredths[] = {"%"};
  TWrittenNumber number;
  std::string plain;
  if (text.find_first_of(Digits) == text.npos || text.size() > 60) return {};
  if (text.find_first_not_of(Digits) == text.npos) return number.Text = text, number;
  text = plain = Trim(Replace(Replace(text, "\u00A0", " "), "\u202F", " "));
  if (text.size() > 2 && text.front() == '(' && text.back() == ')') { // as accounts write it
    number.IsNegative = true;
    text = TrimView(text.substr(1, text.size() - 2));
  }
  bool hasSign = number.IsNegative;
  // Called before and after the currency, for "-$5" as well as "$-5". Only one sign is taken, and
  // brackets count as one: in "(-5)" the minus stays and the text is refused.
  const auto takeSign = [&] { return !hasSign && Take(text, signs) && (hasSign = number.IsNegative = true); };
  takeSign();
  if (!Take(text, moneys) && Take(text, hundredths)) number.Shift = -2;
  takeSign();
  if (!hasSign && text.starts_with('+')) text.remove_prefix(1);
  if (const size_t power = text.find_first_of("eE"); power != text.npos && power > 0) { // "3.36E+10"
    // std::from_chars doesn't accept a leading plus, so it is skipped. "3.36E+10" gives a shift of
    // 10 and leaves "3.36".
    const std::string_view digits = text.substr(power + 1 + (text.substr(power + 1, 1) == "+"));
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number.Shift);
    if (error != std::errc() || end != digits.data() + digits.size() || std::abs(number.Shift) > 40) return {};
    text = text.substr(0, power);
  }
  number.Text = text;
  const bool hadBlanks = !IsInCharSet(text, "0123456789.,");
  if (!TakeBlanks(number.Text) || !IsInCharSet(number.Text, "0123456789.,") ||
      number.Text.find_first_of(Digits) == text.npos || !TakeThousands(number, hadBlanks))
    return {};
  return number;
}

} // namespace

bool TNumberReader::Learn(std::string_view text) {
  const std::optional<TWrittenNumber> number = ReadWritten(text);
  if (!number) return false;
  if (number->IsOpen) ++(number->BeforeParts == '.' ? openPoints_ : openCommas_);
  else if (number->BeforeParts) (number->BeforeParts == '.' ? point_ : comma_) = true;
  else small_ += number->Text.size() < 4;
  return true;
}

/// Whole numbers show it, too: among many numbers with parts one would end in a zero that isn't written.
TNumberReader::Sign TNumberReader::BeforeParts() const {
  constexpr int many = 50;
  if (point_ && comma_) return Sign::Both;
  if (point_ || comma_) return point_ ? Sign::Point : Sign::Comma;
  // If the point stood before parts, a value like 1.230 would turn up as "1.23", which Learn
  // counts in point_. With 50 open ones and no such case, the points are taken for thousands.
  if (small_ && openPoints_ >= many && !openCommas_) return Sign::Comma;
  if (small_ && openCommas_ >= many && !openPoints_) return Sign::Point;
  return Sign::Unknown;
}

std::optional<std::string> TNumberReader::Read(std::string_view text) const {
  std::optional<TWrittenNumber> number = ReadWritten(text);
  if (!number) return {};
  std::string &digits = number->Text;
  if (number->IsOpen) {
    Sign sign = BeforeParts();
    if (sign == Sign::Both) return {};
    if (sign == Sign::Unknown) sign = HasDecimalComma() ? Sign::Comma : Sign::Point;
    // The sign goes when it isn't the one before parts: "1.234" becomes "1234" where the comma
    // stands before parts, and stays as it is otherwise.
    if ((sign == Sign::Comma) != (number->BeforeParts == ',')) std::erase(digits, number->BeforeParts);
  }
  std::ranges::replace(digits, ',', '.');
  size_t point = std::min(digits.find('.'), digits.size());
  std::erase(digits, '.');
  // Zeros in front leave one digit before the shifted point: "5%" has its point at 1 and needs 3,
  // so it becomes "005", and the shift of -2 splits that into "0" and "05".
  if (number->Shift < 0 && point < static_cast<size_t>(-number->Shift) + 1) {
    const size_t missing = static_cast<size_t>(-number->Shift) + 1 - point;
    digits.insert(0, missing, '0');
    point += missing;
  }
  point = static_cast<size_t>(static_cast<int>(point) + number->Shift);
  // For "3.36E+10" the point moves from 1 to 11, and "336" gets eight zeros.
  if (digits.size() < point) digits.append(point - digits.size(), '0');
  std::string whole = digits.substr(0, point), parts = TrimRightChars(digits.substr(point), "0");
  whole.erase(0, std::min(whole.find_first_not_of('0'), whole.size()));
  if (whole.empty()) whole = "0";
  if (!parts.empty()) whole += "." + parts;
  // A zero loses its minus.
  return number->IsNegative && whole != "0" ? "-" + whole : whole;
}
