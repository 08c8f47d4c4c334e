/*
 * Triggers the entries of the tracking menu as a user would and checks what they change in the
 * campaign, in its preferences and in the program's settings. The steps build on one another:
 * tracking is switched off and on again before the opening, the kind and the theme are tried.
 */
#include "editor/windows/TrackingMenu.h"
#include "support/TestSession.h"
#include <QSignalSpy>
#include <gtest/gtest.h>

TEST(TrackingMenu, SaysAndChangesHowTheCampaignIsFollowed) {
  TTestSession session;
  TCampaignDocument document;
  document.Folder = session.Disk / "campaign/";
  document.SaveNew();
  session.Campaign.Open(std::move(document), false);
  // Set beforehand so that its return to false, checked after tracking is back on, can be seen.
  session.Program.NoMoreTrackingAsk = true;
  TTrackingMenu menu(session);
  QSignalSpy wanted(&menu, &TTrackingMenu::PropertiesWanted);
  // Announcing the menu before each lookup lets it renew its entries, as when a user opens it.
  const auto item = [&](const char *name) {
    emit menu.aboutToShow();
    return menu.findChild<QAction *>(name);
  };
  const auto choices = [&](const char *name) {
    emit menu.aboutToShow();
    return menu.findChild<QMenu *>(name);
  };
  const TCampaign &campaign = session.Campaign;

  item("TBXTrackCampaign")->trigger();
  EXPECT_FALSE(campaign.Content.TrackingActive);
  EXPECT_TRUE(campaign.IsDirty());
  EXPECT_FALSE(item("TBXTackOpenning")->isEnabled());
  EXPECT_FALSE(choices("TBXUSBKind")->menuAction()->isEnabled());
  item("TBXTrackCampaign")->trigger();
  EXPECT_TRUE(campaign.Content.TrackingActive);
  EXPECT_FALSE(session.Program.NoMoreTrackingAsk);

  item("TBXTackOpenning")->trigger();
  EXPECT_FALSE(campaign.Content.Links.FindId(TTrackedLinks::OpeningId)->Tracked);
  EXPECT_FALSE(choices("TBXUSBTheme")->menuAction()->isEnabled()) << "people use their own link";
  // The place in the submenu is the stored value: entry 2 gives kind 2, and entry 22 below gives
  // theme 22.
  choices("TBXUSBKind")->actions().at(2)->trigger();
  EXPECT_TRUE(choices("TBXUSBKind")->actions().at(2)->isChecked());
  EXPECT_TRUE(choices("TBXUSBTheme")->menuAction()->isEnabled());
  choices("TBXUSBTheme")->actions().at(22)->trigger();
  EXPECT_EQ(campaign.Preferences.Tracking.UnsubscribeKind, 2);
  EXPECT_EQ(campaign.Preferences.Tracking.UnsubscribeTheme, 22);
  // One signal for each of the five triggers above, and none for merely showing the menu.
  EXPECT_EQ(wanted.count(), 5);
}
