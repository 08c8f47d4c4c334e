// A regular expression and its last match: what the rest of the program matches text with.
//
//   TRegExpr expression("(?i)order ([0-9]+)");
//   if (expression.Exec(subject)) number = expression.Match(1);
//
// The compiled pattern is immutable and shared: any number of expressions, in any thread, may stand on one
// program, each with a match of its own. One object serves one thread at a time. Text is matched byte by
// byte, a subject ends at its first zero byte, and positions count from 1. RegexMatcher.h tells how the
// dialect differs from others.
#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

#include "engine/blocks/Block.h"
#include "engine/regex/RegexMatcher.h"

/// ErrorCode below 1000 is a mistake in the pattern (a RegexError), the others are misuses of TRegExpr.
class ERegExpr : public std::runtime_error {
public:
  ERegExpr(int code, const std::string &message) : std::runtime_error(message), ErrorCode(code) {}
  const int ErrorCode;
};

class TRegExpr {
public:
  using TProgram = std::shared_ptr<const RegexProgram>;
  static constexpr int SlotCount = 15; // the whole match and 14 groups

  static constexpr int NoExpression = 1003;
  static constexpr int NoInput = 1005;
  static constexpr int BadOffset = 1006;
  static constexpr int NoLastMatch = 1007;

  TRegExpr() = default;
  explicit TRegExpr(std::string_view expression) { SetExpression(expression); }
  /// Stands on a program that others may use too.
  explicit TRegExpr(TProgram program) : program_(std::move(program)) {}

  /// The program of a pattern, none for an empty one; raises ERegExpr for an invalid one.
  static TProgram Compile(std::string_view expression);

  void SetExpression(std::string_view expression);
  const std::string &Expression() const;
  const TProgram &Program() const { return program_; }

  /// Finds the first match. Without an expression there is none.
  bool Exec(const TBlock &subject);
  /// The same without a copy of the subject: its bytes must stay as they are while matches are read or sought.
  bool ExecInPlace(const TBlock &subject);
  /// Finds the next match after the last one, whichever alternative it comes from. Raises NoLastMatch when there
  /// is none to go on from.
  bool ExecNext();
  /// Whether the subject holds a match, for callers that need no positions. Any thread may ask at any time.
  bool Matches(const TBlock &subject) const;

  void SetInputString(const TBlock &subject);
  void SetInputBlock(const TBlock &subject) { SetInputString(subject); }
  /// Searches the subject from a position on. Raises ERegExpr where Exec just finds nothing.
  bool ExecPrim(int offset);

  /// The highest group with a match, -1 before any subject was set.
  int SubExprMatchCount() const;
  /// Of the whole match (0) or a group; -1 or empty when it has none.
  int MatchPos(int group) const;
  int MatchLen(int group) const;
  std::string_view Match(int group) const;

  /// Whether the last search ended for want of time and not of a match.
  bool GaveUp() const { return gaveUp_; }

  /// The input with every match replaced by the replacement as it stands.
  std::string Replace(std::string_view input, std::string_view replacement);

  static std::string ErrorMsg(int code);

private:
  std::string_view Subject() const { return inPlace_ ? borrowed_ : copy_; }
  bool IsSet(int group) const;
  void ClearSlots() { slots_.fill({}); }
  bool ExecQuietly(int offset, bool leftmost);
  bool Search(int offset, bool leftmost);

  TProgram program_;
  std::string copy_;
  std::string_view borrowed_;
  bool inPlace_ = false;
  bool hasInput_ = false;
  bool gaveUp_ = false;
  std::array<RegexSpan, SlotCount> slots_;
};

std::string ReplaceRegExpr(std::string_view expression, std::string_view input, std::string_view replacement);
