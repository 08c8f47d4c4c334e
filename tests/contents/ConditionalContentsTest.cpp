/*
 * Checks texts that readers get according to rules on their columns. A reference is what a mail
 * names as {ref_Name}; it holds several contents, each with a text and rules. The texts lie in
 * References.dat, shared between campaigns and programs and written at once, while the rules
 * belong to the campaign and are kept when it is saved. Many tests therefore change something,
 * restart or switch the campaign, and look at which half followed. Answers are queued in `ask`
 * before the call that asks for them.
 */
#include "contents/ConditionalContents.h"
#include "campaign/CampaignFiles.h"
#include "contents/OpenWorkspace.h"
#include "message/MergeFields.h"
#include "message/MsgBuilder.h"
#include "message/ReferenceFiles.h"
#include "recipients/Placeholders.h"
#include "recipients/RecipientColumns.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/StoredPaths.h"
#include <filesystem>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

// Used by most tests as it stands. AddForSome names the reference and its first content after the
// value, hence the many "Portland" below.
const TRegle inPortland{true, "City", SeekKind::Equal, "Portland"};

// An open workspace for each test. The accessors go through the pointer at every call, so no
// reference is kept across Restart().
class ConditionalContents : public testing::Test, protected TOpenWorkspace {
protected:
  TConditionalContents &contents() { return workspace->Contents; }
  TCampaign &campaign() { return workspace->Campaign; }
  // The raw file as another program would find it, not the texts in memory; a missing file reads
  // as empty.
  std::string Stored() const { return ReadFileIfExists(disk / "SUBPath/References.dat").value_or(""); }
  // Passes the present text as the former one, so saving sees no conflict and asks nothing. It
  // serves contents that are called like their reference.
  void Write(const char *reference, const std::string &text) {
    EXPECT_TRUE(contents().SaveContentText(reference, reference, text, Content(reference, reference).Text));
  }
  // A missing content is reported as a failure and replaced by an empty one, so the test goes on
  // instead of following a null pointer. What comes back refers to the stored content, not to a
  // copy.
  const TContenu &Content(const char *reference, const char *content) {
    const TContenu *found = contents().Content(reference, content);
    EXPECT_NE(found, nullptr) << reference << " " << content;
    static const TContenu none;
    return found ? *found : none;
  }
};

TEST_F(ConditionalContents, OneStepMakesTheTextWithItsReaders) {
  // The third value is the text for everybody else. Given, it makes a second content,
  // Everybody_else; left empty, as in the next call, it makes none, so Portland_2 has one content.
  // A name that is taken gets a number.
  EXPECT_EQ(contents().AddForSome({inPortland, "Our shop", "Our website"}), "Portland");
  EXPECT_EQ(contents().AddForSome({inPortland, "Another", ""}), "Portland_2");
  EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland});
  EXPECT_TRUE(IsForEverybody(Content("Portland", "Everybody_else").Rules.at(0)));
  EXPECT_EQ(contents().References().GetReferenceWithName("Portland_2")->Contents.size(), 1u);

  ask.AnswerText("Salem");
  contents().AddContent("Portland");
  // The order is now Portland, Salem, Everybody_else: the new content goes to index 1, before the
  // one that everybody matches.
  EXPECT_EQ(contents().References().GetReferenceWithName("Portland")->Contents.at(1).Name, "Salem")
      << "behind the text for everybody nobody would read it";
}

TEST_F(ConditionalContents, ARenamedReferenceKeepsItsPlaceholders) {
  contents().AddForSome({inPortland, "Our shop", ""});
  // This text itself names the other reference, so the rename must reach into stored texts as well
  // as into the mail.
  contents().AddForSome({{true, "City", SeekKind::Equal, "Salem"}, "{ref_Portland}!", ""});
  // Once in lower case and once inside a link: both must be found.
  campaign().Content.SetSource("<p>{ref_portland} <a href=\"http://x.example/?a={ref_Portland}\">x</a></p>");
  campaign().Content.SetText("{ref_Portland}");
  // Cleared so that the later check proves the rename itself marked the campaign as changed.
  campaign().SetDirty(false);
  ask.AnswerText("our shop");
  EXPECT_EQ(contents().RenameReference("Portland"), "our_shop");
  EXPECT_THAT(campaign().Content.GetSource(), HasSubstr("<p>{ref_our_shop} "));
  EXPECT_THAT(campaign().Content.GetSource(), HasSubstr("?a={ref_our_shop}"));
  EXPECT_EQ(campaign().Content.GetText(), "{ref_our_shop}");
  EXPECT_EQ(Content("Salem", "Salem").Text, "{ref_our_shop}!");
  EXPECT_TRUE(campaign().IsDirty());
  EXPECT_THAT(Stored(), HasSubstr("RefName_utf8=our_shop")) << "a crash must not part it from the saved campaign";

  // Names that differ just in case are one name, so nothing is renamed and the result is empty.
  ask.AnswerText("Our_Shop");
  EXPECT_EQ(contents().RenameReference("our_shop"), "") << "the same name";
}

