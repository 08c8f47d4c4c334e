#include "online/AnswerBody.h"
#include <algorithm>
#include <filesystem>

namespace {
constexpr size_t heldBeforeFile = 256 * 1024;
constexpr size_t largestInMemory = 256 * 1024 * 1024;
} // namespace

int64_t LargestFileIn(const std::string &folder) {
  constexpr int64_t kept = int64_t(500) << 20, small = int64_t(50) << 20; // which fits into half of what is left
  std::error_code unknown;
  const auto space = std::filesystem::space(folder.empty() ? "." : folder, unknown);
  const auto available = static_cast<int64_t>(space.available);
  return unknown ? INT64_MAX : std::max(available - kept, std::min(available / 2, small));
}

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
