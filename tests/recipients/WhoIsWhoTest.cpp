/*
 * Tests whether people are recognised when their list is replaced, completed, refreshed from a
 * database or typed into, so that who has a message doesn't get it twice and who is new does get
 * it. A typical test opens an empty list, loads a first one, marks its rows as sent with RazSent,
 * brings in a changed list and compares marks, questions and signals. Answers are laid ready in
 * ask before the call that asks. Many tests bring in the changed list twice, as the first time
 * alters what is known, and a repetition must change nothing.
 */
#include "base/Errors.h"
#include "campaign/RowAddress.h"
#include "data/ColumnPairs.h"
#include "data/RowsWhere.h"
#include "recipients/ColumnRules.h"
#include "recipients/ListImport.h"
#include "recipients/ListRefresh.h"
#include "recipients/Namesakes.h"
#include "recipients/OpenCampaign.h"
#include "recipients/PastedRows.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <set>
#include <utility>

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Matcher;
using testing::Not;

namespace {

// A row of the test table. The tests fill it by position, so the order of the fields matters: a
// new one in the middle would shift the values in each braced list. It isn't the order of the
// columns, which Text decides.
struct TCustomer {
  std::string Number, Other, Address, First, Last, Street;
};
using TCustomers = std::vector<TCustomer>;

/// Whom a shop names this month and whom the next. Nobody knows by their names what its columns hold.
class WhoIsWho : public OpenCampaign {
protected:
  // Ten people whose index the tests rely on. The third, at index 2, is Marie Stein3 with number
  // 1307 in Weg 3; Dan at index 3 has 1407, and Jan at index 9 has 11007. Other stays empty until
  // a test needs a second column of numbers.
  static TCustomers Customers() {
    TCustomers people;
    for (const char *name : {"Anna", "Bob", "Marie", "Dan", "Eve", "Finn", "Gil", "Hans", "Ida", "Jan"}) {
      // Taken before the row is added, so counting starts at 1: for Anna size() is 0 and i is "1",
      // which gives number 1107, Stein1 and Weg 1.
      const std::string i = std::to_string(people.size() + 1);
      people.push_back({"1" + i + "07", "", name + std::string("@x.example"), name, "Stein" + i, "Weg " + i});
    }
    return people;
  }
  // Writes the people as tab-separated text. Other comes first, under ref_tiers, and Number last,
  // under debitor, so that neither the place nor the heading plainly says which column holds the
  // customer number. Cells aren't quoted: a tab or a line break within a value would shift the
  // columns.
  static std::string Text(const TCustomers &people) {
    std::string text = "ref_tiers\tEmail\tfirst_name\tlast_name\tstreet\tdebitor\n";
    for (const TCustomer &who : people)
      text += who.Other + "\t" + who.Address + "\t" + who.First + "\t" + who.Last + "\t" + who.Street + "\t" +
              who.Number + "\n";
    return text;
  }
  // Turns text into what a database query would deliver: the rows, and a mapping in which each
  // column goes to the list's column of the same caption. Mapping gets one entry per column in the
  // order of the columns, so that an index of a column is an index into Mapping, too. Other tests
  // use that.
  static TFetchedTable Table(const std::string &text) {
    TFetchedTable table{.Infos = {.List = "Recipients.txt"}};
    table.People.LoadFromText(text);
    for (int field = 0; field < table.People.GetfieldCount(); ++field) {
      const std::string caption(table.People.getFieldCaption(field));
      table.Infos.Mapping.push_back({caption, {caption}});
    }
    return table;
  }
};

// Each case starts with the ten of Customers and changes both lists or the second one. It then
// says who must be reported as moved and which addresses must be left without the message, for a
// list from a database as well as for one from a file.
TEST_F(WhoIsWho, ACustomerNumberIsKnownByWhatItsColumnHolds) {
  const struct {
    const char *what;
    void (*change)(TCustomers &before, TCustomers &now);
    std::set<std::string> moved;
    std::vector<std::string> toBeSent;
  } cases[] = {
      {"married and moved",
       [](TCustomers &, TCustomers &now) { now[2] = {now[2].Number, "", "m@new.example", "Marie", "Berg", "Gasse 9"}; },
       {"m@new.example"},
       {}},
      {"the same with the whole name in one column, and a new customer",
       [](TCustomers &before, TCustomers &now) {
         // Marie keeps 1307 and her first name while surname, street and address change. Later all
         // her names go to the surname column as "Dr. Marie Berg", so that the first name has to
         // be found within "Dr. Marie Stein3".
         now[2] = {now[2].Number, "", "m@new.example", "Marie", "Berg", "Gasse 9"};
         // Hugo gets Finn's number 1607 and nothing else of his. An equal number with quite
         // another name must not carry the mark over.
         now[5] = {now[5].Number, "", "new@x.example", "Hugo", "Kurz", "Platz 1"};
         for (TCustomers *people : {&before, &now})
           for (TCustomer &who : *people) who.Last = "Dr. " + std::exchange(who.First, "") + " " + who.Last;
       },
       {"m@new.example"},
       {"new@x.example"}},
      {"a new customer has the number of one who left",
       [](TCustomers &, TCustomers &now) { now[2] = {now[2].Number, "", "m@new.example", "Hugo", "Berg", "Gasse 9"}; },
       {},
       {"m@new.example"}},
      {"the same, and both are doctors",
       [](TCustomers &before, TCustomers &now) {
         // The title is the one word that both names share: "Dr. Marie Stein" and "Dr. Hugo Berg".
         // It must not pass for an agreeing first name, or Hugo would be left out.
         before[2] = {now[2].Number, "", "marie@x.example", "", "Dr. Marie Stein", "Weg 3"};
         now[2] = {now[2].Number, "", "m@new.example", "", "Dr. Hugo Berg", "Gasse 9"};
       },
       {},
       {"m@new.example"}},
      {"rows are counted anew, and one has left",
       [](TCustomers &before, TCustomers &now) {
         // A trap by coincidence: this second Marie stands at index 3 and comes to index 2 when
         // the first row goes. There she gets number 3, which was the former Marie's, and has the
         // same first name. Numbers that merely count rows must prove nothing.
         now[3] = {"", "", "m@new.example", "Marie", "Berg", "Gasse 9"};
         // Has to come before the numbering, as the gap is what shifts the numbers: Bob has 2
         // before and 1 now.
         now.erase(now.begin());
         for (TCustomers *people : {&before, &now})
           for (size_t i = 0; i < people->size(); ++i) (*people)[i].Number = std::to_string(i + 1);
       },
       {},
       {"m@new.example"}},
      {"the first column counts the rows, and one has left",
       [](TCustomers &before, TCustomers &now) {
         // The debitor number 1307 still tells who Marie is, although ref_tiers beside it counts
         // the rows and moves by one for whoever stands behind the row that left.
         now[2] = {now[2].Number, "", "m@new.example", "Marie", "Berg", "Gasse 9"};
         // Has a first name that occurs in the former list, but a number that doesn't. The name
         // alone must not make him the former Finn.
         now[4] = {"1999", "", "new@x.example", "Finn", "Kurz", "Platz 1"};
         now.erase(now.begin());
         for (TCustomers *people : {&before, &now})
           for (size_t i = 0; i < people->size(); ++i) (*people)[i].Other = std::to_string(i + 1);
       },
       {"m@new.example"},
       {"new@x.example"}},
      {"another column has numbers that change",
       [](TCustomers &before, TCustomers &now) {
         // Gives ref_tiers the values 90 down to 81, alike in both lists, so that at first sight
         // the column looks like one of customer numbers. The next lines change three of them.
         for (size_t i = 0; i < now.size(); ++i) before[i].Other = now[i].Other = std::to_string(90 - i);
         now[2] = {now[2].Number, "17", "m@new.example", "Marie", "Berg", "Gasse 9"};
         now[4].Other = "20";
         // The new Marie gets 88, which the former one had in ref_tiers, and the same first name,
         // but debitor 1999. Whoever trusted ref_tiers would take her for the former Marie, who in
         // truth has moved and keeps 1307.
         now[6] = {"1999", before[2].Other, "new@x.example", "Marie", "Kurz", "Platz 1"};
       },
       {"m@new.example"},
       {"new@x.example"}},
      {"a list of other people",
       [](TCustomers &, TCustomers &now) {
         // Starts at 1, so that Anna alone stays as she was. Bob and Marie keep number and first
         // name as in the first case, and yet nobody may be taken for moved.
         for (size_t i = 1; i < now.size(); ++i) now[i].Address = "new" + std::to_string(i), now[i].Last = "Berg";
         // Leaves Anna, Bob and Marie of ten. With two of three addresses changed, the list as a
         // whole speaks against the agreeing numbers, so both new addresses have to be written to.
         now.resize(3);
       },
       {},
       {"new1", "new2"}},
  };
  // A set, since the second month may report the same person again. It is filled by one connection
  // that serves all cases, and therefore has to be emptied for each of them.
  std::set<std::string> moved;
  QObject::connect(&recipients, &TRecipients::PeopleMoved, [&](const std::vector<TMovedPerson> &people) {
    for (const TMovedPerson &person : people) moved.insert(person.Address);
  });
  for (const auto &[what, change, expected, toBeSent] : cases)
    for (const bool isFile : {false, true}) {
      SCOPED_TRACE(std::string(what) + (isFile ? ", from a file" : ", from a database"));
      // Both start from the same ten, and the change sees both of them, because some cases need
      // the former list in another shape, too.
      TCustomers before = Customers(), now = before;
      change(before, now);
      Open("Email\r\n");
      TFetchedTable table = Table(Text(before));
      // Without Infos the list has no source to be refreshed from, which makes it one that came
      // from a file. The table's rows stay as they are.
      if (isFile) table.Infos = {};
      ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
      campaign.Reached.RazSent(List(), true);
      // Stands after the first list was loaded, so that only what the second list brings is
      // counted.
      moved.clear();
      // The second month brings the same list again. By then the rows have the new addresses, and
      // the outcome for those without the message must be the same.
      for (int month = 0; month < 2; ++month) {
        if (isFile) ask.Answer(Modal::Yes); // who has the campaign keeps it
        // The assertion macro ends in an if with an else of its own, so the else in the next line
        // belongs to isFile and not to the macro.
        if (isFile) ASSERT_GT(recipients.SrcSelectText(File("now.txt", Text(now))), 0);
        else recipients.Refresh({Table(Text(now))});
        // Collected in the order of the list, so toBeSent has to name the addresses in that order
        // as well.
        std::vector<std::string> without;
        for (const TRow row : List().Rows())
          if (!IsSent(row)) without.emplace_back(row.GetField(Field("Email")));
        EXPECT_EQ(without, toBeSent);
      }
      EXPECT_EQ(moved, expected);
    }
}

/// Or the household has given the number to somebody else.
TEST_F(WhoIsWho, WhoIsCalledOtherwiseIsKnownByHisNumberAndADetail) {
  // With a file the program asks and gets its answer; with a database nothing is laid ready, and
  // yet the texts in ask.Asked must name the person. Both ways have to end with the same marks.
  for (const bool isFile : {false, true}) {
    SCOPED_TRACE(isFile ? "from a file" : "from a database");
    const TCustomers before = Customers();
    TCustomers now = before;
    // Mimi shares the number 1307 and the street Weg 3 with Marie, but neither first name, surname
    // nor address. That is enough to keep the message from going out twice, but not enough to pass
    // unmentioned.
    now[2] = {now[2].Number, "", "m@new.example", "Mimi", "Berg", now[2].Street};
    // Beside her, Hugo has Dan's number 1407 and no other detail of his, so he is somebody new.
    now[3] = {now[3].Number, "", "hugo@new.example", "Hugo", "Kurz", "Platz 1"};
    Open("Email\r\n");
    TFetchedTable table = Table(Text(before));
    if (isFile) table.Infos = {};
    ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
    campaign.Reached.RazSent(List(), true);
    for (int month = 0; month < 2; ++month) {
      ask.Asked.clear();
      // Two answers in the first month, for the campaign's people and for Mimi, and one in the
      // second, when she is known already. For a database the loop doesn't run.
      for (int question = month; isFile && question < 2; ++question)
        ask.Answer(Modal::Yes); // who has the campaign keeps it
      if (isFile) ASSERT_GT(recipients.SrcSelectText(File("now.txt", Text(now))), 0);
      else recipients.Refresh({Table(Text(now))});
      // One and the same text has to name Mimi and must not name Hugo. Two separate checks over
      // all texts would also pass if they were about different texts.
      const Matcher<std::vector<std::string>> isNamed =
          Contains(AllOf(HasSubstr("m@new.example"), Not(HasSubstr("hugo"))));
      // Value gives a plain bool, so that the check can be joined with the month: who she is has
      // to be told the first time, and later it doesn't matter.
      EXPECT_TRUE(month > 0 || testing::Value(ask.Asked, isNamed)) << testing::PrintToString(ask.Asked);
      std::vector<std::string> without;
      for (const TRow row : List().Rows())
        if (!IsSent(row)) without.emplace_back(row.GetField(Field("Email")));
      EXPECT_EQ(without, std::vector<std::string>{"hugo@new.example"});
    }
  }
}

/// What belongs to the plot says nothing of its people.
TEST_F(WhoIsWho, WhoTakesOverAPlotAndItsNumberGetsTheMessage) {
  // The argument stands for three cells, address, first name and surname, and brings its own tabs.
  // Number, plot and fee are fixed, so that two tables differ in just those three cells of the
  // first row.
  const auto table = [](const std::string &first) {
    return Table("member_no\tEmail\tfirst_name\tlast_name\tplot\tfee\n101\t" + first +
                 "\tA-01\t1045.50\n102\tluc@x.example\tLuc\tBlanc\tA-02\t45.50\n"
                 "103\teva@x.example\tEva\tKern\tB 12\t45.50\n");
  };
  const TFetchedTable before = table("ana@x.example\tAna\tLópez");
  Open("Email\r\n");
  ASSERT_EQ(recipients.ReplaceWith({.List = before.People, .Refresh = before.Infos}), 3);
  campaign.Reached.RazSent(List(), true);
  for (int time = 0; time < 2; ++time) {
    // 101, A-01 and 1045.50 agree with the former row. Number, plot and fee go with the garden and
    // not with Ana, and as both names differ, Olga's row has to stay without a mark, the second
    // time too.
    recipients.Refresh({table("olga@x.example\tOlga\tNieto")});
    EXPECT_THAT(Values("Envoyé"), testing::ElementsAre("", "1", "1"));
  }
}

// A cell may hold several addresses, with a semicolon or a comma between them. The first is the
// one in use, but the others count when it is decided who has the message.
TEST_F(WhoIsWho, OfSeveralAddressesTheFirstIsUsedWithEachRenewal) {
  TCustomers people = Customers();
  people[2].Address = "marie@x.example; m.stein@y.example";
  Open("Email\r\n");
  const TFetchedTable table = Table(Text(people));
  ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
  campaign.Reached.RazSent(List(), true);
  // Hugo's second address has the same part before the @ as Marie's second, but another domain.
  // That must not make him Marie.
  people.push_back({"1999", "", "new@x.example, m.stein@z.example", "Hugo", "Kurz", "Platz 1"});
  // Jan comes in a second time with a new number. His first address is unknown, but the second is
  // that of the tenth row but for a capital letter, so he has the message.
  people.push_back({"2001", "", "jan@new.example; jan@x.example", "Jan", "Stein10", "Weg 10"});
  for (int month = 0; month < 2; ++month) {
    ask.Asked.clear();
    recipients.Refresh({Table(Text(people))});
    EXPECT_EQ(List().Get(2).GetField(Field("Email")), "marie@x.example");
    std::vector<std::string> without;
    for (const TRow row : List().Rows())
      if (!IsSent(row)) without.emplace_back(row.GetField(Field("Email")));
    EXPECT_EQ(without, std::vector<std::string>{"new@x.example"}) << "Jan has it at his other address";
    // One text in the first month and none in the second: what has been told once isn't told again
    // as long as the table stays the same.
    EXPECT_EQ(ask.Asked.size(), month == 0 ? 1U : 0U) << testing::PrintToString(ask.Asked);
  }
}

// Further addresses go to a column of their own, Email_1. The test looks at whether they arrive
// there, stay there with the next renewal, and still say who somebody is.
TEST_F(WhoIsWho, TheOtherAddressesOfSomebodyStayKnownWithEachRenewal) {
  TCustomers people = Customers();
  // In the second round nobody has a further address until the refresh brings Dan's and Hugo's, so
  // that the column has to get its values from the refresh alone.
  for (const bool areSeveral : {true, false}) { // before the first renewal
    people[2].Address = areSeveral ? "marie@x.example; m.stein@y.example" : "marie@x.example";
    Open("Email\r\n");
    const TFetchedTable table = Table(Text(people));
    ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
    TCustomers now = people;
    now[3].Address = "dan@x.example; dan@y.example";
    now.push_back({"1999", "", "hugo@x.example, hugo@y.example", "Hugo", "Kurz", "Platz 1"});
    for (int month = 0; month < 2; ++month) {
      recipients.Refresh({Table(Text(now))});
      const std::vector<std::string> others = Values("Email_1");
      // Checked first, because the indices below go up to 10: ten people and Hugo, who was
      // appended.
      ASSERT_EQ(others.size(), 11U);
      EXPECT_EQ(others[2], areSeveral ? "m.stein@y.example" : "");
      EXPECT_EQ(others[3], "dan@y.example");
      EXPECT_EQ(others[10], "hugo@y.example");
    }
    // Hugo's second address has become his only one. Were it unknown as his, he might come in as a
    // twelfth person; the count of 11 rules that out.
    now[10].Address = "hugo@y.example"; // alone
    recipients.Refresh({Table(Text(now))});
    EXPECT_EQ(List().GetCount(), 11);
  }
}

/// A colleague has the mailbox of who left for another one, and he that of a third.
TEST_F(WhoIsWho, ASuccessorAtTheFormerAddressIsSomebodyElse) {
  // Two hundred rows with numbers in steps of seven, 1000, 1007, 1014 and so on, so they aren't a
  // count of the rows. Names and addresses are made from the number and are therefore unique.
  std::vector<std::string> people;
  for (int i = 0; i < 200; ++i) {
    const std::string who = std::to_string(1000 + i * 7);
    people.push_back(who + ";p" + who + "@x.example;Anna" + who + ";Stein" + who);
  }
  const auto import = [&](const char *file) {
    std::string text = "Kundennr;Email;Vorname;Name\n";
    for (const std::string &who : people) text += who + "\n";
    return recipients.SrcSelectText(File(file, text));
  };
  Open("Email\r\n");
  ASSERT_EQ(import("may.csv"), 200);
  campaign.Reached.RazSent(List(), true);
  // Index 3 is number 1000 + 3 * 7 = 1021 and index 4 is 1028. So 1021 gets the mailbox p1028,
  // whose owner 1028 goes on to a new one.
  people[3] = Replace(people[3], "p1021@", "p1028@");
  people[4] = Replace(people[4], "p1028@", "new@");
  for (int question = 0; question < 2; ++question) ask.Answer(Modal::Yes); // who has the campaign keeps it
  ASSERT_EQ(import("june.csv"), 200);
  // The row 1021 would have the mark by its address alone, as p1028 was written to. The row 1028
  // stands at an unknown address and can have it only by number and name, so 200 means that both
  // were recognised.
  EXPECT_EQ(campaign.SentCount(), 200) << testing::PrintToString(ask.Asked);
}

/// The copy of a campaign gets the list of another shop, which numbers its customers from 1 on, too. Some buy at both.
TEST_F(WhoIsWho, NumbersTellNothingOfAnotherCompanysPeople) {
  std::set<std::string> moved;
  QObject::connect(&recipients, &TRecipients::PeopleMoved, [&](const std::vector<TMovedPerson> &people) {
    for (const TMovedPerson &person : people) moved.insert(person.Address);
  });
  std::string people = "Kundennr;Email;Vorname;Name\n";
  // All are called Anna Stein, and the numbers run from 1 to 200, so name and number agree between
  // any two such lists. Whose numbers they are must then decide.
  for (int who = 1; who <= 200; ++who)
    people += std::to_string(who) + ";p" + std::to_string(who) + "@x.example;Anna;Stein\n";
  for (const char *company : {"alpha.example", "beta.example"}) {
    moved.clear();
    campaign.SetDirty(false);
    Open("Email\r\n");
    ASSERT_EQ(recipients.SrcSelectText(File("alpha.csv", people)), 200);
    // PeopleOf names alpha in both rounds, while the sender's domain below changes with the round.
    // In the second the two differ, which tells that the list now belongs to another company.
    campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.PeopleOf = "alpha.example"; });
    campaign.Content.Change(
        [&](TMessageRecords &message) { message.HeaderInfos.FromMail = "shop@" + std::string(company); });
    // The semicolon and the @ enclose the whole name of the mailbox: p117 and p170 stay as they
    // are, and one address of 200 changes.
    ASSERT_EQ(recipients.SrcSelectText(File("other.csv", Replace(people, ";p17@", ";anna@"))), 200);
    // One side has to be a std::string, since two const char pointers would be compared as
    // addresses in memory. With alpha number 17 has moved; with beta the same number means nobody.
    EXPECT_EQ(moved.size(), company == std::string("alpha.example") ? 1U : 0U) << company;
  }
}