TEST_F(ConditionalContents, NamesThatAreTakenOrCannotBeStoredAreAskedForAgain) {
  contents().AddForSome({inPortland, "Our shop", ""});
  // Three names are refused, each using up one answer: the first is taken, whatever its case, and
  // the others hold characters that cannot be stored. The fourth is accepted without its outer
  // spaces and with an underscore for the inner one. The literal with \x1F is split because the
  // escape would otherwise take in the b as a further hex digit.
  for (const char *typed : {"portland", "a¤b",
                            "a\x1F"
                            "b",
                            " New one "})
    ask.AnswerText(typed);
  EXPECT_EQ(contents().AddReference(), "New_one");
  for (const char *typed : {"PORTLAND", "Third"}) ask.AnswerText(typed);
  EXPECT_EQ(contents().RenameReference("New_one"), "Third");
  // Within a reference its contents need different names too, and again case doesn't count.
  for (const char *typed : {"portland", "Salem"}) ask.AnswerText(typed);
  EXPECT_EQ(contents().AddContent("Portland"), "Salem");
  for (const char *typed : {"portland", "Bend"}) ask.AnswerText(typed);
  EXPECT_EQ(contents().RenameContent("Portland", "Salem"), "Bend");
  // A cancelled question ends the matter even though a usable name was typed.
  ask.AnswerText(TTextAnswer{.confirmed = false, .value = "Eugene"});
  EXPECT_EQ(contents().AddReference(), "");
}

TEST_F(ConditionalContents, TextsKeepFollowingARenamedColumn) {
  contents().AddForSome({inPortland, "Our shop in {City}", ""});
  campaign().Content.SetSource("<p>{ref_Portland}</p>");
  TFieldDef &column = campaign().Recipients.Fields()[campaign().Recipients.Fields().FindByCaption("City")];
  column.FName = "Town";
  // Renaming the column alone changes no text; this call is given the old and the new name and
  // carries them into the placeholders.
  ReplaceEverywhereNewNames(campaign(), {{"City", "Town"}});
  EXPECT_EQ(Content("Portland", "Portland").Text, "Our shop in {Town}");
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // Writes the shared file once more after the save. The restart then shows that the saved new
  // name has survived this.
  contents().AddForSome({{true, "Town", SeekKind::Equal, "Salem"}, "Another", ""});
  Restart();
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Spring/"));
  EXPECT_EQ(Content("Portland", "Portland").Text, "Our shop in {Town}");
}

/// Other campaigns share the texts, and this one isn't saved.
TEST_F(ConditionalContents, ARenamedColumnLeavesNoTraceWithoutItsCampaign) {
  contents().AddForSome({inPortland, "Our shop in {City}", ""});
  contents().AddForSome({{true, "City", SeekKind::Equal, "Salem"}, "Hello", ""});
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  TFieldDef &column = campaign().Recipients.Fields()[campaign().Recipients.Fields().FindByCaption("City")];
  column.FName = "Town";
  ReplaceEverywhereNewNames(campaign(), {{"City", "Town"}});
  Write("Salem", "Hello {Town}"); // stored at once, with all others
  contents().AddForSome({{true, "Town", SeekKind::Equal, "Bend"}, "In {Town}", ""});
  // The file still says {City} throughout, even in the two texts typed with {Town} after the
  // rename, because the campaign that renamed the column isn't saved.
  EXPECT_THAT(Stored(), Not(HasSubstr("{Town}")));

  // Read back while that campaign is open, the texts must speak of {Town} again, although the file
  // says {City}.
  contents().LoadReferences();
  const auto texts = [&] {
    return std::array{Content("Portland", "Portland").Text, Content("Salem", "Salem").Text,
                      Content("Bend", "Bend").Text};
  };
  EXPECT_THAT(texts(), ElementsAre("Our shop in {Town}", "Hello {Town}", "In {Town}")) << "it is still open";
  // Declining the save drops the rename together with its campaign, so even "In {Town}" is shown
  // as "In {City}" afterwards.
  ask.Answer(Modal::No); // whether to save
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Summer/"));
  EXPECT_THAT(texts(), ElementsAre("Our shop in {City}", "Hello {City}", "In {City}"));
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  EXPECT_THAT(Stored(), Not(HasSubstr("{Town}")));
}

