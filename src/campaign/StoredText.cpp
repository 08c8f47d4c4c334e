/*
 * Turns the texts of campaign files into UTF-8 and back by the message's charset, with UTF-8 in
 * its place where that charset can't serve.
 */
#include "campaign/StoredText.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "shared/Charsets.h"
#include "shared/Ini.h"
#include "shared/StoredPaths.h"
#include <algorithm>

// Bytes beyond ASCII that are valid UTF-8 stay as they are, even if the code page could read them,
// too: EncodeStored writes such texts when the charset would lose a letter.
std::string DecodeStored(std::string_view bytes, int codePage) {
  if (codePage < 0 || codePage == Utf8CodePage) return DecodeMixed(bytes);
  const bool isAscii =
      std::all_of(bytes.begin(), bytes.end(), [](char c) { return static_cast<unsigned char>(c) < 128; });
  // Such a charset writes its letters with ASCII alone.
  if (isAscii ? IsMBCSCodePage(codePage) : !IsValidUtf8(bytes)) return DecodeText(bytes, codePage);
  return std::string(bytes);
}

std::string EncodeStored(std::string_view text, int codePage) {
  if (codePage < 0 || codePage == Utf8CodePage) return std::string(text);
  bool lost = false;
  std::string bytes = EncodeText(text, codePage, &lost);
  return lost ? std::string(text) : bytes;
}

int CodePageOfFiles(const std::string &campaignFolder) {
  // A header without a charset counts as UTF-8.
  const TIni header = TIni::FromFile(FindWhateverCase(campaignFolder + CampaignFile::Header));
  return GetCodepageFromCharset(header.ReadString("Others", "Charset", "UTF-8"));
}
