#include "shared/Services.h"
#include "base/Files.h"
#include "shared/Loc.h"
#include "support/TemporaryFolder.h"
#include <filesystem>
#include <gtest/gtest.h>

TEST(Services, SplitsAddresses) {
  const struct {
    const char *url, *host, *port, *path;
  } cases[] = {
      {"http://127.0.0.1:8750/qv/ev", "127.0.0.1", "8750", "/qv/ev"},
      {"HTTPS://example.com", "example.com", "443", ""},
      {"http://example.com/a:b?c=http://d", "example.com", "80", "/a:b?c=http://d"},
      {"http://example.com?a=1", "example.com", "80", "?a=1"},
      {"https://[::1]:8443/x", "[::1]", "8443", "/x"},
      {"http://[::1]", "[::1]", "80", ""},
      {"http://me:secret@example.com/@x", "example.com", "80", "/@x"},
      {"ftp://example.com/", "", "", ""},
      {"", "", "", ""},
  };
  for (const auto &[url, host, port, path] : cases) {
    const TUrlParts parts = ParseURL(url);
    EXPECT_EQ(parts.Host + "|" + parts.Port + "|" + parts.Path, std::string(host) + "|" + port + "|" + path) << url;
    EXPECT_EQ(parts.Secure, TSameName()(std::string_view(url).substr(0, 6), "https:")) << url;
  }
}

TEST(Services, AnInstallationNamesItsAddresses) {
  EXPECT_EQ(Loc("~Account"), "http://127.0.0.1:8750/account");
  EXPECT_EQ(Loc("~Help"), "") << "what has no page has no entry in a menu";
  EXPECT_EQ(Loc("~QVService"), "http://127.0.0.1:8750/qv/account");
  EXPECT_EQ(Loc("~@"), "") << "no one gets a copy of people's messages by default";
  EXPECT_EQ(Loc("~Unknown", false, false), "~Unknown");
  const TServiceInfos infos = TServiceInfos::Load();
  EXPECT_EQ(infos.Account.Port + infos.Statistics.Path + infos.NewSession.Host, "8750/qv/statistics127.0.0.1");
}

TEST(Services, ACompanyNamesItsServerInAFileOfItsOwn) {
  const TTemporaryFolder folder;
  const std::string delivered = folder / "Delivered.ini", own = folder / "Own.ini";
  WriteFile(delivered, "[General]\nServer=http://127.0.0.1:8750\n[Addresses]\na=/a\nb=/b\nsupport=\n");
  EXPECT_EQ(ReadServiceAddresses({delivered, own})["~a"], "http://127.0.0.1:8750/a");
  WriteFile(own, "[General]\nServer=https://news.example.com:8443\n[Addresses]\nb=http://x.example/b\n");
  EXPECT_EQ(ReadServiceAddresses({delivered, own}),
            (TNameMap<std::string>{
                {"~a", "https://news.example.com:8443/a"}, {"~b", "http://x.example/b"}, {"~support", ""}}));
}

TEST(Services, ARunningProgramFindsItsOwnServiceThatWasStartedElsewhere) {
  const TTemporaryFolder folder, nobodys;
  std::filesystem::create_directory(folder / "Service");
  const std::string own = folder / "Service/" + OwnServiceFile;
  WriteFile(own, "[General]\nServer=http://127.0.0.1:8752\n");
  TakeOwnService(folder.Path());
  EXPECT_EQ(TServiceInfos::Load().Account.Port, "8752");
  WriteFile(own, "[General]\nServer=http://127.0.0.1:8754\n");
  EXPECT_EQ(TServiceInfos::Load().Account.Port, "8754");
  EXPECT_EQ(Loc("~Account"), "http://127.0.0.1:8754/account");
  TakeOwnService(nobodys.Path());
}

TEST(Services, CheatsReplaceAddressesWhileActivated) {
  const TTemporaryFolder temporary;
  const std::string &folder = temporary.Path();
  TCheats cheats;
  cheats.InitCheats(folder);
  cheats.DeInitCheats(folder);
  EXPECT_FALSE(FileExists(folder + "Cheats.ini"));

  WriteFile(folder + "Cheats.ini", "[General]\r\nActivated=1\r\nRoutPolling=a:1|b:2\r\nRoutSend=c:25\r\n"
                                   "QVSERVICE=http://test:1/x\r\nBlog=see ~qvservice and ~nobody\r\nAccount=\r\n");
  cheats.InitCheats(folder);
  EXPECT_EQ(cheats.RoutPolling + cheats.RoutSend, "a:1|b:2c:25");
  cheats.ApplyCheatsHosts();
  EXPECT_EQ(Loc("~qvservice"), "http://test:1/x");
  EXPECT_EQ(LocUrl("~Blog"), "see http://test:1/x and ~nobody");
  EXPECT_EQ(Loc("~Account"), "http://127.0.0.1:8750/account") << "an empty value overrides nothing";
  EXPECT_EQ(TServiceInfos::Load().Account.Host, "test");

  cheats.Activated = false;
  cheats.ApplyCheatsHosts();
  EXPECT_EQ(Loc("~qvservice"), "http://127.0.0.1:8750/qv/account");
  cheats.DeInitCheats(folder);
  TCheats stored;
  stored.InitCheats(folder);
  EXPECT_FALSE(stored.Activated);
  EXPECT_EQ(stored.Addresses["~qvservice"], "http://test:1/x");
}
