// Texts for some belong to all campaigns; each letter leaves with the words that its person last saw.
#include "campaign/CampaignFiles.h"
#include "contents/ConditionalContents.h"
#include "contents/OpenWorkspace.h"
#include "contents/TextUsers.h"
#include "editor/RulesOfTexts.h"
#include "exchange/MessageExport.h"
#include "exchange/MessageImport.h"
#include "message/MsgBuilder.h"
#include "message/ReferenceFiles.h"
#include "recipients/Placeholders.h"
#include "shared/FileTrees.h"
#include "shared/Folders.h"
#include "shared/StoredPaths.h"
#include "workspace/CampaignArchives.h"
#include "workspace/CampaignWatch.h"
#include <QMimeData>
#include <gmock/gmock.h>

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

// The length is passed because the bytes hold zeros, at which a string made from the bare literal
// would end: 6 for the signature, 4 for the escapes and 5 for the tail make 15. Both are equally
// long, so only their content tells them apart.
const std::string blue("GIF89a\x01\x00\x01\x00 blue", 15), red("GIF89a\x01\x00\x01\x00 red!", 15);

/// Somebody with a computer of his own.
class TPersonWithTexts : public TOpenWorkspace {
public:
  // Ends with a slash, since callers append file names directly. For "Spring" it gives the folder
  // in which the base class has begun its campaign.
  std::string Folder(const std::string &name) const { return disk / ("CampaignPath/" + name + "/"); }
  // Fetched anew at each call: Restart() builds another workspace in place, and a reference kept
  // from before would then point to a destroyed object.
  TConditionalContents &Contents() { return workspace->Contents; }
  // The new text is expected to bear the value itself as its name, which holds only while that
  // name is free. A test that wants a second text for the same town must call AddForSome itself
  // and expect "_2".
  void Add(const char *value, const std::string &text) {
    EXPECT_EQ(Contents().AddForSome({{true, "City", SeekKind::Equal, value}, text, ""}), value);
  }
  // Looks up a reference and a content of the same name, as Add() makes them. A missing text reads
  // as "none", so that it differs from one that is there but empty.
  std::string Words(const char *name) {
    const TContenu *content = Contents().Content(name, name);
    return content ? content->Text : "none";
  }
  // Hands over the present words as those from which the person started. A test about somebody who
  // began with older words calls SaveContentText itself with these. A false result means that
  // nothing was changed, as after a question that is closed without an answer.
  bool Write(const char *name, const std::string &text) {
    return Contents().SaveContentText(name, name, text, Words(name));
  }
  // Saves the open campaign first, so that texts added to it are on the disk before another takes
  // its place. The list of the new one has a single person, in Portland, and no column Name. A
  // failed ASSERT leaves only this helper; the test itself goes on.
  void New(const std::string &name) {
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ASSERT_TRUE(workspace->Campaigns.NewCampaign(Folder(name)));
    workspace->Recipients.ImportText("Email\tCity\r\nann@x.example\tPortland\r\n");
  }
  // Replaces the whole message, and with it the set of texts that the campaign shows: what matters
  // in the tests is which {ref_...} stand in the html at the moment of saving.
  void Save(const std::string &html) {
    workspace->Campaign.Content.SetSource(html);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
  }
  // Both answers are queued before the call, because the questions come up inside it. Afterwards
  // the copy is the open campaign, so later writes belong to it and no longer to the one that was
  // copied.
  void Copy(const std::string &name) { // as "Save as"
    ask.Answer(Modal::Yes);
    ask.AnswerText(name);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaignAs());
    ASSERT_EQ(workspace->Campaign.Name(), name);
  }
  void Open(const std::string &name) { ASSERT_TRUE(workspace->Campaigns.LoadCampaign(Folder(name))); }
  // Packs the campaign that is open, found by its name, and returns the path at which the archive
  // lies in this person's own folders. Receive() or ReadFromArchive() takes it from there.
  std::string Archive() {
    const std::string name = workspace->Campaign.Name();
    ask.Answer(Modal::Yes);
    dialogs.Next = "Spring";
    EXPECT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({name}));
    return disk / ("ArchivePath/" + name + ".tvz");
  }
  // The archive is first copied to the receiver's disk, so that this one file is all that passes
  // between two people with separate folders. The open campaign is saved before the other takes
  // its place.
  void Receive(const std::string &archive) {
    const std::string file = disk / "data/" + FileNameOf(archive);
    CopyFile(archive, file);
    ASSERT_TRUE(workspace->Campaigns.SaveCampaign());
    ask.Answer(Modal::Yes);
    ASSERT_TRUE(workspace->Campaigns.LoadCampaign(file));
  }
  // Writes into the folder of Spring, whichever campaign is open, and always under the same name.
  // A second call with other bytes therefore replaces the file to which the words of an earlier
  // call point; whoever needs the former picture must have a copy by then.
  std::string Picture(const std::string &content) const {
    const std::string file = disk / "CampaignPath/Spring/Html/Included/shop.gif";
    WriteFile(file, content);
    return "<img src=\"" + FileUrl(file) + "\">";
  }
  // Builds the mail as for sending, from a snapshot of the campaign, but sends nothing. The tests
  // look here for the name of an attached picture, which proves that its file was found.
  std::string Mail() { return TMsgBuilder(workspace->Snapshot(BuildPurpose::Send)).Text(); }
  // The raw file of the texts for all campaigns, read from the disk and not from the running
  // program. Without a file it is empty, so it can be compared before and after in either case.
  std::string ForAll() const { return ReadFileIfExists(disk / "SUBPath/References.dat").value_or(""); }
};

} // namespace

