#include "message/RuleSentence.h"
#include "shared/Loc.h"
#include <iterator>

bool IsForEverybody(const TRegle &rule) {
  return !rule.Field.empty() && rule.Value.empty() &&
         (rule.Kind == SeekKind::BeginsWith || rule.Kind == SeekKind::EndsWith);
}

std::string GetActionTextWithIndice(SeekKind kind) {
  constexpr const char *keys[] = {"qsSUBContain", "qsSUBEqual", "qsSUBBeginWith",
                                  "qsSUBEndWith", "qsSUBReg",   "qsSUBNOTEqual"};
  const auto index = static_cast<size_t>(kind);
  return index < std::size(keys) ? Loc(keys[index]) : "???";
}

std::string GetJointureTextWithIndice(bool isAnd) { return Loc(isAnd ? "qsSUBEt" : "qsSUBOu"); }

std::string SentenceOf(const TRegle &rule) {
  if (IsForEverybody(rule)) return Loc("qsSUBEverybody");
  return (rule.Field.empty() ? "???" : rule.Field) + " " + GetActionTextWithIndice(rule.Kind) + " " +
         (rule.Value.empty() ? Loc("qsSUBNothing") : rule.Value);
}

std::string SentenceOf(const TContenu &content) {
  if (content.Rules.empty()) return Loc("qsSUBNobody");
  std::string sentence = SentenceOf(content.Rules.front());
  for (size_t i = 1; i < content.Rules.size(); ++i) {
    const TRegle &rule = content.Rules[i];
    if (i > 1 && rule.And != content.Rules[i - 1].And) sentence = "(" + sentence + ")";
    sentence += " " + GetJointureTextWithIndice(rule.And) + " " + SentenceOf(rule);
  }
  return content.Inverted ? LocFormat("qsSUBAllBut", sentence) : sentence;
}