/// Its own texts belong to the example campaign, and nobody sees them elsewhere.
TEST_F(ConditionalContents, TheExampleTakesNobodysNames) {
  contents().AddExamples(AssetsFolder() + "Demo/us/");
  // The texts of the example are loaded but not listed.
  EXPECT_TRUE(contents().Listed().empty());
  ask.AnswerText("Offer");
  EXPECT_EQ(contents().AddReference(), "Offer");
  ASSERT_EQ(contents().Listed().size(), 1u);
  // The new reference starts empty and takes over no text from the example.
  EXPECT_TRUE(contents().Listed()[0]->Contents.empty());
  // The name comes back without a number, and looking it up gives the new text.
  EXPECT_EQ(contents().AddForSome({{true, "City", SeekKind::Equal, "workshop"}, "Ours", ""}), "workshop");
  EXPECT_EQ(Content("workshop", "workshop").Text, "Ours");
}

/// A wrong list that comes in between must not cost the work on who reads what.
TEST_F(ConditionalContents, RulesOutliveTheirColumnAndAskForItAgainWhenItIsBack) {
  contents().AddForSome({inPortland, "Our shop", ""});
  campaign().Content.SetSource("<p>{ref_Portland}</p>");
  // Counts the rules whose column the recipients don't have at the moment.
  const auto missing = [&] {
    return Content("Portland", "Portland").GetCountInvalidRuleOfContent(campaign().RuleCaptions());
  };
  const auto withoutReaders = [&] { return ReferencesWithoutReaders(workspace->Snapshot(BuildPurpose::Send)).size(); };
  ASSERT_EQ(missing(), 0);
  // Confirms the deletion of column 2, which is City behind Email and Name.
  ask.Answer(Modal::Yes);
  TRecipientColumns(campaign(), workspace->Recipients, ask).ColumnDeletion(2);
  // The first round checks the state in memory, the second what has come back from saving and
  // opening.
  for (int opened = 0; opened < 2; opened++) {
    EXPECT_EQ(missing(), 1);
    EXPECT_EQ(withoutReaders(), 1u) << "the send warns";
    EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland});
    campaign().SetDirty(true);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    // A copy, since the folder belongs to the campaign that Open replaces.
    const std::string folder = campaign().Folder;
    ASSERT_TRUE(workspace->Campaigns.Open(folder));
  }
  // The column returns at another position than before, 1 instead of 2: rules find it by its name.
  campaign().Recipients.InsertColumn(1, FieldType::Str, ContentKind::City, "City");
  EXPECT_EQ(missing(), 0);
  EXPECT_EQ(withoutReaders(), 0u);
}

TEST_F(ConditionalContents, RulesLeaveInAFileAndComeBack) {
  contents().AddForSome({inPortland, "Our shop", "Our website"});
  ask.AnswerFile(disk / "who.rul");
  // The rules of one content are written to a file and read into another. Each call asks for the
  // file, so the answer is queued twice.
  EXPECT_TRUE(contents().SaveRules("Portland", "Portland"));
  ask.AnswerFile(disk / "who.rul");
  EXPECT_TRUE(contents().OpenRules("Portland", "Everybody_else"));
  // Index 1, because the rule for everybody stays at 0 and the loaded one is added behind it.
  EXPECT_EQ(Content("Portland", "Everybody_else").Rules.at(1), inPortland);
}

