/*
 * Checks what becomes of the rows, and of the knowledge who has the message already, when a person
 * marks, deletes, types, pastes, imports or takes something back. A test opens a list from
 * tab-separated text, queues answers in `ask` or `dialogs`, calls `recipients`, and compares the
 * values of columns and the questions in `ask.Asked`. Answers have to be queued before the call
 * that asks. Opening another text in the same test stands for another day: the campaign's folder
 * stays, so people who were deleted or reached are still known, and a test that wants a fresh
 * start empties those files first.
 */
#include "base/Errors.h"
#include "campaign/FirstSending.h"
#include "campaign/RecordFile.h"
#include "campaign/SendHistory.h"
#include "recipients/ListImport.h"
#include "recipients/OpenCampaign.h"
#include "recipients/PastedRows.h"
#include "recipients/RecipientColumns.h"
#include "recipients/SameValues.h"
#include "shared/Strings.h"
#include <ctime>
#include <filesystem>
#include <functional>

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

class Recipients : public OpenCampaign {
protected:
  // Row numbers in the present order, hidden rows included. After a deletion or a sort they mean
  // other people.
  std::vector<int> Marked() const {
    std::vector<int> marked;
    for (int i = 0; i < List().GetCount(); ++i)
      if (List().Get(i).GetFlag(RowFlag::Marked)) marked.push_back(i);
    return marked;
  }
  // The bar stands before each value, also the first, so empty ones stay visible: "" and "A" give
  // "||A".
  static std::string Join(const std::vector<std::string> &values) {
    std::string text;
    for (const std::string &value : values) text += "|" + value;
    return text;
  }
  // Goes the way of an edited cell, so the key, the flag of reached people and the undo history
  // follow. Tests that want a bare value without all this use SetField.
  void Type(int row, const std::string &caption, const std::string &text) {
    recipients.SetCell(List().Get(row), Field(caption), text);
  }
};

// Marks

TEST_F(Recipients, OfTheSameAddressTheRowThatTellsMostStays) {
  // Blanks and capitals don't count in addresses, so rows 0 to 2 are one person, and row 1 stays
  // because only it has a phone number. Rows 3 and 4 say equally much, so the later one stays.
  // Rows 5 and 6 don't differ at all, and there the first one stays.
  Open("Email\tNom\tTel\r\na@x.example\t1\t\r\n A@x.example\t1\t030\r\nA@X.EXAMPLE\t1\t\r\nb@x.example\t4\t1\r\n"
       "b@x.example\t4\t2\r\nc@x.example\t5\t\r\nc@x.example\t5\t\r\n");
  recipients.MarkDest(recipients.View, MarkRule::Duplicates);
  EXPECT_THAT(Marked(), ElementsAre(0, 2, 3, 6)) << "of equal ones that with the latest values";
  ask.Answer(Modal::Yes);
  recipients.DeleteMarked(recipients.View);
  EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("the row with the most details stays"));
  EXPECT_THAT(Values("Tel"), ElementsAre("030", "2", ""));
}

// Ann's two rows don't contradict each other, so they are one person, and the row that stays takes
// V7 from the other. Bob and Zoe have different names at one address: the later row stays and
// takes nothing over, or Zoe would get Bob's phone number.
TEST_F(Recipients, OfCopiesTheRowThatStaysTakesWhatOnlyTheOthersSay) {
  Open("Email\tNom\tTel\tBon\r\na@x.example\tAnn\t030\t\r\na@x.example\t\t\tV7\r\n"
       "b@x.example\tBob\t040\t\r\nb@x.example\tZoe\t\tV8\r\n");
  recipients.MarkDest(recipients.View, MarkRule::Duplicates);
  ask.Answer(Modal::Yes);
  recipients.DeleteMarked(recipients.View);
  EXPECT_THAT(Values("Nom"), ElementsAre("Ann", "Zoe"));
  EXPECT_THAT(Values("Bon"), ElementsAre("V7", "V8"));
  EXPECT_THAT(Values("Tel"), ElementsAre("030", "")) << "Zoe is somebody else at Bob's address";
}

// Four pairs at shared addresses. Anna has a new last name but the same postcode, once without its
// zero; Ben's number is the same (007 and 7) and Cole is still part of his name: both pairs are
// merged. Carla and Dora differ in the first name in spite of one number, and the two Marias in
// number and last name, so V3 and V4 aren't handed on.
TEST_F(Recipients, WhoMarriesOrMovesKeepsWhatOnlyTheFormerRowSays) {
  Open("Email\tKundennr\tVorname\tNachname\tPLZ\tBon\tShop\r\n"
       "a@x.example\t1\tAnna\tBerg\t07743\tV1\t\r\na@x.example\t\tAnna\tSommer\t7743\t\tNord\r\n"
       "b@x.example\t007\t\tCole\t53111\tV2\t\r\nb@x.example\t7\tBen\tCole-Diaz\t24103\t\tNord\r\n"
       "c@x.example\t3\tCarla\tEnde\t1\tV3\t\r\nc@x.example\t3\tDora\tEnde\t1\t\tNord\r\n"
       "d@x.example\t4\tMaria\tLopez\t1\tV4\t\r\nd@x.example\t5\tMaria\tVega\t1\t\tNord\r\n");
  recipients.MarkDest(recipients.View, MarkRule::Duplicates);
  ask.Answer(Modal::Yes);
  recipients.DeleteMarked(recipients.View);
  EXPECT_THAT(Values("Shop"), ElementsAre("Nord", "Nord", "Nord", "Nord"));
  EXPECT_THAT(Values("Bon"), ElementsAre("V1", "V2", "", "")) << "relatives and colleagues share an address";
}

// Don or Phil can be a title, but standing alone as a first name it is a name. If it were dropped,
// Don Wood would be just Wood, agree with Sue Wood who has the same phone number, and vanish as
// her copy. The question must therefore speak of other people.
TEST_F(Recipients, AFirstNameThatIsATitleElsewhereIsAName) {
  for (const auto &[don, sue] : {std::pair("Don\tWood", "Sue\tWood"),
                                 {"Nat\tMoore", "Kim\tMoore"},
                                 {"Pol\tGarcía Gil", "Ana\tGarcía Gil"},
                                 {"\tDon Wood", "\tSue Wood"},
                                 {"\tWood, Phil", "\tWood, Ann"}}) {
    const std::string person = std::string(don) + "\t0770", other = std::string(sue) + "\t0770";
    Open("Email\tVorname\tNachname\tTel\r\na@x.example\t" + person + "\r\na@x.example\t" + other + "\r\n");
    recipients.MarkDest(recipients.View, MarkRule::Duplicates);
    ask.Answer(Modal::Yes);
    recipients.DeleteMarked(recipients.View);
    EXPECT_THAT(ask.Asked.back(), testing::HasSubstr("Apparently other people")) << don;
  }
  // The reverse: beside a real first name a title doesn't count, and "Herr" alone is as good as no
  // first name.
  for (const auto &[titled, plain] : {std::pair("Don Juan", "Juan"), {"Dr. phil. Eva", "Eva"}, {"Herr", ""}})
    EXPECT_EQ(NameWords({titled, "Pérez"}), NameWords({plain, "Pérez"}));
}

// Each column of person 1 is decided by itself. Winter is the latest last name; Anna stays, as
// "A." is just an initial; 040 stays, as "-" is no number; V1 stays, as no later row says
// anything. A "nein" is the exception and wins over the later "ja". Of Ben and Bea, who are two
// people, Ben's row says more and stays.
TEST_F(Recipients, TheRowThatStaysHasTheLatestValuesOfItsPerson) {
  const std::string people = "Email\tKundennr\tVorname\tNachname\tTel\tBon\tNewsletter\r\n"
                             "a@x.example\t1\tAnna\tBerg\t030\tV1\tnein\r\n"
                             "a@x.example\t1\tAnna\tSommer\t040\t\tja\r\na@x.example\t1\tA.\tWinter\t-\t\t\r\n"
                             "b@x.example\t2\tBen\tCole\t050\tV2\tja\r\nb@x.example\t2\tBea\tOrr\t060\t\tja\r\n";
  // Sorting the table by last name must not change which values are the latest. It does change the
  // order of the rows, so values are compared without regard to order.
  for (const bool isSorted : {false, true}) {
    Open(people);
    if (isSorted) List().Rows().Sort(Field("Nachname"), CompareType::ByType, false);
    recipients.MarkDest(recipients.View, MarkRule::Duplicates);
    ask.Answer(Modal::Yes);
    recipients.DeleteMarked(recipients.View);
    EXPECT_THAT(Values("Nachname"), testing::UnorderedElementsAre("Winter", "Cole")) << "Bea is somebody else";
    EXPECT_THAT(Values("Vorname"), testing::UnorderedElementsAre("Anna", "Ben"));
    EXPECT_THAT(Values("Tel"), testing::UnorderedElementsAre("040", "050"));
    EXPECT_THAT(Values("Bon"), testing::UnorderedElementsAre("V1", "V2"));
    EXPECT_THAT(Values("Newsletter"), testing::UnorderedElementsAre("nein", "ja"));
  }
}

// A refusal is tied to the address. Ann's fuller row stays and takes over "nein". Zoe isn't Bob,
// yet his wish for no more mails is added to her notes, because it was said about the address she
// uses.
TEST_F(Recipients, ANoOutlivesTheCopyThatSaysIt) {
  const std::string people = "Email\tNom\tVille\tNewsletter\tNotes\r\nann@x.example\tAnn\t\tnein\t\r\n"
                             "ANN@x.example\tAnn\tLyon\tja\tvip\r\nbob@x.example\tBob\t\tja\tno more mails please\r\n"
                             "bob@x.example\tZoe\tNice\tja\tcall her\r\ncid@x.example\tCid\t\tja\t\r\n";
  const auto hasStayed = [&] {
    EXPECT_THAT(Values("Newsletter"), ElementsAre("nein", "ja", "ja"));
    EXPECT_THAT(Values("Notes"), ElementsAre("vip", "call her; no more mails please", ""));
    EXPECT_THAT(Values("Ville"), ElementsAre("Lyon", "Nice", ""));
  };
  Open(people);
  recipients.MarkDest(recipients.View, MarkRule::Duplicates);
  ask.Answer(Modal::Yes);
  recipients.DeleteMarked(recipients.View);
  hasStayed();
  // The offer to clean has to end in the same state as marking and deleting by hand. It asks
  // twice, first whether to mark and then whether to delete.
  Open(people);
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Yes);
  recipients.OfferToClean();
  hasStayed();
}

TEST_F(Recipients, WhoIsDeletedByARuleIsNamed) {
  // Joins the deeper entries of the history, so that one comparison covers who is named and in
  // what order.
  const auto named = [&] {
    std::string text;
    for (const THistoryNode &node : campaign.History.Nodes)
      if (node.Depth > 2) text += node.Text + "; ";
    return text;
  };
  for (const bool isOffered : {true, false}) {
    Open("Email\tKundennr\tVorname\tNachname\r\na@x.example\t1\tAnna\tBerg\r\nb@x.example\t2\tBen\tCole\r\n"
         "a@x.example\t3\tPaul\tBerg\r\nb@x.example\t2\tBen\tCole\r\n");
    // The offer to clean asks one question more than DeleteMarked, so it needs one answer more.
    if (isOffered) ask.Answer(Modal::Yes);
    ask.Answer(Modal::Yes);
    if (isOffered) {
      recipients.OfferToClean();
    } else {
      recipients.MarkDest(recipients.View, MarkRule::Duplicates);
      recipients.DeleteMarked(recipients.View);
    }
    // Anna and Paul share an address but neither number nor first name, so Anna is named as
    // another person. Ben's row is a true copy, so the count is 1.
    EXPECT_THAT(ask.Asked.back(), HasSubstr("stay at the same address: 1\r\n|\tAnna Berg (a@x.example)|"));
    EXPECT_THAT(Values("Vorname"), testing::UnorderedElementsAre("Paul", "Ben"));
    const std::string people = "2 rows; a@x.example, 1, Anna, Berg; b@x.example, 2, Ben, Cole; ";
    EXPECT_EQ(named(), people);
    // Taking a deletion back has to remove its entries from the history too, and Redo has to write
    // the same ones again.
    recipients.Undo();
    EXPECT_EQ(named(), "") << "they are back";
    EXPECT_TRUE(campaign.History.Nodes.empty()) << "nor does an empty day look like a send";
    recipients.Redo();
    EXPECT_EQ(named(), people);
  }
}

