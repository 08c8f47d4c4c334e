/*
 * Runs the commands for columns (renaming, changing what a column holds, deleting it, filling in
 * greetings) on a real campaign, with scripted answers in place of a person. A test opens a list
 * from tab-separated text, queues answers in `ask` or `dialogs`, calls `columns`, then reads the
 * list, the campaign's texts and the questions asked. Answers have to be queued before the call
 * that needs them. `columns` and `recipients` work on the same campaign, so a renaming made
 * through one is undone through the other.
 */
#include "recipients/RecipientColumns.h"
#include "recipients/GreetingColumn.h"
#include "recipients/OpenCampaign.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class RecipientColumns : public OpenCampaign {
protected:
  // Queues one entry for each time the naming dialog will appear; a refused name makes it appear
  // again, so some tests pass two. Assigning instead of appending drops entries that an earlier
  // call left over. The result is false when the column keeps its old properties.
  bool Name(const std::string &caption, std::deque<TColumnNaming> answers) {
    dialogs.namings = std::move(answers);
    return columns.ColumnProperties(Field(caption));
  }
  TRecipientColumns columns{campaign, recipients, ask};
};

// The old name is put in the HTML source, the text, the subject, a rule and the language setting,
// and has to change in each. The text says {ville}, so fields are found whatever their capitals.
TEST_F(RecipientColumns, ANewNameIsCarriedThroughTheCampaign) {
  Open("Email\tVille\r\na@x.example\tLyon\r\n");
  campaign.Content.SetSource("<p>{Ville}</p>");
  campaign.Content.SetText("{ville}");
  campaign.Content.Change([](TMessageRecords &message) { message.HeaderInfos.Subject = "Hello {Ville}"; });
  campaign.References.AddReference("offer");
  campaign.References.AddContentReference("offer", "c", "text", false);
  campaign.References.GetContentWithName("offer", "c")->AddRule({.Field = "Ville", .Value = "Lyon"});
  campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Language.Column = "Ville"; });
  EXPECT_TRUE(Name("Ville", {{"Town", ContentKind::City}}));
  EXPECT_EQ(campaign.Content.GetSource(), "<p>{Town}</p>");
  EXPECT_EQ(campaign.Content.GetText(), "{Town}");
  EXPECT_EQ(campaign.Content.HeaderInfos.Subject, "Hello {Town}");
  EXPECT_EQ(campaign.References.GetContentWithName("offer", "c")->Rules[0].Field, "Town");
  EXPECT_EQ(campaign.Preferences.Language.Column, "Town");
  EXPECT_THAT(Values("Town"), ElementsAre("Lyon"));
}

TEST_F(RecipientColumns, ANewNameCanBeTakenBackWithWhatWasDoneBefore) {
  Open("Email\tPro\tSaldo\r\na@x.example\tb@x.example\t1\r\nc@x.example\td@x.example\t2\r\n");
  campaign.Content.SetText("{Email} {Saldo} {Pro}");
  recipients.DeleteRows({List().Get(0)});
  EXPECT_TRUE(Name("Saldo", {{"Guthaben", ContentKind::None}}));
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(Name("Pro", {{"", ContentKind::Email}})); // two columns get other names
  // Each text is the state after one more renaming. When Pro becomes the addresses it is called
  // Email, and the former Email becomes Field_0. Both fields have to change together: {Pro} to
  // {Email} first and then {Email} to {Field_0} would leave {Field_0} twice.
  const std::string texts[] = {"{Email} {Saldo} {Pro}", "{Email} {Guthaben} {Pro}", "{Field_0} {Guthaben} {Email}"};
  // The second round starts from what Redo has restored, so redone steps must be as complete as
  // the first ones.
  for (int time = 0; time < 2; ++time) {
    EXPECT_EQ(campaign.Content.GetText(), texts[2]);
    EXPECT_THAT(Values("Email"), ElementsAre("d@x.example"));
    recipients.Undo();
    EXPECT_EQ(campaign.Content.GetText(), texts[1]);
    EXPECT_THAT(Values("Email"), ElementsAre("c@x.example"));
    recipients.Undo();
    EXPECT_EQ(campaign.Content.GetText(), texts[0]);
    EXPECT_THAT(Values("Saldo"), ElementsAre("2"));
    // The oldest of the three steps is the deleted row, whose 1 comes back above the 2.
    recipients.Undo();
    EXPECT_THAT(Values("Saldo"), ElementsAre("1", "2"));
    for (int step = 0; step < 3; ++step) recipients.Redo();
  }
}

