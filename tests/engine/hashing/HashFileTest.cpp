/*
 * Checks that a THashFile comes back from its saved image with the same keys, slots, numbers and
 * records, and that the bytes of the image stay as existing files have them. Most tests fill a
 * table, turn it into a string with ImageOf and load that string or inspect it number by number.
 * Put and Number write and read the four-byte fields, which lets the damage test change one field
 * of a good image at a time. A refused image has to leave a table that is empty and can still be
 * filled.
 */
#include "engine/hashing/HashFile.h"
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>

namespace {

std::string ImageOf(const THashFile &table) {
  std::string image;
  table.SaveToStream(image);
  return image;
}

// Keys go in with a capital U while the tests ask for them in small letters, so each lookup also
// passes through the folding of case. The number stored with a key is its i.
struct TSetOf : THashFile {
  explicit TSetOf(int count) {
    for (int i = 0; i < count; ++i) Insert("User" + std::to_string(i) + "@example.org", static_cast<uint32_t>(i));
  }
};

void ExpectSameEntries(const THashFile &a, const THashFile &b) {
  // The loop below takes its limit from a, so tables of different size must not reach it. The
  // assertion leaves only this helper, not the calling test.
  ASSERT_EQ(a.TableSize(), b.TableSize());
  EXPECT_EQ(a.Capacity(), b.Capacity());
  EXPECT_EQ(a.Count(), b.Count());
  // Goes by slot and not by key: equal contents in other slots count as a difference.
  for (int32_t i = 0; i < a.TableSize(); ++i) {
    std::string keyA, keyB;
    a.getStr(i, keyA);
    b.getStr(i, keyB);
    EXPECT_EQ(keyA, keyB) << i;
    EXPECT_EQ(a.GetData(i), b.GetData(i)) << i;
  }
}

// Lowest byte first, whatever the machine's own order: 300 is written as 2C 01 00 00.
void Put(std::string &image, size_t offset, uint32_t number) {
  for (int i = 0; i < 4; ++i) image[offset + static_cast<size_t>(i)] = static_cast<char>(number >> (8 * i));
}

uint32_t Number(const std::string &image, size_t offset) {
  uint32_t number = 0;
  // Starts with the highest byte, at offset + 3. Without the cast to uint8_t a byte from 0x80 up
  // would be extended with its sign and spoil the bits above it.
  for (int i = 3; i >= 0; --i) number = number << 8 | static_cast<uint8_t>(image[offset + static_cast<size_t>(i)]);
  return number;
}

} // namespace

TEST(HashFile, ImageHasTheFormatOfOldFiles) {
  THashFile table;
  table.Insert("ABC", 7);
  const std::string image = ImageOf(table);
  // One leading byte, a header of 12 numbers, 40 slots of 16 bytes and the 3 characters of the
  // key: 692 bytes.
  ASSERT_EQ(image.size(), 1 + 48 + 40 * 16 + 3u);
  EXPECT_EQ(image[0], 'H');
  // Offsets and the total leave out the leading byte. The slots begin at 48 and take 640 bytes, so
  // the keys begin at 688, which is index 689 of the image; the total is 691 and not 692.
  const uint32_t header[] = {48 + 640 + 3, 1, 40, 32, 1, 0, 48, 640, 688, 3, 0, 0};
  for (size_t i = 0; i < std::size(header); ++i) EXPECT_EQ(Number(image, 1 + 4 * i), header[i]) << i;
  // Slot 15 begins at 1 + 48 + 15 * 16 = 289. Its second number is the length of the key, the
  // third the key's offset in the key area, the last the number given to Insert.
  const uint32_t slot[] = {15, 3, 0, 7};
  for (size_t i = 0; i < std::size(slot); ++i) EXPECT_EQ(Number(image, 1 + 48 + 15 * 16 + 4 * i), slot[i]) << i;
  EXPECT_EQ(image.substr(689), "abc");
}

TEST(HashFile, SavedKeysComeBackInTheSameSlots) {
  const TTemporaryFolder folder;
  TSetOf table(1000);
  THashFile loaded;
  // The deletion leaves a gap among the slots, so the comparison covers a freed slot as well.
  table.Delete(table.FindKey("user5@example.org"));
  table.SaveToFile(folder / "set.dat");
  EXPECT_TRUE(loaded.LoadFromFile(folder / "set.dat"));
  ExpectSameEntries(table, loaded);
  EXPECT_TRUE(loaded.Exists("USER999@example.org"));
  EXPECT_FALSE(loaded.Exists("user5@example.org"));
  EXPECT_FALSE(loaded.InsertStr("user6@example.org"));
  EXPECT_TRUE(loaded.InsertStr("new@example.org"));

  THashFile().SaveToFile(folder / "set.dat");
  EXPECT_TRUE(FileExists(folder / "set.dat")) << "an empty set writes nothing";
  EXPECT_FALSE(loaded.LoadFromFile(folder / "missing.dat"));
  // 1000 keys less the deleted one, plus the new one. A file that can't be read leaves the table
  // as it was, unlike a damaged image.
  EXPECT_EQ(loaded.Count(), 1000);
}

