/*
 * Checks how the columns of a recipient list get distinct captions and their roles, and how a
 * campaign follows when captions change. NormaliseColumns works on a loaded list and returns pairs
 * of old and new names; ReplaceEverywhereNewNames takes such pairs and carries them into the text,
 * the settings and the references that the text shows. The last tests open, prepare and save whole
 * campaigns, where addresses, rules and sent flags have to survive all of this.
 */
#include "recipients/ColumnRules.h"
#include "data/ColumnPairs.h"
#include "message/ReferenceFiles.h"
#include "recipients/GoneLinks.h"
#include "recipients/GreetingColumn.h"
#include "recipients/OpenCampaign.h"
#include "shared/Loc.h"
#include <ctime>
#include <set>

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

namespace {

// Leaves out the columns for which IsOwn holds, so the tests compare the remaining captions, in
// the order of the list.
std::vector<std::string> OwnCaptions(const TDataList &list) {
  std::vector<std::string> captions;
  for (const TFieldDef &column : list.Fields())
    if (!column.IsOwn()) captions.push_back(column.GetCaption());
  return captions;
}

} // namespace

TEST(ColumnRules, EachCaptionStandsForOneColumn) {
  // The first column keeps the plain name and repeats get a number: three times Nom gives Nom,
  // Nom_0 and Nom_1. Blanks become underscores, so "Code postal" and "Code_postal" clash as well.
  // A list without a column of addresses gets Email at its end.
  const struct {
    const char *header;
    std::vector<std::string> captions;
  } cases[] = {
      {"Email\tNom\tNom\tNom", {"Email", "Nom", "Nom_0", "Nom_1"}},
      {"Email\tCode postal\tCode_postal", {"Email", "Code_postal", "Code_postal_0"}},
      {"courriel\tE-mail\tVille", {"Email", "E-mail", "Ville"}},
      {"Email\temail\tVille", {"Email", "Email_1", "Ville"}},
      {"Nom\tVille", {"Nom", "Ville", "Email"}},
  };
  for (const auto &[header, captions] : cases) {
    TDataList list;
    list.LoadFromText(std::string(header) + "\r\na\tb\r\n", {.Header = HeaderLine::Present});
    NormaliseColumns(list, {});
    EXPECT_THAT(OwnCaptions(list), ElementsAreArray(captions)) << header;
  }
}

/// People see the first of them as "E-mail", too.
TEST(ColumnRules, TwoColumnsOfAddressesCanBeTold) {
  // With the French texts loaded, the plain caption E-mail is taken, unlike in the test above: the
  // second such column becomes E-mail_2, and one taken over from another list E-mail_3.
  SetLanguage("fr");
  ASSERT_TRUE(LoadLanguage());
  TDataList list, other;
  list.LoadFromText("E-mail\tNom\tE-mail\r\na@x.example\tA\tb@x.example\r\n", {.Header = HeaderLine::Present});
  NormaliseColumns(list, {});
  EXPECT_THAT(OwnCaptions(list), ElementsAre("Email", "Nom", "E-mail_2"));
  other.LoadFromText("Email\tE-mail\r\nc@x.example\td@x.example\r\n", {.Header = HeaderLine::Present});
  TColumnPairs pairs(list, other);
  pairs.AddAllCols();
  pairs.MakeColumns(list);
  EXPECT_EQ(OwnCaptions(list).back(), "E-mail_3");
  // The language holds for the whole process, so it is put back for the tests that follow.
  SetLanguage("us");
  LoadLanguage();
}

TEST(ColumnRules, WhatFillsAColumnNeedsNoNewOne) {
  TDataList list, other;
  list.LoadFromText("Email\tTown\r\na@x.example\tKiel\r\n", {.Header = HeaderLine::Present});
  other.LoadFromText("Email\tPlace\tNote\r\nb@x.example\tBonn\tx\r\n", {.Header = HeaderLine::Present});
  TColumnPairs pairs(list, other);
  pairs.AddAllCols();
  // Each pair names a column of list and the column of other that fills it. Town now takes Place,
  // so just Note, column 2, still needs a new column.
  pairs.Choose(1, 1);
  EXPECT_EQ(pairs.Pairs(), (std::vector<TColumnPairs::TPair>{{0, 0}, {1, 1}, {TColumnPairs::New, 2}}));
}

