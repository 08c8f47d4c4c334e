// INI files, stored paths and references of other people's campaigns.
#include "base/Paths.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string_view text(reinterpret_cast<const char *>(data), size);
  TIni ini(text);
  const TIni again(ini.Text());
  if (again.Sections() != ini.Sections() || again.Text() != ini.Text()) std::abort();
  ini.WriteString("new", "key", text);
  const size_t sections = ini.Sections().size();
  const std::string value = *ini.Find("new", "key");
  if (TIni(ini.Text()).Sections().size() != sections || TIni(ini.Text()).Find("new", "key") != value) std::abort();

  if (PathOfReference(text).has_value() != (KindOfReference(text) == ReferenceKind::LocalFile)) std::abort();
  if (PathOfReference(FileUrl("/" + std::string(text))).value_or("").find('\\') != std::string::npos) std::abort();
  ResolveStoredPath(text, "/nowhere/Campaign/");
  if (IsInside(MakeFilename(text, "/a/b/"), "/a/b/") && MakeFilename(text, "/a/b/").find("/../") != std::string::npos)
    std::abort();
  return 0;
}
