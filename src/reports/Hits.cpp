/*
 * Converts hits between their lines in the two files and `THit`. Both readers share `ReadStart`
 * for time, key and link, then part ways, as the later fields differ in order. A `THit` owns no
 * text: `Key` and `Place` look into the line it was read from, which must outlive it.
 * `AppendStoredHit` writes what `ReadStoredHit` reads.
 */
#include "reports/Hits.h"
#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>

namespace {

constexpr size_t KeyLength = 22, StampLength = 12;

/// The place of each character of a key in their order, and NoRank for all others.
constexpr uint8_t NoRank = 0xFF;
// A blank and "+" get 0, "/" gets 1, digits 2 to 11 and letters 12 to 37, capitals the same as
// small ones. That is the order of the characters in ASCII, so comparing numbers sorts like
// comparing texts.
constexpr std::array<uint8_t, 256> ranks = [] {
  std::array<uint8_t, 256> table{};
  table.fill(NoRank);
  uint8_t rank = 0;
  table[' '] = table['+'] = rank++;
  table['/'] = rank++;
  for (char c = '0'; c <= '9'; ++c) table[static_cast<uint8_t>(c)] = rank++;
  for (char c = 'a'; c <= 'z'; ++c) table[static_cast<uint8_t>(c)] = table[static_cast<uint8_t>(c - 32)] = rank++;
  return table;
}();
// 38 to the power of 12 is about 9.07e18, below the 1.8e19 of 64 bits; a thirteenth character
// would overflow.
constexpr uint64_t RankCount = 38; // twelve characters fit into 64 bits

// Without a tab the whole rest is the field, and the line is empty afterwards.
std::string_view TakeField(std::string_view &line) {
  const size_t tab = std::min(line.find('\t'), line.size());
  const std::string_view field = line.substr(0, tab);
  line.remove_prefix(std::min(tab + 1, line.size()));
  return field;
}

int Digits(std::string_view text, size_t begin, size_t count) {
  int number = 0;
  for (size_t i = begin; i < begin + count; ++i) number = number * 10 + (text[i] - '0');
  return number;
}

// "197101010005" is 365 days and 5 minutes after the beginning of 1970, thus 525605.
std::optional<int32_t> ReadMinute(std::string_view stamp) {
  if (stamp.size() != StampLength || !std::ranges::all_of(stamp, [](char c) { return c >= '0' && c <= '9'; }))
    return {};
  const std::chrono::year_month_day day{std::chrono::year(Digits(stamp, 0, 4)),
                                        std::chrono::month(static_cast<unsigned>(Digits(stamp, 4, 2))),
                                        std::chrono::day(static_cast<unsigned>(Digits(stamp, 6, 2)))};
  const int hour = Digits(stamp, 8, 2), minute = Digits(stamp, 10, 2);
  // Up to the year 5000 the minutes fit into 32 bits, and from 1971 on they are positive, as the
  // divisions in `AppendStamp` need.
  if (!day.ok() || Digits(stamp, 0, 4) < 1971 || Digits(stamp, 0, 4) > 5000 || hour > 23 || minute > 59) return {};
  return (std::chrono::sys_days(day).time_since_epoch().count() * 24 + hour) * 60 + minute;
}

/// Writes `count` digits.
void PutDigits(char *at, unsigned number, int count) {
  for (int i = count - 1; i >= 0; --i, number /= 10) at[i] = static_cast<char>('0' + number % 10);
}

void AppendStamp(std::string &out, int32_t minute) {
  constexpr int32_t DayMinutes = 24 * 60;
  const std::chrono::year_month_day day{std::chrono::sys_days(std::chrono::days(minute / DayMinutes))};
  char stamp[StampLength];
  PutDigits(stamp, static_cast<unsigned>(static_cast<int>(day.year())), 4);
  PutDigits(stamp + 4, static_cast<unsigned>(day.month()), 2);
  PutDigits(stamp + 6, static_cast<unsigned>(day.day()), 2);
  PutDigits(stamp + 8, static_cast<unsigned>(minute % DayMinutes / 60), 2);
  PutDigits(stamp + 10, static_cast<unsigned>(minute % 60), 2);
  out.append(stamp, StampLength);
}

/// The three fields with which both files begin. The first two always have the same length.
bool ReadStart(std::string_view &line, THit &hit) {
  // The key begins at 13 and the link at 36, so a line needs at least 37 characters.
  constexpr size_t KeyAt = StampLength + 1, LinkAt = KeyAt + KeyLength + 1;
  if (line.size() <= LinkAt || line[KeyAt - 1] != '\t' || line[LinkAt - 1] != '\t') return false;
  const auto minute = ReadMinute(line.substr(0, StampLength));
  hit.Key = line.substr(KeyAt, KeyLength);
  const auto recipient = TRecipientKey::From(hit.Key);
  line.remove_prefix(LinkAt);
  const char *const lineEnd = line.data() + line.size();
  // The number must reach to a tab or the end: "12x" is refused, and so is one too large for 32
  // bits.
  const auto [end, error] = std::from_chars(line.data(), lineEnd, hit.Link);
  if (!minute || !recipient || error != std::errc() || (end != lineEnd && *end != '\t')) return false;
  line.remove_prefix(std::min(static_cast<size_t>(end - line.data()) + 1, line.size()));
  hit.Minute = *minute;
  hit.Recipient = *recipient;
  return true;
}

} // namespace

