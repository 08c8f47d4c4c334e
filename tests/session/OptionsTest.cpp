/*
 * Checks how flags, options and program settings come through reading, changing and writing back.
 * TOptions reads its Ini files from a folder and may rewrite Options.Ini while doing so; Change
 * applies an edit to the object and to the file, and leaves alone what was written there by
 * others. TProgramSettings goes through TSettings instead, with ReadRegisters and WriteRegisters.
 * Where a file is needed it lies in a temporary folder, and the tests read it again or compare its
 * text.
 */
#include "session/Options.h"
#include "base/Files.h"
#include "session/AppFlags.h"
#include "session/ProgramSettings.h"
#include "shared/Ini.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::Pair;

TEST(AppFlags, GateMenusAndPages) {
  TAppFlags flags;
  int changes = 0;
  QObject::connect(&flags, &TAppFlags::Changed, [&] { ++changes; });
  EXPECT_FALSE(flags.ArePagesEnabled());
  flags.SetAppFlag(AppFlag::Started, true);
  EXPECT_TRUE(flags.ArePagesEnabled());
  {
    const TFlagged sending(flags, AppFlag::Sending);
    EXPECT_FALSE(flags.AreMenusEnabled());
    EXPECT_FALSE(flags.ArePagesEnabled());
    EXPECT_EQ(flags.All(), 9u);
  }
  EXPECT_TRUE(flags.ArePagesEnabled());
  flags.SetAppFlag(AppFlag::Sending, false);
  // Started on, Sending on, and Sending off at the end of the block make three. Clearing Sending
  // once more gives no signal.
  EXPECT_EQ(changes, 3) << "the last one changed nothing";
}

TEST(Options, StayAsTheyAreWhenWrittenBack) {
  const TTemporaryFolder data;
  const std::string file = data / "Options.Ini";
  WriteFile(file, "[Options]\r\nUseAllCmpOnLaunch=0\r\nOpenSort=2\r\n[HOT]\r\nCheckTrkLnkRedirMax=7\r\n"
                  "[AutoUpdCampaign]\r\n3=Spring\r\n7=\r\n9=Summer\r\n[AutoUpdCampaignKDW]\r\n1=old\r\n");
  TOptions options;
  options.ReadOptionsAffichage(data.Path());
  // The 7 in the file is limited to 6 in memory only; the file keeps its 7, as is checked below.
  EXPECT_EQ(options.CheckTrkLnkRedirMax, 6);
  EXPECT_FALSE(options.UseAllCmpOnLaunchKDW) << "taken over from the common list";
  const std::string written = ReadFile(file);
  EXPECT_THAT(written, HasSubstr("OpenSort=2"));
  EXPECT_EQ(TIni(written).ReadInteger("HOT", "CheckTrkLnkRedirMax"), 7);
  // Entries 3 and 9 are renumbered as 1 and 2, the blank 7 is dropped, and what stood in this
  // section before is replaced.
  EXPECT_THAT(TIni(written).Values("AutoUpdCampaignKDW"), ElementsAre(Pair("1", "Spring"), Pair("2", "Summer")));

  TIni edited(written);
  edited.WriteString("AutoUpdCampaignKDW", "1", "Autumn");
  edited.SaveTo(file);
  options.ReadOptionsAffichage(data.Path());
  EXPECT_EQ(ReadFile(file), edited.Text()) << "the list is taken over once";
}

TEST(Options, StoreWhatPeopleChangeAndNothingElse) {
  const TTemporaryFolder data;
  const std::string file = data / "Options.Ini";
  TOptions options;
  EXPECT_TRUE(options.DelDupes);
  EXPECT_EQ(options.HintHidePause, 50);
  options.ReadOptionsAffichage(data.Path());
  // The file changes after options has read it, so options still holds its earlier value. Change
  // must not write that one back over this.
  TIni ofAnother = TIni::FromFile(file);
  ofAnother.WriteBool("Options", "SendingPackets", false);
  ofAnother.SaveTo(file);

  options.Change(data.Path(), [](TOptions &edited) {
    edited.LastTemplate = "Vert";
    edited.DelDupes = false;
    edited.CheckTrkLnkRedirMax = 2;
    edited.HintHidePause = 80;
  });
  EXPECT_FALSE(options.DelDupes);
  TOptions again;
  again.ReadOptionsAffichage(data.Path());
  EXPECT_EQ(again.LastTemplate, "Vert");
  EXPECT_FALSE(again.DelDupes);
  EXPECT_EQ(again.CheckTrkLnkRedirMax, 2);
  EXPECT_EQ(again.HintHidePause, 80);
  EXPECT_FALSE(again.SendingPackets) << "changed beside, by another start of the program";
}

TEST(Options, EmptyPartsOfAMessageStayEmptyUntilSomebodyWantsItOtherwise) {
  const TTemporaryFolder data;
  WriteFile(data / "Options.Ini", "[Options]\nHtmlSourceOptions_AddNbsp=1\n"); // as each start wrote it
  TOptions options;
  options.ReadOptionsAffichage(data.Path());
  // A 1 that was already in the file is not taken as somebody's wish. Once Change has stored it,
  // the same value counts.
  EXPECT_FALSE(options.HtmlSourceOptions_AddNbsp);
  options.Change(data.Path(), [](TOptions &edited) { edited.HtmlSourceOptions_AddNbsp = true; });
  options.ReadOptionsAffichage(data.Path());
  EXPECT_TRUE(options.HtmlSourceOptions_AddNbsp);
}