// A missing address, or one of blanks, equals no other; otherwise two of these three would go as
// duplicates. They are still offered for deletion, counted as rows without an address.
TEST_F(Recipients, PeopleWithoutAnAddressAreNoCopiesOfEachOther) {
  Open("Email\tNom\r\n\tAnn\r\n \tBob\r\n\tCid\r\n");
  recipients.MarkDest(recipients.View, MarkRule::Duplicates);
  EXPECT_THAT(Marked(), IsEmpty());
  for (const auto act : {Modal::Yes, Modal::No}) ask.Answer(act);
  recipients.OfferToClean();
  EXPECT_THAT(ask.Asked.back(), testing::AllOf(testing::HasSubstr("Among them 3 without an address"),
                                               testing::Not(testing::HasSubstr("duplicate,"))));
}

TEST_F(Recipients, OnlyAListWithSomethingToCleanIsAskedAbout) {
  Open("Email\r\na@x.example\r\nb@x.example\r\n");
  recipients.OfferToClean();
  EXPECT_THAT(ask.Asked, IsEmpty());
  recipients.AddressLists.IsInBlackList = [](std::string_view address) { return address == "b@x.example"; };
  ask.Answer(Modal::No);
  recipients.OfferToClean();
  EXPECT_THAT(ask.Asked, ElementsAre(Loc("qsMarkDupesAndInvalidsRecipients")));
  for (const auto act : {Modal::Yes, Modal::No}) ask.Answer(act);
  recipients.OfferToClean();
  EXPECT_THAT(ask.Asked.back(), testing::StartsWith(LocFormat("qsDeleteListedLines", 1))) << "not that 0 others are";
}

TEST_F(Recipients, NotesBesideAddressesStayMarkedWhenTheListIsCleaned) {
  Open("Email\r\nann@x.example - no more\r\nbob@x.example\r\nbob@x.example\r\nann@x.example\r\n");
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Yes);
  recipients.OfferToClean();
  EXPECT_THAT(Values("Email"), ElementsAre("ann@x.example - no more", "bob@x.example", "ann@x.example"));
  EXPECT_THAT(Marked(), ElementsAre(0, 2));
  List().AddLine("bob@x.example");
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::No); // the copy stays
  recipients.OfferToClean();
  EXPECT_THAT(Marked(), testing::IsSupersetOf({0, 2}));
}

// MarkRule::Invalid begins by clearing the marks, so row 0 loses its own; a row without any
// address is invalid too. MarkRule::Correct mends the comma in row 3 and has no rows of its own to
// mark, so it leaves the marks as they were.
TEST_F(Recipients, ARuleMarksAnewAndCorrectingLeavesMarks) {
  Open("Email\tNom\r\na@x.example\t1\r\nnobody\t2\r\n\t\r\nb@x.example\t3\r\n");
  List().Get(0).SetFlag(RowFlag::Marked, true);
  recipients.MarkDest(recipients.View, MarkRule::Invalid);
  EXPECT_THAT(Marked(), ElementsAre(1, 2));
  List().Get(3).SetField(Field("Email"), "b@x,example");
  recipients.MarkDest(recipients.View, MarkRule::Correct);
  EXPECT_THAT(Marked(), ElementsAre(1, 2));
  EXPECT_EQ(ask.Asked.back(), "Addresses corrected: 1");
  EXPECT_EQ(Values("Email")[3], "b@x.example");
}

// Bob is marked but hidden, so the person can't see that he would go too, and the question names
// him. Ann is in view and needs no mention.
TEST_F(Recipients, WhoIsHiddenIsNamedBeforeHeIsDeleted) {
  Open("Email\tNom\r\na@x.example\tAnn\r\nb@x.example\tBob\r\nc@x.example\tCem\r\n");
  for (const int row : {0, 1}) List().Get(row).SetFlag(RowFlag::Marked, true);
  List().Get(1).SetFlag(RowFlag::Shown, false);
  ask.Answer(Modal::No);
  recipients.DeleteMarked(recipients.View);
  EXPECT_THAT(ask.Asked.back(), testing::AllOf(testing::HasSubstr("Bob"), testing::Not(testing::HasSubstr("Ann"))));
}

TEST_F(Recipients, NobodyStaysMarkedForAnAddressThatIsGone) {
  // With LeavesTicks the question about words beside addresses stays unanswered, so such cells
  // keep their words and get marked.
  ask.LeavesTicks = true;
  Open("Email\tNom\r\na@x.example\tAnn\r\nb@x.example\tBob\r\n");
  const auto paste = [&](const char *cells) { recipients.SetCells({List().Get(0), List().Get(1)}, {0, 1}, cells); };
  paste("Zoe Roy\nb@x.example gone\n");
  EXPECT_THAT(Marked(), ElementsAre(0, 1));
  recipients.Undo();
  EXPECT_THAT(Marked(), IsEmpty());
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example", "b@x.example"));
  // The new row with the note is marked, and so is the row that already had this address. The
  // marks belong to the step, so Undo removes them as well.
  recipients.InsertLines(-1, {.Lines = "b@x.example gone\n", .Columns = {0}});
  EXPECT_THAT(Marked(), ElementsAre(1, 2)) << "whom the note is about, too";
  recipients.Undo();
  EXPECT_THAT(Marked(), IsEmpty());
  paste("Zoe Roy\nb@x.example gone\n");
  // Usable addresses in the same cells have to clear the marks that the unusable ones brought.
  paste("zoe@x.example\nb@x.example\n");
  EXPECT_THAT(Marked(), IsEmpty());
}

// iso-8859-1 has an é but no Ł, so only the second name would lose a letter. Before that charset
// is chosen nothing gets lost.
TEST_F(Recipients, LettersThatTheMessageLacksAreMarked) {
  Open("Email\tNom\r\na@x.example\tRené\r\nb@x.example\tŁukasz\r\n");
  recipients.MarkLostLetters(recipients.View);
  EXPECT_THAT(Marked(), ElementsAre());
  campaign.Content.SetProjectCharset("iso-8859-1");
  recipients.MarkLostLetters(recipients.View);
  EXPECT_THAT(Marked(), ElementsAre(1));
}

// No function for the bounces or the blocklist is set at first, and the rules have to pass over
// such lists instead of calling them.
TEST_F(Recipients, ListsThatAreNotThereMarkNobody) {
  Open("Email\r\na@x.example\r\nb@x.example\r\n");
  recipients.MarkDest(recipients.View, MarkRule::All);
  EXPECT_THAT(Marked(), IsEmpty());
  recipients.AddressLists.IsInBounceList = [](std::string_view address) { return address == "b@x.example"; };
  recipients.MarkDest(recipients.View, MarkRule::Bounces);
  EXPECT_THAT(Marked(), ElementsAre(1));
}

// Marks count for hidden rows as well: No keeps both rows and gives false, and Yes deletes both,
// not just the visible one.
TEST_F(Recipients, DeletingAsksForTheRowsReallyDeleted) {
  Open("Email\tEnvoyé\r\na@x.example\t\r\nb@x.example\t1\r\n");
  List().SetFlagOfAll(RowFlag::Marked, true);
  List().Get(1).SetFlag(RowFlag::Shown, false);
  ask.Answer(Modal::No);
  EXPECT_FALSE(recipients.DeleteMarked(recipients.View));
  EXPECT_EQ(List().GetCount(), 2);
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(recipients.DeleteMarked(recipients.View));
  EXPECT_EQ(List().GetCount(), 0);
}

TEST_F(Recipients, WhoseMessageCameBackHasNotReceivedIt) {
  Open("Email\tEnvoyé\r\na@x.example\t2\r\nb@x.example\t1\r\n");
  // `hasReceived` doubles as the row number: row 0 has a 2, for a message that came back, and row
  // 1 a 1. Only for row 1 may the question say that the person already received the campaign.
  for (const bool hasReceived : {false, true}) {
    ask.Answer(Modal::No);
    recipients.DeleteRows({List().Get(hasReceived)});
    EXPECT_EQ(ask.Asked.back().find("already received") != std::string::npos, hasReceived) << ask.Asked.back();
  }
}

// Nobody is written to twice

TEST_F(Recipients, ADeletedDuplicateLeavesItsSentFlagToTheOtherRow) {
  // The row that goes has the flag and the one that stays has none. If the flag went with its row,
  // the person would be written to again.
  Open("Email\tEnvoyé\r\na@x.example\t\r\nA@x.example\t2\r\n");
  recipients.MarkDest(recipients.View, MarkRule::Duplicates);
  ask.Answer(Modal::Yes);
  recipients.DeleteMarked(recipients.View);
  EXPECT_THAT(Values("Envoyé"), ElementsAre("2"));
}

TEST_F(Recipients, AnotherAddressIsSentToAndTheOldOneIsNotForgotten) {
  Open("Email\tEnvoyé\r\na@x.example\t1\r\n");
  Type(0, "Email", "A@X.example");
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1"));
  Type(0, "Email", "b@x.example ");
  EXPECT_THAT(Values("Envoyé"), ElementsAre(""));
  EXPECT_THAT(Values("MD5"), ElementsAre(KeyOfAddress("b@x.example", List())));
  Type(0, "Email", "a@x.example");
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1"));
}

/// The platform has taken note of a row without an address: its flag is nobody's.
TEST_F(Recipients, ARowThatWasNobodyIsSentToOnceItHasAnAddress) {
  Open("Email\tEnvoyé\tNom\r\na@x.example\t1\tA\r\n\t1\tB\r\n");
  Type(1, "Email", "b@x.example");
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", ""));
}

TEST_F(Recipients, PastedLinesGetTheirKeysAndKeepTheirFlags) {
  Open("Email\tEnvoyé\tNom\r\na@x.example\t1\tA\r\nb@x.example\t\tB\r\n");
  const std::string cut = List().Get(0).Getline();
  ask.Answer(Modal::Yes);
  recipients.DeleteRows({List().Get(0)});
  // `true` says that the row comes from this campaign, so its flag is believed and the person cut
  // out a moment ago is put back without a question.
  recipients.InsertLines(0, RowsOfCampaign(cut, campaign.Captions(), true, List()));
  const TRow last = recipients.InsertLines(
      1, RowsOfSpreadsheet("c@x.example\tC\r\na@x.example\r\n", {Field("Email"), Field("Nom")}, List()));
  EXPECT_EQ(List().IndexOf(last), 2);
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example", "c@x.example", "a@x.example", "b@x.example"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "", "1", ""));
  EXPECT_THAT(Values("Nom"), ElementsAre("A", "C", "", "B"));
  EXPECT_EQ(last.GetField(Field("MD5")), KeyOfAddress("a@x.example", List()));
}

/// Whether its columns have names, or whole rows were copied from another list.
TEST_F(Recipients, WhoIsDeletedIsAskedAboutInOtherRows) {
  for (const int answer : {Modal::Yes, Modal::No, Modal::Cancel}) {
    Open("Email\r\na@x.example\r\nb@x.example\r\na@x.example\r\n");
    ask.Answer(answer);
    EXPECT_EQ(recipients.DeleteRows({List().Get(0)}), answer != Modal::Cancel);
    EXPECT_THAT(ask.Asked.back(), HasSubstr("a@x.example"));
    EXPECT_EQ(List().GetCount(), answer == Modal::Yes ? 1 : answer == Modal::No ? 2 : 3);
  }
  Open("Email\r\na@x.example\r\nb@x.example\r\na@x.example\r\n");
  recipients.View.Mark(List().Get(0), true);
  // Two answers are needed: one for the marked rows, one for the other row of the same person.
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(recipients.DeleteMarked(recipients.View));
  EXPECT_EQ(List().GetCount(), 1) << "a tick chooses people, too";
}

// Each person stands in the list twice, in other capitals or with words beside the address, and
// either row has to lead to the other. The question shows the second row's address as it is
// written there.
TEST_F(Recipients, WhoIsDeletedIsFoundInOtherLettersAndBesideNotes) {
  for (const int deleted : {0, 1}) {
    Open("Email\r\nann@x.example - stop\r\nBob@x.example\r\nANN@x.example\r\nbob@X.example\r\n");
    ask.Answer(Modal::Yes);
    ask.Asked.clear();
    EXPECT_TRUE(recipients.DeleteRows({List().Get(deleted)}));
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr(deleted ? "bob@" : "ANN@")));
    EXPECT_EQ(List().GetCount(), 2);
  }
}

