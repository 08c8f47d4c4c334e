#include "exchange/sheets/DbfFile.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "exchange/sheets/CellFormat.h"
#include "exchange/sheets/LittleEndian.h"
#include "shared/Charsets.h"
#include "shared/Dates.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/ValueForms.h"
#include <algorithm>
#include <charconv>
#include <fstream>
#include <iterator>

namespace {

constexpr size_t ColumnLength = 32;

/// By the byte 29 of the header; 0 for one that says nothing.
int CodePageOf(uint8_t driver) {
  constexpr std::pair<uint8_t, int> known[] = {
      {0x01, 437}, {0x02, 850},  {0x03, 1252}, {0x04, 10000}, {0x08, 865},  {0x09, 437},  {0x0A, 850},  {0x0B, 437},
      {0x0D, 437}, {0x0E, 850},  {0x0F, 437},  {0x10, 850},   {0x11, 437},  {0x12, 850},  {0x13, 932},  {0x14, 850},
      {0x15, 437}, {0x16, 850},  {0x17, 865},  {0x18, 437},   {0x19, 437},  {0x1A, 850},  {0x1B, 437},  {0x1C, 863},
      {0x1D, 850}, {0x1F, 852},  {0x22, 852},  {0x23, 852},   {0x24, 860},  {0x25, 850},  {0x26, 866},  {0x37, 850},
      {0x40, 852}, {0x4D, 936},  {0x4E, 949},  {0x4F, 950},   {0x50, 874},  {0x57, 1252}, {0x58, 1252}, {0x59, 1252},
      {0x64, 852}, {0x65, 866},  {0x66, 865},  {0x67, 861},   {0x6A, 737},  {0x6B, 857},  {0x6C, 863},  {0x78, 950},
      {0x79, 949}, {0x7A, 936},  {0x7B, 932},  {0x7C, 874},   {0x7D, 1255}, {0x7E, 1256}, {0x86, 737},  {0x87, 852},
      {0x88, 857}, {0xC8, 1250}, {0xC9, 1251}, {0xCA, 1254},  {0xCB, 1253}, {0xCC, 1257}};
  const auto *found =
      std::find_if(std::begin(known), std::end(known), [&](const auto &k) { return k.first == driver; });
  return found == std::end(known) ? 0 : found->second;
}

std::string ShownStamp(std::string_view bytes) {
  constexpr int64_t julian1970 = 2'440'588, day = 86'400'000;
  const int64_t julian = LittleEndian<int32_t>(bytes, 0), time = LittleEndian<int32_t>(bytes, 4);
  if (!julian) return "";
  const TDateTime date = TDateTime::FromUnixTime((julian - julian1970) * day + (time + 500) / 1000 * 1000);
  return time ? InterfaceDateTime(date) : InterfaceDate(date);
}

} // namespace

void TDbfFile::Fail() const { throw ETovarelle(LocFormat("qsSheetDamaged", FileNameOf(path_))); }

TDbfFile::TDbfFile(std::string path) : path_(std::move(path)) {
  constexpr size_t longestHeader = 1 << 16;
  std::string header(longestHeader, '\0');
  std::ifstream file(path_, std::ios::binary);
  file.read(header.data(), longestHeader);
  header.resize(static_cast<size_t>(file.gcount()));
  if (header.size() < ColumnLength) Fail();
  ReadHeader(header);
  const auto isNote = [](const TColumn &column) { return column.Type == 'M'; };
  if (std::any_of(columns_.begin(), columns_.end(), isNote)) OpenNotes();
}

void TDbfFile::ReadHeader(std::string_view header) {
  kind_ = static_cast<uint8_t>(header[0]);
  recordCount_ = LittleEndian<uint32_t>(header, 4);
  headerLength_ = LittleEndian<uint16_t>(header, 8);
  recordLength_ = LittleEndian<uint16_t>(header, 10);
  codePage_ = CodePageOf(static_cast<uint8_t>(header[29]));
  size_t offset = 1;
  for (size_t at = ColumnLength; at + ColumnLength <= std::min(headerLength_, header.size()) && header[at] != '\r';
       at += ColumnLength) {
    const std::string_view column = header.substr(at, ColumnLength);
    const std::string_view name = column.substr(0, 11);
    TColumn made{.Name = Decoded(TrimView(name.substr(0, name.find('\0')))),
                 .Type = column[11],
                 .Offset = offset,
                 .Length = static_cast<uint8_t>(column[16]),
                 .Decimals = static_cast<uint8_t>(column[17])};
    if (made.Type == 'C') { // texts may be longer than 255
      made.Length += static_cast<size_t>(made.Decimals) << 8;
      made.Decimals = 0;
    }
    offset += made.Length;
    columns_.push_back(std::move(made));
  }
  if (columns_.empty() || recordLength_ < offset) Fail();
}

