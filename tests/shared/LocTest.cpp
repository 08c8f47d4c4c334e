/*
 * Checks the table of translated texts: reading it, finding texts by key, changing the language
 * and telling observers. SetLanguage only chooses a table, and LoadLanguage reads it and puts it
 * in place, or returns false and keeps the old texts. LoadTable does both for rows written by a
 * test, LoadShippedTable for a language that comes with the program. The texts in use belong to
 * the process, so each test loads what it needs first.
 */
#include "shared/Loc.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "shared/Settings.h"
#include "support/TemporaryFolder.h"
#include <atomic>
#include <cerrno>
#include <gtest/gtest.h>
#include <memory>
#include <thread>

namespace {

// Shared by the tests and kept until the program ends, because the chosen table may still lie in
// it after a test.
const TTemporaryFolder locFolder;

void LoadTable(const std::string &rows) {
  WriteFile(locFolder.Path() + "own.dat", rows);
  SetLanguage("xx", locFolder.Path() + "own.dat");
  // A failed ASSERT leaves only this helper; the calling test goes on.
  ASSERT_TRUE(LoadLanguage());
}

void LoadShippedTable(const char *language) {
  SetLanguage(language);
  ASSERT_TRUE(LoadLanguage());
}

} // namespace

TEST(Loc, FindsATextByItsKey) {
  // A row holds a key, its text and, optionally, another key whose text to use. qsSameAgain gets
  // its text over two steps, while the pair that point at each other must end in an empty text
  // instead of an endless search.
  LoadTable("qsOk\tYes, please\t\n"
            "qsTwoLines\tOne|Two\t\n"
            "qsSame\t\tqsTWOLINES\n"
            "qsSameAgain\t\tqsSame\n"
            "qsEmpty\t\t\n"
            "qsLoopA\t\tqsLoopB\nqsLoopB\t\tqsLoopA\n"
            "MainForm.Title.Caption\tWindow\n"
            "qsPlaces\t%s: %d|%%\t\n");
  const struct {
    const char *key;
    bool html;
    const char *text;
  } cases[] = {
      {"qsOk", false, "Yes, please"},
      {"QSOK", false, "Yes, please"},
      {"mainform.title.caption", false, "Window"},
      {"qsTwoLines", false, "One\r\nTwo"},
      {"qsTwoLines", true, "One<br>Two"},
      {"qsSame", true, "One<br>Two"},
      {"qsSameAgain", false, "One\r\nTwo"},
      {"qsEmpty", false, ""},
      {"qsLoopA", false, ""},
      {"qsNowhere", false, "qsNowhere"},
      {"", false, ""},
  };
  for (const auto &[key, html, text] : cases) EXPECT_EQ(Loc(key, html), text) << key;
  // Without the html argument of Loc, LocHtml still gives a plain line break.
  EXPECT_EQ(LocHtml("qsTwoLines"), "One\r\nTwo");
  EXPECT_EQ(LocFormat("qsPlaces", "a|b", 3), "a|b: 3\r\n%") << "only the table's own \"|\" breaks lines";
}

TEST(Loc, ReadsAUsersTableFromAnyEditor) {
  // The second row has a single-byte "É" and the third a two-byte "é", so the encoding is judged
  // row by row. The mark at the start is skipped, a row's own text goes before the key it refers
  // to, and the last row may lack its end.
  LoadTable("\xEF\xBB\xBFqsOk\tD'accord\r\nqsYes\t\xC9videmment\tqsOk\r\nqsNo\tJam\xC3\xA9");
  EXPECT_EQ(Loc("qsOk"), "D'accord");
  EXPECT_EQ(Loc("qsYes"), "Évidemment");
  EXPECT_EQ(Loc("qsNo"), "Jamé");
}

TEST(Loc, KeepsItsTextsWhenATableIsDamaged) {
  LoadTable("qsOk\tStill here\t\n");
  SetLanguage("xx", locFolder.Path() + "missing.dat");
  EXPECT_FALSE(LoadLanguage());
  // An empty file, a row without a tab, a row without a key, and a zero byte inside a text. The
  // length 16 is needed to carry that byte into the string.
  for (const std::string &damaged : {std::string(), std::string("qsOk without a text\n"), std::string("\tno key\n"),
                                     std::string("qsOk\tcut \0 here\n", 16)}) {
    WriteFile(locFolder.Path() + "damaged.dat", damaged);
    SetLanguage("xx", locFolder.Path() + "damaged.dat");
    EXPECT_FALSE(LoadLanguage()) << damaged;
  }
  EXPECT_EQ(Loc("qsOk"), "Still here");
}

TEST(Loc, NotesMissingKeysOnce) {
  LoadTable("qsOk\tOk\t\n");
  // B is asked for before A, but the list is sorted and names A once.
  Loc("qsUnknownB"), Loc("qsUnknownA"), Loc("qsUnknownA"), Loc("qsOk");
  // The last argument keeps an absent key out of the list.
  Loc("qsMayBeMissing", false, false);
  WriteMissingKeys(locFolder.Path());
  const std::string list = ReadFile(locFolder.Path() + "LocErrors.txt");
  EXPECT_NE(list.find("qsUnknownA\r\nqsUnknownB\r\n"), list.npos) << list;
  EXPECT_EQ(list.find("qsMayBeMissing"), list.npos);
  EXPECT_EQ(list.find("qsOk"), list.npos);
}

