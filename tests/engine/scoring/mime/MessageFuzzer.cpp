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
  if (!condition) std::abort();
}

void ReadField(TBlock field) {
  TCharset charset;
  std::string text;
  DecodeInlineCharset(field, charset, text);
  charset.ZoneUpdate(text);
  if (BlockHeader("Date", field)) {
    TBlockDate date;
    ParseBlockDate(field, date);
    Expect(date.LocalTime > 0 || date.UtcTime == 0);
  } else if (BlockHeader("Received", field)) {
    TBlockReceived(field).BuildAdn();
  }
}

/// A vector, since a string has a byte behind its end that may be read unnoticed.
void ReadMessage(std::vector<char> buffer, TMimeProfile profile) {
  TBlockMsg message(profile);
  message.Parse(TBlock(buffer.data(), static_cast<int32_t>(buffer.size())));
  Expect(message.Parts.size() <= buffer.size() + 1);
  for (TBlockPart *part : message.Parts) {
    parseZipPart(*part);
    TBlock content = part->DecodeContent();
    Expect(IsEmptyBlock(content) || (content.Len > 0 && content.Ptr >= buffer.data() &&
                                     content.Ptr + content.Len <= buffer.data() + buffer.size()));
    part->Charset.ZoneUpdate(content);
  }
  for (TBlock field : message.Fields) ReadField(field);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::vector<char> message(data, data + size);
  ReadMessage(message, ScoringMail);
  ReadMessage(message, ReturnedMail);
  return 0;
}