// Two people with folders of their own send one campaign to and fro. Grete's texts go to Carl, who
// has other words under one of the names; he changes one text, and only that change may come back.
TEST(TextsOfCampaigns, TravelWithTheirCampaignAndComeBack) {
  TPersonWithTexts grete, carl;
  grete.New("Letter");
  grete.Add("Portland", "Hello " + grete.Picture(blue));
  grete.Add("Salem", "Greetings");
  grete.Save("<p>{ref_Portland}{ref_Salem}</p>");
  // Comes after the saving, which would write the folder again. The archive made below must
  // therefore get its texts without it.
  DelTree(grete.Folder("Letter") + CampaignFolder::TextsForSome); // as earlier versions have left it
  // The same name as Grete's text, but other words and another picture under the same file name,
  // so that any mixture of the two would be seen.
  carl.Add("Portland", "Carl's own " + carl.Picture(red));
  const std::string ofCarl = carl.ForAll();

  carl.Receive(grete.Archive());
  // The picture's path must now lead into Carl's own folder of the campaign. With Grete's path the
  // words would look right, but his program could not attach the file.
  EXPECT_THAT(carl.Words("Portland"), AllOf(HasSubstr("Hello "), HasSubstr(carl.Folder("Letter"))));
  EXPECT_EQ(carl.Words("Salem"), "Greetings");
  EXPECT_THAT(carl.Mail(), HasSubstr("name=\"shop.gif\""));
  // Receiving alone is no change. Checked before the write below, so that the dirty state after it
  // can only come from the write.
  EXPECT_FALSE(carl.workspace->Campaign.IsDirty());
  EXPECT_TRUE(carl.Write("Salem", "Greetings from Carl"));
  EXPECT_TRUE(carl.workspace->Campaign.IsDirty());
  EXPECT_EQ(carl.ForAll(), ofCarl) << "nobody's text is touched";
  ASSERT_TRUE(carl.workspace->Campaigns.SaveCampaign());

  // Grete has a campaign of this name already. Carl wrote only Salem, so that text comes back
  // changed, while Portland must not count as the campaign's own merely because it has travelled.
  grete.Receive(carl.Archive());
  EXPECT_EQ(grete.Words("Salem"), "Greetings from Carl");
  EXPECT_FALSE(grete.Contents().References().GetReferenceWithName("Portland")->Own) << "nobody has changed it";
  // Neither his greeting nor his own text for Portland may get into the words that all of Grete's
  // campaigns share.
  EXPECT_THAT(grete.ForAll(), Not(HasSubstr("Carl")));
}

// No second program runs here: the colleague is played by writing into the campaign's folder. The
// first change meets no work of Grete's and is taken without a question; the second meets words
// that she is just writing.
TEST(TextsOfCampaigns, OfTwoColleaguesWaitForAnAnswer) {
  TPersonWithTexts grete;
  grete.New("Letter");
  grete.Add("Salem", "Old");
  grete.Save("<p>{ref_Salem}</p>");
  const TReferences former = grete.Contents().Stored();
  // A copy, so that the colleague's words can change while the former state stays as it was, to be
  // handed over as the basis of the replacement.
  TReference ofColleague = *former.GetReferenceWithName("Salem");
  ofColleague.Contents.front().Text = "A colleague's first";
  ReplaceKeptTexts(grete.Folder("Letter"), {&ofColleague}, former);
  EXPECT_EQ(grete.workspace->Watch.Look(), TCampaignWatch::Found::Taken);
  EXPECT_EQ(grete.Words("Salem"), "A colleague's first") << "nothing of hers is in its way";
  // Taken after the first change has arrived, since the next replacement starts from this state.
  // The texts stored at the beginning no longer match what lies in the folder.
  const TReferences taken = grete.Contents().References();
  ofColleague.Contents.front().Text = "A colleague's";
  ReplaceKeptTexts(grete.Folder("Letter"), {&ofColleague}, taken);
  // Written before the program looks at the folder again. Her words win in the open campaign for
  // now, and the campaign has to stay dirty, or the colleague's version would be passed over
  // unnoticed.
  EXPECT_TRUE(grete.Write("Salem", "Grete's"));
  EXPECT_TRUE(grete.workspace->Campaign.IsDirty()) << "so that the next look at the folder asks";
  EXPECT_EQ(grete.Words("Salem"), "Grete's");
}

