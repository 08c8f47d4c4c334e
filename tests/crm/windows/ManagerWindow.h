// The contact manager with two sent campaigns in its store, and a way to use it like a person.
#pragma once
#include "crm/SentCampaign.h"
#include "crm/windows/ContactsGrid.h"
#include "crm/windows/MainCRM.h"
#include "support/Person.h"
#include "support/WaitUntil.h"
#include "support/WindowWorkspace.h"
#include <QAction>

/// Anna opened "Spring", Bob clicked in it; Zoë was only in "<img src=x>".
inline void FillStore(const TWindowWorkspace &windows) {
  const std::string &folder = windows.workspace.Folders.Crm;
  ForcePath(folder);
  DeleteFile(folder + TCRM::FileName); // all tests of a run have the same documents
  TStore store(folder + TCRM::FileName);
  const int64_t customers = store.Groups.AddNewGroup(-1, "Customers"),
                good = store.Groups.AddNewGroup(customers, "<b>Good");
  TSentCampaign spring(windows.workspace.Folders.Campaigns + "Spring/",
                       "anna@x.example\tMüller\tMme\r\nbob@x.example\tMartin\tM\r\n",
                       {{"anna@x.example", "202607011030", -1}, {"bob@x.example", "202607011030", -1}});
  spring.ImportInto(store.Crm, {good});
  TSentCampaign other(windows.workspace.Folders.Campaigns + "<img src=x>/", "zoe@x.example\tDupont\t\r\n");
  other.Document.Preferences.CampaignId = "07D90A0E0C1F";
  other.ImportInto(store.Crm);
  store.Crm.Database().Execute("UPDATE CONTACT SET Ville = 'Strasbourg', CP = '67000' WHERE IDCo < 2");
}

inline void Trigger(QWidget &window, const char *name) {
  const auto action = window.findChild<QAction *>(name);
  ASSERT_NE(action, nullptr) << name;
  EXPECT_TRUE(action->isEnabled()) << name;
  action->trigger();
  QTest::qWait(20); // commands are posted
}
