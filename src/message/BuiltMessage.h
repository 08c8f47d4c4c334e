// A finished message as a list of pieces: most of them are shared by all messages of a session and were encoded
// once; only the recipient's own texts are held here. Valid while its builder lives, and reused for the next one.
#pragma once
#include <cstddef>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

class TBuiltMessage {
public:
  /// A message that was written to a file, of any size; the file must stay as it is. Throws EFileError.
  static TBuiltMessage OfFile(const std::string &path);

  const std::vector<std::string_view> &Pieces() const { return pieces_; }
  size_t Size() const;
  std::string Text() const;
  /// A line may begin with ".", which SMTP has to double.
  bool MayHoldDots() const { return mayHoldDots_; }

private:
  friend class TMsgBuilder;
  friend class TMessageWriter;
  void Clear();
  std::string_view Keep(std::string_view text);

  static constexpr size_t ChunkSize = 64 * 1024;
  std::vector<std::string_view> pieces_;
  std::vector<std::unique_ptr<char[]>> chunks_;
  std::deque<std::string> large_;
  std::shared_ptr<const void> file_;
  size_t chunk_ = 0, used_ = 0;
  bool mayHoldDots_ = false;
};
