#include "sending/UsedServers.h"
#include "base/Errors.h"
#include "session/Session.h"
#include "shared/Charsets.h"
#include "shared/Logs.h"
#include "shared/OptionsFile.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

namespace {

constexpr const char *section = "MailServers";

std::string ServerOf(const TCampaignPreferences &preferences) { return LowerText(TrimView(preferences.Smtp.Server)); }

} // namespace

void NoteUsedServer(const TSession &session) {
  const std::string server = ServerOf(session.Campaign.Preferences), &ownData = session.Folders.ApplicationData();
  try {
    TOptionsFile(ownData).Change([&](TIni &options) { options.WriteBool(section, UrlStr(server), true); });
  } catch (const EFileError &error) { // the message leaves all the same
    DebugHandleException(error, ownData);
  }
}

bool HasStrangeServer(const TSession &session) {
  const std::string server = ServerOf(session.Campaign.Preferences);
  return !server.empty() && server != LowerText(TrimView(session.Program.Smtp.Server)) &&
         server == ServerOf(session.Campaign.Stored().Preferences) && // else it was entered here
         !TOptionsFile(session.Folders.ApplicationData()).ReadIfPossible().ReadBool(section, UrlStr(server));
}
