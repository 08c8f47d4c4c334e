// A dictionary made of text sources, for tests.
#pragma once
#include "engine/scoring/words/LsDico.h"
#include "tools/keywords/KeywordCompiler.h"
#include <gtest/gtest.h>

// An error in the source fails the test but doesn't stop it. Compile then returns an empty string,
// which FromBytes refuses with EKeywordBase.
inline std::string KeywordDatabase(std::string_view source) {
  TKeywordCompiler compiler;
  compiler.AddSource("test", source);
  std::string database = compiler.Compile();
  for (const std::string &error : compiler.Errors()) ADD_FAILURE() << error;
  return database;
}

inline TLsDico Keywords(std::string_view source) { return TLsDico(TKeywordBase::FromBytes(KeywordDatabase(source))); }
