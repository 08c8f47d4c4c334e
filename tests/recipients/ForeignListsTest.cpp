// Lists as spreadsheets, address books, shops and newsletter services export them: read without a question, saved, read
// again, edited in a spreadsheet and read once more. Every value stays what it is.
#include "base/Errors.h"
#include "recipients/ColumnRules.h"
#include "recipients/ListImport.h"
#include "recipients/OpenCampaign.h"
#include "recipients/PastedLetter.h"
#include "recipients/PastedRows.h"
#include "recipients/RecipientRules.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"

namespace {

// One export with the result expected of it. The program is only a label for the trace of a
// failure; the same table must come out after the first import, after saving and after the
// spreadsheet.
struct TForeignList {
  const char *program;
  // A std::string and not a char pointer, because UTF-16 and UTF-32 texts hold zero bytes. For the
  // same reason the UTF-32 entry gives the length 4 with its byte order mark; without it the
  // string would end after two bytes.
  std::string bytes;
  std::string table; // captions, then the rows, with "|" between the values
};

// Must stand before Lists, whose initialiser appends to it: objects of one file are initialised in
// the order of their definition.
const std::string Utf8Mark = "\xEF\xBB\xBF";

const TForeignList Lists[] = {
    {"spreadsheet, French CSV in Windows-1252",
     "Civilit\xE9;Pr\xE9nom;Nom;E-mail\r\nMme;Zo\xE9;L\xE9ger;zoe@x.example\r\n",
     "Civilité|Prénom|Nom|Email\nMme|Zoé|Léger|zoe@x.example"},
    {"spreadsheet, English CSV", "First Name,Last Name,Email\r\n\"Anne, Mary\",O'Neil,anne@x.example\r\n",
     "First_Name|Last_Name|Email\nAnne, Mary|O'Neil|anne@x.example"},
    {"spreadsheet, CSV UTF-8", Utf8Mark + "Vorname;Name;E-Mail\r\nJörg;Weiß;joerg@x.example\r\n",
     "Vorname|Name|Email\nJörg|Weiß|joerg@x.example"},
    {"spreadsheet, tab-delimited, quotes where needed",
     "Nom\tSociété\tEmail\r\nAnn\t\"Le \"\"Bon\"\" Café\"\ta@x.example\r\nBob\t\"Martin, Fils\"\tb@x.example\r\n",
     "Nom|Société|Email\nAnn|Le \"Bon\" Café|a@x.example\nBob|Martin, Fils|b@x.example"},
    {"spreadsheet, tab-delimited, line breaks in cells",
     "Nom\tAdresse\tEmail\r\nAnn\t\"1 rue X\n75001 Paris\"\ta@x.example\r\nBob\t2 rue Y\tb@x.example\r\n",
     "Nom|Adresse|Email\nAnn|1 rue X 75001 Paris|a@x.example\nBob|2 rue Y|b@x.example"},
    {"spreadsheet, a line break in the last cell",
     "Email\tNote\r\na@x.example\t\"Call her\nsoon\"\r\nb@x.example\tNo\r\n",
     "Email|Note\na@x.example|Call her soon\nb@x.example|No"},
    {"spreadsheet, Unicode text", "\xFF\xFE" + EncodeText("Nom\tEmail\r\nŁukasz\tl@x.example\r\n", 1200),
     "Nom|Email\nŁukasz|l@x.example"},
    {"database, UTF-32", std::string("\xFF\xFE\0\0", 4) + EncodeText("Email;Nom\r\nl@x.example;Łukasz\r\n", 12000),
     "Email|Nom\nl@x.example|Łukasz"},
    {"spreadsheet, header with line breaks", "\"Adresse\ne-mail\";\"Code\npostal\"\r\na@x.example;01000\r\n",
     "Email|Code_postal\na@x.example|01000"},
    {"spreadsheet, sep= line and a formula", "sep=;\r\nTel;Email\r\n=\"0472\";a@x.example\r\n",
     "Tel|Email\n0472|a@x.example"},
    {"this program, formulas as texts",
     "'=a(1);Email\r\n'=b(1);a@x.example\r\n''@c(1);b@x.example\r\n'n Roll;c@x.example\r\n",
     "=a(1)|Email\n=b(1)|a@x.example\n'@c(1)|b@x.example\n'n Roll|c@x.example"},
    {"spreadsheet, Mac line ends", "Nom;Email\rAnn;a@x.example\rBob;b@x.example\r",
     "Nom|Email\nAnn|a@x.example\nBob|b@x.example"},
    {"spreadsheet, Mac line ends and a line feed in a cell",
     "Email;Note\ra@x.example;\"Call her\nsoon\"\rb@x.example;No\r",
     "Email|Note\na@x.example|Call her soon\nb@x.example|No"},
    {"spreadsheet, formulas that failed",
     "Quote;Email;Search;Note\n#DIV/0!;a@x.example;#NV;#1\n#¡REF!;b@x.example;Err:502;#VALEUR !\n",
     "Quote|Email|Search|Note\n|a@x.example||#1\n|b@x.example||"},
    {"spreadsheet, all cells quoted", "\"Nom\",\"Email\"\n\"Zoé \"\"Z\"\" L\",\"z@x.example\"\n",
     "Nom|Email\nZoé \"Z\" L|z@x.example"},
    {"blanks after commas", "Name, Town, Email\nAnn, New York, a@x.example\n\"B, C\", \"Paris, France\", b@x.example\n",
     "Name|Town|Email\nAnn|New York|a@x.example\nB, C|Paris, France|b@x.example"},
    {"report with title and totals",
     "Customers 2024\n\nName;Town;Email\nAnn;Lyon;a@x.example\nBob;Nice;b@x.example\n\nMade by the shop, page 1\n",
     "Name|Town|Email\nAnn|Lyon|a@x.example\nBob|Nice|b@x.example"},
    {"report whose addresses have no title", "Customers\t\t\n\t\t\nName\t\tTown\nAnn\ta@x.example\tLyon\n",
     "Name|Field_2|Town|Email\nAnn|a@x.example|Lyon|"}, // the person says which column has them
    {"report, short, with a footer", "Name;Email\nAnn;a@x.example\nTotal 1\n", "Name|Email\nAnn|a@x.example"},
    {"address book of a mail service",
     "Name,Given Name,Family Name,E-mail 1 - Type,E-mail 1 - Value\nAnn Lee,Ann,Lee,* Home,a@x.example\n",
     "Name|Given_Name|Family_Name|E-mail_1_-_Type|Email\nAnn Lee|Ann|Lee|* Home|a@x.example"},
    {"address book of a mail program",
     "First Name,Last Name,Display Name,Primary Email,Notes\nAnn,Lee,Ann Lee,a@x.example,\"Likes tea,\ncakes\"\n",
     "First_Name|Last_Name|Display_Name|Email|Notes\nAnn|Lee|Ann Lee|a@x.example|Likes tea, cakes"},
    {"address book, desktop suite",
     "\"Title\",\"First Name\",\"E-mail Address\",\"Job Title\"\r\n\"Dr.\",\"Ann\",\"a@x.example\",\"CEO\"\r\n",
     "Title|First_Name|Email|Job_Title\nDr.|Ann|a@x.example|CEO"},
    {"names with their addresses",
     "Contact\nAnne Martin <anne@x.example>\n\"Bob\" <bob@x.example>\neve@x.example (Eve Roy)\n",
     "Email|Last_name\nanne@x.example|Anne Martin\nbob@x.example|Bob\neve@x.example|Eve Roy"},
    {"names in capitals", "Contact\nANNA MARTIN <am75@x.example>\nKOVAC <k9@x.example>\n",
     "Email|Last_name\nam75@x.example|ANNA MARTIN\nk9@x.example|KOVAC"},
    {"notes among the names",
     "Contact\nAnna Martin <am75@x.example>\nSPERREN <s2@x.example>\nPETER ORR <p3@x.example>\nKovac <k9@x.example>\n",
     "Email|Last_name\nam75@x.example|Anna Martin\ns2@x.example (SPERREN)|\np3@x.example|PETER "
     "ORR\nk9@x.example|Kovac"},
    {"notes beside names in another column",
     "Name;Email\nAda;\"DO IT LATER\" <m1@x.example>\nGil;Ya Cliente De Otros <m7@x.example>\nKovac;Dr. Kovac "
     "<m3@x.example>\n"
     "Orr;Smithson <m4@smithson.example>\n",
     "Name|Email|Last_name\nAda|m1@x.example (DO IT LATER)|\nGil|m7@x.example (Ya Cliente De Otros)|\n"
     "Kovac|m3@x.example|Dr. Kovac\nOrr|m4@smithson.example|Smithson"},
    {"shop, customers",
     "\"First Name\",\"Last Name\",\"Email\",\"Total "
     "Spent\",\"Tags\"\n\"Ann\",\"Lee\",\"a@x.example\",\"12.50\",\"vip, b2b\"\n",
     "First_Name|Last_Name|Email|Total_Spent|Tags\nAnn|Lee|a@x.example|12.50|vip, b2b"},
    {"shop, customers with a customer id", "id;email;active\n1;a@x.example;1\n2;b@x.example;0\n",
     "id|Email|active\n1|a@x.example|1\n2|b@x.example|0"},
    {"shop, orders", "Order,Date,Billing Email\n#1001,2024-03-05 10:00,a@x.example\n",
     "Order|Date|Email\n#1001|2024-03-05 10:00|a@x.example"},
    {"shop, bars", "NOM|PRENOM|MAIL\nLEE|ANN|a@x.example\nROY|BOB|b@x.example\n",
     "NOM|PRENOM|Email\nLEE|ANN|a@x.example\nROY|BOB|b@x.example"},
    {"newsletter service, members",
     "\"Email Address\",\"First Name\",MEMBER_RATING,OPTIN_TIME\na@x.example,Ann,2,\"2024-01-02 10:11:12\"\n",
     "Email|First_Name|MEMBER_RATING|OPTIN_TIME\na@x.example|Ann|2|2024-01-02 10:11:12"},
    {"newsletter service, merge fields", "EMAIL;{FNAME};{{LNAME}}\na@x.example;Ann;Lee\n",
     "Email|FNAME|LNAME\na@x.example|Ann|Lee"},
    {"newsletter service, digests", "EMAIL,MD5\na@x.example,0cc175b9c0f1b6a831c399e269772661\n",
     "Email|Field_MD5\na@x.example|0cc175b9c0f1b6a831c399e269772661"},
    {"newsletter service, what was sent", "Email;Envoyé\na@x.example;12/03/2024\n",
     "Email|Field_Envoyé\na@x.example|12/03/2024"},
    {"Portuguese names in Windows-1252",
     "Nome;Email\nJo\xE3o Sim\xF5"
     "es;j@x.example\n",
     "Nome|Email\nJoão Simões|j@x.example"},
    {"Nordic names in Windows-1252", "Navn;Email\nS\xF8ren;s@x.example\n\xC5sa;a@x.example\n",
     "Navn|Email\nSøren|s@x.example\nÅsa|a@x.example"},
    {"signs and rare letters in Windows-1252",
     EncodeText("Nom;Email\nDell’Acqua, Anna’s, aujourd’hui;a@x.example\nDušan Košice Žižka;b@x.example\nCŒUR Cœur "
                "Paris–Lyon 5 €;c@x.example\n",
                WindowsCodePage),
     "Nom|Email\nDell’Acqua, Anna’s, aujourd’hui|a@x.example\nDušan Košice Žižka|b@x.example\nCŒUR Cœur Paris–Lyon 5 "
     "€|c@x.example"},
    {"French names in ISO-8859-15", "Nom;Email\nZo\xE9;b@x.example\nS\xBDur;a@x.example\n",
     "Nom|Email\nZoé|b@x.example\nSœur|a@x.example"},
    {"tags between semicolons", "Email,Tags;Groups\na@x.example,a;b\nb@x.example,c;d\n",
     "Email|Tags;Groups\na@x.example|a;b\nb@x.example|c;d"},
    {"Japanese names as in mail", EncodeText("名前,Email\n山田太郎,a@x.example\n", 50220),
     "名前|Email\n山田太郎|a@x.example"},
    {"job titles", "Title,Name,Email\nHead of sales,Ann,a@x.example\n",
     "Title|Name|Email\nHead of sales|Ann|a@x.example"},
    {"values with quotes of their own",
     "Nom;Email\n\"\"\"Chez Paul\"\"\";a@x.example\n\"\"\"A, B\"\"\";b@x.example\n5\";c@x.example\n",
     "Nom|Email\n\"Chez Paul\"|a@x.example\n\"A, B\"|b@x.example\n5\"|c@x.example"},
    {"one address a line", "a@x.example\r\nb@x.example\r\n", "Email\na@x.example\nb@x.example"},
    {"a line of a mail program", "Ann Lee <a@x.example>, b@x.example",
     "Email|Last_name\na@x.example|Ann Lee\nb@x.example|"},
    {"a line of a mail program, with a note", "ann lee <a@x.example>, Unsubscribed <b@x.example>",
     "Email|Last_name\na@x.example|ann lee\nb@x.example (Unsubscribed)|"},
};

/// The columns that people see.
std::string TableOf(const TDataList &list) {
  // A column that PlaceholderColumns leaves out isn't compared at all, so a new entry can't check
  // such a column through its table.
  const std::vector<int> columns = PlaceholderColumns(list);
  std::string table;
  for (const int column : columns) table += (table.empty() ? "" : "|") + list.getFieldCaption(column);
  for (const TRow row : list.Rows()) {
    table += "\n";
    // The first column is told by its number here. The test for an empty table, which serves for
    // the captions, no longer works once they are in it.
    for (const int column : columns) table += (column == columns[0] ? "" : "|") + std::string(row.GetField(column));
  }
  return table;
}

/// What a spreadsheet makes of a tab-separated file: quotes around the cells that hold quotes, commas or semicolons.
std::string SavedBySpreadsheet(const TDataList &list) {
  // Unlike TableOf, this writes all fields, including those that people don't see. The captions go
  // out as Header gives them; only values get quotes.
  std::string text = list.Fields().Header('\t') + "\r\n";
  for (const TRow row : list.Rows()) {
    for (int field = 0; field < list.GetfieldCount(); ++field) {
      std::string value(row.GetField(field));
      if (value.find_first_of("\",;") != std::string::npos) {
        // Doubles each quote. The insertion moves the found quote to at + 1, so the search goes on
        // at at + 2; one step less would find the same quote again without end. The cell Le "Bon"
        // Café leaves as "Le ""Bon"" Café".
        for (size_t at = 0; (at = value.find('"', at)) != std::string::npos; at += 2) value.insert(at, 1, '"');
        value = '"' + value + '"';
      }
      text += (field ? "\t" : "") + value;
    }
    text += "\r\n";
  }
  return text;
}

} // namespace