/// A shop delivers fewer columns than before, and some addresses belong to others now.
TEST_F(WhoIsWho, WhoMovesIsKnownByHisNameWhenTheNumbersAreGone) {
  struct TPerson {
    std::string Number, First, Last, Street, Turnover, Address;
  };
  using TPeople = std::vector<TPerson>;
  // The values are indices into the array of headers in table, so a new shape has to be put at the
  // same place in both.
  enum TShape { Numbers, Names, Amounts, WholeNames };
  // Writes the same people in one of four shapes. The cells have to be added in the order of the
  // header chosen above: turnover is the first column in Amounts but the fifth in Numbers, hence
  // the two conditions for it.
  const auto table = [](const TPeople &people, TShape shape) {
    std::string text =
        std::array{"id\tfirst_name\tlast_name\tstreet\tturnover\tEmail\n", "first_name\tlast_name\tstreet\tEmail\n",
                   "turnover\tfirst_name\tlast_name\tstreet\tEmail\n", "name\tmail\n"}[shape];
    for (const auto &[number, first, last, street, turnover, address] : people) {
      if (shape == Numbers) text += number + "\t";
      if (shape == Amounts) text += turnover + "\t";
      text += first + (shape == WholeNames ? " " : "\t") + last + "\t";
      if (shape != WholeNames) text += street + "\t";
      if (shape == Numbers) text += turnover + "\t";
      text += address + "\n";
    }
    return Table(text);
  };
  const TPeople before = {{"1", "Max", "Kern", "Weg 5", "10", "max@x.example"},
                          {"2", "Moritz", "Kern", "Weg 5", "20", "moritz@x.example"},
                          {"3", "Eva", "Kranz", "Gasse 1", "30", "both@x.example"},
                          {"4", "Adam", "Kranz", "Gasse 1", "40", "both@x.example"},
                          {"5", "Anna", "Berg", "Platz 2", "50", "anna@x.example"},
                          {"6", "Karl", "Brandt", "Hof 3", "60", "karl@x.example"},
                          {"7", "Karl", "Brandt", "Hof 3", "70", "son@x.example"}};
  TPeople now = before;
  // Max and Moritz share surname and street and exchange addresses. By address each would be taken
  // for the other; the expected rows keep id 1 with Max and id 2 with Moritz.
  std::swap(now[0].Address, now[1].Address);
  now[3].Address = "adam@new.example";
  now[4].Address = "anna@new.example";
  now[5].Address = "karl@new.example";
  // Ada gets the address that Anna has just left. She has to come in as a new row without an id,
  // and Anna has to keep her id 5 at the new address.
  now.push_back({"8", "Ada", "Ahlers", "Allee 4", "80", "anna@x.example"});
  now.push_back({"9", "Nele", "Neu", "Allee 5", "90", "nele@x.example"});
  // Runs from 0 to 80, where the seven had 10 to 70 before. Moritz now has 10, which was Max's, so
  // that whoever took turnover for a customer number in the shape Amounts would mix them up.
  for (size_t i = 0; i < now.size(); ++i) now[i].Turnover = std::to_string(i * 10); // as somebody else's before
  for (const TShape shape : {Names, Amounts, WholeNames}) {
    SCOPED_TRACE(shape);
    const TFetchedTable first = table(before, Numbers);
    campaign.SetDirty(false);
    Open("Email\r\n");
    ASSERT_EQ(recipients.ReplaceWith({.List = first.People, .Refresh = first.Infos}), 7);
    campaign.Reached.RazSent(List(), true);
    TFetchedTable second = table(now, shape);
    // Table has pointed each column at its own caption, but the list came in the shape Numbers and
    // may call it otherwise, such as Email for mail. So the targets are emptied and found anew by
    // TColumnPairs.
    for (TAutoUpdateListMapEntry &column : second.Infos.Mapping) column.Targets.clear();
    const TColumnPairs pairs(List(), second.People);
    for (const auto &[target, source] : pairs.Pairs())
      if (source != TColumnPairs::Nothing)
        second.Infos.Mapping[static_cast<size_t>(source)].Targets.push_back(List().getFieldCaption(target));
    // The first refresh has to recognise people without a number, and the second has to find the
    // rows that the first has changed. The ids must outlast both, although the table doesn't bring
    // any.
    for (int time = 0; time < 2; ++time) {
      recipients.Refresh({second});
      std::vector<std::string> people;
      for (const TRow row : List().Rows())
        people.push_back(std::string(row.GetField(Field("Email"))) + " " + std::string(row.GetField(Field("id"))) +
                         (IsSent(row) ? "+" : ""));
      // A plus is a mark. Ada has one without an id, because the message has gone to her address
      // already, though to Anna; Nele has neither and is the one to be written to.
      EXPECT_THAT(people, testing::ElementsAre("moritz@x.example 1+", "max@x.example 2+", "both@x.example 3+",
                                               "adam@new.example 4+", "anna@new.example 5+", "karl@new.example 6+",
                                               "son@x.example 7+", "anna@x.example +", "nele@x.example "));
    }
  }
}

/// A shop moves to another program: its table comes with other columns, and some people have other addresses at once.
TEST_F(WhoIsWho, WhoWasDeletedHereStaysAwayWhateverColumnsTheTableGets) {
  struct TPerson {
    std::string Number, First, Last, Town, Address;
  };
  using TPeople = std::vector<TPerson>;
  // Fills a pattern: # is the number, F and L the names, T the town, @ the address. They are
  // replaced in that order, and what was put in is searched for the later signs, so a first name
  // mustn't contain a capital L or T or an @. The address comes last, as it contains an @ itself.
  const auto text = [](const std::string &header, const std::string &form, const TPeople &people) {
    std::string text = header + "\n";
    for (const auto &[number, first, last, town, address] : people)
      text += Replace(Replace(Replace(Replace(Replace(form, "#", number), "F", first), "L", last), "T", town), "@",
                      address) +
              "\n";
    return text;
  };
  // Nine shapes of the same table, and below each is followed by each, itself included, which
  // makes 81 pairs. "9#" writes number 1 as 91, so a change from id to KdNr gives everybody
  // another number.
  const struct {
    const char *Header, *Form;
  } shapes[] = {
      {"id\tfirst_name\tlast_name\temail", "#\tF\tL\t@"},
      {"name\temail", "F L\t@"},
      {"Name\tE-Mail", "L, F\t@"},
      {"first_name\tlast_name\temail", "F\tL\t@"},
      {"Nachname\tVorname\tMail", "L\tF\t@"},
      {"town\tname\temail", "T\tF L\t@"},
      {"town\temail\tlast_name\tfirst_name", "T\t@\tL\tF"},
      {"KdNr\tname\temail", "9#\tF L\t@"},
      {"KdNr\tVorname\tNachname\temail", "9#\tF\tL\t@"},
  };
  const TPeople before = {
      {"1", "Max", "Kern", "Bad Ems", "max@x.example"},    {"2", "Anna", "Ahlers", "Jena", "anna@x.example"},
      {"3", "Eva Maria", "Kranz", "Ulm", "eva@x.example"}, {"4", "Ana", "de la Vega", "Bad Ems", "ana@x.example"},
      {"5", "Karl", "Brandt", "Jena", "karl@x.example"},   {"6", "Ida", "Imhof", "Ulm", "ida@x.example"}};
  TPeople now = before;
  // Two of the three with new addresses, Anna Ahlers and Eva Maria Kranz, are deleted below and
  // must stay away. Karl Brandt isn't deleted and must be found again at his new address.
  now[1].Address = "ahlers@new.example";
  now[2].Address = "kranz@new.example";
  now[4].Address = "brandt@new.example";
  // Shares the first name and the town with the deleted Anna Ahlers. She is somebody else and has
  // to come in, whatever columns are there to tell.
  now.push_back({"7", "Anna", "Neu", "Jena", "neu@x.example"});
  for (const auto &former : shapes)
    for (const auto &present : shapes) {
      SCOPED_TRACE(std::string(former.Header) + " becomes " + present.Header);
      const TFetchedTable first = Table(text(former.Header, former.Form, before));
      campaign.SetDirty(false);
      Open("Email\r\n");
      ASSERT_EQ(recipients.ReplaceWith({.List = first.People, .Refresh = first.Infos}), 6);
      // Flags the rows first and removes both in one step below. Were a row removed at once, the
      // second index would point to another person.
      for (const int row : {1, 2}) List().Get(row).SetFlag(RowFlag::ToDelete, true); // they want no more
      List().Rows().PackToDelete();
      TFetchedTable second = Table(text(present.Header, present.Form, now));
      for (TAutoUpdateListMapEntry &column : second.Infos.Mapping) column.Targets.clear();
      const TColumnPairs pairs(List(), second.People);
      for (const auto &[target, source] : pairs.Pairs())
        if (source != TColumnPairs::Nothing)
          second.Infos.Mapping[static_cast<size_t>(source)].Targets.push_back(List().getFieldCaption(target));
      const std::vector<int> names = List().Fields().OfNames(); // the first one stands before the last
      // Who isn't there in the first month is known by the number that he had.
      TFetchedTable without = second;
      if (std::string_view(former.Form).find('#') != std::string_view::npos &&
          std::string_view(present.Form).find('#') == std::string_view::npos) {
        // Takes Eva Maria Kranz out of the first month. She comes in the second with a new address
        // and in a table without numbers, and has to stay away all the same. For other pairs of
        // shapes the three months are alike.
        without.People.Get(2).SetFlag(RowFlag::ToDelete, true);
        without.People.Rows().PackToDelete();
      }
      for (const TFetchedTable &month : {without, second, second}) {
        recipients.Refresh({month});
        std::vector<std::string> people;
        for (const TRow row : List().Rows()) {
          // Brings the names of differently shaped lists to one form for the comparison. Two
          // columns become "Ana|de la Vega"; a single "de la Vega, Ana" is cut at the comma and
          // becomes "Ana de la Vega".
          std::string name(row.GetField(names[0]));
          if (names.size() > 1) name.append("|").append(row.GetField(names[1]));
          else if (const size_t comma = name.find(", "); comma != name.npos)
            name = name.substr(comma + 2) + " " + name.substr(0, comma);
          people.push_back(std::string(row.GetField(List().GetFieldByContent(ContentKind::Email))) + " " + name);
        }
        // Five of the seven: Anna Ahlers and Eva Maria Kranz are not among them. The bar marks
        // where two columns meet and becomes a space if the list has one column for names.
        std::vector<std::string> expected{"max@x.example Max|Kern", "ana@x.example Ana|de la Vega",
                                          "brandt@new.example Karl|Brandt", "ida@x.example Ida|Imhof",
                                          "neu@x.example Anna|Neu"};
        for (std::string &person : expected)
          if (names.size() == 1) person = Replace(person, "|", " ");
        EXPECT_EQ(people, expected);
      }
    }
}

