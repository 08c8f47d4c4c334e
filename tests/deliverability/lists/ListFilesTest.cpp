#include "base/Errors.h"
#include "base/Files.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/ListsElsewhere.h"
#include "deliverability/lists/LostEntries.h"
#include "deliverability/lists/Rowlists.h"
#include "deliverability/lists/UnsettledPeople.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class Lists : public testing::Test {
protected:
  Lists() {
    SetLanguage("us");
    LoadLanguage();
  }
  std::string Put(const std::string &name, const std::string &text) {
    WriteFile(folder / name, EncodeText(text, WindowsCodePage));
    return folder / name;
  }
  TTemporaryFolder folder;
};

TEST_F(Lists, AnAddressIsBlockedByItselfItsDomainOrItsEnding) {
  const auto emails =
      Put("Mine.dbe", "Email\r\nann@x.example\r\n ben@x.example \r\nzoé@x.example\r\nkai@grün.example\r\n"
                      "*@whole.example\r\n@chain.example\r\n@two.example, pat@mail.example\r\ntyped.example\r\n");
  const auto domains = Put("Mine.dbd", "Example.COM\r\n.ru\r\nmüller.example\r\n");
  WriteFile(folder / "Utf8.dbe", "Email\r\nzoé@y.example\r\n");
  const TRowlistsAnswer answer = ReadRowlists(folder.Path(), {emails, domains, folder / "Utf8.dbe"});
  EXPECT_EQ(answer.Error + answer.Missing, "");
  const struct {
    const char *address;
    bool blocked;
  } cases[] = {{"  ANN@x.Example\t", true},
               {"ben@x.example", true},
               {"zoe@x.example", true},
               {"zoe@y.example", true},
               {"eve@x.example", false},
               {"eve@example.com", true},
               {"eve@xn--mller-kva.example", true},
               {"kai@xn--grn-ioa.example", true},
               {"eve@Whole.example", true},
               {"eve@chain.example", true},
               {"eve@two.example", true},
               {"eve@typed.example", true},
               {"eve@mail.example", false},
               {"eve@sub.example.com", false},
               {"eve@sub.example.ru", true},
               {"example.com", true},
               {"ru", false},
               {"", false}};
  for (const auto &[address, blocked] : cases) EXPECT_EQ(answer.Lists->IsInBlackList(address), blocked) << address;
}

TEST_F(Lists, ACopyOfASyncToolCountsAsItsList) {
  const auto emails = Put("DefaultEmails.dbe", "Email\r\nann@x.example\r\n");
  Put("BlacklistBounces.dbb", "Email\tCID\tBounceCause\tBounceDate\r\n");
  const char *names[] = {"DefaultEmails (conflicted copy).dbe",
                         "DefaultEmails (Anna's conflicted copy 2026-12-28).dbe",
                         "DefaultEmails.sync-conflict-20261228-203000-ABCDEFG.dbe",
                         "DefaultEmails (Copie en conflit de Anna).dbe",
                         "DefaultEmails (in Konflikt stehende Kopie von Anna).dbe",
                         "BlacklistBounces (conflicted copy).dbb"};
  int number = 0;
  for (const char *name : names) Put(name, "Email\r\ncopy" + std::to_string(number++) + "@x.example\r\n");
  const auto own = Put("DefaultEmailsOfConflicts.dbe", "Email\r\nown@x.example\r\n");
  const TRowlistsAnswer answer = ReadRowlists(folder.Path(), {emails, folder / names[0]});
  EXPECT_EQ(answer.Error + answer.Missing, "");
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(answer.Lists->IsInBlackList("copy" + std::to_string(i) + "@x.example")) << i;
  EXPECT_TRUE(answer.Lists->IsInBounceList("copy5@x.example"));
  EXPECT_FALSE(answer.Lists->IsInBlackList("own@x.example"));
  EXPECT_THAT(ListsIn(folder.Path()), testing::UnorderedElementsAre(emails, own, folder / "BlacklistBounces.dbb"));
}

