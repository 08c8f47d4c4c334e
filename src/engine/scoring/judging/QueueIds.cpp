/*
 * Tells whether an identifier could have been written by the mail server that its trace line
 * points to. ForgedQueueServer is the way in: it cuts remarks off the identifier, tries Sendmail
 * first, then Exim, Netscape, Sun Java and Gmail, and answers with a name or an empty string. The
 * checks look at the form of the identifier, at the time it holds, or at both. Where a time is
 * decoded from fixed positions, the form is tested first, because decoding relies on enough
 * characters of the right alphabet.
 */
#include "engine/scoring/judging/QueueIds.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include <algorithm>
#include <cstdlib>

namespace {

constexpr TTime Day = 86400;
// The order matters: the place of a character is its value, and the shorter alphabets are cut out
// of this one by position.
constexpr std::string_view Base62 = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr std::string_view Base36 = Base62.substr(0, 36);

// A character outside the alphabet gives -1, so callers test the characters beforehand.
int Digit(char c, std::string_view alphabet) { return static_cast<int>(alphabet.find(c)); }

// Highest digit first and no leading zeros: 3700 is 59 * 62 + 42, in base 62 "xg". Zero or less
// gives an empty string.
std::string ToBase(TTime value, std::string_view alphabet) {
  std::string digits;
  for (const TTime base = static_cast<TTime>(alphabet.size()); value > 0; value /= base)
    digits.insert(digits.begin(), alphabet[static_cast<size_t>(value % base)]);
  return digits;
}

TTime FromBase36(std::string_view digits) {
  TTime value = 0;
  for (char c : digits) value = value * 36 + Digit(c, Base36);
  return value;
}

int Number(const TRegExpr &match, int group) { return BlockToInt(match.Match(group), 0); }

bool IsAway(TTime time, TTime expected, TTime most) { return time < 0 || std::abs(time - expected) > most; }

/// The sender's server writes its own version; 0: it is another server.
int SendmailVersion(const TQueueLine &line, TBlock id) {
  TBlock version;
  if (ExecRegex(line.By, "\\([89]\\.((8|9|10|11|12|13|14))\\.[0-9]+", version, 0)) return BlockToInt(version, 0);
  // Without a version in the server's text the form alone decides; 10 then selects the checks for
  // newer versions, but not the extra one for 13.
  return ExecRegex(id, "^[jklmnopqr]([a-zA-Z0-9]{7}[0-9]{6}|[a-zA-Z0-9]{6}[0-9]{5})$") ? 10 : 0;
}

/// Year, month, day, hour, minute, second: a character each. The year counts from 1900 and begins anew after 60 years.
TTime SendmailTime(std::string_view id, TTime around) {
  constexpr int period = 60;
  const std::string_view months = Base62.substr(0, 12), days = Base62.substr(1, 31), hours = Base62.substr(0, 24);
  const int yearNow = BlockToInt(ttToStr("yyyy", around), 2000), digit = Digit(id[0], Base62);
  // "j" has the value 45, so 1945; around 2010 the loop adds 60 once and stops at 2005, as 2035 is
  // no longer below 2010.
  int year = 1900 + digit;
  while (year + period / 2 < yearNow) year += period;
  // ttEncode wants seconds before minutes and hours, so the last three characters go in backwards.
  return ttEncode(year, Digit(id[1], months) + 1, Digit(id[2], days) + 1, Digit(id[5], Base62), Digit(id[4], Base62),
                  Digit(id[3], hours));
}

bool IsForgedSendmail(const TQueueLine &line, TBlock id, int version) {
  if (ExecRegex(id, "^[0-9a-zA-Z]{6}\\-[0-9a-zA-Z]{6}\\-[0-9a-zA-Z]{2}") ||
      ExecRegex(line.By, "(nsafe\\-|Switch\\-|untd\\-)"))
    return false;
  if (version <= 9) return !ExecRegex(id, "^[A-Z]A[AB][0-9]+$");
  // Must come before SendmailTime, which reads six characters and needs each within its alphabet.
  if (!ExecRegex(id, "^[0-9A-Za-x][0-9A-B][1-9A-V][0-9A-N][0-9A-Za-x][0-9A-Za-x]")) return true;
  if (IsAway(SendmailTime(id.View(), line.Time), line.Time, 35 * Day)) return true;
  return version == 13 && !ExecRegex(id, "^[0-9A-Za-x][0-9A-B][1-9A-V][0-9A-N][0-9A-Za-x]{2,4}[0-9]{6}");
}

// 238328 is 62 cubed and 46656 is 36 cubed. For the time 1075100000 the first division leaves
// 4511, so a base 62 identifier has to begin with "1Al". One fitting alphabet is enough.
bool IsForgedExim(TBlock id, TTime time) {
  // The last three digits of the time, in both alphabets.
  return !BlockBeginByStr(id, ToBase(time / 238328, Base62)) && !BlockBeginByStr(id, ToBase(time / 46656, Base36));
}

bool IsForgedNetscape(TBlock by, TBlock id, TTime time) {
  constexpr std::string_view versions[] = {"3.0",  "3.01", "3.5",  "3.52", "3.54", "3.6",  "3.61",
                                           "3.62", "4.0",  "4.05", "4.1",  "4.15", "4.0b2"};
  // Positions in the list above; they must move along when a version is added or the order
  // changes.
  constexpr ptrdiff_t firstLong = 8, beta = 12;
  TBlock rest, version;
  BlockAfterStr(by, "(Netscape Messaging Server ", true, rest);
  BlockBeforeChar(rest, version, ')');
  rest = version;
  BlockBeforeChar(rest, version, ' ');
  if (!ExecRegex(version, "^[0-9]\\.[0-9]{1,2}")) return false;
  const ptrdiff_t index = std::find(std::begin(versions), std::end(versions), version.View()) - std::begin(versions);
  if (index == std::ssize(versions)) return true;
  if (index == beta) return false;
  if (index < firstLong) return !ExecRegex(id, "^([0-9]{2,4}|AAA[0-9A-F]{4})$");
  // The first six characters are seconds in base 36. Both times lose their last three decimal
  // digits, so 1000000100 and 1000000900 agree.
  return !ExecRegex(id, "^[0-9A-Z]{8}\\.[0-9A-Z]{3}$") || FromBase36(id.View().substr(0, 6)) / 1000 != time / 1000;
}

bool IsForgedSunJava(TBlock id, TTime time) {
  constexpr uint32_t letters = cbUpper | cbLower | cbDigit;
  TBlock word;
  BlockBeforeBitSet(id, cbBlank | cbParen, false, word);
  BlockUnWrap(word, '<', '>');
  id = word;
  BlockBeforeBitClear(id, letters, word);
  if (word.Len != 16 || *word.Ptr != '0' || !BlockTestAllBitSet(word, cbUpper | cbDigit)) return true;
  // The time is split in two: "0ABC11111DEF2222" gives "ABCDEF". The length test above keeps both
  // pieces within the text.
  const std::string digits(word.View());
  return IsAway(FromBase36(digits.substr(1, 3) + digits.substr(9, 3)), time, Day);
}

/// False for identifiers of other servers; `forged` tells about the others.
bool CheckGmail(TBlock id, TTime time, bool &forged) {
  TRegExpr seconds = NewRegex("^[a-z\\d]{10,}\\.(\\d{2,}\\.)?(\\d{10})\\d{3}$");
  TRegExpr date =
      NewRegex("^[a-z\\d]{10,}\\.(\\d{2,}\\.)?(\\d{4})\\.(\\d{2})\\.(\\d{2})\\.(\\d{2})\\.(\\d{2})\\.(\\d{2})$");
  TTime written = 0;
  if (date.ExecInPlace(id))
    written =
        ttEncode(Number(date, 2), Number(date, 3), Number(date, 4), Number(date, 7), Number(date, 6), Number(date, 5));
  else if (seconds.ExecInPlace(id)) written = std::atoll(std::string(seconds.Match(2)).c_str());
  else return false;
  forged = IsAway(written, time, Day / 2);
  return true;
}

} // namespace

