// What the engine knows about single bytes of Windows-1252 text: the classes each byte belongs to, and
// tables that map every byte to its image in lower case, without accents or in ASCII. Comparisons and
// class tests are one look-up a byte.
#pragma once
// clang-format off: tables read best as they stand
#include <array>
#include <cstdint>
#include <string_view>

// Classes. A mask is an OR of them; a byte "has the mask" when it belongs to at least one of them.
enum TCharClass : uint32_t {
  cbBlank = 0x1,            // 0x01-0x20, not 0x00
  cbLower = 0x2,            // a-z
  cbUpper = 0x4,            // A-Z
  cbDigit = 0x8,            // 0-9
  cbSign = 0x10,            // + -
  cbDot = 0x20,             // .
  cbColon = 0x40,           // :
  cbComma = 0x80,           // ,
  cbDash = 0x100,           // -
  cbLess = 0x200,           // <
  cbEqual = 0x400,          // =
  cbGreater = 0x800,        // >
  cbQuote = 0x1000,         // " '
  cbSemicolon = 0x2000,     // ;
  cbAt = 0x4000,            // @
  cbNbsp = 0x8000,          // the no-break space
  cbLowerAccent = 0x10000,  // accented small letters
  cbHexa = 0x20000,         // 0-9 A-F a-f
  cbPunct = 0x40000,        // ends a word
  cbAccentMark = 0x100000,  // ^ ` ~
  cbMailSpecial = 0x200000, // stands in mail addresses beside letters and digits
  cbUrlSpecial = 0x400000,  // stands in web addresses beside letters and digits
  cbUnsafe = 0x800000,      // never stands in a web address as itself
  cbCombinator = 0x1000000, // + , >
  cbSentencePunct = 0x2000000,
  cbParen = 0x4000000,       // ( )
  cbUpperAccent = 0x8000000, // accented capitals
  cbVowel = 0x10000000,      // a e i o u y in both cases
  cbConsonant = 0x20000000,  // the other twenty letters in both cases
  cbCurrency = 0x40000000,
  cbPipe = 0x80000000, // |
};

/// The classes of every byte.
class TClassTable {
public:
  constexpr uint32_t operator[](char c) const { return classes_[static_cast<uint8_t>(c)]; }
  constexpr bool Has(char c, uint32_t mask) const { return ((*this)[c] & mask) != 0; }

  constexpr TClassTable &Add(uint32_t mask, uint8_t first, uint8_t last) {
    for (unsigned c = first; c <= last; ++c) classes_[c] |= mask;
    return *this;
  }
  constexpr TClassTable &Add(uint32_t mask, std::string_view chars) {
    for (char c : chars) classes_[static_cast<uint8_t>(c)] |= mask;
    return *this;
  }

private:
  std::array<uint32_t, 256> classes_{};
};

/// An image for every byte; a new table maps each byte to itself.
class TByteTable {
public:
  constexpr TByteTable() {
    for (unsigned c = 0; c < 256; ++c) images_[c] = static_cast<uint8_t>(c);
  }
  constexpr uint8_t operator[](char c) const { return images_[static_cast<uint8_t>(c)]; }

  constexpr TByteTable &Map(uint8_t first, uint8_t last, uint8_t image) {
    for (unsigned c = first; c <= last; ++c) images_[c] = image;
    return *this;
  }
  constexpr TByteTable &Map(uint8_t c, uint8_t image) { return Map(c, c, image); }
  constexpr TByteTable &Shift(uint8_t first, uint8_t last, int distance) {
    for (unsigned c = first; c <= last; ++c) images_[c] = static_cast<uint8_t>(static_cast<int>(c) + distance);
    return *this;
  }

private:
  std::array<uint8_t, 256> images_{};
};