// Five small stories on the same three texts: a question closed, a change kept here, a change made
// everywhere, a deletion kept here, and a campaign already sent that nothing may change. The
// restart at the end shows what really reached the files.
TEST(TextsOfCampaigns, ChangeInOthersOnlyWhenThePersonSaysSo) {
  TPersonWithTexts grete;
  grete.Add("Portland", "Old");
  grete.Add("Salem", "Old");
  grete.Add("Bend", "Old");
  grete.Save("<p>{ref_Portland}{ref_Salem}{ref_Bend}</p>");
  grete.New("From before"); // as earlier versions have left it
  grete.Save("<p>{ref_Salem}{ref_Bend}</p>");
  // Without this file the campaign has no words of its own and reads those for all, so a change
  // made everywhere has to reach it.
  DeleteFile(grete.Folder("From before") + CampaignFile::TextsForSome);
  grete.New("Sent");
  // Gives the campaign a start of sending. From then on its texts have to stay as its readers got
  // them, which is why it still has "Old" for Salem at the end.
  grete.workspace->Campaign.ChangePreferences([](TCampaignPreferences &own) { own.StartSendCmp = "202601051000"; });
  grete.Save("<p>{ref_Salem}{ref_Bend}</p>");
  DeleteFile(grete.Folder("Sent") + CampaignFile::TextsForSome);
  grete.New("Next");
  // Not saved yet: the message exists only in the open campaign when the first question comes, so
  // that question names Spring alone.
  grete.workspace->Campaign.Content.SetSource("<p>{ref_Portland}</p>");

  // The counts below start from here: one question that is closed, one answered with "here", one
  // with "everywhere".
  grete.ask.Asked.clear();
  // Closing the box is neither of the two answers. The write has to fail and leave the words
  // alone, not fall back on one of them.
  grete.ask.Answer(TAnswer{.closed = true});
  EXPECT_FALSE(grete.Write("Portland", "New"));
  EXPECT_EQ(grete.Words("Portland"), "Old");
  // Exactly one question, and its list starts and ends with Spring, the only stored campaign whose
  // message shows this text.
  EXPECT_THAT(grete.ask.Asked, ElementsAre(AllOf(HasSubstr("\n\tSpring\r"), HasSubstr("\"Portland\""))));
  grete.ask.Answer(Modal::Yes); // here
  EXPECT_TRUE(grete.Write("Portland", "New"));
  EXPECT_TRUE(grete.workspace->Campaign.IsDirty());
  // No answer is queued for this write. After "here" the words belong to this campaign, so
  // changing them again concerns nobody else and the count stays at two.
  EXPECT_TRUE(grete.Write("Portland", "Newer"));
  EXPECT_EQ(grete.ask.Asked.size(), 2u) << "it is the campaign's own by now";
  grete.ask.Answer(Modal::No); // everywhere
  EXPECT_TRUE(grete.Write("Salem", "New"));
  // The second write follows the answer given for the first, so "everywhere" is asked only once
  // while the text is being worked on. "Newer" has to reach the others just as "New" did.
  EXPECT_TRUE(grete.Write("Salem", "Newer"));
  EXPECT_THAT(grete.ask.Asked.back(), AllOf(HasSubstr("From before"), Not(HasSubstr("Sent\n"))));
  EXPECT_EQ(grete.ask.Asked.size(), 3u);
  grete.ask.Answer(Modal::Yes);
  EXPECT_TRUE(grete.Contents().DeleteReferences({"Bend"})) << "the others keep theirs";
  ASSERT_TRUE(grete.workspace->Campaigns.SaveCampaign());

  // A new workspace reads everything from the files, so the words below are those that were stored
  // and not those that the former one still held.
  grete.Restart();
  // Opening must not make a campaign dirty, even where its words were changed from outside since
  // it was last saved. Otherwise looking through the campaigns would end in questions about
  // saving.
  const auto words = [&](const char *campaign) {
    grete.Open(campaign);
    EXPECT_FALSE(grete.workspace->Campaign.IsDirty());
    return std::array{grete.Words("Portland"), grete.Words("Salem"), grete.Words("Bend")};
  };
  // Spring keeps Portland and Bend, as both were changed "here" in Next, but follows Salem, which
  // was changed everywhere. The sent one follows nothing. Next has its own Portland, the common
  // Salem and no Bend.
  EXPECT_THAT(words("Spring"), ElementsAre("Old", "Newer", "Old"));
  EXPECT_THAT(words("From before"), ElementsAre("Old", "Newer", "Old"));
  EXPECT_THAT(words("Sent"), ElementsAre("Old", "Old", "Old"));
  EXPECT_THAT(words("Next"), ElementsAre("Newer", "Newer", "none"));
}

/// Two programs on the same folders.
TEST(TextsOfCampaigns, OfAnOpenOneAreThoseThatItsPersonSees) {
  TPersonWithTexts grete;
  grete.Add("Portland", "Old");
  grete.Add("Salem", "Old");
  grete.Save("<p>{ref_Portland}{ref_Salem}</p>");
  // A second program on the same settings. It shares Grete's scripted answers too, so an answer
  // queued on her ask serves whichever of the two asks next.
  TWorkspace colleague{grete.settings, grete.ask, grete.dialogs};
  ASSERT_TRUE(colleague.CheckWorkFolders());
  ASSERT_TRUE(colleague.Campaigns.NewCampaign(grete.Folder("Autumn")));
  grete.ask.Answer(Modal::Yes); // here
  // Called directly, because Write() always works on Grete's workspace. "Old" tells which words
  // the colleague had before her when she began.
  EXPECT_TRUE(colleague.Contents.SaveContentText("Portland", "Portland", "Theirs", "Old"));
  grete.ask.Answer(Modal::No); // everywhere
  EXPECT_TRUE(colleague.Contents.SaveContentText("Salem", "Salem", "Ours", "Old"));
  // Until this call Grete's program has only what it read before. It brings in Salem, which was
  // changed for all, but not Portland, which the colleague kept to her own campaign.
  EXPECT_TRUE(grete.Contents().TakeOthers());
  EXPECT_EQ(grete.Words("Portland"), "Old");
  EXPECT_EQ(grete.Words("Salem"), "Ours");
}

