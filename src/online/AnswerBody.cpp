#include "online/AnswerBody.h"

namespace {
constexpr size_t heldBeforeFile = 256 * 1024;
constexpr size_t largestInMemory = 256 * 1024 * 1024;
} // namespace

void TAnswerBody::Restart() {
  held_.clear();
  file_.reset();
}

bool TAnswerBody::Add(std::string_view bytes) {
  if (fileName_.empty()) {
    if (held_.size() + bytes.size() > largestInMemory) return false;
    held_ += bytes;
    return true;
  }
  if (!file_ && held_.size() + bytes.size() > heldBeforeFile) Spill();
  if (file_) file_->Write(bytes);
  else held_ += bytes;
  return true;
}

void TAnswerBody::Spill() {
  file_ = std::make_unique<TSafeFile>(fileName_);
  file_->Write(held_);
  held_.clear();
}

const std::string &TAnswerBody::Written() {
  if (!file_) Spill();
  return file_->Written();
}

void TAnswerBody::Commit() {
  if (!file_) Spill();
  file_->Commit();
}
