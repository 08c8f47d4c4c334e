/*
 * Fixes how addresses are judged, mended and taken out of cells that people filled in by hand.
 * FindEmailError names the first fault and its place, and CorrectEmail mends a text if one reading
 * is plain and otherwise returns it untouched. EmailsBesideNote and SeveralEmails handle the cells
 * it leaves alone: an address with a remark, or more than one address. The rest covers grouping by
 * company, domains, lists parted by semicolons and names with an address in angle brackets.
 */
#include "shared/Emails.h"
#include "shared/Loc.h"
#include <chrono>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

TEST(EmailsTest, WhatIsWrongAndWhere) {
  struct TCase {
    const char *address;
    EmailError error;
    // Counted in characters from 1, with 0 for no fault. "Zoé" gives 4, the place after its third
    // character, though é takes two bytes. A domain without a dot is reported at its start: 3 for
    // "a@site".
    int position;
  };
  // A line break is refused even between quotes, at 3 in the Bcc case: written into a message, it
  // would begin a header line of its own.
  const TCase cases[] = {
      {"a@b.c", EmailError::None, 0},
      {"first.last+tag_1@sub-1.site.com", EmailError::None, 0},
      {"o'brien@site.ie", EmailError::None, 0},
      {"\"john doe\"@site.com", EmailError::None, 0},
      {"", EmailError::Empty, 1},
      {"Zoé", EmailError::NoAt, 4},
      {"@site.com", EmailError::NothingBeforeAt, 1},
      {"*@site.com", EmailError::CharacterBeforeAt, 1},
      {"zoé dupont@site.com", EmailError::CharacterBeforeAt, 3},
      {"a b@site.com", EmailError::CharacterBeforeAt, 2},
      {"é\"@\r\"@site.com", EmailError::CharacterBeforeAt, 1},
      {"\"a\r\nBcc: b\"@site.com", EmailError::CharacterBeforeAt, 3},
      {"a@site_x.com", EmailError::CharacterInDomain, 7},
      {"a@b.com;c@d.com", EmailError::CharacterInDomain, 8},
      {"a@b.com\n", EmailError::CharacterInDomain, 8},
      {"a@site", EmailError::DomainWithoutDot, 3},
  };
  for (const auto &[address, error, position] : cases) {
    int at = 0;
    EXPECT_EQ(FindEmailError(address, &at), error) << address;
    EXPECT_EQ(at, position) << address;
    EXPECT_EQ(IsEmail(address), error == EmailError::None);
  }
}

TEST(EmailsTest, SlipsOfTypingAreMended) {
  const std::pair<const char *, const char *> cases[] = {{" ann@site.com\t", "ann@site.com"},
                                                         {"ann@site.com\u00A0", "ann@site.com"},
                                                         {"\uFEFFann@si\u00ADte.com\u200B", "ann@site.com"},
                                                         {"\"'ann@site.com'\"", "ann@site.com"},
                                                         {"\"Ann, B.\" <ann@site.com>", "ann@site.com"},
                                                         {"annàsite.fr", "ann@site.fr"},
                                                         {"ann@gmial.com", "ann@gmail.com"},
                                                         {"Ann@Hotmial.fr", "Ann@hotmail.fr"},
                                                         {"<ann@yaoho.co.uk>", "ann@yahoo.co.uk"},
                                                         {"ann@gmial.example", "ann@gmial.example"},
                                                         {"ann@mail.com", "ann@mail.com"},
                                                         {"ann@site/fr", "ann@site.fr"},
                                                         {"rené@societe.fr", "rene@societe.fr"},
                                                         {"rené@société.fr", "rene@xn--socit-esab.fr"},
                                                         {"Anna@Müller.example", "Anna@xn--mller-kva.example"},
                                                         {"Jan <jan@müller.example>", "jan@xn--mller-kva.example"},
                                                         {"ann,b@site;com", "ann.b@site.com"},
                                                         {"ann..b.@.site..com.", "ann.b@site.com"},
                                                         {"ann @ site .com", "ann@site.com"},
                                                         {"jérôme@site.com", "jerome@site.com"},
                                                         {"mailto:ann@site.com", "ann@site.com"},
                                                         {"www.ann@site.com", "ann@site.com"},
                                                         {"anne@x.example, Anne", "anne@x.example"},
                                                         {"a.martin@x.example (Anne Martin)", "a.martin@x.example"},
                                                         {"Ludwig van Damm <lvd@x.example>", "lvd@x.example"},
                                                         {"Anne (ann@x.example)", "ann@x.example"},
                                                         {"ann@x.example <Ann@x.example>", "ann@x.example"},
                                                         {"<ann@site.com>", "ann@site.com"},
                                                         {"\"ann\"@site.com", "ann@site.com"},
                                                         {"\"a\\nn\".\"lee\"@site.com", "ann.lee@site.com"},
                                                         {"[mailto:ann@site.com]", "ann@site.com"},
                                                         {"", ""}};
  // Accents go two ways: before the @, é becomes e, while in the domain the letter is kept as
  // Punycode, so société.fr turns into xn--socit-esab.fr. Quotes and backslashes are dropped where
  // the name is valid without them: "a\nn"."lee" is ann.lee.
  for (const auto &[typed, corrected] : cases) EXPECT_EQ(CorrectEmail(typed), corrected) << typed;
}

