// Makes a conditional content in one step: who reads it, what they read, and what all others read instead.
#pragma once
#include "contents/ConditionalContents.h"
#include "contents/windows/WordsOfHtml.h"
#include "ui/TradForm.h"

class QPlainTextEdit;
class QPushButton;
class TRuleFields;

class TTextForSomeForm : public TTradForm {
  Q_OBJECT
public:
  /// Begins with what was chosen in the message, as HTML. `isMore`: with what had to go along.
  TTextForSomeForm(const TConditionalContents &contents, const std::string &html, bool isMore = false);
  TTextForSome Text() const;
  bool IsReady() const; // somebody would read it

private:
  void Update();
  std::string Otherwise() const;
  TWordsOfHtml words_;
  const TWordsOfHtml chosen_;
  TRuleFields *who_;
  QPlainTextEdit *text_, *otherwise_;
  QPushButton *ok_;
};
