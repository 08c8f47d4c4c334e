// Whatever comes as a message gets a verdict.
#include "engine/scoring/judging/Judge.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string_view mail(reinterpret_cast<const char *>(data), size);
  TLsInfos request{};
  // The parity of the size chooses between the limited and the full run, so no byte of the input
  // is spent on it.
  request.Flags = size % 2 ? lfNoLimits : 0;
  request.PersonalList1 = "-a@b.example\n+*c*\n=d@e.example";
  TlsMsg message(&BuiltInDico());
  message.LoadFromBlock(mail, false);
  message.Filter(&request);
  // Comes after Filter, whose verdict it needs.
  message.StateHeader("[SPAM] ", true);
  return 0;
}
