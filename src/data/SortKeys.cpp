/*
 * Turns values into strings whose plain byte order is the wanted sort order, and sorts indexes by
 * them on several threads. The keys of a row's sort columns stand one behind the other, so each
 * must show its own end, by a fixed length or a closing zero byte, or the next column would mix
 * with it. Text columns are sorted as numbers or dates when all their values read as such. The
 * keys for searching are simpler and have no closing byte.
 */
#include "data/SortKeys.h"
#include "data/CustomDataList.h"
#include "data/Folding.h"
#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <thread>

namespace {

// What a column's key begins with, so that empty values come first and what doesn't fit the type comes last.
enum TValueRank : char { EmptyValue = 1, TypedValue = 2, OtherValue = 3 };

void AppendTextKey(std::string &out, std::string_view text) {
  const size_t start = out.size();
  AppendFolded(out, text);
  // Zero bytes in the text would look like its end. Only the part added here is changed, as the
  // zeros of earlier columns' keys must stay.
  std::replace(out.begin() + static_cast<std::ptrdiff_t>(start), out.end(), '\0', '\1');
  out += '\0'; // a text sorts before the longer ones that begin with it
}

/// Folding leaves letters that are no accented ones behind "z", or makes a digit of them: people look for "Łoś" under L.
std::string AtTheirPlace(std::string_view text) {
  constexpr std::pair<std::string_view, std::string_view> letters[] = {
      {"Ł", "l"},  {"ł", "l"},  {"Ø", "o"},  {"ø", "o"},  {"Đ", "d"},  {"đ", "d"}, {"Ð", "d"},  {"ð", "d"},
      {"Æ", "ae"}, {"æ", "ae"}, {"Œ", "oe"}, {"œ", "oe"}, {"ß", "ss"}, {"ı", "i"}, {"Þ", "th"}, {"þ", "th"}};
  std::string placed;
  while (!text.empty()) {
    const auto *const letter =
        std::ranges::find_if(letters, [&](const auto &other) { return text.starts_with(other.first); });
    const bool isFound = letter != std::end(letters);
    // Other characters are copied byte by byte. That can't cause a false match inside one, since a
    // letter of the table begins with a byte that never continues a UTF-8 character. "Łoś" becomes
    // "loś", and the folding sees to the rest.
    placed += isFound ? letter->second : text.substr(0, 1);
    text.remove_prefix(isFound ? letter->first.size() : 1);
  }
  return placed;
}

void AppendNameKey(std::string &out, std::string_view text) {
  // Plain ASCII can't hold any of the letters, which spares most of the work for such text.
  const bool isPlain = std::ranges::none_of(text, [](char c) { return c & 0x80; });
  AppendTextKey(out, isPlain ? text : AtTheirPlace(text));
}

// Whole characters are turned round, not bytes, so that those of several bytes stay intact.
// "shop.org" and "info.org" both begin with "gro." and stand together.
void AppendReversedKey(std::string &out, std::string_view text) {
  TFolder fold;
  std::string_view folded = fold(text);
  while (!folded.empty()) {
    const std::string_view last = LastCharacters(folded, 1);
    out += last;
    folded.remove_suffix(last.size());
  }
  out += '\0';
}

void AppendFlagKey(std::string &out, std::string_view text) {
  TFolder fold;
  const std::string_view value = fold(text);
  // Any text but these counts as true, and true sorts after false.
  const bool isTrue = !value.empty() && value != "0" && value != "false" && value != "non" && value != "no";
  out += isTrue ? '\2' : '\1';
}

void AppendDateKey(std::string &out, std::string_view text, const TDateReader &dates) {
  if (text.empty()) {
    out += EmptyValue;
    return;
  }
  const TDateTime date = dates.Read(text);
  out += date ? TypedValue : OtherValue;
  // Flipping the sign bit puts times before the zero point first: -1 becomes 7F and seven times
  // FF, 0 becomes 80 and seven zero bytes.
  if (date) AppendOrdinalKey(out, static_cast<uint64_t>(date.Milliseconds()) ^ uint64_t(1) << 63);
  else AppendTextKey(out, text);
}

void AppendTypedKey(std::string &out, std::string_view text, const TSortType &type) {
  switch (type.Type) {
  case FieldType::Int:
  case FieldType::Dec: return AppendNumberKey(out, text, type.Numbers);
  case FieldType::Bool: return AppendFlagKey(out, text);
  case FieldType::Date: return AppendDateKey(out, text, type.Dates);
  case FieldType::Str: return AppendNameKey(out, text);
  }
}

/// One thread's share of a sort: the keys of neighbouring indexes in one text.
struct TKeyRun {
  std::string text;
  // Each key begins where the one before it ends: with ends 3 and 5, key 1 is the bytes 3 and 4.
  std::vector<uint64_t> ends;
  std::string_view Get(size_t i) const {
    const uint64_t start = i ? ends[i - 1] : 0;
    return std::string_view(text).substr(start, ends[i] - start);
  }
};

struct TSortEntry {
  uint64_t begin; // of the key, as a number in byte order: settles most comparisons
  uint32_t index;
};

// The first byte must weigh most, hence the swap on little-endian machines. Shorter keys are
// filled up with zeros, so equal numbers don't prove equal keys and the whole keys must then be
// compared.
uint64_t BeginOf(std::string_view key) {
  uint64_t number = 0;
  std::memcpy(&number, key.data(), std::min<size_t>(key.size(), 8));
  return std::endian::native == std::endian::little ? __builtin_bswap64(number) : number;
}

// The calling thread does the first share itself. The others are joined when `threads` goes out of
// scope, so all work is done on return.
void ForEachRun(size_t runs, const std::function<void(size_t)> &work) {
  std::vector<std::jthread> threads;
  for (size_t i = 1; i < runs; ++i) threads.emplace_back(work, i);
  work(0);
}

} // namespace

