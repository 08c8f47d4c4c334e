#include "online/FtpUpload.h"
#include "base/Files.h"
#include "peers/Peers.h"
#include "peers/RawServer.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/ScriptedServer.h"
#include "support/WaitUntil.h"
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>
#include <thread>

using namespace testing;

class FtpUpload : public Test {
protected:
  void SetUp() override { WriteFile(folder / "new", "new content"); }
  TFtpUpload To(int port, const std::string &path) {
    TFtpUpload upload;
    upload.HostName = "127.0.0.1";
    upload.Port = port;
    upload.UserName = "me";
    upload.Password = "secret";
    upload.localFile = folder / "new";
    upload.ftpFile = path;
    upload.Timeout = 5000;
    return upload;
  }
  TFtpResult Run(const TFtpUpload &upload) {
    std::optional<TFtpResult> result;
    states.clear();
    job = StartFtpUpload(jobs, upload,
                         {.OnEnd = [&](const TFtpResult &ended) { result = ended; },
                          .OnState = [&](FtpState state) { states.push_back(static_cast<int>(state)); }});
    WaitUntil([&] { return result.has_value(); });
    return result.value_or(TFtpResult());
  }
  /// Names of the files below the server's folder.
  static std::vector<std::string> FilesOf(const TFtpPeer &server) {
    std::vector<std::string> names;
    for (const auto &item : std::filesystem::recursive_directory_iterator(server.Folder()))
      if (item.is_regular_file()) names.push_back(item.path().lexically_relative(server.Folder()).string());
    std::ranges::sort(names);
    return names;
  }
  TTemporaryFolder folder;
  TScriptedAsk ask;
  TJobs jobs{ask};
  TJobHandle job;
  std::vector<int> states;
};

TEST_F(FtpUpload, ReplacesFilesAndMakesFolders) {
  const TFtpPeer server;
  const TFtpResult result = Run(To(server.Port(), "/site/2024 é/page.htm"));
  EXPECT_EQ(result.State, FtpState::Done) << result.LastFtpError;
  EXPECT_THAT(states, ElementsAre(1, 2, 3, 4, 5, 7, 0));
  EXPECT_EQ(ReadFile(server.Folder() + "site/2024 é/page.htm"), "new content");
  WriteFile(folder / "new", "newer");
  EXPECT_EQ(Run(To(server.Port(), "site/2024 é/page.htm")).State, FtpState::Done);
  EXPECT_EQ(ReadFile(server.Folder() + "site/2024 é/page.htm"), "newer");
  EXPECT_EQ(FilesOf(server).size(), 1u) << "nothing is left beside it";
  TFtpUpload active = To(server.Port(), "active");
  active.Passive = false;
  EXPECT_EQ(Run(active).State, FtpState::Done);
}

TEST_F(FtpUpload, OverwritesWhereTheServerCanNotRename) {
  const TFtpPeer server("<Limit RNFR RNTO>\nDenyAll\n</Limit>");
  WriteFile(server.Folder() + "page", "old");
  EXPECT_EQ(Run(To(server.Port(), "/page")).State, FtpState::Done);
  EXPECT_EQ(ReadFile(server.Folder() + "page"), "new content");
  EXPECT_THAT(FilesOf(server), ElementsAre("page"));
}

/// Counts how often nothing happened for as long as libcurl waits at most.
class TPauses : public TProgress {
public:
  int Count = 0;
  bool Step(int64_t, int64_t) override {
    const auto now = std::chrono::steady_clock::now();
    Count += now - std::exchange(last_, now) >= std::chrono::milliseconds(990);
    return true;
  }
  void Say(std::string_view) override {}
  std::stop_token Stop() const override { return {}; }

private:
  std::chrono::steady_clock::time_point last_ = std::chrono::steady_clock::now();
};

