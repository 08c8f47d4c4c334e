// What leaves with a campaign that an agency has copied for another customer: no byte of it names the first one, or his people.
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "campaign/DeletedPeople.h"
#include "campaign/MessageContent.h"
#include "campaign/RecordFile.h"
#include "deliverability/lists/AskedPeople.h"
#include "deliverability/lists/CollectedRows.h"
#include "deliverability/lists/ListChange.h"
#include "deliverability/lists/Rowlists.h"
#include "recipients/RecipientRules.h"
#include "recipients/Recipients.h"
#include "sending/RecipientPass.h"
#include "session/Senders.h"
#include "shared/Archive.h"
#include "shared/Ciphers.h"
#include "shared/Emails.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include "workspace/CampaignArchives.h"
#include "workspace/Campaigns.h"
#include "workspace/OnDisk.h"
#include <array>
#include <gmock/gmock.h>

// Builds a campaign of a hotel in which the customer's name or people stand in every kind of
// place, copies it for a cafe, archives the copy and searches what comes out of the archive. One
// test copies nobody and looks for any trace of the hotel in files, file names and the archive's
// comment. The other copies the people too, replaces them by the cafe's own, checks them against
// the lists as before a send and looks at whose keys and marks are left. Both start with
// MakeCampaignOfHotel(), which also fills the keys that are searched for.
class PassedOn : public TWorkspaceOnDisk {
protected:
  /// Everything that a person can enter has "hotel" in it.
  void MakeCampaignOfHotel() {
    // The attachment says only "prices" inside, so it is its file name that would give the hotel
    // away. The list is empty for the same reason: its name is what counts.
    const std::string notes = disk / "hotel-prices.txt", list = "hotel-no.dbe";
    WriteFile(notes, "prices");
    WriteFile(workspace->Folders.Blacklists + list, "");
    ASSERT_TRUE(Campaigns().NewCampaign(Folder("Spring")));
    TCampaign &campaign = Campaign();
    campaign.Content.SetSource("<title>hotel</title><!-- hotel --><a href='https://hotel.example/rooms'>hotel</a>");
    campaign.Content.SetText("hotel");
    campaign.Content.SetSourceUrl("https://hotel.example/news/");
    campaign.Content.Change([&](TMessageRecords &message) {
      THeaderInfos &header = message.HeaderInfos;
      header.FromMail = "post@hotel.example";
      for (std::string *name : {&header.FromName, &header.ToName, &header.ReplyToName, &header.Subject, &header.CcName,
                                &header.Organization, &header.ConfirmName})
        *name = "Hotel";
      for (std::string *address : {&header.ToMail, &header.ReplyToMail, &header.CcMail, &header.ConfirmMail})
        *address = "info@hotel.example";
      message.HeaderUse = {.Cc = true, .Organization = true, .Confirmation = true, .To = true};
      message.TrackingActive = true;
      // The file is copied into the campaign's folder, so the name can travel both in the message
      // and as a file beside it.
      message.Attachments = {CopyFile2Campaign(Folder("Spring"), CampaignPart::Attached, notes)};
    });
    campaign.ChangePreferences([&](TCampaignPreferences &own) {
      own.TestEmails = "boss@hotel.example";
      own.LastImportFile = "/home/anna/hotel/guests.csv";
      own.Smtp = {.Server = "mail.hotel.example", .Authentification = true, .UserName = "post@hotel.example"};
      own.Smtp.Sender = "bounces@hotel.example";
      own.Tracking.Id = "hotelnews";
      own.Tracking.UnsubscribeAdmin = "no@hotel.example";
      own.Analytics = {.Use = true, .Source = "hotel", .Medium = "hotel", .Campaign = "hotel"};
      own.AutoUpdate = {{.List = "SQL", .Connection = "hotel", .Table = "hotel", .Request = "SELECT hotel"}};
      // One list with the hotel's name beside one that doesn't have it.
      own.Blacklists = {list, "DefaultEmails.dbe"};
    });
    // Two people with different fates: Gus will have got the mail, Nora will have been deleted.
    // Each leaves a key in another place.
    workspace->Recipients.ImportText("Email\tName\nguest@people.example\tGus\nnever@people.example\tNora\n");
    ASSERT_TRUE(Campaigns().SaveCampaign());
    TSenders(*workspace).Note(campaign); // as a send does
    TakeOver(campaign);
    // The keys are made with the campaign's own recipients, so the import has to come before.
    // Their order matters below and in the tests: keys[0] is Gus, keys[1] is Nora.
    for (const char *address : {"guest@people.example", "never@people.example"})
      keys.push_back(KeyOfAddress(address, campaign.Recipients));
    TSendRecord(campaign.RecordPlaces(), "hotelnews");
    TRecord(campaign.RecordPlaces()).Add(std::array{keys[0]});
    NoteDeleted(Folder("Spring"), "post@hotel.example", {keys[1]});
    // Journal and results are written straight to the disk, as no real send takes place here. They
    // hold addresses in plain text, which a copy must not take along.
    WriteFile(Folder("Spring") + CampaignFile::Journal, "\"1.12.\",\"guest@people.example\",\"hotel\",\"OK\"\r\n");
    for (const char *results : {CampaignFile::TrackingResults, CampaignFile::Tried, CampaignFile::Renewed}) {
      // A result may lie in a subfolder that isn't there yet, and WriteFile comes right after.
      ForcePath(FolderOf(Folder("Spring") + results));
      WriteFile(Folder("Spring") + results, "guest@people.example\t1\r\n");
    }
    ASSERT_TRUE(Campaigns().SaveCampaign());
  }