/// A set of bytes.
class TByteSet {
public:
  constexpr TByteSet() = default;
  constexpr explicit TByteSet(std::string_view chars) { Add(chars); }
  constexpr bool Has(char c) const {
    const auto b = static_cast<uint8_t>(c);
    return (bits_[b / 64] >> (b % 64) & 1) != 0;
  }
  constexpr TByteSet &Add(uint8_t first, uint8_t last) {
    for (unsigned c = first; c <= last; ++c) bits_[c / 64] |= uint64_t(1) << (c % 64);
    return *this;
  }
  constexpr TByteSet &Add(std::string_view chars) {
    for (char c : chars) Add(static_cast<uint8_t>(c), static_cast<uint8_t>(c));
    return *this;
  }

private:
  std::array<uint64_t, 4> bits_{};
};

inline constexpr TClassTable CharClassTable =
    TClassTable()
        .Add(cbBlank, 0x01, 0x20)
        .Add(cbLower, 'a', 'z')
        .Add(cbUpper, 'A', 'Z')
        .Add(cbDigit, '0', '9')
        .Add(cbSign, "+-")
        .Add(cbDot, ".")
        .Add(cbColon, ":")
        .Add(cbComma, ",")
        .Add(cbDash, "-")
        .Add(cbLess, "<")
        .Add(cbEqual, "=")
        .Add(cbGreater, ">")
        .Add(cbQuote, "\"'")
        .Add(cbSemicolon, ";")
        .Add(cbAt, "@")
        .Add(cbNbsp, "\xA0")
        // 0xDE and 0xFE stand in the classes opposite to their case: stored rules count on it.
        .Add(cbLowerAccent, "\x9A\x9C\x9E")
        .Add(cbLowerAccent, 0xDE, 0xF6)
        .Add(cbLowerAccent, 0xF8, 0xFD)
        .Add(cbLowerAccent, "\xFF")
        .Add(cbHexa, "0123456789ABCDEFabcdef")
        .Add(cbPunct, 0x21, 0x22)
        .Add(cbPunct, 0x26, 0x2F)
        .Add(cbPunct, 0x3A, 0x3F)
        .Add(cbPunct, 0x5B, 0x60)
        .Add(cbPunct, 0x7B, 0x7E)
        .Add(cbPunct, "\xA1\xAB\xB0\xB2\xBB\xBF")
        .Add(cbAccentMark, "^`~")
        .Add(cbMailSpecial, 0x21, 0x27)
        .Add(cbMailSpecial, "*+-./@_~")
        .Add(cbUrlSpecial, 0x23, 0x27)
        .Add(cbUrlSpecial, 0x2A, 0x2F)
        .Add(cbUrlSpecial, ":;=?@_~")
        .Add(cbUnsafe, "\"()<>[]^`{|}\x81\x8D\x90\x9D")
        .Add(cbCombinator, "+,>")
        .Add(cbSentencePunct, "!%()*,./")
        .Add(cbSentencePunct, 0x3A, 0x40)
        .Add(cbSentencePunct, "[\\]{}\xA1\xBF")
        .Add(cbParen, "()")
        .Add(cbUpperAccent, "\x8A\x8C\x8E\x9F")
        .Add(cbUpperAccent, 0xC0, 0xD6)
        .Add(cbUpperAccent, 0xD8, 0xDD)
        .Add(cbUpperAccent, "\xFE")
        .Add(cbVowel, "AEIOUYaeiouy")
        .Add(cbConsonant, "BCDFGHJKLMNPQRSTVWXZbcdfghjklmnpqrstvwxz")
        .Add(cbCurrency, "$\x80")
        .Add(cbCurrency, 0xA2, 0xA5)
        .Add(cbPipe, "|");

inline constexpr TByteTable IdentityTable;