TEST_F(FtpUpload, ManyFilesWaitForNothing) {
  // This server writes and renames over no file. A killed program has left one.
  const std::string log = folder / "log";
  const TFtpPeer server("<Directory />\nAllowOverwrite off\n</Directory>\nLogFormat name %m\nExtendedLog " + log +
                        " AUTH name");
  std::vector<TFtpFile> files;
  for (int i = 0; i < 100; ++i) files.push_back({folder / "new", std::to_string(i) + ".php"});
  WriteFile(server.Folder() + "7.part.php", "half");
  TPauses pauses;
  for (const char *content : {"first", "second"}) {
    WriteFile(folder / "new", content);
    EXPECT_EQ(FtpUploadTogether(To(server.Port(), ""), files, pauses).State, FtpState::Done);
    EXPECT_EQ(FilesOf(server).size(), files.size());
    EXPECT_EQ(ReadFile(server.Folder() + "99.php"), content);
  }
  EXPECT_LE(pauses.Count, 2) << "a busy machine may make one";
  const std::string logins = ReadFile(log);
  EXPECT_LE(std::ranges::count(logins, 'P'), 4) << logins; // "PASS"; the first refusal costs another one
}

TEST_F(FtpUpload, AFailedUploadLeavesTheOldFile) {
  const std::string log = folder / "log";
  const TFtpPeer server("MaxStoreFileSize 1 Kb\nLogFormat name %m\nExtendedLog " + log + " AUTH name");
  WriteFile(server.Folder() + "page", "old");
  WriteFile(folder / "new", std::string(3'000'000, 'x'));
  const TFtpResult result = Run(To(server.Port(), "/page"));
  EXPECT_EQ(result.State, FtpState::Error);
  EXPECT_NE(result.LastFtpError, "");
  EXPECT_EQ(ReadFile(server.Folder() + "page"), "old");
  const TFtpPeer noFolders("<Limit MKD XMKD>\nDenyAll\n</Limit>");
  EXPECT_THAT(Run(To(noFolders.Port(), "/site/page")).LastFtpError, HasSubstr("Permission denied"));

  TFtpUpload wrong = To(server.Port(), "/page");
  wrong.Password = "wrong";
  wrong.NbRetries = 3;
  const auto logins = [&] { return std::ranges::count(ReadFile(log), 'P'); }; // "PASS"
  const auto before = logins();
  EXPECT_THAT(Run(wrong).LastFtpError, StartsWith("530 "));
  TPauses progress;
  EXPECT_TRUE(FtpUploadTogether(wrong, {{folder / "new", "a"}, {folder / "new", "b"}}, progress).IsDenied);
  EXPECT_EQ(logins() - before, 2) << "one for each: many servers lock out who goes on";
  wrong.NbRetries = 0;
  EXPECT_EQ(Run(wrong).State, FtpState::Error) << "what was never tried hasn't worked";
  EXPECT_THAT(states, ElementsAre(9));
}

TEST_F(FtpUpload, GivesUpAStalledServerAndStops) {
  TRawServer stalled([](TRawServer::TConnection &, const std::string &) {}); // waits for a request, says nothing
  TFtpUpload upload = To(stalled.Port(), "/page");
  upload.Timeout = 200;
  upload.NbRetries = 2;
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(Run(upload).State, FtpState::Error);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
  EXPECT_THAT(states, ElementsAre(1, 2, 7, 1, 2, 7, 9));

  const TFtpPeer server("TransferRate STOR 100");
  WriteFile(folder / "new", std::string(5'000'000, 'x'));
  std::optional<TFtpResult> result;
  job = StartFtpUpload(
      jobs, To(server.Port(), "/page"),
      {.OnEnd = [&](const TFtpResult &ended) { result = ended; },
       .OnProgress = [](int64_t done, int64_t, const std::string &, bool &cancel) { cancel = done > 0; }});
  ASSERT_TRUE(WaitUntil([&] { return result.has_value(); }));
  EXPECT_EQ(result->State, FtpState::Cancelled);
  EXPECT_FALSE(FileExists(server.Folder() + "page"));
}