// Numbers, names that begin with Ref_ and the program's own captions are refused with a message,
// also in other capitals, as "email" shows.
TEST_F(RecipientColumns, ReservedAndTakenNamesAreRefused) {
  Open("Email\tVille\tNom\r\n");
  const struct {
    const char *name, *answer;
  } cases[] = {{"12", "\"12\" can't be"},
               {"-3", "\"-3\" can't be"},
               {"Ref_x", "\"Ref_x\" can't be"},
               {"Envoyé", "can't be"},
               {"email", "is reserved for"}};
  for (const auto &[name, answer] : cases) {
    EXPECT_FALSE(Name("Ville", {{name, ContentKind::None}})) << name;
    EXPECT_THAT(ask.Asked.back(), HasSubstr(answer));
  }
  // "nom" already belongs to the column Nom. No gives up; Yes asks for another name, so two
  // entries are queued, and the blank in "Ma ville" becomes an underscore.
  ask.Answer(Modal::No);
  EXPECT_FALSE(Name("Ville", {{"nom", ContentKind::None}}));
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(Name("Ville", {{"nom", ContentKind::None}, {"Ma ville", ContentKind::None}}));
  EXPECT_GE(Field("Ma_ville"), 0);
  EXPECT_FALSE(columns.ColumnProperties(Field("Envoyé")));
}

TEST_F(RecipientColumns, AnotherColumnBecomesThatOfTheAddresses) {
  Open("Email\tPro\tEnvoyé\r\na@x.example\tb@x.example\t1\r\nc@x.example\tC@x.example\t1\r\n");
  campaign.Content.SetText("{Email} {Pro}");
  ask.Answer(Modal::Yes);
  // The typed name has no effect here, because the column of the addresses is called Email.
  EXPECT_TRUE(Name("Pro", {{"whatever", ContentKind::Email}}));
  EXPECT_EQ(campaign.Content.GetText(), "{Field_0} {Email}");
  EXPECT_THAT(Values("Email"), ElementsAre("b@x.example", "C@x.example"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("", "1")); // only the second person was reached
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(Name("Field_0", {{"", ContentKind::Email}}));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "1"));
}

// Giving FirstName to Autre takes it from Prénom, so that a search by content has one answer.
TEST_F(RecipientColumns, AContentBelongsToOneColumn) {
  Open("Email\tPrénom\tAutre\r\n");
  EXPECT_TRUE(Name("Autre", {{"Autre", ContentKind::FirstName}}));
  EXPECT_EQ(List().GetFieldByContent(ContentKind::FirstName), Field("Autre"));
  EXPECT_EQ(List().GetFieldContent(Field("Prénom")), ContentKind::None);
}

TEST_F(RecipientColumns, TheSentColumnIsNeverDeleted) {
  Open("Email\tVille\tEnvoyé\r\na@x.example\tLyon\t1\r\n");
  // Yes is queued for the refused deletion too, so the refusal can't come from the person.
  ask.Answer(Modal::Yes);
  EXPECT_FALSE(columns.ColumnDeletion(Field("Envoyé")));
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(columns.ColumnDeletion(Field("Ville")));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1"));
}

// {ref_offer} brings in a text whose rule asks for Ville, so {Ville} is needed although the
// message never names it. Nobody needs Nom, and its question mentions no field.
TEST_F(RecipientColumns, DeletingAColumnTellsThatATextForSomeNeedsIt) {
  Open("Email\tVille\tNom\r\na@x.example\tLyon\tA\r\n");
  campaign.References.AddReference("offer");
  campaign.References.AddContentReference("offer", "c", "text", false);
  campaign.References.GetContentWithName("offer", "c")->AddRule({.Field = "Ville", .Value = "Lyon"});
  campaign.Content.SetText("{ref_offer}");
  for (const char *caption : {"Nom", "Ville"}) {
    ask.Answer(Modal::No);
    EXPECT_FALSE(columns.ColumnDeletion(Field(caption)));
  }
  EXPECT_THAT(ask.Asked, ElementsAre(testing::Not(HasSubstr("{")), HasSubstr("{Ville}")));
  const auto condition = [this] { return campaign.References.GetContentWithName("offer", "c")->Rules[0].Field; };
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(columns.ColumnDeletion(Field("Ville")));
  EXPECT_EQ(condition(), "Ville") << "for when it comes back";
}

