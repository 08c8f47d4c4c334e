#include "campaign/projects/QDB.h"
#include "MadeStore.h"
#include "base/Files.h"
#include "campaign/projects/QDBFilter.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>
#include <stdexcept>

namespace {

std::string Bytes(std::initializer_list<int> values) {
  std::string bytes;
  for (const int value : values) bytes += static_cast<char>(value);
  return bytes;
}

} // namespace

TEST(QDBCoding, BlocksExpand) {
  const std::string block = Bytes({10, 0, 0x00, 0x60, 0x00, 0x41, 0x00, 0x12, 0x00, 0x00, 0x00, 0x42});
  EXPECT_EQ(Expand(block, 100), std::string(6, 'A') + std::string(16, 'B'));
  EXPECT_EQ(Expand(StoredBlocks(std::string(70'000, 'x')), 100'000), std::string(70'000, 'x'));
  EXPECT_THROW(Expand(block, 10), std::invalid_argument) << "longer than allowed";
  for (size_t length = 1; length < block.size(); ++length)
    EXPECT_THROW(Expand(block.substr(0, length), 100), std::invalid_argument) << length;
  EXPECT_THROW(Expand(Bytes({6, 0, 0x00, 0x40, 0x00, 0x41, 0x10, 0x00}), 100), std::invalid_argument)
      << "copies what stands before the block";
}

TEST(QDBCoding, ThePasswordsKeyBeginsAnewWithEachPiece) {
  std::string text = "Hello";
  Shroud(text, Hash("abc"));
  EXPECT_EQ(text, Bytes({0x07, 0xAC, 0xE0, 0xAA, 0x0D}));
  std::string large(524'288 + 5, '\0');
  large.replace(524'288, 5, "Hello");
  Shroud(large, Hash("abc"));
  EXPECT_EQ(large.substr(524'288), text);
  Shroud(large, Hash("abc"));
  EXPECT_EQ(large.substr(524'288), "Hello");
}

TEST(QDB, FindsItemsHoweverTheirWriterHasSortedThem) {
  const TTemporaryFolder disk;
  WriteFile(disk / "a.mlg", MadeStore({{"Count", Number(7), true},
                                       {"Flag", "\1", true},
                                       {"Text", std::string("abc\0d", 5), true},
                                       {"co-op.jpg", "1"},
                                       {"coat.jpg", "2", false, true},
                                       {"Coop.jpg", "3"},
                                       {"\xE9t\xE9.jpg", "4"}}));
  TQDB store;
  store.ReadOnly = true;
  store.SetFileName(disk / "a.mlg");
  EXPECT_EQ(store.GetCount(), 4);
  EXPECT_EQ(store.GetStrByKey("CO-OP.JPG") + store.GetStrByKey("coat.jpg") + store.GetStrByKey("coop.jpg") +
                store.GetStrByKey("\xC9T\xC9.jpg"),
            "1234");
  EXPECT_THROW(store.GetStrByKey("none"), EQDBBadKey);
  EXPECT_EQ(store.AdminGetInteger("count"), 7);
  EXPECT_EQ(store.AdminGetInteger("Flag"), 0) << "no number of four bytes";
  EXPECT_TRUE(store.AdminGetBoolean("Flag"));
  EXPECT_FALSE(store.AdminGetBoolean("Text"));
  EXPECT_EQ(store.AdminGetString("Text"), "abc");
  EXPECT_THROW(store.AdminGetString("none"), EQDBBadKey);
}

TEST(QDB, WalksDeletesAndIsWrittenAgain) {
  const TTemporaryFolder disk;
  const std::string path = disk / "new.QDB";
  {
    TQDB store;
    store.SetFileName(disk / "new");
  }
  EXPECT_EQ(FileSize(path), 21);
  WriteFile(path, MadeStore({{"c", "3"}, {"b", "2"}, {"a1", "1"}, {"a2", "12"}}, "secret"));
  TQDB store;
  EXPECT_THROW(store.SetFileName(path), EQDBInvalidPW);
  EXPECT_EQ(store.GetFileName(), "");
  store.OnDemandPassword = [] { return "secret"; };
  store.SetFileName(path);
  store.Filter = "a>";
  store.LastItem();
  EXPECT_EQ(store.CurrentKey(), "a2");
  EXPECT_EQ(store.Get() + store.Get(), "1212");
  EXPECT_EQ(store.CacheFrequency(), 50);
  store.PrevItem();
  store.PrevItem();
  EXPECT_EQ(store.CurrentKey(), "a1");
  store.NextItem();
  EXPECT_EQ(store.CurrentKey(), "a2");
  store.FirstItem();
  EXPECT_EQ(store.CurrentKey(), "a1");
  std::string controls; // what can be done in them
  store.QDBStateChanged = [&](const TQDBState &state) { controls += state.CanEdit ? 'e' : state.CanPost ? 'p' : '-'; };
  store.DoEdit();
  store.DoCancel();
  store.DoInsert();
  store.DoPost();
  EXPECT_EQ(controls, "pepe");
  store.DoDelete();
  WriteFile(path, "another program's");
  store.CloseQDB();
  EXPECT_EQ(ReadFile(path), "another program's");
  store.Filter.clear();
  store.SetFileName(disk / "1.new.QDB");
  EXPECT_EQ(store.GetCount(), 3);
  EXPECT_EQ(store.GetStrByKey("b"), "2") << "still under its password";
}

TEST(QDB, OtherFilesAndCutOnesAreRefused) {
  const TTemporaryFolder disk;
  const std::string good = MadeStore({{"a", "1"}, {"b", "2"}}), path = disk / "a.mlg";
  for (size_t length = 0; length < good.size(); ++length) {
    WriteFile(path, good.substr(0, length));
    TQDB store;
    EXPECT_THROW(store.SetFileName(path), EQDBFileError) << length;
  }
  for (const char *text : {"Just a text", "QDB and more of it"}) {
    WriteFile(path, text);
    EXPECT_THROW(TQDB().SetFileName(path), EQDBFileError);
    EXPECT_EQ(ReadFile(path), text);
  }
}

TEST(QDBFilter, SaysWhichKeysPass) {
  const struct {
    const char *filter, *key;
    bool passes;
  } simple[] = {{"photo", "Photo", true}, {"photo", "photos", false}, {"photo>", "photos", true},
                {"<oto", "photo", true},  {"oto", "photo", false},    {"", "x", true}},
    patterns[] = {{"^ab", "abc", true},      {"^bc", "abc", false},  {"bc$", "ABC", true},      {"b$", "abc", false},
                  {"%new", "old new", true}, {"%ew", "new", false},  {"old&", "old new", true}, {":d:d", "a12", true},
                  {":a:d", "12", false},     {"[a-c]x", "bx", true}, {"[^a]x", "ax", false},    {"a.c", "abc", true},
                  {"\\\\.c", "abc", false},  {"[ab", "zz", true},    {"a^b", "zz", true}};
  for (const auto &[filter, key, passes] : simple) EXPECT_EQ(PassesSimply(key, filter, false), passes) << filter;
  for (const auto &[filter, key, passes] : patterns) EXPECT_EQ(PassesPattern(key, filter, false), passes) << filter;
}
