// Addresses and identifiers that hold a clock.
#include "engine/blocks/BlockDecode.h"
#include "engine/scoring/message/MimeOleBound.h"
#include "engine/scoring/message/MimeOleId.h"
#include "engine/scoring/message/ThreadIndex.h"
#include <gmock/gmock.h>

namespace {

constexpr TTime NewYear2007 = 1167642000; // 09:00:00 UTC

// Keeps the three values consistent: local time is UTC plus the zone, which is positive east of
// Greenwich.
TBlockDate Date(TTime time, int32_t zoneSeconds = 0) {
  TBlockDate date;
  date.UtcTime = time;
  date.LocalTime = time + zoneSeconds;
  date.ZoneSeconds = zoneSeconds;
  return date;
}

TEST(Ip, ClassesAndNetworks) {
  const struct {
    const char *Text;
    char NetClass;
    bool Invalid, Private, Unassigned;
  } cases[] = {
      {"172.20.1.1", 'B', false, true, false},    {"172.32.0.255", 'B', false, false, false},
      {"192.168.3.255", 'C', false, true, false}, {"192.0.2.255", 'C', true, false, false},
      {"224.0.0.1", 'D', true, false, false},     {"250.0.0.1", 'E', true, false, false},
      {"10.255.255.255", 'A', true, true, false}, {"103.1.2.3", 'A', false, false, true},
      {"128.1.255.255", 'B', true, false, false},
  };
  for (const auto &c : cases) {
    TIp ip;
    ip.SetBlock(c.Text);
    EXPECT_EQ(ip.Text, c.Text);
    EXPECT_EQ(ip.NetClass, c.NetClass) << c.Text;
    EXPECT_EQ(ip.Invalid, c.Invalid) << c.Text;
    EXPECT_EQ(ip.Private, c.Private) << c.Text;
    EXPECT_EQ(ip.Unassigned, c.Unassigned) << c.Text;
  }
  TIp ip;
  ip.SetValue(0x0A010203);
  ip.SetValue(0);
  EXPECT_TRUE(ip.Invalid);
  EXPECT_EQ(ip.HexText, "0A010203");
}

TEST(MimeOleId, ReadsClockAndAddress) {
  // In the first case 007 is the counter, 01c72d83 and 37989680 are the halves of the clock, and
  // 0100a8c0 holds the address backwards: c0.a8.00.01 is 192.168.0.1. Without digits in front of
  // the eight the counter is -1. Two dollar signs make the form, even with nothing readable
  // between them.
  const struct {
    const char *Id;
    bool IsOle;
    uint32_t Flags;
    int32_t Counter;
  } cases[] = {
      {"<00701c72d83$37989680$0100a8c0@pc>", true, 0, 7},
      {"01c72d83$37989680$000000e0@pc", true, TMimeOleId::WrongIp, -1}, // 224.0.0.0
      {"01072d83$37989680$0100a8c0@pc", true, TMimeOleId::WrongTime, -1},
      {"1c72d83$37989680$0100a8c0@pc", true, TMimeOleId::ShortTime, -1},
      {"01c72d83$3798968z$0100a8c0@pc", true, TMimeOleId::NotHexa, -1},
      {"a$b$c@pc", true, 0, -1},
      {"01c72d83.37989680@pc", false, 0, -1},
  };
  for (const auto &c : cases) {
    TMimeOleId id;
    id.Parse(c.Id, Date(NewYear2007));
    EXPECT_EQ(id.IsOle, c.IsOle) << c.Id;
    EXPECT_EQ(id.Flags, c.Flags) << c.Id;
    EXPECT_EQ(id.Counter, c.Counter) << c.Id;
  }
  TMimeOleId id;
  id.Parse(cases[0].Id, Date(NewYear2007));
  EXPECT_EQ(id.UnixTime, NewYear2007);
  EXPECT_NEAR(id.DateTime, Tt2Dt(NewYear2007), 1e-6);
  EXPECT_EQ(id.Ip.Text, "192.168.0.1");
}

TEST(MimeOleBound, TakesTheZoneOff) {
  TMimeOleBound bound;
  // The last 16 digits are a clock in local time, here 10:00. Taking off the zone of 3600 seconds
  // gives 09:00 UTC, which in steps of 100 nanoseconds is 36,000,000,000 less.
  bound.Parse("----=_NextPart_000_0001_01C72D8B.995C1000", Date(NewYear2007), 3'600);
  EXPECT_TRUE(bound.IsOle);
  EXPECT_FALSE(bound.Bad);
  EXPECT_EQ(bound.UnixTime, NewYear2007 + 3'600);
  EXPECT_EQ(bound.UtcTime, NewYear2007);
  EXPECT_EQ(bound.UtcFileTime, bound.FileTime - 36'000'000'000);
  EXPECT_EQ(bound.Counter, 1);
  // The form is still recognized, but two characters that aren't hexadecimal spoil the clock.
  bound.Parse("----=_NextPart_000_0001_01C72D8B.995C10ZZ", Date(NewYear2007), 3'600);
  EXPECT_TRUE(bound.Bad);
  bound.Parse("b1", Date(NewYear2007), 0);
  EXPECT_FALSE(bound.IsOle);
}

// Builds an index around a chosen clock: its eight bytes with the highest first, then zeros up to
// the length. Byte 14 lies in the identifier behind the clock and carries its variant, so it is
// set apart.
std::string Index(uint64_t fileTime, size_t length, uint8_t variant) {
  std::string bytes, encoded;
  for (int shift = 56; shift >= 0; shift -= 8) bytes += static_cast<char>(fileTime >> shift);
  bytes.resize(length);
  if (length > 14) bytes[14] = static_cast<char>(variant);
  StrBase64(bytes, false, Base64Chars, '=', encoded);
  return encoded;
}

TEST(ThreadIndex, KnowsWrongOnes) {
  // 11,644,473,600 seconds lie between 1601, where file times begin, and 1970. One second has ten
  // million steps.
  const auto fileTime = [](TTime time) { return static_cast<uint64_t>(time + 11'644'473'600) * 10'000'000; };
  constexpr TTime day = 86'400;
  TBlockDate none;
  // Stands for a mail whose date can't be read, so the index has nothing to be compared with.
  none.Error = true;
  // A length is right if it is 22 plus a multiple of 5, so 27 passes and 21 doesn't. An index
  // younger than the mail is wrong, even by the one hour of its zone. Without a date the year 2000
  // is the lower bound: 946,684,799 is the last second before it.
  const struct {
    std::string Index;
    TBlockDate Date;
    bool Bad;
  } cases[] = {
      {Index(fileTime(NewYear2007 - day), 22, 0x81), Date(NewYear2007), false},
      {Index(fileTime(NewYear2007 - day), 27, 0x81), Date(NewYear2007), false},
      {Index(fileTime(NewYear2007 - day), 21, 0x81), Date(NewYear2007), true},
      {Index(fileTime(NewYear2007 - day), 22, 0x41), Date(NewYear2007), true},
      {Index(fileTime(NewYear2007 + 13 * day), 22, 0x81), Date(NewYear2007), true},
      {Index(fileTime(NewYear2007 + 3'600), 22, 0x81), Date(NewYear2007, 3'600), true},
      {Index(fileTime(946'684'799), 22, 0x81), none, true},
      {Index(fileTime(NewYear2007), 22, 0x81), none, false},
  };
  for (const auto &c : cases) {
    TThreadIndex index;
    index.Parse(c.Index, c.Date);
    EXPECT_TRUE(index.Present);
    EXPECT_EQ(index.Bad, c.Bad) << &c - cases;
  }
}

} // namespace
