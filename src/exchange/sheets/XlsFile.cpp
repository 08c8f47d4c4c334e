/*
 * Reads old Excel workbooks, which are a chain of records in one stream of a compound file. The
 * constructor takes the stream into memory, and ReadShared walks its first part for what the
 * sheets have in common, such as code page, formats, struck fonts, shared texts and where each
 * sheet starts. Read then goes through a sheet twice: CellsOf notes the places of the cells, the
 * hidden rows and the merged cells, and ReadCell decodes cell after cell into TSheetRows. Records
 * are fetched through RecordAt, which throws when one doesn't fit into the stream.
 */
#include "exchange/sheets/XlsFile.h"
#include "base/Errors.h"
#include "base/Paths.h"
#include "exchange/sheets/LittleEndian.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <gsf/gsf-infile-msole.h>
#include <gsf/gsf-input-stdio.h>
#include <gsf/gsf-utils.h>
#include <memory>
#include <mutex>

namespace {

// The kinds of records, as the first two bytes of each give them. The enum has no scope of its
// own, so they compare with a uint16_t directly; the struct keeps their names apart.
struct Kind {
  enum : uint16_t {
    Formula = 0x0006,
    EndOfPart = 0x000A,
    Dates1904 = 0x0022,
    Cipher = 0x002F,
    Font = 0x0031,
    Continue = 0x003C,
    CodePage = 0x0042,
    Sheet = 0x0085,
    SmallNumbers = 0x00BD,
    RichText = 0x00D6,
    Style = 0x00E0,
    Merged = 0x00E5,
    SharedTexts = 0x00FC,
    SharedText = 0x00FD,
    Number = 0x0203,
    Text = 0x0204,
    Boolean = 0x0205,
    FormulaText = 0x0207,
    Row = 0x0208,
    SmallNumber = 0x027E,
    FormatCode = 0x041E,
    Start = 0x0809
  };
};

/// A number in 30 bits: the lowest two say whether it is whole and whether it is a hundred times too large.
double SmallNumberValue(uint32_t bits) {
  // 31 is 7 with both low bits set, whole and a hundred times too large, so it gives 0.07.
  double value = 0;
  if (bits & 2) {
    value = static_cast<int32_t>(bits) >> 2;
  } else {
    // The 30 bits are the upper ones of a double, the rest zeros: 0x3FF00000 gives 1, and
    // 0x3FF00001 gives 0.01.
    const uint64_t whole = static_cast<uint64_t>(bits & ~3u) << 32;
    std::memcpy(&value, &whole, sizeof value);
  }
  return bits & 1 ? value / 100 : value;
}

int CodePageOf(uint16_t number) {
  constexpr int macintosh = 10000;
  return number == 0x8000 ? macintosh : number == 0x8001 ? WindowsCodePage : number;
}

struct TRelease {
  void operator()(void *object) const { g_object_unref(object); }
};
template <class T> using TGsf = std::unique_ptr<T, TRelease>;

} // namespace

/// The bytes of a record and of those that continue it. A text cut by their border says anew how wide its characters are.
class TXlsFile::TParts {
public:
  explicit TParts(std::vector<std::string_view> parts) : parts_(std::move(parts)) {}
  bool AtEnd() const { return part_ >= parts_.size(); }

  // Byte by byte, as the border of two records may run through the number. Past the end it reads
  // zeros.
  template <class TNumber> TNumber Take() {
    char bytes[sizeof(TNumber)] = {};
    for (char &byte : bytes) byte = TakeByte();
    return LittleEndian<TNumber>({bytes, sizeof bytes}, 0);
  }
  void Skip(size_t count) {
    while (count && !AtEnd()) {
      const size_t length = std::min(count, Rest().size());
      count -= length;
      Advance(length);
    }
  }
  /// UTF-16, little-endian.
  std::string Characters(size_t count, bool isWide) {
    // Narrow characters get a zero byte behind them, so that the result has one width even if the
    // parts differ: A becomes 41 00.
    std::string text;
    while (count && !AtEnd()) {
      const size_t width = isWide ? 2 : 1, length = std::min(count, Rest().size() / width);
      for (const char c : Rest().substr(0, length * width)) {
        text += c;
        if (!isWide) text += '\0';
      }
      count -= length;
      Advance(length * width);
      if (!count || AtEnd()) break;
      if (length == 0) Skip(Rest().size()); // half a character
      // The part that goes on with the text begins with this byte. Of 10 characters with 6 before
      // the border, it is read once, then the other 4 in the new width.
      if (!AtEnd()) isWide = TakeByte() & 1;
    }
    return text;
  }

private:
  std::string_view Rest() const { return parts_[part_].substr(at_); }
  // Moves on as soon as a part is used up, also past empty ones, so that afterwards Rest has a
  // byte or AtEnd is true.
  void Advance(size_t length) {
    at_ += length;
    while (part_ < parts_.size() && at_ >= parts_[part_].size()) {
      ++part_;
      at_ = 0;
    }
  }
  char TakeByte() {
    if (AtEnd()) return 0;
    const char byte = Rest()[0];
    Advance(1);
    return byte;
  }