TEST_F(Lists, ABlacklistOfAnyFormBlocksAndWhatCantBeReadIsTold) {
  const auto twoColumns = Put("Two.dbe", "Nom\tEmail\r\nAnn\tann@x.example\r\n");
  const auto noAddressColumn = Put("Odd.dbd", "Pays\tMot\r\nexample.com\tx\r\n");
  const TRowlistsAnswer answer = ReadRowlists(folder.Path(), {twoColumns, noAddressColumn, folder / "Gone.dbe"});
  EXPECT_TRUE(answer.Lists->IsInBlackList("ann@x.example"));
  EXPECT_TRUE(answer.Lists->IsInBlackList("eve@example.com"));
  EXPECT_EQ(answer.Error, "");
  EXPECT_THAT(answer.Missing, HasSubstr("Gone"));
}

/// Lists of other programs and older installations.
TEST_F(Lists, WhoStandsInAListOfAnyKindIsBlockedAlsoAfterASave) {
  std::string thirty = "Nr;Nom;Adr. courriel", row = "1;Anne;ann@x.example";
  for (int column = 4; column <= 30; ++column) (thirty += ";C" + std::to_string(column), row += ";x");
  std::string utf16 = "\xFF\xFE";
  for (const char c : std::string("ann@x.example\r\nben@x.example\r\n")) (utf16 += c) += '\0';
  const struct {
    const char *name;
    std::string text;
    std::vector<std::string> blocked;
  } cases[] = {{"Plain.dbe", "ann@x.example\r\nben@x.example\r\n", {"ann@x.example", "ben@x.example"}},
               {"One.dbe", "ann@x.example", {"ann@x.example"}},
               {"Headed.dbe", "Adresses\nann@x.example\nben@x.example\n", {"ann@x.example", "ben@x.example"}},
               {"Utf16.dbe", utf16, {"ann@x.example", "ben@x.example"}},
               {"Thirty.dbe", thirty + "\r\n" + row + "\r\n", {"ann@x.example"}},
               {"Contacts.dbe",
                "\"Email Address\",\"First Name\"\n\"ann@x.example\",\"Анна\"\n\"ben@x.example\",\"\"\n",
                {"ann@x.example", "ben@x.example"}},
               {"Names.dbe",
                "Jean <jean@x.example>\nmailto:ann@x.example\nben@x,example\nc@x.example / d@x.example\n",
                {"jean@x.example", "ann@x.example", "ben@x.example", "c@x.example", "d@x.example"}},
               {"Spoilt.dbe", // as earlier versions saved a file without a header line
                "#TABDEF\t1\t9\t2\r\nChamp_1\tStr\t0\t0\t0\t25\t135\t\r\nEmail\tStr\t12\t0\t0\t25\t135\t\r\n#END\r\n"
                "ann@x.example\t\r\n\tben@x.example\r\n",
                {"ann@x.example", "ben@x.example"}},
               {"Domains.dbd",
                "otto@x.example\nwww.free.example\nhttps://shop.example/a?b\n.ru\n",
                {"eve@x.example", "eve@free.example", "eve@shop.example", "eve@a.ru"}}};
  for (const auto &[name, text, blocked] : cases) {
    const std::string path = folder / name;
    WriteFile(path, text);
    for (const bool isSaved : {false, true}) {
      const auto lists = ReadRowlists(folder.Path(), {path}).Lists;
      for (const std::string &address : blocked) EXPECT_TRUE(lists->IsInBlackList(address)) << name << address;
      EXPECT_FALSE(lists->IsInBlackList("eve@y.example"));
      if (!isSaved) AddToBlacklist(path, {KindOfList(path) == ListKind::Domains ? "new.example" : "new@x.example"});
      else EXPECT_TRUE(lists->IsInBlackList("new@x.example") || lists->IsInBlackList("eve@new.example")) << name;
    }
  }
}

TEST_F(Lists, AListThatCantBeReadIsNamedAndNeverWritten) {
  const std::string path = folder / "Locked.dbe";
  std::filesystem::create_symlink("/proc/self/mem", path); // exists, and reading it fails, for root too
  const TRowlistsAnswer answer = ReadRowlists(folder.Path(), {path});
  EXPECT_THAT(answer.Error, HasSubstr("Locked"));
  EXPECT_THROW(AddToBlacklist(path, {"a@x.example"}), ETovarelle);
}

