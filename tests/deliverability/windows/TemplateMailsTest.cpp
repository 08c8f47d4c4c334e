// Every template, sent under ordinary subjects by ordinary companies: none is taken for spam. With MAILS=FOLDER the mails are
// written there too, some of them: LearnKeywords learns from them.
#include "base/Files.h"
#include "deliverability/SpamTest.h"
#include "exchange/MessageImport.h"
#include "sending/MessageAsSent.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/Html.h"
#include "support/SampleWorkspace.h"
#include "support/ScriptedAsk.h"
#include <gtest/gtest.h>
#include <iostream>
#include <regex>

namespace {

// One language with its senders and subjects. Three senders times four subjects, the page's own
// title included, make 12 mails of each template.
struct TPlace {
  const char *Language;
  // The third sender has an empty name in each language, so mails that show a bare address are
  // judged too.
  std::pair<const char *, const char *> Senders[3]; // name, address
  const char *Subjects[3];                          // beside the title of the page
};

const TPlace Places[] = {{"us",
                          {{"Vineyard Direct", "news@vineyard-direct.example"},
                           {"Anna Miller", "anna@miller-bikes.example"},
                           {"", "info@northside.example"}},
                          {"Our news for spring", "10 % off until Sunday", "You are invited"}},
                         {"fr",
                          {{"Cave du Marché", "bonjour@cave-du-marche.example"},
                           {"Anne Martin", "anne@velos-martin.example"},
                           {"", "info@atelier-nord.example"}},
                          {"Nos nouvelles du printemps", "10 % de remise jusqu'à dimanche", "Vous êtes invités"}},
                         {"de",
                          {{"Weingut am Markt", "post@weingut-am-markt.example"},
                           {"Anna Müller", "anna@mueller-rad.example"},
                           {"", "info@nordwerk.example"}},
                          {"Neues aus unserem Laden", "10 % Rabatt bis Sonntag", "Sie sind eingeladen"}},
                         {"es",
                          {{"Bodega del Mercado", "hola@bodega-del-mercado.example"},
                           {"Ana García", "ana@bicis-garcia.example"},
                           {"", "info@taller-norte.example"}},
                          {"Novedades de primavera", "10 % de descuento hasta el domingo", "Está invitado"}}};

/// The headline, or the first sentence of a letter.
std::string TitleOf(const std::string &page) {
  // [^] matches line breaks as well, which a dot would not, so a headline may run over several
  // lines. A paragraph counts only if it starts with at least 30 characters free of tags, and it
  // is taken up to the next period or colon; "<p>Hello.</p>" is passed over. Whichever of the two
  // comes first in the page wins.
  const std::regex text("<h1[^>]*>([^]*?)</h1>|<p[^>]*>([^<]{30,}?)[.:]");
  std::smatch title;
  if (!std::regex_search(page, title, text)) return "";
  // Only one of the two groups has matched and the other is empty, so joining them gives the one
  // found. <br> becomes a space before the other tags go, or "Spring<br>sale" would end as
  // "Springsale". Entities such as &amp; are dropped, not translated.
  return std::regex_replace(std::regex_replace(title[1].str() + title[2].str(), std::regex("<br>"), " "),
                            std::regex("<[^>]*>|&[a-z]+;"), "");
}

TEST(SpamTest, LetsEveryTemplateThrough) {
  // Null when MAILS isn't set; then nothing is written.
  const char *folder = std::getenv("MAILS");
  const TSpamTest test;
  int count = 0, written = 0;
  for (const TPlace &place : Places) {
    SetLanguage(place.Language);
    ASSERT_TRUE(LoadLanguage());
    TScriptedAsk ask;
    TSampleWorkspace sample(ask);
    TWorkspace &workspace = sample.Workspace;
    TMessageImport import(workspace, workspace.Internet);
    for (const char *kind : {"Templates/", "OnlineTemplates/"})
      for (const std::string &page : GetFiles(AssetsFolder() + kind, std::string(place.Language) + "_*.html", true)) {
        // The second argument is the page's folder with its slash: "a/b/us_1.html" gives "a/b/". A
        // template that can't be imported ends the test, as the mails after it would be built from
        // the content of the page before.
        ASSERT_TRUE(import.HtmlFromTemplate(page, page.substr(0, page.rfind('/') + 1))) << page;
        // The title is read from the template's file, not from the imported message. If none is
        // found, the check below reports it, and the mails go on with an empty subject.
        std::vector<std::string> subjects{TitleOf(ReadFile(page))};
        EXPECT_NE(subjects[0], "") << page;
        subjects.insert(subjects.end(), std::begin(place.Subjects), std::end(place.Subjects));
        for (const auto &[name, address] : place.Senders)
          for (const std::string &subject : subjects) {
            // The page is imported once for its 12 mails; between them only these header fields
            // change.
            workspace.Campaign.Content.Change([&](TMessageRecords &message) {
              message.HeaderInfos.FromName = name;
              message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = address;
              message.HeaderInfos.Organization = name;
              message.HeaderInfos.Subject = subject;
              message.TrackingActive = message.OpenTracking = true;
            });
            const std::string mail = MessageAsSent(workspace, workspace.Campaign.Recipients.Get(0));
            const TSpamOpinion opinion = test.Judge(mail, "anna.miller@example.com");
            EXPECT_EQ(opinion.Verdict, SpamVerdict::NotSpam)
                << page.substr(page.rfind('/') + 1) << " " << address << " " << subject << ": " << opinion.Cause;
            // The count is taken before it is raised, so the mails 15, 35, 55 and so on are
            // written, 48 of 960. Among the 12 mails of a page these are the places 3, 11 and 7 in
            // turn: always the last subject, with changing senders. Other numbers of senders or
            // subjects shift this choice.
            if (folder && count % 20 == 15)
              WriteFile(std::string(folder) + "/" + std::to_string(++written) + ".eml", mail);
            ++count;
          }
      }
  }
  // 80 pages with 12 mails each. A template more or less changes this by 12, and a folder that
  // isn't found shows here as well.
  EXPECT_EQ(count, 960);
}

} // namespace