TEST(TextsOfCampaigns, ThatChangeWhileAPersonIsAskedAreNotLost) {
  TPersonWithTexts grete;
  grete.Add("Portland", "Old");
  grete.Save("<p>{ref_Portland}</p>");
  // Does something of Grete's at the very moment when the colleague is asked, between the question
  // and its answer. Grete's workspace has an ask of its own, so her writing takes none of the
  // answers queued here.
  struct : TScriptedAsk {
    std::function<void()> Meanwhile;
    TAnswer Ask(const TQuestion &question) override {
      // Emptied before it runs, so one action serves one question only. The next question finds
      // nothing to do and is simply answered.
      if (const auto act = std::exchange(Meanwhile, nullptr)) act();
      return TScriptedAsk::Ask(question);
    }
  } ask;
  TWorkspace colleague{grete.settings, ask, grete.dialogs};
  ASSERT_TRUE(colleague.CheckWorkFolders());
  ASSERT_TRUE(colleague.Campaigns.NewCampaign(grete.Folder("Autumn")));
  ask.Meanwhile = [&] { EXPECT_TRUE(grete.Write("Portland", "Grete's")); };
  // The first answer lets the change go to all campaigns; meanwhile Grete has stored other words,
  // so a second question offers her version. "No" takes it: the call still succeeds, but "Grete's"
  // is what stays.
  ask.Answer(Modal::No); // everywhere
  ask.Answer(Modal::No); // the other version
  EXPECT_TRUE(colleague.Contents.SaveContentText("Portland", "Portland", "Theirs", "Old"));
  EXPECT_EQ(colleague.Contents.Content("Portland", "Portland")->Text, "Grete's");
  EXPECT_EQ(ask.Asked.size(), 2u);
  // This time the colleague starts from "Old" although "Grete's" is stored, so the first question
  // is already about the two versions. While it is open Grete writes once more, and the answer no
  // longer fits; hence a second "Yes" and four questions in all.
  ask.Meanwhile = [&] { EXPECT_TRUE(grete.Write("Portland", "Grete's last")); };
  ask.Answer(Modal::Yes); // one's own
  ask.Answer(Modal::Yes);
  EXPECT_TRUE(colleague.Contents.SaveContentText("Portland", "Portland", "Theirs", "Old"));
  grete.Contents().TakeOthers();
  EXPECT_EQ(grete.Words("Portland"), "Theirs");
  EXPECT_EQ(ask.Asked.size(), 4u) << "nobody is asked again about other campaigns";
}

// Three campaigns in a chain, each a copy of the one before. A text with a picture must bring its
// file along, so that neither a change in a copy nor the loss of the folder it came from touches
// the others.
TEST(TextsOfCampaigns, ACopyHasTheSameAndGoesItsOwnWay) {
  TPersonWithTexts grete;
  grete.Add("Portland", "Hello " + grete.Picture(blue));
  grete.Save("<p>{ref_Portland}</p>");
  grete.Copy("Second");
  grete.ask.Answer(Modal::Yes); // here
  EXPECT_TRUE(grete.Write("Portland", "Second " + grete.Picture(red)));
  ASSERT_TRUE(grete.workspace->Campaigns.SaveCampaign());
  grete.Copy("Third");
  // The open campaign is Third by now. If its picture still lay in the folder of Second, the mail
  // below could not attach it.
  DelTree(grete.Folder("Second"));
  EXPECT_THAT(grete.Words("Portland"), AllOf(HasSubstr("Second "), HasSubstr(grete.Folder("Third"))));
  // Compared only up to "shop": the file may have got another name when it was taken over, and
  // what counts is that it is attached.
  EXPECT_THAT(grete.Mail(), HasSubstr("name=\"shop"));
  grete.Open("Spring");
  EXPECT_THAT(grete.Words("Portland"), HasSubstr("Hello "));
}

TEST(TextsOfCampaigns, ComeAlongWithAPieceOfTheMessage) {
  TPersonWithTexts grete;
  grete.Add("Portland", "Old");
  grete.Save("<p>{ref_Portland}</p>");
  grete.Copy("Second");
  grete.ask.Answer(Modal::Yes); // here
  EXPECT_TRUE(grete.Write("Portland", "Second " + grete.Picture(red)));
  // Kept while the campaign has its own words open, as a person who copies a piece of the message
  // takes the texts of that moment along.
  const TReferences copied = grete.workspace->Campaign.References;
  ASSERT_TRUE(grete.workspace->Campaigns.SaveCampaign());
  // Plays the clipboard and what the program remembers of the copying: the folder from which it
  // came and the texts that belonged to it. The result joins the plain form and the html, so one
  // comparison shows that both got the same name.
  const auto paste = [&](const std::string &text) {
    QMimeData data;
    data.setText(QString::fromStdString(text));
    data.setHtml(QString::fromStdString("<b>" + text + "</b>"));
    grete.workspace->Copied = {grete.Folder("Second"), copied};
    const auto pasted = DataToPaste(data, *grete.workspace);
    return pasted->text().toStdString() + pasted->html().toStdString();
  };
  grete.Open("Spring");
  // Spring shows Portland with other words. The pasted text needs a name that is free, and both
  // forms of the clipboard have to use it; the content within keeps its name.
  EXPECT_EQ(paste("{ref_Portland}"), "{ref_Portland_2}<b>{ref_Portland_2}</b>");
  EXPECT_EQ(grete.Words("Portland"), "Old") << "it stands in the message already";
  EXPECT_THAT(grete.Contents().Content("Portland_2", "Portland")->Text, HasSubstr("Second "));
  grete.New("Third");
  // The message of Third does not show this text yet, so the name can stay. The words of Second
  // still count for this campaign only: the common file keeps "Old".
  EXPECT_EQ(paste("{ref_Portland}"), "{ref_Portland}<b>{ref_Portland}</b>");
  EXPECT_THAT(grete.Words("Portland"), AllOf(HasSubstr("Second "), HasSubstr(grete.Folder("Third"))))
      << "nobody else can open the picture of the other campaign";
  EXPECT_THAT(grete.ForAll(), HasSubstr("=Old"));
}