/// The folding table of every case-insensitive comparison. "|" becomes a capital I, to which no other
/// byte folds: it equals itself alone, and a "I" in a text that isn't folded itself.
inline constexpr TByteTable LowerNoAccentTable = TByteTable()
                                                     .Shift('A', 'Z', 32)
                                                     .Map('|', 'I')
                                                     .Map(0x8A, 's')
                                                     .Map(0x9A, 's')
                                                     .Map(0x8E, 'z')
                                                     .Map(0x9E, 'z')
                                                     .Map(0x9F, 'y')
                                                     .Map(0xC0, 'a')
                                                     .Map(0xC2, 0xC5, 'a')
                                                     .Map(0xC6, 'e')
                                                     .Map(0xC7, 'c')
                                                     .Map(0xC8, 0xCB, 'e')
                                                     .Map(0xCC, 0xCF, 'i')
                                                     .Map(0xD1, 'n')
                                                     .Map(0xD2, 0xD6, 'o')
                                                     .Map(0xD7, 'x')
                                                     .Map(0xD8, '0')
                                                     .Map(0xD9, 0xDC, 'u')
                                                     .Map(0xDD, 'y')
                                                     .Map(0xE0, 0xE5, 'a')
                                                     .Map(0xE6, 'e')
                                                     .Map(0xE7, 'c')
                                                     .Map(0xE8, 0xEB, 'e')
                                                     .Map(0xEC, 0xEF, 'i')
                                                     .Map(0xF0, 'o')
                                                     .Map(0xF1, 'n')
                                                     .Map(0xF2, 0xF6, 'o')
                                                     .Map(0xF8, '0')
                                                     .Map(0xF9, 0xFC, 'u')
                                                     .Map(0xFD, 'y')
                                                     .Map(0xFF, 'y');

inline constexpr TByteTable UpperNoAccentTable = TByteTable()
                                                     .Shift('a', 'z', -32)
                                                     .Map(0x8A, 'S')
                                                     .Map(0x9A, 'S')
                                                     .Map(0x8E, 'Z')
                                                     .Map(0x9E, 'Z')
                                                     .Map(0x9C, 0x8C)
                                                     .Map(0x9F, 'Y')
                                                     .Map(0xFF, 'Y')
                                                     .Map(0xC0, 0xC5, 'A')
                                                     .Map(0xC7, 'C')
                                                     .Map(0xC8, 0xCB, 'E')
                                                     .Map(0xCC, 0xCF, 'I')
                                                     .Map(0xD1, 'N')
                                                     .Map(0xD2, 0xD6, 'O')
                                                     .Map(0xD9, 0xDC, 'U')
                                                     .Map(0xDD, 'Y')
                                                     .Map(0xE0, 0xE5, 'A')
                                                     .Map(0xE6, 0xC6)
                                                     .Map(0xE7, 'C')
                                                     .Map(0xE8, 0xEB, 'E')
                                                     .Map(0xEC, 0xEF, 'I')
                                                     .Map(0xF0, 0xD0)
                                                     .Map(0xF1, 'N')
                                                     .Map(0xF2, 0xF6, 'O')
                                                     .Map(0xF9, 0xFC, 'U')
                                                     .Map(0xFD, 'Y');

/// Lower case that keeps accents. Stored hash files are built with it, "|" to "y" included.
inline constexpr TByteTable LowerTable =
    TByteTable().Shift('A', 'Z', 32).Map('|', 'y').Shift(0xC0, 0xCF, 32).Shift(0xD1, 0xDE, 32);

/// Windows-1252 to ASCII, case kept; what has no look-alike becomes "?".
inline constexpr TByteTable AsciiTable = TByteTable()
                                             .Map(0x80, 0xFF, '?')
                                             .Map(0x82, ',')
                                             .Map(0x89, '%')
                                             .Map(0x8A, 'S')
                                             .Map(0x8C, 'O')
                                             .Map(0x8E, 'Z')
                                             .Map(0x91, 0x92, '\'')
                                             .Map(0x93, 0x94, '"')
                                             .Map(0x96, 0x97, '-')
                                             .Map(0x98, '~')
                                             .Map(0x9A, 's')
                                             .Map(0x9C, 'o')
                                             .Map(0x9E, 'z')
                                             .Map(0x9F, 'Y')
                                             .Map(0xA0, ' ')
                                             .Map(0xA6, '|')
                                             .Map(0xAD, '-')
                                             .Map(0xC0, 0xC5, 'A')
                                             .Map(0xC6, 'E')
                                             .Map(0xC7, 'C')
                                             .Map(0xC8, 0xCB, 'E')
                                             .Map(0xCC, 0xCF, 'I')
                                             .Map(0xD0, 'D')
                                             .Map(0xD1, 'N')
                                             .Map(0xD2, 0xD6, 'O')
                                             .Map(0xD8, 'O')
                                             .Map(0xD9, 0xDC, 'U')
                                             .Map(0xDD, 'Y')
                                             .Map(0xE0, 0xE5, 'a')
                                             .Map(0xE6, 'e')
                                             .Map(0xE7, 'c')
                                             .Map(0xE8, 0xEB, 'e')
                                             .Map(0xEC, 0xEF, 'i')
                                             .Map(0xF0, 'o')
                                             .Map(0xF1, 'n')
                                             .Map(0xF2, 0xF6, 'o')
                                             .Map(0xF8, 'o')
                                             .Map(0xF9, 0xFC, 'u')
                                             .Map(0xFD, 'y')
                                             .Map(0xFF, 'y');