// The corrected text is written over what the person typed: it must be right or untouched.
TEST(EmailsTest, WhatIsNoAddressStaysAndNobodyElsesIsMade) {
  for (const char *text : {"à rappeler demain",
                           "rendez-vous à 15.30",
                           "Ann ann@site.com",
                           "Dupont, jean@site.com",
                           "a@site.com;b@site.com",
                           "a@b.com c@d.com",
                           "o'brien@site.ie",
                           "\"john doe\"@site.com",
                           "Jean Dupont",
                           "ann@site",
                           "jörg@müller.example",
                           "ann@müller.example退会",
                           "müller@site.com",
                           "peña@site.com",
                           "kunde@firma west.example",
                           "ann@site.co m",
                           "Dupont,jean@site.com",
                           "ann@mail.site,com",
                           "a@b.com <c@d.com>",
                           "ann@site.com/fr",
                           "\"ann..lee\"@site.com",
                           "\"a\\\"n\\\"n\"@site.com",
                           "\"a@b.com\"@site.com"})
    EXPECT_EQ(CorrectEmail(text), text);
}

// Such a note is somebody's "no": it stays until a person has decided, but for lists of people not to write to.
TEST(EmailsTest, NotesBesideAnAddressStay) {
  for (const char *text :
       {"ann@x.example (unsubscribed)", "ann@x.example (Ann möchte keine Werbung mehr)", "ann@x.example - abgemeldet",
        "<ann@x.example> abgemeldet", "ann@x.example [abgemeldet]", "ann@x.example; abgemeldet",
        "ann@x.example abgemeldet", "ann@x.example, perso", "ann@x.example (Abgemeldet)", "abgemeldet <ann@x.example>",
        "KEINE WERBUNG <ann@x.example>", "DO NOT MAIL <ann@x.example>", "BORRAR <ann@x.example>",
        "ann@gmail.example (Mail Unwanted)", "Ann <ann@x.example> (Désinscrite)", "(abgemeldet) ann@x.example"})
    EXPECT_EQ(CorrectEmail(text), text);
  // The variant for lists of people not to write to: there the note agrees with the list, so the
  // address is taken out in spite of it.
  for (const char *text : {"ann@x.example (gone)", "ann@x.example; abgemeldet", "abgemeldet <ann@x.example>"})
    EXPECT_EQ(CorrectEmailWithNote(text), "ann@x.example") << text;
  // An address that occurs twice in the text is returned once, and a no-break space parts words
  // like a plain one.
  for (const char *text : {"BAJA ann@x.example", "STOP: ann@x.example", "STOP:ann@x.example", "(baja) ann@x.example",
                           "ann@x.example - gone", "NO ENVIAR\u00A0ann@x.example (ann@x.example)"})
    EXPECT_THAT(EmailsBesideNote(text), ElementsAre("ann@x.example")) << text;
}

TEST(EmailsTest, ANoteHoldsForEachAddressBesideIt) {
  const std::string one = "ann@x.example", two = "ann.lee@x.example";
  const struct {
    const char *text;
    std::vector<std::string> addresses;
  } cases[] = {
      {"Ann@x.example; ann.lee@x.example – abgemeldet", {one, two}},
      {"ann@x.example / ann.lee@x.example BAJA", {one, two}},
      {"ann@x.example (era ann.lee@x.example) BAJA", {one, two}},
      {"ann@x.example!!! nicht anschreiben", {one}},
      {"*ann@x.example* unsubscribed", {one}},
      {"退会：ann@x.example", {one}},
      {"ann@x.example退会", {one}},
      {"ann@x.example→BAJA", {one}},
      {"ann@x.example=gone", {one}},
      {"'ann@x.example' gone", {one}},
      {"ann@x.example#gone", {one}},
      {"o'brien@x.example gone", {"o'brien@x.example"}},
      {"ida@Müller.example abgemeldet", {"ida@xn--mller-kva.example"}},
      {"", {}},
      {"Ann", {}},
      {"ann@x.example, ann.lee@x.example", {}},
      {"ann@x.example – ann.lee@x.example", {}},
      {"Ann <ann@x.example>, Bob Lee <bob@x.example>", {}},
  };
  for (const auto &[text, addresses] : cases) EXPECT_EQ(EmailsBesideNote(text), addresses) << text;
}

