/*
 * Turns loosely written dates into seconds since 1970, and such seconds back into text.
 * ParseBlockDate folds and trims the text, lets a TDateReader fill the fields word by word, and
 * subtracts the zone from the local time to get UTC. DecodeDateBlock and ttToStr follow a format
 * instead and share one table of specifiers. The ways from fields to a time meet in ttEncode,
 * whose range checks turn impossible dates into -1, so the word reader may store numbers that it
 * hasn't checked.
 */
#include "engine/scoring/mime/BlockDate.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace {

constexpr TTime SecondsPerDay = 86400;
constexpr const char *MonthNames[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

struct TDateWord {
  std::string_view Name;
  int Value;
};

// "mar" stands here and among the days. ReadName asks this table first, so the word is March while
// no month is known and can be Tuesday only after that.
constexpr TDateWord MonthWords[] = {
    {"jan", 1},       {"feb", 2},       {"mar", 3},       {"apr", 4},       {"april", 4},   {"may", 5},
    {"jun", 6},       {"jul", 7},       {"aug", 8},       {"sep", 9},       {"oct", 10},    {"october", 10},
    {"nov", 11},      {"dec", 12},      {"january", 1},   {"februar", 2},   {"march", 3},   {"july", 7},
    {"august", 8},    {"september", 9}, {"november", 11}, {"december", 12}, {"janvier", 1}, {"fevrier", 2},
    {"mars", 3},      {"avril", 4},     {"mai", 5},       {"juin", 6},      {"juillet", 7}, {"aout", 8},
    {"septembre", 9}, {"octobre", 10},  {"novembre", 11}, {"decembre", 12}, {"ago", 8},     {"okt", 10}};

constexpr TDateWord DayWords[] = {
    {"sun", 1},      {"mon", 2},    {"tue", 3},     {"wed", 4},       {"thu", 5},      {"fri", 6},      {"sat", 7},
    {"sunday", 1},   {"monday", 2}, {"tuesday", 3}, {"wednesday", 4}, {"thursday", 5}, {"friday", 6},   {"saturday", 7},
    {"dim", 1},      {"lun", 2},    {"mar", 3},     {"mer", 4},       {"jeu", 5},      {"ven", 6},      {"sam", 7},
    {"dimanche", 1}, {"lundi", 2},  {"mardi", 3},   {"mercredi", 4},  {"jeudi", 5},    {"vendredi", 6}, {"samedi", 7}};

constexpr TDateWord ZoneWords[] = {{"GMT", 0},  {"UT", 0},   {"EDT", -4}, {"EST", -5}, {"CDT", -5}, {"CST", -6},
                                   {"MDT", -6}, {"MST", -7}, {"PDT", -7}, {"PST", -8}, {"UTC", 0}};

template <size_t Count> const TDateWord *FindDateWord(const TDateWord (&words)[Count], TBlock word) {
  auto found = std::find_if(std::begin(words), std::end(words),
                            [word](const TDateWord &row) { return BlockCompareStr(word, row.Name); });
  return found == std::end(words) ? nullptr : found;
}

bool IsLeapYear(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

// The month must be 1 to 12, as it becomes the index into the table; ttEncode tests it before
// calling.
int DaysOfMonth(int year, int month) {
  constexpr int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  return month == 2 && IsLeapYear(year) ? 29 : days[month - 1];
}

std::tm LocalNow() {
  std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  return local;
}

std::tm UtcParts(TTime time) {
  std::time_t seconds = static_cast<std::time_t>(time);
  std::tm parts{};
  gmtime_r(&seconds, &parts);
  return parts;
}

bool IsDateNumber(TBlock word) { return IsBlockNumeric(word, false, false); }

/// Up to nine digits; a longer number fits nowhere in a date.
int DateNumber(TBlock digits) { return digits.Len > 9 ? INT32_MAX : BlockToInt(digits, 0); }

/// Reads a date word by word. A word fills the first field that it fits and that isn't found yet.
class TDateReader {
public:
  explicit TDateReader(TBlockDate &date) : date_(date) {}

  // Stops as soon as date, time and zone are found, so what follows them can't set Error. A
  // missing time counts as midnight; a missing day, month or year stays 0 and makes LocalTime -1.
  void Read(TBlock text) {
    while (!(HasDate() && hasTime_ && hasZone_)) {
      BlockLeftTrim(text);
      if (IsEmptyBlock(text)) break;
      if (SkipComment(text)) continue;
      TBlock word;
      // A dash separates words until the date is complete, as in "12-Jan-2004". Afterwards it
      // stays in the word, since it may be the sign of a zone such as "-0500".
      uint32_t delimiters = cbBlank | cbComma | cbDot | (HasDate() ? 0u : uint32_t(cbDash));
      BlockBeforeBitSet(text, delimiters, false, word);
      // Steps over the delimiter that ended the word. Two commas in a row therefore give an empty
      // word, which sets Error.
      OffsetBlock(text, text.Len > 0);
      if (!ReadWord(word)) date_.Error = true;
    }
    date_.LocalTime = ttEncode(year_, month_, day_, second_, minute_, hour_);
  }

private:
  bool HasDate() const { return hasDay_ && hasMonth_ && hasYear_; }
  bool HasNoDate() const { return !hasDay_ && !hasMonth_ && !hasYear_; }

  static bool SkipComment(TBlock &text) {
    size_t kind = std::string_view("(<[").find(text.Ptr[0]);
    if (kind == std::string_view::npos) return false;
    TBlock comment;
    BlockBeforeChar(text, comment, ")>]"[kind]);
    return true;
  }

  // True means that the word fits. A word of letters passes even when no table knows it, so
  // unknown names set no Error. ReadTime and ReadZone may store a value and still return false,
  // when it came too early in the text.
  bool ReadWord(TBlock word) {
    if (IsEmptyBlock(word)) return false;
    if (word.Len == 1 && (word.Ptr[0] == '+' || word.Ptr[0] == '-')) {
      sign_ = word.Ptr[0];
      return true;
    }
    if (BlockTestAllBitSet(word, cbLower | cbUpper)) {
      ReadName(word);
      return true;
    }
    if (IsDateNumber(word)) return ReadNumber(word);
    return (!hasTime_ && ReadTime(word)) || (HasNoDate() && ReadSlashDate(word)) || (!hasZone_ && ReadZone(word));
  }

  void ReadName(TBlock word) {
    const TDateWord *found = nullptr;
    if (!hasMonth_ && (found = FindDateWord(MonthWords, word))) {
      month_ = found->Value;
      hasMonth_ = true;
    } else if (date_.Weekday == 0 && (found = FindDateWord(DayWords, word))) {
      date_.Weekday = static_cast<uint8_t>(found->Value);
    } else if (hasTime_ && !hasZone_ && (found = FindDateWord(ZoneWords, word))) {
      SetZone(found->Value * 100);
    } else if (hasTime_ && hour_ >= 1 && hour_ <= 11 && BlockCompareStr(word, "pm")) {
      // 3 pm becomes 15, while 12 pm is noon already and stays 12.
      hour_ += 12;
    }
  }

  bool ReadNumber(TBlock word) {
    int number = DateNumber(word);
    // A sign that stood alone, as in "+ 0200", belongs to this number. The year must be known, or
    // a four-digit year could be taken for a zone.
    if (word.Len == 4 && !hasZone_ && hasYear_ && sign_ && number < 2400) {
      SetZone(sign_ == '-' ? -number : number);
      return hour_ != 0 || minute_ != 0;
    }
    // Read as ddmmyyyy: 12032004 gives day 12, month 3 and year 2004.
    if (word.Len == 8 && HasNoDate() && word.Ptr[4] == '2') {
      SetDay(number / 1000000);
      SetMonth(number / 10000 % 100);
      SetYear(number % 10000);
    } else if (!hasDay_ && number >= 1 && number <= 31) {
      // The order of the tests decides what a number is: "12 03 2004" is 12 March 2004.
      SetDay(number);
    } else if (!hasMonth_ && number >= 1 && number <= 12) {
      SetMonth(number);
    } else if (!hasYear_) {
      SetYear(FullYear(number));
    } else if (word.Len == 4 && HasDate() && !hasTime_ && !hasZone_ && number / 100 < 24 && number % 100 < 60) {
      hour_ = number / 100;
      minute_ = number % 100;
    } else {
      return false;
    }
    return true;
  }

  /// hh:nn:ss or hh:nn
  bool ReadTime(TBlock word) {
    if (!BlockTestAllBitSet(word, cbDigit | cbColon)) return false;
    int colons = BlockCharCount(word, ':');
    TBlock hour, minute;
    // With two colons the second cut leaves the seconds in word. With one, word holds the minutes,
    // and the swap moves them over.
    BlockBeforeChar(word, hour, ':');
    if (colons == 2) BlockBeforeChar(word, minute, ':');
    else std::swap(word, minute);
    if (colons < 1 || colons > 2 || !IsDateNumber(hour) || !IsDateNumber(minute) ||
        (colons == 2 && !IsDateNumber(word)))
      return false;
    hour_ = DateNumber(hour);
    minute_ = DateNumber(minute);
    second_ = colons == 2 ? DateNumber(word) : 0;
    hasTime_ = true;
    // A time with seconds may stand before the year, as in "Mon Jan 12 10:20:30 2004". Without
    // seconds it is kept there too, but counts as a misfit.
    return colons == 2 ? hasDay_ && hasMonth_ : HasDate();
  }

  /// dd/mm/yy or dd/mm/yyyy
  bool ReadSlashDate(TBlock word) {
    // The length is tested first, so that positions 2 and 5 exist.
    if ((word.Len != 8 && word.Len != 10) || word.Ptr[2] != '/' || word.Ptr[5] != '/') return false;
    TBlock day(word.Ptr, 2), month(word.Ptr + 3, 2), year(word.Ptr + 6, word.Len - 6);
    if (!IsDateNumber(day) || !IsDateNumber(month) || !IsDateNumber(year)) return false;
    SetDay(DateNumber(day));
    SetMonth(DateNumber(month));
    SetYear(DateNumber(year) < 100 ? 2000 + DateNumber(year) : DateNumber(year));
    return true;
  }

  /// +hhmm or, behind a time, +hh:mm
  bool ReadZone(TBlock word) {
    if (word.Ptr[0] != '+' && word.Ptr[0] != '-') return false;
    // The test below looks into these blocks only after it has checked the length. "+01:30" gives
    // the hours 01, the minutes 30 and a zone of 130.
    TBlock hours(word.Ptr + 1, 2), minutes(word.Ptr + word.Len - 2, 2);
    bool colon = word.Len == 6 && word.Ptr[3] == ':' && hasTime_;
    if ((word.Len != 5 && !colon) || !IsDateNumber(hours) || !IsDateNumber(minutes)) return false;
    int zone = DateNumber(hours) * 100 + DateNumber(minutes);
    if (zone >= 2400) return false;
    SetZone(word.Ptr[0] == '-' ? -zone : zone);
    return hasTime_;
  }

  // 0 stands for a year that can't be meant and makes ttEncode fail. Two digits reach up to next
  // year: in 2024, 25 is 2025, 26 to 69 give 0, and 70 is 1970.
  static int FullYear(int number) {
    if (number >= 1970 && number <= 2099) return number;
    if (number > 99) return 0;
    int thisYear = (LocalNow().tm_year + 1900) % 100;
    return number <= thisYear + 1 ? 2000 + number : number >= 70 ? 1900 + number : 0;
  }

  void SetDay(int day) {
    day_ = day;
    hasDay_ = true;
  }
  void SetMonth(int month) {
    month_ = month;
    hasMonth_ = true;
  }
  void SetYear(int year) {
    year_ = year;
    hasYear_ = true;
  }
  void SetZone(int zone) {
    date_.Zone = zone;
    hasZone_ = true;
  }

  TBlockDate &date_;
  int day_ = 0, month_ = 0, year_ = 0, hour_ = 0, minute_ = 0, second_ = 0;
  bool hasDay_ = false, hasMonth_ = false, hasYear_ = false, hasTime_ = false, hasZone_ = false;
  char sign_ = 0;
};

// Fields that a format leaves out keep these values. Month and day start at 1 because 0 is no
// valid date, while a missing year stays 0 and is refused by ttEncode.
struct TDateFields {
  int Year = 0, Month = 1, Day = 1, Hour = 0, Minute = 0, Second = 0;

  TTime Encode() const { return ttEncode(Year, Month, Day, Second, Minute, Hour); }
};

TDateFields FieldsOf(const std::tm &t) {
  return {t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec};
}

struct TDateSpecifier {
  std::string_view Name;
  int TDateFields::*Field;
  int Lowest, Highest;
};
constexpr std::string_view ShortYear = "yy";
// "yyyy" must stand before "yy": the first name that fits is taken, and "yyyy" would otherwise be
// read as two short years.
constexpr TDateSpecifier DateSpecifiers[] = {
    {"yyyy", &TDateFields::Year, 0, 9999}, {ShortYear, &TDateFields::Year, 0, 99}, {"mm", &TDateFields::Month, 1, 12},
    {"dd", &TDateFields::Day, 1, 31},      {"hh", &TDateFields::Hour, 0, 23},      {"nn", &TDateFields::Minute, 0, 59},
    {"ss", &TDateFields::Second, 0, 59}};

/// Takes the specifier at the start of the format off it; null when there is none.
const TDateSpecifier *CutSpecifier(std::string_view &format) {
  for (const TDateSpecifier &specifier : DateSpecifiers) {
    if (BlockBeginByStr(format, specifier.Name)) {
      format.remove_prefix(specifier.Name.size());
      return &specifier;
    }
  }
  return nullptr;
}

} // namespace

TTime ttEncode(int year, int month, int day, int second, int minute, int hour) {
  // The month is tested before DaysOfMonth uses it as an index. A second of 60 is refused, so a
  // leap second gives -1.
  if (year < 1970 || year > 3000 || month < 1 || month > 12 || day < 1 || day > DaysOfMonth(year, month) || hour < 0 ||
      hour >= 24 || minute < 0 || minute >= 60 || second < 0 || second >= 60)
    return -1;
  TTime past = year - 1;
  // Counts days from the start of year 1, with leap days by the Gregorian rule, and moves the zero
  // to 1970. For 1970-01-01: 1969 * 365 + 492 - 19 + 4 + 1 - 719163 = 0.
  TTime days = past * 365 + past / 4 - past / 100 + past / 400 + day - 719163;
  for (int m = 1; m < month; ++m) days += DaysOfMonth(year, m);
  return days * SecondsPerDay + hour * 3600 + minute * 60 + second;
}

// The local date is encoded as though it were UTC, so the result compares with LocalTime rather
// than with UtcTime.
TTime ttToday() {
  std::tm today = LocalNow();
  return ttEncode(today.tm_year + 1900, today.tm_mon + 1, today.tm_mday, 0, 0, 0);
}

double Tt2Dt(TTime time) { return static_cast<double>(time) / SecondsPerDay + 25569; }

std::string ttFormat(TTime time) {
  std::tm parts = UtcParts(time);
  char text[100];
  // strftime returns the length it wrote, or 0 when the text doesn't fit, which gives an empty
  // string.
  return std::string(text, std::strftime(text, sizeof text, time % SecondsPerDay ? "%x %X" : "%x", &parts));
}

std::string ttToStr(std::string_view format, TTime time) {
  const TDateFields fields = FieldsOf(UtcParts(time));
  std::string text;
  while (!format.empty()) {
    // "mmm" has to be tried before the table, where "mm" would take its first two letters.
    if (BlockBeginByStr(format, "mmm")) {
      text += MonthNames[fields.Month - 1];
      format.remove_prefix(3);
    } else if (const TDateSpecifier *specifier = CutSpecifier(format)) {
      // Pads with zeros and keeps as many digits from the end as the specifier has letters: 7 by
      // "hh" is "0007", then "07"; 2004 by "yy" is "0002004", then "04".
      const std::string digits = "000" + std::to_string(fields.*specifier->Field);
      text.append(digits, digits.size() - specifier->Name.size());
    } else {
      text += format[0];
      format.remove_prefix(1);
    }
  }
  return text;
}

TTime st2tt(const std::tm &systemTime) { return FieldsOf(systemTime).Encode(); }

TTime Ft2Tt(uint64_t fileTime) {
  constexpr uint64_t epoch = 11644473600; // 1970 in seconds since 1601
  uint64_t seconds = fileTime / 10000000;
  // The comparison comes before the subtraction, which would wrap in unsigned numbers. The way
  // through st2tt also turns years after 3000 into -1.
  return seconds < epoch ? -1 : st2tt(UtcParts(static_cast<TTime>(seconds - epoch)));
}

void ClearBlockDate(TBlockDate &date) { date = TBlockDate(); }

void ParseBlockDate(TBlock text, TBlockDate &date) {
  ClearBlockDate(date);
  date.Text = text;
  BlockLeftTrim(text);
  if (IsEmptyBlock(text)) return;
  // MonthWords and DayWords hold names without accents, so the text is folded before its words are
  // compared.
  BlockConvert(text, AsciiTable);
  int32_t comment = text.Ptr[text.Len - 1] == ')' ? BlockLastCharPos(text, '(') : -1;
  if (comment >= 0) text.Len = comment;
  TDateReader(date).Read(text);
  if (date.LocalTime > 0) {
    // Division and remainder both keep the sign: -430 gives -4 * 3600 - 30 * 60 = -16200, and UTC
    // is then 16200 seconds later than the local time.
    date.ZoneSeconds = date.Zone / 100 * 3600 + date.Zone % 100 * 60;
    date.UtcTime = date.LocalTime - date.ZoneSeconds;
  }
  if (date.UtcTime <= 0) date.Error = true;
}

bool DecodeDateBlock(std::string_view format, TBlock text, TTime &time) {
  time = 0;
  // A specifier takes as many characters as its name has, and another character takes one. So this
  // single test is enough for the whole loop: the text can't run out before the format.
  if (format.empty() || text.Len < static_cast<int32_t>(format.size())) return false;
  TDateFields fields;
  while (!format.empty()) {
    const TDateSpecifier *specifier = CutSpecifier(format);
    if (!specifier) {
      if (text.Ptr[0] != format[0]) return false;
      OffsetBlock(text, 1);
      format.remove_prefix(1);
      continue;
    }
    const TBlock digits(text.Ptr, static_cast<int32_t>(specifier->Name.size()));
    int &field = fields.*specifier->Field;
    field = DateNumber(digits);
    if (!IsDateNumber(digits) || field < specifier->Lowest || field > specifier->Highest) return false;
    // The bounds hold for the two digits, so the century is added after the test: 69 becomes 2069
    // and 70 becomes 1970.
    if (specifier->Name == ShortYear) field += field < 70 ? 2000 : 1900;
    OffsetBlock(text, digits.Len);
  }
  time = fields.Encode();
  return true;
}