// A pasted text may bring a second one, named inside its words. Neither may replace a text that
// the campaign already shows, and the reference between them has to follow the new names.
TEST(TextsOfCampaigns, ThatComeAlongTakeThePlaceOfNone) {
  TPersonWithTexts grete;
  grete.Add("Portland", "First");
  grete.Add("Salem", "Near {ref_Portland}");
  grete.Save("<p>{ref_Salem}</p>");
  const TReferences copied = grete.workspace->Campaign.References;
  grete.New("Second");
  // The names are taken by the texts of Spring, which belong to all campaigns, so both new ones
  // get "_2". Add() would fail here, as it expects the bare value.
  for (const auto &[value, text] : {std::pair("Portland", "Second"), {"Salem", "Near {ref_Portland}"}})
    EXPECT_EQ(grete.Contents().AddForSome({{true, "City", SeekKind::Equal, value}, text, ""}),
              value + std::string("_2"));
  // Portland keeps the words "First" and gets other readers. The pasted text has the same words
  // and so tells itself apart by its rule alone, which must be enough to keep the two separate.
  TRegle readers = grete.Contents().Content("Portland", "Portland")->Rules.at(0);
  readers.Value = "Bend";
  grete.Contents().SetRule("Portland", "Portland", 0, readers);
  grete.Save("<p>{ref_Portland}{ref_Portland_2}{ref_Salem_2}</p>");

  const TReferences before = grete.workspace->Campaign.References;
  grete.workspace->Copied = {grete.Folder("Spring"), copied};
  QMimeData data;
  data.setText("{ref_Salem}");
  // Salem and Salem_2 are taken, so the third number is next. Its words must name Portland_3 and
  // not Portland, which here goes to people in Bend.
  EXPECT_EQ(DataToPaste(data, *grete.workspace)->text(), "{ref_Salem_3}");
  EXPECT_EQ(grete.Contents().Content("Salem_3", "Salem")->Text, "Near {ref_Portland_3}");
  EXPECT_EQ(grete.Contents().Content("Portland_3", "Portland")->Text, "First");
  // Compares each text as a whole, words and readers, with its state before the paste. The names
  // are looked up because the new ones may stand anywhere in the list.
  for (const TReference &text : before.Items)
    EXPECT_EQ(*grete.Contents().References().GetReferenceWithName(text.Name), text) << text.Name;
  // Pasted for a second time, now directly: the text that came along with Salem is used again, and
  // no Portland_4 is made.
  data.setText("{ref_Portland}");
  EXPECT_EQ(DataToPaste(data, *grete.workspace)->text(), "{ref_Portland_3}") << "it came before";
}

/// Another customer's campaign is a copy with other words.
TEST(TextsOfCampaigns, OfATemplateAreThoseOfItsLetter) {
  // A template has texts of its own just as a campaign has. One is changed only in the copy, the
  // other everywhere, and then a letter is begun from each of the two templates.
  TPersonWithTexts grete;
  const std::string templates = GetMyTemplatesFolder();
  grete.Add("Portland", "Alpha " + grete.Picture(blue));
  grete.Add("Salem", "Alpha");
  grete.Save("<p>{ref_Portland}{ref_Salem}</p>");
  grete.ask.AnswerText("Alpha");
  TMessageExport(*grete.workspace).HtmlToTemplates();
  grete.Copy("Beta");
  grete.ask.Answer(Modal::Yes); // here
  EXPECT_TRUE(grete.Write("Portland", "Beta"));
  // The list names the template after the campaign: a person who is asked has to know that letters
  // begun from Alpha later are concerned too.
  EXPECT_THAT(grete.ask.Asked.back(), HasSubstr("\n\tSpring\n\tAlpha\r"));
  grete.ask.Answer(Modal::No); // everywhere
  EXPECT_TRUE(grete.Write("Salem", "Everybody's"));
  ASSERT_TRUE(grete.workspace->Campaigns.SaveCampaign());
  // Saved as a template only now, so Beta has the words for Portland that were kept to this
  // campaign. Saved before the write, it would have had those of Alpha.
  grete.ask.AnswerText("Beta");
  TMessageExport(*grete.workspace).HtmlToTemplates();

  const auto begin = [&](const std::string &name) {
    grete.New("From " + name);
    // Takes the readers away before the import, so that the rules found after it can only have
    // come with the template.
    grete.workspace->Campaign.References.ClearAllRules();
    TMessageImport import(*grete.workspace, grete.workspace->Internet);
    EXPECT_TRUE(import.HtmlFromTemplate(templates + name + "/" + name + ".html", templates));
    EXPECT_FALSE(grete.Contents().Content("Portland", "Portland")->Rules.empty());
    return std::array{grete.Words("Portland"), grete.Words("Salem")};
  };
  EXPECT_THAT(begin("Beta"), ElementsAre("Beta", "Everybody's"));
  // The template Alpha follows the change made everywhere for Salem, but keeps its own Portland,
  // picture included. This letter is the last one begun, so the mail below is built from it.
  EXPECT_THAT(begin("Alpha"), ElementsAre(HasSubstr("Alpha <img"), "Everybody's"));
  EXPECT_THAT(grete.Mail(), HasSubstr("name=\"shop.gif\""));
}