TEST_F(ConditionalContents, ANewCampaignBeginsWithTheLastRules) {
  contents().AddForSome({inPortland, "Our shop", ""});
  EXPECT_TRUE(workspace->Campaigns.SaveCampaign());
  Restart();
  // The text is there before a campaign is loaded, as it comes from the shared file.
  EXPECT_EQ(Content("Portland", "Portland").Text, "Our shop");
  EXPECT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Spring/"));
  EXPECT_FALSE(campaign().IsDirty());
  EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland});
  // Without its own rules the campaign takes the last ones used, and this alone must not mark it
  // as changed.
  DeleteFile(disk / "CampaignPath/Spring/Rules.dat");
  EXPECT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Spring/"));
  EXPECT_FALSE(campaign().IsDirty()) << "nobody has changed anything";
  EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland});

  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  // A new campaign gets the same rules even before it has recipients to apply them to, and keeps
  // them through saving and loading.
  ASSERT_TRUE(workspace->Campaigns.NewCampaign(disk / "CampaignPath/Summer/"));
  EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland}) << "its list comes later";
  ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  ASSERT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Summer/"));
  EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland});
}

// The rename is stored with the shared texts at once, but the saved campaign still knows its rules
// under the former name. They must be found under either name, whether the rename is kept or taken
// back.
TEST_F(ConditionalContents, ARenameTakenBackFindsItsRulesAgain) {
  contents().AddForSome({inPortland, "Our shop", ""});
  EXPECT_TRUE(workspace->Campaigns.SaveCampaign());
  const auto rename = [&](const char *from, const char *to) {
    ask.AnswerText(to);
    EXPECT_EQ(contents().RenameReference(from), to);
  };
  rename("Portland", "Shops");
  Restart(); // the program was killed before the campaign was saved
  EXPECT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Spring/"));
  // The reference has its new name while the content in it is still called Portland.
  EXPECT_EQ(Content("Shops", "Portland").Rules, std::vector{inPortland});
  rename("Shops", "Portland");
  EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland});
  EXPECT_TRUE(workspace->Campaigns.SaveCampaign());
  EXPECT_TRUE(workspace->Campaigns.LoadCampaign(disk / "CampaignPath/Spring/"));
  EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland});
}

TEST_F(ConditionalContents, WhatCannotBeStoredIsNotChanged) {
  contents().AddForSome({inPortland, "Our shop", ""});
  // Puts a file of another version in place of the stored texts. Saving has to refuse it with an
  // exception before it changes the text in memory or the file on disk.
  TIni other;
  other.WriteInteger("General", "Version", 2000);
  other.SaveTo(disk / "SUBPath/References.dat");
  EXPECT_THROW(Write("Portland", "x"), EOtherVersion);
  EXPECT_EQ(Content("Portland", "Portland").Text, "Our shop");
  EXPECT_THAT(Stored(), HasSubstr("Version=2000"));
}

TEST_F(ConditionalContents, AnotherWorkFolderBringsItsTextsAndKeepsTheRules) {
  contents().AddForSome({inPortland, "Our shop", ""});
  ForcePath(disk / "other/");
  // Copied before the text changes, so the other folder holds "Our shop" while memory holds
  // "Changed".
  CopyFile(disk / "SUBPath/References.dat", disk / "other/References.dat");
  Write("Portland", "Changed");
  workspace->Folders.Sub = disk / "other/";
  contents().LoadReferences();
  // The text follows the folder, whereas the rule stays because it belongs to the open campaign.
  EXPECT_EQ(Content("Portland", "Portland").Text, "Our shop");
  EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland});
}

