#include "base/Errors.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/ReachedPeople.h"
#include "campaign/RecordFile.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include "support/Colleague.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/mount.h>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class Record : public testing::Test {
protected:
  using TKeys = std::vector<std::string>;
  static std::string Key(char person) { return std::string(22, person); }
  static TKeys Keys(std::string_view people) {
    TKeys keys;
    for (const char person : people) keys.push_back(Key(person));
    return keys;
  }
  /// A send whose program is killed at its end.
  template <class TSend> void Killed(const TSend &send) const {
    const pid_t child = fork();
    if (child == 0) {
      auto *record = new TSendRecord(places, "letter");
      send(*record);
      _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 0);
  }
  std::string Reached() const {
    TRecord record(places);
    record.Read();
    std::string people;
    record.Each([&](std::string_view key) { people += key[0]; }, [](std::string_view) {});
    std::ranges::sort(people);
    return people;
  }
  static std::string People(const TKeys &keys) {
    std::string people;
    for (const std::string &key : keys) people += key[0];
    return people;
  }
  /// As if the files had been written elsewhere, or before the machine was started anew.
  void Replace(const std::string &what, const std::string &by) const {
    for (const std::string &path : GetFiles(places.Shared, "*")) WriteOld(path, ::Replace(ReadFile(path), what, by));
  }
  /// Whoever wrote it writes no more.
  static void WriteOld(const std::string &path, const std::string &text) {
    WriteFile(path, text);
    std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
  }

  TTemporaryFolder disk;
  const std::string campaigns = disk / "Campaigns/";
  const TRecordPlaces places = RecordPlacesOf(campaigns + "Spring/", "1234", disk / "home/");
  void SetUp() override { ForcePath(campaigns); }
};

TEST_F(Record, EachEndOfAMessageTellsWhoWasReachedAndWhoMayHaveBeen) {
  struct {
    MessageFate fate; // OnItsWay: the program was killed
    const char *reached, *doubtful;
  } const cases[] = {{MessageFate::Arrived, "abc", ""},
                     {MessageFate::Refused, "a", ""},
                     {MessageFate::Unanswered, "abc", "bc"},
                     {MessageFate::OnItsWay, "abc", "bc"}};
  for (const auto &[fate, reached, doubtful] : cases) {
    SCOPED_TRACE(static_cast<char>(fate));
    std::filesystem::remove_all(places.Shared);
    std::filesystem::remove_all(places.Own);
    Killed([&, fate = fate](TSendRecord &send) {
      send.Write(Keys("a"));
      send.Conclude(MessageFate::Arrived);
      send.Write(Keys("bc"));
      if (fate != MessageFate::OnItsWay) send.Conclude(fate);
    });
    EXPECT_EQ(Reached(), reached);
    TRecord record(places);
    record.Read();
    EXPECT_EQ(People(record.Doubtful(TRecord::Doubt::Nobodys)), doubtful);
    const bool areReached = fate == MessageFate::Unanswered;
    record.Decide(areReached);
    EXPECT_THAT(record.Doubtful(TRecord::Doubt::Nobodys), IsEmpty()) << "it is asked about once";
    EXPECT_EQ(Reached(), *doubtful && !areReached ? "a" : reached);
  }
}

TEST_F(Record, WhoWasAnnouncedToAKilledProgramIsSettledByTheComputerThatKnows) {
  Killed([&](TSendRecord &send) {
    send.Announce(Keys("abc"));
    send.TakeAnnounced(Keys("abc"));
    send.Write(Keys("a"));
    send.Conclude(MessageFate::Arrived);
  });
  EXPECT_EQ(Reached(), "a") << "the machine runs on: nothing was lost";
  std::filesystem::remove_all(places.Own);

  Replace(ThisComputer(), "another-computer");
  TRecord elsewhere(places);
  elsewhere.Read();
  EXPECT_EQ(People(elsewhere.Doubtful(TRecord::Doubt::Elsewhere)), "bc");
  EXPECT_THAT(elsewhere.Settle(), IsEmpty());
  EXPECT_EQ(Reached(), "abc") << "nobody is written to meanwhile";

  std::filesystem::remove_all(places.Own);
  Replace("another-computer", ThisComputer());
  TRecord here(places);
  here.Read();
  const auto interrupted = here.Settle();
  ASSERT_EQ(interrupted.size(), 1U);
  EXPECT_EQ(interrupted[0].Reached, 1);
  EXPECT_THAT(here.Settle(), IsEmpty()) << "it is told once";
  Replace(ThisComputer(), "another-computer");
  std::filesystem::remove_all(places.Own);
  EXPECT_EQ(Reached(), "a") << "others know it now";
  TRecord known(places);
  known.Read();
  for (const char person : {'b', 'c'})
    EXPECT_EQ(known.StateOf(Key(person)), TRecord::State::Freed) << "a list saved meanwhile says that he was reached";
}

