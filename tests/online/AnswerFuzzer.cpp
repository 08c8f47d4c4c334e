// Answers of the account service, of its mailing lists and of the one that knows newer versions.
#include "online/AccountService.h"
#include "online/AnswerText.h"
#include "online/MailingLists.h"
#include "online/Updates.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string_view bytes = BytesOf(data, size);
  TAccountAnswer account;
  ReadAccountAnswer(bytes, account);
  std::string list(bytes);
  CutMailingListEnd(list);
  LocalMailingListRow(std::string(bytes), "fr");
  TTrackingAnswer answer{.Result = TrackingResult::Done, .LastStatus = 200, .AnswerText = std::string(bytes)};
  TUpdate update;
  ReadUpdateAnswer(answer, TVersion(), update);
  CheckInternetFilteringSolution(bytes);
  HeaderValue(bytes, "Location");
  SeekTextInStream(bytes, "location");
  return 0;
}
