#include "campaign/ForeignFiles.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "message/HtmlTokens.h"
#include "message/PictureFormats.h"
#include "shared/Loc.h"
#include "shared/OwnFiles.h"
#include "shared/Strings.h"

namespace {

bool IsShownByMessages(const std::string &file) {
  const std::string kind = ExtensionOf(file);
  if (IsOneOf(kind, {"css", "wav", "mid", "midi", "mp3", "ogg", "ttf", "otf", "woff", "woff2"})) return true;
  return IsOneOf(kind, {"png", "jpg", "jpeg", "jpe", "jfif", "gif", "bmp", "webp", "svg", "ico"}) &&
         IsPictureContent(ReadFile(file));
}

} // namespace

std::string ForeignFile(const std::string &chosenFolder, const std::string &path, CampaignPart part) {
  const std::string file = FileInside(chosenFolder, path);
  return !file.empty() && (part != CampaignPart::Included || IsShownByMessages(file)) ? file : "";
}

void TellLeftOut(TAsk &ask, const std::vector<std::string> &files, const char *text) {
  constexpr size_t shown = 10;
  if (files.empty()) return;
  std::string names;
  for (size_t i = 0; i < std::min(shown, files.size()); ++i) names += (i ? ", " : "") + FileNameOf(files[i]);
  ask.Tell(LocFormat(text, files.size() > shown ? names + ", ..." : names));
}