TEST_F(Record, AKilledSendIsOneHoweverManyFilesItHas) {
  MakeRecordFolder(places);
  const auto write = [&](const std::string &id, const std::string &lines) {
    WriteFile(places.Shared + id + ".sent",
              "sent 1 " + id + " " + ThisComputer() + " " + PresentStart() + " letter 5\n" + lines);
  };
  write("1-77", "? " + Key('a') + "\n+\n? " + Key('b') + "\n!\ne 1-77\n");
  write("2-77", "? " + Key('c') + "\n-\n");
  TRecord record(places);
  record.Read();
  EXPECT_EQ(People(record.Doubtful(TRecord::Doubt::Nobodys)), "b");
  const auto interrupted = record.Settle();
  ASSERT_EQ(interrupted.size(), 1U);
  EXPECT_EQ(interrupted[0].Reached, 2);
}

/// A tool that copies the folder between computers brings what had been written by then.
TEST_F(Record, WhatIsDecidedAboutASendThatGoesOnSaysNothingOfItsNextPeople) {
  MakeRecordFolder(places);
  const std::string path = places.Shared + "1-77.sent", begin = "sent 1 1-77 another-computer start letter 5\n";
  const std::string first = begin + "? " + Key('a') + "\n";
  WriteOld(path, first);
  TRecord record(places);
  record.Read();
  record.Decide(true);
  EXPECT_THAT(record.Doubtful(TRecord::Doubt::Nobodys), IsEmpty());
  WriteOld(path, first + "!\n? " + Key('b') + "\n");
  record.Read();
  EXPECT_EQ(People(record.Doubtful(TRecord::Doubt::Nobodys)), "b");
}

TEST_F(Record, ASendThatComesAfterTheFirstLookGoesOn) {
  MakeRecordFolder(places);
  const auto lines = [](const char *id) {
    return "sent 1 " + std::string(id) + " another-computer start letter 5\n? " + Key('a') + "\n+\n";
  };
  WriteFile(places.Shared + "1-77.sent", lines("1-77"));
  TRecord record(places);
  const auto ahead = [&](const char *own, bool isAtWork) {
    record.Read(TRecord::Sender::This);
    return record.WhoIsAhead(own, isAtWork, std::chrono::seconds(30));
  };
  using enum TRecord::Ahead;
  EXPECT_EQ(ahead("aa", true), Nobody);
  EXPECT_EQ(ahead("aa", false), Perhaps) << "its program may have been killed";
  WriteOld(places.Shared + "2-88.sent", lines("2-88"));
  EXPECT_EQ(ahead("aa", true), Nobody) << "of last week";
  WriteFile(places.Shared + "3-99.sent", lines("3-99"));
  EXPECT_EQ(ahead("aa", true), Somebody);
  EXPECT_EQ(ahead("80", true), Nobody) << "that one makes way";

  // Somebody is freed in the same moment.
  WriteFile(places.Shared + "4-66.sent", "sent 1 4-66 another-computer start -\n= 1-77:9 " + Key('a') + "\ne 4-66\n");
  WriteFile(places.Shared + "1-77.sent", lines("1-77") + "? " + Key('b') + "\n+\n");
  EXPECT_EQ(ahead("80", true), Somebody);
}