/// Both want no more messages, and it doesn't matter who of them has which address.
TEST_F(WhoIsWho, FatherAndSonWhoWereDeletedStayAwayUnasked) {
  // The ids 2 and 3 have the same name, and the next table has no ids. It can't be said which Karl
  // is which, but as both were deleted, every assignment gives the same answer. So no answer is
  // laid ready.
  const TFetchedTable before = Table("id\tname\temail\n1\tMax Kern\tmax@x.example\n2\tKarl Brandt\tkarl@x.example\n"
                                     "3\tKarl Brandt\tson@x.example\n");
  Open("Email\r\n");
  ASSERT_EQ(recipients.ReplaceWith({.List = before.People, .Refresh = before.Infos}), 3);
  for (const int row : {1, 2}) List().Get(row).SetFlag(RowFlag::ToDelete, true);
  List().Rows().PackToDelete();
  for (int time = 0; time < 2; ++time) {
    recipients.Refresh({Table("name\temail\nMax Kern\tmax@x.example\nKarl Brandt\tk@new.example\n"
                              "Karl Brandt\tbrandt@new.example\n")});
    EXPECT_THAT(Values("Email"), testing::ElementsAre("max@x.example"));
  }
}

/// Anna has two namesakes now, or the table has forgotten all names.
TEST_F(WhoIsWho, WhereNobodyCanTellWhoWasDeletedThePersonIsAsked) {
  // Here the table leaves open whether a deleted person is in it. Of two people called Anna Ahlers
  // one may be she, and a table of bare addresses tells nothing at all, so the decision is left to
  // whoever sits there.
  const TFetchedTable before = Table("id\tname\temail\n1\tMax Kern\tmax@x.example\n2\tAnna Ahlers\tanna@x.example\n");
  const TFetchedTable others[] = {
      Table("name\temail\nMax Kern\tmax@x.example\nAnna Ahlers\ta@new.example\nAnna Ahlers\tb@new.example\n"),
      Table("email\nmax@x.example\na@new.example\nb@new.example\n")};
  for (const TFetchedTable &now : others)
    for (const int answer : {Modal::Yes, Modal::No, Modal::Cancel}) {
      SCOPED_TRACE(now.Infos.Mapping[0].Source + " " + std::to_string(answer));
      campaign.SetDirty(false);
      Open("Email\r\n");
      ASSERT_EQ(recipients.ReplaceWith({.List = before.People, .Refresh = before.Infos}), 2);
      List().Get(1).SetFlag(RowFlag::ToDelete, true);
      List().Rows().PackToDelete();
      ask.Answer(answer);
      // Cancel has to break off the refresh by an exception. RefreshAndSave runs without anybody
      // to ask, so it must neither wait nor throw but hand back a text that names the undecided
      // addresses.
      if (answer == Modal::Cancel) {
        EXPECT_THROW(recipients.Refresh({now}), EAbort);
        EXPECT_THAT(recipients.RefreshAndSave({now}), HasSubstr("b@new.example")) << "nobody is there to ask";
      }
      recipients.Refresh({now});
      if (answer != Modal::Cancel) recipients.Refresh({now}); // once is enough
      // One text has to name both addresses. Two questions with one address each wouldn't match.
      EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr("a@new.example"), HasSubstr("b@new.example"))));
      // No means that neither is the deleted person, so both come in beside Max and make three
      // rows. In the other two cases Max stays alone.
      EXPECT_EQ(List().GetCount(), answer == Modal::No ? 3 : 1);
      ask.Asked.clear();
    }
}

/// It was the wrong list.
TEST_F(WhoIsWho, WhoSeemedToHaveMovedToSomebodyIsForgottenWithItsList) {
  std::string people = "Kundennr;Email;Vorname;Name\n";
  for (int i = 0; i < 200; ++i) {
    const std::string who = std::to_string(1000 + i * 7);
    people += who + ";p" + who + "@x.example;Anna" + who + ";Stein" + who + "\n";
  }
  const std::string otto = "9000;otto@x.example;Otto;Orth\n";
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", people + otto)), 201);
  // Marks the first 200 and leaves out Otto, who stands last at index 200. RazSent would have
  // marked him as well, and the test lives on his not having the message.
  for (int row = 0; row < 200; ++row) campaign.Reached.SetState(List().Get(row), SentState::Sent);
  for (int question = 0; question < 2; ++question) ask.Answer(Modal::Yes); // who has the campaign keeps it
  // In the wrong list number 1021 has Otto's address, Otto himself is gone, and Sven has the
  // former address of 1021. That makes 201 rows again.
  ASSERT_EQ(recipients.SrcSelectText(
                File("wrong.csv", Replace(people, "p1021@", "otto@") + "9001;p1021@x.example;Sven;Saal\n")),
            201);
  // Number 1021 brings its mark along to Otto's address, and Sven has one because his address was
  // written to.
  EXPECT_EQ(campaign.SentCount(), 201) << testing::PrintToString(ask.Asked);
  // Undo must take back what was concluded from the wrong list, too. Otherwise Otto's address
  // would stay noted as that of 1021, and he would seem to have the message. Redo has to restore
  // it, and a second round must give the same.
  for (int time = 0; time < 2; ++time) {
    recipients.Undo();
    EXPECT_EQ(campaign.SentCount(), 200);
    EXPECT_FALSE(IsSent(List().Get(200))) << "Otto has never got it";
    recipients.Redo();
    EXPECT_EQ(campaign.SentCount(), 201);
  }
}

/// Many rows have an empty cell.
TEST_F(WhoIsWho, WhoGetsAnAddressIsNobodyWhoseOwnWasCleared) {
  // Sue's row begins without an address. Filling an empty cell must not be coupled with the
  // address that was cleared in another row a moment ago, or Tom would seem to have become Sue.
  Open("Email\tName\r\ntom@x.example\tTom\r\n\tSue\r\n");
  const auto type = [&](int row, const char *address) { recipients.SetCell(List().Get(row), 0, address); };
  type(0, "");
  type(1, "sue@x.example");
  EXPECT_EQ(recipients.TakeMoved().size(), 0U);
  // The row remembers what it had before it was cleared: Tom's former address is reported together
  // with the new one, although the cell was empty in between.
  type(0, "tom@new.example");
  const auto moved = recipients.TakeMoved();
  ASSERT_EQ(moved.size(), 1U);
  EXPECT_EQ(moved[0].Former + moved[0].Address, "tom@x.exampletom@new.example");
}

// Overwrites a row cell by cell and asks at the end whether the person has moved. The values stand
// in the order of the columns, so their index is the number of the field.
TEST_F(WhoIsWho, WhoIsTypedOverSomebodyElseHasNotMoved) {
  const struct {
    const char *what;
    std::vector<const char *> values;
    size_t moved;
  } cases[] = {{"somebody else", {"12", "Eva", "Kurz", "eva@new.example", "07.08.1980"}, 0},
               {"she has married", {"11", "Anna", "Kurz", "anna@new.example", "02.05.1950"}, 1},
               {"nothing but a birthday is the same", {"12", "Eva", "Kurz", "eva@new.example", "02.05.1950"}, 1}};
  for (const auto &[what, values, moved] : cases)
    for (const bool isAddressFirst : {false, true}) {
      SCOPED_TRACE(what);
      Open("Mitgliedsnr\tVorname\tNachname\tEmail\tGeburtsdatum\r\n11\tAnna\tBerg\tanna@x.example\t02.05.1950\r\n");
      // With the address typed first, nothing else in the row has changed yet, and it looks like a
      // move. The verdict has to depend on the finished row, not on the order of typing, so both
      // ways expect the same count.
      if (isAddressFirst) recipients.SetCell(List().Get(0), 3, values[3]);
      for (int field = 0; field < 5; ++field)
        recipients.SetCell(List().Get(0), field, values[static_cast<size_t>(field)]);
      EXPECT_EQ(recipients.TakeMoved().size(), moved);
    }
}

/// A new shop program has given them others, also those of each other.
TEST_F(WhoIsWho, WhereAllHaveOtherNumbersSomebodyIsKnownByAllElse) {
  TCustomers people = Customers();
  // Puts the numbers into ref_tiers and leaves debitor empty, so there is a single column of
  // numbers, and it is about to become useless.
  for (TCustomer &who : people) who.Other = std::exchange(who.Number, "");
  const TFetchedTable table = Table(Text(people));
  Open("Email\r\n");
  ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
  campaign.Reached.RazSent(List(), true);
  std::set<std::string> moved;
  QObject::connect(&recipients, &TRecipients::PeopleMoved, [&](const std::vector<TMovedPerson> &all) {
    for (const auto &[former, address] : all) moved.insert(former + " " + address);
  });
  // Swapping neighbours one after the other passes the numbers round: each person gets that of the
  // next, and Jan at the end gets Anna's 1107. Each number still occurs once but belongs to
  // somebody else.
  for (size_t i = 0; i + 1 < people.size(); ++i) std::swap(people[i].Other, people[i + 1].Other);
  people[2].Address = "m@new.example";
  // The number is read from the row before the row is overwritten. Hugo thus has a number that was
  // in the former list and nothing else that was.
  people[4] = {"", people[4].Other, "new@x.example", "Hugo", "Kurz", "Platz 1"};
  for (int time = 0; time < 2; ++time) {
    recipients.Refresh({Table(Text(people))});
    std::vector<std::string> without;
    for (const TRow row : List().Rows())
      if (!IsSent(row)) without.emplace_back(row.GetField(Field("Email")));
    EXPECT_EQ(without, std::vector<std::string>{"new@x.example"});
  }
  // Marie alone has moved. By the numbers alone, 1207 would say that Bob had gone to Anna's
  // address, and so on through the list.
  EXPECT_EQ(moved, std::set<std::string>{"Marie@x.example m@new.example"});
}

/// He has signed off and on again.
TEST_F(WhoIsWho, WhoIsEnteredAnewInADatabaseGetsNothingTwiceAndIsNamed) {
  TCustomers people = Customers();
  for (size_t i = 0; i < people.size(); ++i) people[i].Other = "0351 44222" + std::to_string(i); // telephones
  const TFetchedTable table = Table(Text(people));
  Open("Email\r\n");
  ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
  campaign.Reached.RazSent(List(), true);
  // A vector with one element, copied before the row is erased. Name, street and telephone stay
  // Marie's; number and address are replaced below, as if she had been entered anew.
  TCustomers anew{people[2]};
  people.erase(people.begin() + 2);
  anew[0].Number = "7001";
  anew[0].Address = "m@new.example";
  people.push_back(anew[0]);
  people.push_back({"7002", "", "hugo@x.example", "Hugo", "Kurz", "Platz 1"});
  for (int time = 0; time < 2; ++time) {
    ask.Asked.clear();
    recipients.Refresh({Table(Text(people))});
    std::vector<std::string> without;
    for (const TRow row : List().Rows())
      if (!IsSent(row)) without.emplace_back(row.GetField(Field("Email")));
    EXPECT_EQ(without, std::vector<std::string>{"hugo@x.example"});
    // In the first round a text has to name her new address. In the second the underscore matches
    // anything, as she may be left unmentioned by then.
    EXPECT_THAT(ask.Asked, time > 0 ? testing::Matcher<std::vector<std::string>>(testing::_)
                                    : Contains(HasSubstr("m@new.example")));
  }
  // Index 1 is Bob, who gets a number and an address that nobody has seen. As before, name, street
  // and telephone are left to tell who he is.
  people[1].Number = "7003"; // and before a planned send, when nobody is there to press a button
  people[1].Address = "second@new.example";
  ask.Asked.clear();
  // The result is handed back as text, and ask stays unused: a planned send would otherwise stop
  // at a question that nobody answers.
  EXPECT_THAT(recipients.RefreshAndSave({Table(Text(people))}), HasSubstr("second@new.example"));
  EXPECT_TRUE(ask.Asked.empty());
}

