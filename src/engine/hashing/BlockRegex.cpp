/*
 * Searches blocks with regular expressions whose compiled form is kept in a process-wide cache.
 * NewRegex builds a fresh expression around the cached program, so callers share the program but
 * not the expression that runs it. A search that gives up is reported through RegexGaveUp.
 */
#include "engine/hashing/BlockRegex.h"
#include "engine/hashing/HashObject.h"
#include <iostream>
#include <mutex>
#include <shared_mutex>

namespace {

/// Nothing is ever removed, so an expression once handed out stays.
class TRegexCache {
public:
  const TRegExpr &Get(std::string_view pattern) {
    {
      const std::shared_lock reading(mutex_);
      if (const TRegExpr *known = expressions_.getStrObject(pattern)) return *known;
    }
    // Compiled outside the locks so that other threads can go on looking up patterns. If two
    // compile the same one, InsertObject refuses the second, and the lookup below hands both the
    // first.
    auto compiled = std::make_unique<TRegExpr>(pattern);
    const std::unique_lock writing(mutex_);
    expressions_.InsertObject(pattern, std::move(compiled));
    return *expressions_.getStrObject(pattern);
  }

private:
  std::shared_mutex mutex_;
  // The default would ignore letter case and take \d and \D for one pattern.
  THashObject<TRegExpr> expressions_{THashTab::ExactKeys};
};

void WriteGaveUp(std::string_view pattern) {
  std::cerr << "Search given up after too many steps: " << pattern << std::endl;
}

} // namespace

std::atomic<void (*)(std::string_view pattern)> RegexGaveUp = WriteGaveUp;

TRegExpr NewRegex(std::string_view pattern) {
  static TRegexCache cache;
  // The table refuses empty keys, so the cache would have no entry to return.
  return pattern.empty() ? TRegExpr() : TRegExpr(cache.Get(pattern).Program());
}

bool ExecRegex(TBlock block, std::string_view pattern) {
  TBlock found;
  return ExecRegex(block, pattern, found, -1);
}

bool ExecRegex(TBlock block, const TRegExpr::TProgram &program) {
  if (!program) return false;
  const std::string_view text = block.View();
  const RegexResult result = RegexExec(*program, {text.substr(0, text.find('\0'))});
  if (result == RegexResult::GaveUp) RegexGaveUp.load()(program->Pattern);
  return result == RegexResult::Match;
}

bool ExecRegex(TBlock block, std::string_view pattern, TBlock &found, int32_t group) {
  found = TBlock();
  TRegExpr expression = NewRegex(pattern);
  const bool matched = expression.ExecInPlace(block);
  if (expression.GaveUp()) RegexGaveUp.load()(pattern);
  // Number 0 stands for the whole match, so group 0 is number 1 there.
  if (matched && group >= 0 && expression.MatchPos(group + 1) > 0) found = TBlock(expression.Match(group + 1));
  return matched;
}
