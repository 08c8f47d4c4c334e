// Any page can be committed: what was committed stays as it is when it is committed again, and a page from the web
// never makes a local file part of the message, neither now nor later.
#include "campaign/PageImport.h"
#include "message/PhysicalUrl.h"
#include "shared/StoredPaths.h"
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace {

struct TSilentAsk : TAsk {
  TAnswer Ask(const TQuestion &) override { return {.button = Modal::Yes}; }
  TTextAnswer AskText(const TTextQuestion &) override { return {}; }
  std::optional<int> AskChoice(const TChoiceQuestion &) override { return 0; }
  std::optional<std::string> AskFile(const TFileQuestion &) override { return {}; }
  bool AskCredentials(TCredentials &) override { return false; }
  void RunWithProgress(const std::string &, bool, const std::function<void(TProgress &)> &) override {}
};

void Expect(bool holds, const char *what) {
  if (holds) return;
  std::fprintf(stderr, "%s\n", what);
  std::abort();
}

void ExpectStable(TMessageContent &content) {
  const std::string source = content.GetSource();
  const auto objects = content.ObjList();
  const auto links = content.ContentLinks();
  content.SetSource(source);
  Expect(content.GetSource() == source, "a committed page changes");
  Expect(content.ObjList() == objects && content.ContentLinks() == links, "the lists of a committed page change");
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::string_view html(reinterpret_cast<const char *>(data), size);
  TMessageContent content;
  content.SetSource(html);
  ExpectStable(content);

  TSilentAsk ask;
  if (!ImportPage(content, "http://a.fr/dir/page.html", html, ask)) return 0;
  ExpectStable(content);
  Expect(std::none_of(content.ObjList().begin(), content.ObjList().end(),
                      [](const auto &object) { return KindOfReference(object) == ReferenceKind::LocalFile; }),
         "a web page brings a local file");
  return 0;
}
