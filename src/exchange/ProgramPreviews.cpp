#include "exchange/ProgramPreviews.h"
#include "base/Files.h"
#include "exchange/PersonalMessage.h"
#include "sending/GivenMessage.h"
#include "session/Session.h"
#include "shared/Loc.h"
#include "shared/Programs.h"

namespace {

constexpr const char *WebArchiveType = "application/x-mimearchive"; // as the desktop calls ".mhtml"

void Open(const std::string &file, TAsk &ask) {
  if (!BrowseUrl(file)) ask.Tell(LocFormat("qsNoProgramForPreview", file), Picture::Stopped);
}

/// A page or mail that would tell strangers of him is shown with empty fields.
TRow Shown(const TSession &session, const TRow &reader, bool html) {
  return html && TellsWhoReads(session, reader) ? TRow() : reader;
}

} // namespace

void TProgramPreviews::InBrowser(const TRow &row, bool html) const {
  const std::string &folder = session_.Folders.ApplicationData();
  emit session_.Campaign.FlushEdits();
  const TPersonalMessage message(session_, Shown(session_, row, html));
  if (!html || !FindDesktopProgram(WebArchiveType))
    return Open(message.SavePage(folder, "preview", html), session_.Ask);
  WriteFile(folder + "preview.mhtml", message.WebArchive());
  Open(folder + "preview.mhtml", session_.Ask);
}

void TProgramPreviews::InMailProgram(const TRow &row, bool html) const {
  const std::string file = session_.Folders.ApplicationData() + "preview.eml";
  emit session_.Campaign.FlushEdits();
  WriteFile(file, TPersonalMessage(session_, Shown(session_, row, html)).Mail(html));
  Open(file, session_.Ask);
}

void TProgramPreviews::Source(const TRow &row, bool html) const {
  const std::string file = session_.Folders.ApplicationData() + "preview.txt";
  WriteFile(file, TPersonalMessage(session_, row).Source(html));
  Open(file, session_.Ask);
}
