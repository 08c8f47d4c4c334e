/*
 * Runs work on other threads through TJobs and checks that questions, progress and the end come
 * back to the thread that started it. In each test a lambda does the work and writes into the
 * answer object that OnEnd receives later. The callbacks run on the test's own thread, so a test
 * waits for them with WaitUntil instead of blocking. The tests also cover the ways a job can end
 * early: by an exception, a cancel, a lost handle or the end of TJobs.
 */
#include "jobs/Jobs.h"
#include "base/Errors.h"
#include "shared/Loc.h"
#include "support/ScriptedAsk.h"
#include "support/WaitUntil.h"
#include <QCoreApplication>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <gmock/gmock.h>

using namespace std::chrono_literals;
using namespace testing;

namespace {

/// Work that ends only when it is stopped.
void WaitForStop(TJob &job) {
  std::mutex mutex;
  std::unique_lock lock(mutex);
  std::condition_variable_any never;
  // The predicate stays false, so a stray wake-up goes back to sleep and only the stop request
  // ends the wait.
  never.wait(lock, job.Stop(), [] { return false; });
}

/// Also keeps the captions.
class TCaptionsAsk : public TScriptedAsk {
public:
  std::vector<std::string> Captions;
  TAnswer Ask(const TQuestion &question) override {
    EXPECT_EQ(std::this_thread::get_id(), home_);
    Captions.push_back(question.caption);
    return TScriptedAsk::Ask(question);
  }

private:
  // Taken when the object is made, so it has to be made on the interface thread.
  std::thread::id home_ = std::this_thread::get_id();
};

} // namespace

TEST(Jobs, TellsEverythingOnTheInterfaceThread) {
  TCaptionsAsk ask;
  ask.Answer(Modal::No);
  TJobs jobs(ask);
  const auto home = std::this_thread::get_id();
  int64_t last = 0;
  std::string result;
  const TJobHandle job = jobs.Start<std::string>(
      [home](TJob &work, std::string &answer) {
        answer = std::this_thread::get_id() == home ? "same thread" : "worker";
        work.Say("loading");
        // The steps may arrive merged: the progress check wants numbers that don't fall, and the
        // last one to be 100000.
        for (int i = 1; i <= 100000; ++i) work.Step(i, 100000);
        // The answer has to travel back to the worker, which shows in the " no" at the end of the
        // result.
        if (work.Ask({.text = "go on?", .buttons = Buttons::YesNo}).button == Modal::No) answer += " no";
      },
      {.OnEnd =
           [&](std::string &answer) {
             EXPECT_EQ(std::this_thread::get_id(), home);
             result = answer;
           },
       .OnProgress =
           [&](int64_t done, int64_t total, const std::string &text, bool &) {
             EXPECT_EQ(std::this_thread::get_id(), home);
             EXPECT_EQ(text, "loading");
             // Until the first Step there is a text but no total, so a report with 0 done has a
             // total of 0.
             EXPECT_EQ(total, done == 0 ? 0 : 100000);
             EXPECT_GE(done, last);
             last = done;
           }});
  EXPECT_TRUE(job.Running());
  ASSERT_TRUE(WaitUntil([&] { return !result.empty(); }));
  EXPECT_EQ(result, "worker no");
  EXPECT_EQ(last, 100000);
  EXPECT_FALSE(job.Running());
}