class ForeignLists : public OpenCampaign {
protected:
  // The setting holds for all tests of the fixture, as the framework builds a new fixture object,
  // and with it a new ask, for each test.
  ForeignLists() { ask.LeavesTicks = true; }
};

TEST_F(ForeignLists, ComeInAndGoOutWithoutAChangedValue) {
  // Each entry goes through three rounds: import of the foreign bytes, save and reopen, then
  // reopening of what a spreadsheet would have written. The table must be equal after each, so a
  // value that is altered only by quoting or by a second reading is found too.
  for (const TForeignList &list : Lists) {
    SCOPED_TRACE(list.program);
    Open("");
    // Forgets the questions of the former entry; the count below is meant for this import alone.
    ask.Asked.clear(), ask.Ticks = {};
    EXPECT_GT(recipients.SrcSelectText(File("list.csv", list.bytes)), 0);
    // Any further question, for instance about the character set, fails the entry: these lists
    // have to be understood without help.
    EXPECT_EQ(ask.Asked.size(), ask.Ticks.rows.empty() ? 1u : 2u) // the result, and notes beside addresses
        << testing::PrintToString(ask.Asked);
    EXPECT_EQ(TableOf(List()), list.table);
    // Stops the test on failure, because the next step would read a list file that doesn't hold
    // this entry.
    ASSERT_TRUE(campaign.Save(folder, ask));
    Open(ReadFile(listFile));
    EXPECT_EQ(TableOf(List()), list.table) << "saved and read";
    // List() is by now the list that was saved and read, so this round builds on the second and
    // not on the import.
    Open(SavedBySpreadsheet(List()));
    EXPECT_EQ(TableOf(List()), list.table) << "saved by a spreadsheet";
  }
}

