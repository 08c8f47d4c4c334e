// Asks for one rule of a content.
#pragma once
#include "message/References.h"
#include "ui/TradForm.h"
#include <optional>
#include <string>

class TConditionalContents;
class TRuleFields;

class TFAddOptionSUB : public TTradForm {
  Q_OBJECT
public:
  /// Without a rule a new one is asked for.
  TFAddOptionSUB(const TConditionalContents &contents, const std::string &reference, const std::string &content,
                 const TRegle *rule = nullptr);
  TRegle Rule() const;

private:
  void accept() override;
  void LanguageChanged() override;
  TRuleFields *fields_;
  bool isNew_;
};