TEST(Jobs, ShowsAnErrorWithItsStep) {
  const struct {
    int step;
    // A step of 4001 is added to the text and changes the caption; -1 stands for no step and
    // leaves the bare message.
    std::string text, caption;
  } cases[] = {{4001, "broken Step = 4001", "Exception !"}, {-1, "broken", Loc("qsDialogCaptionAttention")}};
  for (const auto &[step, text, caption] : cases) {
    TCaptionsAsk ask;
    TJobs jobs(ask);
    int ended = 0;
    const TJobHandle job = jobs.Start<int>(
        [step = step](TJob &work, int &answer) {
          // Written before the throw: OnEnd must run after an error, too, and get what the work
          // had reached, here 7.
          answer = 7;
          work.StepNumber = step;
          throw ETovarelle("broken");
        },
        {.OnEnd = [&](int &answer) { ended = answer; }});
    ASSERT_TRUE(WaitUntil([&] { return ended != 0; }));
    EXPECT_EQ(ended, 7);
    EXPECT_THAT(ask.Asked, ElementsAre(text));
    EXPECT_THAT(ask.Captions, ElementsAre(caption));
  }
  // EAbort ends the work silently: OnEnd is called, but nobody is asked or told anything.
  TScriptedAsk ask;
  TJobs jobs(ask);
  bool ended = false;
  const TJobHandle job =
      jobs.Start<int>([](TJob &, int &) { throw EAbort(); }, {.OnEnd = [&](int &) { ended = true; }});
  ASSERT_TRUE(WaitUntil([&] { return ended; }));
  EXPECT_THAT(ask.Asked, IsEmpty());
}

TEST(Jobs, StopsWhenProgressOrOwnerSaySo) {
  TScriptedAsk ask;
  TJobs jobs(ask);
  bool ended = false;
  const TJobHandle byProgress = jobs.Start<int>(
      [](TJob &work, int &) {
        work.Step(1, 2);
        WaitForStop(work);
      },
      {.OnEnd = [&](int &) { ended = true; },
       .OnProgress = [](int64_t, int64_t, const std::string &, bool &cancel) { cancel = true; }});
  ASSERT_TRUE(WaitUntil([&] { return ended; }));

  // Written by the worker and read here, hence atomic; it is declared outside the block because
  // the work outlives the handle.
  std::atomic<bool> left = false;
  {
    const TJobHandle dropped = jobs.Start<int>(
        [&](TJob &work, int &) {
          WaitForStop(work);
          left = true;
        },
        {.OnEnd = [](int &) { FAIL() << "its owner is gone"; }});
  }
  ASSERT_TRUE(WaitUntil([&] { return left.load(); }));
  // Delivers whatever the dropped job may still have queued, so that a wrong call of OnEnd would
  // fail here.
  QCoreApplication::processEvents();
}

TEST(Jobs, ClosingTheProgramWaitsForNothing) {
  TScriptedAsk ask;
  std::atomic<int> running = 0, left = 0;
  auto jobs = std::make_unique<TJobs>(ask);
  const auto start = [&](const std::function<void(TJob &)> &work) {
    // Without Detach the temporary handle would end with this statement and stop the job, as in
    // the test above.
    jobs->Start<int>(
            [&, work](TJob &job, int &) {
              ++running;
              work(job);
              ++left;
            },
            {.OnEnd = [](int &) { FAIL(); }})
        .Detach();
  };
  start(WaitForStop);
  // This worker waits for an answer that nobody gives; the end of TJobs must release it with
  // Cancel.
  start([](TJob &job) { EXPECT_EQ(job.Ask({.text = "never seen"}).button, Modal::Cancel); });
  while (running < 2) std::this_thread::sleep_for(1ms);
  const auto begin = std::chrono::steady_clock::now();
  jobs.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 1000ms);
  // Read right after the reset without waiting, so the destructor itself must have let both
  // threads finish.
  EXPECT_EQ(left, 2) << "no thread stays";
  QCoreApplication::processEvents();
  EXPECT_THAT(ask.Asked, IsEmpty());
}

TEST(Jobs, MayBeDestroyedInTheEndOfAJob) {
  TScriptedAsk ask;
  auto jobs = std::make_unique<TJobs>(ask);
  // Captured by reference, as the handle gets its value only when Start returns, before the end is
  // delivered by WaitUntil.
  TJobHandle job = jobs->Start<int>([](TJob &, int &) {}, {.OnEnd = [&](int &) {
                                      job.Drop();
                                      jobs.reset();
                                    }});
  EXPECT_TRUE(WaitUntil([&] { return !jobs; }));
}