TEST(ColumnRules, AnyCaptionsTakeAMoment) {
  constexpr int columns = 998;
  const auto header = [](const std::string &caption) {
    std::string line = "Email";
    for (int i = 0; i < columns; ++i) line += "\t" + caption;
    return line + "\r\n";
  };
  // In the third text the header and 30 rows have one field each, and only the row after them has
  // 999.
  std::string surplus = "a@x.example";
  for (int i = 0; i < columns; ++i) surplus += "\tb";
  std::string few = "Email\r\n"; // the first lines tell how many columns there are
  for (int i = 0; i < 30; ++i) few += "a@x.example\r\n";
  for (const std::string &text : {header(std::string(1000, 'V')), header("{}"), few + surplus}) {
    TDataList list;
    list.LoadFromText(text + "a@x.example\r\n", {.Header = HeaderLine::Present});
    // Trying the numbers from 0 again for each repeat would take about 998 * 997 / 2 = 497,503
    // attempts on captions of up to 1000 characters. The time limit guards against such growth.
    const std::clock_t start = std::clock();
    NormaliseColumns(list, {});
    EXPECT_LT(std::clock() - start, 3 * CLOCKS_PER_SEC) << text.substr(0, 20);
    const std::vector<std::string> captions = OwnCaptions(list);
    // As many different captions as columns, 998 and Email, so none occurs twice.
    EXPECT_EQ(std::set(captions.begin(), captions.end()).size(), columns + 1u);
  }
}

TEST(ColumnRules, AFreeColumnNeverBearsTheNameOfTheAddresses) {
  TDataList list;
  // The free column comes first and already bears the name, yet it gives way: it turns into
  // Email_0, and Courriel, which holds the addresses, into Email. The returned names follow the
  // order of the columns.
  list.InsertColumn(-1, FieldType::Str, ContentKind::None, "Email");
  list.InsertColumn(-1, FieldType::Str, ContentKind::Email, "Courriel");
  const TEquivNames names = NormaliseColumns(list, {});
  EXPECT_THAT(OwnCaptions(list), ElementsAre("Email_0", "Email"));
  EXPECT_EQ(names[0], (TEquivName{"Email", "Email_0"}));
  EXPECT_EQ(names[1], (TEquivName{"Courriel", "Email"}));
}

TEST(ColumnRules, EachTrackedLinkGivesEveryRowThreeFields) {
  TTrackedLinks links;
  links.TrackedLinksClear(true);
  links.AddTrackedLink("http://a.example/", false);
  links.AddTrackedLink("http://b.example/", false);
  TDataList list;
  list.LoadFromText("Email\r\na@x.example\r\n");
  const int before = list.Get(0).GetfieldCount();
  EXPECT_TRUE(AddLinksCols(list, links));
  // Nine fields are three for each of the numbers -1, 0 and 1: the two links added above, and -1,
  // which is there without being added.
  EXPECT_EQ(list.Get(0).GetfieldCount(), before + 9);
  EXPECT_EQ(list.Fields()[list.Fields().FindByCaption("FirstDate[-1]")].Content, ContentKind::FirstHitDate);
  EXPECT_FALSE(AddLinksCols(list, links));

  // A paste that is taken back leaves none behind but those with results.
  list.Get(0).SetField(list.Fields().FindByCaption("LastDate[0]"), "202501011200");
  TTrackedLinks left;
  left.TrackedLinksClear(true);
  // left has no added links but still has -1, so the columns of -1 stay even when empty. Among
  // those of links 0 and 1 only LastDate[0] holds a value, so it alone is kept.
  DropLinksCols(list, left);
  EXPECT_EQ(list.Fields().Header(' '), "Email -1 FirstDate[-1] LastDate[-1] LastDate[0]");
  EXPECT_EQ(list.Get(0).TabLine(), "a@x.example\t\t\t\t202501011200");
}

