// Any page, however damaged, is cut into tokens without gaps and comes through the editor's passes.
#include "editor/FreshHtml.h"
#include "editor/PastedHtml.h"
#include "editor/SourceMap.h"
#include "message/TextOfHtml.h"
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string html(reinterpret_cast<const char *>(data), size);
  size_t at = 0;
  for (const THtmlToken &token : HtmlTokens(html)) {
    if (token.From != at || token.To <= token.From) std::abort();
    at = token.To;
  }
  if (at != html.size()) std::abort();
  const TSourceMap map(html);
  if (*map.Merge({}, nullptr) != html) std::abort();
  map.Shown("content://c1");
  map.Numbered("content://c1");
  FreshHtml(html, {});
  EditorHtml2Text(html, true);
  CleanPastedHtml(html, [](const std::string &reference) { return reference; });
  return 0;
}