/// Plays the server's side of an upload until it has said `replies`, and then says nothing any more, or hangs up.
class TSilentFtpServer {
public:
  explicit TSilentFtpServer(int replies, bool hangsUp = false)
      : data_([hangsUp](TScriptedServer::TConnection &client, int) {
          while (!hangsUp && !client.ReadLine().empty()) {
          }
        }),
        control_([this, replies, hangsUp](TScriptedServer::TConnection &client, int) {
          const std::string port = std::to_string(data_.Port());
          client.Write("220 Hello\r\n");
          for (int said = 1; said < replies; ++said) {
            const std::string line = client.ReadLine(), command = line.substr(0, 4);
            client.Write(command == "USER"    ? "331 Password\r\n"
                         : command == "PASS"  ? "230 In\r\n"
                         : command == "PWD\r" ? "257 \"/\"\r\n"
                         : command == "EPSV"  ? "229 Passive (|||" + port + "|)\r\n"
                         : command == "STOR"  ? "150 Send\r\n"
                                              : "200 Good\r\n");
          }
          while (!hangsUp && !client.ReadLine().empty()) {
          }
        }) {}
  int Port() const { return control_.Port(); }

private:
  TScriptedServer data_, control_;
};

TEST_F(FtpUpload, ASilentServerHoldsNobody) {
  WriteFile(folder / "new", "a line\n");
  for (int replies = 1; replies <= 8; ++replies) {
    const TSilentFtpServer server(replies);
    TFtpUpload upload = To(server.Port(), "page");
    upload.Timeout = 300;
    auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(Run(upload).State, FtpState::Error) << replies;
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(2500)) << replies;

    upload.Timeout = 60000;
    std::optional<TFtpResult> result;
    job = StartFtpUpload(jobs, upload, {.OnEnd = [&](const TFtpResult &ended) { result = ended; }});
    WaitUntil([] { return false; }, 300);
    start = std::chrono::steady_clock::now();
    job.Cancel();
    EXPECT_TRUE(WaitUntil([&] { return result.has_value(); }));
    EXPECT_EQ(result->State, FtpState::Cancelled);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(2500)) << replies;
  }
}

TEST_F(FtpUpload, ThatBreaksOffSaysSo) {
  WriteFile(folder / "new", std::string(5'000'000, 'x'));
  const TSilentFtpServer server(7, true); // the last is "150 Send"
  EXPECT_EQ(Run(To(server.Port(), "page")).LastFtpError, Loc("qsNetErrorBroken"));
}

/// STOPS=200 in the environment make it a longer run.
TEST_F(FtpUpload, AStopAtAnyMomentEndsWithinASecond) {
  struct TStopped : TProgress {
    bool Step(int64_t, int64_t) override { return !source.stop_requested(); }
    void Say(std::string_view) override {}
    std::stop_token Stop() const override { return source.get_token(); }
    std::stop_source source;
  };
  const char *wanted = std::getenv("STOPS");
  const int stops = wanted ? std::atoi(wanted) : 25;
  const TFtpPeer server;
  std::vector<TFtpFile> files;
  for (int i = 0; i < 20; ++i) files.push_back({folder / "new", std::to_string(i) + ".php"});
  std::chrono::steady_clock::duration longest{};
  int cancelled = 0;
  for (int i = 0; i < stops; ++i) {
    TStopped progress;
    std::chrono::steady_clock::time_point stopped;
    std::jthread person([&] {
      std::this_thread::sleep_for(std::chrono::microseconds(i * 7919 % 100 * 1000));
      stopped = std::chrono::steady_clock::now();
      progress.source.request_stop();
    });
    {
      TFtpConnection connection;
      cancelled += FtpUploadTogether(To(server.Port(), ""), files, progress, &connection).State == FtpState::Cancelled;
    }
    const auto end = std::chrono::steady_clock::now();
    person.join();
    longest = std::max(longest, end - stopped);
  }
  EXPECT_GT(cancelled, stops / 2);
  EXPECT_LT(longest, std::chrono::seconds(1));
  std::printf("%d uploads, %d stopped, the longest end took %d ms\n", stops, cancelled,
              static_cast<int>(std::chrono::duration_cast<std::chrono::milliseconds>(longest).count()));
}