TEST(ColumnRules, SentFlagsAreFoundInAnyCharset) {
  // The byte E9 is é in Windows-1252, but another letter in 1251 and no whole character in UTF-8,
  // so the campaign's code page alone doesn't reveal the caption. Oui, true, VRAI, 1 and 2 count
  // as sent; 0, FAUX and an empty field don't. In the last case only the second of the two columns
  // holds the flag.
  const struct {
    const char *what, *file;
    int codePage;
  } cases[] = {
      {"Windows-1252 in a UTF-8 campaign", "Email\tEnvoy\xE9\r\na@x.example\tOui\r\nb@x.example\t\r\n", Utf8CodePage},
      {"Windows-1252 in a Russian campaign", "Email\tEnvoy\xE9\r\na@x.example\t1\r\nb@x.example\t\r\n", 1251},
      {"UTF-8 in a Windows-1252 campaign", "Email\tEnvoyé\r\na@x.example\ttrue\r\nb@x.example\t\r\n", 1252},
      {"spoilt by an export", "Email\tEnvoy?\r\na@x.example\t2\r\nb@x.example\t\r\n", 1252},
      {"without accent", "Email;ENVOYE\r\na@x.example; 1 \r\nb@x.example;0\r\n", Utf8CodePage},
      {"saved by a spreadsheet", "Email;Envoyé\r\na@x.example;VRAI\r\nb@x.example;FAUX\r\n", Utf8CodePage},
      {"in two columns", "Email\tEnvoy\xE9\tEnvoye\r\na@x.example\t\t1\r\nb@x.example\t\t\r\n", 1252},
  };
  for (const auto &[what, file, codePage] : cases) {
    TDataList list;
    list.SetCodePage(codePage);
    list.LoadFromText(file);
    NormaliseColumns(list, {});
    const int sent = list.Fields().FindByCaption("Envoyé");
    ASSERT_GE(sent, 0) << what;
    EXPECT_EQ(list.GetFieldContent(sent), ContentKind::Sent) << what;
    EXPECT_TRUE(IsSent(list.Get(0), sent)) << what;
    EXPECT_FALSE(IsSent(list.Get(1), sent)) << what;
  }
}

TEST(ColumnRules, FieldsBeyondTheLastColumnNeverBecomeSentFlags) {
  TDataList list;
  list.LoadFromText("Email\tNom\r\na@x.example\tA\r\nb@x.example\tB\t1\t\r\n",
                    {.Separator = '\t', .Header = HeaderLine::Present});
  while (list.GetfieldCount() > 2) list.DeleteColumn(2);
  // SetLine gives the row a third field while the list knows only two columns.
  list.Get(1).SetLine("b@x.example\tB\t1");
  NormaliseColumns(list, {});
  // The surplus field gets a column of its own and keeps its value at index 2. If the sent flags
  // were put there, this 1 would mark the recipient as already sent to.
  EXPECT_THAT(OwnCaptions(list).size(), 3u);
  EXPECT_EQ(list.Get(1).GetField(2), "1");
  EXPECT_FALSE(IsSent(list.Get(1), list.GetFieldByContent(ContentKind::Sent)));
}

TEST_F(OpenCampaign, PlaceholdersFollowColumnsThatChangedPlaces) {
  Open("Email\tA\tB\r\n");
  campaign.Content.SetText("{A} {B} {a}");
  campaign.ChangePreferences([](TCampaignPreferences &settings) { settings.Language.Column = "B"; });
  // The names are exchanged in one pass. One after the other, A to B and then B to A would leave
  // {A} in all three places. {a} is found as A whatever its case, and the language column follows
  // too.
  EXPECT_TRUE(ReplaceEverywhereNewNames(campaign, {{"A", "B"}, {"B", "A"}, {"C", "C"}}));
  EXPECT_EQ(campaign.Content.GetText(), "{B} {A} {B}");
  EXPECT_EQ(campaign.Preferences.Language.Column, "A");
  // A mere change of case and an empty old name replace nothing, so the result is false.
  EXPECT_FALSE(ReplaceEverywhereNewNames(campaign, {{"A", "a"}, {"", "New"}}));
}

