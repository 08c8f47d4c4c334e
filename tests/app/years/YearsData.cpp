/*
 * Builds the home that the benchmark works on, partly through the program's own workspace and
 * partly by writing files and database rows directly. Two campaigns are made in full, a small and
 * a large one. The small one is then copied for the rest, and only its ids are changed. The
 * bounces take their addresses from the large list, so that campaign has to be the open one when
 * they are made. The contacts come from SQL that counts up numbers, and so are the same in each
 * run.
 */
#include "app/years/YearsData.h"
#include "base/Files.h"
#include "campaign/CampaignFiles.h"
#include "crm/CRM.h"
#include "deliverability/lists/ListFiles.h"
#include "recipients/Recipients.h"
#include "shared/FileTrees.h"
#include "shared/Ini.h"
#include "support/LargeList.h"
#include "support/WindowWorkspace.h"

// The home has to end with a slash, since the paths are joined as plain text. Large and List are
// built from members declared before them.
TYears::TYears(const std::string &home)
    : Home(home), CampaignsFolder(home + "Documents/Tovarelle 3/Campaigns/"),
      Blacklists(home + "Documents/Tovarelle 3/Blacklists/"), Contacts(home + "Documents/Tovarelle 3/CRM/") {}

namespace {

// Leaves the new campaign open in the workspace, and Make relies on that.
void MakeCampaign(TWorkspace &workspace, const std::string &folder, int people) {
  EXPECT_TRUE(workspace.Campaigns.NewCampaign(folder));
  EXPECT_EQ(workspace.Recipients.ImportText(MakeLargeList(people)), people);
  TCampaign &campaign = workspace.Campaign;
  campaign.Content.SetSource("<html><body><p>Dear {Prénom}, see <a href=\"http://shop.example/offer\">our offer</a> "
                             "for {Ville}.</p></body></html>");
  campaign.Content.SetText("Dear {Prénom}, see our offer for {Ville}: http://shop.example/offer");
  campaign.Content.Change([](TMessageRecords &message) {
    message.TrackingActive = false;
    message.HeaderInfos.Subject = "Our offer";
    message.HeaderInfos.FromMail = message.HeaderInfos.ReplyToMail = "shop@shop.example";
  });
  campaign.ChangePreferences([](TCampaignPreferences &settings) {
    settings.Smtp = {.Server = "localhost", .Sender = "shop@shop.example", .Port = 1};
  });
  EXPECT_TRUE(workspace.Campaigns.SaveCampaign());
}

/// The same for every two or three days, each with ids of its own at the services.
void RepeatCampaign(const TYears &years) {
  const TDateTime now = TDateTime::Now();
  // Campaign 1 is the model: it isn't copied, but gets ids like the others. The days are whole
  // numbers, cut towards zero: 2 days ago for campaign 1, 5 for campaign 2 and 1097 for campaign
  // 399, about three years.
  for (int i = 1; i < TYears::Campaigns; ++i) {
    if (i > 1) CopyTree(years.Small(1), years.Small(i));
    const std::string file = years.Small(i) + CampaignFile::Preferences;
    TIni ini = TIni::FromFile(file);
    ini.WriteString("Others", "CampaignID", EncodeDateID(IncDay(now, -i * 11 / 4)));
    ini.WriteString("Tracking", "IDCMP", "T" + std::to_string(100'000 + i));
    ini.SaveTo(file);
  }
}

void MakeBounces(const TYears &years, const TDataList &people) {
  const char *const codes[] = {"550", "452", "5.7.1", "", "999"};
  const int email = people.GetFieldByContent(ContentKind::Email);
  std::string bounces = "Email\tCID\tBounceCause\tBounceDate\r\n";
  // Every third person bounces. The last index is 299,999 * 3 = 899,997, so the list needs at
  // least 899,998 people. Odd rows have a code, even ones the fixed text: row 1 gets "452", row 3
  // an empty code and row 5 "550".
  for (int i = 0; i < TYears::Bounces; ++i)
    bounces += std::string(people.Get(i * 3).GetField(email)) +
               (i % 2 ? "\t07E8031409\t" + std::string(codes[i % 5]) : "\t\xA4POP\xA4\t") + "\t20261120\r\n";
  WriteFile(years.Blacklists + ListName::Bounces, bounces);
}

void MakeContacts(const TYears &years, TAsk &ask) {
  TCRM crm(ask);
  EXPECT_TRUE(crm.OpenDatabase(years.Contacts + TCRM::FileName)) << crm.LastError();
  // Gives the start of a statement with a table of the numbers 0 to count - 1, to select from.
  const auto numbers = [](int count) {
    return "WITH RECURSIVE Numbers(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM Numbers WHERE i + 1 < " +
           std::to_string(count) + ") ";
  };
  EXPECT_TRUE(crm.Change([&] {
    // 1000003 is a prime above the number of people, so the remainders are all different and no
    // address comes twice. In ACTIVITE, 104729 has no common factor with 1,000,000: the two
    // million rows jump about among the contacts and meet each of them exactly twice.
    crm.Database().Execute(
        "INSERT INTO CONTACT " + numbers(TYears::People) +
        "SELECT i, 'person' || (i * 7919 % 1000003) || '@example' || (i % 5000) || '.com', 'Family' || (i * 31 % "
        "50000), 'Anne', 'Mme', '198502280000', i % 90 || ' High Street', '', '67000', 'City' || (i % 900), 'France', "
        "'0388', '', '06', 'Company', 7777777, '' FROM Numbers;"
        "INSERT INTO CAMPAGNE VALUES(0, '07D90A0E0C1E', 'Spring', '200910141230', -2, '202606150900', 0);"
        "INSERT INTO LIEN VALUES(0, -1, '');"
        "INSERT INTO CAMPAGNEASS SELECT IDCo, 0 FROM CONTACT;"
        "INSERT INTO ACTIVITE " +
        numbers(2 * TYears::People) + "SELECT i * 104729 % 1000000, 0, '202606151000', -1 FROM Numbers;");
  })) << crm.LastError();
}

} // namespace

void TYears::Make() const {
  TWindowWorkspace windows(Home);
  TWorkspace &workspace = windows.workspace;
  workspace.CopyDataFiles();
  MakeCampaign(workspace, Small(1), 2500);
  MakeCampaign(workspace, Large, People);
  // Works on the recipients of the large campaign, which is still open here. With the small one
  // open there would be too few rows.
  MakeBounces(*this, workspace.Campaign.Recipients);
  RepeatCampaign(*this);
  MakeContacts(*this, windows.ask);
  WriteFile(List, MakeLargeList(People));
}