  /// A line for each file that has it.
  std::vector<std::string> PlacesOfHotel(const std::string &folder) const {
    // The marks are in lower case because each line is lowered before the search. "people.example"
    // is not among them, as the cafe's Ann has an address there too. The path of the file is
    // searched as a first line before its contents, but without the folder: the temporary folder
    // is itself a mark, so a full path would always be a hit.
    std::vector<std::string> found, marks{"hotel", "guest@", "never@", "nora", LowerText(std::string(disk / ""))};
    for (const std::string &key : keys) marks.push_back(LowerText(key));
    for (const std::string &file : GetFiles(folder, "*", true))
      for (const std::string &mark : marks)
        for (const std::string &line : StringToList(file.substr(folder.size()) + "\n" + ReadFile(file), '\n'))
          if (LowerText(line).find(mark) != std::string::npos)
            found.push_back(file.substr(folder.size()) + " (" + mark + "): " + line.substr(0, 200));
    return found;
  }
  std::vector<std::string> keys;
};

TEST_F(PassedOn, ToAnotherCustomerItNamesNobodyOfTheFirst) {
  MakeCampaignOfHotel();
  ask.AnswerText("Summer");
  // Nobody is copied, so guests may not turn up in the copy in any form, neither as rows nor as
  // keys in a record.
  ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring"), nullptr, TCampaigns::CopiedPeople::Nobody));
  TCampaign &campaign = Campaign();
  // Only sender, subject, attachments and contents are entered anew. Reply address, organization,
  // tracking, analytics, preferences and the rest are left alone, so the program itself must have
  // dropped the hotel from them.
  campaign.Content.Change([&](TMessageRecords &message) {
    message.HeaderInfos.FromMail = "post@cafe.example";
    message.HeaderInfos.FromName = message.HeaderInfos.Subject = "Cafe";
    message.Attachments.clear();
  });
  // Gets the sender from before the change; the new one already stands in the message.
  FollowSender(*workspace, "post@hotel.example");
  campaign.Content.SetSource("<a href='https://cafe.example/cakes'>cakes</a>");
  campaign.Content.SetText("cakes");
  workspace->Recipients.ImportText("Email\tName\nann@people.example\tAnn\n");
  ASSERT_TRUE(Campaigns().SaveCampaign());
  // Another campaign is opened so that "Summer" is closed when it goes into the archive.
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Other")));
  ask.Answer(Modal::Yes);
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Summer"}));
  const std::string archive = workspace->Folders.Archives + "Summer.tvz", unpacked = disk / "Unpacked/";
  ForcePath(unpacked);
  ExtractArchive(archive, unpacked);
  EXPECT_THAT(PlacesOfHotel(unpacked), testing::IsEmpty());
  // The comment belongs to the archive and not to a file in it, so the search through the unpacked
  // folder can't see it.
  EXPECT_THAT(LowerText(ReadArchiveComment(archive)), testing::Not(testing::HasSubstr("hotel")));
}

