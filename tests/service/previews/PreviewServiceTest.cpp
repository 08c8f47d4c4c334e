// A message on its way from the upload to its picture, through the service as it is started.
#include "base/Files.h"
#include "message/DataLines.h"
#include "message/MsgBuilder.h"
#include "online/HttpClient.h"
#include "peers/ServiceClient.h"
#include "service/previews/Colors.h"
#include "service/previews/LockedProgram.h"
#include "shared/Archive.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The account answer gives an id. The message is built with it and uploaded under it, and the
// later calls ask for status and picture by it. Counting pixels of two colours then proves that
// the recipient's value and the embedded picture both arrived.
TEST(PreviewService, ShowsTheValuesOfTheRecipientAndCountsNothing) {
  if (!CanLockIn()) GTEST_SKIP() << "this system locks in no programs";
  const TTemporaryFolder folder;
  const TServicePeer service;
  const std::string account = DecodeURLBase64(Ask(service, "/qv/account?KindOfRequest=2&DRC=1&TotalRout=1"), false);
  EXPECT_THAT(account, HasSubstr("|CanRout=1|"));
  EXPECT_THAT(account, HasSubstr("|CampaignID=|")) << "nothing is sent";
  EXPECT_THAT(DecodeURLBase64(Ask(service, "/qv/account?KindOfRequest=2&DRC=0&TotalRout=1"), false),
              HasSubstr("|CanRout=0|"))
      << "without a mail server nothing else is delivered";
  // The key with its two signs is 8 characters long, so this is the first character of the value,
  // which runs up to the next "|".
  const size_t at = account.find("|RoutID=") + 8;
  const std::string id = account.substr(at, account.find('|', at) - at);

  ForcePath(folder / "Html/Included/");
  WriteFile(folder / "Html/Included/red.png", Square(60, {200, 0, 0}).Png());
  TMessageSnapshot message;
  message.Mode = SendMode::Routing;
  message.Purpose = BuildPurpose::RenderingPreview;
  message.Tracking.RenderingImages = "http://127.0.0.1:1/";
  message.Tracking.RenderingSession = id;
  message.CampaignFolder = folder.Path();
  message.HeaderLines = {{"From", "<shop@x.example>"}, {"To", "<{Email}>"}};
  message.Columns = {{"Email", ContentKind::Email}, {"Color"}};
  message.EmbeddedObjects = message.Objects = {"file://" + folder / "Html/Included/red.png"};
  message.Html = "<html><body><div style=\"width:300px;height:50px;background:{Color}\">déjà</div><img src=\"" +
                 message.Objects[0] + "\" width=\"60\" height=\"60\"></body></html>";
  message.HasHtml = true;
  TMsgBuilder builder(message, {.RecipientsFile = folder / "Recipients.txt"});
  // The lines are laid out from what the builder knows of the message, so the builder comes first,
  // although its recipients file is written further down. The file is in place before SaveToFile
  // is called.
  const TDataLines lines(builder.Campaign(), builder.Usage(), '\t');
  const std::string_view fields[] = {"a@x.example", "#00AA00"};
  std::string line;
  lines.Getline({fields, 1}, line);
  WriteFile(folder / "Recipients.txt", lines.GetFirstLine() + "\r\n" + line + "\r\n");
  builder.SaveToFile(folder / "PowerMTA.eml");
  CompressStreams(folder / "a.zip", {{.name = "PowerMTA.eml", .file = folder / "PowerMTA.eml"}});
  TMultipartPostHttpParams upload;
  upload.SetAddress(ParseURL(service.ProgramsUrl() + "/submit"));
  upload.ServiceSecret = service.Secret();
  upload.LocalFile = folder / "a.zip";
  upload.UploadName = "a.zip";
  // The id ties this upload to the session that say asks about below.
  upload.FormFields = "RoutingCmpID=" + id + "\r\nNbRecipients=1\r\nMode=preview\r\n";
  int step = 0;
  EXPECT_EQ(MultiPartPostHttp(upload, step), 200);

  const auto say = [&](const std::string &what, bool post = false) {
    return Ask(service, "/qv/previews/" + what + "?capture=0&lng=fr&id=" + id, post ? "x" : "");
  };
  std::string picture;
  // Up to 600 tries, 100 ms apart, make about a minute. An empty answer means that the picture is
  // not there yet.
  for (int i = 0; i < 600 && picture.empty(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    picture = say("picture");
  }
  EXPECT_EQ(say("status"), "4");
  EXPECT_THAT(say("captures"), StartsWith("0\tWebKit\r\n1\tWebKit (téléphone)\r\n"));
  WriteFile(folder / "shown.png", picture);
  const TPixels shown = TPixels::OfPng(folder / "shown.png");
  // The block has 300 by 50, or 15000 pixels, and #00AA00 is 0, 170, 0. The word on it covers some
  // of them, and 10000 leaves room for that.
  EXPECT_GT(Count(shown, {0, 170, 0}), 10000);
  // 60 by 60 pixels: the embedded picture is shown whole and in its own size.
  EXPECT_EQ(Count(shown, {200, 0, 0}), 3600);
  EXPECT_EQ(say("end", true), "0");
  EXPECT_EQ(say("status"), "0");
  EXPECT_FALSE(DirectoryExists(service.Data() + "Previews/" + id));
}
