#include "exchange/ObjectNames.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "message/PictureFormats.h"
#include "shared/Charsets.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

constexpr size_t LongestName = 120; // bytes; some systems count more for a letter

std::string PlainName(const std::string &address) {
  const auto path = PathOfReference(address);
  std::string name = path ? FileNameOf(*path) : HTTPDecode(UrlToFilename(address), true);
  name = TrimCtrlChars(GetFileName(name));
  for (char &c : name)
    if (c == '%' || c == '#' || c == '\'') c = '_'; // read in other ways by some programs
  name = Trim(name);
  if (name.starts_with('.')) name[0] = '_';
  return name;
}

std::string ExtensionOfPicture(const std::string &file) {
  return FileExists(file) ? PictureExtension(ReadFile(file)) : "";
}

} // namespace

std::string TObjectNames::NameOf(const std::string &address, const std::string &file) {
  std::string &name = names_[address];
  if (!name.empty()) return name;
  std::string stem = PlainName(address), end;
  const size_t dot = stem.rfind('.');
  if (dot != std::string::npos && stem.size() - dot <= 8) end = stem.substr(dot), stem.resize(dot);
  else if (const std::string extension = ExtensionOfPicture(file); !extension.empty()) end = "." + extension;
  while (stem.size() > LongestName || (!stem.empty() && !IsValidUtf8(stem))) stem.pop_back();
  if (stem.empty()) stem = "_";
  name = stem + end;
  for (int number = 2; !taken_.insert(LowerText(name)).second; ++number)
    name = stem + "-" + std::to_string(number) + end;
  return name;
}
