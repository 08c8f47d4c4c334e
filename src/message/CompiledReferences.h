// References made ready for a send: each rule knows its column, its folded value and its compiled pattern.
// Made once from the model and the columns of the recipient list; afterwards nothing changes, so that any
// number of threads may ask it.
#pragma once
#include "message/References.h"
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

struct RegexProgram;

class TCompiledReferences {
public:
  /// The recipient's field of a column; what it returns must live until the next call.
  using TFieldReader = std::function<std::string_view(int column)>;

  TCompiledReferences(const TReferences &references, const std::vector<std::string> &captions);
  ~TCompiledReferences();
  TCompiledReferences(TCompiledReferences &&) noexcept;

  /// Index of the reference that a placeholder's text ("ref_<name>") names, -1 when it names none.
  int IsRef(std::string_view id) const;
  const TReference &Reference(int reference) const { return references_.Items[static_cast<size_t>(reference)]; }
  /// The first content whose rules hold for the recipient, none when none does.
  const TContenu *IsRefVisible(int reference, const TFieldReader &field) const;

private:
  struct TRule;
  struct TContent;
  static bool Holds(const TRule &rule, std::string_view value);
  static bool Holds(const TContent &content, const TFieldReader &field);
  static bool Matches(const TRule &rule, const std::shared_ptr<const RegexProgram> &pattern, std::string_view value);
  TReferences references_;
  std::vector<std::vector<TContent>> contents_;
  std::unordered_map<std::string, int> ids_; // in lower case
};
