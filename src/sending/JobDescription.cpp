/*
 * Builds the text line by line from the campaign's preferences and content. Nothing is written to
 * disk here; the caller gets the whole text.
 */
#include "sending/JobDescription.h"
#include "base/Paths.h"
#include "session/Session.h"
#include "shared/Version.h"
#include <algorithm>
#include <iterator>

std::string CalcRoutingInfoStream(const TSession &session, bool isTest, TDateTime scheduled) {
  // UnsubscribeKind is the index, so the order must stay as it is.
  constexpr const char *Unsubscribe[] = {"0-User", "1-Tovarelle-Simple", "2-Tovarelle-Confirm", "3-None"};
  const TCampaignPreferences &preferences = session.Campaign.Preferences;
  const TMessageContent &content = session.Campaign.Content;
  std::string text;
  const auto line = [&text](const std::string &written) { text += written + "\r\n"; };
  line("[General]");
  if (content.TrackingActive) {
    const int kind = preferences.Tracking.UnsubscribeKind;
    const bool isKnown = kind >= 0 && kind < static_cast<int>(std::size(Unsubscribe));
    line("Trk=Yes");
    line("USB=" + (isKnown ? std::string(Unsubscribe[kind]) : std::to_string(kind) + "-???"));
    line("TrkID=" + preferences.Tracking.Id);
    const TTrackedLink *link = content.Links.IsLinkForUSB();
    if (isKnown) line("USBID=" + (link ? std::to_string(link->LinkId) : ""));
  } else {
    line("Trk=No");
  }
  const bool isSplit = preferences.MaxCount != 0;
  // A test outweighs the split: with MaxCount 500 a test gives "Split=NO-Test", a real send
  // "Split=Yes-Send-500".
  line(isTest ? "Split=NO-Test" : isSplit ? "Split=Yes-Send-" + std::to_string(preferences.MaxCount) : "Split=NO-Send");
  line("SendScheduled=" + (scheduled ? InterfaceDateTime(scheduled) : "No"));
  line(preferences.Routing.Authenticated ? "KDWAuthenticated=Yes" : "KDWAuthenticated=NO");
  line("CmpName=" + LastFolder(session.Campaign.Folder));
  line("TovarelleVersion=" + ProductVersion() + "." + std::to_string(ProgramVersion.Build));
  return text;
}