// Rows 2 to 4 become a list of their own, while the refusals of Ann and Bob stand in rows that
// stay behind. TakeRefusals carries them over by address: Ann gets the cell with the note, and
// Bob's "yes" becomes "no". The rest says nothing about Cid, who keeps "yes".
TEST_F(Recipients, APartOfTheListKnowsWhoHasSaidNoInTheRest) {
  Open("Email\tVille\tNewsletter\r\nann@x.example - stop\tLyon\t\r\nbob@x.example\tLyon\tno\r\n"
       "Ann@x.example\tNice\t\r\nBob@x.example\tNice\tyes\r\ncid@x.example\tNice\tyes\r\n");
  List().SetFlagOfAll(RowFlag::Marked, false);
  for (const int row : {2, 3, 4}) List().Get(row).SetFlag(RowFlag::Marked, true);
  TDataList part;
  part.LoadFromDatalist(List(), FlagMask(RowFlag::Marked));
  TakeRefusals(part, List());
  EXPECT_EQ(part.Get(0).GetField(Field("Email")), "ann@x.example - stop");
  EXPECT_EQ(part.Get(1).GetField(Field("Newsletter")), "no");
  EXPECT_EQ(part.Get(2).GetField(Field("Newsletter")), "yes");
}

TEST_F(Recipients, APastedTableDoesntSayWhoHasTheMessage) {
  for (const char *captions : {"Email\tNom\tEnvoyé\tMD5\n", ""}) {
    Open("Email\tNom\tEnvoyé\tMD5\r\na@x.example\tA\t\t\r\n");
    const std::string rows = "z@y.example\tZ\t1\t" + KeyOfAddress("a@x.example", List()) + "\nb@x.example\tB\t1\t" +
                             KeyOfAddress("b@x.example", List()) + "\n";
    recipients.InsertLines(-1, RowsOfSpreadsheet(captions + rows, {Field("Email"), Field("Nom")}, List()));
    EXPECT_THAT(Values("Nom"), ElementsAre("A", "Z", "B"));
    EXPECT_THAT(Values("Envoyé"), ElementsAre("", "", ""));
    EXPECT_EQ(Values("MD5")[1], KeyOfAddress("z@y.example", List()));
    EXPECT_EQ(campaign.Reached.Count(), 0);
  }
}

TEST_F(Recipients, ANewListRemembersWhoWasReached) {
  Open("Email\tEnvoyé\r\na@x.example\t1\r\nb@x.example\t\r\n");
  const std::string file = File("new.csv", "Nom;Mail\nA;a@x.example\nB;b@x.example\nC;c@x.example\n");
  // `closed` stands for a window that is shut without choosing a button, which must leave the old
  // list alone.
  ask.Answer({.button = Modal::Cancel, .closed = true});
  EXPECT_EQ(recipients.SrcSelectText(file), -1);
  EXPECT_EQ(List().GetCount(), 2);
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Ok);
  EXPECT_EQ(recipients.SrcSelectText(file), 3);
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "", ""));
  ask.Answer(Modal::No);
  ask.Answer(Modal::Ok);
  recipients.SrcSelectText(file);
  EXPECT_THAT(Values("Envoyé"), ElementsAre("", "", ""));
}

TEST_F(Recipients, WhoHasBouncedBeforeASendHasntReceivedTheCampaign) {
  Open("Email\tEnvoyé\r\na@x.example\t1\r\nb@x.example\t\r\n");
  campaign.Reached.Bar(List().Get(1), SentState::Bounced);
  const std::string bounced = Values("Envoyé")[1];
  ask.Answer(Modal::Yes);
  ask.Answer(Modal::Ok);
  recipients.SrcSelectText(File("new.csv", "Mail\na@x.example\nb@x.example\n"));
  EXPECT_THAT(ask.Asked.front(), HasSubstr("already received this campaign: 1."));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", bounced));
}

// One reached row is enough for all with that address, whether they are opened, typed or pasted.
// The last part covers a correction that makes two addresses equal; the comma is put in with
// SetField, since opening the list would have mended it at once.
TEST_F(Recipients, WhoeverIsReachedInOneRowIsReachedInAll) {
  Open("Email\tEnvoyé\r\na@x.example\t\r\nA@x.example\t1\r\nb@x.example\t\r\n");
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "1", ""));
  Type(2, "Email", "a@X.example");
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "1", "1"));
  recipients.InsertLines(-1, RowsOfSpreadsheet("a@x.example\nc@x.example", {Field("Email")}, List()));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "1", "1", "1", ""));
  Open("Email\tEnvoyé\r\na@x.example\t1\r\na@x.exam/le\t\r\n");
  List().Get(1).SetField(Field("Email"), "a@x,example");
  recipients.MarkDest(recipients.View, MarkRule::Correct);
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "1"));
}

TEST_F(Recipients, AddressesSortedWithoutTheirFlagsAreKnownByTheirKeys) {
  Open("Email\tEnvoyé\r\na@x.example\t1\r\nb@x.example\t\r\n");
  std::string file = List().Text();
  const size_t first = file.find("a@x"), second = file.find("b@x");
  std::swap(file[first], file[second]);
  Open(file);
  EXPECT_THAT(Values("Email"), ElementsAre("b@x.example", "a@x.example"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "1"));
}

// Deleting a row mustn't erase that its person was reached. The campaign is saved and loaded as a
// new document, and typing the address there still brings the 3 back.
TEST_F(Recipients, DeletedPeopleAreRememberedFromOneDayToTheNext) {
  Open("Email\tEnvoyé\r\na@x.example\t3\r\nb@x.example\t\r\n");
  ask.Answer(Modal::Yes);
  recipients.DeleteRows({List().Get(0)});
  emit campaign.FlushEdits();
  ASSERT_TRUE(campaign.Save(folder, ask));
  TCampaignDocument document;
  document.Load(folder);
  PrepareRecipients(document);
  campaign.Open(std::move(document), false);
  Type(0, "Email", "a@x.example");
  EXPECT_THAT(Values("Envoyé"), ElementsAre("3"));
  Open("Email\tEnvoyé\r\na@x,example\t\r\n"); // written by another program meanwhile
  EXPECT_THAT(Values("Envoyé"), ElementsAre("3"));
  // A copy that forgets its sending knows nobody who was reached. Saving it to the same folder has
  // to remove the file that the original left there, or the people would be known again.
  TCampaignDocument copy = campaign.Copy();
  copy.ForgetSending();
  ASSERT_TRUE(copy.Save(folder, ask));
  EXPECT_FALSE(FileExists(folder + CampaignFile::Reached));
}

TEST_F(Recipients, WhoHasItFromAnotherCampaignDoesntCountForThisLetter) {
  const std::string list = "Email\tEnvoyé\r\na@x.example\t1\r\nb@x.example\t1\r\nc@x.example\t1\r\n";
  Open(list);
  campaign.ChangePreferences([](TCampaignPreferences &settings) { SetFirstSending(settings, TDateTime(2026, 12, 1)); });
  ASSERT_TRUE(campaign.Save(folder, ask));
  const std::string other = KeyOfAddress("former@x.example", List());
  WriteFile(folder + CampaignFile::Elsewhere, "123\nb@x.example\nc@x.example\t" + other);
  Open(list);
  EXPECT_EQ(campaign.Record->LetterCount(), 1);
}

TEST_F(Recipients, DeletingCopiesOfReachedPeopleFrightensNobody) {
  Open("Email\tEnvoyé\r\na@x.example\t1\r\na@x.example\t1\r\nb@x.example\t1\r\n");
  const auto warns = [&] {
    ask.Answer(Modal::No);
    recipients.DeleteMarked(recipients.View);
    return ask.Asked.back().find(Loc("qsDeleteSentFromMarked")) != std::string::npos;
  };
  recipients.MarkDest(recipients.View, MarkRule::Duplicates);
  EXPECT_FALSE(warns());
  recipients.View.Mark(List().Get(2), true);
  EXPECT_TRUE(warns());
}

TEST_F(Recipients, WhoDeletesPeopleWhileAColleagueSendsHearsThatTheyGetIt) {
  Open("Email\r\na@x.example\r\nb@x.example\r\n");
  const auto remove = [&] {
    ask.Asked.clear();
    ask.Answer(Modal::No);
    return recipients.DeleteRows({List().Get(0)}, TRecipients::Asking::Always);
  };
  {
    // A record that exists means that a send is going on. It ends with this block, and the same
    // deletion afterwards must no longer mention it.
    const TSendRecord sending(campaign.RecordPlaces(), "");
    EXPECT_FALSE(remove());
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr(Loc("qsDeleteWhileSent"))));
  }
  EXPECT_FALSE(remove());
  EXPECT_THAT(ask.Asked, ElementsAre(Not(HasSubstr(Loc("qsDeleteWhileSent")))));
}

// What is taken back

TEST_F(Recipients, WhateverAPersonDidIsTakenBack) {
  // Each command works on what the one before has left, and `texts` keeps the state before it.
  // Undo has to meet these states in reverse order, and Redo has to end at the last one.
  Open("Email\tNom\r\na@x.example\tA\r\nb@x.example\tB\r\na@x.example\tC\r\n");
  // The captions are included, so that added and deleted columns make a difference too.
  const auto text = [this] { return List().Fields().Header(',') + Join(Values("Email")) + Join(Values("Nom")); };
  TRecipientColumns columns(campaign, recipients, ask);
  const std::pair<const char *, std::function<void()>> commands[] = {
      {"deletes", [&] { recipients.DeleteRows({List().Get(1)}); }},
      {"types", [&] { Type(0, "Nom", "Z"); }},
      {"types an address", [&] { Type(0, "Email", "z@x.example"); }},
      {"pastes cells", [&] { recipients.SetCells({List().Get(0)}, {Field("Nom")}, "1\t2\n3"); }},
      {"pastes people",
       [&] {
         recipients.InsertLines(0, {"d@x.example\tD\n", {Field("Email"), Field("Nom")}});
       }},
      {"mistypes one", [&] { Type(0, "Email", "e@x,example"); }},
      {"corrects", [&] { recipients.MarkDest(recipients.View, MarkRule::Correct); }},
      {"deletes a column", [&] { ask.Answer(Modal::Yes), columns.ColumnDeletion(Field("Nom")); }},
      {"inserts one", [&] { columns.ColumnInsertion("Nom", ContentKind::None, 0); }},
      {"imports", [&] { recipients.SrcSelectText(File("new.csv", "Mail;Nom\ne@x.example;E\n")); }},
      {"adds a list", [&] { recipients.Complete(RecipientsTextImport("Email;Nom\nf@x.example;F\n", "more")); }},
  };
  std::vector<std::string> texts;
  for (const auto &[what, run] : commands) {
    texts.push_back(text());
    run();
    // A command without effect would add no step, and the walk back would compare each later state
    // with the wrong text.
    ASSERT_NE(text(), texts.back()) << what;
  }
  const std::string last = text();
  for (size_t i = std::size(commands); i-- > 0;) {
    recipients.Undo();
    EXPECT_EQ(text(), texts[i]) << "who " << commands[i].first;
  }
  EXPECT_FALSE(recipients.History.CanUndo());
  // The name of the imported file isn't part of `text`, but it was set by an import and has to go
  // back with it.
  EXPECT_EQ(campaign.Preferences.LastImportFile, "");
  while (recipients.History.CanRedo()) recipients.Redo();
  EXPECT_EQ(text(), last);
}

TEST_F(Recipients, WhoWasReachedStaysSoWhateverIsTakenBack) {
  Open("Email\tEnvoyé\r\na@x.example\t1\r\nb@x.example\t\r\nc@x.example\t1\r\n");
  ask.Answer(Modal::Yes);
  recipients.DeleteRows({List().Get(0), List().Get(2)});
  const std::string others[] = {"c@x.example"};
  campaign.Reached.Free(List(), others); // he may have it again, and isn't in the list just now
  recipients.Undo();
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "", ""));
  Type(0, "Email", "d@x.example");
  EXPECT_THAT(Values("Envoyé"), ElementsAre("", "", ""));
  recipients.Undo();
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example", "b@x.example", "c@x.example"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "", ""));
  Type(1, "Email", "e@x.example");
  ASSERT_TRUE(recipients.EmailsDbMerge()); // before the checklist, which shows who is missing
  const std::string blocked[] = {"a@x.example"};
  ASSERT_TRUE(recipients.FreePeople(blocked)) << "the platform has left him out";
  recipients.Undo();
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example", "b@x.example", "c@x.example"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("", "", ""));
  recipients.Redo();
  EXPECT_TRUE(recipients.History.CanUndo());
  ASSERT_TRUE(recipients.EmailsDbMerge(others)); // a send has ended
  EXPECT_FALSE(recipients.History.CanUndo());
}

// The journal of a send

