// A folder that is filled beside its place and takes it once it is whole: until then the former one stays, and a failure
// leaves nothing behind.
//
//   TNewFolder folder("/home/me/page_files/");
//   CopyFile(picture, folder.Path() + "a.png");
//   folder.TakePlace();
#pragma once
#include <string>

class TNewFolder {
public:
  explicit TNewFolder(const std::string &place);
  ~TNewFolder();
  TNewFolder(const TNewFolder &) = delete;
  TNewFolder &operator=(const TNewFolder &) = delete;

  const std::string &Path() const { return path_; }
  /// Throws EFileError.
  void TakePlace();

private:
  std::string place_, path_;
};