TEST_F(Record, NobodyWaitsForASendWhoseComputerKnowsThatItWasKilled) {
  MakeRecordFolder(places);
  const std::string killed = "sent 1 1-77 another-computer start letter 5\np\n? " + Key('a') + "\n+\n";
  WriteFile(places.Shared + "1-77.sent", killed);
  WriteFile(places.Shared + "2-88.sent", "sent 1 2-88 another-computer start letter\ne 1-77\ne 2-88\n");
  TRecord record(places);
  const auto ahead = [&] {
    record.Read(TRecord::Sender::This);
    return record.WhoIsAhead("aa", false, std::chrono::seconds(30));
  };
  EXPECT_EQ(ahead(), TRecord::Ahead::Nobody);
  WriteFile(places.Shared + "1-77.sent", killed + "? " + Key('b') + "\n+\n");
  EXPECT_EQ(ahead(), TRecord::Ahead::Somebody) << "it goes on all the same";
}

TEST_F(Record, OfTwoSendsThatWaitTheFirstGoesOn) {
  MakeRecordFolder(places);
  TRecord record(places);
  std::string text = "sent 1 1-77 another-computer start letter 5\n";
  const auto ahead = [&](const char *lines) { // of one that began before, and of a later one
    WriteFile(places.Shared + "1-77.sent", text += lines);
    record.Read(TRecord::Sender::This);
    const auto mustWait = [&](const char *own) {
      return record.WhoIsAhead(own, false, std::chrono::seconds(30)) != TRecord::Ahead::Nobody;
    };
    return std::pair(mustWait("66"), mustWait("88"));
  };
  EXPECT_EQ(ahead("w\n"), std::pair(false, true));
  EXPECT_EQ(ahead("p\n"), std::pair(true, true)) << "it is at work, whatever the clocks say";
  EXPECT_EQ(ahead("w\n"), std::pair(false, true));
  EXPECT_EQ(ahead("e 1-77\n"), std::pair(false, false));
}

TEST_F(Record, NobodyIsAskedAboutASendThatMayGoOnElsewhere) {
  MakeRecordFolder(places);
  const std::string path = places.Shared + "1-77.sent", half = "sent 1 1-77 another-computer start letter 5\na " +
                                                               Key('a') + " " + Key('b') + "\n? " + Key('a') + "\n";
  WriteFile(path, half);
  TRecord record(places);
  record.Read();
  EXPECT_EQ(People(record.Doubtful(TRecord::Doubt::Awaited)), "ab");
  EXPECT_THAT(record.Doubtful(TRecord::Doubt::Nobodys), IsEmpty());
  EXPECT_THAT(record.Doubtful(TRecord::Doubt::Elsewhere), IsEmpty());
  EXPECT_EQ(Reached(), "ab") << "nobody is written to meanwhile";

  WriteOld(path, half);
  TRecord later(places);
  later.Read();
  EXPECT_EQ(People(later.Doubtful(TRecord::Doubt::Nobodys)), "a");
  EXPECT_EQ(People(later.Doubtful(TRecord::Doubt::Elsewhere)), "b");
  later.Decide(false);
  EXPECT_EQ(later.StateOf(Key('a')), TRecord::State::Freed);
  WriteFile(path, half + "+\n"); // it was the tool that had rested
  later.Read();
  EXPECT_EQ(later.StateOf(Key('a')), TRecord::State::Reached) << "his server has said so";
}

TEST_F(Record, ASendThatAFullDiskStopsIsNoKilledProgram) {
  if (mount("tmpfs", campaigns.c_str(), "tmpfs", 0, "size=256k") != 0) GTEST_SKIP() << "may not mount";
  const struct TMounted {
    const std::string &place;
    ~TMounted() { umount2(place.c_str(), MNT_DETACH); }
  } mounted{campaigns};
  const TRecordPlaces alone{places.Shared, ""};
  int sent = 0;
  {
    TSendRecord send(alone, "letter");
    send.Write(Keys("a"), MessageFate::Arrived);
    std::ofstream(campaigns + "film") << std::string(1 << 20, 'x');
    try {
      for (;; ++sent) {
        send.Write(Keys("b"));
        EXPECT_TRUE(send.Conclude(MessageFate::Arrived)) << "whoever is written to has a place";
      }
    } catch (const EFileError &) {
    }
  }
  EXPECT_GT(sent, 0);
  DeleteFile(campaigns + "film");
  TRecord record(alone);
  record.Read();
  EXPECT_THAT(record.Settle(), IsEmpty()) << "it would count twice";
}