TEST_F(Lists, BouncesAndComplaintsAnswerForThemselves) {
  Put(ListName::Bounces, "Email\tCID\tBounceCause\tBounceDate\r\na@x.example\t¤POP¤\t\t20240101\r\n"
                         "a@x.example\t07D8021D0B28\t550\t20240102\r\n");
  Put(ListName::Abuses, "Email\tAbuseCID\tAbuseType\tAbuseDate\r\nb@x.example\t\t\t20240101\r\n");
  const auto lists = ReadRowlists(folder.Path(), {}).Lists;
  EXPECT_TRUE(lists->IsInBounceList("A@x.example "));
  EXPECT_FALSE(lists->IsInBounceList("b@x.example"));
  EXPECT_TRUE(lists->IsInAbusesList("b@x.example"));
  EXPECT_FALSE(lists->IsInBlackList("a@x.example"));
}

TEST_F(Lists, WhatSeveralThreadsAddIsAllThere) {
  const std::string path = folder / "New.dbe";
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread)
    threads.emplace_back([&, thread] {
      for (int i = 0; i < 10; ++i) AddToBlacklist(path, {std::to_string(thread * 10 + i) + "@x.example"});
    });
  for (std::thread &thread : threads) thread.join();
  TDataList list;
  LoadList(list, path);
  EXPECT_EQ(list.GetCount(), 40);
  EXPECT_THAT(AddToBlacklist(path, {" 7@X.example ", "new@x.example", ""}), ElementsAre("new@x.example"));
}

TEST_F(Lists, WhatSeveralProgramsAddIsAllThere) {
  constexpr int programs = 2, entries = 50;
  const std::string path = folder / "New.dbe";
  for (int program = 0; program < programs; ++program) {
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child > 0) continue;
    try {
      for (int i = 0; i < entries; ++i) {
        const std::string who = std::to_string(program * entries + i) + "@x.example";
        AddToBlacklist(path, {who});
        ChangeUnsettled(folder.Path(), [&](TUnsettledPeople &people) {
          people.push_back({who, "New.dbe", TClaim::Doubtful});
        });
      }
    } catch (const ETovarelle &) {
      _exit(1);
    }
    _exit(0);
  }
  for (int status = 0; wait(&status) > 0;) EXPECT_EQ(status, 0);
  TDataList list;
  LoadList(list, path);
  EXPECT_EQ(list.GetCount(), programs * entries);
  EXPECT_EQ(LoadUnsettled(folder.Path()).size(), size_t{programs * entries});
}

/// Anybody can make an archive that names everybody.
TEST_F(Lists, ADismissedArchiveSilencesNoOther) {
  const std::set<std::string> keys{KeyOfPerson("ann@x.example")};
  const std::vector<std::string> lists{folder / ListName::DefaultEmails};
  const auto isAskedAbout = [&](const char *archive) {
    NoteTold(folder.Path(), keys, lists, "shop@x.example", archive);
    bool isAsked = false;
    SettleDoubts(folder.Path(), [&](const TUnsettledPerson &person) {
      isAsked |= person.Claim == TClaim::Told;
      return person.Claim == TClaim::Told ? std::optional(false) : std::nullopt;
    });
    return isAsked;
  };
  EXPECT_TRUE(isAskedAbout("Free design"));
  EXPECT_FALSE(isAskedAbout("Free design"));
  EXPECT_TRUE(isAskedAbout("Agency June"));
}

/// Anybody can send a mail from "*@x.example" that says "unsubscribe".
TEST_F(Lists, NobodySaysNoForAWholeDomain) {
  const std::string path = folder / ListName::DefaultEmails;
  for (const char *who :
       {"*@x.example", "@x.example", "a|*@x.example", "\"a *@x.example \"@y.example", "ann@y.example"})
    AddToBlacklist(path, {who});
  const auto lists = ReadRowlists(folder.Path(), {path}).Lists;
  EXPECT_FALSE(lists->IsInBlackList("bob@x.example") || lists->IsInBlackList("bob@y.example"));
  EXPECT_TRUE(lists->IsInBlackList("ann@y.example"));
}

