/*
 * Loads the keyword databases a program starts with: one from bytes built into it, one from the
 * first of two places that has a file. Each load is tried by itself, so a failure becomes a line
 * in Problems and a null pointer, and the other database still gets its turn.
 */
#include "engine/scoring/words/KeywordDictionaries.h"
#include "base/Errors.h"
#include "base/Files.h"
#include <dlfcn.h>
#include <filesystem>
#include <optional>

namespace {

constexpr std::string_view KeywordFileName = "Lumasieve.kwo";

/// Gives what `load` makes, or nothing and a line for the log.
template <class TLoad>
TKeywordBase::TPointer TryLoad(const std::string &name, std::vector<std::string> &problems, TLoad load) {
  try {
    return load();
  } catch (const EFileError &error) {
    problems.push_back(name + ": " + error.what());
  } catch (const EKeywordBase &error) {
    problems.push_back(name + ": " + error.what());
  }
  return nullptr;
}

} // namespace

std::string ModuleFolder() {
  Dl_info module;
  // Asks the dynamic linker which module holds this very function, so inside a shared library the
  // answer is the library's folder, not the program's.
  if (!dladdr(reinterpret_cast<const void *>(&ModuleFolder), &module) || !module.dli_fname) return {};
  std::error_code ignored;
  return std::filesystem::absolute(module.dli_fname, ignored).parent_path().string() + "/";
}

TKeywordDictionaries LoadKeywordDictionaries(TBlock embedded, const std::string &firstPlace,
                                             const std::string &folder) {
  TKeywordDictionaries result;
  if (!IsEmptyBlock(embedded))
    result.Embedded = TryLoad("Built-in keywords", result.Problems, [&] { return TKeywordBase::FromBlock(embedded); });
  for (const std::string &path : {firstPlace, folder + std::string(KeywordFileName)}) {
    if (path.empty()) continue;
    // Tells a missing file from a bad one, as both leave File null. Only a missing one leads on to
    // the next place.
    bool exists = true;
    result.File = TryLoad(path, result.Problems, [&]() -> TKeywordBase::TPointer {
      std::optional<std::string> bytes = ReadFileIfExists(path);
      exists = bytes.has_value();
      return exists ? TKeywordBase::FromBytes(std::move(*bytes)) : nullptr;
    });
    if (!exists) continue;
    result.KeywordFilePath = path;
    if (result.File)
      for (const std::string &line : result.File->LeftOut()) result.Problems.push_back(path + ": left out: " + line);
    break;
  }
  return result;
}