  std::vector<std::string_view> parts_;
  size_t part_ = 0, at_ = 0;
};

void TXlsFile::Fail() const { throw ETovarelle(LocFormat("qsSheetDamaged", name_)); }

/// Empty when there is none in the container.
std::string TXlsFile::ReadStream(const std::string &path) {
  // The library has to be set up before its other calls; call_once does it a single time, also
  // with several threads.
  static std::once_flag started;
  std::call_once(started, gsf_init);
  const TGsf<GsfInput> file(gsf_input_stdio_new(path.c_str(), nullptr));
  const TGsf<GsfInfile> container(file ? gsf_infile_msole_new(file.get(), nullptr) : nullptr);
  if (!container) return "";
  // Newer workbooks with a password are kept in such a container too, with this stream in place of
  // a readable one.
  const TGsf<GsfInput> cipher(gsf_infile_child_by_name(container.get(), "EncryptedPackage"));
  if (cipher) throw ETovarelle(LocFormat("qsSheetProtected", FileNameOf(path)));
  // Book is the name in files from before Excel 97. With both there, Workbook is taken.
  for (const char *name : {"Workbook", "Book"}) {
    const TGsf<GsfInput> stream(gsf_infile_child_by_name(container.get(), name));
    if (!stream) continue;
    constexpr gsf_off_t largest = gsf_off_t{1} << 30;
    const auto size = static_cast<size_t>(std::clamp<gsf_off_t>(gsf_input_size(stream.get()), 0, largest));
    std::string bytes(size, '\0');
    if (!size || !gsf_input_read(stream.get(), size, reinterpret_cast<guint8 *>(bytes.data()))) return "";
    return bytes;
  }
  return "";
}

TXlsFile::TXlsFile(const std::string &path) : name_(FileNameOf(path)), stream_(ReadStream(path)) {
  if (stream_.empty()) Fail();
  ReadShared();
}

// Two bytes of kind and two of length stand in front: a record at 100 with 8 bytes has them at
// 104, and the next one starts at 112.
TXlsFile::TRecord TXlsFile::RecordAt(size_t at) const {
  if (at + 4 > stream_.size()) Fail();
  const size_t length = LittleEndian<uint16_t>(stream_, at + 2);
  if (at + 4 + length > stream_.size()) Fail();
  return {LittleEndian<uint16_t>(stream_, at), std::string_view(stream_).substr(at + 4, length), at + 4 + length};
}

void TXlsFile::ReadShared() {
  const TRecord start = RecordAt(0);
  if (start.Kind != Kind::Start) Fail();
  // Texts are Unicode from Excel 97 on; before, they are bytes in the code page.
  isUnicode_ = LittleEndian<uint16_t>(start.Bytes, 0) >= 0x0600;
  TRecord record = start;
  for (size_t at = start.Next; record.Kind != Kind::EndOfPart; at = record.Next) {
    record = RecordAt(at);
    const std::string_view bytes = record.Bytes;
    switch (record.Kind) {
    case Kind::Cipher: throw ETovarelle(LocFormat("qsSheetProtected", name_));
    case Kind::CodePage: codePage_ = CodePageOf(LittleEndian<uint16_t>(bytes, 0)); break;
    case Kind::Dates1904: datesFrom1904_ = LittleEndian<uint16_t>(bytes, 0) == 1; break;
    case Kind::FormatCode:
      // The length of the text has two bytes in Unicode files and one in older ones.
      if (bytes.size() > 2) formats_.AddCode(LittleEndian<uint16_t>(bytes, 0), TextOf(bytes.substr(2), isUnicode_));
      break;
    case Kind::Font: struckFonts_.push_back(LittleEndian<uint16_t>(bytes, 2) & 8); break;
    case Kind::Style: TakeStyle(bytes); break;
    // Here `at` is still the start of this record. Those that continue it come by again in this
    // loop and are passed over.
    case Kind::SharedTexts: ReadTexts(at); break;
    case Kind::Sheet:
      if (bytes.size() > 6 && !(bytes[4] & 3) && bytes[5] == 0) // seen, and no chart
        sheets_.push_back({TextOf(bytes.substr(6), false), LittleEndian<uint32_t>(bytes, 0)});
      break;
    default: break;
    }
  }
}

