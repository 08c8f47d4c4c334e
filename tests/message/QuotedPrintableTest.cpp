#include "message/QuotedPrintable.h"
#include <gmock/gmock.h>
#include <random>

TEST(QuotedPrintable, Lines) {
  const std::string x75(75, 'x'), x73(73, 'x');
  struct {
    std::string text, encoded;
  } const cases[] = {
      {"a=b é\ttab", "a=3Db =C3=A9=09tab"},
      {"end \r\n.\n..x\ny ", "end=20\r\n=2E\r\n=2E.x\r\ny=20"},
      {x75 + "y", x75 + "=\r\ny"},
      {x73 + "=y", x73 + "=\r\n=3Dy"},
      {std::string(72, 'x') + "=y", std::string(72, 'x') + "=3D=\r\ny"},
      {"a\rb", "ab"},
  };
  for (const auto &[text, encoded] : cases) EXPECT_EQ(QuotedPrintable(text), encoded);
}

TEST(QuotedPrintable, FieldsAreNeverCut) {
  const std::string text = std::string(70, 'x') + "{Pr\xE9nom} y";
  EXPECT_EQ(QuotedPrintable(text, {{70, 8}}), std::string(70, 'x') + "=\r\n{Pr\xE9nom} y");
}

TEST(QuotedPrintable, RunsGiveTheSameAsTheWholeText) {
  std::mt19937 random(7);
  const std::string alphabet = "ab =.\xE9\r\n\n  ";
  const auto text = [&](size_t length) {
    std::string out;
    for (size_t i = 0; i < length; ++i) out += alphabet[random() % alphabet.size()];
    return out;
  };
  for (int i = 0; i < 300; ++i) {
    const std::string before = text(random() % 200), run = text(random() % 400), after = text(random() % 200);
    const TQpRun shared(run);
    std::string out;
    TQpState state;
    AppendQuotedPrintable(out, state, before);
    std::vector<std::string_view> pieces;
    shared.AppendTo(pieces, state);
    for (auto piece : pieces) out += piece;
    AppendQuotedPrintable(out, state, after);
    FinishQuotedPrintable(out, state);
    ASSERT_EQ(out, QuotedPrintable(before + run + after));
  }
}
