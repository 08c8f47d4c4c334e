// "References.dat" and "Rules.dat" with a byte 1 between them: read, asked for a recipient, written and read again.
#include "base/Errors.h"
#include "message/CompiledReferences.h"
#include "message/ReferenceFiles.h"
#include "support/FuzzedFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const std::vector<std::string> captions{"Email", "Name", "Town"};
  std::string_view rules = BytesOf(data, size);
  const std::string path = FileWith(TakePart(rules), "References.dat");
  TReferences references;
  LoadReferenceContentFromFile(references, path);
  ReadRules(references, rules);
  const TCompiledReferences compiled(references, captions);
  const std::string value = "anne.dupont@example.com, Montréal";
  for (size_t i = 0; i < references.Items.size(); ++i)
    compiled.IsRefVisible(static_cast<int>(i), [&](int) { return std::string_view(value); });
  try {
    SaveReferenceContentIntoFile(references, path);
    TReferences back;
    LoadReferenceContentFromFile(back, path);
    ReadRules(back, RulesFileContent(references));
  } catch (const ETovarelle &) {
  }
  return 0;
}
