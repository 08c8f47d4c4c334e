// A message in the real mail programs of this machine, from the upload to its pictures. WebKit is always there.
#include "base/Files.h"
#include "message/MsgBuilder.h"
#include "online/HttpClient.h"
#include "peers/ServiceClient.h"
#include "service/previews/LockedProgram.h"
#include "service/previews/Pixels.h"
#include "shared/Archive.h"
#include "shared/Ciphers.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "support/ScriptedServer.h"
#include <gmock/gmock.h>

using testing::Contains;
using testing::HasSubstr;
using testing::SizeIs;

namespace {

struct TColor {
  int red, green, blue;
};

/// Points of about this colour.
int Count(const TPixels &picture, TColor color) {
  // A point counts when its three channel distances add up to less than 12. Against {0, 170, 0}
  // the point 4, 174, 3 is 11 away and counts, while 4, 174, 4 is 12 away and doesn't.
  int count = 0;
  for (int y = 0; y < picture.Height(); ++y)
    for (int x = 0; x < picture.Width(); ++x) {
      const uint8_t *point = picture.Row(y) + x * 3;
      count += abs(point[0] - color.red) + abs(point[1] - color.green) + abs(point[2] - color.blue) < 12;
    }
  return count;
}

} // namespace

class Previews : public testing::Test {
protected:
  // A skip in SetUp keeps the test body from running, so nothing is announced or uploaded on such
  // a system.
  void SetUp() override {
    if (!CanLockIn()) GTEST_SKIP() << "this system locks in no programs";
  }
  std::string Announce() const {
    // The answer arrives as URL-safe Base64 and holds fields of the form |Key=value|, so an empty
    // CampaignID shows as "|CampaignID=|".
    const std::string answer = DecodeURLBase64(Ask(service, "/qv/account?KindOfRequest=2&DRC=1&TotalRout=1"), false);
    EXPECT_THAT(answer, HasSubstr("|CanRout=1|"));
    EXPECT_THAT(answer, HasSubstr("|CampaignID=|")) << "nothing is sent";
    // "|RoutID=" has 8 characters, so this is the start of the value, which ends before the next
    // bar.
    const size_t at = answer.find("|RoutID=") + 8;
    return answer.substr(at, answer.find('|', at) - at);
  }
  // Builds the mail for one recipient, packs it with a small !Infos.txt and uploads the archive.
  // It returns the status of the upload, and the pictures are asked for later under the same id.
  // The member embedded must be filled before the call.
  int Submit(const std::string &id, const std::string &html) {
    TMessageSnapshot message;
    message.Mode = SendMode::Routing;
    message.Purpose = BuildPurpose::RenderingPreview;
    message.Tracking.RenderingImages = "http://127.0.0.1:1/";
    message.Tracking.RenderingSession = id;
    message.CampaignFolder = folder.Path();
    message.HeaderLines = {{"From", "<shop@x.example>"}, {"To", "<{Email}>"}, {"Subject", "Été {Name}"}};
    message.Columns = {{"Email", ContentKind::Email}, {"Name"}};
    message.Html = html;
    message.HasHtml = true;
    message.EmbeddedObjects = message.Objects = embedded;
    // The recipient's name is a colour, because the page uses {Name} as a background. A green area
    // in the picture, 0, 170, 0, therefore shows that the value was merged in.
    WriteFile(folder / "Recipients.txt", "Email\tName\r\na@x.example\t#00AA00\r\n");
    TMsgBuilder(message, {.RecipientsFile = folder / "Recipients.txt"}).SaveToFile(folder / "PowerMTA.eml");
    CompressStreams(folder / "a.zip", {{.name = "PowerMTA.eml", .file = folder / "PowerMTA.eml"},
                                       {.name = "!Infos.txt", .content = "x"}});
    TMultipartPostHttpParams params;
    params.SetAddress(ParseURL(service.ProgramsUrl() + "/submit"));
    params.ServiceSecret = service.Secret();
    params.LocalFile = folder / "a.zip";
    params.UploadName = "QVPostFile";
    params.FormFields = "RoutingCmpID=" + id + "\r\nNbRecipients=1\r\nMode=preview\r\n";
    int step = 0;
    return MultiPartPostHttp(params, step);
  }
  std::string Say(const std::string &what, const std::string &id, int capture = 0, bool post = false) const {
    return Ask(service, "/qv/previews/" + what + "?id=" + id + "&capture=" + std::to_string(capture), post ? "x" : "");
  }
  /// The pictures by the names of their programs.
  std::map<std::string, TPixels> Pictures(const std::string &id) {
    // Gives up after 60 rounds of 100 ms, about 6 seconds besides the requests themselves, so a
    // preview that hangs can't hold the test for good.
    for (int i = 0; i < 60 && Say("status", id) == "3"; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(100));
    // Each line starts with the number of the capture and the name of its program, parted by a
    // tab. The number is what the picture is asked for with.
    const std::vector<std::string> captures = ParseTokens(Say("captures", id), "\r\n");
    // Asks at most ten times until as many captures are ready as were listed. What is still
    // missing then comes as an empty picture and is left out below.
    for (int i = 0; i < 10 && ParseTokens(Say("ready", id), "\r\n").size() < captures.size(); ++i) {}
    std::map<std::string, TPixels> pictures;
    for (const std::string &line : captures) {
      const std::vector<std::string> fields = StringToList(line, '\t');
      const std::string png = Say("picture", id, std::stoi(fields[0]));
      if (png.empty()) continue;
      WriteFile(folder / (fields[1] + ".png"), png);
      // KEEP is put straight before the file name, so a folder needs its slash at the end.
      if (getenv("KEEP")) WriteFile(std::string(getenv("KEEP")) + fields[1] + ".png", png);
      pictures.emplace(fields[1], TPixels::OfPng(folder / (fields[1] + ".png")));
    }
    return pictures;
  }

  TTemporaryFolder folder;
  std::vector<std::string> embedded;
  TServicePeer service;
};

TEST_F(Previews, EachProgramShowsTheMessageOfItsRecipient) {
  TPixels square(60, 60);
  for (int y = 0; y < 60; ++y)
    for (int x = 0; x < 60; ++x) square.Row(y)[x * 3] = 200;
  ForcePath(folder / "Html/Included/");
  WriteFile(folder / "Html/Included/square.png", square.Png());
  embedded = {"file://" + folder / "Html/Included/square.png"};
  const std::string id = Announce();
  // The area has 300 x 50 = 15000 points and the picture 60 x 60 = 3600. The limits of 10000 and
  // 3000 leave room for the text on the area and for blurred edges.
  EXPECT_EQ(Submit(id, "<html><body><div style=\"width:300px;height:50px;background:{Name}\">déjà</div><img src=\"" +
                           embedded[0] + "\" width=\"60\" height=\"60\"></body></html>"),
            200);
  const auto pictures = Pictures(id);
  EXPECT_THAT(pictures, Contains(testing::Key("WebKit")));
  for (const auto &[name, picture] : pictures) {
    if (name == "Claws Mail") continue; // shows text only
    EXPECT_GT(Count(picture, {0, 170, 0}), 10000) << name << ": the recipient's value";
    EXPECT_GT(Count(picture, {200, 0, 0}), 3000) << name << ": the embedded picture";
  }
}
