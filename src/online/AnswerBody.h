// The body of an answer on its way to memory or to a file. Large bodies stream into the file; only the size of
// a web filter's page is held back, to recognise one.
#pragma once
#include "base/Files.h"
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

/// How large a file may become there: some room stays on every disk.
int64_t LargestFileIn(const std::string &folder);

class TAnswerBody {
public:
  /// Without a file name the body stays in memory.
  explicit TAnswerBody(std::string fileName = "") : fileName_(std::move(fileName)) {}

  /// A new answer begins, such as the target of a redirection: what came before is dropped.
  void Restart();
  /// False when the body is larger than memory may hold.
  bool Add(std::string_view bytes);
  /// What is held in memory: all of it, or nothing once it streams into a file.
  const std::string &Held() const { return held_; }
  std::string TakeHeld() { return std::move(held_); }
  bool Empty() const { return held_.empty() && !file_; }

  /// The file that holds the whole body, and its move to its name.
  const std::string &Written();
  void Commit();

private:
  void Spill();
  std::string fileName_, held_;
  std::unique_ptr<TSafeFile> file_;
};