void TXlsFile::TakeStyle(std::string_view bytes) {
  // Needs the fonts that came before: number 5 stands at index 4 of struckFonts_. Each record adds
  // one entry, so that the number of a style is its index.
  size_t font = LittleEndian<uint16_t>(bytes, 0);
  if (font > 4) --font; // there is no font 4
  struckStyles_.push_back(font < struckFonts_.size() && struckFonts_[font]);
  formats_.AddStyle(LittleEndian<uint16_t>(bytes, 2));
}

bool TXlsFile::IsStruck(std::string_view style) const {
  const size_t number = LittleEndian<uint16_t>(style, 0);
  return number < struckStyles_.size() && struckStyles_[number];
}

void TXlsFile::ReadTexts(size_t at) {
  std::vector<std::string_view> parts;
  do {
    const TRecord record = RecordAt(at);
    parts.push_back(record.Bytes);
    at = record.Next;
  } while (RecordAt(at).Kind == Kind::Continue);
  TParts bytes(std::move(parts));
  bytes.Skip(4); // how often they are used
  // Also stops at the end of the bytes, whatever the count says.
  for (uint32_t count = bytes.Take<uint32_t>(); count && !bytes.AtEnd(); --count)
    texts_.push_back(ReadText(bytes, true));
}

std::string TXlsFile::ReadText(TParts &parts, bool hasLongLength) const {
  const size_t length = hasLongLength ? parts.Take<uint16_t>() : parts.Take<uint8_t>();
  const uint8_t flags = parts.Take<uint8_t>();
  // The two sizes stand before the characters, what they measure behind them: 3 faces take 12
  // bytes after the text.
  const size_t faces = flags & 8 ? parts.Take<uint16_t>() : 0, phonetic = flags & 4 ? parts.Take<uint32_t>() : 0;
  std::string text = parts.Characters(length, flags & 1);
  parts.Skip(faces * 4 + phonetic);
  constexpr int utf16 = 1200;
  return DecodeText(text, utf16);
}

std::string TXlsFile::TextOf(std::string_view bytes, bool hasLongLength) const {
  if (isUnicode_) {
    TParts parts({bytes});
    return ReadText(parts, hasLongLength);
  }
  const size_t length = hasLongLength ? LittleEndian<uint16_t>(bytes, 0) : LittleEndian<uint8_t>(bytes, 0);
  return DecodeText(bytes.substr(std::min<size_t>(hasLongLength ? 2 : 1, bytes.size()), length), codePage_);
}

std::vector<std::string> TXlsFile::Tables() {
  std::vector<std::string> names;
  for (const TSheet &sheet : sheets_) names.push_back(sheet.Name);
  return names;
}

/// A sheet has 256 columns; a cell beyond them is damaged.
constexpr int Columns = 256;

/// A record for each row stands before the cells.
std::vector<TXlsFile::TCellPlace> TXlsFile::CellsOf(const TSheet &sheet, std::unordered_set<int> &hiddenRows,
                                                    TSheetRows &rows) const {
  constexpr uint8_t hidden = 0x20;
  std::vector<TCellPlace> cells;
  int depth = 0; // charts within the sheet have parts of their own
  // The whole sheet is walked before a cell is handed out: merged cells may be listed behind the
  // cells, but TSheetRows has to know them first.
  for (size_t at = sheet.Start;;) {
    const TRecord record = RecordAt(at);
    // The sheet's own start makes it 1, a chart within it 2; the loop ends when it is back at 0.
    if (record.Kind == Kind::Start) ++depth;
    if (record.Kind == Kind::EndOfPart && --depth <= 0) break;
    constexpr uint16_t kinds[] = {Kind::Formula, Kind::SmallNumbers, Kind::RichText, Kind::SharedText,
                                  Kind::Number,  Kind::Text,         Kind::Boolean,  Kind::SmallNumber};
    if (depth == 1 && record.Kind == Kind::Row && record.Bytes.size() >= 16 &&
        (static_cast<uint8_t>(record.Bytes[12]) & hidden))
      hiddenRows.insert(LittleEndian<uint16_t>(record.Bytes, 0));
    if (depth == 1 && record.Kind == Kind::Merged) // how many, then first and last row, first and last column of each
      for (size_t i = 2; i + 8 <= record.Bytes.size(); i += 8)
        if (const int row = LittleEndian<uint16_t>(record.Bytes, i), last = LittleEndian<uint16_t>(record.Bytes, i + 2);
            row < last)
          rows.Merge(row, LittleEndian<uint16_t>(record.Bytes, i + 4), last);
    if (depth == 1 && record.Bytes.size() >= 6 && LittleEndian<uint16_t>(record.Bytes, 2) < Columns &&
        std::find(std::begin(kinds), std::end(kinds), record.Kind) != std::end(kinds))
      cells.push_back({LittleEndian<uint16_t>(record.Bytes, 0), LittleEndian<uint16_t>(record.Bytes, 2),
                       static_cast<uint32_t>(at)});
    at = record.Next;
  }
  const auto isBefore = [](const TCellPlace &a, const TCellPlace &b) {
    return a.Row != b.Row ? a.Row < b.Row : a.Column < b.Column;
  };
  // TSheetRows drops cells that go back to the left, and Read ends a row where its number changes,
  // so the order has to be right. Equal places keep the order of the file.
  if (!std::is_sorted(cells.begin(), cells.end(), isBefore)) std::stable_sort(cells.begin(), cells.end(), isBefore);
  return cells;
}

