/*
 * Walks the headers in an archive's decoded bytes and joins the members' names into one line of
 * text, from which the extensions are then cut. parseZipPart tries ReadRar first and turns to
 * ReadZip when the RAR marker is missing. Both get the reader by value, so the second starts again
 * at the first byte. TArchiveReader bounds the reads, so an archive that was cut off ends the walk
 * early.
 */
#include "engine/scoring/mime/ArchiveNames.h"
#include "engine/blocks/BlockSearch.h"
#include <algorithm>

namespace {

constexpr int MaxZipMembers = 20;

/// Little-endian numbers of an archive's headers. What lies behind the end reads as 0.
class TArchiveReader {
public:
  explicit TArchiveReader(TBlock data) : data_(data.View()) {}

  size_t Left() const { return data_.size(); }
  uint8_t Byte(size_t at) const { return at < data_.size() ? static_cast<uint8_t>(data_[at]) : 0; }
  uint32_t Short(size_t at) const { return Byte(at) | static_cast<uint32_t>(Byte(at + 1)) << 8; }
  uint32_t Long(size_t at) const { return Short(at) | Short(at + 2) << 16; }
  bool BeginsWith(std::string_view signature) const { return data_.starts_with(signature); }
  // The start is clamped because substr throws when it lies behind the end; too great a length
  // just gives a shorter text.
  std::string_view Text(size_t at, size_t length) const { return data_.substr(std::min(at, data_.size()), length); }
  void Skip(uint64_t count) { data_.remove_prefix(std::min<uint64_t>(count, data_.size())); }

private:
  std::string_view data_;
};

// A comma inside a name would split it in two when parseZipPart cuts the list apart again, hence
// the replacement.
void AddMember(std::string &members, char compressed, std::string_view name) {
  if (!members.empty()) members += ',';
  members += compressed;
  std::replace_copy(name.begin(), name.end(), std::back_inserter(members), ',', '_');
}

bool ReadRar(TArchiveReader archive, std::string &members) {
  constexpr size_t markerSize = 7;
  constexpr uint8_t firstType = 0x72, fileType = 0x74, lastType = 0x79;
  if (archive.Left() <= markerSize || !archive.BeginsWith("Rar!")) return false;
  archive.Skip(markerSize);
  while (archive.Left() > markerSize && archive.Byte(2) >= firstType && archive.Byte(2) <= lastType) {
    uint32_t nameLength = archive.Short(26);
    if (archive.Byte(2) == fileType && nameLength < 256) AddMember(members, '1', archive.Text(32, nameLength));
    bool hasData = (archive.Short(3) & 0x8000) != 0;
    // A header of 40 bytes with 1000 bytes of data is skipped as 1040. The sum has 64 bits so that
    // it can't wrap.
    uint64_t size = uint64_t(archive.Short(5)) + (hasData ? archive.Long(7) : 0);
    // A size of 0 would not move the reader forward, and the loop wouldn't end.
    if (size == 0 || size > archive.Left()) break;
    archive.Skip(size);
  }
  return true;
}

void ReadZip(TArchiveReader archive, std::string &members) {
  constexpr size_t localHeader = 30, centralHeader = 46;
  int count = 0;
  while (archive.Left() > localHeader && count < MaxZipMembers) {
    if (archive.BeginsWith("PK\x01\x02")) {
      archive.Skip(centralHeader);
    } else if (archive.BeginsWith("PK\x03\x04")) {
      uint32_t method = archive.Short(8), nameLength = archive.Short(26);
      // The name, the extra field and the data follow the fixed header, so skipping the three
      // reaches the next header.
      uint64_t data = uint64_t(archive.Short(28)) + archive.Long(18);
      archive.Skip(localHeader);
      if (nameLength > archive.Left()) break;
      AddMember(members, method == 0 ? '0' : '1', archive.Text(0, nameLength));
      archive.Skip(nameLength + data);
      ++count;
    } else if (archive.BeginsWith("PK00")) { // the archive was split
      archive.Skip(4);
    } else {
      break;
    }
  }
}

} // namespace

void parseZipPart(TBlockPart &part) {
  if (part.Kind != akArchive) return;
  TArchiveReader archive(part.DecodeContent());
  std::string members;
  bool rar = ReadRar(archive, members);
  if (!rar) ReadZip(archive, members);

  std::string name = part.FileNameBlock.Str();
  std::replace(name.begin(), name.end(), ':', '_');
  part.ArchiveSummary = (rar ? "!" : "@") + name + ":";
  size_t start = part.ArchiveSummary.size();
  part.ArchiveSummary += members;

  part.ArchiveExtensions.Clear();
  // Cuts the summary itself, behind the colon: "@a_b.zip:0x.txt,1y.exe" gives "txt" and "exe".
  // ArchiveSummary must not change while the loop runs.
  TBlock rest = std::string_view(part.ArchiveSummary).substr(start), member, extension;
  while (IsNotEmptyBlock(rest)) {
    BlockBeforeChar(rest, member, ',');
    BlockAfterLastChar(member, '.', false, extension);
    part.ArchiveExtensions.AddBlock(extension, false, true);
  }
}
