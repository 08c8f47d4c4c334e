// Reads any bytes as a message, the way both of its readers do, and asks for everything that it can tell.
#include "engine/blocks/BlockDecode.h"
#include "engine/scoring/mime/ArchiveNames.h"
#include "engine/scoring/mime/BlockDate.h"
#include "engine/scoring/mime/BlockMsg.h"
#include "engine/scoring/mime/BlockReceived.h"
#include "engine/scoring/mime/DecodeCharset.h"
#include <cstdlib>

namespace {

void Expect(bool condition) {
  if (!condition)
    std::abort();
}

void ReadField(TBlock field) {
  TCharset charset;
  std::string text;
  DecodeInlineCharset(field, charset, text);
  charset.ZoneUpdate(text);
  if (BlockHeader("Date", field)) {
    TBlockDate date;
    ParseBlockDate(field, date);
    Expect(date.Error || date.UtcTime > 0);
  } else if (BlockHeader("Received", field)) {
    TBlockReceived(field).BuildAdn();
  }
}

void ReadMessage(std::string buffer, TMimeProfile profile) {
  TBlockMsg message(profile);
  message.Parse(buffer);
  Expect(message.Parts.size() <= buffer.size());
  for (TBlockPart *part : message.Parts) {
    parseZipPart(*part);
    TBlock content = part->DecodeContent();
    Expect(IsEmptyBlock(content) || (content.Len > 0 && content.Ptr >= buffer.data() &&
                                     content.Ptr + content.Len <= buffer.data() + buffer.size()));
    part->Charset.ZoneUpdate(content);
  }
  for (TBlock field : message.Fields)
    ReadField(field);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string message(reinterpret_cast<const char *>(data), size);
  ReadMessage(message, ScoringMail);
  ReadMessage(message, ReturnedMail);
  return 0;
}