TEST_F(Recipients, WhomAnInterruptedSendHasReachedIsKnownWhenTheCampaignOpens) {
  const std::string list = "Email\r\na@x.example\r\nb@x.example\r\nA@x.example\r\nd@x.example\r\n";
  const std::string received = folder + CampaignFile::Received;
  // The last line was never completed, so its message didn't leave.
  WriteFile(received, "a@x.example\r\nb@x.example\r\nb@x.example\t0\r\n\r\ngone@x.example\t3\r\nd@x.example");
  Open(list);
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "", "1", ""));
  // The journal may only go once its people are in a saved list. Until then opening has to give
  // the same result again; after Save and Saved the file is gone and the list knows them by
  // itself.
  Open(list);
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "", "1", "")) << "the list wasn't saved";
  ASSERT_TRUE(campaign.Save(folder, ask));
  campaign.Saved();
  EXPECT_FALSE(FileExists(received));
  Open(ReadFile(listFile));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "", "1", ""));
  // Somebody who wasn't in the list mustn't be lost with the journal: typed in later, he gets his
  // 3.
  Type(1, "Email", "gone@x.example");
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "3", "1", ""));
}

TEST_F(Recipients, ASessionEndsWithItsPeopleInTheSavedList) {
  Open("Email\r\na@x.example\r\nb@x.example\r\nc@x.example\r\n");
  recipients.AddressLists.IsInBounceList = [](std::string_view address) { return address == "b@x.example"; };
  const std::vector<std::string> sent = {"a@x.example", "b@x.example"}, unwritten = {"c@x.example"};
  {
    TSendRecord record(campaign.RecordPlaces(), "");
    record.Write(std::vector{KeyOfAddress(sent[0], List()), KeyOfAddress(sent[1], List())});
    record.Conclude(MessageFate::Arrived);
    EXPECT_TRUE(recipients.EmailsDbMerge()) << "the session goes on";
    EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "2", ""));
  }
  EXPECT_TRUE(recipients.EmailsDbMerge(unwritten)) << "the run knows it all the same";
  EXPECT_FALSE(campaign.IsDirty());
  Open(ReadFile(listFile));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "2", "1"));
}

TEST_F(Recipients, AListThatCantBeSavedForgetsNobody) {
  Open("Email\r\na@x.example\r\n");
  const std::string key = KeyOfAddress("a@x.example", List());
  TSendRecord(campaign.RecordPlaces(), "").Write({&key, 1}, MessageFate::Arrived);
  const std::string before = ReadFile(listFile);
  std::filesystem::remove(listFile);
  std::filesystem::create_directories(listFile + "/x");
  EXPECT_TRUE(recipients.EmailsDbMerge()) << "whatever stands there now is somebody else's";
  std::filesystem::remove_all(listFile);
  Open(before);
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1"));
}

TEST_F(Recipients, FlagsThatAreClearedOnPurposeStayAway) {
  Open("Email\tEnvoyé\r\na@x.example\t1\r\nb@x.example\t\r\n");
  campaign.Reached.RazSent(List(), false);
  Type(1, "Email", "a@x.example");
  EXPECT_THAT(Values("Envoyé"), ElementsAre("", ""));
}

// Pasted rows

TEST_F(Recipients, PastedValuesFindTheirColumns) {
  // The list has Nom before Email, and the cases bring the values in other arrangements. Headings
  // decide where there are some, otherwise the cells with addresses do. A formula that failed
  // counts as an empty cell, an empty line makes no row, and a line break inside quotes becomes a
  // blank.
  ask.LeavesTicks = true;
  const struct {
    const char *what, *text;
    std::vector<std::string> names, addresses;
  } cases[] = {
      {"addresses alone", "a@x.example\n\nb@x.example\n", {"", ""}, {"a@x.example", "b@x.example"}},
      {"in the list's order", "A\ta@x.example\n", {"A"}, {"a@x.example"}},
      {"in another order", "a@x.example\tA\n", {"A"}, {"a@x.example"}},
      {"with a header", "E-mail\tPays\tNom\na@x.example\tFrance\tA\n", {"A"}, {"a@x.example"}},
      {"a formula that failed", "#N/A\ta@x.example\n#DIV/0!\tb@x.example\n", {"", ""}, {"a@x.example", "b@x.example"}},
      {"a note beside the address", "a@x.example (gone)\tA\n", {"A"}, {"a@x.example (gone)"}},
      {"a line break in a cell", "\"A\nB\"\ta@x.example\n", {"A B"}, {"a@x.example"}},
  };
  for (const auto &[what, text, names, addresses] : cases) {
    Open("Nom\tEmail\r\n");
    recipients.InsertLines(-1, RowsOfSpreadsheet(TextOfSpreadsheet(text), {0, 1}, List()));
    EXPECT_EQ(Values("Nom"), names) << what;
    EXPECT_EQ(Values("Email"), addresses) << what;
  }
}

TEST_F(Recipients, PeopleWithoutHeadingsBeginInTheChosenColumn) {
  // Without headings a block begins in the chosen column if it fits there: three cells from First
  // fill First, Last and Email. A block as wide as the list fills whole rows whatever was chosen.
  // Four cells don't fit from Last on, so they begin at the first column, and the address still
  // goes to Email. In the last case two columns hold addresses; the second one has the person's
  // own, and the other stays out of Email.
  const struct {
    const char *what, *text, *chosen, *row;
  } cases[] = {
      {"where the block belongs", "Max\tMuster\tm@x.example\n", "First", "||Max|Muster|m@x.example"},
      {"whole rows", "7\tHerr\tMax\tMuster\tm@x.example\n", "First", "7|Herr|Max|Muster|m@x.example"},
      {"no room there", "7\tHerr\tMax\tm@x.example\n", "Last", "7|Herr|Max||m@x.example"},
      {"the address first", "m@x.example\tMax\tMuster\n", "First", "||Max|Muster|m@x.example"},
      {"beside the addresses", "Max\tMuster\tm@x.example\n", "Email", "||Max|Muster|m@x.example"},
      {"behind who has brought them", "Paul\tkim@x.example\tp@x.example\nSue\t\tm@x.example\n", "First",
       "||Sue||m@x.example"},
  };
  for (const auto &[what, text, chosen, row] : cases) {
    Open("No\tTitle\tFirst\tLast\tEmail\r\n");
    const TRow last = recipients.InsertLines(-1, RowsOfSpreadsheet(text, {0, 1, 2, 3, 4}, List(), Field(chosen)));
    std::vector<std::string> values;
    for (int field = 0; field < 5; ++field) values.emplace_back(last.GetField(field));
    EXPECT_EQ(Join(values).substr(1), row) << what;
  }
}

// What was copied has to come back unchanged. Quotes are doubled and the cell is put in quotes;
// "=b(1)" gets an apostrophe, so that a spreadsheet doesn't take it for a formula. The first
// column holds an address too, and pasting must leave it in Chef instead of taking it for the
// person's own.
TEST_F(Recipients, TextThatWasCopiedFillsTheSameColumnsAgain) {
  Open("Chef\tEmail\tNote\tEnvoyé\r\nboss@x.example\ta@x.example\t\t1\r\n\tb@x.example\t\t\r\n");
  List().Get(0).SetField(Field("Note"), "\"Ann\", 5\"");
  List().Get(1).SetField(Field("Note"), "=b(1)");
  const std::vector<int> shown = {Field("Chef"), Field("Email"), Field("Note")};
  const std::string text = TextForSpreadsheet({List().Get(0), List().Get(1)}, shown);
  EXPECT_EQ(text, "boss@x.example\ta@x.example\t\"\"\"Ann\"\", 5\"\"\"\r\n\tb@x.example\t'=b(1)");
  recipients.InsertLines(-1, RowsOfSpreadsheet(TextOfSpreadsheet(text), shown, List()));
  EXPECT_THAT(Values("Chef"), ElementsAre("boss@x.example", "", "boss@x.example", ""));
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example", "b@x.example", "a@x.example", "b@x.example"));
  EXPECT_THAT(Values("Note"), ElementsAre("\"Ann\", 5\"", "=b(1)", "\"Ann\", 5\"", "=b(1)"));
}

// Four ways lead into the list, and each has to report and mark the same two people: c@x has no
// complete domain, and "gone" beside an address may be a refusal. The comma in b@x,example is
// mended, so that one doesn't count.
TEST_F(Recipients, RowsThatCannotBeWrittenToAreToldWhicheverWayTheyCome) {
  ask.LeavesTicks = true;
  const std::string rows = "Email\tNom\nb@x,example\tB\nc@x\tC\nd@x.example gone\tD\n";
  const std::function<void()> ways[] = {
      [&] {
        recipients.InsertLines(0, RowsOfSpreadsheet(rows, {0, 1}, List()));
      },
      [&] {
        // Cells are pasted without headings, so the first line is cut off.
        recipients.SetCells({List().Get(0)}, {0, 1}, rows.substr(rows.find('\n') + 1));
      },
      [&] { recipients.Complete(RecipientsTextImport(rows, "list.txt")); },
      [&] { recipients.ReplaceWith(RecipientsTextImport(rows, "list.txt")); }};
  for (const auto &add : ways) {
    Open("Email\tNom\r\na@x.example\tA\r\n");
    ask.Asked.clear();
    add();
    ASSERT_FALSE(ask.Asked.empty());
    EXPECT_THAT(ask.Asked.back(), HasSubstr("can't be used: 2")) << &add - ways;
    EXPECT_EQ(recipients.View.MarkedCount(), 2);
  }
}

// Words beside an address may be a place, a name or a refusal, and a person decides who is written
// to. "Annecy" and "Max" are ticked beforehand, "wants nothing more" is not. Each way into the
// list has to ask the same question with the same ticks.
TEST_F(Recipients, WhoseAddressComesWithWordsIsWrittenToWhenAPersonSaysSo) {
  const std::string rows = "Email\tNom\nodette@x.example (Annecy)\tO\nkurt@x.example (wants nothing more)\tK\n"
                           "Max: max@x.example\tM\nd@x.example\tD\n";
  const std::pair<const char *, std::function<void()>> ways[] = {
      {"as rows",
       [&] {
         recipients.InsertLines(-1, RowsOfSpreadsheet(rows, {0, 1}, List()));
       }},
      {"into cells",
       [&] {
         recipients.SetCells({}, {0, 1}, rows.substr(rows.find('\n') + 1));
       }},
      {"added", [&] { recipients.Complete(RecipientsTextImport(rows, "list.txt")); }},
      {"instead", [&] { recipients.ReplaceWith(RecipientsTextImport(rows, "list.txt")); }}};
  for (const auto &[way, add] : ways)
    for (const bool isAnswered : {true, false}) {
      SCOPED_TRACE(std::string(way) + (isAnswered ? ", answered" : ", left"));
      Open("Email\tNom\r\na@x.example\tA\r\n");
      if (isAnswered) ask.AnswerTicks(std::vector{true, false, true});
      else ask.AnswerTicks(std::nullopt);
      add();
      std::vector<std::string> asked;
      for (const auto &[name, remark, text, isTicked] : ask.Ticks.rows)
        asked.push_back(name + "|" + text + (isTicked ? "|ticked" : ""));
      EXPECT_THAT(asked, ElementsAre("odette@x.example|Annecy|ticked", "kurt@x.example|wants nothing more",
                                     "max@x.example|Max|ticked"));
      std::vector<std::string> addresses = Values("Email");
      // Five rows are the old one and four new ones. Without the old one the expectation is the
      // same as for a list that was replaced.
      if (List().GetCount() == 5) addresses.erase(addresses.begin());
      // Without an answer nothing is decided: the three cells keep their words and stay marked.
      if (!isAnswered) {
        EXPECT_THAT(addresses, ElementsAre("odette@x.example (Annecy)", "kurt@x.example (wants nothing more)",
                                           "Max: max@x.example", "d@x.example"));
        EXPECT_EQ(recipients.View.MarkedCount(), 3);
        continue;
      }
      EXPECT_THAT(addresses, ElementsAre("odette@x.example", "kurt@x.example (wants nothing more)", "max@x.example",
                                         "d@x.example"));
      EXPECT_EQ(recipients.View.MarkedCount(), 1);
      // The words that leave the address aren't thrown away but go to the column Notes.
      EXPECT_THAT(Values("Notes"), testing::IsSupersetOf({"Annecy", "", "Max", ""}));
      // The keys have to be those of the addresses without their words, or what was sent to these
      // people couldn't be found again.
      for (const TRow row : List().Rows())
        EXPECT_EQ(row.GetField(List().GetFieldByContent(ContentKind::Md5)), KeyOfAddress(row.GetField(0), List()));
      ask.Answer(Modal::Yes);                                      // should a question come about their results
      recipients.Complete(RecipientsTextImport(rows, "list.txt")); // nobody is asked twice
      // One Undo for each of the two imports. The column Notes came with the first one and has to
      // go with it.
      recipients.Undo();
      recipients.Undo();
      EXPECT_THAT(Values("Email"), ElementsAre("a@x.example"));
      EXPECT_EQ(Field("Notes"), -1);
    }
}

