/*
 * Runs work while a progress window tells people to wait, either from the start or only once the
 * work proves slow.
 */
#include "shared/Waiting.h"
#include "base/Errors.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include <chrono>
#include <future>

bool ShowWait(TAsk &ask, const std::function<bool()> &job) {
  bool succeeded = false;
  try {
    ask.RunWithProgress(ProductTitle(), false, [&](TProgress &progress) {
      progress.Say(Loc("qsWaitForJob"));
      succeeded = job();
    });
  } catch (const EAbort &) {
    // An abort is a failure without a message.
    return false;
  } catch (const std::exception &error) {
    ask.Ask({.text = error.what(), .caption = "Exception !"});
    return false;
  }
  return succeeded;
}

void WaitIfSlow(TAsk &ask, const std::function<void()> &work) {
  constexpr std::chrono::milliseconds unnoticed(200);
  std::future<void> end = std::async(std::launch::async, work);
  if (end.wait_for(unnoticed) != std::future_status::ready)
    ask.RunWithProgress(ProductTitle(), false, [&](TProgress &progress) {
      progress.Say(Loc("qsWaitForJob"));
      end.wait();
    });
  // `wait` doesn't throw what the work threw; `get` does, after the window has closed.
  end.get();
}
