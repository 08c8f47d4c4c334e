/*
 * Pins down how the open hash table under the hash file behaves: its growth, the slots it picks,
 * which keys it takes as equal and what deleted slots do to a search. The slot tests matter beyond
 * speed, because saved files hold the slots as they are. Two containers built on the table follow:
 * THashObject, which owns the objects stored with its keys, and THashCount, which ranks keys by a
 * counter. An index from FindKey or First is what the other calls work on, with -1 for none.
 */
#include "engine/hashing/HashCount.h"
#include "engine/hashing/HashObject.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

std::string KeyAt(const THashTab &table, int32_t index) {
  std::string key;
  table.getStr(index, key);
  return key;
}

// Both ends are included. The number serves as key text and as data, so a lookup can be checked
// against its own key.
void InsertNumbers(THashTab &table, int first, int last) {
  for (int i = first; i <= last; ++i) ASSERT_TRUE(table.Insert(std::to_string(i), static_cast<uint32_t>(i)));
}

} // namespace

TEST(HashTab, GrowsThroughFixedSizes) {
  THashTab table;
  EXPECT_EQ(table.FindKey("a"), -1);
  // A capacity of 32 has 32 * 1.25 = 40 slots. The 33rd key doubles the capacity to 64, with 80
  // slots.
  InsertNumbers(table, 1, 32);
  EXPECT_EQ(table.Capacity(), 32);
  EXPECT_EQ(table.TableSize(), 40);
  InsertNumbers(table, 33, 33);
  EXPECT_EQ(table.Capacity(), 64);
  EXPECT_EQ(table.TableSize(), 80);
  table.SetCapacity(118);
  EXPECT_EQ(table.TableSize(), 148) << "147.5 goes to the even neighbour";
  table.SetCapacity(32);
  EXPECT_EQ(table.Capacity(), 118) << "never less than the entries";
  // Compress goes down to the 33 entries exactly, where SetCapacity(32) changed nothing. The loop
  // then shows that each key kept its number through all the moves.
  table.Compress();
  EXPECT_EQ(table.Capacity(), 33);
  for (int i = 1; i <= 33; ++i) EXPECT_EQ(table.GetData(table.FindKey(std::to_string(i))), static_cast<uint32_t>(i));
}

// A loaded file brings its slots along, so a key must hash to the slot it had when it was saved.
// Another rounding or hash would still pass most tests here and yet miss keys in existing files.
TEST(HashTab, PutsKeysWhereFilesExpectThem) {
  const struct {
    const char *key;
    int32_t capacity, index;
  } tests[] = {{"abc", 32, 15},
               {"tr", 118, 14},
               // With the product rounded to a double these stand elsewhere.
               {"user85@example.org", 100000, 67131},
               {"user156@example.org", 100000, 123850},
               {"user217@example.org", 100000, 204}};
  for (const auto &test : tests) {
    THashTab table;
    table.SetCapacity(test.capacity);
    int32_t index;
    EXPECT_TRUE(table.InsertKey(test.key, 0, index));
    EXPECT_EQ(index, test.index) << test.key;
  }
}

TEST(HashTab, OptionsDecideWhichKeysAreEqual) {
  // The literals are split after the escape because the c that follows would be read as one more
  // hexadecimal digit. LowerKeys folds case but tells \xE9 from E; AsciiLowerKeys takes both as
  // the same letter; AsciiKeys drops the accent but keeps case, so \xC9 equals E while e doesn't.
  const struct {
    uint32_t options;
    const char *a, *b;
    bool equal;
  } tests[] = {{THashTab::LowerKeys, "Example", "EXAMPLE", true},
               {THashTab::ExactKeys, "Example", "EXAMPLE", false},
               {THashTab::LowerKeys,
                "\xE9"
                "cole",
                "ECOLE", false},
               {THashTab::AsciiLowerKeys,
                "\xE9"
                "cole",
                "ECOLE", true},
               {THashTab::AsciiKeys,
                "\xC9"
                "cole",
                "Ecole", true},
               {THashTab::AsciiKeys, "ecole", "Ecole", false}};
  for (const auto &test : tests) {
    THashTab table(test.options);
    EXPECT_TRUE(table.Insert(test.a, 0));
    EXPECT_EQ(table.Exists(test.b), test.equal) << test.a << " " << test.b;
    // Insertion must agree with the search: it returns false exactly when the key counts as known.
    EXPECT_EQ(table.Insert(test.b, 0), !test.equal);
  }
  THashTab table;
  EXPECT_FALSE(table.Insert("", 0));
}

TEST(HashTab, DeletedSlotsNeitherHideKeysNorLetThemStandTwice) {
  THashTab table;
  InsertNumbers(table, 1, 32);
  for (int i = 1; i <= 16; ++i) table.Delete(table.FindKey(std::to_string(i)));
  // These keys may lie behind slots that were freed. An insertion that took the first free slot
  // without looking further would store them a second time.
  for (int i = 17; i <= 32; ++i) EXPECT_FALSE(table.Insert(std::to_string(i), 0)) << i;
  EXPECT_EQ(table.Count(), 16);
  // Until no slot is empty any more: a search must end all the same.
  for (int i = 100; i < 2000; ++i) {
    // The 1900 pairs of insertion and deletion use up the empty slots, though only 16 keys remain.
    // Freed slots must be used again, or the table would grow past 40 slots.
    EXPECT_TRUE(table.Insert(std::to_string(i), 0));
    table.Delete(table.FindKey(std::to_string(i)));
  }
  EXPECT_EQ(table.TableSize(), 40);
  // No empty slot is left to stop this search, so it has to end after one round of the table.
  EXPECT_EQ(table.FindKey("absent"), -1);
  EXPECT_TRUE(table.Exists("17"));
}

