// Undoing the transfer encodings of mail, finding its parts, and reading its header lines.
//
// Decoders write to a caller's bytes, which may be the source itself: output never overtakes input. They
// never fail; what can't be decoded is skipped or copied. The Len of a destination is its capacity on
// entry and the number of bytes written on return.
#pragma once
#include "engine/blocks/BlockList.h"

// Base64

/// The largest decoded size of `count` characters.
int32_t BlockUnBase64Len(int32_t count);
/// A capacity of 0 means no limit. Unless `raw`, text around the encoded lines is kept in front of and
/// behind the decoded bytes (and dropped when there is no limit).
void BlockUnBase64(TBlock source, TBlock &result, bool raw);
/// Narrows the block to its Base64 lines; false when there are none, or when it holds other lines and `allowJunk` isn't set.
bool BlockBase64Body(TBlock &block, bool allowJunk);
/// True when exactly `count` bytes could be decoded.
bool BlockUnBase64Bytes(TBlock source, char *buffer, int32_t count);
void BlockUnBase64Str(TBlock source, std::string &text);
void StrUnBase64(std::string_view encoded, std::string &text);

inline constexpr std::string_view Base64Chars = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
/// Room for the encoded block; `wrap` breaks lines after 76 characters.
int64_t BlockBase64Len(TBlock block, bool wrap);
/// Returns the number of bytes written, 0 when they don't fit. An alphabet that hasn't 64 characters means Base64Chars.
int32_t BlockBase64(TBlock source, TBlock result, bool wrap, char pad = '=', std::string_view alphabet = Base64Chars);
void StrBase64(TBlock block, bool wrap, std::string_view alphabet, char pad, std::string &text);

// Quoted-printable and uuencode

void BlockDecodeQuotedprintable(TBlock source, TBlock &result);
/// Decodes in place what follows a line "begin <mode> <name>"; false when there is no such line.
bool BlockUudecode(TBlock source, TBlock &result);

// Sizes of pictures, read from the start of their Base64 text

bool Base64JpegSize(TBlock text, int32_t &width, int32_t &height);
bool Base64PngSize(TBlock text, int32_t &width, int32_t &height);

// MIME boundaries

/// The start of the first line made of "--", the boundary and at most blanks and dashes; null when there is none.
const char *BlockFindBoundary(TBlock block, TBlock boundary);

enum TPartEnd { peNoText = 0, peEmptyLine = 1, peText = 2, peNoBoundary = -1 };
/// Cuts the text before the next boundary line and moves behind that line. The result tells how the part ended.
TPartEnd BlockFindNextPart(TBlock &source, TBlock &part, TBlock boundary);

// Header lines

/// When the line is "name: value", it becomes the value, trimmed and without quotes.
bool BlockHeader(std::string_view name, TBlock &line);
bool BlockParseHeaderLine(TBlock line, TBlock &name, TBlock &value, bool trimValue);
/// Lists the header's lines and returns its length, the empty line included. `unfold` rewrites the header
/// in place so that each field is one line. `broken` grows when the body begins without an empty line.
int32_t BlockParseHeader(TBlock block, TBlockList &list, bool unfold, int32_t &broken);
/// The first field that begins with the name, with its continuation lines.
void BlockFindHeaderLine(TBlock block, std::string_view name, TBlock &line);
/// The length of the header, its empty line included.
int32_t BlockHeaderSize(TBlock block);
/// When the block is "name <separator> value", it becomes the value, trimmed and without quotes.
bool BlockToken(TBlock &block, std::string_view name, char separator);
bool BlockToken(TBlock &block, std::string_view name, char separator, bool &quoted);
