// Any bytes through what handles texts of mail, files and pages. The first byte chooses a charset, the rest is the text.
#include "base/Utf8.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Entities.h"
#include "shared/Html.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <cstdio>
#include <cstdlib>

namespace {

// Aborts, since a crash is what the fuzzer reports as a finding. Unlike assert it also works with
// NDEBUG.
void Check(bool holds, const char *rule) {
  if (holds) return;
  std::fprintf(stderr, "broken: %s\n", rule);
  std::abort();
}

void CheckCharset(std::string_view bytes, int codePage) {
  bool unreadable = false, unwritable = false;
  const std::string text = DecodeText(bytes, codePage, &unreadable);
  Check(IsValidUtf8(text), "decoding gives valid UTF-8");
  const std::string again = DecodeText(EncodeText(text, codePage, &unwritable), codePage);
  // The text has to come back only when neither direction raised its flag.
  Check(unreadable || unwritable || again == text, "what a charset can hold comes back");
}

void CheckFolding(std::string_view text) {
  const std::string folded = FoldText(text), lower = LowerText(text);
  Check(IsValidUtf8(folded) && IsValidUtf8(lower), "folding keeps texts valid");
  Check(SameText(text, lower) && SameText(lower, text), "letter case doesn't count");
  // The cut falls between bytes, maybe inside a letter: é alone gives the halves C3 and A9,
  // neither valid, and the comparison is skipped.
  const std::string_view half = text.substr(0, text.size() / 2), rest = text.substr(text.size() / 2);
  if (IsValidUtf8(half) && IsValidUtf8(rest)) {
    Check(CompareFolded(half, rest) == -CompareFolded(rest, half), "an order has two directions");
    Check(SameText(half, rest) == (FoldText(half) == FoldText(rest)), "equal texts have equal folded texts");
  }
}

void CheckAddresses(std::string_view text) {
  const std::string corrected = CorrectEmail(text);
  Check(IsEmail(corrected) || corrected == TrimView(text), "a correction gives an address or nothing new");
  Check(HTTPDecode(UrlStr(text)) == text, "percent-encoding comes back");
  Check(DecodeURLBase64(EncodeURLBase64(text, true), true) == text, "Base64 comes back");
  // Here the results are ignored: these calls must merely end without a crash, also with arbitrary
  // bytes as the page.
  UrlAbsolute(text, "http://host:80/a/b?c");
  UrlAbsolute("../a", text);
  UrlToExt(text);
  Check(IsAscii(StringToHtml(text)), "HTML for any charset is ASCII");
  Iso885Parse(text);
}

void CheckFields(std::string_view text) {
  // At most as long, not equally long: a text that already holds the bytes 1 and 2 shrinks from
  // these two to a single a.
  Check(Replace(Replace(text, "a", "\x01\x02"), "\x01\x02", "a").size() <= text.size(), "replacing ends");
  ReplaceNoCase(text, text.substr(0, 2), "xyz", true);
  StringToList(text, ';', true);
  ParseFields(text, ";,");
  ExtractHTTPFields("|", text, true);
  CleanDatabaseString(text);
  std::string html(text);
  AddMetaCharset(html, "utf-8");
  DeleteTagContaining("META", html);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  if (size == 0) return 0;
  const std::string_view text(reinterpret_cast<const char *>(data) + 1, size - 1);
  const auto &charsets = DefaultCharsets();
  // The remainder maps any first byte to a charset of the list: with 20 of them, 45 would choose
  // number 5.
  CheckCharset(text, GetCodepageFromCharset(charsets[data[0] % charsets.size()]));
  // CheckFolding needs valid UTF-8; the other checks take any bytes.
  if (IsValidUtf8(text)) CheckFolding(text);
  CheckAddresses(text);
  CheckFields(text);
  return 0;
}