TEST(HashTab, DuplicatesAreListedOnceEach) {
  THashTab table(THashTab::LowerKeys | THashTab::Duplicates);
  // With Duplicates the key stands three times, with the numbers 1, 3 and 4, and Insert returns
  // true each time.
  for (uint32_t data : {1u, 2u, 3u, 4u}) EXPECT_TRUE(table.Insert(data == 2 ? "other" : "Key", data));
  int32_t index = table.FindKey("key");
  table.Delete(index);
  for (int i = 0; i < 200; ++i) { // leaves no slot empty
    table.Insert(std::to_string(i), 0);
    table.Delete(table.FindKey(std::to_string(i)));
  }
  std::vector<uint32_t> found;
  // Without an empty slot the walk could come past its start and list entries again. The expected
  // result holds 3 and 4 once each; their order depends on the slots and isn't checked.
  for (index = table.FindKey("key"); index >= 0; table.NextSame(index)) found.push_back(table.GetData(index));
  EXPECT_THAT(found, testing::UnorderedElementsAre(3u, 4u));
}

TEST(HashTab, FindsTheLongestPrefix) {
  THashTab table;
  table.Insert("foo", 0);
  table.Insert("foob", 0);
  TBlock prefix;
  table.FindPrefix("FOOBAR", prefix);
  // The result is a piece of the text searched, in capitals, and not the stored key foob. Both
  // keys are prefixes and the longer one wins.
  EXPECT_EQ(prefix.View(), "FOOB");
  table.FindPrefix("fo", prefix);
  EXPECT_FALSE(prefix.Ptr);
}

TEST(HashTab, ListsItsKeys) {
  THashTab table;
  InsertNumbers(table, 1, 3);
  TBlockList list;
  table.FillBlockList(list);
  EXPECT_EQ(list.Count(), 3);
  // Filled beforehand, so the null pointer proves that getBlock clears its result for an index
  // beyond the 40 slots.
  TBlock key = "x";
  table.getBlock(99, key);
  EXPECT_FALSE(key.Ptr);
  // An index of -1 gives 0, so the result of a failed FindKey can be passed straight on.
  EXPECT_EQ(table.GetData(-1), 0u);
}

TEST(HashObject, OwnsWhatItTook) {
  THashObject<std::string> table;
  auto first = std::make_unique<std::string>("1"), second = std::make_unique<std::string>("2");
  EXPECT_TRUE(table.InsertObject("key", std::move(first)));
  EXPECT_FALSE(table.InsertObject("KEY", std::move(second)));
  // The object is moved only if the key is new. After a refusal the caller still owns it, even
  // though std::move was written at the call.
  EXPECT_TRUE(second);
  EXPECT_EQ(*table.getStrObject("Key"), "1");
  table.Delete(table.FindKey("key"));
  EXPECT_FALSE(table.getStrObject("key"));
}

TEST(HashCount, RanksByCount) {
  THashCount counter;
  counter.incBlockCount("a", 1);
  counter.incBlockCount("b", 5);
  counter.incBlockCount("A", 1);
  TBlock key;
  counter.getSortedBlock(0, key);
  EXPECT_EQ(key.View(), "b");
  EXPECT_EQ(counter.getSortedValue(0), 5);
  // A count raised after a ranking was asked for must show in the next one: a goes from 2 to 11
  // and passes b with 5.
  counter.incBlockCount("a", 9);
  EXPECT_EQ(counter.getSortedValue(0), 11);
  EXPECT_EQ(counter.getSortedValue(2), 0);
  // The keys 0 to 499 join a and b, which makes 502. Keys whose i % 7 is 0 count nothing but are
  // ranked all the same.
  for (int i = 0; i < 500; ++i) counter.incBlockCount(std::to_string(i), i % 7);
  const std::vector<int32_t> sorted = counter.Sort();
  EXPECT_EQ(sorted.size(), 502u);
  for (size_t i = 1; i < sorted.size(); ++i) EXPECT_GE(counter.GetValue(sorted[i - 1]), counter.GetValue(sorted[i]));
}

TEST(HashCount, LeavesEqualCountsInTheirFixedOrder) {
  // Each round exchanges equal counts around the middle: 0123, 3210, then each half by itself.
  THashCount counter;
  std::vector<std::string> bySlot, sorted;
  for (const char *key : {"a", "b", "c", "d"}) counter.incBlockCount(key, 1);
  // Slot order, which the hash decides and not the order of insertion, is what Sort begins with.
  for (int32_t index = counter.First(); index >= 0; counter.Next(index)) bySlot.push_back(KeyAt(counter, index));
  for (int32_t index : counter.Sort()) sorted.push_back(KeyAt(counter, index));
  // Turning round each half of 3210 gives 2301. A stable sort would leave 0123 and fail here.
  EXPECT_THAT(sorted, ElementsAre(bySlot[2], bySlot[3], bySlot[0], bySlot[1]));
}
