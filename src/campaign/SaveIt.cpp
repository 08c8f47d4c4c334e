/*
 * Writes or copies a single file and, when that throws, asks the person and begins again until it
 * succeeds or the person gives up. SaveIt and CopyIt hand their work to WriteUntilDone as a
 * callback.
 */
#include "campaign/SaveIt.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Acts.h"
#include "shared/FileTrees.h"
#include "shared/Loc.h"
#include "shared/Strings.h"

namespace {

bool WriteUntilDone(const std::string &path, TAsk &ask, const std::function<void()> &write) {
  for (;;) {
    try {
      // Within the loop, so a folder that can't be made is asked about too, and each new attempt
      // makes it again.
      ForcePath(FolderOf(path));
      write();
      return true;
    } catch (const ETovarelle &error) {
      if (!AskToWriteAgain(ask, path, error)) return false;
    }
  }
}

} // namespace

bool AskToWriteAgain(TAsk &ask, const std::string &path, const ETovarelle &error) {
  const auto fileError = dynamic_cast<const EFileError *>(&error); // its path may be that of a file beside
  const std::string reason = fileError ? SystemErrorText(fileError->SystemError()) : error.what();
  // Without the slashes at the end a folder has a name as well: "a/b/" is shown as "b".
  const std::string file = FileNameOf(path.substr(0, path.find_last_not_of('/') + 1));
  return AskAct(ask, {.text = LocFormat("qsWriteToDiskError", "-> " + file + "|" + reason),
                      .caption = Loc("qsDialogCaptionAttention"),
                      .picture = Picture::Error,
                      .acts = {"qsRetry"}})
      .has_value();
}

bool SaveIt(const std::string &path, std::string_view content, TAsk &ask) {
  return WriteUntilDone(path, ask, [&] { WriteFile(path, content); });
}

bool CopyIt(const std::string &source, const std::string &target, TAsk &ask) {
  if (EqualNoCase(source, target)) return false;
  return WriteUntilDone(target, ask, [&] { CopyFile(source, target); });
}
