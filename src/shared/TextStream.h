// Line by line through texts that are 8-bit or UTF-16 with the low byte first, both possibly in one file.
#pragma once
#include <string>
#include <string_view>

class TTextStream {
public:
  /// Looks at the bytes, which must outlive it.
  explicit TTextStream(std::string_view bytes) : rest_(bytes) {}

  /// The next line without its LF or CR LF; false behind the last one.
  bool ReadLine(std::string &line);
  /// The same for a line of UTF-16, which is given as UTF-8.
  bool ReadLineWide(std::string &line);
  /// Adds a line and CR LF as UTF-16.
  static void WriteLineWide(std::string &bytes, std::string_view line);

private:
  std::string_view rest_;
};
