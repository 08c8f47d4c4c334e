/*
 * Builds small zip and rar archives byte by byte, sends them through the mail parser as Base64
 * attachments and checks the member names that come out. The builders leave the checksums at zero.
 * NamesOf joins the steps: it encodes the archive, parses a message around it, then calls
 * parseZipPart and takes the summary and the extensions from the message.
 */
#include "engine/scoring/mime/ArchiveNames.h"
#include "engine/blocks/BlockDecode.h"
#include "engine/scoring/mime/BlockMsg.h"
#include <gmock/gmock.h>

namespace {

// Writes the lowest byte first: Little(3000, 2) gives B8 0B.
std::string Little(uint32_t number, int bytes) {
  std::string text;
  for (; bytes > 0; --bytes, number >>= 8) text += static_cast<char>(number);
  return text;
}

std::string ZipMember(const std::string &name, int method, const std::string &data) {
  // Both size fields get the length of data, so a reader can step over it to the next member.
  const auto size = static_cast<uint32_t>(data.size());
  return "PK\x03\x04" + Little(20, 2) + Little(0, 2) + Little(static_cast<uint32_t>(method), 2) + Little(0, 8) +
         Little(size, 4) + Little(size, 4) + Little(static_cast<uint32_t>(name.size()), 2) + Little(0, 2) + name + data;
}

std::string RarBlock(char type, uint32_t flags, const std::string &fields, const std::string &data) {
  // The header size counts the 7 common bytes and the fields, but not the data behind them.
  const auto headerSize = static_cast<uint32_t>(7 + fields.size());
  return Little(0, 2) + type + Little(flags, 2) + Little(headerSize, 2) + fields + data;
}

std::string RarMember(const std::string &name, const std::string &data) {
  std::string fields = Little(static_cast<uint32_t>(data.size()), 4) + Little(0, 15) +
                       Little(static_cast<uint32_t>(name.size()), 2) + Little(0, 4) + name;
  return RarBlock('\x74', 0x8000, fields, data);
}

struct TArchiveNames {
  std::string summary;
  std::vector<std::string> extensions;
};

TArchiveNames NamesOf(const std::string &archive, const std::string &fileName) {
  std::string encoded;
  StrBase64(archive, true, Base64Chars, '=', encoded);
  std::string text = "Content-Type: application/octet-stream; name=\"" + fileName +
                     "\"\r\nContent-Transfer-Encoding: base64\r\n\r\n" + encoded + "\r\n";
  TBlockMsg message;
  message.Parse(text);
  parseZipPart(message);
  // The extensions are copied into strings because message and text end with this call.
  TArchiveNames names{message.ArchiveSummary, {}};
  for (TBlock extension : message.ArchiveExtensions) names.extensions.push_back(extension.Str());
  return names;
}

} // namespace

TEST(ArchiveNames, Zip) {
  // Comma and colon become underscores, since the summary uses them as separators. Method 0 gives
  // the prefix 0, method 8 gives 1. A name without a dot is listed whole as an extension, prefix
  // included.
  TArchiveNames names = NamesOf(ZipMember("a,b.txt", 0, "text") + ZipMember("run.me.EXE", 8, std::string(3000, 'x')) +
                                    ZipMember("readme", 8, "") + "PK\x05\x06" + std::string(40, '\0'),
                                "c:d.zip");
  EXPECT_EQ(names.summary, "@c_d.zip:0a_b.txt,1run.me.EXE,1readme");
  EXPECT_THAT(names.extensions, testing::ElementsAre("txt", "EXE", "1readme"));
}

TEST(ArchiveNames, TwentyMembersAreListed) {
  std::string archive;
  for (int i = 0; i < 25; ++i) archive += ZipMember("member" + std::to_string(i) + ".txt", 0, "some text");
  EXPECT_EQ(NamesOf(archive, "many.zip").extensions.size(), 20u);
}

TEST(ArchiveNames, Rar) {
  // The zero byte is added apart because a literal would end there. The name of 256 characters is
  // left out, yet reading goes on to photo.jpg.
  std::string archive = "Rar!\x1A\x07" + std::string(1, '\0') + RarBlock('\x73', 0, Little(0, 6), "") +
                        RarMember("letter.doc", std::string(2000, 'x')) + RarMember(std::string(256, 'n'), "") +
                        RarMember("photo.jpg", "data") + RarBlock('\x7B', 0, "", "");
  TArchiveNames names = NamesOf(archive, "x.rar");
  EXPECT_EQ(names.summary, "!x.rar:1letter.doc,1photo.jpg");
  EXPECT_THAT(names.extensions, testing::ElementsAre("doc", "jpg"));
}

TEST(ArchiveNames, DamagedArchives) {
  EXPECT_EQ(NamesOf("no archive at all, but named like one", "x.zip").summary, "@x.zip:");
  // The name, or the whole second member, would lie behind the end.
  EXPECT_EQ(NamesOf(ZipMember("long name.txt", 0, "").substr(0, 35), "x.zip").summary, "@x.zip:");
  // 33 bytes hold the 32 before the name and one letter of it, hence 1n. The mark ! follows the
  // content, although the file is called x.zip.
  EXPECT_EQ(NamesOf("Rar!\x1A\x07" + std::string(1, '\0') + RarMember("name.doc", "").substr(0, 33), "x.zip").summary,
            "!x.zip:1n");
}