/// Campaigns go into the archive and backups are deleted by them.
TEST(Options, DamagedNumbersCountAsMissing) {
  const TTemporaryFolder data;
  // 4294967296 is 2 to the power of 32 and would turn into 0 if cut to 32 bits. -2147483648 does
  // fit into them, but is refused as well. Each of the five has to give the defaults below.
  for (const char *damaged : {"", "word", "4294967296", "99999999999999999999", "-2147483648"}) {
    std::string text = "[Options]\n";
    for (const char *key :
         {"AutoSaveNbCampaigns", "AutoSaveAction", "AutoSavePeriodicity", "BlacklistsKeepDaysArchives"})
      text += std::string(key) + "=" + damaged + "\n";
    WriteFile(data / "Options.Ini", text + "[HOT]\nTimeOut_Com=4294967296\n");
    TOptions options;
    options.ReadOptionsAffichage(data.Path());
    EXPECT_THAT((std::array{options.AutoSaveNbCampaigns, options.AutoSaveAction, options.AutoSavePeriodicity,
                            options.BlacklistsKeepDaysArchives, options.TimeOut_Com}),
                ElementsAre(-1, 2, 1, 7, 45000))
        << damaged;
  }
}

TEST(Options, LongestFieldThatTheServiceAllows) {
  const TTemporaryFolder data;
  // From 0 to 3 the length is 256 doubled that many times, so 3 gives 2048. -1 is treated like 0,
  // and 4 gives 1.
  for (const auto &[stored, characters] : {std::pair{-1, 256}, {0, 256}, {1, 512}, {2, 1024}, {3, 2048}, {4, 1}}) {
    WriteFile(data / "WorkOptions.ini",
              "[General]\nMaxSubstField=" + std::to_string(stored) + "\nCorrectHTMLLinksSep=0\n");
    TOptions options;
    options.ReadWorkOptions(data.Path());
    EXPECT_EQ(options.MaxSubstField, characters) << stored;
    EXPECT_FALSE(options.CorrectHTMLLinksSep);
  }
}

TEST(ProgramSettings, ComeBackAtTheNextStart) {
  const TTemporaryFolder disk;
  const std::string file = disk / "settings";
  {
    TSettings settings(file);
    settings.Write("\\Smtp", "Password", "clear"); // of an older version
    settings.Write("\\Smtp", "KDWCanReplaceFROM", false);
    // A stored 0 is a value and is kept, whereas PauseType and CheckList are not stored and get
    // their defaults.
    settings.Write("\\Send", "PauseCount", int64_t{0});
    settings.Write("\\Header\\XMailers", "Count", int64_t{3});
    settings.Write("\\Header\\XMailers", "Entry0", "old");
    TProgramSettings program;
    program.ReadRegisters(settings);
    EXPECT_EQ(program.Smtp.Password, "clear");
    EXPECT_EQ(program.Smtp.Server, "");
    EXPECT_EQ(program.Smtp.Port, 25);
    EXPECT_EQ(program.PauseCount, 0);
    EXPECT_EQ(program.PauseType, 5);
    EXPECT_EQ(program.CheckList, 31);
    EXPECT_FALSE(program.Authenticated);
    EXPECT_THAT(program.XMailers, ElementsAre("old"));
    program.XMailers = {"Été"};
    program.Window = TWindowPlace{0, 10, 20, 1100, 800};
    program.TestRepository = "a@x.example";
    program.WriteRegisters(settings);
    // The second write has the state 2, maximised. It must change the state and leave the bounds
    // of the first write in place.
    program.Window = TWindowPlace{2, 0, 0, 1920, 1080};
    program.WriteRegisters(settings);
  }
  EXPECT_THAT(ReadFile(file), Not(HasSubstr("clear")));
  TProgramSettings program;
  program.ReadRegisters(TSettings(file));
  EXPECT_EQ(program.Smtp.Password, "clear");
  EXPECT_FALSE(program.Authenticated);
  EXPECT_THAT(program.XMailers, ElementsAre("Été"));
  EXPECT_EQ(program.TestRepository, "a@x.example");
  EXPECT_EQ(program.Window, (TWindowPlace{2, 10, 20, 1100, 800})) << "maximised keeps the bounds of the normal state";
}

TEST(ProgramSettings, TheWindowFitsTheScreen) {
  TProgramSettings program;
  // Centred on the screen: (1920 - 1024) / 2 is 448, and (1080 - 738) / 2 is 171.
  EXPECT_EQ(program.SetFormSize(1920, 1080), (TWindowPlace{0, 448, 171, 1024, 738}));
  EXPECT_EQ(program.SetFormSize(1024, 600), (TWindowPlace{2, 0, 0, 1024, 560})) << "fills a small screen";
  program.Window = TWindowPlace{0, 1500, 50, 700, 900};
  // The width of 700 is raised to 1024. From 1500 that would reach past the edge, so the left side
  // moves to 1920 - 1024, which is 896. A height of 900 from 50 fits and stays.
  EXPECT_EQ(program.SetFormSize(1920, 1080), (TWindowPlace{0, 896, 50, 1024, 900}));
}
