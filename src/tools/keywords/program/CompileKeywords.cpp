// CompileKeywords DATABASE SOURCE...: makes a keyword database (.kwo) of its text sources (.kws).
#include "base/Errors.h"
#include "base/Files.h"
#include "tools/keywords/KeywordCompiler.h"
#include <iostream>

int main(int count, char **arguments) try {
  // The name of the program counts as well, so one source makes three. Wrong use ends with 2,
  // other failures with 1.
  if (count < 3) {
    std::cerr << "usage: CompileKeywords DATABASE SOURCE...\n";
    return 2;
  }
  TKeywordCompiler compiler;
  for (int i = 2; i < count; ++i) compiler.AddSource(arguments[i], ReadFile(arguments[i]));
  const std::string database = compiler.Compile();
  for (const std::string &error : compiler.Errors()) std::cerr << error << '\n';
  // Nothing is written if any source has an error, so a database made earlier stays as it was.
  if (!compiler.Errors().empty()) return 1;
  WriteFile(arguments[1], database);
  return 0;
} catch (const ETovarelle &error) {
  std::cerr << error.what() << '\n';
  return 1;
}
