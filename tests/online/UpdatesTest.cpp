#include "online/Updates.h"
#include "base/Files.h"
#include "online/AccountTexts.h"
#include "shared/Loc.h"
#include "support/ScriptedServer.h"
#include "support/TestSession.h"
#include "support/WaitUntil.h"
#include <gmock/gmock.h>
#include <sys/stat.h>

using namespace testing;

TEST(Updates, AnAnswerIsOneOfThreeCases) {
  const TVersion installed{3, 1, 0, 4};
  struct {
    const char *answer;
    UpdateState state;
  } cases[] = {{"version=3.1.0.4\r\n", UpdateState::Current},
               {"version=3.0.9.9\r\n", UpdateState::Current},
               {"version=3.1.0.5\r\n", UpdateState::Newer},
               {"version=3.10\r\n", UpdateState::Newer},
               {"<html>Login</html>", UpdateState::Unreachable},
               {"version=new\r\n", UpdateState::Unreachable},
               {"", UpdateState::Unreachable}};
  for (const auto &[answer, state] : cases) {
    TUpdate update;
    EXPECT_EQ(ReadUpdateAnswer({.Result = TrackingResult::Done, .AnswerText = answer}, installed, update), state)
        << answer;
  }
  TUpdate update;
  EXPECT_EQ(ReadUpdateAnswer({.Result = TrackingResult::Failed, .AnswerText = "version=9"}, installed, update),
            UpdateState::Unreachable);
}

TEST(Updates, OnlyThePublishedFileIsKept) {
  TScriptedServer server([](TScriptedServer::TConnection &connection, int) {
    for (std::string line = connection.ReadLine(); line != "\r\n" && !line.empty();) line = connection.ReadLine();
    connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 3\r\nConnection: close\r\n\r\nabc");
  });
  constexpr const char *digest = "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD"; // of "abc"
  TTestSession session;
  const auto fetch = [&](const std::string &sha256) {
    std::optional<TDownloadedUpdate> result;
    const TUpdate update{"9", "http://127.0.0.1:" + std::to_string(server.Port()) + "/a/..%2f..%2fnew.deb", sha256};
    const TJobHandle job =
        DownloadUpdate(session, update, {.OnEnd = [&](const TDownloadedUpdate &ended) { result = ended; }});
    EXPECT_TRUE(WaitUntil([&] { return result.has_value(); }));
    return result.value_or(TDownloadedUpdate());
  };
  const std::string folder = session.Folders.ApplicationData() + "Updates/";
  const TDownloadedUpdate good = fetch(digest);
  EXPECT_EQ(good.Error, "");
  EXPECT_EQ(good.File.substr(0, folder.size()), folder);
  EXPECT_EQ(good.File.find('/', folder.size()), std::string::npos) << good.File;
  EXPECT_EQ(ReadFile(good.File), "abc");
  struct stat status {};
  ASSERT_EQ(stat(folder.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0700u);

  for (const std::string &other : {std::string(64, '0'), std::string()}) {
    const TDownloadedUpdate bad = fetch(other);
    EXPECT_EQ(bad.File, "");
    EXPECT_EQ(bad.Error, Loc("qsUpdateDamaged"));
    EXPECT_FALSE(FileExists(good.File)) << "what can't be trusted is gone";
  }

  std::string error;
  const TJobHandle job = DownloadUpdate(session, {.Version = "9", .Url = {}, .Sha256 = {}},
                                        {.OnEnd = [&](const TDownloadedUpdate &ended) { error = ended.Error; }});
  EXPECT_TRUE(WaitUntil([&] { return !error.empty(); }));
  EXPECT_EQ(error, LocFormat("qsUpdateNoFile", "9")) << "only the version was published";
}

TEST(AccountTexts, TellWhatIsLeft) {
  SetLanguage("us");
  LoadLanguage();
  const TDateTime now(2026, 5, 10, 12);
  EXPECT_EQ(TrackingExpiryText({}, now), "Campaign tracking");
  EXPECT_EQ(TrackingExpiryText({.Exp = "10/05/2026"}, now), "Campaign tracking has expired");
  EXPECT_EQ(TrackingExpiryText({.Exp = "11/05/2026"}, now), "Campaign tracking until 5/11/2026");
  EXPECT_EQ(RoutingCreditsText({.AccountType = 5, .RoutMonth = 300, .RoutYear = 200}), "Sending credits: 500");
  EXPECT_EQ(RoutingCreditsText({.RoutMonth = 500}), "Sending credits: 0");
}
