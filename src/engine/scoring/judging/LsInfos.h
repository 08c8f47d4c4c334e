// The records and functions by which a program asks the scoring library "antispam". It loads the library by path and
// binds the functions by their names. Both sides include this header, so that the layout can't differ.
//
// Sizes are checked by the functions that take a record. -1: the record is wrong. -2: there is no message. -3: an
// error, told in "exceptions.log" beside the library.
#pragma once
#include "engine/blocks/Block.h"
#include <cstddef>
#include <cstdint>

/// In the options of both setups.
enum TLsOption : uint32_t {
  loSpam = 1,
  loVirus = 2,
  loNotification = 4,
  loEasternCharsets = 8, // they speak for nothing bad; one setup is enough, here and for the next
  loAsianCharsets = 16,
  loCommercial = 32,
  loSuspect = 64,
};

struct TLsUserSetup {
  int32_t Size = sizeof(TLsUserSetup);
  int32_t MinTimeZone = -100;
  int32_t MaxTimeZone = 200;
  int32_t ScoreTimeZone = 0;
  uint32_t Options = loSpam | loVirus | loNotification;
};

struct TLsFilterSetup {
  int32_t Size = sizeof(TLsFilterSetup);
  uint32_t Options = loSpam | loVirus | loNotification;
};

enum TLsFlag : uint32_t {
  lfCauseLine = 0x1,      // the rebuilt header tells the causes
  lfFile = 0x2,           // Data is the name of a file
  lfRewriteFile = 0x4,    // with lfFile: give it the rebuilt header
  lfNoLimits = 0x8,       // go on when the verdict is clear
  lfPersonalLists = 0x10, // nothing but the personal lists
  lfHeaderOnly = 0x40,
  lfParseOnly = 0x80,
  lfAddScore = 0x100, // Score holds a score of the caller's own
};

/// What a message's state can be.
enum TLsState : int32_t {
  lsClean = 0,
  lsSpam = 1,
  lsVirus = 2,
  lsNotification = 3,
  lsSuspect = 6,
  lsCommercialSender = 10,
  lsCommercial = 11,
  lsDirectCommercial = 12,
};

struct TLsInfos {
  int32_t Size;
  uint32_t Flags;
  const char *Data;
  int32_t DataLen;
  const char *InfoText1; // the address that the message was fetched from
  const char *InfoText2; // and its display name
  const char *SubjectTag;
  TBlock PersonalList1;
  TBlock PersonalList2;
  int32_t DicoChoice; // 0: the library's own keywords, else those of the file beside it
  char *OutBuf;       // gets the rebuilt header
  int32_t OutSize;
  const TLsUserSetup *UserSetup; // null: the default, as for the next
  const TLsFilterSetup *FilterSetup;
  int32_t HeaderLen;
  int32_t OutLen;
  int32_t State;
  int32_t Score;
  char *CauseBuf;
  int32_t CauseSize;
  int32_t Reserved;
};

static_assert(sizeof(TLsUserSetup) == 20 && sizeof(TLsFilterSetup) == 8);
static_assert(sizeof(void *) != 8 || (sizeof(TLsInfos) == 152 && offsetof(TLsInfos, Score) == 132));
static_assert(sizeof(void *) != 4 || (sizeof(TLsInfos) == 92 && offsetof(TLsInfos, Score) == 76));

extern "C" {
using TLsSpamFilter = int32_t(TLsInfos *infos);
using TLumasieveNotes = int32_t(const char *data, int32_t length, const char *text, const char *text2,
                                const char *text3);
}
