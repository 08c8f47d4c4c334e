/*
 * Reads and changes how the open campaign is followed, without keeping a state of its own: each
 * call goes to the session's campaign. Whether it is tracked and whether openings count belong to
 * the message content, while the kind and theme of the unsubscribe page are numbers in the
 * campaign's preferences. Those numbers are also the positions in the lists of names.
 */
#include "session/TrackingSettings.h"
#include "message/LinkPlaces.h"
#include "session/Session.h"
#include "shared/Loc.h"

namespace {

// Campaigns store the position in this list, so a new theme belongs at the end; moving an entry
// would change the theme of campaigns that exist.
constexpr const char *ThemeKeys[] = {
    "qsUSBThm_Orange",    "qsUSBThm_LightBlue",     "qsUSBThm_Turquoise",    "qsUSBThm_Red",
    "qsUSBThm_Gray",      "qsUSBThm_Green",         "qsUSBThm_Mailer",       "qsUSBThm_GreenBox",
    "qsUSBThm_BlueCity",  "qsUSBThm_Puzzle",        "qsUSBThm_Astro",        "qsUSBThm_Speed",
    "qsUSBThm_Christmas", "qsUSBThm_NoMail",        "qsUSBThm_WindowsPopup", "qsUSBThm_RainingMails",
    "qsUSBThm_Autumn",    "qsUSBThm_RedMail",       "qsUSBThm_GreyMail",     "qsUSBThm_MailDestructor",
    "qsUSBThm_Desktop",   "qsUSBThm_StopMailsGrey", "qsUSBThm_StopMailsBlue"};
constexpr const char *KindKeys[] = {"qsDirect", "qsDirectConfirm", "qsIndirectValidConfirm", "qsNoUSB"};

template <size_t count> std::vector<std::string> TextsOf(const char *const (&keys)[count]) {
  std::vector<std::string> texts;
  for (const char *key : keys) texts.push_back(Loc(key));
  return texts;
}

} // namespace

std::vector<std::string> TTrackingSettings::Kinds() { return TextsOf(KindKeys); }
std::vector<std::string> TTrackingSettings::Themes() { return TextsOf(ThemeKeys); }

bool TTrackingSettings::IsTracked() const { return session_.Campaign.Content.TrackingActive; }

void TTrackingSettings::SetTrackingState(bool on) {
  // With nothing to change, IsOffForNow and the question about tracking stay as they are, too.
  if (on == IsTracked()) return;
  session_.Campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.IsOffForNow = false; });
  session_.Campaign.Content.Change([on](TMessageRecords &message) { message.TrackingActive = on; });
  if (!on) return;
  session_.Program.NoMoreTrackingAsk = false;
  // With a page of their own, people keep their mail links; for the other kinds these become the
  // placeholder below.
  if (Kind() == UnsubscribeKind::Own) return;
  // A list of its own, so that replacing links in the campaign doesn't disturb the loop.
  const std::vector<std::string> links = session_.Campaign.Content.ContentLinks();
  for (const std::string &link : links) // else there would be a mail beside the page by which people unsubscribe
    if (IsMailToUnsubscribe(link)) session_.Campaign.ReplaceEverywhere(link, UnsubscribePlaceholder);
}

bool TTrackingSettings::IsOpeningTracked() const { return session_.Campaign.Content.OpenTracking; }
void TTrackingSettings::SetOpenTracking(bool on) { session_.Campaign.Content.SetOpenTracking(on); }

// The stored number is cast unchecked; one that names no kind simply fails the comparisons made
// with it.
UnsubscribeKind TTrackingSettings::Kind() const {
  return static_cast<UnsubscribeKind>(session_.Campaign.Preferences.Tracking.UnsubscribeKind);
}

void TTrackingSettings::SetTrackingUSBKind(UnsubscribeKind kind) {
  session_.Campaign.ChangePreferences(
      [kind](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeKind = static_cast<int>(kind); });
}

bool TTrackingSettings::HasServicePage() const {
  return IsTracked() && (Kind() == UnsubscribeKind::Service || Kind() == UnsubscribeKind::ServiceConfirmed);
}

// There are 23 themes, so 0 to 22 pass, while -1 or 23 gives 0. The stored number isn't corrected
// by reading it.
int TTrackingSettings::Theme() const {
  const int theme = session_.Campaign.Preferences.Tracking.UnsubscribeTheme;
  return theme >= 0 && theme < static_cast<int>(std::size(ThemeKeys)) ? theme : 0;
}

void TTrackingSettings::SetTrackingUSBTheme(int theme) {
  if (theme < 0 || theme >= static_cast<int>(std::size(ThemeKeys))) theme = 0;
  session_.Campaign.ChangePreferences(
      [theme](TCampaignPreferences &settings) { settings.Tracking.UnsubscribeTheme = theme; });
}