TEST_F(ForeignLists, WhatHoldsNoRowsIsRefused) {
  Open("Email\r\nold@x.example\r\n");
  // Replace turns each of the 30 dots into a row with one address. The 100,000 tabs then give the
  // last row 100,001 fields, far beyond the rows above it.
  const std::string rows = Replace(std::string(30, '.'), ".", "a@x.example\n"), far = std::string(100'000, '\t') + "x";
  // Each text is paired with words that the refusal must contain. The XML and JSON texts show that
  // a leading line break or an address among the data doesn't make them a list.
  const std::pair<std::string, const char *> files[] = {
      {"Email\n" + rows + "b@x.example" + far, "columns"},
      {"<html><body><table><tr><td>a@x.example</td></tr></table>", "is a web page"},
      {"\n<?xml version=\"1.0\"?><people/>", "is a web page"},
      {"[\n  {\"email\": \"a@x.example\"}\n]", "rows and columns"},
      {"-- people\nINSERT INTO `people` (`id`, `email`) VALUES\n(1, 'a@x.example');\n", "rows and columns"},
      {"version: 1\n\ndn: cn=Ann\nmail: a@x.example\n", "rows and columns"},
  };
  for (const auto &[text, answer] : files) {
    // The result is -1 for a refusal; in other tests it is the number of rows.
    EXPECT_EQ(recipients.SrcSelectText(File("list.xls", text)), -1) << text;
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr(answer));
  }
  // Checked after all the refusals: none of them may have touched the list that was open before.
  EXPECT_THAT(Values("Email"), testing::ElementsAre("old@x.example"));
}