TEST_F(Recipients, WhatIsPastedFindsItsPlaceInAListThatAColleagueHasSavedMeanwhile) {
  // Opens another list while the question is on the screen, so the rows and column numbers with
  // which the command began are out of date when the answer comes.
  struct TSlowPerson : TScriptedAsk {
    std::function<void()> Meanwhile;
    std::optional<std::vector<bool>> AskTicks(const TTicksQuestion &question) override {
      Meanwhile();
      return std::vector(question.rows.size(), true);
    }
  } person;
  TRecipients list(campaign, person);
  const std::string before = "Email\tNom\r\na@x.example\tA\r\nb@x.example\tB\r\n", cells = "c@x.example (Lyon)\tC\n";
  for (const char *now : {"Email\tNom\r\nd@x.example\tD\r\n", "Nom\tVille\tEmail\r\nD\tUlm\td@x.example\r\n"}) {
    person.Meanwhile = [&] { Open(now); };
    Open(before);
    // The row that was meant is gone, and nobody else's may be overwritten, so nothing is pasted.
    list.SetCells({List().Get(0)}, {0, 1}, cells);
    EXPECT_THAT(Values("Email"), ElementsAre("d@x.example")) << "over whom it was not pasted";
    Open(before);
    list.InsertLines(2, {.Lines = cells, .Columns = {0, 1}});
    EXPECT_EQ(Values("Email")[0], "d@x.example");
    EXPECT_EQ(Values("Nom")[0], "D");
    EXPECT_EQ(List().GetCount(), Field("Ville") < 0 ? 2 : 1);
  }
}

// Odette has the message, and Kurt was deleted by hand, but both now come with a place beside the
// address. Only without these words can they be recognised, so both checks have to follow the
// answer about the ticks. Odette must stay reached and Kurt must stay out, whichever way they
// come.
TEST_F(Recipients, WhoHasTheMessageOrWasDeletedIsKnownWhenHisAddressComesWithWords) {
  const std::string row = "odette@x.example (Annecy)\tO\nkurt@x.example (Lyon)\tK\n", rows = "Email\tNom\n" + row;
  const std::function<void()> ways[] = {[&] {
                                          recipients.InsertLines(-1, {.Lines = row, .Columns = {0, 1}});
                                        },
                                        [&] {
                                          recipients.SetCells({}, {0, 1}, row);
                                        },
                                        [&] { recipients.Complete(RecipientsTextImport(rows, "list.txt")); },
                                        [&] { recipients.ReplaceWith(RecipientsTextImport(rows, "list.txt")); }};
  for (const auto &add : ways) {
    SCOPED_TRACE(&add - ways);
    Open("Email\tNom\tEnvoyé\r\nodette@x.example\tO\t1\r\nkurt@x.example\tK\t\r\nann@x.example\tA\t\r\n");
    ask.Answer(Modal::Yes);
    ASSERT_TRUE(recipients.DeleteRows({List().Get(1)}, TRecipients::Asking::Always));
    ask.Asked.clear();
    ask.AnswerTicks(std::vector{true, true});
    ask.Always = Modal::Yes; // he stays out; who has it keeps it
    add();
    EXPECT_THAT(ask.Asked, Contains(HasSubstr("was taken out")));
    for (const TRow person : List().Rows()) {
      EXPECT_EQ(IsSent(person), person.GetField(0) == "odette@x.example") << person.GetField(0);
      EXPECT_NE(person.GetField(0), "kurt@x.example");
    }
  }
}

// The words go to Notes while no text uses that column. With {Notes} in the message, "talks a lot"
// would be printed in somebody's letter, so a column Notes_1 is made, and the next paste uses it
// again instead of adding another.
TEST_F(Recipients, WordsBesideAddressesDoNotComeIntoTheMessage) {
  Open("Email\tNotes\r\na@x.example\tVIP\r\n");
  const auto paste = [&](const char *cell) {
    ask.AnswerTicks(std::vector{true});
    recipients.InsertLines(-1, {.Lines = cell, .Columns = {0}});
  };
  paste("b@x.example (Lyon)\n");
  EXPECT_THAT(Values("Notes"), ElementsAre("VIP", "Lyon"));
  campaign.Content.SetText("Hello {Notes}");
  paste("c@x.example (talks a lot)\n");
  paste("d@x.example (bald)\n");
  EXPECT_THAT(Values("Notes"), ElementsAre("VIP", "Lyon", "", ""));
  EXPECT_THAT(Values("Notes_1"), ElementsAre("", "", "talks a lot", "bald"));
}

TEST_F(Recipients, OfHundredsThoseWithTheSameWordsAreOneRow) {
  Open("Email\tNom\r\n");
  std::string list = "Email\n";
  // i % 3 is 0 for 100 of the 300 people, who get "gestorben"; the other 200 get "Kunde". Equal
  // words share a row of the question: one person and 199 others. The second row isn't ticked, so
  // its 100 people stay marked.
  for (int i = 0; i < 300; ++i)
    list += "p" + std::to_string(i) + "@x.example (" + (i % 3 ? "Kunde" : "gestorben") + ")\n";
  ask.AnswerTicks(std::vector{true, false});
  recipients.ReplaceWith(RecipientsTextImport(list, "list.txt"));
  ASSERT_EQ(ask.Ticks.rows.size(), 2U);
  EXPECT_EQ(ask.Ticks.rows[0].remark, "and 199 others with the same words");
  EXPECT_FALSE(ask.Ticks.rows[1].ticked);
  EXPECT_EQ(recipients.View.MarkedCount(), 100);
}

TEST_F(Recipients, CopiedRowsFindTheirColumnsAfterOthersCame) {
  Open("Email\tNom\tEnvoyé\r\na@x.example\tA\t1\r\n");
  const std::string row = List().Get(0).Getline();
  // The captions are noted when the row is copied. With Ville put in front each value stands one
  // place further on, so only the captions can tell where the copied ones belong.
  const std::vector<std::string> captions = campaign.Captions();
  List().InsertColumn(0, FieldType::Str, ContentKind::None, "Ville");
  recipients.InsertLines(-1, RowsOfCampaign(row, captions, true, List()));
  EXPECT_THAT(Values("Nom"), ElementsAre("A", "A"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "1"));
  List().Clear();
  // `false` marks rows of another campaign: their 1 says nothing about this one and is dropped.
  recipients.InsertLines(-1, RowsOfCampaign("b@x.example\tB\t1", {"Email", "Nom", "Envoyé"}, false, List()));
  EXPECT_THAT(Values("Envoyé"), ElementsAre(""));
}

// Import

TEST_F(Recipients, AnImportedListTakesThePlaceOfTheOldOneWhenItIsSaved) {
  // An import changes the list in memory, and the file keeps the old one until the campaign is
  // saved. Equal captions are told apart by endings: the three columns become Nom, Nom_0 and
  // Nom_1, so the 3 stands in Nom_1.
  Open("Email\r\nold@x.example\r\n");
  EXPECT_EQ(recipients.SrcSelectText(File("l.txt", "Email;Nom;Nom;Nom;2024\na@x.example;1;2;3;4\n")), 1);
  EXPECT_THAT(ask.Asked, ElementsAre("Recipients imported: 1"));
  EXPECT_EQ(List().Get(0).GetField(Field("Nom_1")), "3");
  EXPECT_EQ(List().Fields()[4].Content, ContentKind::None);
  EXPECT_THAT(ReadFile(listFile), HasSubstr("old@x.example"));
  EXPECT_TRUE(campaign.IsDirty());
  ASSERT_TRUE(campaign.Save(folder, ask));
  EXPECT_THAT(ReadFile(listFile), HasSubstr("a@x.example\t1\t2\t3\t4\t"));
}

// No heading speaks of addresses, so the person is asked, and `likely` proposes Contact, whose
// values look like some. With two columns of addresses another reason is given. Where no column
// has any, nothing is proposed and the choice is left open.
TEST_F(Recipients, ThePersonSaysWhichColumnHoldsTheAddresses) {
  Open("");
  dialogs.column = 1;
  recipients.SrcSelectText(File("l.txt", "Ville;Contact\nLyon;a@x.example\n"));
  EXPECT_THAT(dialogs.offered, ElementsAre("Ville", "Contact"));
  EXPECT_EQ(dialogs.likely, 1);
  EXPECT_EQ(dialogs.why, Loc("qsImportEmailColNotFound"));
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example"));
  EXPECT_THAT(Values("MD5"), ElementsAre(KeyOfAddress("a@x.example", List())));
  recipients.SrcSelectText(File("two.txt", "Lui;Elle\na@x.example;b@x.example\n"));
  EXPECT_EQ(dialogs.why, Loc("qsImportEmailCols"));
  dialogs.column = {};
  recipients.SrcSelectText(File("none.txt", "Nom;Ville\nAnn;Lyon\n"));
  EXPECT_EQ(dialogs.likely, std::nullopt) << "the names stay names";
}

/// Who has said no at the former address is asked about.
TEST_F(Recipients, TheOwnListTellsWhoHasAnotherAddressWhenItComesBack) {
  Open("Email\tNom\tEnvoyé\tMD5\r\nhans@x.example\tHans\t1\t\r\n");
  const std::string key = KeyOfAddress("hans@x.example", List());
  std::vector<std::string> moved;
  QObject::connect(&recipients, &TRecipients::PeopleMoved, [&](const std::vector<TMovedPerson> &people) {
    for (const auto &[former, address] : people) moved.push_back(former + " " + address);
  });
  recipients.SrcSelectText(
      File("own.txt", "Email\tNom\tEnvoyé\tMD5\nnew@x.example\tHans\t1\t" + key + "\nb@x.example\tB\t\t\n"));
  EXPECT_THAT(moved, ElementsAre(key + " new@x.example"));
}

/// Nobody is written to at the first one who has the message, or has said no, at the other.
TEST_F(Recipients, OfSeveralAddressesInACellTheFirstIsUsed) {
  // The first address stays in Email and the other goes to a new column Email_1. The message went
  // to the second one, so the row has to count as sent, or Anna would get it twice. The move is
  // announced from the key of the second address to the first.
  ask.LeavesTicks = true;
  const std::string first = "anna@x.example", second = "a.berg@y.example", cell = first + "; " + second;
  std::vector<std::string> moved;
  QObject::connect(&recipients, &TRecipients::PeopleMoved, [&](const std::vector<TMovedPerson> &people) {
    for (const auto &[former, address] : people) moved.push_back(former + " " + address);
  });
  const std::string list = "Email\tNom\n" + cell + "\tAnna Berg\nbob@x.example\tBob\n";
  for (const bool isAdded : {false, true}) {
    Open("Email\tNom\tEnvoyé\r\n" + second + "\tAnna Berg\t1\r\n");
    ask.Asked.clear(), moved.clear();
    if (!isAdded) ask.Answer(Modal::Yes); // don't write again
    if (isAdded) recipients.Complete({.List = RecipientsTextImport(list, "l").List});
    else recipients.SrcSelectText(File("l.txt", list));
    // An added row stands behind the one that was there, so each index is one higher than after a
    // replacement.
    const TRow row = List().Get(isAdded ? 1 : 0);
    EXPECT_EQ(row.GetField(Field("Email")), first);
    EXPECT_EQ(row.GetField(Field("Email_1")), second);
    EXPECT_TRUE(IsSent(row));
    EXPECT_FALSE(IsSent(List().Get(isAdded ? 2 : 1)));
    EXPECT_THAT(moved, Contains(KeyOfAddress(second, List()) + " " + first));
    EXPECT_THAT(ask.Asked,
                Contains(HasSubstr("People with several addresses: 1. They get messages at the first one only. "
                                   "The others are in the column \"Email_1\".|" +
                                   cell + " → " + first)));
  }
  // Correcting a list that was opened with such a cell splits it in the same way, and Undo puts
  // both addresses back into one cell.
  Open("Email\tNom\r\n" + cell + "\tAnna Berg\r\n");
  moved.clear();
  recipients.MarkDest(recipients.View, MarkRule::Correct);
  EXPECT_THAT(Values("Email"), ElementsAre(first));
  EXPECT_THAT(moved, ElementsAre(KeyOfAddress(second, List()) + " " + first));
  recipients.History.Undo();
  EXPECT_THAT(Values("Email"), ElementsAre(cell));
  // The second address also stands alone with "unsubscribed" beside it. Choosing the first one
  // could then get round a refusal, so the cell stays as it is.
  recipients.SrcSelectText(File("no.txt", "Email\n" + cell + "\n" + second + " (unsubscribed)\n"));
  EXPECT_THAT(Values("Email"), Contains(cell)) << "a person decides";
}