void AppendOrdinalKey(std::string &out, uint64_t number) {
  // Highest byte first and always eight of them, so bytes compare as the numbers do: 258 ends in
  // 1, 2 after six zeros.
  for (int shift = 56; shift >= 0; shift -= 8) out += static_cast<char>(number >> shift);
}

void AppendNumberKey(std::string &out, std::string_view text, const TNumberReader &numbers) {
  while (!text.empty() && text.front() == ' ') text.remove_prefix(1);
  if (text.empty()) {
    out += EmptyValue;
    return;
  }
  const std::optional<std::string> number = numbers.Read(text);
  if (!number) {
    out += OtherValue;
    AppendTextKey(out, text);
    return;
  }
  double value = 0;
  std::from_chars(number->data(), number->data() + number->size(), value);
  const auto bits = std::bit_cast<uint64_t>(value);
  out += TypedValue;
  // Negative numbers have all bits flipped, so that the larger magnitude comes first; the others
  // get the top bit and land above them. The leading bytes of -2, -1 and 1 become 3F FF, 40 0F and
  // BF F0.
  AppendOrdinalKey(out, bits >> 63 ? ~bits : bits | uint64_t(1) << 63);
}

TSortType OwnSortType(const TCustomDataList &table, int field) {
  if (field < 0 || field >= table.GetfieldCount()) return {};
  const TFieldDef &column = table.Fields()[field];
  return {column.Type, column.Numbers, TDateReader(column.Years(), column.Dates.GetOrder())};
}

TSortType SortTypeOf(const TRowList &rows, int field) {
  TSortType type = OwnSortType(rows.Table(), field);
  // Only text columns are looked into; a declared type stands.
  if (type.Type != FieldType::Str || field < 0 || field >= rows.Table().GetfieldCount()) return type;
  bool areNumbers = true, areDates = true, hasValue = false;
  for (const TRow row : rows) {
    const std::string_view value = row.GetField(field);
    if (value.empty()) continue;
    hasValue = true;
    // A reader that has failed on one value isn't asked again. Empty values don't count, and a
    // column with nothing else stays text. Values that read as both are taken as numbers.
    areNumbers = areNumbers && type.Numbers.Learn(value);
    areDates = areDates && type.Dates.Learn(value);
    if (!areNumbers && !areDates) return type;
  }
  if (hasValue) type.Type = areNumbers ? FieldType::Dec : FieldType::Date;
  return type;
}

void AppendSortKey(std::string &out, const TRow &row, const TSortKey &key, const TSortType &type) {
  const size_t start = out.size();
  if (key.Field == TSortKey::MarkField) {
    out += row.GetFlag(key.Mark) ? '\2' : '\1';
  } else {
    const std::string_view text = row.GetField(key.Field);
    const bool isColumn = key.Field >= 0 && key.Field < row.Table().GetfieldCount();
    if (key.Type == CompareType::Plain || !isColumn) AppendTextKey(out, text);
    else if (key.Type == CompareType::Length) AppendOrdinalKey(out, CharacterCount(text));
    else if (key.Type == CompareType::RightToLeft) AppendReversedKey(out, text);
    else AppendTypedKey(out, text, type);
  }
  // Only this column's bytes are inverted, with the closing one: "a" becomes 9E FF and "ab"
  // becomes 9E 9D FF, so the longer text now comes first.
  if (key.Descending)
    for (size_t i = start; i < out.size(); ++i) out[i] = static_cast<char>(~out[i]);
}

