#include "shared/Waiting.h"
#include "base/Errors.h"
#include "shared/Ask.h"
#include "shared/Loc.h"

bool ShowWait(TAsk &ask, const std::function<bool()> &job) {
  bool succeeded = false;
  try {
    ask.RunWithProgress(ProductTitle(), false, [&](TProgress &progress) {
      progress.Say(Loc("qsWaitForJob"));
      succeeded = job();
    });
  } catch (const EAbort &) {
    return false;
  } catch (const std::exception &error) {
    ask.Ask({.text = error.what(), .caption = "Exception !"});
    return false;
  }
  return succeeded;
}
