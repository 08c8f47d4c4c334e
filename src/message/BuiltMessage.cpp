/*
 * Holds a message as views, either of a mapped file or of texts copied into its own memory by
 * Keep. That memory mustn't move while pieces point into it.
 */
#include "message/BuiltMessage.h"
#include "base/Errors.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

TBuiltMessage TBuiltMessage::OfFile(const std::string &path) {
  TBuiltMessage message;
  const int handle = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (handle < 0) throw EFileError(path, errno);
  struct stat status {};
  fstat(handle, &status);
  const auto size = static_cast<size_t>(status.st_size);
  // mmap refuses a length of 0, so an empty file becomes a message without pieces.
  void *bytes = size > 0 ? mmap(nullptr, size, PROT_READ, MAP_PRIVATE, handle, 0) : nullptr;
  // Saved because close may change errno.
  const int error = errno;
  close(handle);
  if (bytes == MAP_FAILED) throw EFileError(path, error);
  if (size == 0) return message;
  // The mapping outlasts the closed handle and is released with the last owner.
  message.file_ = {bytes, [size](void *mapped) { munmap(mapped, size); }};
  message.pieces_.emplace_back(static_cast<const char *>(bytes), size);
  message.mayHoldDots_ = true;
  return message;
}

size_t TBuiltMessage::Size() const {
  size_t size = 0;
  for (auto piece : pieces_) size += piece.size();
  return size;
}

std::string TBuiltMessage::Text() const {
  std::string text;
  text.reserve(Size());
  for (auto piece : pieces_) text += piece;
  return text;
}

void TBuiltMessage::Clear() {
  pieces_.clear();
  large_.clear();
  // The chunks themselves stay, to be filled again from the first.
  chunk_ = used_ = 0;
  mayHoldDots_ = false;
}

std::string_view TBuiltMessage::Keep(std::string_view text) {
  // A deque doesn't move its strings when it grows, so earlier views stay valid.
  if (text.size() > ChunkSize) return large_.emplace_back(text);
  if (chunks_.empty() || used_ + text.size() > ChunkSize) {
    if (!chunks_.empty()) ++chunk_;
    if (chunk_ >= chunks_.size()) chunks_.push_back(std::make_unique<char[]>(ChunkSize));
    used_ = 0;
  }
  char *place = chunks_[chunk_].get() + used_;
  std::memcpy(place, text.data(), text.size());
  used_ += text.size();
  return {place, text.size()};
}