/// Father and son: nobody can tell which of them is which, but both have it.
TEST_F(WhoIsWho, NamesakesWhoMoveTogetherGetNothingTwice) {
  Open("Email\r\n");
  const TFetchedTable table = Table("id\tname\tEmail\n1\tLuc Blanc\tluc@x.example\n2\tKarl Brandt\tkarl@x.example\n"
                                    "3\tKarl Brandt\tson@x.example\n");
  ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 3);
  campaign.Reached.RazSent(List(), true);
  for (int time = 0; time < 2; ++time) {
    // The table has no ids, and both men called Karl Brandt have new addresses. Either way of
    // matching them gives two people who have the message, so the marks can be carried over
    // without knowing who is who.
    recipients.Refresh({Table("name\tEmail\nLuc Blanc\tluc@x.example\nKarl Brandt\tk@new.example\n"
                              "Karl Brandt\tbrandt@new.example\n")});
    EXPECT_EQ(campaign.SentCount(), 3);
    // Unlike the marks, the numbers 2 and 3 would differ between the two, so they are left empty
    // rather than assigned by chance. Luc has a name of his own and keeps 1.
    EXPECT_THAT(Values("id"), testing::ElementsAre("1", "", ""));
  }
}

/// Exports differ from month to month, and spreadsheets change what they open.
TEST_F(WhoIsWho, ACustomerNumberIsKnownHoweverItIsWritten) {
  // Each case gives a header and a pattern for the rows, before and now. The number, the leading
  // zeros, the decimals or the spelling of the name change, while it is still the same ten people,
  // of whom one has another address.
  const struct {
    const char *what, *header, *row, *headerNow, *rowNow; // "$" is the number, "@" the address, "&" a letter
    int asked = 0;
  } cases[] = {
      {"another header", "Kundennr;Email;PLZ", "00$;@;01067", "Customer no.;Email;PLZ", "00$;@;01067"},
      {"a sign for the word", "Email;Nº cliente;C.P.", "@;$;01067", "Email;Código de cliente;C.P.", "@;$;01067"},
      {"nothing that names a number", "Email;C.P.;Cliente", "@;01067;$", "C.P.;Email;N.º de socio", "01067;@;$"},
      {"zeros lost", "Kundennr;Email;PLZ", "00$;@;01067", "Kundennr;Email;PLZ", "$;@;1067"},
      {"decimals", "Email;N° client;CP", "@;00$;01067", "Email;N° client;CP", "@;$.0;1067.0"},
      {"the whole name in one column", "Kundennr;Email;Vorname;Name", "$;@;Anna;Stein&", "Kundennr;Email;Kunde",
       "$;@;STEIN&, Anna"},
      {"the whole name in two columns", "Kundennr;Email;Kunde", "$;@;Anna Stein&", "Kundennr;Email;Vorname;Name",
       "$;@;ANNA;STEIN&"},
      {"points, and nothing that tells people apart", "Kundennr;Email;Punkte", "$;@;10", "Kundennr;Email;Punkte",
       "$;@;20", 1},
  };
  for (const auto &[what, header, row, headerNow, rowNow, asked] : cases) {
    SCOPED_TRACE(what);
    // Writes ten rows with the numbers 107, 118, 129 up to 206. The fourth, number 140, gets the
    // address passed as third. The address is put in last, so that nothing in it is taken for a
    // sign of the pattern.
    const auto list = [&](const char *captions, std::string_view person, const std::string &third) {
      std::string text = captions;
      for (int i = 0; i < 10; ++i)
        text += "\n" + Replace(Replace(Replace(person, "$", std::to_string(107 + i * 11)), "&",
                                       std::string(1, static_cast<char>('a' + i))),
                               "@", i == 3 ? third : "p" + std::to_string(i) + "@x.example");
      return text + "\n";
    };
    Open("Email\r\n");
    ASSERT_EQ(recipients.SrcSelectText(File("may.csv", list(header, row, "old@x.example"))), 10);
    campaign.Reached.RazSent(List(), true);
    // Counts the extra questions for the coming import. It is 1 just for the case with points,
    // where 10 became 20 and nothing but the number is left to tell who somebody is.
    int questions = asked;
    for (const char *address : {"new@x.example", "latest@x.example"}) {
      ask.Asked.clear();
      for (int question = 0; question <= questions; ++question) ask.Answer(Modal::Yes); // who has the campaign keeps it
      ASSERT_EQ(recipients.SrcSelectText(File("june.csv", list(headerNow, rowNow, address))), 10);
      EXPECT_EQ(campaign.SentCount(), 10);
      const auto isNamed = [&](const std::string &text) { return text.find(address) != text.npos; };
      // The address is named once in each import, and once more where its person is asked about:
      // two texts for the first import of the case with points, else one.
      EXPECT_EQ(std::ranges::count_if(ask.Asked, isNamed), questions + 1) << "and among those who have it";
      questions = 0; // the points are the same since
    }
  }
}

/// She has said no at her former address, and her row went with the next month's blocked ones.
TEST_F(WhoIsWho, WhoWasDeletedHereIsKnownWhenSheComesBackWithAnotherAddress) {
  // A vector instead of a set, so that a second report of the same person would make the test
  // fail.
  std::vector<std::string> moved;
  QObject::connect(&recipients, &TRecipients::PeopleMoved, [&](const std::vector<TMovedPerson> &people) {
    for (const auto &[former, address] : people) moved.push_back(former + " " + address);
  });
  TCustomers people = Customers();
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.txt", Text(people))), 10);
  // Read while the row is still there. After the row has gone, the key is what stands for her in
  // place of the former address, so it is what the signal reports.
  const std::string key(List().Get(2).GetField(Field("MD5")));
  List().Get(2).SetFlag(RowFlag::ToDelete, true);
  List().Rows().PackToDelete();
  people.erase(people.begin() + 5);
  // Saves and opens again, so that what is known of the deleted Marie has to come from the files
  // and not from memory.
  ASSERT_TRUE(campaign.Save(folder, ask));
  Open(ReadFile(listFile));
  people[2] = {people[2].Number, "", "m@new.example", "Marie", "Berg", "Gasse 9"};
  ASSERT_EQ(recipients.SrcSelectText(File("june.txt", Text(people))), 9);
  EXPECT_EQ(moved, std::vector{key + " m@new.example"});
}

/// He was missing for one refresh, or moves while a new colleague gets his address.
TEST_F(WhoIsWho, WhoseFormerAddressIsAnothersHasTheMessage) {
  // Two orders of events with one outcome: either a refresh sees the list without Marie first, or
  // her departure, her return and Olga's arrival come at once.
  for (const bool wasMissing : {true, false}) {
    TCustomers people = Customers();
    Open("Email\r\n");
    const TFetchedTable table = Table(Text(people));
    ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
    campaign.Reached.RazSent(List(), true);
    ask.Asked.clear();
    people.push_back({"1999", "", "marie@x.example", "Olga", "Kurz", "Platz 1"});
    // Takes Marie out and keeps her: Dan is copied over her row, and the erase below removes his
    // second copy. The order of the others stays the same.
    const TCustomer marie = std::exchange(people[2], people[3]);
    people.erase(people.begin() + 3);
    if (wasMissing) recipients.Refresh({Table(Text(people))});
    // Only two letters of the address are swapped, which would look like the correction of a
    // mistyped one. But her former address is in use by Olga, so it can't have been a slip, and
    // nothing may be proposed as corrected.
    people.push_back({marie.Number, "", "marei@x.example", marie.First, marie.Last, marie.Street}); // like a slip
    recipients.Refresh({Table(Text(people))});
    EXPECT_EQ(campaign.SentCount(), List().GetCount()) << wasMissing << testing::PrintToString(ask.Asked);
    EXPECT_THAT(ask.Asked, Not(Contains(HasSubstr("corrected"))));
  }
}

/// His row went as a copy of hers, and the message named her.
TEST_F(WhoIsWho, WhoWasDeletedAsACopyGetsTheMessageAtAnAddressOfHisOwn) {
  const auto table = [](const std::string &bernd, const std::string &carla) {
    return Table("Email\tfirst_name\tlast_name\n" + bernd + "\tBernd\tVogel\n" + carla +
                 "\tCarla\tVogel\nluc@x.example\tLuc\tBlanc\n");
  };
  // Bernd's and Carla's new addresses, and the mark expected for Bernd. Carla's is "1" in each
  // case, as the message was sent in her name.
  const struct {
    const char *bernd, *carla, *sent;
  } cases[] = {{"bernd@x.example", "us@x.example", ""},
               {"bernd@x.example", "carla@x.example", ""},
               {"we@x.example", "we@x.example", "1"}}; // they share that one, too
  for (const auto &[bernd, carla, sent] : cases) {
    SCOPED_TRACE(carla);
    const TFetchedTable before = table("us@x.example", "us@x.example");
    Open("Email\r\n");
    ASSERT_EQ(recipients.ReplaceWith({.List = before.People, .Refresh = before.Infos}), 3);
    // Bernd goes before the marks are set, so the message went to the shared address while only
    // Carla's row stood there. Hence he doesn't have it once he gets an address of his own.
    List().Get(0).SetFlag(RowFlag::ToDelete, true);
    List().Rows().PackToDelete();
    campaign.Reached.RazSent(List(), true);
    for (int time = 0; time < 2; ++time) {
      recipients.Refresh({table(bernd, carla)});
      EXPECT_THAT(Values("Email"), testing::ElementsAre(bernd, carla, "luc@x.example"));
      EXPECT_THAT(Values("Envoyé"), testing::ElementsAre(sent, "1", "1"));
    }
    // The first character of an empty text is zero, so !*sent is true in the first two cases.
    // Where both went to one address together, Bernd isn't counted as a successor.
    EXPECT_EQ(campaign.Reached.IsSuccessor(KeyOfAddress("us@x.example", List()), List().Get(0)), !*sent);
  }
}

/// The message was for her. She moves first.
TEST_F(WhoIsWho, WhoWasDeletedAsACopyGetsTheMessageAlsoWhenHeMovesLater) {
  const auto table = [](const std::string &luis, const std::string &marta) {
    return Table("member_no\tEmail\tfirst_name\tlast_name\n102\t" + luis + "\tLuis\tGil\n103\t" + marta +
                 "\tMarta\tRuiz\n104\teva@x.example\tEva\tKern\n");
  };
  // The second round is the counterpart: with isDeleted false the flag isn't set, PackToDelete
  // leaves Luis in the list, and he has the message by his own row.
  for (const bool isDeleted : {true, false}) {
    SCOPED_TRACE(isDeleted);
    const TFetchedTable before = table("family@x.example", "family@x.example");
    Open("Email\r\n");
    ASSERT_EQ(recipients.ReplaceWith({.List = before.People, .Refresh = before.Infos}), 3);
    List().Get(0).SetFlag(RowFlag::ToDelete, isDeleted);
    List().Rows().PackToDelete();
    campaign.Reached.RazSent(List(), true);
    // Marta has gone and Luis is still at the shared address. He is marked for now because the
    // address has been written to, whether or not his row was there at the time.
    recipients.Refresh({table("family@x.example", "marta@x.example")});
    EXPECT_THAT(Values("Envoyé"), testing::ElementsAre("1", "1", "1")) << "nothing goes to an address twice";
    for (int time = 0; time < 2; ++time) {
      // With an address of his own, Luis is judged by whether his row was there when the message
      // went. The interim mark must not have wiped out that he was deleted.
      recipients.Refresh({table("luis@x.example", "marta@x.example")});
      EXPECT_THAT(Values("Email"), testing::ElementsAre("luis@x.example", "marta@x.example", "eva@x.example"));
      EXPECT_THAT(Values("Envoyé"), testing::ElementsAre(isDeleted ? "" : "1", "1", "1"));
    }
  }
}

/// The next month's list has no numbers. Somebody may have the same name, so that a person says who is who.
TEST_F(WhoIsWho, WithoutNumbersSomebodyIsKnownByAllElse) {
  const std::string header = "Email;Anrede;Vorname;Name;PLZ;Punkte\n", others = "a@x.example;Frau;Anna;Alt;10115;$\n"
                                                                                "b@x.example;Herr;Bob;Bach;20095;$\n"
                                                                                "c@x.example;Frau;Cleo;Cramm;50667;$\n";
  const std::string birgit = "birgit@x.example;Frau;Birgit;Hoffmann;80331;$\n",
                    moved = Replace(birgit, "birgit@x", "birgit@new");
  // Each case says how one person looks before and now, and whether somebody has to be asked. The
  // dollar sign stands for the points, 10 before and 20 now, so that these never agree.
  const struct {
    const char *what;
    std::string before, now;
    std::vector<std::string> asked; // new addresses
  } cases[] = {
      {"another address", birgit, moved, {"birgit@new.example"}},
      {"a successor at the former one",
       birgit,
       moved + "birgit@x.example;Herr;Gustav;Neumann;99084;$\n",
       {"birgit@new.example"}},
      {"a namesake beside her", birgit, birgit + moved, {}},
      {"another town", birgit, Replace(moved, "80331", "01067"), {}},
      {"nothing but the name",
       Replace(birgit, "Frau;Birgit;Hoffmann;80331", ";;Hoffmann;"),
       Replace(moved, "Frau;Birgit;Hoffmann;80331", ";;Hoffmann;"),
       {}},
      {"what many have in common",
       Replace(birgit, "Birgit", ""),
       Replace(moved, "Birgit", "") + Replace(moved, "birgit@new.example;Frau;Birgit", "d@x.example;Frau;") +
           Replace(moved, "birgit@new.example;Frau;Birgit", "e@x.example;Frau;"),
       {}},
  };
  std::set<std::string> told;
  // Both signals have the same form and go into one set, as the test needs to know that a pair was
  // reported, not by which of them.
  for (const auto signal : {&TRecipients::PeopleMoved, &TRecipients::PeopleAlike})
    QObject::connect(&recipients, signal, [&](const std::vector<TMovedPerson> &people) {
      for (const auto &[former, address] : people) told.insert(former + " " + address);
    });
  for (const auto &[what, before, now, asked] : cases)
    for (const bool isSame : {true, false}) {
      SCOPED_TRACE(std::string(what) + (isSame ? ", the same" : ", somebody else"));
      Open("Email\r\n");
      ASSERT_GT(recipients.SrcSelectText(File("may.csv", header + Replace(others + before, "$", "10"))), 0);
      campaign.Reached.RazSent(List(), true);
      told.clear();
      // Written once and imported in both months, so the second import sees exactly the same rows.
      const std::string june = File("june.csv", header + Replace(others + now, "$", "20"));
      for (int month = 0; month < 2; ++month) {
        ask.Asked.clear();
        ask.Answer(Modal::Yes); // who has the campaign keeps it
        // The additional answer is for the first month. The decision is remembered, so laying one
        // ready again would leave it to some later question.
        if (!asked.empty() && month == 0) ask.Answer(isSame ? Modal::Yes : Modal::No);
        ASSERT_GT(recipients.SrcSelectText(june), 0);
        const auto names = HasSubstr("birgit@new.example (birgit@x.example)");
        EXPECT_THAT(ask.Asked, month == 0 && !asked.empty()
                                   ? testing::Matcher<std::vector<std::string>>(Contains(names))
                                   : Not(Contains(names)));
        std::vector<std::string> without;
        for (const TRow row : List().Rows())
          if (!IsSent(row)) without.emplace_back(row.GetField(Field("Email")));
        // The new address goes without the message just where she was recognised and the answer
        // was Yes. In the other cases it has to be written to.
        EXPECT_EQ(std::ranges::count(without, "birgit@new.example"), isSame && !asked.empty() ? 0 : 1);
      }
      EXPECT_EQ(told.contains("birgit@x.example birgit@new.example"), !asked.empty()); // who has said no is asked about
    }
}