/// Without them the list comes in without notes.
void TDbfFile::OpenNotes() {
  constexpr int64_t largest = int64_t{1} << 30;
  const std::string base = path_.substr(0, path_.size() - ExtensionOf(path_).size());
  for (const char *extension : {"fpt", "dbt"}) {
    const std::string file = FindWhateverCase(base + extension);
    if (!FileExists(file) || FileSize(file) > largest) continue;
    notes_ = ReadFile(file);
    isFoxNotes_ = extension[0] == 'f';
    if (isFoxNotes_ && notes_.size() > 8)
      noteBlock_ = static_cast<size_t>(static_cast<uint8_t>(notes_[6]) << 8 | static_cast<uint8_t>(notes_[7]));
    else if (kind_ != 0x83 && notes_.size() > 22) noteBlock_ = LittleEndian<uint16_t>(notes_, 20);
    if (!noteBlock_) noteBlock_ = isFoxNotes_ ? 1 : 512;
    return;
  }
}

std::string TDbfFile::Note(std::string_view bytes) const {
  size_t block = 0;
  if (bytes.size() == 4) block = LittleEndian<uint32_t>(bytes, 0);
  else block = static_cast<size_t>(std::max<int64_t>(converttoint(TrimView(bytes)), 0));
  if (!block || block > notes_.size() / noteBlock_) return "";
  const std::string_view note = std::string_view(notes_).substr(block * noteBlock_);
  if (note.size() < 8) return "";
  if (isFoxNotes_) {
    uint32_t length = 0;
    for (size_t i = 4; i < 8; ++i) length = length << 8 | static_cast<uint8_t>(note[i]);
    return note[3] == 1 ? Decoded(note.substr(8, length)) : ""; // others are pictures
  }
  if (note.starts_with(std::string_view("\xFF\xFF\x08\0", 4))) {
    const uint32_t length = LittleEndian<uint32_t>(note, 4);
    return length > 8 ? Decoded(note.substr(8, length - 8)) : "";
  }
  return Decoded(note.substr(0, note.find('\x1A')));
}

std::string TDbfFile::Decoded(std::string_view bytes) const {
  return codePage_ ? DecodeText(bytes, codePage_) : DecodeMixed(bytes);
}

std::string TDbfFile::Value(const TColumn &column, std::string_view bytes) const {
  const auto number = [&](double value, int decimals) {
    return TCellFormat(decimals ? "0." + std::string(static_cast<size_t>(std::min(decimals, 15)), '0') : "General")
        .Text(value);
  };
  switch (column.Type) {
  case 'M': return Note(bytes);
  case 'D': return InterfaceDate(ReadStamp(std::string(bytes) + "0000"));
  case 'L':
    return std::string(
        std::string_view("TtYy").find(bytes.empty() ? ' ' : bytes[0]) != std::string_view::npos ? TrueWord : "");
  case 'I':
  case '+': return bytes.size() == 4 ? std::to_string(LittleEndian<int32_t>(bytes, 0)) : "";
  case 'Y': return bytes.size() == 8 ? number(static_cast<double>(LittleEndian<int64_t>(bytes, 0)) / 10'000, 2) : "";
  case 'B':
  case 'O': return bytes.size() == 8 ? number(LittleEndian<double>(bytes, 0), column.Decimals) : "";
  case 'T':
  case '@': return bytes.size() == 8 ? ShownStamp(bytes) : "";
  case 'N':
  case 'F': {
    const std::string_view text = TrimView(bytes);
    double value = 0;
    const bool isWhole = text.find_first_not_of("-0123456789") == std::string_view::npos;
    if (isWhole || std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc())
      return std::string(text);
    return number(value, column.Decimals);
  }
  case 'C':
  case 'V': return Decoded(TrimView(bytes.substr(0, bytes.find('\0'))));
  default: return ""; // pictures and what the program keeps for itself
  }
}

std::vector<std::string> TDbfFile::Tables() { return {ExtractFilenameNoExt(path_)}; }

void TDbfFile::Read(const std::string &, TSheetRows &rows) {
  std::vector<std::string> names;
  for (const TColumn &column : columns_) names.push_back(column.Name);
  rows.SetNames(names);
  std::ifstream file(path_, std::ios::binary);
  file.seekg(static_cast<std::streamoff>(headerLength_));
  std::string record(recordLength_, '\0');
  for (uint32_t done = 0; done < recordCount_; ++done) {
    if (!file.read(record.data(), static_cast<std::streamsize>(record.size()))) Fail();
    if (record[0] == '*') continue;
    for (size_t i = 0; i < columns_.size(); ++i)
      rows.Cell(static_cast<int>(i),
                Value(columns_[i], std::string_view(record).substr(columns_[i].Offset, columns_[i].Length)));
    if (!rows.EndRow(done, recordCount_)) return;
  }
}
