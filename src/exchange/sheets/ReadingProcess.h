// A program of ours that reads a file for us and writes what it finds. What can crash or hang on a damaged file does it
// there; the person can end it at any time.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <vector>

class TReadingProcess {
public:
  /// The first text is the full path of the program. Throws ETovarelle when it can't be started.
  explicit TReadingProcess(const std::vector<std::string> &command);
  /// Ends it when it still runs.
  ~TReadingProcess();
  TReadingProcess(const TReadingProcess &) = delete;
  TReadingProcess &operator=(const TReadingProcess &) = delete;

  /// The next line without its end; false at the end. `wait` is called several times a second while there is nothing
  /// to read; when it gives false the output ends here. A program that is silent for too long counts as failed.
  bool ReadLine(std::string_view &line, const std::function<bool()> &wait = {});
  /// To be asked at the end: it has written all that there is.
  bool EndedWell();

private:
  bool Fill(const std::function<bool()> &wait);
  void End();

  pid_t process_ = -1;
  int output_ = -1;
  std::string buffer_;
  size_t start_ = 0; // of what isn't handed out yet
  bool atEnd_ = false, stopped_ = false, wentWell_ = false;
};