/// Address, town and perhaps telephone change at once; who is new has the name of nobody who has gone.
TEST_F(WhoIsWho, WhoMovesHomeIsAskedAbout) {
  // Three people lose different details. Anna Roy keeps name, telephone and birthday; Marie Blanc
  // keeps name, postal code and birthday; Zoé keeps first name, birthday and a telephone that is
  // now written with +33.
  Open("Email\r\n");
  const std::string
      header = "Nom;Prénom;Courriel;Téléphone;Code postal;Naissance\n",
      others = "Gil;Jean;j@x.example;0601020304;75001;02/03/1970\nBlanc;Luc;l@x.example;0611;75001;01/01/1980\n";
  ASSERT_GT(recipients.SrcSelectText(File("may.csv", header + others +
                                                         "Roy;Anna;roy@x.example;0698765432;69001;04/05/1975\n"
                                                         "Petit;Zoé;petit@x.example;0644444444;59000;05/06/1992\n"
                                                         "Blanc;Marie;marie@x.example;0612345678;31000;06/07/1981\n")),
            0);
  campaign.Reached.RazSent(List(), true);
  for (int i = 0; i < 2; ++i) ask.Answer(Modal::Yes); // who has the campaign keeps it
  ASSERT_GT(
      recipients.SrcSelectText(File("june.csv", header + others +
                                                    "Roy;Anna;roy@new.example;0698765432;13001;04/05/1975\n"
                                                    "Blanc;Marie;marie@new.example;0655555555;31000;06/07/1981\n"
                                                    "Leroux;Zoé;leroux@new.example;+33 6 44 44 44 44;35000;05/06/1992\n"
                                                    "Roy;Paul;paul@new.example;0677777777;69002;08/09/1990\n")),
      0);
  // One text names all three, each new address followed by the former one in brackets.
  EXPECT_THAT(ask.Asked, Contains(testing::AllOf(HasSubstr("roy@new.example (roy@x.example)"),
                                                 HasSubstr("leroux@new.example (petit@x.example)"), // she has married
                                                 HasSubstr("marie@new.example (marie@x.example)"))));
  // Paul shares just the surname with Anna Roy. The opening bracket matters: his address may be
  // named, but not beside somebody's former one.
  EXPECT_THAT(ask.Asked, Not(Contains(HasSubstr("paul@new.example ("))));
}

TEST_F(WhoIsWho, WhoIsCalledByAShortNameIsAskedAboutAndNoRelative) {
  const std::string header = "Vorname;Nachname;E-Mail;Geburtsdatum;Telefon;Ort\n";
  const auto others = [](const std::string &eva) {
    return "Eva;Berg;" + eva + ";03.05.1951;034512345;Halle\nUlf;Zorn;ulf@x.example;01.02.1950;;Halle\n";
  };
  const struct {
    const char *what;
    std::string before, now;
    // The second flag is for lists that are added and takes the value of the first if a case
    // doesn't give it. Only the telephone differs: it suffices when Sepp's row is gone, but not
    // while it stands beside Josef's.
    bool isAsked, isAskedBeside = isAsked;
  } cases[] = {
      {"a birthday", "Käthe;Minden;k@x.example;02.05.1950;;Halle\n", "Katharina;Minden;new@x.example;2.5.50;;Gera\n",
       true},
      {"a telephone", "Sepp;Passau;s@x.example;;034599999;Halle\n", "Josef;Passau;new@x.example;;034599999;Halle\n",
       true, false},
      {"somebody else's birthday", "Sepp;Passau;s@x.example;02.05.1950;034599999;Halle\n",
       "Josef;Passau;new@x.example;07.09.1980;034599999;Halle\n", false},
      {"a namesake of another age", "Lars;Fuchs;l@x.example;09.10.1955;;Gera\n",
       "Lars;Fuchs;new@x.example;01.01.1985;;Gera\n", false},
  };
  for (const auto &[what, before, now, isAsked, isAskedBeside] : cases)
    for (const bool isAdded : {false, true}) {
      SCOPED_TRACE(std::string(what) + (isAdded ? ", added" : ", replaced"));
      Open("Email\r\n");
      ASSERT_EQ(recipients.SrcSelectText(File("may.csv", header + others("eva@x.example") + before)), 3);
      campaign.Reached.RazSent(List(), true);
      ask.Asked.clear();
      // The bool serves as a start value: one answer if the list is added, two if it replaces the
      // former one.
      for (int question = isAdded; question < 2; ++question) ask.Answer(Modal::Yes); // who has the campaign keeps it
      if (isAdded) recipients.Complete(RecipientsTextImport(header + now, "june.csv"));
      else recipients.SrcSelectText(File("june.csv", header + others("eva@x.example") + now));
      const auto names = Contains(HasSubstr("new@x.example ("));
      if (isAdded ? isAskedBeside : isAsked) EXPECT_THAT(ask.Asked, names);
      else EXPECT_THAT(ask.Asked, Not(names));
    }

  // He has left, and she has another address. Both stood there before.
  Open("Email\r\n");
  // Has surname, birthday, telephone and town in common with Eva. When one row of the two is left,
  // the first name has to say whose it is.
  const std::string adam = "Adam;Berg;adam@x.example;03.05.1951;034512345;Halle\n"; // her twin
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", header + others("eva@x.example") + adam)), 3);
  campaign.Reached.RazSent(List(), true);
  ask.Asked.clear();
  for (int question = 0; question < 2; ++question) ask.Answer(Modal::Yes);
  ASSERT_EQ(recipients.SrcSelectText(File("june.csv", header + others("berg@x.example"))), 2);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("berg@x.example (eva@x.example)")));
  EXPECT_THAT(ask.Asked, Not(Contains(HasSubstr("adam@x.example"))));
}

/// A club has many of one name, and a form on the web tells no more of them than where they live.
TEST_F(WhoIsWho, OfManyNamesakesThePostalCodeTellsWhoHasTheMessage) {
  std::string members = "Mitglieds-Nr;Vorname;Nachname;Email;PLZ\n";
  // Every 400th member is Eva Weber, so six of them bear that name: 0, 400, 800, 1200, 1600 and
  // 2000. The others have their number added to the surname.
  constexpr int count = 2400; // nobody is known by the name alone
  for (int i = 0; i < count; ++i) {
    const std::string number = std::to_string(i), name = i % 400 == 0 ? "Eva;Weber" : "Eva;Weber" + number;
    members += number + ";" + name + ";m" + number + "@x.example;" + std::to_string(10000 + i % 100) + "\n";
  }
  Open("Email\r\n");
  // All six have the postal code 10000, as their numbers divide by 100. This gives member 1200 the
  // code 20000, so that one namesake stands out. The line breaks on both sides keep the pattern to
  // that whole row.
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", Replace(members, "\n1200;Eva;Weber;m1200@x.example;10000\n",
                                                             "\n1200;Eva;Weber;m1200@x.example;20000\n"))),
            count);
  campaign.Reached.RazSent(List(), true);
  ask.Answer(Modal::Yes); // not again
  // Three new rows of the same name. The first has member 1200's postal code, the second one that
  // none of the six has, and the third the right code but a number of its own.
  recipients.Complete(RecipientsTextImport("Mitglieds-Nr;Vorname;Nachname;Email;PLZ\n;Eva;Weber;eva@web.example;20000\n"
                                           ";Eva;Weber;other@web.example;30000\n"
                                           "9000;Eva;Weber;third@web.example;20000\n",
                                           "web.csv"));
  EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr("eva@web.example (m1200@x.example)"), Not(HasSubstr("other@")),
                                        Not(HasSubstr("third@"))))); // has another number
  // One more than the members: the first new row has got its mark by the answer, and the other two
  // have none.
  EXPECT_EQ(campaign.SentCount(), count + 1);
}

/// Only one of them is the same: the other is the son of who has left.
TEST_F(WhoIsWho, OfSeveralEachIsAnsweredFor) {
  const std::string header = "Email;Name;Ort\n";
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(
                File("may.csv", header + "hans@x.example;Hans Berg;Ulm\nida@x.example;Ida Stein;Kiel\n")),
            2);
  campaign.Reached.RazSent(List(), true);
  // Neither Yes nor No for everybody, but a choice for each person. The ticks for it are laid
  // ready in the order of the rows.
  ask.Answer(Modal::Abort); // the third button
  // A tick means that the new address is to be written to. The first is ticked, so the son goes
  // without a mark, and the unticked Ida keeps hers at the new address.
  ask.AnswerTicks(std::vector{true, false});
  recipients.Complete(
      RecipientsTextImport(header + "son@new.example;Hans Berg;Ulm\nstein@new.example;Ida Stein;Kiel\n", "june.csv"));
  ASSERT_EQ(ask.Ticks.rows.size(), 2U);
  // A row of the dialog shows the new address as its name and the former one as its text.
  EXPECT_EQ(ask.Ticks.rows[0].name + " " + ask.Ticks.rows[0].text, "son@new.example hans@x.example");
  EXPECT_THAT(Values("Envoyé"), testing::ElementsAre("1", "1", "", "1"));
}

// Elena keeps first name and telephone, which is written with spaces before and without them now.
// Marta has the same telephone and even both former surnames, but another first name.
TEST_F(WhoIsWho, WhoMarriesIsKnownAlsoByAWholeNameInOneColumn) {
  Open("Email\r\n");
  const std::string header = "Nombre;Correo;Teléfono\n", other = "Luis Gil Pons;l@x.example;600555666\n";
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", header + other + "Elena Prats Vila;e@x.example;603 111 000\n")),
            2);
  campaign.Reached.RazSent(List(), true);
  for (int i = 0; i < 2; ++i) ask.Answer(Modal::Yes); // who has the campaign keeps it
  ASSERT_EQ(recipients.SrcSelectText(File("june.csv", header + other +
                                                          "Elena de Gómez;elena@x.example;603111000\n"
                                                          "Marta Prats Vila;marta@x.example;603111000\n")),
            3);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("elena@x.example (e@x.example)")));
  EXPECT_THAT(ask.Asked, Not(Contains(HasSubstr("marta@x.example (")))) << "her sister";
}

TEST_F(WhoIsWho, WhoIsPastedWithAnotherAddressIsAskedAboutToo) {
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", "Email;Vorname;Name;Telefon\no@x.example;Otto;Kurz;0612345605\n")),
            1);
  campaign.Reached.RazSent(List(), true);
  // Pastes one line whose four cells go to the first four columns of the list. What it returns is
  // passed to IsSent, so the mark is seen right after pasting.
  const auto paste = [this](const char *line) { return recipients.InsertLines(-1, {line, {0, 1, 2, 3}}); };
  // The telephone differs from Otto's in the last digit, and the name is another. No answer is
  // laid ready, as nothing may be concluded from that.
  EXPECT_FALSE(IsSent(paste("new@x.example\tEva\tKern\t0612345606")));
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(IsSent(paste("otto@x.example\tOtto\tKurz\t0612345605")));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("otto@x.example (o@x.example)"));
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(IsSent(paste("kurz@new.example\tOtto\tKurz\t0699999999"))) << "with the name alone";
}

/// A new customer has the address of a former one, for now.
TEST_F(WhoIsWho, OnlyWhoWasAskedAboutGetsTheMessageAgain) {
  const TCustomers before = Customers();
  // The first six of ten. Anna and Bob keep their addresses in capital letters, the other four get
  // another domain, and Zoe is added as somebody new.
  TCustomers now(before.begin(), before.begin() + 6);
  for (size_t i = 0; i < now.size(); ++i)
    now[i].Address = i < 2 ? UpperText(now[i].Address) : Replace(now[i].Address, "x.example", "new.example");
  now.push_back({"999", "", "zoe@x.example", "Zoe", "Neu", "Hof 1"});
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.txt", Text(before))), 10);
  campaign.Reached.RazSent(List(), true);
  // The first import finds six people who have the message, and Zoe isn't one of them. The second
  // finds eight: ten less Anna and Bob, whose addresses stand in both lists and lost their marks
  // with the first No.
  for (const auto &[people, count] : {std::pair(now, 6), {before, 8}}) {
    ask.Asked.clear();
    ask.Answer(Modal::No);
    ask.Answer(Modal::Ok);
    EXPECT_EQ(recipients.SrcSelectText(File("june.txt", Text(people))), std::ssize(people));
    EXPECT_EQ(ask.Asked.front(), LocFormat("qsKeepReached", count));
    EXPECT_THAT(Values("Envoyé"), testing::Each(""));
  }
  // Two steps back, one for each import. The marks have to return with the list, and the record
  // must hold the ten addresses as before.
  recipients.Undo();
  recipients.Undo();
  EXPECT_THAT(Values("Envoyé"), testing::Each("1")) << "it was the wrong list";
  EXPECT_EQ(campaign.Reached.Count(), 10);
}

/// The list of last month comes by mistake, when some have other addresses by now.
TEST_F(WhoIsWho, WhoWouldGetTheMessageAgainWithTheWrongListHasItWithoutThatList) {
  const TCustomers before = Customers();
  TCustomers now = before;
  // Dan, Eve and Finn have new addresses in the present list. The one of last month brings their
  // former ones back.
  for (size_t i = 3; i < 6; ++i) now[i].Address = Replace(now[i].Address, "x.example", "new.example");
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.txt", Text(before))), 10);
  campaign.Reached.RazSent(List(), true);
  // Hans is corrected by hand. Both files know him by his former address, so he has to be
  // recognised there through what was typed here.
  recipients.SetCell(List().Get(7), Field("Email"), "hans@other.example");
  recipients.TakeMoved(); // as each save does
  for (int i = 0; i < 2; ++i) ask.Answer(Modal::Yes);
  ASSERT_EQ(recipients.SrcSelectText(File("june.txt", Text(now))), 10);
  EXPECT_THAT(Values("Envoyé"), testing::Each("1"));
  ask.Asked.clear();
  ask.Answer(Modal::No);
  // The list of last month again, answered with No: all ten are to get the message once more, and
  // their marks go.
  ASSERT_EQ(recipients.SrcSelectText(File("may.txt", Text(before))), 10);
  EXPECT_EQ(ask.Asked.front(), LocFormat("qsKeepReached", 10));
  EXPECT_THAT(Values("Envoyé"), testing::Each(""));
  // Each step is a pointer to a method with the mark that has to stand in every row afterwards.
  // Undo and Redo have to switch between the two states without wearing them out.
  for (const auto &[way, sent] :
       {std::pair(&TRecipients::Undo, "1"), {&TRecipients::Redo, ""}, {&TRecipients::Undo, "1"}}) {
    (recipients.*way)();
    EXPECT_THAT(Values("Envoyé"), testing::Each(sent));
  }
  // After the last Undo the list holds the present addresses, but the record must still know the
  // former ones, too. Otherwise somebody would get the message again at an address that was
  // written to.
  for (const TCustomer &who : before)
    EXPECT_TRUE(campaign.Reached.Has(KeyOfAddress(who.Address, List()))) << who.Address;
}

