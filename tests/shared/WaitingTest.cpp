/*
 * Checks that work is finished when WaitIfSlow returns, that a window comes up only if it took
 * long, and that its exception reaches the caller.
 */
#include "shared/Waiting.h"
#include "base/Errors.h"
#include "support/ScriptedAsk.h"
#include <chrono>
#include <gtest/gtest.h>
#include <thread>

TEST(Waiting, AWindowComesOnlyForWhatIsSlow) {
  TScriptedAsk ask;
  bool isDone = false;
  WaitIfSlow(ask, [&] { isDone = true; });
  EXPECT_TRUE(isDone);
  EXPECT_EQ(ask.Windows, 0);
  WaitIfSlow(ask, [&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    isDone = false;
  });
  EXPECT_FALSE(isDone) << "it is waited for";
  EXPECT_EQ(ask.Windows, 1);
  EXPECT_THROW(WaitIfSlow(ask, [] { throw EFileError("/share", EIO); }), EFileError);
}
