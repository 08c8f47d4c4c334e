/*
 * Checks what the program writes down about itself: log entries, reports of exceptions, the
 * history of versions and the data of past sessions. The tests let the code write into a temporary
 * folder and compare the files by pattern, as dates and addresses differ from run to run. A debug
 * session begins with MemDataForDebugIfNecessary, collects streams and lines, and is then stored
 * or deleted.
 */
#include "shared/Logs.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Archive.h"
#include "shared/DebugStore.h"
#include "shared/FileTrees.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::HasSubstr;
using testing::MatchesRegex;

namespace {
// Asks for the sixth of two numbers, so at() throws. Not inlining keeps a call of its own on the
// stack, and the volatile result keeps the access from being dropped.
[[gnu::noinline]] void ThrowFromHere(const std::vector<int> &numbers) {
  [[maybe_unused]] volatile int number = numbers.at(5);
}
} // namespace

TEST(Logs, OneLineAnEntry) {
  const TTemporaryFolder folder;
  const std::string log = folder / "Journal.log";
  // The carriage return and the line feed become a blank each, so an entry can't spread over two
  // lines.
  WriteLog(log, "\"smtp\",\"a\r\nb\"");
  EXPECT_THAT(ReadFile(log), MatchesRegex("\"[^\"]+\",\"smtp\",\"a  b\"\r\n"));
  // ClearLog is no text to write: it removes the file, even with a date asked for.
  AddEntryToLog(log, ClearLog, true);
  EXPECT_FALSE(FileExists(log));
  AddEntryToLog(log, "plain", false);
  AddEntryToLog(log, "dated", true);
  EXPECT_THAT(ReadFile(log), MatchesRegex("plain\r\n[^\t]+\tdated\r\n"));
  WriteLog(folder / "gone/Journal.log", "nobody minds");
  EXPECT_FALSE(DirectoryExists(folder / "gone")) << "a campaign that was moved during a send isn't made anew";
}

TEST(Logs, ExceptionReportTellsWhereItWasThrown) {
  const TTemporaryFolder folder;
  const auto report = [&](auto work) {
    try {
      work();
    } catch (const std::exception &error) {
      DebugHandleException(error, folder.Path());
    }
  };
  // EAbort stands for work that was given up, so not even the report folder is made.
  report([] { throw EAbort(); });
  EXPECT_FALSE(DirectoryExists(folder / "DBG"));
  report([] { ThrowFromHere({1, 2}); });
  const auto files = GetFiles(folder / "DBG", "*.txt");
  ASSERT_EQ(files.size(), 1u);
  const std::string text = ReadFile(files[0]);
  EXPECT_THAT(text, MatchesRegex("....\\/..\\/.. ..:..:..\r\n>>\r\n.*vector::_M_range_check.*\r\n<<\r\n(.*\r\n)+"));
  // The check inside the C++ library threw, which the handler's own calls would not show.
  EXPECT_THAT(text, HasSubstr("libstdc++.so"));
}

TEST(Logs, HistoryOfVersions) {
  const TTemporaryFolder folder;
  // These nine digits are the usual test input for CRC-32, whose known result CBF43926 appears in
  // the expected line after the length 9.
  WriteFile(folder / "update.bin", "123456789");
  MemMajHisto(folder.Path(), folder / "update.bin");
  // Without a file the running program is noted, here shared_test.
  MemMajHisto(folder.Path());
  EXPECT_THAT(
      ReadFile(folder / "HistoQV.txt"),
      MatchesRegex("update.bin\t....-..-.. ..:..:..\t9\tCBF43926\r\nshared_test\t[^\t]+\t[0-9]+\t[0-9A-F]+\r\n"));
}

TEST(DebugStore, KeepsTheLatestSessions) {
  const TTemporaryFolder folder;
  TDebugStore store(folder.Path());
  // No options file exists yet, so nothing is to be kept, although the session succeeds.
  store.MemDataForDebugIfNecessary("send");
  store.AddStream("a", "b");
  store.StoreDataForDebugIfNecessary(true);
  EXPECT_FALSE(DirectoryExists(folder / "DBG"));

  WriteFile(folder / "Options.Ini", "[HOT]\r\nMemNbSessions=2\r\n");
  // Three sessions are stored with room for two, so "a" has to go. The deleted fourth must not
  // push out "b", which leaves "c" as the second file found.
  for (const char *mode : {"a", "b", "c", "given-up"}) {
    store.MemDataForDebugIfNecessary(mode);
    store.AddStream("streamrecipients.txt", "ann@example.com");
    store.AddLine(mode);
    if (mode == std::string("given-up")) store.DeleteDataForDebugIfNecessary();
    else store.StoreDataForDebugIfNecessary(false);
  }
  const auto kept = GetFiles(folder / "DBG/Sessions", "*.*", true);
  ASSERT_EQ(kept.size(), 2u);
  ExtractArchive(kept[1], folder / "out");
  EXPECT_EQ(FilesBelow(folder / "out"),
            (TFiles{{"Report.txt", "c\r\nResult=Failed\r\n"}, {"streamrecipients.txt", "ann@example.com"}}));
}