TEST_F(WhoIsWho, WhomTheNewListCallsReachedStaysSoBesideSomebodyWhoseAddressIsAnothersNow) {
  TCustomers now = Customers();
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.txt", Text(now))), 10);
  campaign.Reached.RazSent(List(), true);
  now[2].Address = "m@new.example";
  now.push_back({"11107", "", "marie@x.example", "Hugo", "Paz", "Hof 1"});
  now.push_back({"11207", "", "zoe@x.example", "Zoe", "Neu", "Hof 2"});
  // Gives each line an empty last cell. The next step turns the first such place, the one in the
  // header, into the caption Envoyé.
  std::string text = Replace(Text(now), "\n", "\t\n");
  text.replace(text.find("\t\n"), 1, "\tEnvoyé");
  // Puts a 1 just before the final line break, into the last cell of Zoe's row. So the list itself
  // says that she has been reached.
  text.insert(text.size() - 1, "1");
  ask.Answer(Modal::No);  // Zoe has it
  ask.Answer(Modal::Yes); // so have the others
  ask.Answer(Modal::Yes); // and Marie
  ASSERT_EQ(recipients.SrcSelectText(File("june.txt", text)), 12);
  // Eleven of the twelve rows: the ten known people, and Hugo, who stands at Marie's former
  // address. Zoe isn't among them, as her mark comes from the list.
  EXPECT_THAT(ask.Asked, Contains(LocFormat("qsKeepReached", 11)));
  EXPECT_EQ(Values("Envoyé").back(), "1");
}

TEST_F(WhoIsWho, ASuccessorHasNeitherTheMessageNorTheNotesOfWhoWasThereBefore) {
  const std::string header = "Email\tid\tfirst_name\tlast_name", eva = "c@x.example\t3\tEva\tKern\n";
  const TFetchedTable before = Table(header + "\na@x.example\t1\tRosa\tMora\nb@x.example\t2\tLuc\tBlanc\n" + eva);
  Open("Email\r\n");
  TDataList typed;
  // The list has a column of notes that the mapping doesn't know, as it comes from the table
  // without them. A refresh therefore has nothing to put there, and what was typed has to follow
  // the person.
  typed.LoadFromText(header + "\tnotes\na@x.example\t1\tRosa\tMora\towes 5\nb@x.example\t2\tLuc\tBlanc\towes 6\n" +
                     eva);
  ASSERT_EQ(recipients.ReplaceWith({.List = typed, .Refresh = before.Infos}), 3);
  campaign.Reached.RazSent(List(), true);
  recipients.Refresh({Table(header + "\na@x.example\t20\tHugo\tPaz\nb@x.example\t2\tLuc\tBlanc\n" + eva)});
  // Gives the notes of the person with that number, and a plus if the row is marked. An empty
  // result is a row with neither, whereas "nobody" says that no row has the number.
  const auto has = [this](std::string_view id) {
    for (const TRow row : List().Rows())
      if (row.GetField(Field("id")) == id) return std::string(row.GetField(Field("notes"))) + (IsSent(row) ? "+" : "");
    return std::string("nobody");
  };
  EXPECT_THAT(ask.Asked.back(), HasSubstr("somebody else's"));
  // Hugo stands at the address of Rosa, who had "owes 5". He is marked because the address was
  // written to, but her note mustn't pass to him.
  EXPECT_EQ(has("20"), "+");
  EXPECT_EQ(has("2"), "owes 6+");
  ASSERT_TRUE(campaign.Save(folder, ask));
  // Reads the record back from the saved file, so that it has to be written down there that the
  // message went to Rosa and not to Hugo.
  campaign.Reached.ReadText(ReadFile(folder + CampaignFile::Reached)); // he is corrected another day
  recipients.Refresh({Table(header + "\nhugo@x.example\t20\tHugo\tPaz\nluc@x.example\t2\tLuc\tBlanc\n" + eva)});
  // With an address of his own Hugo loses the mark, as it belonged to the former one. Luc moves at
  // the same time and keeps mark and note, because number and name are his.
  EXPECT_EQ(has("20"), "") << "nothing has ever gone to him";
  EXPECT_EQ(has("2"), "owes 6+");
}

TEST_F(WhoIsWho, WhoHasTakenOverAnAddressIsNamedAlsoBesideHisPredecessor) {
  // The name is given once in two columns and once in a single one called Contact. The separator
  // in the rows has to follow the header, else the cells wouldn't fit the captions.
  for (const char *header : {"Email;Prénom;Nom", "Email;Contact"}) { // nobody can list what that column may be called
    Open("Email\r\n");
    const auto list = [&](const std::string &first, const std::string &last) {
      const std::string between = std::string(header).ends_with("Contact") ? " " : ";";
      return std::string(header) + "\na@x.example;" + first + between + last + "\nb@x.example;Luc" + between +
             "Blanc\n";
    };
    ASSERT_EQ(recipients.SrcSelectText(File("may.csv", list("José", "García"))), 2);
    campaign.Reached.RazSent(List(), true);
    // Ana is at José's address, while Luc is unchanged. The text has to name the first address and
    // leave out the second.
    recipients.Complete(RecipientsTextImport(list("Ana", "Ruiz"), "june.csv"));
    EXPECT_THAT(ask.Asked.back(),
                testing::AllOf(HasSubstr("somebody else's"), HasSubstr("a@x.example"), Not(HasSubstr("b@x.example"))))
        << header;
  }
}

TEST_F(WhoIsWho, WhoHasTheMessageIsKnownByHisNameUnderWhateverHeading) {
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", "Email;Name;Telefon\nclara@x.example;Clara Conrad;0351 778899\n"
                                                     "b@x.example;Luc Blanc;0351 112233\n")),
            2);
  campaign.Reached.RazSent(List(), true);
  ask.Answer(Modal::Yes); // not again
  recipients.Complete(RecipientsTextImport(
      "Ansprechpartner;Telefon;Email\nClara Conrad;0351 778899;new@y.example\nLuc Blanc;0351 112233;luc@y.example\n",
      "june.csv"));
  // Has to stop the test if nothing was asked, since back() of an empty vector is undefined.
  ASSERT_THAT(ask.Asked, Not(testing::IsEmpty()));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("new@y.example"));
}

/// Else her next address would get the message again.
TEST_F(WhoIsWho, WhoMarriesIsNobodyElse) {
  Open("Email\r\n");
  ASSERT_EQ(
      recipients.SrcSelectText(File("may.csv", "Email;Name\nclara@x.example;Clara Conrad\nb@x.example;Luc Blanc\n")),
      2);
  campaign.Reached.RazSent(List(), true);
  // Address and first name stay, the surname changes. With the same first name she isn't taken for
  // somebody who has followed at that address.
  recipients.Complete(RecipientsTextImport("Email;Name\nclara@x.example;Clara Winter\n", "june.csv"));
  EXPECT_THAT(ask.Asked.back(), Not(HasSubstr("somebody else's")));
}

TEST_F(WhoIsWho, SomebodyIsKnownByTheWordsOfHisName) {
  // Begoña is the one to watch: in each version her address changes, and name, postal code and
  // town have to tell that it is she. The other two keep their addresses.
  const std::string before =
      "Nombre;Apellidos;Email;CP;Ciudad\nPilar;Muñoz;p@x.example;01067;León\n"
      "Jan;García Gil;j@x.example;01001;Vitoria\nBegoña;d'Ors Vila;old@x.example;08001;Sabadell\n";
  for (const std::string now :
       {"Nombre completo;Email;CP;Ciudad\nPilar Muñoz;p@x.example;01067;León\n"
        "Jan García Gil;j@x.example;01001;Vitoria\nBegoña d'Ors Vila;new@x.example;08001;Sabadell\n",
        "Cliente;Email;CP;Ciudad\nMuñoz, Pilar;p@x.example;01067;León\n"
        "García Gil, Jan;j@x.example;01001;Vitoria\nd'Ors Vila, Begoña;new@x.example;08001;Sabadell\n",
        "Contacto;Email;CP;Ciudad\nSra. Pilar Muñoz;p@x.example;01067;León\n"
        "Sr. Jan García Gil;j@x.example;01001;Vitoria\nDra. Begoña d'Ors Vila;new@x.example;08001;Sabadell\n",
        "Nombre;Apellidos;Email;CP;Ciudad\nPILAR;MUÑOZ;p@x.example;1067;LEON\n"
        "JAN;GARCIA GIL;j@x.example;1001;VITORIA\nBEGOÑA;D'ORS VILA;new@x.example;8001;SABADELL\n",
        "Nombre;Apellidos;Email;CP;Ciudad\nPilar;Muñoz;p@x.example;01067;León\n"
        "Jan;GarcíaGil;j@x.example;01001;Vitoria\nBegoña;Dorsvila;new@x.example;08001;Sabadell\n"})
    for (const bool isBack : {false, true}) {
      SCOPED_TRACE(now);
      Open("Email\r\n");
      ASSERT_EQ(recipients.SrcSelectText(File("may.csv", isBack ? now : before)), 3);
      campaign.Reached.RazSent(List(), true);
      for (int question = 0; question < 2; ++question) ask.Answer(Modal::Yes); // who has the campaign keeps it
      ASSERT_EQ(recipients.SrcSelectText(File("june.csv", isBack ? before : now)), 3);
      EXPECT_THAT(ask.Asked,
                  Contains(HasSubstr(isBack ? "old@x.example (new@x.example)" : "new@x.example (old@x.example)")));
      EXPECT_EQ(campaign.SentCount(), 3);
    }
}

/// At one address: whoever were taken for a successor would get the message again.
TEST(Namesakes, AreTheSameHoweverTheirNamesAreWritten) {
  // Needs no campaign and therefore no fixture: the functions compare two rows of a plain list.
  // The rows are in pairs, and each pair shares an address.
  TDataList list;
  list.LoadFromText("email\tfirst_name\tlast_name\n"
                    "a@x.example\tJörg\tMüller\na@x.example\tJoerg\tMueller\n"
                    "a@x.example\tMarie-Luise\tvan den Berg\na@x.example\tMarieluise\tVandenberg\n"
                    "a@x.example\tHans-Peter\tBaum\na@x.example\tH.-P.\tBaum\n"
                    "a@x.example\tAnton\tVega\na@x.example\tCarla\tVega\n");
  // The comparison comes after this, as the list was loaded from bare text. Captions and values
  // are what the functions then go by.
  NormaliseColumns(list, {});
  for (int row = 0; row < list.GetCount(); row += 2) {
    const TRow one = list.Get(row), other = list.Get(row + 1);
    EXPECT_FALSE(HaveOtherNames(one, other)) << row;
    // The pairs start at 0, 2, 4 and 6. The last, Anton and Carla Vega, is the only one with
    // different first names; "Hans-Peter" and "H.-P." count as the same. That all four share the
    // surname is why HaveOtherNames is false throughout.
    EXPECT_EQ(HaveOtherFirstNames(one, other), row == 6) << row;
    EXPECT_EQ(MayBeOthers(one, other), row == 6) << row;
  }
}

/// The shop has seen the message come back in its own mailbox, and the program hasn't.
TEST_F(WhoIsWho, WhoseMistypedAddressWasCorrectedIsProposedToBeWrittenTo) {
  // The former address, the present one, and whether the difference looks like a slip. If so, the
  // message has probably not arrived and the person is to be written to; if not, she has it and
  // must not get it twice.
  const struct {
    const char *what, *before, *now;
    bool isMistyped;
  } cases[] = {
      {"swapped letters", "cleint3@x.example", "client3@x.example", true},
      {"the domain", "client3@exmaple.example", "client3@example.example", true},
      {"its ending", "client3@x.fr", "client3@x.com", true},
      {"the accent of the company's name", "client3@xn--jardnsur-f2a.example", "client3@jardinsur.example", true},
      {"umlauts as they are written elsewhere", "eva@xn--mbel-gro-xya6t.example", "eva@moebel-gross.example", true},
      {"a letter too many and one too few", "clientt3@x.exmple", "client3@x.example", true},
      {"another address", "client3@x.example", "marie@home.example", false},
  };
  for (const auto &[what, former, address, isMistyped] : cases)
    for (const bool isNumbered : {true, false})
      for (const char *way : {"replaced", "added", "its own list"}) {
        SCOPED_TRACE(std::string(what) + (isNumbered ? ", with numbers, " : ", without, ") + way);
        // Ten people known either by a number or by a name such as "Steina", each in a town of
        // their own, from "Lyona" on. The fourth is the one whose address changes, in both lists
        // and for each way.
        const auto list = [&](const std::string &third) {
          std::string text = isNumbered ? "N° client;Email;Ville\n" : "Nom;Email;Ville\n";
          for (int i = 0; i < 10; ++i)
            text += (isNumbered ? std::to_string(107 + i * 11) : "Stein" + std::string(1, static_cast<char>('a' + i))) +
                    ";" + (i == 3 ? third : "p" + std::to_string(i) + "@x.example") + ";Lyon" +
                    std::string(1, static_cast<char>('a' + i)) + "\n";
          return text;
        };
        Open("Email\r\n");
        ASSERT_EQ(recipients.SrcSelectText(File("may.csv", list(former))), 10);
        campaign.Reached.RazSent(List(), true);
        ask.Asked.clear();
        const bool isOwn = way == std::string("its own list"), isAdded = way == std::string("added");
        if (!isAdded && !isOwn) ask.Answer(Modal::Yes); // who has the campaign keeps it
        // A slip is asked about in each way. For a real change a question comes up only where
        // neither a number nor the list's own rows tell who it is.
        if (isMistyped || (!isNumbered && !isOwn)) ask.Answer(Modal::Yes);
        if (isAdded) recipients.Complete(RecipientsTextImport(list(address), "june.csv"));
        else
          recipients.SrcSelectText(File("june.csv", isOwn ? Replace(List().Text(), former, address) : list(address)));
        std::vector<std::string> without;
        for (const TRow row : List().Rows())
          if (!IsSent(row)) without.emplace_back(row.GetField(Field("Email")));
        // After a correction the new address is the only one without a mark. After a real move
        // there is none.
        EXPECT_EQ(without, isMistyped ? std::vector<std::string>{address} : std::vector<std::string>());
        // The pair may be named once at most: not in two questions, and not at all where the
        // person is recognised without asking.
        EXPECT_EQ(std::ranges::count_if(ask.Asked,
                                        [&](const std::string &text) {
                                          return text.find(std::string(address) + " (" + former + ")") != text.npos;
                                        }),
                  isMistyped || (!isNumbered && !isOwn));
        const auto isNamed = AllOf(HasSubstr("a second time"), HasSubstr(address));
        // The text about a second time belongs to a real move, where the address would get the
        // message again. For a corrected address it would be misleading, since the first message
        // didn't arrive.
        EXPECT_THAT(ask.Asked,
                    isMistyped ? Matcher<std::vector<std::string>>(Not(Contains(isNamed))) : Contains(isNamed));
      }
}