/// The step back in the editor brings the page alone.
TEST(TextsOfCampaigns, StayAsTheyAreWhenAnImportedMessageGoesAgain) {
  // The copy differs from Spring in the words of Portland and in the readers of Bend. Importing
  // Spring into it must add texts beside these, since a step back restores the page but not texts
  // that were overwritten.
  TPersonWithTexts grete;
  grete.Add("Portland", "Alpha");
  grete.Add("Salem", "Near {ref_Portland}");
  grete.Add("Bend", "Same");
  grete.Save("<p>{ref_Salem}{ref_Bend}</p>");
  grete.Copy("Beta");
  grete.ask.Answer(Modal::Yes); // here
  EXPECT_TRUE(grete.Write("Portland", "Beta"));
  TRegle readers = grete.Contents().Content("Bend", "Bend")->Rules.at(0);
  readers.Value = "Boise";
  grete.Contents().SetRule("Bend", "Bend", 0, readers);
  ASSERT_TRUE(grete.workspace->Campaigns.SaveCampaign());
  const TCampaign &campaign = grete.workspace->Campaign;
  const TReferences before = campaign.References;
  const auto import = [&] {
    return TMessageImport(*grete.workspace, grete.workspace->Internet).HtmlFromCampaign(grete.Folder("Spring"));
  };
  EXPECT_TRUE(import());
  // All names are doubled for different reasons: Bend has other readers here, and Salem, though
  // its own words are equal, names a Portland that reads otherwise.
  EXPECT_EQ(campaign.Content.GetSource(), "<p>{ref_Salem_2}{ref_Bend_2}</p>");
  EXPECT_EQ(grete.Contents().Content("Salem_2", "Salem")->Text, "Near {ref_Portland_2}");
  EXPECT_EQ(grete.Contents().Content("Portland_2", "Portland")->Text, "Alpha");
  // The first import's references are gone from the message, so its texts are shown nowhere when
  // the second import comes. Those from before must outlast this as well.
  grete.workspace->Campaign.Content.SetSource("<p>Another one that was tried</p>");
  EXPECT_TRUE(import());
  for (const TReference &text : before.Items) EXPECT_EQ(*campaign.References.GetReferenceWithName(text.Name), text);
}

TEST(TextsOfCampaigns, TakeNoReadersForGoodFromAnothersMessage) {
  TPersonWithTexts grete;
  grete.Add("Portland", "Hello");
  // A copy with the readers, taken before they are cleared below. It later becomes the rule file
  // of the foreign campaign, while Grete's own has none.
  TReferences theirs = grete.workspace->Campaign.References;
  grete.workspace->Campaign.References.ClearAllRules();
  grete.Save("<p>{ref_Portland}</p>");
  // Leaves nothing of earlier rules in this file, so that a reader found in the campaigns below
  // can only come from the import.
  DeleteFile(grete.workspace->Folders.Sub + "LastRules.dat");
  const std::string agency = grete.disk / "Agency/";
  // A folder outside Grete's campaigns, with her words but with a rule that she does not have:
  // this is the message of somebody else.
  CopyTree(grete.Folder("Spring"), agency);
  SaveRuleIntoFile(theirs, agency + CampaignFile::Rules);

  grete.New("Copied");
  EXPECT_TRUE(TMessageImport(*grete.workspace, grete.workspace->Internet).HtmlFromCampaign(agency));
  EXPECT_EQ(grete.Contents().Content("Portland", "Portland")->Rules.size(), 1u) << "here it reads as it did there";
  grete.New("Next");
  // The rule was good for the imported letter. If it had become common, every later campaign would
  // divide its readers as that stranger does.
  EXPECT_THAT(grete.Contents().Content("Portland", "Portland")->Rules, IsEmpty());
}

// Spring was saved before the text existed, so its files know nothing of its readers. Saving it
// again must not take them away from the campaigns that come after.
TEST(TextsOfCampaigns, KeepTheirReadersWhenAnOlderCampaignIsSaved) {
  TPersonWithTexts grete;
  grete.Save("<p>Old</p>");
  grete.New("Second");
  grete.Add("Portland", "Hello");
  grete.Save("<p>{ref_Portland}</p>");
  grete.Open("Spring");
  grete.Save("<p>Old, too</p>");
  grete.New("Third");
  EXPECT_EQ(grete.Contents().Content("Portland", "Portland")->Rules.size(), 1u);
}

