/*
 * Builds the file's text in text_ and passes it to the sink in pieces of whole lines. Write sends
 * the definitions and the compression mark first, as they stand, then puts a deflater before the
 * sink if asked to. AddRow appends the rows, and Flush encodes each piece on its way out.
 */
#include "data/ListWriter.h"
#include "base/Errors.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include <algorithm>
#include <zlib.h>

namespace {

// Tested after a row is added, so a piece may exceed it by part of a row.
constexpr size_t PieceLength = 1 << 18;

/// Passes on what it is given, as one zlib stream.
class TDeflater {
public:
  explicit TDeflater(TListWriter::TSink sink) : sink_(std::move(sink)) {
    if (deflateInit(&stream_, Z_DEFAULT_COMPRESSION) != Z_OK) throw std::bad_alloc();
  }
  ~TDeflater() { deflateEnd(&stream_); }
  TDeflater(const TDeflater &) = delete;
  TDeflater &operator=(const TDeflater &) = delete;

  void Write(std::string_view bytes, int flush = Z_NO_FLUSH) {
    char packed[1 << 14];
    stream_.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(bytes.data()));
    stream_.avail_in = static_cast<uInt>(bytes.size());
    do {
      stream_.next_out = reinterpret_cast<Bytef *>(packed);
      stream_.avail_out = sizeof packed;
      deflate(&stream_, flush);
      // A full buffer may mean that more output waits, so the loop ends only when deflate leaves
      // room in it.
      sink_({packed, sizeof packed - stream_.avail_out});
    } while (!stream_.avail_out);
  }

private:
  TListWriter::TSink sink_;
  z_stream stream_{};
};

/// A value that begins with a quote is written as spreadsheets do, or it would be taken for theirs: it may end with one, or a
/// value behind it.
std::string WithOwnQuotes(std::string_view line) {
  std::string written;
  for (;;) {
    const std::string_view field = line.substr(0, line.find('\t'));
    if (field.starts_with('"')) {
      written += '"';
      for (const char c : field) written.append(c == '"' ? 2 : 1, c);
      written += '"';
    } else {
      written += field;
    }
    if (field.size() == line.size()) return written;
    written += '\t';
    line.remove_prefix(field.size() + 1);
  }
}

} // namespace

void TListWriter::Write(const TCustomDataList &table, const TRowList &rows, unsigned flags) {
  const char separator = table.GetSplit();
  const int columns = table.GetfieldCount();
  if (flags & ffEmbedded) sink_(WriteDefinitions(table.Fields(), separator, flags, codePage_));
  std::optional<TDeflater> deflater;
  if (flags & ffCompressed) {
    sink_(std::string(DeflateMark) + "\r\n");
    // The deflater copies the sink before sink_ is replaced, or it would feed itself. From then on
    // sink_ refers to a local of this call, so a writer serves a single compressed Write.
    deflater.emplace(sink_);
    sink_ = [&deflater](std::string_view bytes) { deflater->Write(bytes); };
  }
  if (flags & ffHeader) text_ = HeaderText(table.Fields(), separator, codePage_) + "\r\n";
  for (int i = 0; i < rows.GetCount(); ++i) {
    // Handles of removed rows are false and give no line.
    if (const TRow row = rows[i]) AddRow(row, separator, columns);
    if (text_.size() > PieceLength) Flush(i);
  }
  Flush(rows.GetCount() - 1);
  // Brings out what zlib still holds and the stream's end, without which TInflater reports a
  // damaged file.
  if (deflater) deflater->Write("", Z_FINISH);
}

/// Every row is written with all its fields, so that the file's form is plain from any of its lines.
void TListWriter::AddRow(const TRow &row, char separator, int columns) {
  std::string_view line = row.TabLine();
  std::string room;
  if (separator == '\t' && line.find('"') != std::string_view::npos) line = room = WithOwnQuotes(line);
  const size_t start = text_.size();
  text_ += line;
  const auto begin = text_.begin() + static_cast<std::ptrdiff_t>(start);
  const auto fields = 1 + std::count(begin, text_.end(), '\t');
  // Separators inside values must go before the tabs become separators, or the two couldn't be
  // told apart. With ';' and three columns, "a;b\tc" turns into "a b;c;".
  if (separator != '\t') std::replace(begin, text_.end(), separator, ' ');
  if (fields < columns) text_.append(static_cast<size_t>(columns - fields), '\t');
  // The append may have moved the text, so begin can't be used again.
  if (separator != '\t') std::replace(text_.begin() + static_cast<std::ptrdiff_t>(start), text_.end(), '\t', separator);
  text_ += "\r\n";
}

void TListWriter::Flush(int lastRow) {
  if (codePage_ == Utf8CodePage) sink_(text_);
  else sink_(Encoded(lastRow));
  text_.clear();
}

std::string TListWriter::Encoded(int lastRow) const {
  bool lost = false;
  std::string bytes = EncodeText(text_, codePage_, &lost);
  if (!lost || allowLoss_) return bytes;
  // Three lines from consecutive rows ending at index 9 start at index 7, which the message counts
  // as row 8. A header in the piece comes out as 0.
  int row = lastRow + 1 - static_cast<int>(std::count(text_.begin(), text_.end(), '\n'));
  for (size_t start = 0; start < text_.size(); ++row) {
    const size_t stop = text_.find("\r\n", start);
    const std::string line = text_.substr(start, stop - start);
    if (EncodeText(line, codePage_, &lost), lost) throw ETovarelle(LocFormat("qsDTL_LostCharacters", row + 1, line));
    start = stop + 2;
  }
  return bytes;
}