TEST_F(OpenCampaign, TextsForSomeFollowTheColumnsThatTheyName) {
  campaign.References.AddReference("offer");
  campaign.References.AddReference("hidden");
  campaign.References.AddContentReference("offer", "all", "Hello {Town}", false);
  campaign.References.AddContentReference("hidden", "others", "In {Town}", false); // another campaign shows it
  // The text shows offer but not hidden, so only the content of offer takes the new name.
  campaign.Content.SetText("{ref_offer}");
  campaign.References.GetContentWithName("offer", "all")->AddRule({true, "Town", SeekKind::Equal, "Nice"});
  EXPECT_TRUE(ReplaceEverywhereNewNames(campaign, {{"Town", "City"}}));
  EXPECT_EQ(campaign.References.GetContentWithName("offer", "all")->Text, "Hello {City}");
  EXPECT_EQ(campaign.References.GetContentWithName("hidden", "others")->Text, "In {Town}");
}

TEST_F(OpenCampaign, ANameOfSeveralColumnsMeansTheFirst) {
  campaign.Content.SetText("{Nom} {Code postal}");
  // Nom stands for two columns and the first pair wins, so {Nom} stays as it is; the result is
  // true because of "Code postal".
  EXPECT_TRUE(ReplaceEverywhereNewNames(campaign, {{"Nom", "Nom"}, {"Nom", "Nom_0"}, {"Code postal", "Code_postal"}}));
  EXPECT_EQ(campaign.Content.GetText(), "{Nom} {Code_postal}");
}

TEST_F(OpenCampaign, RulesKeepAColumnWhoseCaptionIsMended) {
  TReferences references;
  references.AddReference("offer");
  references.AddContentReference("offer", "c", "text", false);
  // The rule already uses the mended caption while the list file still says "Code postal"; it must
  // come through the mending unchanged.
  references.GetContentWithName("offer", "c")->AddRule({.Field = "Code_postal", .Value = "69"});
  SaveRuleIntoFile(references, folder + CampaignFile::Rules);
  WriteFile(listFile, "Email\tCode postal\r\na@x.example\t69001\r\n");
  TCampaignDocument document;
  document.References = references;
  document.Load(folder);
  PrepareRecipients(document);
  EXPECT_EQ(document.References.GetContentWithName("offer", "c")->Rules.at(0).Field, "Code_postal");
}

TEST_F(OpenCampaign, AnOpenedListHasMendedAddressesAndTheirKeys) {
  Open("Email\tEnvoy\xE9\r\n a@x,example\t1\r\nnobody\t\r\n\t\r\nb@x.example\t\r\n");
  // The leading blank goes and the comma becomes a point. "nobody" is no address but stays, as
  // does the row without any.
  EXPECT_THAT(Values("Email"), ElementsAre("a@x.example", "nobody", "", "b@x.example"));
  EXPECT_THAT(Values("Envoyé"), ElementsAre("1", "", "", ""));
  // The capital A shows that the case of an address doesn't alter its key. A row without an
  // address has an empty key.
  EXPECT_THAT(Values("MD5"), ElementsAre(KeyOfAddress("A@x.example", List()), KeyOfAddress("nobody", List()), "",
                                         KeyOfAddress("b@x.example", List())));
  // Mending a list while opening it doesn't count as a change that needs saving.
  EXPECT_FALSE(campaign.IsDirty());
}

TEST_F(OpenCampaign, SentFlagsOutliveSavingInEveryCharset) {
  // Charsets such as windows-1251 and koi8-r have no é, so the caption Envoyé can't be written in
  // them as it stands.
  for (const char *charset : {"UTF-8", "iso-8859-1", "windows-1251", "big5", "iso-2022-jp", "koi8-r"}) {
    Open("Email\tEnvoy\xE9\r\na@x.example\t3\r\nb@x.example\t\r\n");
    campaign.Content.SetProjectCharset(charset);
    ASSERT_TRUE(campaign.Save(folder, ask)) << charset;
    // The round with the side file has to come first, since the second one deletes it and must
    // find the flag from the other files. The value 3 still counts as one recipient.
    for (const bool hasSideFile : {true, false}) {
      if (!hasSideFile) DeleteFile(folder + CampaignFile::RecipientColumns);
      TCampaignDocument document;
      document.Load(folder);
      PrepareRecipients(document);
      EXPECT_EQ(document.SentCount(), 1) << charset << hasSideFile;
    }
  }
}