/// Several campaigns show it, and any of them may be deleted.
TEST_F(ConditionalContents, PicturesBelongToNoCampaign) {
  contents().AddForSome({inPortland, "Our shop", ""});
  const std::string picture = disk / "CampaignPath/Spring/Html/Included/shop.gif";
  ForcePath(FolderOf(picture));
  WriteFile(picture, "GIF89a\x01\x00\x01\x00");
  // Saving the text copies the picture into the shared folder and points the address at that copy.
  Write("Portland", "<img src=\"" + FileUrl(picture) + "\">");
  const std::string own = disk / "SUBPath/Html/Included/shop.gif";
  EXPECT_EQ(Content("Portland", "Portland").Text, "<img src=\"" + FileUrl(own) + "\">");
  // With the campaign's file gone, the mail can take the picture from the shared copy alone.
  DeleteFile(picture);
  campaign().Content.SetSource("<p>{ref_Portland}</p>");
  EXPECT_THAT(TMsgBuilder(workspace->Snapshot(BuildPurpose::Send)).Text(), HasSubstr("name=\"shop.gif\""));

  // A colleague has the shared folder at another place.
  std::filesystem::rename(disk / "SUBPath", disk / "mounted");
  // The texts are read again from the new place, and the address of the picture has to move along
  // with the folder.
  workspace->Folders.Sub = disk / "mounted/";
  contents().LoadReferences();
  EXPECT_EQ(Content("Portland", "Portland").Text,
            "<img src=\"" + FileUrl(disk / "mounted/Html/Included/shop.gif") + "\">");
}

TEST_F(ConditionalContents, ValuesOfAColumnAreOffered) {
  // Nothing is added to the recipients here, so the values are those the fixture brings. The
  // column is found in lower case too.
  EXPECT_EQ(contents().LikelyField(), "City");
  EXPECT_THAT(contents().KnownValues("city"), ElementsAre("Portland", "Salem"));
  EXPECT_THAT(contents().GetListOfRecipientField(), ElementsAre("Email", "Name", "City"));
}

/// Two programs have different campaigns open; their texts lie in one file.
TEST_F(ConditionalContents, OthersTextsAreSeenAndNeverLost) {
  // Stands for a second program: the same settings lead it to the same shared file, and its
  // questions go to the same `ask`.
  TWorkspace colleague{settings, ask, dialogs};
  ASSERT_TRUE(colleague.CheckWorkFolders());
  // A campaign of its own keeps its rules apart from ours.
  ASSERT_TRUE(colleague.Campaigns.NewCampaign(disk / "CampaignPath/Autumn/"));
  TConditionalContents &theirs = colleague.Contents;
  EXPECT_EQ(contents().AddForSome({inPortland, "Ours", ""}), "Portland");
  EXPECT_EQ(theirs.AddForSome({inPortland, "Theirs", ""}), "Portland_2") << "free on the disk, not in memory";
  // Tells whether something new was read, so a second call right after it finds nothing.
  EXPECT_TRUE(contents().TakeOthers());
  EXPECT_FALSE(contents().TakeOthers());
  EXPECT_EQ(Content("Portland_2", "Portland").Text, "Theirs");
  EXPECT_EQ(Content("Portland", "Portland").Rules, std::vector{inPortland}) << "rules are the campaign's own";

  ask.Asked.clear();
  // A copy, because the content it comes from changes below.
  const std::string former = Content("Portland", "Portland").Text;
  EXPECT_TRUE(theirs.SaveContentText("Portland", "Portland", "Corrected", former));
  // Saves with the outdated former text each time. The file says "Corrected" by then, so each of
  // the three calls meets the conflict and asks.
  const auto save = [&](const char *text) { return contents().SaveContentText("Portland", "Portland", text, former); };
  ask.Answer(TAnswer{.closed = true});
  EXPECT_FALSE(save("Mine")) << "who doesn't decide goes on editing";
  EXPECT_EQ(Content("Portland", "Portland").Text, "Corrected");
  // No keeps the colleague's text, yet the call succeeds because the matter is decided; closing
  // the question above gave false.
  ask.Answer(Modal::No);
  EXPECT_TRUE(save("Mine"));
  EXPECT_EQ(Content("Portland", "Portland").Text, "Corrected");
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(save("Mine"));
  EXPECT_TRUE(theirs.TakeOthers());
  EXPECT_EQ(theirs.Content("Portland", "Portland")->Text, "Mine");
  // One question for each call of save. The colleague's own save asked nothing, as its former text
  // still matched the file.
  EXPECT_EQ(ask.Asked.size(), 3u);

  // The texts in memory have to stay when the shared file is out of reach for a while.
  DeleteFile(disk / "SUBPath/References.dat");
  EXPECT_FALSE(contents().TakeOthers()) << "a missing file isn't empty";
  EXPECT_EQ(Content("Portland_2", "Portland").Text, "Theirs");
}

} // namespace
