// A dictionary made of the text of a test.
#pragma once
#include "engine/scoring/words/LsDico.h"
#include "tools/keywords/KeywordCompiler.h"
#include <stdexcept>

inline TLsDico MakeDico(std::string_view sections) {
  TKeywordCompiler compiler;
  compiler.AddSource("test", sections);
  std::string database = compiler.Compile();
  if (!compiler.Errors().empty()) throw std::runtime_error(compiler.Errors().front());
  return TLsDico(TKeywordBase::FromBytes(std::move(database)));
}
