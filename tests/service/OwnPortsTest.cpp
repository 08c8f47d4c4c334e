/*
 * Checks how PortOfOwnService picks a port for the service in a person's data folder and remembers
 * it in OwnServiceFile. The first test occupies a port to see who moves and who stays, the second
 * holds the lock of the folder to see that a second start is refused. In both, the order matters:
 * a port or a lock counts as taken only while the test holds it.
 */
#include "service/OwnPorts.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "service/DataFolder.h"
#include "service/ListeningSocket.h"
#include "shared/Services.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>
#include <unistd.h>

TEST(OwnPorts, EachPersonKeepsOneUntilSomebodyElseHasIt) {
  const TTemporaryFolder first, second;
  const int port = PortOfOwnService(first.Path());
  // A service needs its port and the one behind it. Holding the second makes the whole pair
  // unusable, and two pairs don't overlap when their first ports are at least 2 apart.
  TListenAddress taken{"127.0.0.1", port + 1}; // one of the two is enough
  const int listening = OpenListeningSocket(taken);
  const int other = PortOfOwnService(second.Path());
  EXPECT_GE(std::abs(other - port), 2);
  const int moved = PortOfOwnService(first.Path());
  EXPECT_GE(std::abs(moved - port), 2);
  close(listening);
  EXPECT_EQ(PortOfOwnService(first.Path()), moved) << "links that were sent since carry it";
  EXPECT_EQ(PortOfOwnService(second.Path()), other);
  WriteFile(first / "delivered", "[Addresses]\na=/a\n");
  EXPECT_EQ(ReadServiceAddresses({first / "delivered", first / OwnServiceFile})["~a"],
            "http://127.0.0.1:" + std::to_string(moved) + "/a");
}

TEST(OwnPorts, AServiceThatIsStartedTwiceHasOne) {
  const TTemporaryFolder folder;
  {
    // While somebody else holds the lock, nothing may be chosen or written; the block frees it for
    // the next part.
    const TDataFolderLock starting(folder.Path());
    EXPECT_THROW(PortOfOwnService(folder.Path()), ETovarelle);
    EXPECT_FALSE(FileExists(folder / OwnServiceFile));
  }
  TListenAddress address{"127.0.0.1", PortOfOwnService(folder.Path())};
  const std::string chosen = ReadFile(folder / OwnServiceFile);
  const TDataFolderLock running(folder.Path());
  const int listening = OpenListeningSocket(address);
  EXPECT_THROW(PortOfOwnService(folder.Path()), ETovarelle);
  EXPECT_EQ(ReadFile(folder / OwnServiceFile), chosen) << "programs still find the one that runs";
  close(listening);
}