std::optional<TRecipientKey> TRecipientKey::From(std::string_view text) {
  if (text.size() != KeyLength) return {};
  TRecipientKey key;
  for (size_t i = 0; i < KeyLength; ++i) {
    const uint8_t rank = ranks[static_cast<uint8_t>(text[i])];
    if (rank == NoRank) return {};
    // Twelve characters go into the first number and the other ten into the last. Earlier
    // characters weigh more, so comparing `First` and then `Last` gives the order of the whole
    // key.
    uint64_t &half = i < 12 ? key.First : key.Last;
    half = half * RankCount + rank;
  }
  return key;
}

std::optional<THit> ReadDeliveredHit(std::string_view line) {
  THit hit;
  if (!ReadStart(line, hit)) return {};
  // No further tab means the short form, whose rest is empty, "1" or a number with "#". Only "1"
  // makes the hit virtual.
  if (line.find('\t') == std::string_view::npos) {
    hit.Virtual = line == "1";
    return hit;
  }
  const char *const place = line.data();
  for (int field = 0; field < 4; ++field) {
    if (line.find('\t') == std::string_view::npos) return {}; // a line that broke off
    TakeField(line);
  }
  const std::string_view last = TakeField(line);
  // Spans the five fields from the first to the end of the last, with the four tabs between them.
  hit.Place = {place, static_cast<size_t>(last.data() + last.size() - place)};
  hit.Virtual = line == "1";
  return hit;
}

std::optional<THit> ReadStoredHit(std::string_view line) {
  THit hit;
  if (!ReadStart(line, hit)) return {};
  hit.Virtual = TakeField(line) == "1";
  hit.Place = line;
  return hit;
}

std::string StampOf(const THit &hit) {
  std::string stamp;
  AppendStamp(stamp, hit.Minute);
  return stamp;
}

void AppendStoredHit(std::string &out, const THit &hit) {
  AppendStamp(out, hit.Minute);
  out += '\t';
  // A position and not an iterator, as appending may move the text. A blank and "+" have the same
  // rank, so the exchange leaves the person the same.
  const size_t key = out.size();
  out += hit.Key;
  std::replace(out.begin() + static_cast<std::ptrdiff_t>(key), out.end(), ' ', '+');
  out += '\t';
  // The longest number, "-2147483648", takes 11 characters.
  char link[12];
  out.append(link, std::to_chars(link, link + sizeof link, hit.Link).ptr);
  out += hit.Virtual ? "\t1\t" : "\t\t";
  // Four tabs keep the five columns, though all are empty.
  if (hit.Place.empty()) out += "\t\t\t\t";
  else // a table would take quotes for its own
    std::ranges::copy_if(hit.Place, std::back_inserter(out), [](char c) { return c != '"'; });
  out += "\r\n";
}

// A last line without an end is taken, too. An empty line and the end of the text both return
// nothing, so callers loop on what is left of the text.
std::string_view TakeLine(std::string_view &text) {
  const size_t end = std::min(text.find('\n'), text.size());
  std::string_view line = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}