void TXlsFile::Number(int column, std::string_view style, double value, TSheetRows &rows) const {
  const size_t number = LittleEndian<uint16_t>(style, 0);
  rows.Cell(column, formats_.OfStyle(number).Text(value, datesFrom1904_));
}

/// It stands in the next record, or behind one that describes the formula.
std::string TXlsFile::FormulaText(size_t next) const {
  // Gives up after three records; the cell then stays empty.
  for (int i = 0; i < 3; ++i) {
    const TRecord record = RecordAt(next);
    if (record.Kind == Kind::FormulaText) return TextOf(record.Bytes, true);
    next = record.Next;
  }
  return "";
}

void TXlsFile::ReadCell(const TCellPlace &place, TSheetRows &rows) const {
  const TRecord record = RecordAt(place.Record);
  // Row, column and style take two bytes each, then comes the value.
  const std::string_view bytes = record.Bytes, style = bytes.substr(4), value = bytes.substr(6);
  const int column = place.Column;
  const auto boolean = [&](char state) { rows.Cell(column, TruthWord(state != 0)); };
  rows.SetStruck(IsStruck(style));
  switch (record.Kind) {
  case Kind::SharedText:
    if (const size_t index = LittleEndian<uint32_t>(value, 0); index < texts_.size()) rows.Cell(column, texts_[index]);
    break;
  case Kind::Text:
  case Kind::RichText: rows.Cell(column, TextOf(value, true)); break;
  case Kind::Number: Number(column, style, LittleEndian<double>(value, 0), rows); break;
  case Kind::SmallNumber: Number(column, style, SmallNumberValue(LittleEndian<uint32_t>(value, 0)), rows); break;
  case Kind::SmallNumbers: // a style and a number for each cell, then the last column
    // With 18 bytes, cells fit at 4 and 10; a third would need 22, so the last two bytes aren't
    // taken for one.
    for (size_t i = 0; 4 + i * 6 + 6 <= bytes.size() && column + static_cast<int>(i) < Columns; ++i) {
      const std::string_view cell = bytes.substr(4 + i * 6);
      rows.SetStruck(IsStruck(cell));
      Number(column + static_cast<int>(i), cell, SmallNumberValue(LittleEndian<uint32_t>(cell, 2)), rows);
    }
    break;
  case Kind::Boolean:
    // The second byte is set for an error, which leaves the cell empty.
    if (value.size() > 1 && !value[1]) boolean(value[0]);
    break;
  case Kind::Formula:
    if (value.size() < 8) break;
    // FF FF at the end means that this is no number; the first byte then tells a text from a truth
    // value. Others, such as errors, stay empty.
    if (LittleEndian<uint16_t>(value, 6) != 0xFFFF) {
      const auto result = LittleEndian<double>(value, 0);
      rows.NoteResult(column, result);
      Number(column, style, result, rows);
    } else if (value[0] == 0) rows.Cell(column, FormulaText(record.Next));
    else if (value[0] == 1) boolean(value[2]);
    break;
  default: break;
  }
}

void TXlsFile::Read(const std::string &table, TSheetRows &rows) {
  const auto sheet = std::find_if(sheets_.begin(), sheets_.end(), [&](const TSheet &s) { return s.Name == table; });
  if (sheet == sheets_.end()) return;
  std::unordered_set<int> hiddenRows;
  const std::vector<TCellPlace> cells = CellsOf(*sheet, hiddenRows, rows);
  for (size_t i = 0; i < cells.size(); ++i) {
    rows.StartRow(cells[i].Row);
    ReadCell(cells[i], rows);
    if (i + 1 < cells.size() && cells[i + 1].Row == cells[i].Row) continue;
    // Needs the row with its last cell in, and comes before EndRow, which clears the counts of
    // struck cells.
    rows.LeaveOut(hiddenRows.contains(cells[i].Row));
    if (!rows.EndRow(static_cast<int64_t>(i), static_cast<int64_t>(cells.size()))) return;
  }
}
