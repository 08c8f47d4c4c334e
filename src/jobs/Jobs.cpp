/*
 * Runs each job in a thread of its own and brings what it reports, asks and ends with to the
 * interface thread as queued calls. TJobs and the thread share a TJobEntry, while a TJobHandle
 * refers to it weakly and can cancel it or take its callbacks away. Stopping is a request that the
 * work notices when Step() returns false.
 */
#include "jobs/Jobs.h"
#include "base/Errors.h"
#include "shared/Loc.h"
#include <atomic>
#include <utility>

/// Callbacks and thread belong to the interface thread, the rest is shared.
struct TJobEntry {
  std::function<void()> onEnd;
  TJobProgress onProgress;
  std::jthread thread;

  std::atomic<int64_t> done = 0, total = 0; // without a lock: they may change with every row of a list
  std::atomic<bool> posted = false;         // a report is on its way and will tell the newest state
  std::mutex textLock;
  std::string text;
};

TJob::TJob(TJobs &jobs, std::shared_ptr<TJobEntry> entry, std::stop_token stop)
    : jobs_(jobs), entry_(std::move(entry)), stop_(std::move(stop)) {}

bool TJob::Step(int64_t done, int64_t total) {
  entry_->total = total;
  entry_->done = done;
  ReportProgress();
  return !stop_.stop_requested();
}

void TJob::Say(std::string_view text) {
  {
    const std::lock_guard lock(entry_->textLock);
    entry_->text = text;
  }
  ReportProgress();
}

void TJob::ReportProgress() {
  // The plain read spares the dearer exchange in the usual case. A thousand steps before the
  // interface gets its turn make one report, with the newest numbers.
  if (entry_->posted || entry_->posted.exchange(true)) return;
  Post([entry = entry_] {
    entry->posted = false; // before the state is read, so that nothing later goes untold
    const int64_t done = entry->done, total = entry->total;
    std::unique_lock lock(entry->textLock);
    const std::string text = entry->text;
    lock.unlock();
    bool cancel = false;
    // Calls a copy, because the callback may drop its own handle and so clear the original.
    if (const TJobProgress tell = entry->onProgress) tell(done, total, text, cancel);
    if (cancel) entry->thread.request_stop();
  });
}

void TJob::Post(std::function<void()> function) { jobs_.Post(std::move(function)); }

void TJob::Tell(std::function<void()> function) {
  Post([stop = stop_, function = std::move(function)] {
    // Tested when the call arrives, so a stop requested after Tell() still holds it back.
    if (!stop.stop_requested()) function();
  });
}

TAnswer TJob::Ask(const TQuestion &question) {
  return OnInterface<TAnswer>([question, &ask = jobs_.ask_] { return ask.Ask(question); }).value_or(TAnswer());
}

bool TJob::AskCredentials(TCredentials &credentials) {
  using TLogin = std::optional<TCredentials>;
  // The question works on a copy; the caller's credentials change only when the answer was yes.
  const TLogin login = OnInterface<TLogin>([credentials, &ask = jobs_.ask_]() mutable {
                         return ask.AskCredentials(credentials) ? TLogin(credentials) : TLogin();
                       }).value_or(TLogin());
  if (login) credentials = *login;
  return login.has_value();
}

void TJob::Fail(const std::string &message) {
  // With -1 the message is shown without a step number.
  StepNumber = -1;
  throw ETovarelle(message);
}

void TJob::HandleException(const std::exception &error) {
  TQuestion question{.text = error.what(), .caption = Loc("qsDialogCaptionAttention"), .picture = Picture::Error};
  if (StepNumber != -1) {
    question.text += " Step = " + std::to_string(StepNumber);
    question.caption = "Exception !";
  }
  Ask(question);
}

TJobHandle &TJobHandle::operator=(TJobHandle &&other) noexcept {
  if (this != &other) {
    Drop();
    entry_ = std::exchange(other.entry_, {});
  }
  return *this;
}

void TJobHandle::Cancel() const {
  if (const auto entry = entry_.lock()) entry->thread.request_stop();
}

void TJobHandle::Drop() {
  if (const auto entry = entry_.lock()) {
    entry->onEnd = nullptr;
    entry->onProgress = nullptr;
    entry->thread.request_stop();
  }
  entry_.reset();
}

TJobs::TJobs(TAsk &ask) : ask_(ask) {}

TJobs::~TJobs() {
  // All are asked to stop before the first is waited for, so they wind down together.
  for (const auto &entry : entries_) entry->thread.request_stop();
  for (const auto &entry : entries_) entry->thread.join();
}

void TJobs::Post(std::function<void()> call) { QMetaObject::invokeMethod(this, std::move(call), Qt::QueuedConnection); }

TJobHandle TJobs::Start(std::function<void(TJob &)> work, std::function<void()> onEnd, TJobProgress onProgress) {
  const auto entry = std::make_shared<TJobEntry>();
  entry->onEnd = std::move(onEnd);
  entry->onProgress = std::move(onProgress);
  entries_.push_back(entry);
  entry->thread = std::jthread([this, entry, work = std::move(work)](const std::stop_token &stop) {
    TJob job(*this, entry, stop);
    try {
      work(job);
    } catch (const EAbort &) {
    } catch (const std::exception &error) {
      job.HandleException(error);
    }
    // The last thing the thread does, so that the join in End() waits hardly at all.
    Post([this, entry] { End(entry); });
  });
  return TJobHandle(entry);
}

void TJobs::End(const std::shared_ptr<TJobEntry> &entry) {
  entry->thread.join();
  std::erase(entries_, entry);
  // The callback may destroy whatever it likes, this object included.
  if (const auto onEnd = std::move(entry->onEnd)) onEnd();
}