// A copy gets other words and other readers for the text, in either order. A new campaign must
// find the common words with the common readers; "For Portland" sent to people in Salem would be
// the damage.
TEST(TextsOfCampaigns, KeepTheirReadersWhenOneCampaignHasOtherWordsForOthers) {
  for (const bool areReadersFirst : {false, true}) {
    SCOPED_TRACE(areReadersFirst);
    TPersonWithTexts grete;
    grete.Add("Portland", "For Portland");
    grete.Save("<p>{ref_Portland}</p>");
    grete.Copy("Second");
    const auto write = [&] {
      grete.ask.Answer(Modal::Yes); // here
      EXPECT_TRUE(grete.Write("Portland", "For Salem"));
    };
    if (!areReadersFirst) write();
    TRegle readers = grete.Contents().Content("Portland", "Portland")->Rules.at(0);
    // Saved after each value, as by somebody who mistypes and corrects. The step in between must
    // not pass for the common state either.
    for (const char *value : {"Salme", "Salem"}) {
      readers.Value = value;
      grete.Contents().SetRule("Portland", "Portland", 0, readers);
      ASSERT_TRUE(grete.workspace->Campaigns.SaveCampaign());
    }
    // The other order: the readers change while the words are still the common ones, and only then
    // do the words become the campaign's own.
    if (areReadersFirst) write();
    grete.New("Third");
    EXPECT_EQ(grete.Words("Portland"), "For Portland");
    EXPECT_EQ(grete.Contents().Content("Portland", "Portland")->Rules.at(0).Value, "Portland");
  }
}

// A text for all is renamed while a campaign that does not show it is open. Both the reference and
// the content within it change their names, and the rule has to follow through both.
TEST(TextsOfCampaigns, KeepTheirReadersUnderAnotherName) {
  TPersonWithTexts grete;
  grete.Add("Portland", "For Portland");
  grete.Save("<p>{ref_Portland}</p>");
  grete.New("Without it");
  grete.Save("<p>Hello</p>");
  grete.New("Third");
  grete.Save("<p>Hello</p>");
  grete.ask.AnswerText("Shop");
  EXPECT_EQ(grete.Contents().RenameReference("Portland"), "Shop");
  grete.ask.AnswerText("Open");
  // The reference is called Shop by now, but its content still has the old name, so both are
  // needed to find it.
  EXPECT_EQ(grete.Contents().RenameContent("Shop", "Portland"), "Open");
  // Lets the next campaign open without the work in this one. What is found below has therefore
  // been stored by the renaming itself.
  grete.workspace->Campaign.SetDirty(false); // nothing is saved

  // Keeps three cases apart: no such text, a text without any rule, and one whose first rule names
  // a town. A lost rule would show as "nobody".
  const auto readers = [&](const char *reference, const char *content) {
    const TContenu *found = grete.Contents().Content(reference, content);
    return !found ? "none" : found->Rules.empty() ? "nobody" : found->Rules[0].Value;
  };
  for (const char *campaign : {"Spring", "Without it", "Third"}) {
    SCOPED_TRACE(campaign);
    grete.Open(campaign);
    EXPECT_EQ(readers("Shop", "Open"), "Portland");
    // Spring has {ref_Portland} in its message and so must keep that name beside the new one, or
    // its letter would point to nothing. The others never showed it.
    EXPECT_EQ(readers("Portland", "Portland"), campaign == std::string("Spring") ? "Portland" : "none");
  }
  grete.New("Fourth");
  EXPECT_EQ(readers("Shop", "Open"), "Portland");
}

// Words changed everywhere are of use only with the readers they were written for. Both orders are
// tried, and one of the campaigns is sent between two changes.
TEST(TextsOfCampaigns, ChangeInOthersWithTheirReaders) {
  for (const bool areReadersFirst : {false, true}) {
    SCOPED_TRACE(areReadersFirst);
    TPersonWithTexts grete;
    grete.Add("Portland", "For Portland");
    grete.Save("<p>{ref_Portland}</p>");
    for (const char *name : {"Sent meanwhile", "Second"}) {
      grete.New(name);
      grete.Save("<p>{ref_Portland}</p>");
    }
    const auto setReaders = [&](const char *value) {
      TRegle readers = grete.Contents().Content("Portland", "Portland")->Rules.at(0);
      readers.Value = value;
      grete.Contents().SetRule("Portland", "Portland", 0, readers);
    };
    if (areReadersFirst) setReaders("Salem");
    grete.ask.Answer(Modal::No); // everywhere
    EXPECT_TRUE(grete.Write("Portland", "For Salem"));
    // The question tells the readers of another campaign only where they differ from those here,
    // thus only if the rule was changed before the words.
    EXPECT_EQ(grete.ask.Asked.back().find("Spring (City is Portland)") != std::string::npos, areReadersFirst);
    if (!areReadersFirst) setReaders("Salem");
    // Written straight into the stored preferences, as a colleague's program would while this one
    // is at work. The earlier answer "everywhere" still holds, but it must no longer reach this
    // campaign.
    const std::string sent = grete.Folder("Sent meanwhile") + CampaignFile::Preferences;
    TIni settings = TIni::FromFile(sent);
    settings.WriteString("Others", "StartSendCmp", "202601051000");
    settings.SaveTo(sent);
    EXPECT_TRUE(grete.Write("Portland", "For Bend"));
    setReaders("Bend");
    // Ends the time for which the answer counts. The next write asks again, and this time the
    // person keeps the words here.
    grete.Contents().EndEditing("Portland");
    grete.ask.Answer(Modal::Yes); // only here
    EXPECT_TRUE(grete.Write("Portland", "For this letter")) << "the answer was about the words of that moment";
    grete.workspace->Campaign.SetDirty(false); // nothing is saved

    // Joins words and readers into one string, so that a pair that does not belong together is
    // seen at once, such as "For Bend: Salem".
    const auto read = [&](const char *campaign) {
      grete.Open(campaign);
      return grete.Words("Portland") + ": " + grete.Contents().Content("Portland", "Portland")->Rules.at(0).Value;
    };
    EXPECT_EQ(read("Spring"), "For Bend: Bend");
    EXPECT_EQ(read("Second"), "For Bend: Bend");
    // Stays at the state of its sending: it got the first change, words and readers, but not the
    // second.
    EXPECT_EQ(read("Sent meanwhile"), "For Salem: Salem");
  }
}

