/*
 * Turns a source of bytes into blocks of UTF-8 lines. ReadFormat comes first: it fills a block,
 * drops a byte order mark, reads definitions and, where needed, swaps source_ for one that yields
 * decoded or inflated text. Next then parses the block in place and hands out the finished rows,
 * while Fill carries an unfinished one into a new block. All of this rests on one rule for
 * sources: they return fewer bytes than asked for only at their end.
 */
#include "data/ListLoader.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

namespace {

constexpr std::string_view Utf8Mark = "\xEF\xBB\xBF", Utf16Mark = "\xFF\xFE";
/// A few damaged bytes can stand for any length, and so can those of a stranger's list. Real ones shrink to a tenth.
uLong LargestList(uLong packed) { return (1ul << 26) + 100 * packed; }

/// Bytes of ASCII may stand for something else there, so that lines can't be found before decoding.
bool NeedsWholeText(int codePage) {
  return codePage == Utf16CodePage || codePage == Utf16BigEndianCodePage || IsMBCSCodePage(codePage);
}

std::string ReadAll(const TByteSource &source) {
  std::string text;
  for (size_t length = 0;;) {
    text.resize(length + TTableText::BlockSize);
    const size_t got = source(text.data() + length, TTableText::BlockSize);
    length += got;
    if (got < TTableText::BlockSize) {
      text.resize(length);
      return text;
    }
  }
}

// ReadFormat holds it by a shared pointer, since a std::function must be copyable and this can't
// be: zlib's inner state points back to its z_stream, and two destructors would free it twice.
class TInflater {
public:
  explicit TInflater(TByteSource source) : source_(std::move(source)), input_(1 << 16) {
    if (inflateInit(&stream_) != Z_OK) throw std::bad_alloc();
  }
  ~TInflater() { inflateEnd(&stream_); }
  TInflater(const TInflater &) = delete;
  TInflater &operator=(const TInflater &) = delete;

  size_t Read(char *room, size_t length) {
    stream_.next_out = reinterpret_cast<Bytef *>(room);
    stream_.avail_out = static_cast<uInt>(length);
    while (stream_.avail_out && !ended_) {
      // A source that has run dry leaves avail_in at 0. Once inflate can make no progress it
      // returns Z_BUF_ERROR, so that a stream cut short ends in the exception instead of an
      // endless loop.
      if (!stream_.avail_in) {
        stream_.next_in = reinterpret_cast<Bytef *>(input_.data());
        stream_.avail_in = static_cast<uInt>(source_(input_.data(), input_.size()));
      }
      const int result = inflate(&stream_, Z_NO_FLUSH);
      ended_ = result == Z_STREAM_END;
      // The limit grows with the input consumed so far: after 1,000,000 packed bytes it is
      // 67,108,864 + 100,000,000 = 167,108,864.
      if (!ended_ && (result != Z_OK || stream_.total_out > LargestList(stream_.total_in)))
        throw ETovarelle(Loc("qsDTL_DamagedFile"));
    }
    return length - stream_.avail_out;
  }

private:
  TByteSource source_;
  std::vector<char> input_;
  z_stream stream_{};
  bool ended_ = false;
};

/// A UTF-8 file in which some program wrote fields in Windows-1252.
std::string DecodeFields(std::string_view lines) {
  std::string text;
  text.reserve(lines.size() + lines.size() / 16);
  while (!lines.empty()) {
    // Neither byte occurs inside a longer UTF-8 character, so no character is cut. The last field
    // may end with neither: stop is then the length.
    const size_t stop = std::min(lines.find_first_of("\t\n"), lines.size());
    const std::string_view field = lines.substr(0, stop);
    if (IsValidUtf8(field)) text += field;
    else text += DecodeMixed(field);
    if (stop < lines.size()) text += lines[stop];
    lines.remove_prefix(std::min(stop + 1, lines.size()));
  }
  return text;
}

/// A column's name may begin so too: the mark has a line of its own.
bool IsCompressed(std::string_view text) {
  const std::string_view line = text.substr(0, text.find('\n'));
  // The line was cut at the line feed, so the mark of a file with CR LF still has its CR.
  return line == DeflateMark || line == std::string(DeflateMark) + '\r';
}

bool HasHighBytes(std::string_view text) {
  return std::any_of(text.begin(), text.end(), [](char c) { return static_cast<unsigned char>(c) >= 0x80; });
}

} // namespace

TByteSource FileSource(const std::string &path) {
  RefuseEndless(path);
  const int opened = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (opened < 0) throw EFileError(path, errno);
  // A shared_ptr runs its deleter even for a null pointer. The copies of the function share it,
  // and the last one to go closes the file.
  const std::shared_ptr<void> closer(nullptr, [opened](void *) { close(opened); });
  return [path, opened, closer](char *room, size_t length) {
    size_t got = 0;
    // One read may bring less than asked for before the end, which Fill would take for the end.
    while (got < length) {
      const ssize_t part = read(opened, room + got, length - got);
      if (part < 0 && errno == EINTR) continue;
      if (part < 0) throw EFileError(path, errno);
      if (part == 0) break;
      got += static_cast<size_t>(part);
    }
    return got;
  };
}

// Holds only a view, so the text must outlive the source. Each copy of the function keeps a
// position of its own.
TByteSource TextSource(std::string_view text) {
  return [text](char *room, size_t length) mutable {
    length = std::min(length, text.size());
    std::copy_n(text.data(), length, room);
    text.remove_prefix(length);
    return length;
  };
}