TEST_F(Lists, WhoVanishesWithoutHavingBeenTakenOffIsLost) {
  const TTemporaryFolder own, colleague;
  for (const std::string name : {"Mine.dbe", "Mine.dbd", ListName::Abuses}) {
    SCOPED_TRACE(name);
    const std::string path = folder / name, beside = path + BesideLists::Removed;
    const auto lost = [&](const TTemporaryFolder &data) { return LostEntries(path, data / ""); };
    AddToBlacklist(path, {"a.example", "b.example", "c.example"});
    EXPECT_THAT(lost(own), IsEmpty());
    RemoveFromList(path, {"B.example"});
    const std::string older = ReadFile(path), olderBeside = ReadFile(beside);
    EXPECT_THAT(lost(own), IsEmpty()) << "taken off by a person";
    AddToBlacklist(path, {"b.example", "d.example"});
    EXPECT_THAT(lost(own), IsEmpty());
    WriteFile(path, older);
    WriteFile(beside, olderBeside);
    EXPECT_THAT(lost(own), ElementsAre("b.example", "d.example")) << "the whole folder is an older one";
    EXPECT_THAT(lost(own), ElementsAre("b.example", "d.example")) << "until somebody decides";
    EXPECT_THAT(lost(colleague), IsEmpty()) << "who has never seen them";
    AddToBlacklist(path, {"b.example"});
    KeepRemoved(path, {"d.example"});
    EXPECT_THAT(lost(own), IsEmpty());
  }
}

/// Somebody has changed the folder.
TEST_F(Lists, ARemovalFreesNobodyWhoHasSaidNoSince) {
  const TTemporaryFolder own;
  const std::string path = folder / ListName::DefaultEmails;
  const auto removal = [](const char *who, int64_t moment) {
    return std::string(who) + "\t" + std::to_string(moment) + "000000000\n";
  };
  AddToBlacklist(path, {"a@x.example", "b@x.example", "c@x.example"});
  EXPECT_THAT(LostEntries(path, own / ""), IsEmpty());
  KeepSaidNoTo(folder / "", "letter", {"b@x.example", "c@x.example"});
  const int64_t now = std::time(nullptr);
  WriteFile(path, "");
  WriteFile(path + BesideLists::Removed, removal("a@x.example", 4'070'908'800) + removal("b@x.example", now - 60) +
                                             removal("c@x.example", now + 60));
  for (int look = 0; look < 2; ++look)
    EXPECT_THAT(LostEntries(path, own / ""), ElementsAre("a@x.example", "b@x.example"));
  EXPECT_FALSE(TRemovals(path).IsFreedSince("a@x.example", now)) << "in the year 2099";
}

TEST_F(Lists, TheMarkersOfSourcesAreOneByteInTheFile) {
  const std::string path = folder / ListName::Bounces;
  ChangeList(path, [](TDataList &bounces) {
    bounces.AddLine("a@x.example\t" + std::string(ListSource::Pop) + "\t\t20240101");
    return true;
  });
  const std::string text = ReadFile(path);
  EXPECT_THAT(text, HasSubstr("a@x.example\t\xA4POP\xA4\t\t20240101\r\n"));
  EXPECT_THAT(text, testing::StartsWith("#TABDEF"));
  TDataList bounces;
  LoadList(bounces, path);
  EXPECT_EQ(bounces.Get(0).GetField(ListColumn::Source), ListSource::Pop);
}

TEST_F(Lists, ACampaignNamesBlacklistsOnly) {
  for (const char *name : {"Mine.dbe", "MINE.DBD", "a b.dbe"}) EXPECT_TRUE(IsBlacklistName(name)) << name;
  for (const char *name :
       {"../Mine.dbe", "C:\\Mine.dbe", "a/Mine.dbe", ".dbe", "", "Options.Ini", ListName::Bounces, ListName::Abuses})
    EXPECT_FALSE(IsBlacklistName(name)) << name;
}