// Blanks separate addresses as well as semicolons do. Typed or pasted, the cell is split without a
// question, unlike an import, which reports it.
TEST_F(Recipients, OfSeveralAddressesThatAreTypedOrPastedTheFirstIsUsed) {
  std::vector<std::string> moved;
  QObject::connect(&recipients, &TRecipients::PeopleMoved, [&](const std::vector<TMovedPerson> &people) {
    for (const auto &[former, address] : people) moved.push_back(former + " " + address);
  });
  for (const std::string cell : {"anna@x.example a.berg@y.example", "anna@x.example; a.berg@y.example"}) {
    const std::pair<const char *, std::function<void()>> ways[] = {
        {"into a cell", [&] { Type(0, "Email", cell); }},
        {"into cells",
         [&] {
           recipients.SetCells({List().Get(0)}, {0, 1}, cell + "\tAnna\n");
         }},
        {"as a row",
         [&] {
           recipients.InsertLines(0, {.Lines = cell + "\tAnna\n", .Columns = {0, 1}});
         }},
        {"into the form",
         [&] {
           // In the form each letter arrives by itself, and the first address is complete long
           // before the second begins. The cell may therefore be split only when the typing is
           // over, which OfferToClean stands for here.
           for (size_t i = 1; i <= cell.size(); ++i) recipients.TypeInto(List().Get(0), 0, cell.substr(0, i));
           EXPECT_EQ(List().Get(0).GetField(0), cell) << "more may follow";
           recipients.OfferToClean();
         }},
    };
    for (const auto &[way, run] : ways) {
      SCOPED_TRACE(cell + " " + way);
      Open("Email\tNom\r\nold@x.example\tAnna\r\nbob@x.example\tBob\r\n");
      moved.clear(), ask.Asked.clear();
      run();
      EXPECT_EQ(Values("Email")[0], "anna@x.example");
      EXPECT_EQ(Values("Email_1")[0], "a.berg@y.example");
      EXPECT_THAT(moved, Contains(KeyOfAddress("a.berg@y.example", List()) + " anna@x.example"));
      EXPECT_THAT(ask.Asked, IsEmpty());
      // TakeMoved gives the addresses that were replaced by hand. A new row replaces none, so the
      // rest is skipped for it.
      const auto corrected = recipients.TakeMoved();
      if (way == std::string("as a row")) continue;
      ASSERT_EQ(corrected.size(), 1U);
      EXPECT_EQ(corrected[0].Former + " " + corrected[0].Address, "old@x.example anna@x.example");
      // The second person's other address goes to the Email_1 that exists already, and no further
      // column appears.
      Type(1, "Email", "bob@x.example rob@x.example");
      EXPECT_THAT(Values("Email_1"), ElementsAre("a.berg@y.example", "rob@x.example"));
    }
  }
  // Ann was deleted at the first address of the cell. It has to be split before deleted people are
  // looked for, or nobody would recognise her. Yes leaves her out, and Zoe comes in alone.
  Open("Email\tNom\r\nann@x.example\tAnn\r\nbob@x.example\tBob\r\n");
  ASSERT_TRUE(recipients.DeleteRows({List().Get(0)}, TRecipients::Asking::WhenItMatters));
  ask.Answer(Modal::Yes); // she stays out
  recipients.InsertLines(-1, {.Lines = "ann@x.example; ann@y.example\tAnn\nzoe@x.example\tZoe\n", .Columns = {0, 1}});
  EXPECT_THAT(Values("Email"), ElementsAre("bob@x.example", "zoe@x.example"));
}

// Results and letter belong to the old list. Cancel keeps that list and gives -1, No takes the new
// list and keeps the results, and Yes lets both results and letter go.
TEST_F(Recipients, ANewListAsksWhatBecomesOfTheResults) {
  for (const auto &[answer, email, letter] : {std::tuple(Modal::Cancel, "old@x.example", "7"),
                                              {Modal::No, "a@x.example", "7"},
                                              {Modal::Yes, "a@x.example", ""}}) {
    Open("Email\r\nold@x.example\r\n");
    ForcePath(folder + "Tracking/");
    // The campaign has results when this file exists, so each round has to write it again after
    // the Yes of another.
    WriteFile(folder + CampaignFile::TrackingResults, "DT");
    campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Tracking.Id = "7"; });
    ask.Answer(answer);
    EXPECT_EQ(recipients.SrcSelectText(File("l.txt", "Email\na@x.example\n")), answer == Modal::Cancel ? -1 : 1);
    EXPECT_THAT(Values("Email"), ElementsAre(email));
    EXPECT_EQ(campaign.Preferences.Tracking.Id, letter);
    EXPECT_EQ(campaign.HasResults(), answer != Modal::Yes);
  }
}

TEST_F(Recipients, WhatIsNoListGetsAClearAnswerAndChangesNothing) {
  Open("Email\r\nold@x.example\r\n");
  // Each case has to end with -1, a message that tells the reason, and an untouched list. The
  // overlong line in line.txt is its third, which the message names. The picture's length is given
  // as 16 because its bytes contain zeros, at which the text would otherwise end.
  const struct {
    std::string name, content, answer;
  } cases[] = {
      {"list.xlsx", "PK\x03\x04 and so on", "\"list.xlsx\" isn't a text file"},
      {"phone.vcf", "BEGIN:VCARD\nFN:Ann\nEMAIL:a@x.example\nEND:VCARD\n", "contains contact cards"},
      {"photo.txt", std::string("\x89PNG\r\n\x1A\n\0\0\0\rIHDR", 16), "isn't a text file"},
      {"long.txt", std::string(3 << 20, 'a'), "it has no line breaks"},
      {"line.txt", "Email\r\na@x.example\r\n" + std::string(3 << 20, 'a') + "\r\n", "Line 3 of \"line.txt\""},
      {"wide.txt", "Email" + std::string(5000, ';') + "\n", "more than a thousand columns"},
      {"empty.txt", "", "doesn't contain any recipients"},
      {"header.txt", "Email;Nom\n", "doesn't contain any recipients"},
      {"missing.txt", "", "doesn't contain any recipients"},
  };
  for (const auto &[name, content, answer] : cases) {
    EXPECT_EQ(recipients.SrcSelectText(File(name, content)), -1) << name;
    EXPECT_THAT(ask.Asked.back(), HasSubstr(answer)) << name;
  }
  EXPECT_THAT(Values("Email"), ElementsAre("old@x.example"));
  EXPECT_FALSE(campaign.IsDirty());
}

// The single entry in `ask.Asked` is the closing report, so nothing was asked. In the second case
// the headings are UTF-8, but \xE9 isn't valid there, so that line is read as Windows-1252. In the
// phone book "E-mail 1 - Type" holds "Home" and mustn't be taken for the address. The formula
// around 0472 is removed while its zero stays.
TEST_F(Recipients, ListsOfOtherProgramsAreReadWithoutAQuestion) {
  const struct {
    const char *what, *content, *column, *value;
  } cases[] = {
      {"a spreadsheet's Windows-1252", "Pr\xE9nom;Adresse e-mail\nZo\xE9;a@x.example\n", "Prénom", "Zoé"},
      {"UTF-8 with a line of Windows-1252", "Prénom;Email\nZo\xE9;a@x.example\n", "Prénom", "Zoé"},
      {"a line for the separator", "sep=;\r\nVille;Mail\r\nLyon;a@x.example\r\n", "Ville", "Lyon"},
      {"a title, and rows without values", "Clients 2024;;\n;;\nNom;Email;Ville\n;;\nA;a@x.example;Lyon\n", "Ville",
       "Lyon"},
      {"bars between the fields", "Nom|E-Mail-Adresse|Ort\nA|a@x.example|Bonn\n", "Ort", "Bonn"},
      {"zeros kept by a formula", "Tel;Email\n=\"0472\";a@x.example\n", "Tel", "0472"},
      {"a phone book", "Name,E-mail 1 - Type,E-mail 1 - Value\nAnn,Home,a@x.example\n", "Name", "Ann"},
      {"addresses alone", "a@x.example\n", "Email", "a@x.example"},
  };
  for (const auto &[what, content, column, value] : cases) {
    Open("");
    ask.Asked.clear();
    EXPECT_EQ(recipients.SrcSelectText(File("l.csv", content)), 1) << what;
    EXPECT_THAT(ask.Asked, ElementsAre("Recipients imported: 1")) << what;
    EXPECT_THAT(Values("Email"), ElementsAre("a@x.example")) << what;
    EXPECT_THAT(Values(column), ElementsAre(value)) << what;
  }
}

// Ville is called Town in the new list, so {ville} in the message would find no column. The report
// has to name it; {Email} still has one and isn't mentioned.
TEST_F(Recipients, FieldsThatLoseTheirColumnAreTold) {
  Open("Email\tVille\tNom\r\na@x.example\tLyon\tA\r\n");
  campaign.Content.SetText("{ville} {Email}");
  recipients.SrcSelectText(File("l.csv", "Email;Town;Nom\na@x.example;Lyon;A\n"));
  EXPECT_THAT(ask.Asked.back(), HasSubstr("fields that no longer have a column: {Ville}."));
}

TEST_F(Recipients, ImportedSentFlagsMayBeThoseOfAnotherCampaign) {
  const std::string results = File("l.csv", "Email;Envoyé\na@x.example;1\nb@x.example;\ne@x.example;2\n");
  for (const auto &[answer, count, sent] : {std::tuple(Modal::Yes, 3, ElementsAre("", "", "2")),
                                            {Modal::No, 3, ElementsAre("1", "", "2")},
                                            {Modal::Cancel, -1, ElementsAre("", "", "")}}) {
    Open("");
    ask.Asked.clear();
    ask.Answer(answer);
    EXPECT_EQ(recipients.SrcSelectText(results), count);
    EXPECT_THAT(ask.Asked.front(), HasSubstr("it wasn't this one"));
    if (count < 0) continue;
    EXPECT_THAT(Values("Envoyé"), sent);
    EXPECT_THAT(ask.Asked.back(), HasSubstr("bounced, and to whom nothing will be sent: 1.|\te@x.example"));
  }
  Open("Email\tEnvoyé\r\na@x.example\t1\r\n");
  ask.Asked.clear();
  recipients.SrcSelectText(results);
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("don't get it a second time: 1.|\ta@x.example"))) << "its own";
  recipients.List().Clear();
  // A date is no flag. The file's column is kept under the name Field_Envoyé, and the campaign's
  // own Envoyé starts empty.
  recipients.SrcSelectText(File("l.csv", "Email;Envoyé\nc@x.example;12/03/2024\nd@x.example;\n"));
  EXPECT_THAT(Values("Field_Envoyé"), ElementsAre("12/03/2024", ""));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("", ""));
}

// These bytes make sense in more than one charset, so the person has to choose. Without a choice
// the import stops with -1 after this one question.
TEST_F(Recipients, ACharsetThatMayBeAnotherIsAskedFor) {
  Open("");
  ask.AnswerChoice(std::nullopt);
  EXPECT_EQ(recipients.SrcSelectText(File("l.csv", "\xC8\xEC\xFF;Email\n\xC0\xED\xED\xE0;a@x.example\n")), -1);
  EXPECT_THAT(ask.Asked, SizeIs(1));
}

// Cells that a short row lacks are empty, and surplus cells get columns of their own: the 1 in the
// second row is its third value, at index 2.
TEST_F(Recipients, RowsMayDifferInTheirColumns) {
  Open("");
  EXPECT_EQ(recipients.SrcSelectText(File("l.csv", "Email;Nom\na@x.example;A\nb@x.example;B;1;x\nc@x.example\n")), 3);
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example", "b@x.example", "c@x.example"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("", "", ""));
  EXPECT_EQ(List().Get(1).GetField(2), "1");
}

TEST_F(Recipients, CancelKeepsTheOldList) {
  Open("Email\r\nold@x.example\r\n");
  // 60,000 lines of about 80 bytes are nearly 5 MB, enough for the reading to go through several
  // steps, so that stopping at the third falls into the middle of it. The list read so far mustn't
  // take the old one's place.
  std::string large = "Email\n";
  for (int i = 0; i < 60000; ++i)
    large += "person" + std::to_string(i) + "@a-longer-domain.example, and a remark that takes some more room here\n";
  ask.StopAtStep(3);
  EXPECT_EQ(recipients.SrcSelectText(File("l.txt", large)), -1);
  EXPECT_THAT(Values("Email"), ElementsAre("old@x.example"));
}

