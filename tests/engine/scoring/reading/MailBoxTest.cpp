/*
 * Checks how mail addresses are taken apart and what is concluded from them. ParseMailBox fills
 * one box with name, address, domain and a short signature; ParseEmailAddressesWithAdn does so for
 * a whole list and joins the signatures. IsSortedRecipientList then judges such a list together
 * with its sender. GetEmailRegex works on the plain text instead and needs the dictionary for the
 * words it keeps.
 */
#include "engine/scoring/reading/MailBox.h"
#include "TestKeywords.h"
#include "engine/scoring/reading/EmailShape.h"
#include <gtest/gtest.h>

// The signature has a letter for each word of the name and then one for the form of the address:
// anna BERG x2Y gives l, u and w, and the address in angle brackets adds b. When the user is made
// of the name, as anna.berg, a single s replaces the letters of the words.
TEST(MailBox, TellsNameAndAddressApart) {
  const struct {
    const char *Text, *Name, *Address, *Domain, *Adn;
  } cases[] = {
      {"\"Anna Berg\" <x123@mail.example.com>", "Anna Berg", "x123@mail.example.com", "example.com", "qccb"},
      {"joe@example.com", "", "joe@example.com", "example.com", "e"},
      {"undisclosed-recipients:;", "undisclosed-recipients:;", "", "", "u"},
      {"joe@example.com (Joe)", "Joe", "joe@example.com", "example.com", "fe"},
      {"<no address>", "no address", "", "", "ll"},
      {"Anna <a@b.com> x>", "Anna", "a@b.com", "b.com", "cb"},
      {"anna BERG x2Y <a@b.com>", "anna BERG x2Y", "a@b.com", "b.com", "luwb"},
      {"Anna Berg <anna.berg@b.com>", "Anna Berg", "anna.berg@b.com", "b.com", "sb"},
      {"", "", "", "", ""},
  };
  for (const auto &c : cases) {
    TMailBox box;
    ParseMailBox(c.Text, nullptr, box);
    EXPECT_EQ(box.Name.View(), c.Name) << c.Text;
    EXPECT_EQ(box.Address.View(), c.Address) << c.Text;
    EXPECT_EQ(box.Domain.View(), c.Domain) << c.Text;
    EXPECT_EQ(box.Adn, c.Adn) << c.Text;
  }
}

// The number tells how the user follows from the name: 3 starts with the last name, 5 ends with
// it, 6 is the initials and 7 the initials turned round. 0 means no scheme, which is also the
// answer for a name of one word, even if the user equals it.
TEST(MailBox, KnowsHowUsersAreNamed) {
  const struct {
    const char *Name, *User;
    int32_t Scheme;
  } cases[] = {
      {"Anna Berg", "anna.berg", 1},
      {"Anna Berg", "abberg", 1},
      {"Anna Berg", "annabx", 0},
      {"Anna Berg", "bergxyz", 3},
      {"Anna Bergmann", "bergmxyz", 4},
      {"Anna Berg", "xyzberg", 5},
      {"Anna Berg", "ab", 6},
      {"Anna Berg", "ba", 7},
      {"Anna Berg", "abg", 8},
      {"Anna", "anna", 0},
      {"x", "x", 0},
      {"Anna Berg", "qqqqqq", 0},
  };
  for (const auto &c : cases) {
    TMailBox box;
    // The joined text is gone after this statement, so only Scheme, a number, is read from the box
    // afterwards.
    ParseMailBox("\"" + std::string(c.Name) + "\" <" + c.User + "@b.com>", nullptr, box);
    EXPECT_EQ(box.Scheme, c.Scheme) << c.Name << " " << c.User;
  }
}

TEST(MailBox, ListsRecipients) {
  TMbArray boxes;
  std::string signature;
  // The comma inside the quotes doesn't part the list, and the empty entry gives neither a box nor
  // a signature.
  ParseEmailAddressesWithAdn("\"Berg, Anna\" <x@b.com>, , joe@b.com", boxes, nullptr, signature);
  ASSERT_EQ(boxes.size(), 2u);
  EXPECT_EQ(boxes[0].Name.View(), "Berg, Anna");
  EXPECT_EQ(signature, "qccb,e");
}

// Four recipients are too few, five in order are enough, whether users or domains rise. If the
// sender shares their domain, a to e no longer suffice, but ab to af, with a common first letter,
// do. Repeats of one address, in either case, don't make a list.
TEST(MailBox, FindsGeneratedRecipientLists) {
  const struct {
    const char *To, *From;
    bool IsSorted;
  } cases[] = {
      {"a@x.com,b@x.com,c@x.com,d@x.com", "z@y.com", false},
      {"a@x.com,b@x.com,c@x.com,d@x.com,e@x.com", "z@y.com", true},
      {"a@x.com,b@x.com,c@x.com,d@x.com,e@x.com", "z@x.com", false},
      {"ab@x.com,ac@x.com,ad@x.com,ae@x.com,af@x.com", "z@x.com", true},
      {"b@x.com,a@x.com,c@x.com,d@x.com,e@x.com", "z@y.com", false},
      {"joe@a.com,joe@b.com,joe@c.com,joe@d.com,joe@e.com", "z@y.com", true},
      {"a@x.com,A@x.com,a@x.com,a@x.com,b@x.com", "z@y.com", false},
  };
  for (const auto &c : cases) {
    TMbArray boxes;
    std::string signature;
    TMailBox sender;
    ParseEmailAddressesWithAdn(c.To, boxes, nullptr, signature);
    ParseMailBox(c.From, nullptr, sender);
    EXPECT_EQ(IsSortedRecipientList(boxes, sender), c.IsSorted) << c.To;
  }
}

// Runs of letters and digits become codes: Anna is m for the capital and L for the rest. A word
// seen before becomes its number, with w or W by its case, so anna.berg behind "Anna Berg" is
// w0.w1. The words info and com stay because TestDico lists them.
TEST(EmailShape, DescribesAddressTexts) {
  const TLsDico dico = TestDico();
  const struct {
    const char *Text, *Shape;
  } cases[] = {
      {"\"Anna Berg\" <anna.berg@mail.com>", "\"mL mL\" <w0.w1@L.com>"},
      {"Anna Anna", "mL W0"},
      {"a1B22CC333", "cnmduD"},
      {"info@x.com", "info@c.com"},
      {" a_b|c ", "ccc"},
      {"", ""},
  };
  for (const auto &c : cases) {
    std::string shape;
    GetEmailRegex(c.Text, &dico, shape);
    EXPECT_EQ(shape, c.Shape) << c.Text;
  }
}
