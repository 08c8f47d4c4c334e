#include "message/MsgBuilder.h"
#include "shared/Files.h"
#include "shared/Paths.h"
#include "support/TestFolders.h"
#include <cstdlib>
#include <gmock/gmock.h>
#include <unistd.h>

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace {

std::string TemporaryFile(const std::string &name, std::string_view content) {
  const std::string path = std::string(std::getenv("TMPDIR")) + "/" + name;
  ForcePath(FolderOf(path));
  WriteFile(path, content);
  return path;
}

TMessageSnapshot Campaign() {
  TMessageSnapshot campaign;
  campaign.HeaderLines = {{"From", "Boutique <shop@x.fr>"}, {"To", " <{Email}>"}, {"Subject", "Bonjour {Prénom}"}, {"Mime-Version", "1.0"}};
  campaign.Text = "Bonjour {Prénom}, {inconnu}\r\n";
  campaign.Columns = {{"Email", 12}, {"Prénom", 2}, {"MD5", 4098}, {"Nom_0", 3}};
  return campaign;
}

std::string Build(const TMessageSnapshot &campaign, std::vector<std::string_view> fields) {
  const TRecipient recipient{fields, 1};
  return TMsgBuilder(campaign).Text(&recipient);
}

const std::vector<std::string_view> Zoe = {"zoe@x.fr", "Zoé", "", "N"};

} // namespace

TEST(MsgBuilder, PlainTextMessage) {
  EXPECT_EQ(Build(Campaign(), Zoe), "From: \"Boutique\" <shop@x.fr>\r\n"
                                    "To: zoe@x.fr\r\n"
                                    "Subject: =?utf-8?Q?Bonjour_Zo=C3=A9?=\r\n"
                                    "Mime-Version: 1.0\r\n"
                                    "Content-Type: text/plain; charset=\"UTF-8\"\r\n"
                                    "Content-Transfer-Encoding: quoted-printable\r\n"
                                    "\r\n"
                                    "Bonjour Zo=C3=A9, {inconnu}\r\n");
}

TEST(MsgBuilder, OneTemplateInThreeModes) {
  auto campaign = Campaign();
  campaign.HeaderLines = {};
  campaign.Text = "{Prénom} {Nom_0} [é]";
  EXPECT_THAT(Build(campaign, Zoe), testing::EndsWith("\r\nZo=C3=A9 N [=C3=A9]"));
  campaign.Mode = SendMode::Relay;
  campaign.Charset = "iso-8859-1";
  EXPECT_THAT(TMsgBuilder(campaign).Text(), testing::EndsWith("\r\n{Pr\xE9nom} {Nom_0} [=E9]"));
  campaign.Mode = SendMode::Routing;
  EXPECT_THAT(TMsgBuilder(campaign).Text(), testing::EndsWith("\r\n[Pr_E9nom] [Nom_0] [[=E9]"));
  campaign.Charset = "UTF-8";
  EXPECT_THAT(TMsgBuilder(campaign).Text(), testing::EndsWith("\r\n[Pr_C3_A9nom] [Nom_0] [[=C3=A9]"));
}

TEST(MsgBuilder, LinksPixelAndSignatureStandWhereTheyBelong) {
  auto campaign = Campaign();
  campaign.HasHtml = true;
  campaign.Purpose = BuildPurpose::Send;
  campaign.HeaderLines.emplace_back("List-Unsubscribe", "{$List-Unsubscribe}");
  campaign.Html = "<html><body><a href=\"http://a.fr/?n={Prénom}\">x</a> <a href='http://b.fr/'>y</a></BODY></html>";
  campaign.Signature = {"<b>Shop</b>", "Shop"};
  campaign.Tracking = {.Active = true, .CampaignId = "CID", .HitUrl = "http://hit/?", .UsbUrl = "http://usb/?"};
  campaign.Links.TrackedLinksClear(true);
  campaign.Links.AddTrackedLink("http://a.fr/?n={Prénom}", true);
  campaign.EightBitBodies = true;
  const std::string md5 = "jAKgStjmOdR88e%2BFCwYgfg"; // of zoe@x.fr
  const std::string message = Build(campaign, Zoe);
  EXPECT_THAT(message, HasSubstr("<a href=\"http://hit/?3&amp;CID&amp;0&amp;" + md5 + "&amp;Zo%C3%A9\">x</a> <a href='http://b.fr/'>y</a>"
                                 "<img src=\"http://hit/?3&amp;CID&amp;-1&amp;" + md5 + "\" border=\"0\" width=\"1\" height=\"1\">\r\n"
                                 "<b>Shop</b>\r\n</BODY></html>"));
  EXPECT_THAT(message, HasSubstr("List-Unsubscribe: <http://hit/?3&CID&0&" + md5 + "&Zo%C3%A9>\r\n"));
  campaign.Html = "<p>no end";
  EXPECT_THAT(Build(campaign, Zoe), ContainsRegex("<p>no end<img src=[^>]*>\r\n<b>Shop</b>\r\n</HTML>"));
  campaign.Purpose = BuildPurpose::Preview;
  EXPECT_THAT(Build(campaign, Zoe), Not(HasSubstr("<img")));
}

