/*
 * Encodes a file block by block and works out beforehand how long the result will be.
 */
#include "message/Base64File.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "engine/blocks/BlockDecode.h"
#include <cerrno>
#include <fstream>

namespace {

constexpr int64_t BytesOfALine = 57, CharactersOfALine = 76;
// 933,888 bytes, a whole number of lines: a full block needs no padding, so the blocks join
// without a seam.
constexpr int64_t BlockSize = BytesOfALine * 16 * 1024;

} // namespace

void Base64OfFile(const std::string &path, const std::function<void(std::string_view)> &write) {
  RefuseEndless(path);
  std::ifstream file(path, std::ios::binary);
  if (!file) throw EFileError(path, errno);
  std::string block(BlockSize, '\0'), encoded;
  for (bool first = true; file; first = false) {
    file.read(block.data(), BlockSize);
    if (file.gcount() == 0) break;
    StrBase64(std::string_view(block.data(), static_cast<size_t>(file.gcount())), true, Base64Chars, '=', encoded);
    if (!first) write("\r\n");
    // The line end is cut off here and written before the next block instead, so none follows the
    // last.
    write(std::string_view(encoded).substr(0, encoded.size() - (encoded.ends_with('\n') ? 2 : 0)));
  }
  if (file.bad()) throw EFileError(path, EIO);
}

int64_t Base64Size(int64_t bytes) {
  // 58 bytes give 80 characters and one line end, 82 in all; 57 fill one line and give 76.
  const int64_t characters = (bytes + 2) / 3 * 4;
  return characters + std::max<int64_t>(characters - 1, 0) / CharactersOfALine * 2;
}