TEST(HashFile, Records) {
  THashFile table;
  table.SetRecSize(8);
  int32_t index;
  for (const char *key : {"a", "b", "c"}) {
    table.NewKey(key, index);
    // Both views have an explicit length, since a plain literal would end at its first zero. A new
    // record starts with all its bytes zero.
    EXPECT_EQ(std::string_view(table.GetRecord(index), 8), std::string_view("\0\0\0\0\0\0\0\0", 8));
    // One character is copied; the seven zeros behind it end the string that is compared after
    // loading.
    std::copy_n(key, 1, table.GetRecord(index));
  }
  table.Delete(table.FindKey("a"));
  // Two keys still have records of 8 bytes, so the size can't change any more.
  EXPECT_THROW(table.SetRecSize(4), std::logic_error);
  THashFile loaded;
  EXPECT_TRUE(loaded.LoadFromBuf(ImageOf(table)));
  EXPECT_EQ(loaded.RecSize(), 8);
  EXPECT_STREQ(loaded.GetRecord(loaded.FindKey("C")), "c");
  EXPECT_EQ(loaded.GetRecord(loaded.FindKey("a")), nullptr);
}

TEST(HashFile, InsertReplacesTheNumberOfAKnownKey) {
  THashFile table;
  EXPECT_TRUE(table.Insert("a", 1));
  // Insert returns false for a known key and yet replaces its number. insertData, below, leaves
  // the stored number alone and hands it back through its argument.
  EXPECT_FALSE(table.Insert("A", 2));
  EXPECT_EQ(table.GetData(table.FindKey("a")), 2u);
  uint32_t data = 9;
  EXPECT_FALSE(table.insertData("a", data));
  EXPECT_EQ(data, 2u);
  data = 9;
  EXPECT_TRUE(table.insertData("b", data));
  EXPECT_EQ(table.GetData(table.FindKey("b")), 9u);
}

TEST(HashFile, DamagedImagesLeaveItEmpty) {
  const std::string good = ImageOf(TSetOf(10));
  THashFile probe;
  ASSERT_TRUE(probe.LoadFromBuf(good));
  // 49 is the leading byte plus the header. First gives a slot in use, so the damage hits an entry
  // that is really read.
  const auto slotStart = static_cast<size_t>(49 + 16 * probe.First());
  // Several values are chosen to slip past careless arithmetic. 0x10000028 slots of 16 bytes wrap
  // in 32 bits to 640, the true size of the area for 40 slots. The key offset 0xFFFFFFF0 plus a
  // key length of 17 wraps to 1. The others break the agreement between fields, such as 11 entries
  // where ten are stored.
  const struct {
    const char *what;
    size_t offset;
    uint32_t value;
  } damages[] = {{"key offset", slotStart + 8, 0xFFFFFFF0},
                 {"key length", slotStart + 4, 0x7FFFFFFF},
                 {"state", slotStart, 3000},
                 {"slots", 1 + 8, 0x10000028},
                 {"entries", 1 + 16, 11},
                 {"capacity", 1 + 12, 40},
                 {"record size", 1 + 20, 4},
                 {"slot area", 1 + 24, 0xFFFFFFFF},
                 {"key area", 1 + 32, 700},
                 {"total", 1, Number(good, 1) - 1}};
  for (const auto &damage : damages) {
    std::string image = good;
    Put(image, damage.offset, damage.value);
    // Starts with three keys, so a count of 0 shows that the failed load removed them.
    TSetOf table(3);
    EXPECT_FALSE(table.LoadFromBuf(image)) << damage.what;
    EXPECT_EQ(table.Count(), 0) << damage.what;
    EXPECT_TRUE(table.InsertStr("usable")) << damage.what;
  }
  TSetOf table(3);
  EXPECT_FALSE(table.LoadFromBuf(good.substr(0, good.size() - 1)));
  EXPECT_EQ(table.Count(), 0);
  table.InsertStr("kept");
  // 48 bytes are one short of the leading byte and header. This is turned down before the table is
  // touched, so the key stays.
  EXPECT_FALSE(table.LoadFromBuf(good.substr(0, 48)));
  EXPECT_EQ(table.Count(), 1) << "too short to be an image at all";

  std::string empty = ImageOf(THashFile());
  Put(empty, 1 + 20, 0x7FFFFFFF);
  EXPECT_TRUE(table.LoadFromBuf(empty));
  EXPECT_EQ(table.RecSize(), -1) << "the next insertion would take 2 GB";
}

TEST(HashFile, ATableOfTheProgramRefusesChanges) {
  const std::string image = ImageOf(TSetOf(5));
  THashFile table;
  table.LoadFromConstBuf(image);
  // Once filled by LoadFromConstBuf, the table ignores insertion, deletion, resizing and clearing
  // without throwing; only the count and the return value tell.
  EXPECT_FALSE(table.InsertStr("new"));
  table.Delete(table.First());
  table.SetCapacity(100);
  table.Clear();
  EXPECT_EQ(table.Count(), 5);
  EXPECT_TRUE(table.Exists("user1@example.org"));
}
