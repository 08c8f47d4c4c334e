// What makes the newsletter of an honest sender look like spam raises its score and is told to him, in his language.
#include "deliverability/SpamReasons.h"
#include "deliverability/SpamTest.h"
#include "shared/Loc.h"
#include <gmock/gmock.h>
#include <regex>

using testing::AnyOf;
using testing::Contains;
using testing::HasSubstr;

namespace {

struct TLetter {
  const char *Language, *Subject, *Text, *Link;
};
const TLetter Letters[] = {
    {"us", "The spring catalogue",
     "Dear Mrs Miller,</p><p>our spring catalogue is here. You will find forty new plants for balcony and garden in "
     "it, "
     "each with advice on soil and light.",
     "To the catalogue"},
    {"fr", "Le catalogue de printemps",
     "Chère Madame Martin,</p><p>notre catalogue de printemps est arrivé. Vous y trouverez quarante nouvelles plantes "
     "pour le balcon et le jardin, avec des conseils sur la terre et la lumière.",
     "Voir le catalogue"},
    {"de", "Der Frühlingskatalog",
     "Liebe Frau Müller,</p><p>unser Frühlingskatalog ist da. Sie finden darin vierzig neue Pflanzen für Balkon und "
     "Garten, mit Ratschlägen zu Erde und Licht.",
     "Zum Katalog"},
    {"es", "El catálogo de primavera",
     "Estimada señora Molina:</p><p>Ya está aquí nuestro catálogo de primavera. Encontrará cuarenta plantas nuevas "
     "para "
     "el balcón y el jardín, con consejos sobre tierra y luz.",
     "Ver el catálogo"},
};

struct TMistake {
  const char *Name, *Reason;
  const char *Change[4]; // in the order of Letters: a header field, a subject ("Subject: " comes before it), or HTML
};

/// The same for all languages.
#define ALL(text)                                                                                                      \
  { text, text, text, text }

const TMistake Mistakes[] = {
    {"CapitalSubject",
     "qsLSTestCapitals",
     {"Subject: THE SPRING CATALOGUE", "Subject: LE CATALOGUE DE PRINTEMPS", "Subject: DER NEUE KATALOG IST DA",
      "Subject: NUESTRO CATALOGO DE PRIMAVERA"}},
    {"ExclamationMarks",
     "qsLSTestSubjectSigns",
     {"Subject: The spring catalogue!!!", "Subject: Le catalogue de printemps !!!", "Subject: Der Katalog ist da!!!",
      "Subject: ¡¡¡El catálogo de primavera!!!"}},
    {"MoneySigns", "qsLSTestSubjectSigns", ALL("Subject: $$$ 2026 $$$")},
    {"NoSubject", "qsLSTestNoSubject", ALL("Subject: ")},
    {"PushingSubject",
     "qsLSTestSubjectWords",
     {"Subject: Buy now", "Subject: Achetez maintenant", "Subject: Jetzt kaufen", "Subject: Compre ahora"}},
    {"OnePicture", "qsLSTestPictures",
     ALL("<html><body><a href=\"https://www.plants.example/a\"><img src=\"https://www.plants.example/a.jpg\" width=600 "
         "height=800></a></body></html>")},
    {"HiddenText", "qsLSTestHiddenText",
     ALL("<p><font color=\"#ffffff\">garden window summer planet bridge rivers garden window</font></p>")},
    {"ForgedLink", "qsLSTestForgedLink", ALL("<p><a href=\"https://www.other.example/a\">www.plants.example</a></p>")},
    {"LinkToANumber", "qsLSTestLinkAddress", ALL("<p><a href=\"http://192.0.2.7/\">2026</a></p>")},
    {"ClickHere",
     "qsLSTestWords",
     {"<p><a href=\"https://www.plants.example/b\">Click here</a></p>",
      "<p><a href=\"https://www.plants.example/b\">Cliquez ici</a></p>",
      "<p><a href=\"https://www.plants.example/b\">Klicken Sie hier</a></p>",
      "<p><a href=\"https://www.plants.example/b\">Haga clic aquí</a></p>"}},
    {"Pressure",
     "qsLSTestWords",
     {"<p>Only for a limited time!</p>", "<p>Offre à durée limitée !</p>", "<p>Nur für kurze Zeit!</p>",
      "<p>¡Por tiempo limitado!</p>"}},
    {"Promises",
     "qsLSTestWords",
     {"<p>100% satisfaction guaranteed.</p>", "<p>Satisfait ou remboursé.</p>", "<p>Oder Geld zurück.</p>",
      "<p>Sin compromiso.</p>"}},
    {"EasyMoney",
     "qsLSTestWords",
     {"<p>Make money with plants.</p>", "<p>Gagnez de l'argent avec des plantes.</p>",
      "<p>Mit Pflanzen Geld verdienen.</p>", "<p>Ganar dinero con plantas.</p>"}},
    {"Casino",
     "qsLSTestWords",
     {"<p>See you at the casino.</p>", "<p>Rendez-vous au casino.</p>", "<p>Wir sehen uns im Casino.</p>",
      "<p>Nos vemos en el casino.</p>"}},
    {"Excuse",
     "qsLSTestWords",
     {"<p>This is not spam.</p>", "<p>Ceci n'est pas un spam.</p>", "<p>Das ist kein Spam.</p>",
      "<p>Esto no es spam.</p>"}},
    {"EmptyField", "qsLSTestEmptyField", ALL("<p>{name}</p>")},
    {"NoName", "qsLSTestNoName", ALL("From: garden@plants.example")},
    {"LoudName", "qsLSTestLoudName", ALL("From: \"*** PLANTS ***\" <garden@plants.example>")},
    {"AnswersElsewhere", "qsLSTestOtherReply", ALL("Reply-To: plants.smith@gmail.com")},
    {"HighPriority", "qsLSTestPriority", ALL("X-Priority: 1")},
    {"SpacedWord", "qsLSTestDisguised", ALL("<p>v-i-a-g-r-a</p>")},
    {"ShortenedLink", "qsLSTestShortLink", ALL("<p><a href=\"https://bit.ly/abcd\">2026</a></p>")},
};

std::string Mail(const TLetter &letter, const std::vector<std::string> &changes) {
  std::string subject = std::string("Subject: ") + letter.Subject,
              from = "From: Smith and Sons <garden@plants.example>", fields, html;
  std::string page;
  for (const std::string &change : changes) {
    if (change.starts_with("Subject:")) subject = change;
    else if (change.starts_with("From:")) from = change;
    else if (change.starts_with("<html>")) page = change;
    else if (change.starts_with("<")) html += change;
    else fields += change + "\r\n";
  }
  if (page.empty())
    page = std::string("<html><body><p>") + letter.Text + "</p><p><a href=\"https://www.plants.example/spring\">" +
           letter.Link + "</a></p>" + html + "<p>Smith and Sons</p></body></html>";
  return from + "\r\nTo: anna.miller@example.com\r\n" + subject +
         "\r\nDate: Tue, 15 Sep 2026 10:00:00 +0200\r\nMessage-ID: <Ab3dEf9hJ1@plants.example>\r\nX-Links: direct\r\n" +
         fields +
         "MIME-Version: 1.0\r\nContent-Type: text/html; charset=UTF-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" +
         page + "\r\n";
}

int Points(const std::string &cause) {
  int sum = 0;
  const std::regex points("\\((-?[0-9]+)\\)(;|$)");
  for (std::sregex_iterator found(cause.begin(), cause.end(), points), end; found != end; ++found)
    sum += std::stoi((*found)[1]);
  return sum;
}

class SpamReasonsIn : public testing::TestWithParam<size_t> {
protected:
  void SetUp() override {
    SetLanguage(Letter().Language);
    ASSERT_TRUE(LoadLanguage());
  }
  static const TLetter &Letter() { return Letters[GetParam()]; }
  static TSpamOpinion Judge(const std::string &mail) { return TSpamTest().Judge(mail, "anna.miller@example.com"); }
  /// What stands before the words that a sentence quotes.
  static std::string Start(const char *key) {
    const std::string text = Loc(key);
    return text.substr(0, text.find("%s"));
  }
};

TEST_P(SpamReasonsIn, NameEveryMistake) {
  const std::string good = Mail(Letter(), {});
  const int before = Points(Judge(good).Cause);
  EXPECT_THAT(SpamReasons(Judge(good).Cause, good), testing::IsEmpty());
  for (const TMistake &mistake : Mistakes) {
    SCOPED_TRACE(mistake.Name);
    const std::string mail = Mail(Letter(), {mistake.Change[GetParam()]});
    const TSpamOpinion opinion = Judge(mail);
    EXPECT_GT(Points(opinion.Cause), before) << opinion.Cause;
    EXPECT_THAT(SpamReasons(opinion.Cause, mail), Contains(HasSubstr(Start(mistake.Reason)))) << opinion.Cause;
  }
}

TEST_P(SpamReasonsIn, RefuseManyMistakesAndTheWorstOnes) {
  std::vector<std::string> all;
  for (const TMistake &mistake : Mistakes)
    if (std::string_view(mistake.Name) != "OnePicture" && std::string_view(mistake.Name) != "NoSubject")
      all.push_back(mistake.Change[GetParam()]);
  EXPECT_EQ(Judge(Mail(Letter(), all)).Verdict, SpamVerdict::Spam);
  constexpr const char *shouts[] = {"Subject: READY!!! BUY NOW", "Subject: PRET !!! ACHETEZ MAINTENANT",
                                    "Subject: BEREIT!!! JETZT KAUFEN", "Subject: LISTO!!! COMPRE AHORA"};
  EXPECT_EQ(Judge(Mail(Letter(), {shouts[GetParam()]})).Verdict, SpamVerdict::Spam);
  for (const TMistake &mistake : Mistakes)
    if (std::string_view(mistake.Name) == "OnePicture" || std::string_view(mistake.Name) == "ForgedLink") {
      const TSpamOpinion opinion = Judge(Mail(Letter(), {mistake.Change[GetParam()]}));
      EXPECT_EQ(opinion.Verdict, SpamVerdict::Spam) << mistake.Name << ": " << opinion.Cause;
    }
}

INSTANTIATE_TEST_SUITE_P(Languages, SpamReasonsIn, testing::Range(size_t{0}, std::size(Letters)),
                         [](const auto &test) { return Letters[test.param].Language; });

TEST(SpamReasons, ShowWordsAsTheyAreWrittenHeaviestFirst) {
  SetLanguage("fr");
  ASSERT_TRUE(LoadLanguage());
  const std::string mail =
      "From: a@b.example\r\nSubject: x\r\nContent-Type: text/plain; charset=UTF-8\r\n\r\nSatisfait ou remboursé. "
      "Commandez maintenant !";
  const auto reasons =
      SpamReasons("=commandez|achetez+maintenant (12);2x$Subst vars (80);=satisfait ou rembour... (15);^Odd (500);"
                  "=bonjour (-20);^HighPriority (5)",
                  mail);
  ASSERT_EQ(reasons.size(), 2u);
  EXPECT_EQ(reasons[0], Loc("qsLSTestEmptyField"));
  EXPECT_THAT(reasons[1], HasSubstr("Commandez maintenant"));
  EXPECT_THAT(reasons[1], HasSubstr("Satisfait ou remboursé"));
}

} // namespace