TEST_F(ForeignLists, ALineBreakInTheFirstRowOfAListWithoutHeadingsMakesNoTitleOfIt) {
  // Gives the number of rows, then the first row with bars for tabs. The number tells whether the
  // first row was taken for captions: 2 means that both rows of the text are people.
  const auto first = [](const std::string &text) {
    const TDataList list = RecipientsTextImport(text, "list.csv").List;
    return std::to_string(list.GetCount()) + " " + Replace(list.Get(0).TabLine(), "\t", "|");
  };
  // The commas within the cells must not win over the semicolons as separator, and the line breaks
  // in the cells must not split the row.
  EXPECT_EQ(first("\"x\ny\";Lee, Ann;\"a\nb,c\";p@x.example\nUlm;Eva;;q@x.example\n"),
            "2 x y|Lee, Ann|a b,c|p@x.example");
  // With a single row nothing below it can be compared. The address in it shows that it is data,
  // and 007 keeps its zeros.
  EXPECT_EQ(first("\"a\nb\"\t\"p@x.example\"\t\"007\"\n"), "1 a b|p@x.example|007");
}

TEST_F(ForeignLists, WhatStandsAboveAMailIsNobodysName) {
  // Full names come back split into last and first name, in the order of the addresses in the
  // head.
  const std::string both = "Email\tLast name\tFirst name\ndirk@x.example\tKrämer\tDirk\nr@x.example\tGünther\tRenate\n";
  const auto isHead = [&](const std::string &text) { return PeopleOfMail(text, true) == both; };
  // The heads differ in what surrounds the labels: a no-break space before the colon, a tab after
  // it, a line of dashes above. The addresses in the subject of the second head belong to nobody
  // who wrote or received the mail and must not appear.
  for (const char *text :
       {"Von: Dirk Krämer <dirk@x.example>\nAn: Renate Günther <r@x.example>\n",
        "De\u00A0: Dirk Krämer <dirk@x.example>\nEnvoyé : lundi 5 avril 2027 09:12\nÀ : Renate Günther <r@x.example>\n"
        "Objet : a@x.example, b@x.example\n\nBonjour, …\n",
        "-------- Weitergeleitete Nachricht --------\nBetreff: \tFest\nVon: \tDirk Krämer <dirk@x.example>\n"
        "An: \tRenate Günther <r@x.example>\n\nHallo,\nbis bald"})
    EXPECT_TRUE(isHead(text)) << PeopleOfMail(text, true);
  // When nobody has a name, the result is bare addresses without a row of captions.
  EXPECT_EQ(PeopleOfMail("From: dirk@x.example\nSubject: Party", true), "dirk@x.example\n");
  // The colon stands inside the quotes, so "Shop:" is part of the name and not a label like
  // "From:".
  EXPECT_EQ(PeopleOfMail("\"Shop: Ulm\" <ulm@x.example>", false), "Email\tLast name\nulm@x.example\tShop: Ulm\n");
  // An address below the head, standing alone in the text, is taken as well.
  EXPECT_EQ(PeopleOfMail("From: dirk@x.example\n\nSee you\n\ninfo@x.example", true),
            "dirk@x.example\ninfo@x.example\n");
  // The words before the first address may be a request and not a name. They are kept as a note on
  // both addresses of the line, since the text doesn't tell whom they concern.
  for (const std::string wish : {"Borren a Dirk", "Bitte Dirk entfernen", "Retirez Dirk", "Remove Dirk"})
    EXPECT_EQ(PeopleOfMail(wish + " <dirk@x.example>, a@x.example", true),
              "dirk@x.example (" + wish + ")\na@x.example (" + wish + ")\n");
  EXPECT_EQ(PeopleOfMail("Unsubscribed: Dirk <dirk@x.example>, a@x.example", true),
            "dirk@x.example (Unsubscribed: Dirk)\na@x.example (Unsubscribed: Dirk)\n");
  // The last line has a name but lost its address. An exception is better here than a result in
  // which Renate is silently absent.
  EXPECT_THROW(PeopleOfMail("Von: Dirk Krämer <dirk@x.example>\nAn: Renate Günther", true), ETovarelle);
  Open("");
  // The line without an address becomes a row of its own with an empty name, so the import shows
  // two rows.
  recipients.ImportText("Von: Dirk Krämer <dirk@x.example>\nProtokoll\n"); // other text among them
  EXPECT_THAT(Values("Last_name"), testing::ElementsAre("Dirk Krämer", ""));
}