TEST_F(RecipientColumns, GreetingsFollowFromFirstNames) {
  Open("Email\tPrenoms\r\na@x.example\tJean-Pierre\r\nb@x.example\tMaria\r\nc@x.example\tXqz\r\nd@x.example\t\r\ne@x."
       "example\tDominique\r\n");
  EXPECT_EQ(columns.UpdateGreetingColumn(true, List().Rows()), -1); // nobody says where the first names are
  EXPECT_THAT(dialogs.offered, ElementsAre("Prenoms")) << "the addresses stay addresses";
  // Counts among the offered columns, not those of the list: 0 is Prenoms, although Email stands
  // before it.
  dialogs.column = 0;
  const int greeting = columns.UpdateGreetingColumn(true, List().Rows());
  ASSERT_GE(greeting, 0);
  EXPECT_EQ(List().GetFieldByContent(ContentKind::FirstName), greeting + 1);
  // An unknown name and an empty one get no greeting, while Dominique, a name of men and women,
  // gets both.
  EXPECT_THAT(Values(List().getFieldCaption(greeting)), ElementsAre("Mr.", "Ms.", "", "", "Mr. or Ms."));
  // Typed greetings are brought into the usual form: "madam" becomes "Ms." and "< None >" empties
  // the cell. "Dr." stays as it was typed.
  recipients.SetCell(List().Get(0), greeting, "madam");
  recipients.SetCell(List().Get(1), greeting, "< None >");
  recipients.SetCell(List().Get(2), greeting, "Dr.");
  EXPECT_THAT(Values(List().getFieldCaption(greeting)), ElementsAre("Ms.", "", "Dr.", "", "Mr. or Ms."));
  // An update replaces the greetings the program could have written itself and leaves "Dr." alone.
  columns.UpdateGreetingColumn(true, List().Rows());
  EXPECT_THAT(Values(List().getFieldCaption(greeting)), ElementsAre("Mr.", "Ms.", "Dr.", "", "Mr. or Ms."));
}

// With false as the first argument the person is asked before a column is added, and No leaves
// list and campaign unchanged. The long list makes sure that a window opens during the work, and
// that it is a single one.
TEST_F(RecipientColumns, GroupingAddsNoColumnOfGreetingsUnasked) {
  std::string list = "Email\tPrénom\r\n";
  for (int i = 0; i < 50'000; ++i) list += "a" + std::to_string(i) + "@x.example\tMaria\r\n"; // it takes a moment
  Open(list);
  const int count = List().GetfieldCount();
  ask.Answer(Modal::No);
  EXPECT_EQ(columns.UpdateGreetingColumn(false, List().Rows()), -1);
  EXPECT_EQ(List().GetfieldCount(), count);
  EXPECT_FALSE(campaign.IsDirty());
  ask.Answer(Modal::Yes);
  const int windows = ask.Windows, greeting = columns.UpdateGreetingColumn(false, List().Rows());
  ASSERT_GE(greeting, 0);
  EXPECT_EQ(List().Get(49'999).GetField(greeting), "Ms.");
  EXPECT_EQ(ask.Windows, windows + 1);
  EXPECT_EQ(ask.Asked.size(), 2u);
  // Reset so that the next update can show that writing equal greetings is no change. It adds no
  // undo step either, which the single Undo below relies on.
  campaign.SetDirty(false);
  columns.UpdateGreetingColumn(true, List().Rows());
  EXPECT_FALSE(campaign.IsDirty()) << "they are there already";
  recipients.Undo();
  EXPECT_EQ(List().GetfieldCount(), count) << "one step";
}

// The caption alone would fit greetings, but "Head of sales" isn't one, so Title is left as it is
// and the greetings get a column of their own.
TEST_F(RecipientColumns, JobTitlesAreNoGreetings) {
  Open("Email\tTitle\tPrénom\r\na@x.example\tHead of sales\tMaria\r\n");
  ask.Answer(Modal::Yes); // another name for the column of greetings
  const int greeting = columns.UpdateGreetingColumn(true, List().Rows());
  EXPECT_EQ(List().Get(0).GetField(greeting), "Ms.");
  EXPECT_THAT(Values("Title"), ElementsAre("Head of sales"));
}

TEST_F(RecipientColumns, TheCampaignRemembersTheAnswerAboutGreetings) {
  Open("Email\tPrénom\tCivilité\r\na@x.example\tMaria\t\r\n");
  // One answer serves two calls: `noMore` has to keep the second from asking, and the choice is
  // stored with the campaign.
  ask.Answer({.button = Modal::No, .noMore = true});
  columns.UpdateGreetingColumn(false, List().Rows());
  columns.UpdateGreetingColumn(false, List().Rows());
  EXPECT_THAT(Values("Civilité"), ElementsAre(""));
  EXPECT_EQ(campaign.Preferences.NoMoreGreeting, 2);
}
