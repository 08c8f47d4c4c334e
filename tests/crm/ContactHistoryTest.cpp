/*
 * Checks undo and redo of changes to the contact database, using a real file filled from one sent
 * campaign. Once KeepHistory has attached the history to the store, it records what the contact
 * list, the groups, the imports and Change do there. The tests compare dumps of whole tables or
 * single values before and after a step. The history has to be attached again after the database
 * is closed and reopened, and the tests use the gap to import results that are not to become a
 * step.
 */
#include "crm/ContactHistory.h"
#include "base/Errors.h"
#include "crm/CampaignViews.h"
#include "crm/ContactList.h"
#include "crm/Contacts.h"
#include "crm/SentCampaign.h"
#include "shared/Loc.h"
#include <gtest/gtest.h>

namespace {

/// Anna opened the message and is in two groups, Bob clicked.
class ContactHistory : public testing::Test {
protected:
  // The import runs before KeepHistory, so it is no step; otherwise CanUndo would still be true
  // after a test has undone all its own acts.
  ContactHistory() {
    spring.ImportInto(store.Crm, {store.Groups.AddNewGroup(-1, "Customers"), store.Groups.AddNewGroup(0, "Good")});
    EXPECT_TRUE(store.Crm.KeepHistory(history));
    EXPECT_TRUE(list.Load());
  }
  /// All that the store knows, but for the numbers that it never gives again.
  std::vector<std::string> All() {
    std::vector<std::string> all;
    for (const char *table : {"CONTACT", "GROUPE", "CONGROU", "CAMPAGNE", "CAMPAGNEASS", "LIEN", "SAVOIR", "ANCIENNE",
                              "FUSEAU", "ACTIVITE"}) {
      // SQLite writes the column list itself: for columns A and B this gives quote(A)||quote(B),
      // so a row becomes one text. Without quote a single NULL would turn the whole row into NULL,
      // and the number 1 would look like the text '1'.
      const std::string columns = store.Value("SELECT group_concat('quote(' || name || ')', '||') FROM "
                                              "pragma_table_info('" +
                                              std::string(table) + "')");
      // Sorting makes the dump independent of where a row is stored, which may change when an undo
      // inserts it again.
      for (const std::string &row : store.Rows("SELECT " + columns + " FROM " + table + " ORDER BY 1"))
        all.push_back(table + (" " + row));
    }
    return all;
  }
  std::string Set(int64_t id, ContactField field, const char *text) { return list.Set(list.RowOf(id), field, text); }