TEST(MsgBuilder, MissingFilesStopTheMessage) {
  auto campaign = Campaign();
  campaign.Attachments = {"/nowhere/price list.pdf"};
  EXPECT_THROW(TMsgBuilder{campaign}, EMissingFile);
  campaign.Attachments.clear();
  campaign.EmbeddedObjects = {"file:///nowhere/a.png"};
  EXPECT_THROW(TMsgBuilder{campaign}, EMissingFile);
  // An outside picture that was never fetched stays outside.
  campaign.EmbeddedObjects = {"http://a.fr/a.png"};
  campaign.HasHtml = true;
  campaign.Html = "<img src=\"http://a.fr/a.png\">";
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("<img src=3D\"http://a.fr/a.png\">"));
}

TEST(MsgBuilder, OnlyTheCampaignsOwnFilesTravel) {
  auto campaign = Campaign();
  campaign.CampaignFolder = std::string(std::getenv("TMPDIR")) + "/campaign/";
  const std::string own = TemporaryFile("campaign/Attached/own.txt", "own"), secret = TemporaryFile("id_rsa", "secret");
  const std::string link = campaign.CampaignFolder + "Attached/link.txt";
  ASSERT_EQ(symlink(secret.c_str(), link.c_str()), 0);
  campaign.Attachments = {own};
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("own.txt"));
  for (const std::string &foreign : {secret, link}) {
    campaign.Attachments = {foreign};
    EXPECT_THROW(TMsgBuilder{campaign}, EForeignFile);
  }
  campaign.Attachments = {};
  campaign.EmbeddedObjects = {FileUrl(secret)};
  EXPECT_THROW(TMsgBuilder{campaign}, EForeignFile);
}

TEST(MsgBuilder, LongLinesLeaveEightBit) {
  auto campaign = Campaign();
  campaign.EightBitBodies = true;
  EXPECT_THAT(Build(campaign, Zoe), HasSubstr("8bit\r\n\r\nBonjour Zoé"));
  const std::string name(1000, 'x');
  const std::string message = Build(campaign, {"zoe@x.fr", name, "", ""});
  EXPECT_THAT(message, HasSubstr("quoted-printable"));
  EXPECT_THAT(message, Not(HasSubstr("8bit")));
}

TEST(MsgBuilder, ContentsThatNameEachOtherEnd) {
  auto campaign = Campaign();
  const std::vector<TRegle> always = {{true, "Nom_0", SeekKind::Equal, "N"}};
  campaign.References = std::make_shared<TReferences>(TReferences{{{"a", {{"1", "A{ref_b}", false, always}}}, {"b", {{"1", "B{ref_a}{Nom_0}", false, always}}}}});
  campaign.Text = "{ref_a} {REF_b}";
  EXPECT_THAT(Build(campaign, Zoe), testing::EndsWith("\r\n\r\nABN BAN"));
}

TEST(MsgBuilder, StyleAddressesAndPicturesInside) {
  auto campaign = Campaign();
  const std::string picture = TemporaryFile("é logo.png", "PNG");
  const std::string address = FileUrl(picture);
  campaign.HasHtml = true;
  campaign.EmbeddedObjects = {address};
  campaign.Html = "<style>p{color:red;background-image: url('" + address + "');margin:0}</style><img SRC='" + address + "' alt=x>";
  campaign.EightBitBodies = true;
  const std::string message = Build(campaign, Zoe);
  EXPECT_THAT(message, ContainsRegex("<style>p\\{color:red;background-image: url\\('cid:[0-9A-F]{32}@[^']*'\\);margin:0}</style>"
                                     "<img SRC='cid:[0-9A-F]{32}@[^']*' alt=x>"));
  EXPECT_THAT(message, HasSubstr("UE5H")); // the picture's bytes
  EXPECT_THAT(message, HasSubstr("Content-Type: image/png;"));
}

TEST(MsgBuilder, AnotherReaderFindsEveryPart) {
  auto campaign = Campaign();
  const std::string picture = TemporaryFile("logo.png", std::string("\x89PNG\r\n\0\xFF", 8)), price = TemporaryFile("Prix d'été.pdf", std::string(100, 'p'));
  campaign.HasHtml = true;
  campaign.EmbeddedObjects = {FileUrl(picture)};
  campaign.Attachments = {price};
  campaign.Html = "<body><img src=\"" + FileUrl(picture) + "\">" + std::string(200, 'x') + " {Prénom} </body>\r\n.\r\n";
  const std::string file = TemporaryFile("message.eml", Build(campaign, Zoe));
  const std::string script = TestData("read_message.py");
  EXPECT_EQ(std::system(("python3 '" + script + "' '" + file + "'").c_str()), 0);
}
