// People as letters, mails and notes name them. A word that isn't known to be harmless keeps everybody beside it from being
// written to.
#include "recipients/OpenCampaign.h"
#include "recipients/PastedLetter.h"
#include "shared/Strings.h"
#include <algorithm>

namespace {

/// "anne" for "Anne Martin <anne@x.example>": the wordings stand here without their addresses' ends.
std::string WithAddresses(std::string_view text) { return Replace(text, "@", "@x.example"); }

} // namespace

class PastedPeople : public OpenCampaign {
protected:
  /// Those who can be written to, as "ann bob".
  std::string Usable(const std::string &text, bool isFile = false) {
    Open("");
    ask.Asked.clear();
    ask.LeavesTicks = true;
    isFile ? recipients.SrcSelectText(File("people.txt", text)) : recipients.ImportText(PeopleOfMail(text, true));
    std::string usable;
    for (const std::string &address : Values("Email"))
      if (CanBeWrittenTo(address)) usable += (usable.empty() ? "" : " ") + address.substr(0, address.find('@'));
    return usable;
  }
};

TEST_F(PastedPeople, AnyOtherWordHoldsForEverybodyBesideIt) {
  for (const char *text : {
           "Nicht mehr anschreiben: gabi@, hugo@, ilka@",
           "kurt@; lisa@ (beide wollen nichts mehr)",
           "Mara Moos <mara@> und Nico Nuss <nico@> möchten nichts mehr bekommen",
           "Gestorben ist leider Jan Jott <jan@>",
           "Please take off: cat@, dog@",
           "Unsubscribed: Kim Kite <kim@>, Leo Lark <leo@>",
           "Ausgetreten Kai Dorn <kai@>, Lea Efeu <lea@>",
           "Verzogen: Kai Dorn <kai@>",
           "Kai Dorn (Karteileiche) <kai@>",
           "Kai Dorn <kai@> - Ausgetreten",
           "Kai Dorn, kai@, Ausgetreten",
           "Ausgetreten\nkai@\nLea <lea@>",
           "Ausgetreten:\n\nkai@\n\nlea@",
           "Kai Dorn <kai@>\n(bitte streichen)",
           "--- Karteileichen ---\nkai@\nlea@",
           "Bitte nicht mehr anschreiben: urs@, vera@\nund wim@",
           "Dora Dill <dora@>,\nEmma Eis <emma@> haben gekündigt",
           "Sadly Ed Elm <ed@> passed away in May",
           "Passed away in June was Fay Fir <fay@>",
           "Opted out - gus@ / hal@",
           "Ivy <ivy@> and Jim <jim@> have had enough",
           "Moved Abroad: ivy@, jim@",
           "ivy@, jim@: bounced",
           "The following people left us:\n1. ivy@\n2. jim@",
           "Ne plus écrire à : zoe@, luc@",
           "Luc Roy <luc@> et Zoé Petit <zoe@> ont déménagé",
           "Décédé : Luc Roy <luc@>",
           "Luc Roy <luc@>, parti à la retraite",
           "Luc <luc@>\nZoé <zoe@>\n\nIls ne veulent plus rien recevoir.",
           "Ya no quieren recibir nada: pablo@, sofia@",
           "Pablo Gil <pablo@> y Sofía Ramos <sofia@> se han ido",
           "Falleció Pablo Gil <pablo@>",
           "Pablo Gil <pablo@> (q.e.p.d.)",
           "Paul Panther <paul@> (1941-2024), Rita Rabe <rita@>",
           "Paul Panther <paul@>, 1.3.1941-5.4.2024",
           "Paul Panther <paul@>, Bounced, Rita Rabe <rita@>",
           "† Paul Panther <paul@>",
           "Paul Panther <paul@>\nPaul weg 5",
           "Name;Email\nAnn;ann@\nBob;bob@\n\nLos dos se han ido",
       }) {
    const std::string pasted = WithAddresses(text);
    EXPECT_EQ(Usable(pasted), "") << pasted;
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("can't be used")) << pasted;
    const bool mayBeTable = pasted.find(';') != pasted.npos || pasted.starts_with("---");
    EXPECT_TRUE(mayBeTable || Usable(pasted, true).empty()) << "in a file: " << pasted;
  }
}

