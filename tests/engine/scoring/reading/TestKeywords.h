// A small keyword dictionary with the sections that the readers of mail ask.
#pragma once
#include "engine/scoring/words/LsDico.h"
#include "tools/keywords/KeywordCompiler.h"

inline TLsDico TestDico() {
  TKeywordCompiler compiler;
  compiler.AddSource("test", R"(=== Tld: values hashed
com
net
org
fr
uk
co.uk
co
test
sample.test
example
=== Tld2: values hashed
com
fr
=== AdnEmailUsers: values hashed
info
=== UnsubWords: phrases
unsubscribe
leave this list
=== UnsubRule: patterns
/optout
)");
  return TLsDico(TKeywordBase::FromBytes(compiler.Compile()));
}