/// An agency gives each customer his archive.
TEST(TextsOfCampaigns, TellNobodyHowPeopleOfOtherLettersAreDivided) {
  TPersonWithTexts grete;
  grete.Add("Portland", "Old");
  grete.Save("<p>{ref_Portland}</p>");
  grete.New("Second");
  grete.Save("<p>Hello</p>");
  const std::string rules = ReadFromArchive(grete.Archive(), CampaignFile::Rules);
  // Makes sure that the name can be found in such a file at all when it is decoded this way.
  // Otherwise its absence from the archive would prove nothing.
  ASSERT_THAT(DecodeText(ReadFile(grete.Folder("Spring") + CampaignFile::Rules), 1200), HasSubstr("Portland"));
  // An absent file would pass the next check as well, so there must be something in it.
  EXPECT_FALSE(rules.empty());
  EXPECT_THAT(DecodeText(rules, 1200), Not(HasSubstr("Portland")));
}

/// It may have begun as a copy of another customer's.
TEST(TextsOfCampaigns, LeaveOnlyWithALetterThatShowsThem) {
  // The text is first shown and then taken out of the message. The folder still keeps its words
  // for the person's next change of mind, but the archive must not carry them.
  TPersonWithTexts grete;
  grete.Add("Portland", "Hello");
  grete.Save("<p>{ref_Portland}</p>");
  grete.Copy("Beta");
  grete.ask.Answer(Modal::Yes); // here
  EXPECT_TRUE(grete.Write("Portland", "Price for members"));
  grete.Save("<p>{ref_Portland}</p>");
  grete.Save("<p>Hello</p>");
  // The words are still stored here; only so does the empty result below show that packing has
  // left them out.
  ASSERT_THAT(ReadFile(grete.Folder("Beta") + CampaignFile::TextsForSome), HasSubstr("Price for members"));
  EXPECT_EQ(ReadFromArchive(grete.Archive(), CampaignFile::TextsForSome), "");
}

/// The other campaigns' lists still have the former name.
TEST(TextsOfCampaigns, FollowNoColumnOfAnother) {
  // A column is renamed in one campaign. The placeholder in the common text has to follow there,
  // while in Spring the list still has City and the old placeholder must go on working.
  TPersonWithTexts grete;
  grete.Add("Portland", "Our shop in {City}");
  grete.Save("<p>{ref_Portland}</p>");
  grete.Copy("Second");
  TCampaign &campaign = grete.workspace->Campaign;
  // Two steps belong together: the field gets its new name, then every placeholder that named the
  // old one. After the first alone {City} would match no column.
  campaign.Recipients.Fields()[campaign.Recipients.Fields().FindByCaption("City")].FName = "Town";
  ReplaceEverywhereNewNames(campaign, {{"City", "Town"}});
  campaign.SetDirty(true);
  ASSERT_TRUE(grete.workspace->Campaigns.SaveCampaign());
  grete.Open("Spring");
  EXPECT_EQ(grete.Words("Portland"), "Our shop in {City}");
  grete.Open("Second");
  EXPECT_EQ(grete.Words("Portland"), "Our shop in {Town}");
}

/// Whoever made the archive chose the names in it.
TEST(TextsOfCampaigns, OfStrangersShowNoFileOfThisPerson) {
  TPersonWithTexts grete, stranger;
  const std::string photo = grete.disk / "CampaignPath/Spring/Html/Included/shop.gif";
  // Puts a real file at the path that the stranger names, so that a program that followed it would
  // have something to take. The returned html is not needed.
  grete.Picture(blue);
  stranger.New("Gift");
  stranger.Add("Portland", "<img src=\"" + FileUrl(photo) + "\">");
  stranger.Save("<p>{ref_Portland}</p>");
  const std::string kept = stranger.Folder("Gift") + CampaignFile::TextsForSome;
  // Written into the stored file after the saving, so that the archive names a path on Grete's
  // disk whatever the saving made of it. The next step removes the stranger's own picture files.
  TIni texts = TIni::FromFile(kept);
  texts.WriteString("R1", "CT_utf8_1", "<img src=\"" + FileUrl(photo) + "\">");
  texts.SaveTo(kept);
  DelTree(stranger.Folder("Gift") + "ForSome/Html/");
  grete.Receive(stranger.Archive());
  EXPECT_THAT(grete.Words("Portland"), HasSubstr(grete.Folder("Gift")));
  ASSERT_TRUE(grete.workspace->Campaigns.SaveCampaign());
  // The path was turned towards the received campaign, where no such file came along. Saving must
  // not fetch the photo from her own folder to fill the gap.
  EXPECT_FALSE(FileExists(grete.Folder("Gift") + "ForSome/Html/Included/shop.gif"));
}
