/*
 * Turns a system error number into words for the person, and joins them with a path into the
 * message of EFileError. The number is looked up in a table of text keys, Loc() gives the text for
 * the key, and the C library answers for whatever remains.
 */
#include "shared/Errors.h"
#include "shared/Loc.h"
#include <array>
#include <cerrno>
#include <cstring>

std::string SystemErrorText(int systemError) {
  static constexpr std::array<std::pair<int, const char *>, 11> texts = {{{ENOENT, "qsSystemErrorMissing"},
                                                                           {EACCES, "qsSystemErrorDenied"},
                                                                           {EPERM, "qsSystemErrorDenied"},
                                                                           {EROFS, "qsSystemErrorReadOnly"},
                                                                           {ENOSPC, "qsSystemErrorFull"},
                                                                           {EDQUOT, "qsSystemErrorFull"},
                                                                           {EFBIG, "qsSystemErrorTooLarge"},
                                                                           {EISDIR, "qsSystemErrorIsFolder"},
                                                                           {ENOTDIR, "qsSystemErrorIsFile"},
                                                                           {ENAMETOOLONG, "qsSystemErrorLongName"},
                                                                           {EIO, "qsSystemErrorDevice"}}};
  // A number outside the table, such as EINVAL, runs through the loop without a hit. So does one
  // for which Loc() has no text and hands back the key itself; strerror() serves for both.
  for (const auto &[error, key] : texts)
    if (error == systemError)
      if (const std::string text = Loc(key, false, false); text != key) return text; // none before the language is known
  return std::strerror(systemError);
}

EFileError::EFileError(const std::string &path, int systemError)
    : ETovarelle(path + ": " + SystemErrorText(systemError)), path_(path), systemError_(systemError) {}
