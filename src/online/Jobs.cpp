#include "online/Jobs.h"
#include "shared/Errors.h"
#include "shared/Loc.h"
#include <condition_variable>
#include <optional>
#include <utility>

/// Callbacks and thread belong to the interface thread, the rest is shared.
struct TJobEntry {
  std::function<void()> onEnd;
  TJobProgress onProgress;
  std::jthread thread;

  std::mutex mutex;
  int64_t done = 0, total = 0;
  std::string text;
  bool posted = false; // a report is on its way and will tell the newest state
};

TJob::TJob(TJobs &jobs, std::shared_ptr<TJobEntry> entry, std::stop_token stop)
    : jobs_(jobs), entry_(std::move(entry)), stop_(std::move(stop)) {}

bool TJob::Step(int64_t done, int64_t total) {
  {
    const std::lock_guard lock(entry_->mutex);
    entry_->done = done;
    entry_->total = total;
  }
  ReportProgress();
  return !stop_.stop_requested();
}

void TJob::Say(std::string_view text) {
  {
    const std::lock_guard lock(entry_->mutex);
    entry_->text = text;
  }
  ReportProgress();
}

void TJob::ReportProgress() {
  {
    const std::lock_guard lock(entry_->mutex);
    if (std::exchange(entry_->posted, true)) return;
  }
  jobs_.Post([entry = entry_] {
    std::unique_lock lock(entry->mutex);
    entry->posted = false;
    const auto [done, total, text] = std::tuple(entry->done, entry->total, entry->text);
    lock.unlock();
    bool cancel = false;
    if (const TJobProgress tell = entry->onProgress) tell(done, total, text, cancel);
    if (cancel) entry->thread.request_stop();
  });
}

template <class TReply> TReply TJob::OnInterface(std::function<TReply(TAsk &)> question) {
  struct TWaiting {
    std::mutex mutex;
    std::condition_variable_any answered;
    std::optional<TReply> reply;
  };
  const auto waiting = std::make_shared<TWaiting>();
  jobs_.Post([waiting, stop = stop_, question = std::move(question), &ask = jobs_.ask_] {
    if (stop.stop_requested()) return;
    TReply reply = question(ask);
    const std::lock_guard lock(waiting->mutex);
    waiting->reply = std::move(reply);
    waiting->answered.notify_all();
  });
  std::unique_lock lock(waiting->mutex);
  waiting->answered.wait(lock, stop_, [&] { return waiting->reply.has_value(); });
  return waiting->reply.value_or(TReply());
}

TAnswer TJob::Ask(const TQuestion &question) {
  return OnInterface<TAnswer>([question](TAsk &ask) { return ask.Ask(question); });
}

bool TJob::AskCredentials(TCredentials &credentials) {
  const auto login = OnInterface<std::optional<TCredentials>>([credentials](TAsk &ask) mutable {
    return ask.AskCredentials(credentials) ? std::optional(credentials) : std::nullopt;
  });
  if (login) credentials = *login;
  return login.has_value();
}

void TJob::Fail(const std::string &message) {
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
