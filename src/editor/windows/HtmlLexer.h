// The colours of HTML source. That of the editor component ends the program over some texts, "&nbsp<!--" for one.
#pragma once
#include <Qsci/qscilexercustom.h>

class THtmlLexer : public QsciLexerCustom {
public:
  enum Style { Text, Tag, Attribute, Value, Entity, Comment };
  using QsciLexerCustom::QsciLexerCustom;
  const char *language() const override { return "HTML"; }
  QString description(int style) const override;
  void styleText(int start, int end) override;
};