  // The folder comes first because the store and the campaign build their paths from it. Members
  // are destroyed in reverse, so the store is gone before the folder.
  const TTemporaryFolder folder;
  TStore store{folder / "CRM.db"};
  // The byte FC is ü in Latin-1 and not valid UTF-8, and O'Hara carries a quote that would end a
  // carelessly built SQL text.
  TSentCampaign spring{folder / "Spring/",
                       "anna@x.example\tM\xFCller\tMme\r\nbob@x.example\tO'Hara\tM\r\n",
                       {{"anna@x.example", "202607011030", -1}, {"bob@x.example", "202607011031", -1}}};
  TContactHistory history;
  TContactList list{store.Crm, store.Groups};
};

TEST_F(ContactHistory, WhateverPeopleDoComesBackAsItWas) {
  // Each act works on what the ones before it left, so their order matters. Rows are looked up
  // inside the acts, when they run, and not beforehand.
  const std::function<void()> acts[] = {
      [&] { EXPECT_EQ(Set(0, ContactField::LastName, "Łódź '%s' \xC3\xA9"), ""); },
      [&] { EXPECT_EQ(Set(1, ContactField::Email, "robert@x.example"), ""); },
      [&] { EXPECT_TRUE(list.Insert(-1, list.RowOf(0))); },
      [&] {
        EXPECT_TRUE(list.SetGroups({list.RowOf(0), list.RowOf(1)}, {0}, GroupMode::Replace));
      },
      [&] { EXPECT_TRUE(store.Groups.RenameGroup(0, "Friends")); },
      [&] { EXPECT_GE(store.Groups.AddNewGroup(0, "New"), 0); },
      [&] {
        EXPECT_TRUE(TCrmContacts(store.Crm).Join({{{0, 1}, "anna@x.example"}}));
      },
      [&] { EXPECT_TRUE(store.Groups.DeleteAllGroupChildFromIDGr(0, false)); },
      [&] { EXPECT_TRUE(list.Delete({list.RowOf(0)})); },
      [&] {
        spring.SetPeople("bob@x.example\tHill\tM\r\ncarl@x.example\tBerg\tM\r\n");
        EXPECT_EQ(spring.ImportInto(store.Crm).Added, 1);
      }};
  // states[i] is the dump before acts[i], and states[i + 1] the one after it, so there is one
  // state more than there are acts.
  std::vector<std::vector<std::string>> states{All()};
  for (const auto &act : acts) {
    act();
    states.push_back(All());
    // An act that changed nothing would make the check of its undo worthless.
    EXPECT_NE(states.back(), states[states.size() - 2]);
  }
  // The second round shows that steps which were redone can be undone once more.
  for (int time = 0; time < 2; ++time) {
    // With ten acts, i runs from 9 down to 0; testing before the decrement keeps the unsigned
    // index from wrapping below zero.
    for (size_t i = std::size(acts); i-- > 0;) {
      ASSERT_TRUE(history.Undo(store.Crm)) << i << store.Crm.LastError();
      EXPECT_EQ(All(), states[i]) << i;
    }
    EXPECT_FALSE(history.CanUndo());
    for (size_t i = 1; i < states.size(); ++i) {
      ASSERT_TRUE(history.Redo(store.Crm)) << i << store.Crm.LastError();
      EXPECT_EQ(All(), states[i]) << i;
    }
    EXPECT_FALSE(history.CanRedo());
  }
}

TEST_F(ContactHistory, WhatOthersHaveChangedSinceStays) {
  // A step comes back only if what it touched is still as it left it. After "Typo" a new Ville
  // does no harm, but a Nom that is now "Berg" refuses the undo. The cases share one database, so
  // a later one starts from what the earlier ones left.
  const struct {
    const char *what;
    std::function<void()> act;
    const char *others;
    bool comesBack;
  } cases[] = {
      {"another field", [&] { Set(0, ContactField::LastName, "Typo"); }, "UPDATE CONTACT SET Ville = 'Ulm'", true},
      {"the same field", [&] { Set(0, ContactField::LastName, "Typo"); }, "UPDATE CONTACT SET Nom = 'Berg'", false},
      {"the address is somebody else's", [&] { Set(0, ContactField::Email, "typo@x.example"); },
       "INSERT INTO CONTACT(IDCo, Email, IDGr) VALUES(76, 'anna@x.example', 0)", false},
      {"who was deleted is there again", [&] { list.Delete({list.RowOf(1)}); },
       "INSERT INTO CONTACT(IDCo, Email, IDGr) VALUES(77, 'bob@x.example', 0)", false},
      {"the new one was written to", [&] { list.Insert(-1); },
       "INSERT INTO CAMPAGNEASS SELECT MAX(IDCo), 0 FROM CONTACT", false},
      {"somebody is in the new group", [&] { store.Groups.AddNewGroup(-1, "New"); },
       "UPDATE CONTACT SET IDGr = (SELECT MAX(IDGr) FROM GROUPE) WHERE IDCo = 0", false}};
  for (const auto &[what, act, others, comesBack] : cases) {
    SCOPED_TRACE(what);
    act();
    ASSERT_TRUE(history.CanUndo());
    // This second connection to the same file goes past the store, so the history does not learn
    // of the change. The dump is taken afterwards and therefore shows only what the undo does.
    TDatabase(folder / "CRM.db").Execute(others);
    const std::vector<std::string> before = All();
    EXPECT_EQ(history.Undo(store.Crm).has_value(), comesBack);
    EXPECT_EQ(All() != before, comesBack);
    EXPECT_EQ(store.Crm.LastError() == Loc("qsCRMChangedSince"), !comesBack);
    EXPECT_FALSE(history.CanUndo()) << "it is given up";
    // The list still has the rows from before the undo and the foreign change, and the next act
    // looks its rows up there.
    list.Load();
  }
}

TEST_F(ContactHistory, OnlyWhatWasStoredIsAStepAndALargeChangeEndsIt) {
  const auto rename = [&] { store.Crm.Database().Execute("UPDATE CONTACT SET Nom = Nom || '!'"); };
  // The rename happens before the exception, so a failed Change has something to roll back.
  const auto fail = [&] {
    rename();
    throw ETovarelle("no room");
  };
  for (const int64_t contacts : {int64_t{1}, TCRM::Few + 1}) EXPECT_FALSE(store.Crm.Change(fail, contacts));
  EXPECT_FALSE(history.CanUndo());
  EXPECT_TRUE(store.Crm.Change(rename));
  EXPECT_TRUE(history.CanUndo());
  // The number is what the caller announces, not what is counted. One more than Few ends the
  // history, and the step stored before goes with it.
  EXPECT_TRUE(store.Crm.Change(rename, TCRM::Few + 1));
  EXPECT_FALSE(history.CanUndo());
  EXPECT_TRUE(history.HasJustEnded());
  EXPECT_TRUE(store.Crm.Change(rename));
  EXPECT_TRUE(history.Undo(store.Crm)) << "it begins anew";
  // The two failed changes leave nothing. Three renames succeed, giving "O'Hara!!!", and the undo
  // takes back the last.
  EXPECT_EQ(store.Value("SELECT Nom FROM CONTACT WHERE IDCo = 1"), "O'Hara!!");
}

/// Anna and Bob are joined, and Anna is deleted. Then the window is opened again, and there are more results.
TEST_F(ContactHistory, NewResultsKeepNobodyFromTakingBack) {
  TCampaignViews views(store.Crm);
  const auto bring = [&] { ASSERT_TRUE(ImportHits(store.Crm, spring.Document, {}, {})) << store.Crm.LastError(); };
  for (const bool joins : {true, false}) {
    if (joins) ASSERT_TRUE(TCrmContacts(store.Crm).Join({{{0, 1}, "anna@x.example"}}));
    else ASSERT_TRUE(list.Delete({list.RowOf(0)}));
    // Reopening leaves the history detached, so the import below is not recorded and the later
    // Undo meets the join or the deletion.
    store.Crm.CloseDatabase();
    ASSERT_TRUE(store.Crm.OpenDatabase(folder / "CRM.db"));
    // The last time differs between the rounds, so the second import also finds a document that
    // has changed.
    spring.SetHits({{"anna@x.example", "202607011030", -1},
                    {"bob@x.example", "202607011031", -1},
                    {"bob@x.example", joins ? "202607011032" : "202607011033", -1}});
    bring();
    EXPECT_EQ(views.LinksOf(0, true)[0].Hits, 3);
    ASSERT_TRUE(store.Crm.KeepHistory(history));
    EXPECT_TRUE(history.Undo(store.Crm)) << store.Crm.LastError();
    EXPECT_EQ(store.Value("SELECT COUNT(*) FROM RELEVE"), "0") << "they are read again";
    store.Crm.CloseDatabase();
    ASSERT_TRUE(store.Crm.OpenDatabase(folder / "CRM.db"));
    bring();
    EXPECT_EQ(views.HitsOf(0, 0).size(), 1u);
    EXPECT_EQ(views.HitsOf(1, 0).size(), 2u);
    EXPECT_EQ(views.LinksOf(0, true)[0].Hits, 3);
    ASSERT_TRUE(store.Crm.KeepHistory(history));
    // The undo brought people back behind the list's back, and the next round needs Anna's row.
    ASSERT_TRUE(list.Load());
  }
}

/// Carl came with the second import, and his opening with him.
TEST_F(ContactHistory, ResultsThatCameWithNewPeopleAreReadAgainAfterUndo) {
  // Anna and Bob are unchanged, so the import adds only Carl and his opening. One undo removes
  // both, taking ACTIVITE from three rows back to two.
  spring.SetPeople("anna@x.example\tM\xFCller\tMme\r\nbob@x.example\tO'Hara\tM\r\ncarl@x.example\tBerg\tM\r\n");
  spring.SetHits({{"anna@x.example", "202607011030", -1},
                  {"bob@x.example", "202607011031", -1},
                  {"carl@x.example", "202607011032", -1}});
  spring.ImportInto(store.Crm);
  ASSERT_TRUE(history.Undo(store.Crm)) << store.Crm.LastError();
  EXPECT_EQ(store.Value("SELECT COUNT(*) FROM ACTIVITE"), "2");
  EXPECT_EQ(store.Value("SELECT COUNT(*) FROM RELEVE"), "0");
}

} // namespace
