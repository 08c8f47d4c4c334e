/*
 * Words a failed system call for the person: a function set beforehand is asked first, and
 * strerror steps in when none is set or it gives no text.
 */
#include "base/Errors.h"
#include <cstring>
#include <utility>

namespace {

TSystemErrorTexts &Texts() {
  static TSystemErrorTexts texts;
  return texts;
}

} // namespace

void SetSystemErrorTexts(TSystemErrorTexts texts) { Texts() = std::move(texts); }

std::string SystemErrorText(int systemError) {
  const std::string text = Texts() ? Texts()(systemError) : "";
  return text.empty() ? std::strerror(systemError) : text;
}

EFileError::EFileError(const std::string &path, int systemError)
    : ETovarelle(path + ": " + SystemErrorText(systemError)), path_(path), systemError_(systemError) {}