TEST_F(ForeignLists, SentencesAreNobodysNameAndMayBeWishes) {
  // Follows each text, so that there are two people: the first part checks that the name beside
  // the first is found, the second that a wish reaches Ann too.
  const std::string ann = ", Ann <ann@x.example>";
  // The first element spells out std::pair, from which the type of the list is deduced; the braces
  // after it take that type. Of a sentence only the name at its end counts, and a number such as
  // "2." is dropped, while titles and whole names like "Médecins sans Frontières" stay.
  for (const auto &[text, name] : {std::pair("See you soon. Write to Carla Ruiz <cr@x.example>", "Carla Ruiz"),
                                   {"Puedes escribir a Carla <info@x.example>.", "Carla"},
                                   {"Schreib an Carla <carla@x.example>", "Carla"},
                                   {"Médecins sans Frontières <info@x.example>", "Médecins sans Frontières"},
                                   {"Dr. med. Eva von der Au <eva@x.example>", "Dr. med. Eva von der Au"},
                                   {"2. Bob Hill <bob@x.example>", "Bob Hill"},
                                   {"jean dupont <jd@x.example>", "jean dupont"}})
    EXPECT_THAT(PeopleOfMail(text + ann, false), testing::HasSubstr("example\t" + std::string(name) + "\n")) << text;
  // The wish may stand before, behind or around the address and in several languages. Both
  // addresses become unusable, Ann's included: a person has to look before anybody is written to.
  for (const std::string wish :
       {"Leo Sanz <leo@x.example> unsubscribed", "leo@x.example unsubscribed", "Leo <leo@x.example> (weg)",
        "Please take Leo <leo@x.example> off the list", "Leo wants no more of these mails: Leo <leo@x.example>",
        "Quita a Leo <leo@x.example>"}) {
    Open("");
    recipients.ImportText(wish + ann);
    const std::vector<std::string> addresses = Values("Email");
    // Must come before none_of, which is also true for an empty list.
    ASSERT_EQ(addresses.size(), 2) << wish;
    EXPECT_TRUE(std::ranges::none_of(addresses, CanBeWrittenTo)) << wish;
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("can't be used: 2")) << wish;
  }
  // The words on both sides of an address in a sentence are joined to one note: "ask" and "about
  // it" give "(ask about it)". The people of the head get no note, and neither the greeting nor
  // the signature makes a row.
  EXPECT_EQ(PeopleOfMail("To: eva@x.example, bob@x.example\n\nHello,\nask leo@x.example about it\nAnn", false),
            "eva@x.example\nbob@x.example\nleo@x.example (ask about it)\n");
  // Dashes that begin the lines are list signs and not notes.
  EXPECT_EQ(PeopleOfMail("- eva@x.example\n- bob@x.example\n", false), "eva@x.example\nbob@x.example\n");
}

