// Compiles any bytes as a pattern: the links of a program hold, its error text can be written.
#include <cstdlib>
#include <string_view>

#include "engine/regex/RegexCompiler.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  RegexProgram program;
  const RegexError error = RegexCompile(program, {reinterpret_cast<const char *>(data), size});
  // Asked before looking at the error, since the text must also be writable from a program whose
  // compilation broke off. It may not exceed 100 characters.
  if (RegexErrorText(error, program).size() > 100) std::abort();
  if (error != RegexError::None) return 0;
  for (const auto *nodes : {&program.Nodes, &program.FlatNodes}) {
    // The first node holds the index of the last, which must be the end node.
    if (nodes->front().B != nodes->size() - 1 || nodes->back().Op != RegexOp::opEnd) std::abort();
    for (uint32_t i = 0; i < nodes->size(); ++i) {
      const RegexNode &node = (*nodes)[i];
      const bool opens = node.Op == RegexOp::opOpen || node.Op == RegexOp::opOpenChoice;
      // An opening node's B is the index of its closing node, whose A leads back.
      if (opens && (node.B >= nodes->size() || (*nodes)[node.B].A != i)) std::abort();
      // In an Alt, MinCount holds the index of a node to go to and not a count, so the comparison
      // means nothing there.
      if (node.Op != RegexOp::opAlt && node.MinCount > node.MaxCount) std::abort();
    }
  }
  return 0;
}
