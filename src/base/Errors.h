// Every error of the program is an ETovarelle, whose message is meant for the person at the screen.
#pragma once
#include <functional>
#include <stdexcept>
#include <string>

class ETovarelle : public std::runtime_error {
public:
  using std::runtime_error::runtime_error;
};

/// Ends an operation without a word: the person has been asked or told already.
class EAbort : public ETovarelle {
public:
  EAbort() : ETovarelle("") {}
};

/// What the system says of a failure ("errno"), in the language of the program.
std::string SystemErrorText(int systemError);
/// Who knows that language gives its words for a failure, or nothing to leave it to the system. Called once, before
/// there are threads.
using TSystemErrorTexts = std::function<std::string(int systemError)>;
void SetSystemErrorTexts(TSystemErrorTexts texts);

/// A file or folder could not be read or written.
class EFileError : public ETovarelle {
public:
  EFileError(const std::string &path, int systemError);
  const std::string &Path() const { return path_; }
  int SystemError() const { return systemError_; }

private:
  std::string path_;
  int systemError_;
};
