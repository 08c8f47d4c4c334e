// Any page comes out of the tokenizer as it went in, and when every attribute and every address of a style is
// changed, it differs in those values alone. Replays folders of pages too: build/fuzzers/html_fuzzer FOLDER...
#include "message/HtmlReferences.h"
#include "shared/Strings.h"
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace {

struct TReplaced {
  std::string written, source;
};

// The abort makes the fuzzer take the input for a crash and keep it.
void Expect(bool holds, const char *what) {
  if (holds) return;
  std::fprintf(stderr, "%s\n", what);
  std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string html(reinterpret_cast<const char *>(data), size);
  if (html.find('\1') != std::string::npos) return 0; // our own mark

  size_t seen = 0;
  Expect(THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) { seen += item.Source.size(); }) == html,
         "untouched page differs");
  // Items needn't cover the whole page, but a sum above its size means that some text came in two
  // of them.
  Expect(seen <= html.size(), "text seen twice");

  std::vector<TReplaced> replaced;
  // The number is closed on both sides, so a search for mark 1 can't stop at mark 10.
  const auto mark = [&] { return "\1" + std::to_string(replaced.size()) + "\1"; };
  std::string changed = THTMLPARSER::Rewrite(html, [&](THTMLITEM &item) {
    for (const auto &param : item.Params()) {
      // ChangeParam goes by name, so only the attribute that Find returns for a name can be
      // changed; one without a value has nothing to replace.
      if (item.Find(param.Name) != &param || param.Length == 0) continue;
      // The source includes its quotes. A value in single quotes keeps them, and one without
      // quotes gets double ones, which must be searched for as well.
      const std::string source(item.Source.substr(param.From, param.Length)), quote = source[0] == '\'' ? "'" : "\"",
                                                                              value = mark();
      item.ChangeParam(param.Name, value);
      replaced.push_back({quote + value + quote, source});
    }
    if (item.Kind == HtmlItemKind::StyleText)
      ChangeAddresses(item, [&](std::string_view address, AddressPlace) {
        std::string value = mark();
        replaced.push_back({value, std::string(address)});
        return value;
      });
  });
  size_t at = 0;
  for (const auto &[written, source] : replaced) {
    // Values were recorded in page order, so the search goes on behind the one just restored; a
    // mark out of order would be reported as missing.
    at = changed.find(written, at);
    Expect(at != std::string::npos, "changed value is missing");
    changed.replace(at, written.size(), source);
    at += source.size();
  }
  Expect(changed == html, "more than the values changed");

  const std::string corrected = CorrectAmpersands(html);
  Expect(CorrectAmpersands(corrected) == corrected, "ampersands are corrected twice");
  return 0;
}
