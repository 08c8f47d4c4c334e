/*
 * Appends single lines to log files and records program files in a history. WriteLog,
 * AddEntryToLog and MemMajHisto differ in how they build an entry, and all leave the writing to
 * AppendLine, which opens and closes the file for each line and keeps silent when that fails.
 */
#include "shared/Logs.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "base/SharedRights.h"
#include "shared/Dates.h"
#include <algorithm>
#include <fcntl.h>
#include <fstream>
#include <unistd.h>
#include <zlib.h>

namespace {

/// Writes the line in one call, so that those of several threads and processes don't mix.
void AppendLine(const std::string &file, std::string line) {
  // An entry is one line, so line breaks within it, as in a message of several lines, become
  // blanks.
  std::replace_if(
      line.begin(), line.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
  line += "\r\n";
  // O_APPEND puts each write at the present end, even when another process has just made the file
  // longer. With O_NOFOLLOW a symbolic link in the file's place isn't opened, and the entry is
  // dropped.
  const int handle = OpenOrMake(file, O_WRONLY | O_APPEND | O_NOFOLLOW); // others may write to a shared folder, too
  if (handle < 0) return;
  [[maybe_unused]] const ssize_t written = write(handle, line.data(), line.size());
  close(handle);
}

uLong Crc32OfFile(const std::string &path) {
  std::ifstream content(path, std::ios::binary);
  std::string buffer(256 * 1024, '\0');
  uLong crc = crc32(0, nullptr, 0);
  // The last block is usually short and makes read fail, so gcount decides: 600 KiB come as 256,
  // 256 and 88, and then 0 ends the loop. A file that can't be opened gives 0.
  while (content.read(buffer.data(), static_cast<std::streamsize>(buffer.size())), content.gcount() > 0)
    crc = crc32(crc, reinterpret_cast<const Bytef *>(buffer.data()), static_cast<uInt>(content.gcount()));
  return crc;
}

} // namespace

void WriteLog(const std::string &file, std::string_view text) {
  AppendLine(file, "\"" + InterfaceDateTime(TDateTime::Now()) + "\"," + std::string(text));
}

void AddEntryToLog(const std::string &file, std::string_view text, bool withDate) {
  if (text == ClearLog) unlink(file.c_str());
  else AppendLine(file, (withDate ? InterfaceDateTime(TDateTime::Now()) + "\t" : "") + std::string(text));
}

void MemMajHisto(const std::string &applicationData, const std::string &file) {
  const std::string path = file.empty() ? "/proc/self/exe" : file;
  char program[4096];
  // readlink adds no terminating zero, so the name is built with the returned length.
  const ssize_t length = file.empty() ? readlink(path.c_str(), program, sizeof program) : 0;
  const std::string name = FileNameOf(length > 0 ? std::string(program, static_cast<size_t>(length)) : file);
  const TDateTime changed = UTCToLocal(TDateTime::FromUnixTime(FileTime(path) / 1'000'000));
  // Eight hexadecimal digits and the terminating zero.
  char crc[9];
  std::snprintf(crc, sizeof crc, "%08lX", Crc32OfFile(path));
  AppendLine(AddEndSlash(applicationData) + "HistoQV.txt", name + "\t" +
                                                               FormatDateTime("yyyy-mm-dd hh:nn:ss", changed) + "\t" +
                                                               std::to_string(FileSize(path)) + "\t" + crc);
}
