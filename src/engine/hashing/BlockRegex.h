// Regular expressions over blocks, each compiled once for the whole process. All threads share the compiled
// patterns; a pattern that doesn't compile raises ERegExpr at every use.
#pragma once
#include "engine/regex/RegExpr.h"
#include <atomic>

/// An expression of the caller's own on the shared pattern.
TRegExpr NewRegex(std::string_view pattern);

bool ExecRegex(TBlock block, std::string_view pattern);
/// The same for a pattern that the caller keeps compiled.
bool ExecRegex(TBlock block, const TRegExpr::TProgram &program);
/// `found` becomes the part of the block that a group matched (0 is the first group), or empty.
bool ExecRegex(TBlock block, std::string_view pattern, TBlock &found, int32_t group);

/// Told when ExecRegex gave up a search that took too long, which counts as no match. Writes to the error
/// output until the program sets it to its log. Called in the thread that searched.
extern std::atomic<void (*)(std::string_view pattern)> RegexGaveUp;