// The extra byte lets the first Fill come up short and see the end: 20,000 expected bytes get a
// block of 20,001.
TListLoader::TListLoader(TByteSource source, int codePage, size_t expected)
    : source_(std::move(source)), codePage_(codePage),
      blockSize_(std::clamp<size_t>(expected + 1, 1 << 14, TTableText::BlockSize)) {}

// Takes a new block each time, because lines handed out by Next still point into the old one.
// Twice the unread rest leaves room for a row longer than a block: with 16,384 bytes left over in
// a block of that size, the next has 32,768.
void TListLoader::Fill() {
  const size_t left = used_ - start_;
  const size_t size = std::max(blockSize_, left * 2);
  auto block = NewTextBlock(size);
  if (left) std::memcpy(block.get(), block_.get() + start_, left);
  block_ = std::move(block);
  start_ = 0;
  used_ = left;
  if (atEnd_) return;
  used_ += source_(block_.get() + left, size - left);
  atEnd_ = used_ < size;
}

// A mark in the file overrules the code page given. Text that must be decoded as a whole becomes a
// source of its own, read from the start as UTF-8.
void TListLoader::SkipMark() {
  if (Ahead().starts_with(Utf8Mark)) {
    Skip(Utf8Mark.size());
    codePage_ = Utf8CodePage;
  } else if (Ahead().starts_with(Utf16Mark) || NeedsWholeText(codePage_)) {
    const bool marked = Ahead().starts_with(Utf16Mark);
    std::string bytes(Ahead().substr(marked ? Utf16Mark.size() : 0));
    if (!atEnd_) bytes += ReadAll(source_);
    auto text = std::make_shared<std::string>(marked ? DecodeUtf16File(bytes) : DecodeText(bytes, codePage_));
    // The function owns the string that its inner source merely views.
    source_ = [text, source = TextSource(*text)](char *room, size_t length) { return source(room, length); };
    codePage_ = Utf8CodePage;
    blockSize_ = std::min<size_t>(text->size() + 1, TTableText::BlockSize);
    atEnd_ = false;
    start_ = used_ = 0;
    Fill();
  }
}

TListFormat TListLoader::ReadFormat(const TLoadOptions &options, std::string_view captions,
                                    const std::optional<TListFormat> &side) {
  Fill();
  SkipMark();
  size_t length = 0;
  // Definitions stand before the compression mark and are never packed, so they are read first.
  std::optional<TListFormat> known = ReadDefinitions(Ahead(), codePage_, length);
  if (known) Skip(length);
  const bool isCompressed = IsCompressed(Ahead());
  if (isCompressed) {
    Skip(std::min(Ahead().find('\n') + 1, Ahead().size()));
    // These bytes have already left source_ and begin the packed stream, so the inflater must get
    // them before the rest. They are copied because Fill replaces the block.
    auto begun = std::make_shared<std::string>(Ahead());
    auto joined = [begun, first = TextSource(*begun), rest = source_](char *room, size_t size) mutable {
      const size_t got = first(room, size);
      return got < size ? got + rest(room + got, size - got) : got;
    };
    auto inflater = std::make_shared<TInflater>(joined);
    blockSize_ = TTableText::BlockSize;
    source_ = [inflater](char *room, size_t size) { return inflater->Read(room, size); };
    atEnd_ = false;
    start_ = used_ = 0;
    Fill();
  }
  const TFirstLines lines = FirstLines(Ahead(), codePage_);
  // Definitions inside the file win over the side file's, which count only if they fit the lines.
  // A separator asked for that contradicts either discards them, and the format is found from the
  // lines.
  if (!known && side && FitsLines(*side, lines)) known = side;
  if (known && options.Separator && options.Separator != known->Separator) known.reset();
  TListFormat format = known ? *known : RecogniseFormat(lines, options.Separator, options.Header, captions);
  format.Flags = (format.Flags & ffHeader) | (isCompressed ? ffCompressed : 0);
  parser_ = TListParser(format, known ? 1 : 0); // without a column too the program's own rows have a line each
  skipLine_ = format.Flags & ffHeader;
  return format;
}

TListLoader::TLines TListLoader::Next() {
  for (;;) {
    if (start_ == used_ && atEnd_) return {};
    size_t taken = 0;
    char *bytes = block_.get() + start_;
    size_t length = parser_.Parse(bytes, used_ - start_, atEnd_, taken);
    // Shares ownership of the block, so that the lines survive the Fill below.
    TLines lines{std::shared_ptr<char[]>(block_, bytes), length};
    start_ += taken;
    if (!(start_ == used_ && atEnd_)) Fill();
    // No row was complete yet; the larger block from Fill gives it another try.
    if (!length) continue;
    if (skipLine_) {
      // Parse has already made line breaks inside fields into blanks, so the header is one line.
      // In "a\tb\n1\t2\n" it takes 4 of 8 bytes; without a line feed it takes everything.
      const size_t header = std::min(std::string_view(bytes, length).find('\n'), length - 1) + 1;
      lines = {std::shared_ptr<char[]>(lines.bytes, bytes + header), length - header};
      skipLine_ = false;
      if (!lines.length) continue;
    }
    return Decoded(std::move(lines));
  }
}

// Text that is already valid goes out without a copy. Other text needs a new block, since decoding
// may change its length.
TListLoader::TLines TListLoader::Decoded(TLines lines) const {
  const std::string_view bytes(lines.bytes.get(), lines.length);
  if (codePage_ == Utf8CodePage ? IsValidUtf8(bytes) : !HasHighBytes(bytes)) return lines;
  const std::string text = codePage_ == Utf8CodePage ? DecodeFields(bytes) : DecodeText(bytes, codePage_);
  auto block = NewTextBlock(text.size());
  std::copy(text.begin(), text.end(), block.get());
  return {std::move(block), text.size()};
}
