#include "shared/ServiceSecret.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>
#include <thread>
#include <vector>

TEST(ServiceSecret, IsTheSameForAllWhoStartAtOnce) {
  const TTemporaryFolder folder;
  std::vector<std::string> secrets(16);
  {
    std::vector<std::jthread> starts;
    for (std::string &secret : secrets) starts.emplace_back([&] { secret = ServiceSecret(folder / "Service/"); });
  }
  EXPECT_EQ(std::set<std::string>(secrets.begin(), secrets.end()).size(), 1u);
  EXPECT_EQ(secrets[0].size(), 26u);
  EXPECT_EQ(FilesBelow(folder / "Service").size(), 1u) << "nothing else is left";
}

TEST(ServiceSecret, IsReadableByItsUserOnly) {
  const TTemporaryFolder folder;
  const std::string secret = ServiceSecret(folder.Path()), file = folder / "secret";
  struct stat info {};
  for (const mode_t copied : {0600, 0644}) {
    chmod(file.c_str(), copied);
    EXPECT_EQ(ServiceSecret(folder.Path()), secret);
    EXPECT_EQ(stat(file.c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0600u);
  }
  WriteFile(file, "\n");
  EXPECT_THROW(ServiceSecret(folder.Path()), ETovarelle) << "an empty one would let everybody in";
}
