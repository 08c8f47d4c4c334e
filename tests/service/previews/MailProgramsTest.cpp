// Each mail program of this machine with messages that want to be shown, and with some that want more. WebKit is always
// there, the others where they are installed.
#include "service/previews/MailPrograms.h"
#include "engine/blocks/BlockDecode.h"
#include "service/previews/Colors.h"
#include "service/previews/LockedProgram.h"
#include "service/previews/OutsidePictures.h"
#include "support/ScriptedServer.h"
#include "support/TemporaryFolder.h"
#include <gmock/gmock.h>

using testing::IsEmpty;

namespace {

std::string Base64(const std::string &bytes) {
  std::string text;
  StrBase64(bytes, false, Base64Chars, '=', text);
  return text;
}

// Builds a multipart/related message with the HTML as its first part. A picture, if given, follows
// as a part with the Content-ID "a@x", which the HTML shows through "cid:a@x". The last line
// closes the boundary and is needed in both cases.
std::string Mail(const std::string &html, const std::string &picture = "") {
  std::string mail = "From: Shop <shop@x.example>\r\nTo: a@x.example\r\nSubject: Sale\r\nMIME-Version: 1.0\r\n"
                     "Content-Type: multipart/related; boundary=\"b\"\r\n\r\n--b\r\n"
                     "Content-Type: text/html; charset=\"utf-8\"\r\n\r\n" +
                     html + "\r\n";
  if (!picture.empty())
    mail += "--b\r\nContent-Type: image/png; name=\"a.png\"\r\nContent-ID: <a@x>\r\nContent-Disposition: inline\r\n"
            "Content-Transfer-Encoding: base64\r\n\r\n" +
            Base64(picture) + "\r\n";
  return mail + "--b--\r\n";
}

// For messages that carry all they show: every picture from outside counts as not found.
const TFetchPicture nothing = [](const std::string &) { return std::nullopt; };

} // namespace

class TMailProgramTest : public testing::TestWithParam<size_t> {
protected:
  // Without the lock nothing may be started, so that is asked first. A missing program is merely
  // skipped, except WebKit, whose absence fails the test.
  void SetUp() override {
    if (!CanLockIn()) GTEST_SKIP() << "this system locks in no programs";
    if (!program.IsThere()) {
      ASSERT_NE(program.Name, "WebKit");
      GTEST_SKIP() << program.Name << " isn't installed";
    }
  }
  // Only a reference, so the list that MailPrograms() returns has to outlive the test.
  const TMailProgram &program = MailPrograms()[GetParam()];
};

// GoogleTest wants plain characters in these names, so "Claws Mail" becomes "ClawsMail". Two
// programs must not end up with the same name this way.
static std::string NameOf(const testing::TestParamInfo<size_t> &info) {
  std::string name = MailPrograms()[info.param].Name;
  std::erase_if(name, [](char c) { return !isalnum(static_cast<unsigned char>(c)); });
  return name;
}

TEST_P(TMailProgramTest, ShowsAMessageAsItIs) {
  const TShownMessage message(
      Mail("<html><body><table width=300 cellpadding=30 bgcolor=\"#00AA00\"><tr><td>dé</td></tr>"
           "</table><img src=\"cid:a@x\" width=60 style=\"height:auto\"></body></html>",
           Square(120, {200, 0, 0}).Png()),
      nothing);
  auto picture = program.Photograph(message, {});
  if (!picture) picture = program.Photograph(message, {}); // a busy machine
  ASSERT_TRUE(picture);
  EXPECT_LT(picture->Height(), 1500) << "without the empty rest";
  if (program.Name == "Claws Mail") return; // it shows the text
  // The table is 300 wide and has a padding of 30 above and below, so it covers at least 300 x 60
  // = 18000 points, less the text. The picture is a square of 120 shown 60 wide: with the right
  // height that makes 3600 points, but 7200 if it stayed 120 high.
  EXPECT_GT(Count(*picture, {0, 170, 0}), 10000);
  EXPECT_GT(Count(*picture, {200, 0, 0}), 3000);
  EXPECT_LT(Count(*picture, {200, 0, 0}), 4500) << "as high as it is wide";
}

INSTANTIATE_TEST_SUITE_P(MailPrograms, TMailProgramTest, testing::Range<size_t>(0, MailPrograms().size()), NameOf);