TEST_F(PastedPeople, PlainListsAreUsableWithoutAQuestion) {
  for (const auto &[text, people] : {
           std::pair("Anne Martin <anne@>, Bob Hill <bob@>", "anne bob"),
           {"Anne Martin <anne@>; \"Hill, Bob\" <bob@>; Hansen, Nils <nils@>; 'Eva Kern' <eva@>", "anne bob nils eva"},
           {"anne@, bob@; eva@", "anne bob eva"},
           {"anne@ bob@", "anne bob"},
           {"Anne Martin <anne@>\nBob Hill <bob@>\n", "anne bob"},
           {"Martin, Anne <anne@>\nHill, Bob <bob@>", "anne bob"},
           {"Martin, Anne <anne@>, Hill, Bob <bob@>", "anne bob"},
           {"Anne Martin <anne@>;\nBob Hill <bob@>;\n", "anne bob"},
           {"Anne Martin\nHauptstr. 5\n04109 Leipzig\nanne@\n\nBob Hill\nbob@", "anne bob"},
           {"1. Anne Martin anne@\n2) Bob Hill: bob@\n* eva@", "anne bob eva"},
           {"Anne Martin, anne@, Tel. 0341 / 55 66 77\nBob Hill <bob@>, +33 4 72 00 00 00", "anne bob"},
           {"Neu: Finn Flut <finn@>", "finn"},
           {"New: Finn Flood <finn@>, Ivy Iris <ivy@>", "finn ivy"},
           {"Nouveaux membres :\nLuc Roy <luc@>\nZoé Petit <zoe@>", "luc zoe"},
           {"Hola Carmen:\n\nPablo Gil <pablo@> y Sofía Ramos <sofia@>\n\nUn saludo,\nBeatriz", "pablo sofia"},
           {"Liebe Gisela,\nhier die neuen Mitglieder:\nHerr Dr. Konrad von der Au <kvda@>\nFamilie Ziegler - "
            "ziegler@\n\n"
            "Viele Grüße\nRenate Lustig\nHauptstr. 5\n04109 Leipzig",
            "kvda ziegler"},
           {"On Mon, Jan 3, 2027 at 9:12 AM, Anne Martin <anne@> wrote:\n> Bob Hill <bob@>", "anne bob"},
           {"Am 3. Januar schrieb Anne Martin <anne@>:\n> - Bob Hill (bob@)", "anne bob"},
           {"To: Anne Martin <anne@>; Bob Hill <bob@>\nCc: eva@\nSubject: Party", "anne bob eva"},
           {"anne@ <anne@>, O'Neil <o'neil@>", "anne o'neil"},
       }) {
    const std::string pasted = WithAddresses(text);
    EXPECT_EQ(Usable(pasted), people) << PeopleOfMail(pasted, true);
    EXPECT_THAT(ask.Asked.back(), testing::Not(testing::HasSubstr("can't be used"))) << pasted;
  }
}

TEST_F(PastedPeople, WhoLacksAnAddressAmongOthersIsNamed) {
  for (const char *text : {"Anne <anne@>, Bob Hill, Carl <carl@>", "Anne <anne@>, Carl <carl@>, Bob Hill",
                           "Anne <anne@>\nBob Hill\nCarl <carl@>"}) {
    EXPECT_EQ(Usable(WithAddresses(text)), "anne carl") << text;
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("Bob Hill"));
  }
}

TEST_F(PastedPeople, HarmlessWordsStayWithTheirPerson) {
  for (const auto &[text, notes] : {
           std::pair("Pam Lee <pam@>, York, 01904 960123", "York, 01904 960123"),
           {"Pam Lee <pam@>, 01904 960123\nRex Orr <rex@> 01904 960124", "01904 960123|01904 960124"},
           {"Pam Lee <pam@>, 01904 960123, Rex Orr <rex@>, 01904 960124", "01904 960123|01904 960124"},
           {"Pam Lee, York, pam@, tel. 01904 960123", "York, tel. 01904 960123"},
           {"Pam Lee - Tel. 01904 960123 <pam@>", "Tel. 01904 960123"},
           {"Pam Lee <pam@>, 600 900 111", "600 900 111"},
           {"Pam Lee <pam@> (new)", "new"},
           {"Pam Lee\nHauptstr. 5\n04109 Leipzig\npam@\nRex Orr\nHauptstr. 7\nrex@",
            "Hauptstr. 5; 04109 Leipzig|Hauptstr. 7"},
           {"Pam Lee <pam@>\nHauptstr. 5\nRex Orr <rex@>\nHauptstr. 7\n\nRegards,\nEva Kern\nHauptstr. 9",
            "Hauptstr. 5|Hauptstr. 7"},
       }) {
    const std::string pasted = WithAddresses(text);
    EXPECT_EQ(Usable(pasted), std::string(notes).find('|') == std::string::npos ? "pam" : "pam rex") << pasted;
    std::string found;
    for (const std::string &note : Values("Notes")) found += (found.empty() ? "" : "|") + note;
    EXPECT_EQ(found, notes) << PeopleOfMail(pasted, true);
    EXPECT_THAT(PeopleOfMail(pasted, true), testing::HasSubstr("\tLee\tPam\t"));
  }
}

TEST_F(PastedPeople, GreetingsAndRegardsAreNoNotes) {
  for (const auto &[above, below] :
       {std::pair("Hola Marta, te paso los que faltan en la lista del club:\n\n", "\n\nUn abrazo, Sole"),
        {"Dear Sue,\nhere are the people from the spring fair:\n\n", "\n\nThanks, Meg\nSent from my phone"}}) {
    const std::string pasted =
        WithAddresses(above + std::string("Pam Lee <pam@>\nRex Orr <rex@> passed away\neva@") + below);
    EXPECT_EQ(Usable(pasted), "pam eva") << PeopleOfMail(pasted, true);
    EXPECT_EQ(ask.Ticks.rows.at(0).text, "Rex Orr passed away");
  }
  for (const char *text :
       {"Hola Marta, te paso los difuntos del club:\npam@", "Dear Sue, these have left the club:\npam@",
        "pam@\n\nThanks, remove her", "pam@\n\nBaja, Pam", "pam@\n\nHello, Pam has died", "pam@\n\nHello Pam has died"})
    EXPECT_EQ(Usable(WithAddresses(text)), "") << text;
}