TEST_F(ForeignLists, WhatStandsBesideAnAddressWithoutBracketsMayBeAWish) {
  // A name directly before an address, without brackets. It has to stay free of a note, as the
  // contrast to the wishes in the second line.
  const std::string eva = "Eva von der Au eva@x.example\n";
  for (const std::string wish :
       {"Leo weg leo@x.example", "Leo gone leo@x.example", "Gone: leo@x.example", "STOP: leo@x.example",
        "Leo Sanz leo@x.example unsubscribed", "Leo Sanz: leo@x.example (weg)", "Keine Werbung leo@x.example"}) {
    Open("");
    // The two steps of pasting a letter: PeopleOfMail makes rows of the text, and ImportText takes
    // them into the empty list.
    recipients.ImportText(PeopleOfMail(eva + wish, false));
    const std::vector<std::string> addresses = Values("Email");
    ASSERT_EQ(addresses.size(), 2) << wish;
    // Compared as a whole, so that a wish of the next line that spills over to Eva is noticed.
    EXPECT_EQ(addresses[0], "eva@x.example");
    // The address carries the wish as a note and therefore can't be written to until somebody
    // removes it.
    EXPECT_FALSE(CanBeWrittenTo(addresses[1])) << addresses[1];
  }
}

TEST_F(ForeignLists, NobodyIsHiddenBehindOtherWordsOfALetter) {
  // Both texts hold the same four addresses, one with names and one without. Commas and semicolons
  // are mixed on purpose, and the comma in "South, Ben" must not split him in two.
  const std::string people = "Ada North <ada@x.example>, \"South, Ben\" <ben@x.example>; Cleo <cleo@x.example>\n"
                             "Dan West <dan@x.example>\n",
                    alone = "ada@x.example, ben@x.example; cleo@x.example\ndan@x.example\n";
  const std::vector<std::string> four{"ada@x.example", "ben@x.example", "cleo@x.example", "dan@x.example"};
  // The number with each pair of texts is how many rows come in addition to the four. A closing
  // such as "regards, Bob" adds none; "Eva Hill, of the choir" might be a person and adds one; a
  // sentence with two more addresses adds two.
  for (const std::string &list : {people, alone})
    for (const auto &[above, below, others] :
         {std::tuple("Hello, these four would like to come:\n\n", "regards, Bob", 0),
          {"Could you also invite these?\n", "Viele Grüße\nBob Hill", 0},
          {"", "Merci, Bob\n", 0},
          {"Please remove:\n", "see you on Monday, Bob", 1},
          {"", "see you on Monday, Bob", 1},
          {"Hello,\n", "Eva Hill, of the choir", 1},
          {"", "or ask Eva, eva@x.example and Finn, finn@x.example, both of the choir", 2}}) {
      Open("");
      recipients.ImportText(PeopleOfMail(above + list + below, false));
      const std::vector<std::string> rows = Values("Email");
      // Extra rows are counted exactly, so that words of the letter neither vanish unseen nor turn
      // up as more rows than expected.
      ASSERT_EQ(rows.size(), 4U + static_cast<size_t>(others)) << list << below << testing::PrintToString(rows);
      // Only the beginning is compared, as a note may follow the address, for instance after
      // "Please remove:".
      for (size_t i = 0; i < four.size(); ++i) EXPECT_THAT(rows[i], testing::StartsWith(four[i])) << above << below;
    }
}

TEST_F(ForeignLists, AWordAmongPeopleTakesNothingFromThem) {
  // The same two people in six layouts: brackets, a blank, a comma, four blanks, four blanks with
  // a town behind, and a tab. Each is tried with the stray word below both and between them.
  for (const auto &[ann, bob] : {std::pair("Ann Lee <ann@x.example>", "Bob Hill <bob@x.example>"),
                                 {"Ann Lee ann@x.example", "Bob Hill bob@x.example"},
                                 {"Ann Lee, ann@x.example", "Bob Hill, bob@x.example"},
                                 {"Ann Lee    ann@x.example", "Bob Hill    bob@x.example"},
                                 {"Ann Lee    ann@x.example    Ulm", "Bob Hill    bob@x.example    Ulm"},
                                 {"Ann Lee\tann@x.example", "Bob Hill\tbob@x.example"}})
    for (const bool isLast : {true, false}) {
      const std::string text = std::string(ann) + (isLast ? "\n" : "\nLyon\n") + bob + (isLast ? "\nLyon" : "");
      SCOPED_TRACE(text);
      Open("Email\tNom\r\nold@x.example\tOld\r\n");
      // The numbers 0 and 1 are the columns Email and Nom of the list opened above, into which the
      // rows are pasted.
      recipients.InsertLines(-1, RowsOfSpreadsheet(PeopleOfMail(text, false), {0, 1}, List()));
      // A superset, because the old row and the one with the stray word are in the column too. The
      // addresses may have a note, but the names below must be exact.
      EXPECT_THAT(Values("Email"),
                  testing::IsSupersetOf({testing::StartsWith("ann@x.example"), testing::StartsWith("bob@x.example")}));
      EXPECT_THAT(Values("Nom"), testing::IsSupersetOf({"Ann Lee", "Bob Hill"}));
      // The old row, Ann, Bob and the line with Lyon.
      EXPECT_EQ(List().GetCount(), 4);
      // The word isn't dropped in silence: the last question shows it to the person.
      EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("Lyon"));
    }
}