TEST_F(WhoIsWho, WhoMovesKeepsTheMessageWhenANamesakeHasHerFormerAddress) {
  const std::string header = "Nº socio;Nombre;Apellidos;Correo\n",
                    others = "202;Biel;Pons;biel@x.example\n203;Pep;Font;pep@x.example\n204;Aina;Font;aina@x.example\n";
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", header + "201;Sara;Pons;sara@x.example\n" + others)), 4);
  campaign.Reached.RazSent(List(), true);
  ask.Asked.clear();
  for (int question = 0; question < 2; ++question) ask.Answer(Modal::Yes); // who has the campaign keeps it
  // Number 201 goes to a new address, and a new member 205 of the same name takes the former one.
  // The first is known by number and name, the second has an address that was written to, so all
  // five count as reached.
  ASSERT_EQ(recipients.SrcSelectText(
                File("june.csv", header + "201;Sara;Pons;new@x.example\n" + others + "205;Sara;Pons;sara@x.example\n")),
            5);
  EXPECT_EQ(campaign.SentCount(), 5) << testing::PrintToString(ask.Asked);
}

TEST_F(WhoIsWho, ANewNamesakeOfWhomANumberFindsElsewhereIsSomebodyElse) {
  const std::string header = "Kundennr;Vorname;Nachname;Email;Ort\n";
  std::string others;
  for (int i = 0; i < 10; ++i)
    others += std::to_string(1013 + i * 7) + ";Ina;Stein" + "abcdefghij"[i] + ";p" + std::to_string(i) +
              "@x.example;Ulm" + "abcdefghij"[i] + "\n";
  // Member 1008 changes his address, and 1131 comes in with the same name and town. The newcomer's
  // address differs from the former one by a single digit and so looks more like it than the true
  // new one does.
  const std::string before = header + "1008;John;Doe;john.doe@example.org;Leipzig\n" + others,
                    now = header + "1008;John;Doe;john@doe.example;Leipzig\n" + others +
                          "1131;John;Doe;john.doe2@example.org;Leipzig\n";
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", before)), 11);
  campaign.Reached.RazSent(List(), true);
  ask.Asked.clear();
  for (int question = 0; question < 2; ++question) ask.Answer(Modal::Yes); // who has the campaign keeps it
  ASSERT_EQ(recipients.SrcSelectText(File("june.csv", now)), 12);
  EXPECT_THAT(ask.Asked, Not(Contains(HasSubstr("john.doe2"))));
  // Eleven of twelve: 1008 has been found by his number, so his former row is taken, and the
  // namesake is left to be written to.
  EXPECT_EQ(campaign.SentCount(), 11);
}

/// All of its people have new addresses, and nobody mistyped them.
TEST_F(WhoIsWho, WhereACompanyRenamesItsDomainNobodyIsProposed) {
  // Three people at one domain and five at another, which is about to be renamed. A single change
  // of the ending would look like a slip, but not when five addresses change in the same way.
  std::string people = "Kundennr;Email;Name\n9000;z@y.example;Zorn\n9020;y@y.example;Yps\n9031;x@y.example;Xaver\n";
  for (int i = 0; i < 5; ++i)
    people += std::to_string(107 + i * 11) + ";p" + std::to_string(i) + "@firma.de;Stein" + "abcde"[i] + "\n";
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", people)), 8);
  campaign.Reached.RazSent(List(), true);
  for (int question = 0; question < 2; ++question) ask.Answer(Modal::Yes);
  ASSERT_EQ(recipients.SrcSelectText(File("june.csv", Replace(people, "firma.de", "firma.com"))), 8);
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("p4@firma.com (p4@firma.de)")));
  // All eight count as reached. Were the five held to be mistyped, they would be proposed for a
  // second message and lose their marks.
  EXPECT_EQ(campaign.SentCount(), 8);
}

/// Neither list has a column that is known to hold names.
TEST_F(WhoIsWho, SomebodyIsKnownByHisNameWhateverItsColumnIsCalled) {
  // José Sáez and Luis Gil occur twice, so the column isn't unique, as with real names. Sofía Sáez
  // at index 1 occurs once, and it is she who gets another address.
  const std::string names[] = {"Ángel Ibáñez", "Sofía Sáez", "José Sáez",   "Andrés García-Núñez",
                               "Pilar Muñoz",  "Jan García", "Begoña Vila", "José Sáez",
                               "Luis Gil",     "Luis Gil"};
  // The town alternates and the balance repeats after three rows, so neither tells people apart.
  // The balance also starts at 10 in one list and at 20 in the other, which leaves the name as the
  // thing that agrees.
  const auto list = [&](const std::string &header, const std::string &second, int balance) {
    std::string text = header + ";Correo-e;Localidad;Saldo\n";
    for (size_t i = 0; i < std::size(names); ++i)
      text += names[i] + ";" + (i == 1 ? second : "cli0" + std::to_string(i) + "@x.example") + ";" +
              (i % 2 ? "León" : "Vitoria") + ";" + std::to_string(balance + i % 3) + "\n";
    return text;
  };
  for (const std::string header : {"Nombre y apellidos", "Nom et prénom", "Full name", "Vor- und Nachname", "Contact"})
    for (const bool isAdded : {true, false}) {
      SCOPED_TRACE(header + (isAdded ? ", added" : ", replaced"));
      Open("Email\r\n");
      ASSERT_EQ(recipients.SrcSelectText(File("may.csv", list(header, "saez@x.example", 10))), 10);
      campaign.Reached.RazSent(List(), true);
      ask.Asked.clear();
      for (int question = isAdded; question < 2; ++question) ask.Answer(Modal::Yes); // who has the campaign keeps it
      const std::string june = list(header, "sofia@new.example", 20);
      if (isAdded) recipients.Complete(RecipientsTextImport(june, "june.csv"));
      else recipients.SrcSelectText(File("june.csv", june));
      EXPECT_THAT(ask.Asked, Contains(HasSubstr("sofia@new.example (saez@x.example)")));
      // Compared with the present count, since an added list leaves Sofía's former row beside the
      // new one, while a replaced one doesn't.
      EXPECT_EQ(campaign.SentCount(), List().GetCount());
    }
}

TEST_F(WhoIsWho, SomebodyWhoIsAddedMayBeInTheListAlready) {
  const std::string people = "Email;Vorname;Name\nbirgit@x.example;Birgit;Hoffmann\nbob@x.example;Bob;Bach\n";
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", people)), 2);
  campaign.Reached.RazSent(List(), true);
  ask.Answer(Modal::Yes);
  const std::string added = "Email;Vorname;Name\nbirgit@new.example;Birgit;Hoffmann\ncleo@x.example;Cleo;Cramm\n";
  ASSERT_EQ(recipients.Complete(RecipientsTextImport(added, "june.csv")), 2);
  // The rows are Birgit's former one, Bob, Birgit's new one and Cleo. The former row stays beside
  // the new one, and the mark passes to the latter by the answer.
  EXPECT_THAT(Values("Envoyé"), testing::ElementsAre("1", "1", "1", ""));

  TDataList others = List(); // for the next message
  // Works on a copy, so the campaign keeps both rows of Birgit. In the copy the former one goes,
  // or the next message would reach her at two addresses.
  DropFormerAddresses(others);
  std::vector<std::string> addresses;
  for (const TRow row : others.Rows()) addresses.emplace_back(row.GetField(Field("Email")));
  EXPECT_THAT(addresses, testing::ElementsAre("bob@x.example", "birgit@new.example", "cleo@x.example"));
}

/// The form on the web knows no numbers, and the database keeps the former addresses.
TEST_F(WhoIsWho, WhoseNewAddressWasAddedStaysThereWhenTheDatabaseIsAskedAgain) {
  const TFetchedTable table = Table(Text(Customers()));
  Open("Email\r\n");
  ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
  campaign.Reached.RazSent(List(), true);
  const std::string header = "first_name;last_name;street;Email\n";
  ask.Answer(Modal::Yes); // not again
  // Marie and Dan come from a form without numbers, with the same names and streets but other
  // addresses. That makes two more rows, as they are added to the list and don't replace it.
  recipients.Complete(RecipientsTextImport(
      header + "Marie;Stein3;Weg 3;marie@web.example\nDan;Stein4;Weg 4;dan@web.example\n", "web.csv"));
  const auto added =
      testing::IsSupersetOf({"Marie@x.example", "marie@web.example", "Dan@x.example", "dan@web.example"});
  const auto refresh = [&](const TCustomers &people) {
    // Twice, as the database still delivers the former addresses each time. The rows that were
    // added must neither vanish nor be doubled.
    for (int time = 0; time < 2; ++time) recipients.Refresh({Table(Text(people))});
  };
  refresh(Customers());
  EXPECT_THAT(Values("Email"), AllOf(testing::SizeIs(12), added));
  EXPECT_EQ(campaign.SentCount(), 12);

  TCustomers now = Customers();
  now[2].Address = "marie@web.example"; // has learnt it
  now.erase(now.begin() + 3);           // and forgotten Dan
  refresh(now);
  // The database delivers nine: the ten without Dan. Marie's two rows have become one, Dan's
  // former row goes with the database, and his added one stays, which makes ten.
  EXPECT_THAT(Values("Email"), AllOf(testing::SizeIs(10), Not(Contains("Dan@x.example")), Contains("dan@web.example")));
  EXPECT_EQ(campaign.SentCount(), 10);

  // The next message starts from a copy without marks and without former addresses. A refresh must
  // not bring these back or drop Dan, whom the database no longer knows.
  TCampaignDocument next = campaign.Copy(); // another message
  next.ForgetSending();
  DropFormerAddresses(next.Recipients);
  ForgetFormerKeys(next.Recipients, next.Renewed);
  // Hands the document over by moving it, so next has to be finished before and isn't used
  // afterwards.
  campaign.Open(std::move(next), false);
  refresh(now);
  EXPECT_THAT(Values("Email"), AllOf(testing::SizeIs(10), Contains("dan@web.example")));
}

TEST_F(WhoIsWho, WhoStaysAtASharedAddressIsWrittenToThere) {
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("may.csv", "Kundennr;Email;Vorname;Name\n1;us@x.example;Ann;Lee\n"
                                                     "2;us@x.example;Bob;Lee\n3;c@x.example;Cleo;Cramm\n")),
            3);
  campaign.Reached.RazSent(List(), true);
  // Set directly in the row and not through SetCell, as the row is meant to keep the trace of the
  // shared address. By that trace the address looks like a former one of Bob's.
  List().Get(1).SetField(Field("Email"), "bob@new.example"); // his row keeps the key by which he got it
  TDataList others = List();
  DropFormerAddresses(others);
  // Ann is still at the shared address. Were it dropped as Bob's former one, her row would go, and
  // she would get nothing.
  EXPECT_EQ(others.GetCount(), 3);
}

/// However its columns are called, and whether the first name has one of its own.
TEST_F(WhoIsWho, WhoseNameIsDividedAnewIsTheSame) {
  struct TForm {
    std::string Header, First, Second;
  };
  // Four ways to write the same two people. First and Second hold the cells as they stand in the
  // text, so the form with two columns brings its tab along. Each form is followed by each, which
  // makes 16 pairs.
  const TForm forms[] = {{"name", "Carla Vega", "Otto Kurz"},
                         {"vorname\tnachname", "Carla\tVega", "Otto\tKurz"},
                         {"Teilnehmer", "Vega, Carla", "Kurz, Otto"},
                         {"Socio", "Carla Vega", "Otto Kurz"}};
  for (const TForm &before : forms)
    for (const TForm &now : forms) {
      SCOPED_TRACE(before.Header + " becomes " + now.Header);
      const TFetchedTable may = Table("Email\t" + before.Header + "\ncarla@x.example\t" + before.First +
                                      "\notto@x.example\t" + before.Second + "\n");
      // Restores the same start twice for each pair, once for the refresh and once for the added
      // list, so that the second isn't helped by what the first has found out.
      const auto open = [&] {
        Open("Email\r\n");
        EXPECT_EQ(recipients.ReplaceWith({.List = may.People, .Refresh = may.Infos}), 2);
        campaign.Reached.RazSent(List(), true);
      };
      const std::string header = "Email\t" + now.Header + "\n", carla = "carla@new.example\t" + now.First + "\n";
      open();
      // Carla has moved, Otto is unchanged, and Pia Sanz is new. Her name is made from Carla's
      // cells, so it has the shape of the present form, including the comma where there is one.
      TFetchedTable june = Table(header + carla + "otto@x.example\t" + now.Second + "\nnew@x.example\t" +
                                 Replace(Replace(now.First, "Carla", "Pia"), "Vega", "Sanz") + "\n");
      for (TAutoUpdateListMapEntry &column : june.Infos.Mapping) // the list has no columns for the others
        if (Field(column.Source) < 0)
          column.Targets = {column.Source == "nachname" ? "name" : column.Source == "name" ? "nachname" : ""};
      const int columns = List().GetfieldCount();
      recipients.Refresh({june});
      // The names come in another division, but the refresh must not widen the list by columns for
      // it.
      EXPECT_EQ(List().GetfieldCount(), columns);
      EXPECT_THAT(Values("Envoyé"), testing::ElementsAre("1", "1", "")) << "refreshed";
      open();
      ask.Answer(Modal::Yes); // not again
      EXPECT_EQ(recipients.Complete(RecipientsTextImport(header + carla, "june.csv")), 1);
      EXPECT_THAT(ask.Asked, Contains(HasSubstr("carla@new.example (carla@x.example)"))) << "added";
    }
}