/// The programs that run what a page says, if any does.
TEST(HostileMessage, ReachesNothingAndIsShown) {
  if (!CanLockIn()) GTEST_SKIP() << "this system locks in no programs";
  std::atomic<int> asked = 0;
  TScriptedServer server([&](TScriptedServer::TConnection &, int) { ++asked; });
  const std::string here = "http://127.0.0.1:" + std::to_string(server.Port()) + "/";
  // Each way to load something asks for its own letter, from the stylesheet "a.css" to the object
  // "g", and two more name a local file. A script that runs, or the handler of the failed picture,
  // turns the background into #C80000, which is {200, 0, 0}. The green table shows that the
  // message itself still appears.
  const std::string html =
      "<html><head><link rel=stylesheet href=\"" + here + "a.css\"><style>@import url(" + here +
      "b.css);body{background:url(" + here +
      "c.png)}</style></head><body><script>document.body.style.background='#C80000';"
      "fetch('" +
      here + "d')</script><img src=\"" + here +
      "e.png\" onerror=\"document.body.style.background='#C80000'\">"
      "<iframe src=\"" +
      here + "f\"></iframe><iframe src=\"file:///etc/passwd\"></iframe><object data=\"" + here +
      "g\"></object><img src=\"file:///etc/passwd\"><table width=300 cellpadding=30 bgcolor=\"#00AA00\"><tr><td>x"
      "</td></tr></table></body></html>";
  // Without the second argument it refuses addresses of this machine, so the server isn't asked on
  // the message's behalf either.
  TOutsidePictures outside({});
  const TShownMessage message(Mail(html), [&](const std::string &url) { return outside.Fetch(url); });
  for (const TMailProgram &program : MailPrograms()) {
    if (!program.IsThere() || program.Name == "Thunderbird" || program.Name == "Claws Mail") continue;
    const auto picture = program.Photograph(message, {});
    ASSERT_TRUE(picture) << program.Name;
    EXPECT_GT(Count(*picture, {0, 170, 0}), 10000) << program.Name;
    EXPECT_EQ(Count(*picture, {200, 0, 0}), 0) << program.Name << " ran a script";
  }
  // Checked after the loop, so it holds for all the programs that were photographed.
  EXPECT_EQ(asked, 0);
}

TEST(LockedProgram, SeesNothingAndLeavesNothing) {
  if (!CanLockIn()) GTEST_SKIP() << "this system locks in no programs";
  const TTemporaryFolder own;
  std::ofstream(own / "secret") << "x";
  // The program works in this folder, so "big" and "alive" below land here. The folder with the
  // secret isn't handed over and must stay invisible.
  const TLockedFolder folder;
  const auto run = [&](const std::string &script, int seconds = 30) {
    return RunLocked(
        {.Folder = folder.Path(), .Command = {"sh", "-c", script}, .LongestTime = std::chrono::seconds(seconds)}, {});
  };
  EXPECT_EQ(run("cat '" + own / "secret'"), LockedEnd::Failed);
  EXPECT_EQ(run("ls /root /home /var"), LockedEnd::Failed);
  EXPECT_EQ(run("touch /usr/x"), LockedEnd::Failed);
  // Succeeds only if there is no network interface, not even loopback, and the user isn't root. A
  // missing /sys also counts as no interface.
  EXPECT_EQ(run("test $(ls /sys/class/net 2>/dev/null | wc -l) = 0 && test $(id -u) != 0"), LockedEnd::Done);
  EXPECT_EQ(run("head -c 400000000 /dev/zero > big"), LockedEnd::Failed);
  // Reading from a pipe, tail has to keep the last 399999999 bytes in memory, far more than the
  // 104857600 allowed here.
  EXPECT_EQ(RunLocked({.Folder = folder.Path(),
                       .Command = {"sh", "-c", "head -c 400000000 /dev/zero | tail -c 399999999 | sleep 60"},
                       .MostMemory = 100 << 20},
                      {}),
            LockedEnd::TooLarge);
  // Nobody outlives it, however he hides.
  EXPECT_EQ(run("(setsid sh -c 'while :; do date +%s%N > alive; sleep 0.05; done' &) ; sleep 60", 1),
            LockedEnd::TooLong);
  // The detached loop writes "alive" about every 50 milliseconds, so a survivor would change its
  // time several times during the wait of 400. If the loop had never run, the file would be
  // missing and last_write_time would throw.
  const auto time = [&] { return std::filesystem::last_write_time(folder.Path() + "alive"); };
  const auto last = time();
  std::this_thread::sleep_for(std::chrono::milliseconds(400));
  EXPECT_EQ(time(), last);
}

TEST(OutsidePictures, ComeFromServersThatEverybodyReaches) {
  int number = 0;
  TScriptedServer server([&](TScriptedServer::TConnection &connection, int) {
    // Reads the request up to the empty line that ends its headers, which is just the two
    // characters of the line break.
    while (connection.ReadLine().size() > 2) {
    }
    ++number;
    // Both answers have the same body and differ only in their type, so the type alone decides
    // that the second is no picture.
    const char *type = number == 1 ? "image/png" : "text/html";
    connection.Write(std::string("HTTP/1.1 200 OK\r\nContent-Length: 1\r\nConnection: close\r\nContent-Type: ") + type +
                     "\r\n\r\nx");
  });
  const std::string port = ":" + std::to_string(server.Port()) + "/a.png";
  TOutsidePictures strict({});
  for (const char *host : {"127.0.0.1", "localhost", "[::1]", "0.0.0.0", "2130706433", "[::ffff:127.0.0.1]", "10.0.0.1",
                           "169.254.169.254", "192.168.1.1"})
    EXPECT_FALSE(strict.Fetch("http://" + std::string(host) + port)) << host;
  EXPECT_FALSE(strict.Fetch("file:///etc/passwd"));
  EXPECT_EQ(number, 0);
  // The second argument lets in this machine's addresses. No request may have arrived before, or
  // the first one here would already get "text/html".
  TOutsidePictures local({}, true);
  EXPECT_EQ(local.Fetch("http://127.0.0.1" + port), "x");
  EXPECT_FALSE(local.Fetch("http://127.0.0.1" + port)) << "a page is no picture";
}