TEST_F(ForeignLists, AWishWithoutAnAddressHoldsForWhomItNames) {
  // The number says how many of the three pasted people stay usable. A wish that names Dave blocks
  // only him and leaves 2; one that names nobody, like "for him please", blocks all three.
  for (const auto &[wish, usable] : {std::pair("Dave unsubscribed", 2),
                                     {"(Dave doesn't want any more mails)", 2},
                                     {"Dave Reed hat den Newsletter abbestellt", 2},
                                     {"no more newsletters for him please", 0},
                                     {"Keine Example-Newsletter mehr", 0}})
    for (const std::string dave : {"dave@x.example", "Dave Reed <d.reed@x.example>", "Dave Reed dave@x.example"})
      for (const bool isAbove : {true, false}) {
        // The parentheses are needed: wish is a char pointer, and adding "\n" to it directly would
        // add two pointers, which doesn't compile. In the other branch dave is a string and comes
        // first.
        const std::string text =
            "ann@x.example\n" + (isAbove ? wish + ("\n" + dave) : dave + "\n" + wish) + "\nbob@x.example";
        Open("Email\r\nold@x.example\r\n");
        recipients.InsertLines(-1, RowsOfSpreadsheet(PeopleOfMail(text, false), {0}, List()));
        const std::vector<std::string> addresses = Values("Email");
        // One more than usable, for the address that was in the list before the paste.
        EXPECT_EQ(std::ranges::count_if(addresses, CanBeWrittenTo), usable + 1) << text;
        // The old address and the three pasted ones: the line with the wish becomes a note and not
        // a row.
        EXPECT_EQ(addresses.size(), 4U) << text;
        EXPECT_THAT(ask.Asked.back(), testing::HasSubstr(wish));
      }
}

TEST_F(ForeignLists, TheNamesOfColumnsAreNoGreeting) {
  // The question mark in a caption and the "no" below it look like parts of a letter or a wish,
  // yet belong to a table.
  const std::string list = "Name;Email;Newsletter?\nAnn;ann@x.example;no\nBob;bob@x.example;yes\n";
  // Text above the captions is cut off, and the table itself comes back unchanged to the last
  // character.
  for (const char *above : {"", "Our members\n\n", "Hello,\n"}) EXPECT_EQ(PeopleOfMail(above + list, false), list);
  // Here the first caption ends with a full stop and a comma, much like a salutation.
  EXPECT_EQ(PeopleOfMail("Tel.,Email\n1,ann@x.example\n", false), "Tel.,Email\n1,ann@x.example\n");
}

TEST_F(ForeignLists, ALetterInAFileHidesNobodyEither) {
  // In the second text one pair of quotes encloses two people. Taken as a single cell it would
  // hide one of them, so three rows are expected. The third text is a real table with people in
  // its second column.
  for (const auto &[text, people] :
       {std::pair("Hello,\n\nAda <ada@x.example>, \"South, Ben\" <ben@x.example>\nDan <dan@x.example>\nregards, Bob",
                  3U),
        {"Hello,\n\nAda <ada@x.example>; \"Ben <ben@x.example>, Cleo <cleo@x.example>\"\nregards, Bob", 3U},
        {"Team;Members\nA;Ada <ada@x.example>\nB;Ben <ben@x.example>\n", 2U}}) {
    Open("");
    // Reads the letter as a file, without PeopleOfMail before it, so the import itself has to find
    // the people.
    ASSERT_GT(recipients.SrcSelectText(File("mail.txt", text)), 0);
    const std::vector<std::string> rows = Values("Email");
    EXPECT_EQ(rows.size(), people) << text << testing::PrintToString(rows);
    // "regards, Bob" must not end up as a note that makes an address unusable.
    EXPECT_TRUE(std::ranges::all_of(rows, CanBeWrittenTo)) << testing::PrintToString(rows);
  }
}

TEST_F(ForeignLists, AWishAboveOrBelowPeopleHoldsForEach) {
  // A heading with a wish holds until the next heading: "unsubscribed:" blocks leo and eva,
  // "Colleagues:" ends it, and ann and bob remain, which makes 2. A wish below the people reaches
  // back to them. The last two texts end with the usual footer on how to unsubscribe, which is
  // information for the reader and blocks nobody.
  for (const auto &[text, usable] :
       {std::pair("ann@x.example\nunsubscribed:\nleo@x.example\nEva <eva@x.example>\nColleagues:\nbob@x.example", 2),
        {"Hello,\n\nplease remove these people:\nleo@x.example\neva@x.example\n", 0},
        {"leo@x.example\n\nBitte austragen. Danke", 0},
        {"Hello,\n\nour new members:\nleo@x.example\neva@x.example\n\nBest regards\nAnn", 2},
        {"leo@x.example\neva@x.example\n\nTo unsubscribe from this group and stop receiving emails from it, click "
         "here.",
         2},
        {"leo@x.example\neva@x.example\n\n--\nZum Abmelden vom Newsletter klicken Sie hier.", 2}}) {
    Open("");
    recipients.ImportText(PeopleOfMail(text, false));
    const std::vector<std::string> addresses = Values("Email");
    EXPECT_EQ(std::ranges::count_if(addresses, CanBeWrittenTo), usable) << text;
    // Greetings, headings and footers may become notes but not rows without an address.
    EXPECT_TRUE(std::ranges::all_of(addresses, [](const auto &each) { return each.find('@') != each.npos; })) << text;
  }
}