TEST(Loc, RewritesARowUntilTheNextLoad) {
  LoadTable("qsOE\tMail program\t\n");
  SetLocText("qsoe", "Thunderbird");
  SetLocText("qsNew", "New");
  EXPECT_EQ(Loc("qsOE") + Loc("qsNew"), "ThunderbirdNew");
  ASSERT_TRUE(LoadLanguage());
  EXPECT_EQ(Loc("qsOE"), "Mail program");
}

TEST(Loc, TellsObserversOfEachChange) {
  std::string calls;
  // Calling Loc here shows that observers run after the new texts are in place, and that they may
  // read them without blocking.
  const TLanguageObserver first([&] { calls += "first " + Loc("qsYes") + ";"; });
  {
    const TLanguageObserver second([&] { calls += "second;"; });
    LoadShippedTable("FR");
  }
  LoadShippedTable("de");
  // A load that fails tells nobody, so the calls end with "Ja".
  SetLanguage("none");
  EXPECT_FALSE(LoadLanguage());
  EXPECT_EQ(calls, "first Oui;second;first Ja;");
}

TEST(Loc, AnObserverMayEndItselfAndOthers) {
  std::unique_ptr<TLanguageObserver> first, second;
  std::string calls;
  // Ends the second observer before its turn and then itself during its own call. The round must
  // skip the former, survive the latter and still reach the third.
  first = std::make_unique<TLanguageObserver>([&] {
    calls += "first";
    second.reset();
    first.reset();
  });
  second = std::make_unique<TLanguageObserver>([&] { calls += "second"; });
  const TLanguageObserver third([&] { calls += "third"; });
  LoadShippedTable("fr");
  EXPECT_EQ(calls, "firstthird");
}

TEST(Loc, KnowsTheShippedLanguages) {
  const struct {
    const char *code, *language, *yes;
    bool dayFirst;
  } cases[] = {{"FR", "fr", "Oui", true},
               {"us", "us", "Yes", false},
               {"De", "de", "Ja", true},
               {"es", "es", "Sí", true},
               {"", "fr", "Oui", true}};
  // Codes are taken in any case and reported in small letters; an empty one means French.
  for (const auto &[code, language, yes, dayFirst] : cases) {
    LoadShippedTable(code);
    EXPECT_EQ(InterfaceLanguage(), language);
    EXPECT_EQ(Loc("qsYes"), yes);
    EXPECT_EQ(IsDayFirstLanguage(), dayFirst);
    EXPECT_EQ(ProductTitle(), "Tovarelle 3");
  }
}

TEST(Loc, StartsInTheChosenLanguage) {
  TSettings settings(locFolder.Path() + "settings");
  ASSERT_TRUE(InitTrad(settings));
  // Nothing is stored yet, so the start falls to "us".
  EXPECT_EQ(Loc("qsYes") + RetreiveInstallLng(settings), "YesUS");
  settings.Write("", "lng", std::string("DE"));
  ASSERT_TRUE(InitTrad(settings));
  EXPECT_EQ(Loc("qsYes"), "Ja");
  // When that table is gone, the language stored under "lng" steps in.
  settings.Write("", "lngFile", locFolder.Path() + "gone.dat"); // somebody's own table
  ASSERT_TRUE(InitTrad(settings));
  EXPECT_EQ(Loc("qsYes"), "Ja");
}

/// Another version may speak it, or the settings are damaged.
TEST(Loc, ALanguageThatNobodySpeaksGivesWayToThatOfTheDesktop) {
  TSettings settings(locFolder.Path() + "unknown");
  // An unknown language, an empty one, a number instead of a text, and a path that must not be
  // used as a file name.
  for (const TSettings::TValue &damaged : {TSettings::TValue("IT"), {""}, {int64_t{7}}, {"../../x"}}) {
    settings.Write("", "lng", damaged);
    ASSERT_TRUE(InitTrad(settings, "ES"));
    EXPECT_EQ(InterfaceLanguage() + Loc("qsYes"), "esSí");
    ASSERT_TRUE(InitTrad(settings));
    EXPECT_EQ(InterfaceLanguage() + Loc("qsYes"), "usYes");
  }
}

TEST(Loc, ThreadsReadWhileTheLanguageChanges) {
  LoadShippedTable("fr");
  std::atomic<bool> stop = false;
  std::atomic<int> wrong = 0, read = 0;
  std::vector<std::thread> readers;
  for (int i = 0; i < 4; ++i)
    readers.emplace_back([&] {
      while (!stop) {
        const std::string text = Loc("qsYes");
        if (text != "Oui" && text != "Ja") ++wrong;
        // An absent key is noted for the list of missing ones, so the readers also write to shared
        // data here.
        Loc("qsMissingHere");
        ++read;
      }
    });
  // At least 200 changes, and more until 1000 reads are done; otherwise slow threads might start
  // after the last change and prove nothing.
  for (int i = 0; i < 200 || read < 1000; ++i) LoadShippedTable(i % 2 ? "fr" : "de");
  stop = true;
  for (std::thread &reader : readers) reader.join();
  EXPECT_EQ(wrong, 0);
}

TEST(Loc, WhatTheSystemRefusesIsToldInThePresentLanguage) {
  LoadShippedTable("de");
  EXPECT_STREQ(EFileError("/list.txt", ENOSPC).what(), "/list.txt: Der Datenträger ist voll.");
  // This table has no text for the error, so the system's own message is used.
  LoadTable("qsOk\tOK\t\n");
  EXPECT_STREQ(EFileError("/list.txt", ENOSPC).what(), "/list.txt: No space left on device");
}