TEST_F(Record, AMachineThatWentDownLeavesThoseInDoubtWhomItAnnounced) {
  Killed([&](TSendRecord &send) {
    send.Announce(Keys("ab"));
    send.TakeAnnounced(Keys("ab"));
    send.Write(Keys("a"));
    send.Conclude(MessageFate::Arrived);
  });
  std::filesystem::remove_all(places.Own);
  Replace(PresentStart(), "an-earlier-start");
  TRecord record(places);
  record.Read();
  EXPECT_EQ(People(record.Doubtful(TRecord::Doubt::Nobodys)), "b");
  record.Settle();
  EXPECT_EQ(People(record.Doubtful(TRecord::Doubt::Nobodys)), "b") << "until a person decides";
  record.Decide(false);
  EXPECT_EQ(Reached(), "a");
}

TEST_F(Record, TheSumOfAllFilesCountsWhateverBecomesOfThem) {
  const auto send = [&](const char *people) {
    TSendRecord record(places, "letter");
    record.Write(Keys(people));
    record.Conclude(MessageFate::Arrived);
  };
  send("a");
  EXPECT_EQ(Reached(), "a");
  const std::string first = GetFiles(places.Shared, "*").front();
  std::filesystem::copy_file(first, places.Shared + "1 (conflicted copy).sent");
  send("bc");
  EXPECT_EQ(Reached(), "abc");
  std::filesystem::remove_all(places.Shared); // a share from last night's backup
  EXPECT_EQ(Reached(), "abc") << "the own copies hold";
  std::filesystem::remove_all(places.Own);
  EXPECT_EQ(Reached(), "abc") << "and were put back";

  std::filesystem::rename(campaigns, disk / "away");
  EXPECT_THROW(Reached(), EFileError) << "nobody takes a missing disk for an empty record";
  EXPECT_THROW(TSendRecord(places, ""), EFileError);
  EXPECT_FALSE(DirectoryExists(campaigns)) << "and nothing is made there";
}

TEST_F(Record, WhoeverWasThereDuringASendKnowsItWhenAnOldCopyOfTheFolderReturns) {
  const std::string campaign = campaigns + "Summer/", id = NewRecordId();
  ForcePath(campaign);
  ForcePath(campaigns + "Private/" + CampaignFile::Preferences); // can't be read
  EXPECT_THROW(RecordIdOf(campaigns + "Private/"), EFileError);
  WriteFile(campaign + CampaignFile::Id, id);
  const auto placesOf = [&](const char *person) { return RecordPlacesOf(campaign, id, disk / person); };
  const auto reached = [&](const char *person) {
    TRecord record(placesOf(person));
    record.Read();
    return record.StateOf(Key('a')) == TRecord::State::Reached;
  };
  { TSendRecord(placesOf("sender/"), "letter").Write(Keys("a"), MessageFate::Arrived); }
  KeepRecords(campaigns, disk / "colleague/"); // who hasn't opened the campaign
  std::filesystem::remove_all(campaigns + RecordsFolder);
  EXPECT_FALSE(reached("newcomer/"));
  KeepRecords(campaigns, disk / "colleague/");
  EXPECT_TRUE(reached("newcomer/")) << "it is back for everybody";
  EXPECT_EQ(ReadFile(GetFiles(placesOf("").Shared, "*").front()),
            ReadFile(GetFiles(placesOf("sender/").Own, "*").front()));
}

TEST_F(Record, OwnCopiesLastAsLongAsSomebodyMayNeedThem) {
  { TSendRecord(places, "letter").Write(Keys("a"), MessageFate::Arrived); }
  const auto age = [&](int days) {
    for (const std::string &folder : {places.Shared, places.Own})
      for (const std::string &path : GetFiles(folder, "*"))
        std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) - std::chrono::hours(24 * days));
  };
  age(80);
  EXPECT_EQ(Reached(), "a");
  EXPECT_EQ(GetFiles(places.Own, "*").size(), 1U);
  age(20);
  for (int look = 0; look < 2; ++look) {
    EXPECT_EQ(Reached(), "a");
    EXPECT_THAT(GetFiles(places.Own, "*"), IsEmpty());
  }
}

