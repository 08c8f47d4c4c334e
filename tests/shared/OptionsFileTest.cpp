#include "shared/OptionsFile.h"
#include "support/TemporaryFolder.h"
#include <gtest/gtest.h>
#include <thread>

TEST(OptionsFile, ChangesOfSeveralThreadsAllStay) {
  const TTemporaryFolder folder;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread)
    threads.emplace_back([&, thread] {
      for (int i = 0; i < 25; ++i)
        TOptionsFile(folder.Path()).Change([&](TIni &options) {
          options.WriteInteger("Tags", std::to_string(100 * thread + i), i);
        });
    });
  threads.clear();
  EXPECT_EQ(TOptionsFile(folder.Path()).Read().Values("Tags").size(), 100u);
}