TEST_F(FtpUpload, AnAddressSendsNoCommands) {
  std::string seen;
  TScriptedServer server([&](TScriptedServer::TConnection &client, int) {
    client.Write("220 Hello\r\n");
    for (std::string line = client.ReadLine(); !line.empty(); line = client.ReadLine()) {
      seen += line;
      client.Write("331 More\r\n");
    }
  });
  const std::string host = "127.0.0.1:" + std::to_string(server.Port());
  for (const std::string &url : {"ftp://me%0D%0ADELE%20all:x@" + host + "/", "ftp://me:x%0ADELE%20all@" + host + "/",
                                 "ftp://me:x@" + host + "/a%0D%0ADELE%20all"}) {
    const TFtpAddress address = ParseFTPURL(url);
    TFtpUpload test = To(address.Port, address.Path);
    test.UserName = address.User;
    test.Password = address.Password;
    test.TestOnly = true;
    EXPECT_EQ(Run(test).State, FtpState::Error) << url;
  }
  EXPECT_EQ(seen, "");
}

TEST_F(FtpUpload, ChecksTheWebSiteBehindTheServer) {
  const TFtpPeer server;
  const TWebPeer web;
  TFtpUpload upload = To(server.Port(), "/page");
  upload.TestWebAccess = true;
  upload.WebAccessPath = web.Url();
  WriteFile(web.Folder() + "page", "new content");
  EXPECT_EQ(Run(upload).WebAccess, WebAccess::Same);
  WriteFile(web.Folder() + "page", "old content");
  EXPECT_EQ(Run(upload).WebAccess, WebAccess::Different);
  WriteFile(web.Folder() + "page", "\n<html>Welcome to our shop</html>");
  EXPECT_EQ(Run(upload).State, FtpState::WebError) << "it says so of each unknown address";
  DeleteFile(web.Folder() + "page");
  EXPECT_EQ(Run(upload).State, FtpState::WebError);
}

TEST_F(FtpUpload, TestsAFolderWithoutChangingAnything) {
  const TFtpPeer server;
  ForcePath(server.Folder() + "there/");
  WriteFile(server.Folder() + "there/file", "x");
  const std::pair<const char *, FtpState> cases[] = {{"/there", FtpState::Done},      {"/there/", FtpState::Done},
                                                     {"/there/file", FtpState::Done}, {"/missing", FtpState::Error},
                                                     {"/there/no", FtpState::Error},  {"/", FtpState::Done}};
  for (const auto &[path, state] : cases) {
    TFtpUpload test = To(server.Port(), path);
    test.TestOnly = true;
    const TFtpResult result = Run(test);
    EXPECT_EQ(result.State, state) << path << ": " << result.LastFtpError;
  }
  EXPECT_THAT(FilesOf(server), ElementsAre("there/file"));
  EXPECT_FALSE(DirectoryExists(server.Folder() + "missing"));
}

TEST(FtpAddress, TakesAddressesApart) {
  const struct {
    const char *url, *host;
    int port;
    const char *user, *password, *path;
  } cases[] = {
      {"ftp://example.com", "example.com", 21, "", "", "/"},
      {"FTP://me:a%3Ab@example.com:2121/dir/a%20b", "example.com", 2121, "me", "a:b", "/dir/a b"},
      {"ftp://me@example.com/x:1", "example.com", 21, "me", "", "/x:1"},
      {"http://example.com/", "", 21, "", "", ""},
  };
  for (const auto &[url, host, port, user, password, path] : cases) {
    const TFtpAddress address = ParseFTPURL(url);
    EXPECT_EQ(address.Host + "|" + address.User + "|" + address.Password + "|" + address.Path,
              std::string(host) + "|" + user + "|" + password + "|" + path)
        << url;
    EXPECT_EQ(address.Port, port) << url;
  }
}