TEST_F(Record, WhatIsTakenBackIsWhatWasKnownThen) {
  const auto send = [&](const char *people) {
    TSendRecord record(places, "letter");
    record.Write(Keys(people));
    record.Conclude(MessageFate::Arrived);
  };
  send("abc");
  TRecord mine(places), theirs(places);
  mine.Read();
  theirs.Read();
  send("bd"); // a colleague, whom this program hasn't heard of yet
  mine.TakeBackAll();
  EXPECT_EQ(Reached(), "bd");
  EXPECT_EQ(mine.StateOf(Key('a')), TRecord::State::Freed);
  theirs.Read();
  EXPECT_EQ(theirs.StateOf(Key('a')), TRecord::State::Freed) << "also for who had counted them";
  send("a");
  theirs.Read();
  theirs.TakeBack(Keys("d"));
  EXPECT_EQ(Reached(), "ab");
  theirs.Add(Keys("c"));
  EXPECT_EQ(Reached(), "abc");
}

TEST_F(Record, OtherPeopleOfTheComputerReadItOrAreToldThatTheyCannot) {
  if (geteuid() != 0) GTEST_SKIP() << "can't be two people";
  const TTemporaryFolder folder{MemoryDisk()}; // others can look into its parents
  ASSERT_EQ(chmod(folder.Path().c_str(), 0755), 0);
  const TRecordPlaces shared = RecordPlacesOf(folder / "Campaigns/Spring/", "1234");
  ForcePath(folder / "Campaigns/");
  ASSERT_EQ(chown((folder / "Campaigns/").c_str(), 20001, 4711), 0);
  ASSERT_EQ(chmod((folder / "Campaigns/").c_str(), 0770), 0);
  const auto knows = [&] {
    TRecord record(shared);
    record.Read();
    if (record.StateOf(Key('a')) != TRecord::State::Reached) throw ETovarelle("forgotten");
  };
  EXPECT_TRUE(AsColleague([&] {
    TSendRecord record(shared, "letter");
    record.Write(Keys("a"));
    record.Conclude(MessageFate::Arrived);
  }));
  EXPECT_TRUE(AsColleague(knows)) << "who has sent it";
  EXPECT_TRUE(AsColleague(knows, 20003)) << "a colleague";
  for (const std::string &path : GetFiles(shared.Shared, "*.sent")) ASSERT_EQ(chmod(path.c_str(), 0), 0);
  EXPECT_TRUE(AsColleague([&] {
    try {
      TRecord(shared).Read();
    } catch (const EFileError &) {
      return;
    }
    throw ETovarelle("nobody says that it can't be read");
  }));
}

TEST_F(Record, OneProgramSendsAtATime) {
  EXPECT_FALSE(TSendRecord::IsInUse(places));
  {
    const TSendRecord first(places, "");
    EXPECT_TRUE(TSendRecord::IsInUse(places));
    EXPECT_THROW(TSendRecord(places, ""), ETovarelle);
  }
  EXPECT_FALSE(TSendRecord::IsInUse(places));
}

/// A campaign is used for several letters. That people may get it again doesn't change who got one of them.
TEST_F(Record, EachLetterHasItsOwnPeople) {
  const auto send = [&](const char *letter, std::string_view people, MessageFate fate = MessageFate::Arrived) {
    TSendRecord(places, letter).Write(Keys(people), fate);
  };
  send("spring", "abc");
  send("spring", "d", MessageFate::Refused);
  TRecord record(places);
  record.Follow({"spring"});
  record.Read();
  const auto people = [&] {
    std::string found;
    record.EachOfLetter([&](std::string_view key) { found += key[0]; });
    std::ranges::sort(found);
    EXPECT_EQ(record.LetterCount(), std::ssize(found));
    return found;
  };
  EXPECT_EQ(people(), "abc");
  record.TakeBackAll();
  record.TakeBack(Keys("c")); // the platform didn't send it
  EXPECT_EQ(people(), "ab");
  record.TakeBack(Keys("a"), TRecord::Why::MayGetItAgain);
  EXPECT_EQ(people(), "ab");
  record.Follow({"summer"});
  EXPECT_EQ(people(), "");
  send("summer", "be");
  send("summer", "b");
  constexpr int32_t planned = 99'000'000;
  {
    TSendRecord platform(places, "summer");
    platform.Write(Keys("f"), MessageFate::Arrived, planned);
    platform.Write(Keys("g"), MessageFate::Arrived);
  }
  record.Read();
  EXPECT_EQ(people(), "befg");
  EXPECT_EQ(record.LetterSince(Key('f')), planned);
  EXPECT_LT(*record.LetterSince(Key('g')), planned);
  EXPECT_NEAR(*record.LetterSince(Key('b')), std::time(nullptr) / 60, 1);
  EXPECT_EQ(record.LetterSince(Key('a')), std::nullopt);
  record.Follow({"spring"});
  EXPECT_EQ(people(), "ab");
  EXPECT_EQ(Reached(), "befg");
}

