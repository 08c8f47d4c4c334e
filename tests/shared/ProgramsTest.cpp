#include "shared/Programs.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Machine.h"
#include "support/TemporaryFolder.h"
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <set>
#include <thread>

namespace {

/// Sets a variable of the environment until the end of its block.
class TVariable {
public:
  TVariable(const char *name, const std::string &value) : name_(name) {
    if (const char *old = std::getenv(name)) old_ = old;
    setenv(name, value.c_str(), 1);
  }
  ~TVariable() { old_ ? setenv(name_, old_->c_str(), 1) : unsetenv(name_); }

private:
  const char *name_;
  std::optional<std::string> old_;
};

} // namespace

TEST(Programs, AnAddressStaysOneArgument) {
  const TTemporaryFolder folder;
  WriteFile(folder / "xdg-open", "#!/bin/sh\nprintf '%s|' \"$#\" \"$1\" > " + (folder / "part") + "\nmv " +
                                     (folder / "part") + " " + (folder / "got") + "\n");
  std::filesystem::permissions(folder / "xdg-open", std::filesystem::perms::owner_all);
  const std::string address = "http://example.com/?a=1&b=$(id);c 'd' \"e\"";
  {
    const TVariable path("PATH", folder.Path() + ":" + std::getenv("PATH"));
    EXPECT_TRUE(BrowseUrl(address));
    for (int i = 0; i < 500 && !FileExists(folder / "got"); ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(ReadFile(folder / "got"), "1|" + address + "|");
    EXPECT_FALSE(BrowseUrl("--help"));
  }
  const TVariable nothing("PATH", folder / "none");
  EXPECT_FALSE(BrowseUrl(address));
}

TEST(Programs, AnAddressThatNoBrowserOpensIsTold) {
  const TTemporaryFolder folder;
  WriteFile(folder / "xdg-open", "#!/bin/sh\nexit 3\n");
  std::filesystem::permissions(folder / "xdg-open", std::filesystem::perms::owner_all);
  const TVariable path("PATH", folder.Path() + ":" + std::getenv("PATH"));
  std::promise<std::string> told;
  SetOnUnopened([&](const std::string &address) { told.set_value(address); });
  EXPECT_TRUE(BrowseUrl("https://shop.example/"));
  EXPECT_EQ(told.get_future().get(), "https://shop.example/");
  SetOnUnopened({});
}

TEST(Programs, ExecAndWait) {
  EXPECT_TRUE(ExecAndWait({"sh", "-c", "exit 0"}));
  EXPECT_FALSE(ExecAndWait({"sh", "-c", "exit 3"}));
  EXPECT_FALSE(ExecAndWait({"no such program"}));
  EXPECT_FALSE(ExecAndWait({}));
}

TEST(Programs, TheDesktopsChoices) {
  const TTemporaryFolder folder;
  const TVariable system("XDG_DATA_DIRS", folder / "share"), own("XDG_DATA_HOME", folder / "own"),
      configuration("XDG_CONFIG_HOME", folder / "config"), common("XDG_CONFIG_DIRS", folder / "none");
  EXPECT_FALSE(RetrieveCurrentMailerDetails());
  ForcePath(folder / "share/applications");
  ForcePath(folder / "config");
  WriteFile(folder / "share/applications/a.desktop", "[Desktop Entry]\nName=Mail A\nIcon=a\nExec=a %u\n");
  WriteFile(folder / "share/applications/b.desktop", "[Desktop Entry]\nName=Mail B\nIcon=b\nExec=b %u\n");
  WriteFile(folder / "share/applications/mimeinfo.cache",
            "[MIME Cache]\nmessage/rfc822=gone.desktop;a.desktop;b.desktop;\n");
  ASSERT_TRUE(RetrieveCurrentMailerDetails());
  EXPECT_EQ(RetrieveCurrentMailerDetails()->name, "Mail A");
  WriteFile(folder / "config/mimeapps.list", "[Default Applications]\nmessage/rfc822=b.desktop\n");
  EXPECT_EQ(RetrieveCurrentMailerDetails()->icon, "b");
  WriteFile(folder / "config/xfce-mimeapps.list", "[Default Applications]\nmessage/rfc822=a.desktop\n");
  const TVariable desktop("XDG_CURRENT_DESKTOP", "Debian:XFCE");
  EXPECT_EQ(RetrieveCurrentMailerDetails()->icon, "a");
}

TEST(Programs, MimeTypes) {
  EXPECT_EQ(NewExtToMimeType(".PNG"), "image/png");
  EXPECT_EQ(NewExtToMimeType("html"), "text/html");
  EXPECT_EQ(NewExtToMimeType("unheard-of"), "application/octet-stream");
}

TEST(Programs, OdbcDrivers) {
  const TTemporaryFolder folder;
  const TVariable system("ODBCSYSINI", folder.Path());
  EXPECT_TRUE(GetDriverODBCList().empty());
  WriteFile(folder / "odbcinst.ini",
            "[ODBC]\nTrace=0\n[MariaDB Unicode]\nDriver=libmaodbc.so\n[FreeTDS]\nDriver=libtdsodbc.so\n");
  EXPECT_EQ(GetDriverODBCList(), (std::vector<std::string>{"MariaDB Unicode", "FreeTDS"}));
  EXPECT_TRUE(IsMySQLDriver("MariaDB Unicode") && IsSQLDriver("FreeTDS") &&
              IsSQLDriver("ODBC Driver 18 for SQL Server"));
  EXPECT_TRUE(IsOracleDriver("Oracle 21 ODBC driver") && !IsOracleDriver("Microsoft ODBC for Oracle"));
}

TEST(Machine, MessageIds) {
  EXPECT_THAT(GetFullMessageID("example.com", 5, TDateTime(2024, 2, 3, 4, 5, 6)),
              testing::MatchesRegex("<20240203040506\\.[0-9a-f]{5}@example\\.com>"));
  EXPECT_THAT(GetFullMessageID("", 20), testing::MatchesRegex("<[0-9]{14}\\.[0-9a-f]{20}@[-.A-Za-z0-9]*>"));
  std::set<std::string> ids;
  for (int i = 0; i < 10'000; ++i) ids.insert(GetFullMessageID("h", 16, TDateTime(2024, 1, 1)));
  EXPECT_EQ(ids.size(), 10'000u);
}
