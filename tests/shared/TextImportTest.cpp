#include "shared/TextImport.h"
#include "base/Files.h"
#include "shared/Charsets.h"
#include "support/ScriptedAsk.h"
#include "support/TemporaryFolder.h"
#include <algorithm>
#include <chrono>

namespace {

// Takes what the program proposes.
class TAgreeingAsk : public TScriptedAsk {
public:
  std::optional<int> AskChoice(const TChoiceQuestion &question) override {
    AnswerChoice(question.chosen);
    return TScriptedAsk::AskChoice(question);
  }
};

int IndexOfCharset(const char *name) {
  const auto &charsets = DefaultCharsets();
  return static_cast<int>(std::find(charsets.begin(), charsets.end(), name) - charsets.begin());
}

TEST(TextImportTest, TheTextTellsItsCharset) {
  struct TCase {
    std::string bytes;
    bool html;
    const char *text;
  };
  const TCase cases[] = {
      {"\xEF\xBB\xBFété", false, "été"},
      {std::string("\xFF\xFE\xE9\0t\0", 6), false, "ét"},
      {std::string("\xFE\xFF\0\xE9\0t", 6), true, "ét"},
      {"\xFF\xFE" + EncodeText("a\n", 1200) + "é@x.fr\n", false, "a\né@x.fr\n"},
      {"\xFF\xFE" + EncodeText("a\n", 1200) + "é@xy.fr\n", false,
       "a\né@xy.fr\n"}, // an odd number of bytes, or an even one
      {"\xFE\xFF" + EncodeText("a\n", 1201) + "\xE9@x.fr\n", false, "a\né@x.fr\n"},
      {"\xFF\xFE" + EncodeText("a 你好", 1200), false, "a 你好"},
      {"\xFF\xFE" + EncodeText("a 東區", 1200), false, "a 東區"}, // in bytes "qg@S"
      {"été", false, "été"},
      {"", false, ""},
      {"<META http-equiv=x content=\"text/html; charset=windows-1251\">\xDF", true,
       "<META http-equiv=x content=\"text/html; charset=windows-1251\">Я"},
      {"<meta name=a><meta charset='Shift_JIS'>\x8A\xBF", true, "<meta name=a><meta charset='Shift_JIS'>漢"},
      {"<meta charset=iso-8859-1>été", true, "<meta charset=iso-8859-1>été"},
      {"<meta charset=iso-8859-1>L\x92\x9Cuvre \x96 5 \x80", true, "<meta charset=iso-8859-1>L’œuvre – 5 €"}};
  TScriptedAsk nobody;
  for (const auto &[bytes, html, text] : cases) EXPECT_EQ(StreamConvertCodePageToUnicode(bytes, html, nobody), text);
  EXPECT_TRUE(nobody.Asked.empty());
}

TEST(TextImportTest, ThousandsOfOpenTagsFreezeNothing) {
  std::string html;
  for (int i = 0; i < 100'000; ++i) html += "<meta ";
  TScriptedAsk nobody;
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(StreamConvertCodePageToUnicode(html, true, nobody), html);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
      << "the time grew with the square of its length";
}

TEST(TextImportTest, OtherwiseThePersonChooses) {
  TAgreeingAsk agreeing;
  EXPECT_EQ(StreamConvertCodePageToUnicode("L'\xE9t\xE9 \xE0 la plage, c'est \xE7"
                                           "a",
                                           false, agreeing),
            "L'été à la plage, c'est ça");
  EXPECT_EQ(StreamConvertCodePageToUnicode("\x1B$B4A;z\x1B(B", false, agreeing), "漢字");
  EXPECT_EQ(StreamConvertCodePageToUnicode("<meta charset=utf-8>caf\xE9 cr\xE8me", true, agreeing),
            "<meta charset=utf-8>café crème")
      << "a page that is wrong about itself";

  for (const auto &[codePage, list] :
       {std::pair(20866, "Имя;Email\nИванов;a@x.example\n"),
        {1251, "Имя;Email\nИванов Пётр;a@x.example\n"},
        {28595, "Name,Email\nКузнецов,a@x.example\n"},
        {1253, "Όνομα;Email\nΓιώργος;a@x.example\n"},
        {1250, "Jméno;Příjmení\nŽaneta;Šťastná\nJiří;Dvořák\n"},
        {1250, "Name;Email\nJan Dvořák;a@x.example\n"},
        {1250, "Name;Ort\nPaweł Zieliński;Gdańsk\nAnna Król;Łódź\n"},
        {1250, "Név;Város\nHorváth Jenő;Győr\nNémeth Zoltán;Pécs\n"},
        {1252, "Name;Ort\nSøren Kjær;Århus\nJoão Magalhães;Évora\nMª José Muñoz;Nîmes\n"},
        {1252, "Nom;Ville\nHélène Lefèvre;Besançon\nLoïc Müller;Forlì\n"},
        {1252, "Nom;Ville\nRené Kœnig;Évry\n"},
        {1252, "Name;Town;Fee\nZoë Brontë;Leeds;£12.50\n"},
        {1252, "Name;Town\nZoë;Leeds\nTom Bell (£5);York\nEd Ö;Hull\n"},
        {1252, "Name;Fee\nEd Smith;£5\n"},
        {850, "Nom;Ville;Fee\nHélène Lefèvre;Besançon;£5\n"},
        {1252, "Nom;Ville\nHélène Œrtel;Orléans\nAndré Lefèvre;Sète\n"},
        {1250, "Nazwisko;Miasto\nWiśniewski;Gdańsk\nLeśniak;Kraków\n"},
        {1255, "שם;Email\nדוד כהן;a@x.example\n"},
        {51949, "이름;Email\n김철수;a@x.example\n"},
        {936, "姓名;Email\n王伟;a@x.example\n"}})
    EXPECT_EQ(StreamConvertCodePageToUnicode(EncodeText(list, codePage), false, agreeing), list) << codePage;

  struct TReader : TScriptedAsk {
    std::vector<std::string> choices;
    std::optional<int> AskChoice(const TChoiceQuestion &question) override {
      choices = question.choices;
      return std::nullopt;
    }
  } reader; // "Příjmení", then "Šárka" with a letter that ISO 8859-2 has elsewhere
  EXPECT_EQ(StreamConvertCodePageToUnicode("P\xF8\xEDjmen\xED;\x8A\xE1rka", false, reader), std::nullopt);
  int central = 0;
  for (const std::string &choice : reader.choices) central += choice.find("Příjmení") != std::string::npos;
  EXPECT_EQ(central, 1) << "the other would lose the letter";

  // Central Europe has "é" in the same place, but not "ã".
  StreamConvertCodePageToUnicode("Andr\xE9;Ren\xE9;Jos\xE9;Zo\xE9;Jo\xE3o", false, reader);
  for (const char *word : {"João", "Joăo"})
    EXPECT_TRUE(
        std::ranges::any_of(reader.choices, [&](const auto &choice) { return choice.find(word) != choice.npos; }));

  TScriptedAsk person;
  person.AnswerChoice(IndexOfCharset("UTF-8"));
  person.Answer(Modal::No); // characters would be lost: choose again
  person.AnswerChoice(IndexOfCharset("windows-1251"));
  EXPECT_EQ(StreamConvertCodePageToUnicode("\xDF", false, person), "Я");
  EXPECT_EQ(person.Asked.size(), 3u);

  const TTemporaryFolder folder;
  WriteFile(folder / "text.txt", "\xDF");
  person.AnswerChoice(std::nullopt);
  EXPECT_EQ(TextFileImport(folder / "text.txt", person), std::nullopt);
}

} // namespace