/// A list on its way in.
TImportedList Imported(const std::string &text) {
  TImportedList imported = RecipientsTextImport(text, "list.csv");
  // The campaign keeps this name as its last imported file.
  imported.Source = "list.csv";
  return imported;
}

TEST_F(Recipients, WhoWasDeletedByHandComesBackOnlyWhenSomebodySaysSo) {
  // `answer` has no value where no question may come. The check inside covers both directions: B
  // is asked about exactly when an answer was given.
  const auto import = [&](bool adds, std::optional<int> answer) {
    TImportedList shop = Imported("Email;Nom\na@x.example;A\nB@x.example;B\nc@x.example;C\n");
    ask.Asked.clear();
    if (answer) ask.Answer(*answer);
    const int count = adds ? recipients.Complete(shop) : recipients.ReplaceWith(shop);
    EXPECT_EQ(!ask.Asked.empty() && ask.Asked[0].find("B@x.example (B)") != std::string::npos, answer.has_value());
    return count;
  };
  Open("Email\tNom\r\na@x.example\tA\r\nb@x.example\tB\r\nc@x.example\tC\r\nc@x.example\tC\r\n");
  recipients.MarkDest(recipients.View, MarkRule::Duplicates);
  ask.Answer(Modal::Yes);
  recipients.DeleteMarked(recipients.View);
  recipients.DeleteRows({List().Get(1)});
  const std::string file = List().Text();
  EXPECT_EQ(import(true, Modal::Cancel), -1);
  // Yes leaves him out, so 2 of 3 people are added; No lets him in, and Cancel adds nobody.
  EXPECT_EQ(import(true, Modal::Yes), 2);
  EXPECT_THAT(Values("Nom"), ElementsAre("A", "C", "A", "C"));
  EXPECT_EQ(import(false, Modal::Yes), 2);
  Open(file); // another day
  EXPECT_EQ(import(false, Modal::No), 3);
  // Undo takes the answer back with the import, so the question comes again. After a No that
  // stands, further imports don't ask, even when the list is opened anew.
  recipients.Undo();
  EXPECT_EQ(import(false, Modal::No), 3) << "that was taken back";
  EXPECT_EQ(import(true, std::nullopt), 3);
  Open(file);
  EXPECT_EQ(import(true, std::nullopt), 3) << "nobody is asked twice";
}

TEST_F(Recipients, WhoWasDeletedIsAskedAboutWhenAListIsPasted) {
  const auto paste = [&](int answer) {
    ask.Asked.clear();
    ask.Answer(answer);
    recipients.InsertLines(
        -1, RowsOfSpreadsheet("c@x.example\tC\nB@x,example\tB\n", {Field("Email"), Field("Nom")}, List()));
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("B@x.example (B)")));
  };
  Open("Email\tNom\r\na@x.example\tA\r\nb@x.example\tB\r\nd@x.example\tD\r\n");
  const std::string cut = List().Get(1).Getline();
  recipients.DeleteRows({List().Get(1)});
  paste(Modal::Cancel);
  EXPECT_THAT(Values("Nom"), ElementsAre("A", "D"));
  paste(Modal::Yes);
  EXPECT_THAT(Values("Nom"), ElementsAre("A", "D", "C"));
  // Undo removes C and leaves the deletion of B as it was, so a later paste still asks about him.
  recipients.Undo();
  EXPECT_THAT(Values("Nom"), ElementsAre("A", "D")) << "he doesn't come back so";
  ask.Asked.clear();
  // Rows cut from this campaign are put back on purpose, so no question comes.
  recipients.InsertLines(1, RowsOfCampaign(cut, campaign.Captions(), true, List()));
  EXPECT_THAT(ask.Asked, IsEmpty()) << "cut and pasted";
  EXPECT_THAT(Values("Nom"), ElementsAre("A", "B", "D"));
  recipients.Undo();
  paste(Modal::No);
  EXPECT_THAT(Values("Nom"), ElementsAre("A", "D", "C", "B"));
}

// Taking away somebody's address amounts to deleting him, while correcting it doesn't. What counts
// is how the cell ends up: empty or without an address leads to a question, another address does
// not.
TEST_F(Recipients, WhoseAddressWasEmptiedComesBackOnlyWhenSomebodySaysSo) {
  const std::string file = "Email\tNom\r\nann@x.example\tAnn\r\nbob@x.example\tBob\r\ncid@x.example\tCid\r\n";
  const auto isAskedAbout = [&](const std::string &person) {
    ask.Asked.clear();
    if (!person.empty()) ask.Answer(Modal::Yes);
    recipients.Complete(Imported("Email;Nom\nann@x.example;Ann\nzoe@x.example;Zoe\n"));
    // If nobody is expected, no question may come; otherwise it has to be exactly one that names
    // the person.
    return person.empty() ? ask.Asked.empty() : ask.Asked.size() == 1 && ask.Asked[0].find(person) != std::string::npos;
  };
  const auto typeAll = [&](std::string from, const std::string &to) { // letter by letter, as in the person's form
    while (!from.empty()) from.pop_back(), recipients.TypeInto(List().Get(0), Field("Email"), from);
    for (size_t i = 1; i <= to.size(); ++i) recipients.TypeInto(List().Get(0), Field("Email"), to.substr(0, i));
  };
  const std::pair<const char *, std::function<void()>> ways[] = {
      {"empties the cell", [&] { Type(0, "Email", ""); }},
      {"writes a word there", [&] { Type(0, "Email", "gone"); }},
      {"empties it in the form", [&] { typeAll("ann@x.example", ""); }},
      {"pastes blanks",
       [&] {
         recipients.SetCells({List().Get(0), List().Get(1)}, {Field("Email")}, " \n \n");
       }},
      {"takes a correction back", [&] { Type(0, "Email", ""), Type(0, "Email", "an@x.example"), recipients.Undo(); }},
  };
  for (const auto &[what, run] : ways) {
    Open(file);
    run();
    Open(List().Text()); // another day
    EXPECT_TRUE(isAskedAbout("ann@x.example (Ann)")) << "who " << what;
  }
  for (const auto &correct : {std::function<void()>([&] { Type(0, "Email", "an@x.example"); }),
                              std::function<void()>([&] { Type(0, "Email", ""), Type(0, "Email", "an@x.example"); }),
                              std::function<void()>([&] { typeAll("ann@x.example", "an@x.example"); })}) {
    // Deleted people outlast Open, so the file is emptied, or Ann would still be known from the
    // ways above.
    WriteFile(folder + CampaignFile::Deleted, "");
    Open(file);
    correct();
    EXPECT_TRUE(isAskedAbout(""));
  }
}

// A shop's list still has the address from before the correction, so the deletion has to count for
// that one too.
TEST_F(Recipients, WhoWasCorrectedAndThenDeletedIsAskedAboutAtTheFormerAddress) {
  for (const bool isSaved : {false, true})
    for (const bool isDeleted : {false, true}) {
      SCOPED_TRACE(std::string(isSaved ? "saved between, " : "") + (isDeleted ? "deleted" : "emptied"));
      WriteFile(folder + CampaignFile::Deleted, "");
      Open("Email\tNom\r\nann@x.example\tAnn\r\nbob@x.example\tBob\r\n");
      Type(0, "Email", "ann@new.example");
      // TakeMoved hands out the corrections noted so far, as happens when the campaign is saved.
      // The way back from the new address to the old one has to be known after that as well.
      if (isSaved) recipients.TakeMoved();
      if (isDeleted) recipients.DeleteRows({List().Get(0)});
      else Type(0, "Email", "");
      if (isSaved) recipients.TakeMoved();
      ask.Asked.clear();
      ask.Answer(Modal::Yes);
      EXPECT_EQ(recipients.Complete(Imported("Email;Nom\nann@x.example;Ann\nzoe@x.example;Zoe\n")), 1);
      EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("ann@x.example")));
    }
}

// Ann came with two addresses and is removed by way of the first. A list that knows her only by
// the second has to bring the question too, whether she was deleted, blocked or emptied. Abort is
// the button that blocks for all campaigns, and it has to hand over both addresses.
TEST_F(Recipients, WhoIsDeletedIsSoAtHisSecondAddressToo) {
  std::vector<std::string> blocked;
  // The comma keeps the list of people and then gives true, which reports that they could be
  // blocked.
  recipients.AddressLists.Block = [&](const std::vector<std::string> &people) { return blocked = people, true; };
  for (const char *way : {"deleted", "blocked", "emptied"}) {
    SCOPED_TRACE(way);
    WriteFile(folder + CampaignFile::Deleted, "");
    Open("Email\r\n");
    ASSERT_EQ(recipients.ReplaceWith(Imported("Email;Nom\nann@x.example, lee@y.example;Ann\nbob@x.example;Bob\n")), 2);
    ask.Answer(way == std::string("blocked") ? Modal::Abort : Modal::Yes);
    if (way == std::string("emptied")) Type(0, "Email", "");
    else recipients.DeleteRows({List().Get(0)}, TRecipients::Asking::Always);
    ask.Asked.clear();
    ask.Answer(Modal::Yes);
    EXPECT_EQ(recipients.Complete(Imported("Email;Nom\nlee@y.example;Ann\nzoe@x.example;Zoe\n")), 1);
    EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("lee@y.example")));
  }
  EXPECT_THAT(blocked, ElementsAre("ann@x.example", "lee@y.example"));
}

TEST_F(Recipients, WhoHasTheMessageDoesNotGetItAtHisSecondAddress) {
  for (const char *way : {"replaced", "added", "pasted"}) {
    SCOPED_TRACE(way);
    Open("Email\r\n");
    ASSERT_EQ(recipients.ReplaceWith(Imported("Email\nann@x.example, lee@y.example\nbob@x.example\n")), 2);
    campaign.Reached.RazSent(List(), true);
    ask.Asked.clear();
    const std::string text = "lee@y.example\nbob@x.example\n";
    if (way == std::string("replaced")) ask.Answer(Modal::Yes), recipients.ReplaceWith(Imported("Email\n" + text));
    else if (way == std::string("added")) recipients.Complete(Imported("Email\n" + text));
    else recipients.InsertLines(-1, {text, {Field("Email")}});
    EXPECT_EQ(campaign.SentCount(), List().GetCount()) << testing::PrintToString(ask.Asked);
  }
}

TEST_F(Recipients, AColumnOfAddressesThatIsPastedBringsNobodyBackUnasked) {
  Open("Email\tNom\r\na@x.example\tA\r\nb@x.example\tB\r\nc@x.example\tC\r\n");
  Type(1, "Email", "");
  const auto paste = [&](int answer) {
    ask.Answer(answer);
    recipients.SetCells({List().Get(0), List().Get(1)}, {Field("Email")}, "an@x.example\nb@x.example\n");
    return Values("Email");
  };
  EXPECT_THAT(paste(Modal::Cancel), ElementsAre("a@x.example", "", "c@x.example"));
  EXPECT_THAT(paste(Modal::Yes), ElementsAre("an@x.example", "", "c@x.example"));
  EXPECT_THAT(paste(Modal::No), ElementsAre("an@x.example", "b@x.example", "c@x.example"));
}

TEST_F(Recipients, AFewPeopleWhoAreDeletedByHandCanBeBlockedForAllCampaigns) {
  std::vector<std::string> blocked;
  // Stands for a blocklist that can't be written: Block is called and gives false. The rows must
  // then stay, or the person would believe that Ann is blocked.
  bool canWrite = false;
  recipients.AddressLists.Block = [&](const std::vector<std::string> &people) { return blocked = people, canWrite; };
  Open("Email\r\nann@x.example - stop\r\nann@x.example\r\nb@x.example\r\nb@x.example\r\nc@x.example\r\n");
  const auto remove = [&](int answer) {
    ask.Asked.clear();
    ask.Answer(answer);
    return recipients.DeleteRows({List().Get(0)}, TRecipients::Asking::Always);
  };
  EXPECT_FALSE(remove(Modal::No));
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr(Loc("qsDeleteHereOnly"))));
  EXPECT_THAT(blocked, IsEmpty());
  EXPECT_FALSE(remove(Modal::Abort)) << "the list can't be written";
  canWrite = true;
  EXPECT_TRUE(remove(Modal::Abort));
  // One row has words beside the address, yet the list gets the bare address, and only once.
  EXPECT_THAT(blocked, ElementsAre("ann@x.example"));
  EXPECT_THAT(Values("Email"), ElementsAre("b@x.example", "b@x.example", "c@x.example")) << "in all rows";
  // Copies are deleted because they are copies, not because of the person, so blocking isn't
  // offered.
  recipients.MarkDest(recipients.View, MarkRule::Duplicates);
  ask.Answer(Modal::No);
  recipients.DeleteMarked(recipients.View);
  EXPECT_THAT(ask.Asked.back(), Not(HasSubstr(Loc("qsDeleteHereOnly"))));
}

