// Brings any text that arrives by mail into one single-byte page, Windows-1252, so that all later matching
// works on bytes. Letters of other alphabets that are drawn like a Latin one become that letter. A character
// that the page can't hold becomes one of the five bytes that Windows-1252 leaves undefined, by its script,
// and the zone counts tell how many there were.
//
// Conversions write to the bytes of `result`, which may be the source itself: the output is never longer.
#pragma once
#include "engine/blocks/Block.h"
#include "engine/scoring/mime/ZoneCount.h"

enum TCharsetFamily : uint16_t {
  cfUnknown = 0,
  cfWindows = 1,
  cfIso8859 = 2,
  cfUnicode = 3,    // index 0 is UTF-8, 1 is UTF-7
  cfSingleByte = 4, // 0 is ASCII, 1 KOI8, 2 and 3 the pages of DOS, 4 Macintosh
  cfIso2022 = 5,
  cfDoubleByte = 6,
};

/// What stands for a character that Windows-1252 can't hold.
enum TCharMarker : uint8_t {
  cmCyrillic = 0x81,
  cmGreek = 0x8D, // and combining marks
  cmOther = 0x8F,
  cmAsian = 0x90,
};

class TCharset {
public:
  TBlock Name; // as found: a view of the text it stood in
  uint16_t Index = 0;
  uint16_t Family = cfUnknown;
  TZoneCount Zones;

  void Clear() { *this = TCharset(); }
  bool Exists() const { return !IsEmptyBlock(Name); }
  /// An empty name changes nothing.
  void SetName(TBlock name);

  /// These count Cyrillic and Greek letters that become Latin ones.
  uint8_t UcToCp1252(uint32_t codePoint);
  uint8_t WcpToCp1252(uint8_t byte);
  uint8_t IsoToCp1252(uint8_t byte);
  uint8_t AltToCp1252(uint8_t byte);

  /// False when the charset isn't known: the text is then left alone, unless it is plainly ISO-2022.
  bool BlockToCp1252(TBlock source, TBlock &result);
  void BlockWcptoCp1252(TBlock source, TBlock &result);
  void BlockIsotoCp1252(TBlock source, TBlock &result);
  void BlockAlttoCp1252(TBlock source, TBlock &result);
  void BlockUtftoCp1252(TBlock source, TBlock &result);
  void BlockUtf8toCp1252(TBlock source, TBlock &result);
  void BlockUtf7toCp1252(TBlock source, TBlock &result);
  void Block2022ToCp1252(TBlock source, TBlock &result);
  void BlockDbcsToCp1252(TBlock source, TBlock &result);

  /// When the text begins with an escape sequence, skips it and returns its number, else -1.
  static int GetIso2022Esc(TBlock &text);
  /// Six escape sequences and no unknown one before them.
  static bool isBlockIso2022(TBlock text);

  /// Counts every byte of a converted text and turns the markers into "?", in place.
  void ZoneUpdate(TBlock text);
  uint32_t getZones(int zone) const { return Zones[zone]; }
  void AddZoneCounts(const TCharset &other) { Zones.Add(other.Zones); }
  /// Test 0, 2, 3: are there controls, punctuation, digits? 1: mostly Latin? 4 to 9: is the zone of that
  /// number too frequent for a Latin text?
  bool CheckZone(int test) const;

private:
  template <class TConvert> static void ConvertBytes(TBlock source, TBlock &result, TConvert convert);
  void Decode2022toCp1252(int set, TBlock segment, TBlock &result);
};

/// Family in the high 16 bits, index in the low ones; 0 for an unknown name.
uint32_t GetCharsetInfo(TBlock name);
/// cmOther when Windows-1252 has nothing near it.
uint8_t UcToCp1252(uint32_t codePoint);
/// The character of a byte of Windows-125x, ISO-8859-x; 0xFFFF when undefined.
uint32_t WcpToUc(uint8_t byte, int index);
uint32_t IsoToUc(uint8_t byte, int index);

/// The first character and its length; a byte that begins no valid sequence is a character of its own.
int Utf8toUc(TBlock text, uint32_t &codePoint);
int getUtf8SeqLen(TBlock text);
bool BlockContainUtf8(TBlock text);