std::string ForgedQueueServer(const TQueueLine &line, bool onlySendmail) {
  TBlock rest = line.Id, id;
  BlockBeforeChar(rest, id, '(');
  BlockTrim(id);
  if (const int version = SendmailVersion(line, id); version > 0)
    return IsForgedSendmail(line, id, version) ? "Sendmail" : "";
  // This one stands in the examples of a mailing program and was copied into many honest lines.
  if (onlySendmail || BlockContainStr(line.With, "(Gmexim") || BlockCompareStr(id, "1AlnuQ-0007hv-00")) return {};
  // An identifier that passes the Exim check isn't cleared yet but goes on to the checks below.
  if ((BlockContainStr(line.With, "(Exim") || ExecRegex(id, "^[0-9a-zA-Z]{6}\\-[0-9a-zA-Z]{6}\\-[0-9a-zA-Z]{2}")) &&
      IsForgedExim(id, line.Time))
    return "Exim";
  if (BlockContainStr(line.By, "(Netscape Messaging Server "))
    return IsForgedNetscape(line.By, id, line.Time) ? "Nestcape" : "";
  if (BlockContainStr(line.By, "(Sun Java System Messaging Server 6"))
    return IsForgedSunJava(line.Id, line.Time) ? "Sun Java" : "";
  bool forged = false;
  return CheckGmail(id, line.Time, forged) && forged ? "Gmail" : "";
}