std::vector<uint32_t> SortedByKeys(size_t count, const std::function<void(std::string &, uint32_t)> &appendKey) {
  constexpr size_t worthAThread = 50000;
  // One run for each full 50000 entries, at most eight and no more than there are processors:
  // 120000 entries make two runs of 60000. The inner maximum covers an unknown processor count,
  // which is reported as 0.
  const size_t runs =
      std::clamp<size_t>(count / worthAThread, 1, std::min(8u, std::max(1u, std::thread::hardware_concurrency())));
  const size_t share = (count + runs - 1) / runs;
  std::vector<TKeyRun> keys(runs);
  std::vector<TSortEntry> entries(count), merged(runs > 1 ? count : 0);
  const auto isBefore = [&](const TSortEntry &a, const TSortEntry &b) {
    if (a.begin != b.begin) return a.begin < b.begin;
    // Entries move during the sort but keys don't: the index tells which run made the key and
    // where it lies there.
    const int order = keys[a.index / share].Get(a.index % share).compare(keys[b.index / share].Get(b.index % share));
    // Equal keys keep their former order, though std::sort doesn't promise that, and the result
    // doesn't depend on the number of runs.
    return order ? order < 0 : a.index < b.index;
  };
  // `appendKey` is called from several threads at once and may only read what they share.
  ForEachRun(runs, [&](size_t run) {
    TKeyRun &mine = keys[run];
    const size_t first = run * share, last = std::min(count, first + share);
    mine.ends.reserve(last - first);
    for (size_t i = first; i < last; ++i) {
      appendKey(mine.text, static_cast<uint32_t>(i));
      mine.ends.push_back(mine.text.size());
      entries[i] = {BeginOf(mine.Get(i - first)), static_cast<uint32_t>(i)};
    }
    // Compares entries of this run alone, so the other runs' keys needn't be ready yet.
    std::sort(entries.begin() + first, entries.begin() + last, isBefore);
  });
  for (size_t width = 1; width < runs; width *= 2) {
    // Each round merges neighbours of `width` runs, and threads left over split the merges. Eight
    // runs make four merges in 2 parts, then two in 4, then one in 8. With three runs, the last
    // one has no neighbour in the first round and is just copied.
    const size_t pairs = (runs + 2 * width - 1) / (2 * width), parts = runs / pairs;
    ForEachRun(pairs * parts, [&](size_t task) {
      const auto at = [&](size_t run) {
        return entries.begin() + static_cast<std::ptrdiff_t>(std::min(count, run * share));
      };
      const size_t first = task / parts * 2 * width;
      const auto left = at(first), right = at(first + width), end = at(first + 2 * width);
      // Where a part of both begins: no entry of an earlier part comes after it.
      const auto cut = [&](size_t part) {
        const auto inLeft =
            left + (right - left) * static_cast<std::ptrdiff_t>(part) / static_cast<std::ptrdiff_t>(parts);
        // The first part starts at the beginning of both halves, so that entries on the right that
        // sort before all on the left aren't lost.
        if (part == 0) return std::pair(left, right);
        return std::pair(inLeft, inLeft == right ? end : std::lower_bound(right, end, *inLeft, isBefore));
      };
      const auto [leftBegin, rightBegin] = cut(task % parts);
      const auto [leftEnd, rightEnd] = cut(task % parts + 1);
      // A part's place in the output is the number of entries before it in both halves. For 1, 4,
      // 6, 9 and 2, 3, 7, 8 in two parts, the cut lies at 6 and 7, and the second part writes from
      // place 4 on.
      std::merge(leftBegin, leftEnd, rightBegin, rightEnd,
                 merged.begin() + (leftBegin - entries.begin()) + (rightBegin - right), isBefore);
    });
    entries.swap(merged);
  }
  std::vector<uint32_t> order(count);
  std::transform(entries.begin(), entries.end(), order.begin(), [](const TSortEntry &entry) { return entry.index; });
  return order;
}

void AppendSearchKey(std::string &out, std::string_view value, const KeySpec &spec) {
  if (spec.Kind == KeyKind::Number) AppendNumberKey(out, value);
  else if (spec.Kind == KeyKind::Domain) AppendFolded(out, value.substr(value.find('@') + 1));
  else AppendFolded(out, value);
}

// The result can be a view into `value`, whose text must then outlive it. For None and Mark the
// key doesn't come from the value, so it is empty.
std::string_view KeyText(std::string_view value, const KeySpec &spec) {
  switch (spec.Kind) {
  case KeyKind::None:
  case KeyKind::Mark: return {};
  case KeyKind::Domain: {
    const size_t at = value.find('@');
    return at == std::string_view::npos ? std::string_view() : value.substr(at + 1);
  }
  case KeyKind::Begin: return Characters(value, spec.Offset, spec.Length);
  case KeyKind::End: return LastCharacters(value, spec.Length);
  default: return value;
  }
}
