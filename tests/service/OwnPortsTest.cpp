#include "service/OwnPorts.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "service/DataFolder.h"
#include "service/ListeningSocket.h"
#include "shared/Services.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>
#include <unistd.h>

TEST(OwnPorts, EachPersonHasOneForGood) {
  const TTemporaryFolder first, second;
  const int port = PortOfOwnService(first.Path());
  TListenAddress taken{"127.0.0.1", port + 1}; // one of the two is enough
  const int listening = OpenListeningSocket(taken);
  const int other = PortOfOwnService(second.Path());
  EXPECT_GE(std::abs(other - port), 2);
  EXPECT_EQ(PortOfOwnService(first.Path()), port) << "sent links carry it, whoever listens there now";
  close(listening);
  EXPECT_EQ(PortOfOwnService(second.Path()), other);
  WriteFile(first / "delivered", "[Addresses]\na=/a\n");
  EXPECT_EQ(ReadServiceAddresses({first / "delivered", second / OwnServiceFile})["~a"],
            "http://127.0.0.1:" + std::to_string(other) + "/a");
}

TEST(OwnPorts, AServiceThatIsStartedTwiceHasOne) {
  const TTemporaryFolder folder;
  const TDataFolderLock started(folder.Path());
  EXPECT_THROW(PortOfOwnService(folder.Path()), ETovarelle);
  EXPECT_FALSE(FileExists(folder / OwnServiceFile));
}