/// All of it is for the cafe now: of the hotel's people nobody stands in it, and what they have said to the hotel is nobody
/// else's business.
TEST_F(PassedOn, KeysAndMarksAreOfItsOwnPeople) {
  MakeCampaignOfHotel();
  ask.AnswerText("Summer");
  // This time Gus and Nora come along, and it is the import below that has to put the cafe's four
  // in their place.
  ASSERT_TRUE(Campaigns().CreateNewCampaignFromAnotherOne(Folder("Spring"), nullptr, TCampaigns::CopiedPeople::All));
  TCampaign &campaign = Campaign();
  const std::string lists = workspace->Folders.Blacklists, cafe = "post@cafe.example";
  ask.Always = Modal::Yes;
  ASSERT_EQ(workspace->Recipients.ImportText("Email\tName\nann@people.example\tAnn\ncarol@people.example\tCarol\n"
                                             "dan@people.example\tDan\neve@people.example\tEve\n"),
            4);
  // A leftover that carries Gus's key although he is no longer a recipient; the archive is
  // searched for that key below.
  campaign.Renewed = "#aABC1234567890123456789012\t" + keys[0] + "\tABCDEF\n"; // from the list before
  campaign.Content.Change([&](TMessageRecords &message) { message.HeaderInfos.FromMail = cafe; });
  FollowSender(*workspace, "post@hotel.example");
  ASSERT_TRUE(Campaigns().SaveCampaign());

  const std::string carol = "carol@people.example", dan = "dan@people.example", eve = "eve@people.example";
  // Four people, four cases. Ann is on no list. Carol has complained about "hotelnews", the
  // hotel's tracking id, and stays with a mark. Dan and Eve are both on the default list and fall
  // out, but Dan has said no to the hotel and Eve to the cafe. So Eve's key may go along with the
  // cafe's campaign, and Dan's may not.
  AddMailedAbuses(lists, {{carol, "hotelnews", "20270102"}}, ListSource::Pop);
  AddToBlacklist(lists + ListName::DefaultEmails, {dan, eve});
  KeepSaidNoTo(lists, PlaceOfCompany("post@hotel.example"), {dan});
  KeepSaidNoTo(lists, PlaceOfCompany(cafe), {eve});
  ask.RunWithProgress("", false, [&](TProgress &progress) { // as before a send
    const TRecipientPassRequest request{.List = campaign.Recipients,
                                        .Lists = ReadRowlists(lists, {lists + ListName::DefaultEmails}).Lists,
                                        .ApplicationData = workspace->Folders.ApplicationData(),
                                        .Reached = campaign.Reached};
    ApplyRecipientPass(campaign, CheckRecipients(request, progress), true);
  });
  ASSERT_EQ(campaign.Recipients.GetCount(), 2) << "Ann, and Carol with a mark";
  ASSERT_TRUE(Campaigns().SaveCampaign());
  ASSERT_TRUE(Campaigns().NewCampaign(Folder("Other")));
  ASSERT_TRUE(TCampaignArchives(*workspace).ArchiveInLot({"Summer"}));
  const std::string unpacked = disk / "Unpacked/";
  ForcePath(unpacked);
  ExtractArchive(workspace->Folders.Archives + "Summer.tvz", unpacked);

  // People who fell out are no longer rows but may remain as keys, so all files of the recipients'
  // folder are joined and searched as text.
  std::string people;
  for (const std::string &file : GetFiles(unpacked + CampaignFolder::Recipients, "*", true)) people += ReadFile(file);
  for (const std::string &key : {keys[0], keys[1], lowercaseStringToMd5(dan)})
    EXPECT_THAT(people, testing::Not(testing::HasSubstr(key)));
  EXPECT_THAT(people, testing::HasSubstr(lowercaseStringToMd5(eve))) << "who has said no to the cafe";
  // Loaded straight from the unpacked files, before anything is restored, to see just what the
  // other customer gets. Gus was sent to in "Spring", and still no row may be marked as sent and
  // the count must be 0.
  TCampaignDocument given;
  given.Load(unpacked);
  const int sent = given.Recipients.GetFieldByContent(ContentKind::Sent);
  ASSERT_EQ(given.Recipients.GetCount(), 2);
  for (const TRow row : given.Recipients.Rows()) EXPECT_EQ(row.GetField(sent), "");
  EXPECT_EQ(given.SentCount(), 0);

  // Forgets the earlier questions, so that the single one counted at the end comes from restoring,
  // and loading has added none.
  ask.Asked.clear();
  ASSERT_EQ(TCampaignArchives(*workspace).Restore(workspace->Folders.Archives + "Summer.tvz"), Folder("Summer"));
  ASSERT_TRUE(Campaigns().LoadCampaign(Folder("Summer")));
  EXPECT_EQ(Campaign().Recipients.GetCount(), 2) << testing::PrintToString(ask.Asked);
  EXPECT_THAT(ask.Asked, testing::SizeIs(1)) << "whether it comes back";
}