/// People look for it in a text editor, or by the address in a spreadsheet.
TEST_F(ForeignLists, TheFirstRowWithTooManyFieldsIsNamedByItsLine) {
  // FirstUneven is a text with the number of the line, counted from 1 in the file, and the address
  // in that row.
  const auto first = [](const std::string &text) { return RecipientsTextImport(text, "list.csv").FirstUneven; };
  // Ben has three fields where the captions give two.
  const std::string ann = "Ann;ann@x.example\n", ben = "Ben;Orr;ben@x.example\n";
  EXPECT_EQ(first("Name;Email\n" + ann + ann + ben), "4, ben@x.example");
  EXPECT_EQ(first("sep=;\nName;Email\n\n" + ann + ben + ann), "5, ben@x.example");
  EXPECT_EQ(first("Customers\n\nName;Email\n\"Lee,\n\nAnn\n\";a@x.example\n" + ann + ben + ann), "9, ben@x.example");
  EXPECT_EQ(first("Name;Email\nAnn;ann@x.example;Lyon\n"), "") << "the header lacks a name";
  // The header takes two lines. The quote in 5" tube stands within a cell and opens none;
  // otherwise it would swallow the lines after it.
  EXPECT_EQ(first("\"Full\nname\";Email\n5\" tube;a@x.example\n" + ben + ann), "4, ben@x.example");
}

TEST_F(ForeignLists, NamesOfTheNeighboursAreAskedForWithSamples) {
  // These bytes are letters in Western and in Central European code pages alike: F8 is ø in
  // Windows-1252 and ř in Windows-1250. The text gives no certain answer, so the person is asked.
  for (const std::string name : {"Dvo\xF8\xE1k", "Pawe\xB3",
                                 "J\xF3\xBF"
                                 "ef",
                                 "B\xE3rbulescu"}) {
    Open("");
    // No choice is made, which must stop the import. If the question weren't asked, the row would
    // come in and the count below would be 1.
    ask.AnswerChoice(std::nullopt);
    recipients.SrcSelectText(File("list.csv", "Name;Email\n" + name + ";a@x.example\n"));
    EXPECT_EQ(List().GetCount(), 0) << name;
  }
}

TEST_F(ForeignLists, FilesOfAnOldMacOrOfDosAreAskedAboutAndOffered) {
  for (const auto &[codePage, charset] : {std::pair(10000, "older Mac"), {850, "MS-DOS"}})
    for (const std::string name :
         {"Müller", "MÜLLER", "Köln", "Jäger", "García", "Martínez", "Straße", "José", "Muñoz", "Gómez", "Benoît"}) {
      Open("");
      // Takes the proposal that is already selected and remembers its text. The test thus checks
      // the guess itself and not only that there is a question. A new object for each name keeps
      // an earlier answer from passing for this one.
      struct TPerson : TScriptedAsk {
        std::string Chosen;
        std::optional<int> AskChoice(const TChoiceQuestion &question) override {
          // The call of at throws if nothing is selected: a negative number becomes a huge index
          // through the cast.
          Chosen = question.choices.at(static_cast<size_t>(question.chosen));
          return question.chosen;
        }
      } person;
      // Written with the line ends of old Macs, a lone carriage return, for both code pages.
      const std::string file = File("list.csv", EncodeText("Name;Email\r" + name + ";a@x.example\r", codePage));
      // Called directly, because the question has to reach this person and not the ask of the
      // fixture.
      const std::optional<TImportedList> list = ReadListFile(file, "", person);
      ASSERT_TRUE(list) << name;
      // The choice shows the name as it would read in that character set, by which people
      // recognise the right one.
      EXPECT_EQ(person.Chosen, "Western European (" + std::string(charset) + "):  " + name);
      EXPECT_EQ(list->List.Get(0).GetField(0), name);
    }
}

TEST_F(ForeignLists, SumsBelowAListAreNoCustomers) {
  Open("");
  // The row named Total has no figure under Umsatz and stays. The row with "Summe:" repeats the
  // only figure above it, 1.200,50, and is left out, as is the line below the empty one. This
  // gives 2 rows.
  const std::string list = "Email;Name;Umsatz\na@x.example;A;1.200,50\n;Total;kein Umsatz\n";
  EXPECT_EQ(recipients.SrcSelectText(File("list.csv", list + ";Summe:;1.200,50\n\nStand: Mai\n")), 2);
  EXPECT_THAT(Values("Name"), testing::ElementsAre("A", "Total"));
}

TEST_F(ForeignLists, AddressesThatCantBeUsedAreMarked) {
  Open("");
  // The second address has umlauts on both sides of the @, given as UTF-8 bytes. The third cell
  // holds two addresses, of which the first is kept.
  recipients.SrcSelectText(
      File("list.csv", "Email;Nom\na@x.example;A\nj\xC3\xB6rg@m\xC3\xBCller.example;B\nc@x.example b@x.example;C\n"));
  EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("can't be used: 1"));
  EXPECT_THAT(Values("Email"), testing::ElementsAre("a@x.example", "jörg@müller.example", "c@x.example"));
  // The number of marked rows agrees with the one in the message, so people can go straight to the
  // row.
  EXPECT_EQ(List().GetFlagCount(RowFlag::Marked), 1);
}