/// What its original had sent stands in a campaign that anybody may have written.
TEST_F(Record, ASendNamesTheWordingsThatItsCampaignWasCopiedFrom) {
  const std::string message = MessageInWordings("3", {"1", "2", "3", "1\n= -", std::string(2000, '1')});
  EXPECT_EQ(message, "3 1 2 3");
  EXPECT_EQ(MessageInWordings("3", {}), "3");
  TSendRecord(places, "letter", message).Write(Keys("a"), MessageFate::Arrived);
  EXPECT_EQ(LastMessageSentIn(places.Shared), "3");
  EXPECT_THAT(WordingsOf({campaigns}, {"1"}), UnorderedElementsAre("1", "2", "3"));
  EXPECT_THAT(WordingsOf({campaigns}, {"4"}), ElementsAre("4"));
}

/// Many branches of a company have sent nearly the same.
TEST_F(Record, ASendWithManyWordingsKeepsItsPeople) {
  std::vector<std::string> wordings;
  for (int i = 10; i < 90; ++i) wordings.push_back(std::string(18, '1') + std::to_string(i));
  TSendRecord(places, std::string(30, 'l'), MessageInWordings(std::string(20, '9'), wordings))
      .Write(Keys("a"), MessageFate::Arrived);
  TRecord record(places);
  record.Read();
  EXPECT_TRUE(record.HasReached(Keys("a").front()));
}

/// Whether the rest of a list still waits for its message, and who has got which.
TEST_F(Record, ASendThatIsCutOffDiffersFromOneThatHasEnded) {
  const auto send = [&](std::string_view people, const char *message, bool reachesEnd,
                        MessageFate fate = MessageFate::Arrived) {
    TSendRecord file(places, "-", message);
    file.Write(Keys(people), fate);
    if (reachesEnd) file.ReachEndOfList();
  };
  const auto hasEnded = [&] {
    TRecord record(places);
    record.Read();
    return record.HasSendEnded();
  };
  const auto whoGot = [&](const char *message) {
    TRecord record(places);
    record.Read();
    std::string people = People(record.WhoGot({message}));
    std::ranges::sort(people);
    return people;
  };
  EXPECT_TRUE(hasEnded()) << "there was none here";
  send("ab", "May", false);
  EXPECT_FALSE(hasEnded());
  send("cd", "May", true);
  EXPECT_TRUE(hasEnded());
  send("e", "May", false, MessageFate::Refused);
  EXPECT_TRUE(hasEnded()) << "nobody has got anything since";
  send("e", "June", true);
  EXPECT_EQ(whoGot("May"), "abcd");
  EXPECT_EQ(whoGot("June"), "e");
  TRecord record(places);
  record.Read();
  record.TakeBackAll();
  record.Add(Keys("e"));
  EXPECT_TRUE(record.HasSendEnded()) << "what no send has told";
  EXPECT_EQ(whoGot("May"), "");
  {
    TSendRecord half(places, "-", "June");
    half.Write(Keys("a"), MessageFate::Arrived);
  }
  EXPECT_FALSE(hasEnded());
  record.Read();
  EXPECT_FALSE(record.HasSendEnded());
  EXPECT_EQ(whoGot("June"), "ae");
}