TEST(EmailsTest, SeveralAddressesStandInACellAlone) {
  const std::string one = "anna@x.example", two = "a.berg@y.example";
  for (const char *text : {"anna@x.example; a.berg@y.example", "anna@x.example,a.berg@y.example;ANNA@x.example",
                           " anna@x.example / a.berg@y.example ", "anna@x.example a.berg@y.example",
                           "anna@x.example\u00A0 a.berg@y.example"})
    EXPECT_THAT(SeveralEmails(text), ElementsAre(one, two)) << text;
  // Anything besides addresses and separators empties the result, be it a note, a name, the word
  // "or" or half an address. So does a cell with one address, even written twice: there is nothing
  // to split.
  for (const char *text :
       {"anna@x.example", "anna@x.example; anna@x.example", "anna@x.example; a.berg@y.example (gone)",
        "anna@x.example; a.berg", "anna@x.example a.berg@y", "anna@x.example or a.berg@y.example",
        "a@b.example <c@d.example>", "Ann <ann@x.example>, Bob Lee <bob@x.example>", ""})
    EXPECT_TRUE(SeveralEmails(text).empty()) << text;
}

TEST(EmailsTest, ALongCellTakesNoTime) {
  const auto many = [](std::string_view text, size_t count) {
    std::string all;
    while (count--) all += text;
    return all;
  };
  // 200,000 characters. Code that went back to the start for each word would take 50,000 times as
  // long as one pass, far beyond the second allowed below.
  const std::string names = many("Ann ", 50'000);
  for (const std::string &text : {names + '<' + many("ann", 50'000) + "@x.example>", names, names + "ann@ x.example"}) {
    const auto start = std::chrono::steady_clock::now();
    // Both calls fall within the measured time, and neither may find an address: not the overlong
    // one in brackets, nor the one broken by a blank.
    EXPECT_FALSE(IsEmail(CorrectEmail(text)) || !EmailsBesideNote(text).empty());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
  }
}

TEST(EmailsTest, ACompanyIsItsDomainWhereNotAnybodyGetsAMailbox) {
  EXPECT_EQ(CompanyOf("News@Shop.example"), CompanyOf(" info@shop.example"));
  // With these providers anybody can have a mailbox, so the whole address stands for the company,
  // without regard to capitals or outer blanks.
  for (const std::string domain : {"gmail.com", "yahoo.co.uk", "web.de", "Orange.fr"}) {
    EXPECT_NE(CompanyOf("florist@" + domain), CompanyOf("bakery@" + domain));
    EXPECT_EQ(CompanyOf("florist@" + domain), CompanyOf("Florist@" + domain + " "));
  }
  // Begins with the letters of web.de but is another domain: a comparison of beginnings would take
  // it for the provider and part a from b.
  EXPECT_EQ(CompanyOf("a@web.design.example"), CompanyOf("b@web.design.example"));
}

TEST(EmailsTest, Domains) {
  EXPECT_EQ(EmailDomain("Ann@Site.COM"), "site.com");
  EXPECT_EQ(EmailDomain("site.com"), "");
  // Unlike EmailDomain, this keeps capitals, trims blanks and takes a text without @ as a domain;
  // EmailDomain returns an empty text for that.
  EXPECT_EQ(MailDomain("Ann@ Site.com "), "Site.com");
  EXPECT_EQ(MailDomain(" site.com "), "site.com");
}

TEST(EmailsTest, Lists) {
  EXPECT_EQ(KeepOnlyEmails("b@x.com; A@x.com\r\nnobody;;B@X.com\na@x.com"), "A@x.com;b@x.com");
  EXPECT_EQ(AddTestEmailsToRepository("C@x.com;a@X.com;bad", "b@x.com;a@x.com"), "a@x.com;b@x.com;C@x.com");
  // The invalid entry disappears from the stored list as well.
  EXPECT_EQ(DelTestEmailsInRepository("A@x.com;bad", "b@x.com;a@x.com;bad"), "b@x.com");
  EXPECT_EQ(KeepOnlyEmails(""), "");
  EXPECT_THAT(FillTestEmails("b@x,com; a@x.com;\r\nb@x.com", true), ElementsAre("b@x.com", "a@x.com", "b@x.com"));
  EXPECT_THAT(FillTestEmails("b@x,com;", false), ElementsAre("b@x,com"));
}

TEST(EmailsTest, Mailboxes) {
  // The last pair of angle brackets counts, so "<old>" isn't mistaken for the address. Without
  // brackets the whole text is the name and the address is empty.
  EXPECT_EQ(ExtractEmailAddress("Sales <old> Team <sales@x.fr>"), "sales@x.fr");
  EXPECT_EQ(ExtractEmailName("Sales Team <sales@x.fr>"), "Sales Team");
  EXPECT_EQ(ExtractEmailAddress("plain"), "");
  EXPECT_EQ(ExtractEmailName("plain"), "plain");
}

} // namespace