TEST_F(Recipients, WhoComesBackFromADeletionStaysBlockedAndThePersonIsTold) {
  // std::less<> lets `contains` look for a string_view without making a string of it.
  std::set<std::string, std::less<>> blocked;
  recipients.AddressLists.Block = [&](const std::vector<std::string> &people) {
    return blocked.insert(people.begin(), people.end()), true;
  };
  recipients.AddressLists.IsInBlackList = [&](std::string_view address) { return blocked.contains(address); };
  // The blocklist lies outside the campaign, so Undo can bring Ann's row back but not unblock her.
  // The person has to hear that she still gets nothing.
  Open("Email\r\nann@x.example\r\nbob@x.example\r\n");
  ask.Answer(Modal::Abort);
  ASSERT_TRUE(recipients.DeleteRows({List().Get(0)}, TRecipients::Asking::Always));
  // A later change of somebody else: the first Undo takes back just this and has nothing to tell.
  Type(0, "Email", "bo@x.example");
  ask.Asked.clear();
  recipients.Undo();
  EXPECT_THAT(ask.Asked, IsEmpty());
  recipients.Undo();
  EXPECT_THAT(Values("Email"), ElementsAre("ann@x.example", "bob@x.example"));
  EXPECT_THAT(ask.Asked, ElementsAre(HasSubstr("ann@x.example")));
  EXPECT_THAT(blocked, ElementsAre("ann@x.example"));
  recipients.Redo();
  ask.Answer(Modal::No); // she comes back
  EXPECT_EQ(recipients.Complete(Imported("Email\nann@x.example\ncarl@x.example\n")), 2);
  EXPECT_THAT(ask.Asked, Contains(AllOf(HasSubstr("still blocked"), HasSubstr("ann@x.example"))));
  // The first Undo takes back the import and the second the deletion. Ann is no longer blocked by
  // then, so her return needs no message.
  recipients.Undo();
  ask.Asked.clear();
  blocked.clear(); // by hand, in the blocklist
  recipients.Undo();
  EXPECT_THAT(ask.Asked, IsEmpty());
}

// When a whole list comes back, the choice of a group that hid some of its rows no longer applies.
// A row that stayed hidden would be out of the person's sight, so Undo and Redo show them all.
TEST_F(Recipients, AListThatComesBackHidesNobody) {
  Open("Email\r\na@x.example\r\nb@y.example\r\n");
  List().Get(1).SetFlag(RowFlag::Shown, false); // a group is chosen
  ASSERT_EQ(recipients.ReplaceWith(Imported("Email\nc@x.example\nd@x.example\n")), 2);
  List().Get(0).SetFlag(RowFlag::Shown, false);
  recipients.Undo();
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example", "b@y.example"));
  EXPECT_EQ(List().GetFlagCount(RowFlag::Shown), 2);
  recipients.Redo();
  EXPECT_EQ(List().GetFlagCount(RowFlag::Shown), 2);
}

TEST_F(Recipients, AListThatIsDeletedToComeAnewAsksNothing) {
  Open("Email\tNom\r\na@x.example\tA\r\nb@x.example\tB\r\nc@x.example\tC\r\n");
  recipients.DeleteRows({List().Get(0)});
  recipients.Undo();
  ask.Answer(Modal::Yes);
  recipients.DeleteRows({List().Get(0), List().Get(1), List().Get(2)});
  EXPECT_EQ(recipients.ReplaceWith(Imported("Email;Nom\na@x.example;A\nb@x.example;B\nd@x.example;D\n")), 3);
  EXPECT_THAT(ask.Asked, SizeIs(2));
}

TEST_F(Recipients, APersonWhoWasReachedIsAddedAsReached) {
  Open("Email\tPrénom\tCode_postal\tEnvoyé\r\na@x.example\tAnn\t1\t1\r\nb@x.example\tBob\t2\t\r\n");
  EXPECT_EQ(recipients.Complete(Imported("Courriel;PRENOM;Code postal;Envoyé\nA@x.example;Ann;75001;12/03/2024\n"
                                         "Carl <c@x.example>;;01234;\n")),
            2);
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example", "b@x.example", "A@x.example", "c@x.example"));
  EXPECT_THAT(Values("Prénom"), ElementsAre("Ann", "Bob", "Ann", ""));
  EXPECT_THAT(Values("Code_postal"), ElementsAre("1", "2", "75001", "01234"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "", "1", ""));
  EXPECT_EQ(List().Get(3).GetField(Field("MD5")), KeyOfAddress("c@x.example", List()));
  EXPECT_EQ(campaign.Preferences.LastImportFile, "list.csv");
}

// Moved ties the key of a former address to a new one. Ann's 1 goes over to her new address, so
// she doesn't get the message twice. Bob's 2 doesn't: it came back from the old address, so he has
// yet to get it at the new one.
TEST_F(Recipients, WhoHasItFromAFormerAddressIsAddedAsReached) {
  Open("Email\tEnvoyé\r\nann@x.example\t1\r\nbob@x.example\t2\r\n");
  TImportedList imported = Imported("Email\nann@new.example\nbob@new.example\n");
  for (const char *name : {"ann", "bob"})
    imported.Moved.push_back(
        {KeyOfAddress(std::string(name) + "@x.example", List()), std::string(name) + "@new.example"});
  EXPECT_EQ(recipients.Complete(imported), 2);
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "2", "1", "")) << "Bob's came back";
}

// 998 columns share a caption of 1000 letters, which is hard both for telling them apart and for
// pairing them. The second import finds these columns in place and has to pair with them instead
// of adding more. std::clock measures processor time, so other programs disturb the limit less.
TEST_F(Recipients, AThousandColumnsAreAddedAndPairedInAMoment) {
  Open("Email\r\na@x.example\r\n");
  dialogs.pair = [](TColumnPairs &pairs) { return pairs.AddAllCols() >= 0; };
  const std::string column = ";" + std::string(1000, 'V');
  const std::string header = "Email" + Replace(std::string(998, '.'), ".", column);
  const std::clock_t start = std::clock();
  for (const char *who : {"b", "c"})
    EXPECT_EQ(recipients.Complete(Imported(header + "\n" + who + "@x.example" + Replace(column, "V", "") + "d\n")), 1);
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
  EXPECT_THAT(Values(column.substr(1)), ElementsAre("", "d", "d"));
}

// Email and 999 further columns in 1000 rows make a million values, which are brought in twice,
// once in place of the old list and once as an addition.
TEST_F(Recipients, AWideListIsRenewedInAMoment) {
  std::string list = "Email";
  for (int column = 0; column < 999; ++column) list += ";C" + std::to_string(column);
  for (int row = 0; row < 1000; ++row) {
    list += "\np" + std::to_string(row) + "@x.example";
    for (int column = 0; column < 999; ++column) list += ";" + std::to_string(row) + "." + std::to_string(column);
  }
  Open("Email\r\n");
  const std::clock_t start = std::clock();
  EXPECT_EQ(recipients.ReplaceWith(Imported(list)), 1000);
  EXPECT_EQ(recipients.Complete(Imported(list)), 1000);
  EXPECT_LT(std::clock() - start, 8 * CLOCKS_PER_SEC)
      << "a minute when each value is looked for from the row's beginning";
}

// Abbreviations, accents, the order of words and even the language may differ. The list's own
// caption is kept, with blanks as underscores, and has to hold the values of both rows.
TEST_F(Recipients, ColumnsArePairedHoweverTheirNamesAreWritten) {
  for (const auto &[here, there] : {std::pair("Kundennr", "Kunden-Nr."),
                                    {"Kundennummer", "Kunden-Nr."},
                                    {"Customer number", "Customer No."},
                                    {"Numéro client", "N° client"},
                                    {"Client n°", "N° client"},
                                    {"Cliente núm.", "Número cliente"},
                                    {"Nº socio", "Socio nº"},
                                    {"Kundennummer", "Customer ID"}}) {
    SCOPED_TRACE(there);
    campaign.SetDirty(false);
    Open("Email\t" + std::string(here) + "\r\na@x.example\t1\r\n");
    EXPECT_EQ(recipients.Complete(Imported("Email;" + std::string(there) + "\nb@x.example;2\n")), 1);
    EXPECT_THAT(Values(Replace(here, " ", "_")), ElementsAre("1", "2"));
  }
}

TEST_F(Recipients, NamesAreAddedInTheColumnsOfTheList) {
  // The file has whole names and the list two columns. "Becker, Anna" is turned round at its
  // comma, and in "Anna de la Vega" the small words go with the last name.
  Open("Email\tVorname\tName\r\na@x.example\tAnna\tBecker\r\nb@x.example\tBernd\tBach\r\n");
  EXPECT_EQ(recipients.Complete(Imported("Name;E-Mail\n\"Becker, Anna\";a@x.example\nAnna de la Vega;c@x.example\n")),
            2);
  EXPECT_THAT(Values("Vorname"), ElementsAre("Anna", "Bernd", "Anna", "Anna"));
  EXPECT_THAT(Values("Name"), ElementsAre("Becker", "Bach", "Becker", "de la Vega"));

  campaign.SetDirty(false);
  // The other way round: first and last name from the file are joined, because the list has one
  // column for both.
  Open("Email\tName\r\na@x.example\tAnna Becker\r\n");
  EXPECT_EQ(recipients.Complete(Imported("Vorname;Name;E-Mail\nAnna;Becker;a@x.example\nCleo;Cramm;c@x.example\n")), 2);
  EXPECT_THAT(Values("Name"), ElementsAre("Anna Becker", "Anna Becker", "Cleo Cramm"));
}

TEST_F(Recipients, ColumnsArePairedByPlace) {
  Open("Email\tNom\r\na@x.example\tAnn\r\n");
  // `pair` plays the dialog: it gets the proposed pairs, may change them, and returns whether to
  // go on. Email and Nom are paired already, so AddAllCols has two columns left. The second pair
  // then takes Nom_0, so the list gets "Bob" instead of "Bell".
  dialogs.pair = [](TColumnPairs &pairs) {
    EXPECT_EQ(pairs.Pairs().size(), 2u);
    EXPECT_EQ(pairs.AddAllCols(), 2); // the second "Nom" and "Ville"
    pairs.Choose(1, pairs.Source().Fields().FindByCaption("Nom_0"));
    return true;
  };
  EXPECT_EQ(recipients.Complete(Imported("Email;Nom;Nom;Ville\nb@x.example;Bell;Bob;Lyon\n")), 1);
  EXPECT_THAT(Values("Nom"), ElementsAre("Ann", "Bob"));
  EXPECT_THAT(Values("Ville"), ElementsAre("", "Lyon"));

  // Nothing is left to bring over when each pair is set to Nothing, so the result is -1, the same
  // as when the dialog is cancelled.
  dialogs.pair = [](TColumnPairs &pairs) {
    for (size_t i = 0; i < pairs.Pairs().size(); ++i) pairs.Choose(static_cast<int>(i), TColumnPairs::Nothing);
    return true;
  };
  EXPECT_EQ(recipients.Complete(Imported("Email;Nom\nc@x.example;C\n")), -1);
  dialogs.pair = [](TColumnPairs &) { return false; };
  EXPECT_EQ(recipients.Complete(Imported("Email;Nom\nc@x.example;C\n")), -1);

  dialogs.pair = [](TColumnPairs &pairs) {
    EXPECT_TRUE(pairs.AllNeededFieldsAssociated());
    pairs.Choose(0, TColumnPairs::Nothing);
    EXPECT_FALSE(pairs.AllNeededFieldsAssociated());
    return false;
  };
  TImportedList contacts = Imported("Email;Nom\nc@x.example;C\n");
  // Makes the pair of the address compulsory, so AllNeededFieldsAssociated turns false as soon as
  // that pair is given up.
  contacts.NeedsAddress = true;
  EXPECT_EQ(recipients.Complete(std::move(contacts)), -1);
  // Of the four attempts only the first has added a person; the three that gave -1 left the list
  // alone.
  EXPECT_EQ(List().GetCount(), 2);
}
