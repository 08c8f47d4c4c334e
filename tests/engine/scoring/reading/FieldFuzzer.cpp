// Reads any bytes as the value of a header field: mailboxes, addresses of the web, shapes.
#include "TestKeywords.h"
#include "Touch.h"
#include "engine/scoring/reading/EmailShape.h"
#include "engine/scoring/reading/MailBox.h"
#include "engine/scoring/reading/TextShape.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static TLsDico dico = TestDico();
  const std::vector<char> source(data, data + size);
  const TBlock text(source.data(), static_cast<int32_t>(source.size()));

  TMbArray boxes;
  std::string signature;
  ParseEmailAddressesWithAdn(text, boxes, &dico, signature);
  for (const TMailBox &box : boxes)
    for (TBlock part : {box.Whole, box.Address, box.Name, box.Host, box.Domain}) Touch(part);
  if (!boxes.empty()) IsSortedRecipientList(boxes, boxes.back());
  GetEmailRegex(text, &dico, signature);

  TBlockUrl url;
  BlockUrlParse(text, &dico, url);
  Touch(url);
  TBlock label;
  BlockHttpDomain(text, label);
  BlockUrlParentHost(url, label);
  BlockSameUrl(text, url.Host);

  TBlockDate date;
  date.UtcTime = 1706700000;
  TBlockList prefixes;
  prefixes.AddBlock(TBlock(text.Ptr, text.Len / 3), false, false);
  for (uint8_t options = 0; options < 0x40; options = static_cast<uint8_t>(options + 7))
    AdnFromBlock(text, "www,next*", options, options % 2 ? &date : nullptr, &prefixes, signature);
  return 0;
}