inline constexpr TByteTable AsciiLowerTable = [] {
  TByteTable table;
  for (unsigned c = 0; c < 256; ++c) {
    const uint8_t ascii = AsciiTable[static_cast<char>(c)];
    table.Map(static_cast<uint8_t>(c), ascii >= 'A' && ascii <= 'Z' ? ascii + 32 : ascii);
  }
  return table.Map(0xA1, 'i').Map(0xAA, 's');
}();

/// Control characters to spaces (TAB, LF and CR stay), typographic marks to plain ones.
inline constexpr TByteTable AsciiCleanTable = TByteTable()
                                                  .Map(0x00, 0x08, ' ')
                                                  .Map(0x0B, 0x0C, ' ')
                                                  .Map(0x0E, 0x1F, ' ')
                                                  .Map(0x88, '^')
                                                  .Map(0x91, 0x92, '\'')
                                                  .Map(0x96, 0x97, '-')
                                                  .Map(0xA8, '"')
                                                  .Map(0xAB, '"')
                                                  .Map(0xBB, '"');

/// Bit 0 marks the accented letters that the keyword comparison reports.
inline constexpr std::array<uint16_t, 256> AccentMarkTable = [] {
  std::array<uint16_t, 256> table{};
  constexpr TByteSet marked = TByteSet("\x8A\x8E\x9A\x9E\x9F").Add(0xC1, 0xC6).Add(0xCB, 0xDF);
  for (unsigned c = 0; c < 256; ++c) table[c] = marked.Has(static_cast<char>(c));
  return table;
}();

/// For each letter a-z the bytes that spam uses in its place.
inline constexpr std::array<TByteSet, 26> LookAlikeTable = [] {
  std::array<TByteSet, 26> table{};
  table['a' - 'a'].Add("4@\xE1\xE3\xE5\xE6").Add(0xC0, 0xC5);
  table['b' - 'a'].Add("6");
  table['c' - 'a'].Add("\xC7");
  table['d' - 'a'].Add("\xD0");
  table['e' - 'a'].Add("3\xC7\xC8\xCA\xCB");
  table['g' - 'a'].Add("69g");
  table['i' - 'a'].Add("!1jlt|\xEC\xED").Add(0xCC, 0xCF);
  table['l' - 'a'].Add("!1I|");
  table['n' - 'a'].Add("\xD1\xF1");
  table['o' - 'a'].Add("0q\xF2\xF3\xF5").Add(0xD2, 0xD6);
  table['s' - 'a'].Add("$5\x8A\x9A");
  table['t' - 'a'].Add("1");
  table['u' - 'a'].Add("\xFA").Add(0xD9, 0xDC);
  table['y' - 'a'].Add("\x9F\xFF");
  table['z' - 'a'].Add("\x8E\x9E");
  return table;
}();

inline constexpr std::string_view HexDigits = "0123456789ABCDEF";

/// The value of each hexadecimal digit of either case, 0 for every other byte below 128.
inline constexpr std::array<uint8_t, 128> HexValueTable = [] {
  std::array<uint8_t, 128> table{};
  for (uint8_t value = 0; value < 16; ++value) table[static_cast<uint8_t>(HexDigits[value])] = value;
  for (uint8_t value = 10; value < 16; ++value) table['a' + value - 10] = value;
  return table;
}();