/// The shop learns the addresses of two. Eve was deleted.
TEST_F(WhoIsWho, WhoHasNoAddressHereGetsThatOfTheDatabase) {
  // Once with numbers and once with the column left empty, so that a missing address has to be
  // filled in by the number or by the names.
  for (const bool areNumbered : {true, false}) {
    SCOPED_TRACE(areNumbered ? "numbered" : "known by names");
    TCustomers people = Customers();
    for (TCustomer &who : people)
      if (!areNumbered) who.Number = "";
    TCustomers before = people;
    // Marie and Finn begin without an address. The database knows both, and the refresh must put
    // them into the rows that are there.
    for (const size_t row : {2, 5}) before[row].Address = "";
    Open("Email\r\n");
    const TFetchedTable table = Table(Text(before));
    ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
    List().Get(4).SetFlag(RowFlag::ToDelete, true);
    List().Rows().PackToDelete();
    // With numbers Marie's street may change as well. Without them it stays, as otherwise little
    // more than her name would be left to find her by.
    if (areNumbered) people[2].Street = "Gasse 9";
    std::vector<std::string> expected;
    // Nine addresses in the order of the database. Eve was deleted here and must not return,
    // although she is still in the table.
    for (const TCustomer &who : people)
      if (who.First != "Eve") expected.push_back(who.Address);
    recipients.Refresh({Table(Text(people))});
    EXPECT_EQ(Values("Email"), expected);
  }
}

TEST_F(WhoIsWho, WhoseAddressWasTakenOutHereIsNotWrittenToBecauseTheDatabaseHasIt) {
  // Tries four ways to put an address out of use: an empty cell, a word, half an address and a
  // remark behind it. The database then brings either the same address or a new one, and neither
  // may get into the list.
  for (const bool areNumbered : {true, false})
    for (const char *typed : {"", "gone", "marie@", "Marie@x.example (unsubscribed)"})
      for (const char *address : {"Marie@x.example", "marie@new.example"}) {
        SCOPED_TRACE(std::string(areNumbered ? "numbered, '" : "known by names, '") + typed + "', " + address);
        TCustomers people = Customers();
        for (TCustomer &who : people)
          if (!areNumbered) who.Number = "";
        // Empties the file of deleted people before the list is opened, so that Marie's address
        // isn't known from the round before.
        WriteFile(folder + CampaignFile::Deleted, "");
        Open("Email\r\n");
        const TFetchedTable table = Table(Text(people));
        ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
        recipients.SetCell(List().Get(2), Field("Email"), typed);
        people[2].Address = address;
        for (int day = 0; day < 2; ++day) recipients.RefreshAndSave({Table(Text(people))});
        // The cell keeps exactly what was typed, and her row is still one of ten. Contains
        // compares whole cells, so the address followed by a remark isn't taken for the bare
        // address.
        EXPECT_THAT(Values("Email"), AllOf(testing::SizeIs(10), Contains(typed), Not(Contains(address))));
        EXPECT_THAT(recipients.DropUnnamed({"Anna@x.example", address}), Not(Contains("Marie@x.example")));
      }
}

TEST_F(WhoIsWho, WhoMayBeWrittenToBesideWordsStaysSoWhenTheDatabaseComesAgain) {
  TCustomers people = Customers();
  // Both cells have a word in brackets, but just one of them is harmless. Which, is answered by
  // the ticks below: the first may be written to and the second not.
  people[2].Address = "marie@x.example (Annecy)";
  people[3].Address = "dan@x.example (gone)";
  Open("Email\r\n");
  const TFetchedTable table = Table(Text(people));
  ask.AnswerTicks(std::vector{true, false});
  ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
  for (int day = 0; day < 2; ++day) {
    if (day) recipients.RefreshAndSave({Table(Text(people))});
    // For Marie the word has gone to the notes and the cell holds the bare address. For Dan the
    // whole text stays in the cell. The database brings both cells in the old form on the second
    // day, and that must not undo it.
    EXPECT_THAT(Values("Email"),
                AllOf(testing::SizeIs(10), Contains("marie@x.example"), Contains("dan@x.example (gone)")));
    EXPECT_THAT(Values("Notes"), Contains("Annecy"));
  }
  // The names are passed as the database writes them, with the words in brackets. Marie's bare
  // address has to be found among them, so that nobody is dropped.
  std::vector<std::string> named;
  for (const TCustomer &who : people) named.push_back(who.Address);
  EXPECT_THAT(recipients.DropUnnamed(named), testing::IsEmpty());
  EXPECT_THAT(Values("Email"), Contains("marie@x.example"));
  // The permission was given for the words "Annecy". Other words at the same address are a new
  // statement, so the cell takes them over, and she isn't written to any more.
  people[2].Address = "marie@x.example (no more mails)";
  recipients.RefreshAndSave({Table(Text(people))});
  EXPECT_THAT(Values("Email"), AllOf(Contains("marie@x.example (no more mails)"), Not(Contains("marie@x.example"))));
}

/// The shop gives all of its people other numbers. Who moves home at the same time has nothing but the name in common with the former
/// row, and that stays.
TEST_F(WhoIsWho, WhoMovesBesideTheFormerRowIsAskedAboutWhateverTheNumber) {
  std::set<std::string> moved;
  for (const auto signal : {&TRecipients::PeopleMoved, &TRecipients::PeopleAlike})
    QObject::connect(&recipients, signal, [&](const std::vector<TMovedPerson> &people) {
      for (const TMovedPerson &person : people) moved.insert(person.Address);
    });
  // Renames debitor, so that the heading plainly says that the column holds customer numbers. The
  // test is about numbers that are known as such and have changed all the same.
  const auto table = [](const TCustomers &people) { return Table(Replace(Text(people), "debitor", "Kundennummer")); };
  for (const char *way : {"refreshed", "refreshed alone", "added"}) {
    SCOPED_TRACE(way);
    const bool isAlone = way == std::string("refreshed alone");
    TCustomers people = Customers();
    moved.clear();
    campaign.SetDirty(false);
    Open("Email\r\n");
    const TFetchedTable before = table(people);
    ASSERT_EQ(recipients.ReplaceWith({.List = before.People, .Refresh = before.Infos}), 10);
    // Adds Marie and Dan a second time and deletes the copies below. The former rows stay, but
    // both people are now also known as deleted, which must not hide the question about them.
    recipients.Complete(RecipientsTextImport(table({people[2], people[3]}).People.Text(), "more.csv"));
    for (const int copy : {10, 11}) List().Get(copy).SetFlag(RowFlag::ToDelete, true);
    List().Rows().PackToDelete();
    campaign.Reached.RazSent(List(), true);
    const std::string blocked = "Dan@x.example"; // nothing was sent there
    // After RazSent, which marks every row: Dan's mark is taken away again, so he is somebody who
    // is in the list and hasn't got the message.
    campaign.Reached.Free(List(), std::vector{blocked});
    // The numbers run from C5000 to C5009 and agree with none of the former ones. Marie and Dan
    // get yet others, and new streets and addresses, so that the name is all that is left.
    for (size_t i = 0; i < people.size(); ++i) people[i].Number = "C500" + std::to_string(i);
    people[2] = {"C6001", "", "marie@new.example", "Marie", "Stein3", "Gasse 9"};
    people[3] = {"C6002", "", "dan@new.example", "Dan", "Stein4", "Gasse 8"};
    ask.Asked.clear();
    if (!isAlone) ask.Answer(Modal::Yes); // not again
    std::string told;
    if (way == std::string("added")) recipients.Complete(RecipientsTextImport(table(people).People.Text(), "june.csv"));
    else if (isAlone) told = recipients.RefreshAndSave({table(people)});
    else recipients.Refresh({table(people)});
    const auto names = HasSubstr("marie@new.example (Marie@x.example)");
    EXPECT_THAT(ask.Asked, isAlone ? Matcher<std::vector<std::string>>(Not(Contains(names))) : Contains(names));
    EXPECT_EQ(told.find("marie@new.example") != told.npos, isAlone);
    const std::vector<TRow> marie =
        RowsWhere(List().Rows(), [&](const TRow &row) { return row.GetField(Field("Email")) == "marie@new.example"; });
    // Exactly one row with the new address, which may stand beside the former one. The mark must
    // be there in each way, also when nobody was asked.
    ASSERT_EQ(marie.size(), 1U);
    EXPECT_TRUE(IsSent(marie[0]));
    EXPECT_TRUE(moved.contains("dan@new.example")) << "who has said no is asked about";
  }
}

/// Two colleagues have a list each, with headings of their own.
TEST_F(WhoIsWho, ANamesakeIsNotedAsMovedOnlyWhenMoreThanHisNameSaysSo) {
  // Two signals for two degrees of certainty. PeopleMoved is for who is known, PeopleAlike for who
  // merely resembles somebody, and the test checks that nobody gets into the wrong set.
  std::set<std::string> moved, alike;
  const auto note = [&](std::set<std::string> &people) {
    return [&](const std::vector<TMovedPerson> &all) {
      for (const TMovedPerson &person : all) people.insert(person.Address);
    };
  };
  QObject::connect(&recipients, &TRecipients::PeopleMoved, note(moved));
  QObject::connect(&recipients, &TRecipients::PeopleAlike, note(alike));
  const std::string before = "N° abonné;Prénom;Nom;E-mail;Ville\n7000;Ida;Holm;ida@x.example;Lille\n"
                             "7001;Max;Kern;max@x.example;Lille\n7002;Eva;Sanz;eva@x.example;Metz\n",
                    now = "Member no.;First name;Last name;E-mail;Town\n5000;Ida;Holm;ida@y.example;Lille\n"
                          "7001;Max;Kern;max@y.example;Lille\n5002;Tom;Berg;tom@y.example;Metz\n";
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("benoit.csv", before)), 3);
  ASSERT_EQ(recipients.SrcSelectText(File("alice.csv", now)), 3);
  // Max has the number 7001 and the name in both lists. Ida agrees in name and town, but has 7000
  // in one and 5000 in the other, so she counts as alike. Tom is nobody from the former list.
  EXPECT_EQ(moved, std::set<std::string>{"max@y.example"});
  EXPECT_EQ(alike, std::set<std::string>{"ida@y.example"});

  campaign.SetDirty(false);
  Open("Email\r\n");
  ASSERT_EQ(recipients.SrcSelectText(File("benoit.csv", before)), 3);
  campaign.Reached.RazSent(List(), true);
  ask.Asked.clear();
  ask.Answer(Modal::Yes); // not again
  // Added to the former list instead of replacing it. Max is asked about because number and name
  // agree, whereas Ida's two numbers now stand side by side and speak for two people.
  recipients.Complete(RecipientsTextImport(now, "alice.csv"));
  EXPECT_THAT(ask.Asked, Contains(HasSubstr("max@y.example (max@x.example)")));
  EXPECT_THAT(ask.Asked, Not(Contains(HasSubstr("ida@y.example (ida@x.example)")))) << "side by side with two numbers";
}

// Taking out a row and emptying its address both mean that Marie isn't to be written to. When she
// comes with a new address, that wish has to be remembered and somebody asked.
TEST_F(WhoIsWho, WhoWasDeletedOrSilencedIsAskedAboutAlsoWithAnotherAddress) {
  for (const char *way : {"deleted", "emptied"})
    for (const bool adds : {true, false}) {
      SCOPED_TRACE(std::string(way) + (adds ? ", added" : ", replaced"));
      WriteFile(folder + CampaignFile::Deleted, "");
      campaign.SetDirty(false);
      Open("Email\r\n");
      TCustomers people = Customers();
      ASSERT_EQ(recipients.SrcSelectText(File("may.txt", Text(people))), 10);
      if (way == std::string("deleted")) recipients.DeleteRows({List().Get(2)});
      else recipients.SetCell(List().Get(2), Field("Email"), "");
      people[2].Address = "marie@new.example";
      ask.Asked.clear();
      // Yes means that she stays away, so her new address must not be in the list afterwards,
      // whether the list was added or replaced.
      ask.Answer(Modal::Yes);
      TImportedList june = RecipientsTextImport(Text(people), "june.txt");
      adds ? recipients.Complete(june) : recipients.ReplaceWith(june);
      EXPECT_THAT(ask.Asked, Contains(HasSubstr("marie@new.example")));
      EXPECT_THAT(Values("Email"), Not(Contains("marie@new.example")));
    }
}

// Emptying an address keeps it from being renewed. Typing the same address again takes that back:
// from then on the row follows the database, which shows in the street that changes afterwards.
TEST_F(WhoIsWho, AnAddressThatIsTypedAgainIsRenewedAgain) {
  TCustomers people = Customers();
  Open("Email\r\n");
  const TFetchedTable table = Table(Text(people));
  ASSERT_EQ(recipients.ReplaceWith({.List = table.People, .Refresh = table.Infos}), 10);
  recipients.SetCell(List().Get(2), Field("Email"), "");
  recipients.Refresh({Table(Text(people))});
  // Typed into the tenth row after a refresh had left the address out. The count of ten below says
  // that the address must not end up as an extra row.
  recipients.SetCell(List().Get(9), Field("Email"), "Marie@x.example");
  people[2].Street = "Gasse 9";
  recipients.Refresh({Table(Text(people))});
  EXPECT_THAT(Values("Email"), AllOf(testing::SizeIs(10), Contains("Marie@x.example")));
  EXPECT_THAT(Values("street"), Contains("Gasse 9"));
}

TEST_F(WhoIsWho, WhoGetsTheMessageAgainWithAListDoesSoWheneverTheListReturns) {
  Open("Email\r\na@x.example\r\nb@x.example\r\n");
  // Both have the message, and the next call passes that on to the common record of addresses,
  // which the steps back and forth below must not contradict.
  campaign.Reached.RazSent(List(), true);
  EXPECT_TRUE(recipients.EmailsDbMerge());
  // No, they don't keep the mark, and Ok to what is asked then. So both are to get the message
  // again with the list of June.
  for (const int answer : {Modal::No, Modal::Ok}) ask.Answer(answer);
  EXPECT_EQ(recipients.ReplaceWith(RecipientsTextImport("Email\na@x.example\nb@x.example\n", "june.csv")), 2);
  // The same four steps twice, the second time with the record brought up to date before and after
  // each step. The marks must not depend on whether that has happened in between.
  for (const bool isSaved : {false, true}) // the record hears of each
    for (const auto &[way, sent] : {std::pair(&TRecipients::Undo, "1"),
                                    {&TRecipients::Redo, ""},
                                    {&TRecipients::Undo, "1"},
                                    {&TRecipients::Redo, ""}}) {
      // The merge runs only if isSaved is true, as the right side isn't evaluated otherwise.
      EXPECT_TRUE(!isSaved || recipients.EmailsDbMerge());
      (recipients.*way)();
      EXPECT_TRUE(!isSaved || recipients.EmailsDbMerge());
      EXPECT_THAT(Values("Envoyé"), testing::Each(sent));
    }
}

} // namespace
