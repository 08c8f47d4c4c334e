// Work that must not hold up the interface: each job runs on a thread of its own with its own copy of what it
// needs, and all it has to tell (progress, questions, its end) arrives on the interface thread.
//
//   job_ = jobs.Start<TAnswer>([](TJob &job, TAnswer &answer) { ... }, {.OnEnd = [this](TAnswer &answer) { ... }});
//
// Who holds the handle owns the job: when the handle goes, the job is stopped and none of its callbacks comes any
// more. The TJobs of the program stops all of them when it goes, and waits for no server, no person and no pause.
#pragma once
#include "shared/Ask.h"
#include <QObject>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

class TJobs;
struct TJobEntry;

/// Asked to stop when `cancel` is set. Between two calls some steps may be left out.
using TJobProgress = std::function<void(int64_t done, int64_t total, const std::string &text, bool &cancel)>;

/// What a job sees of the program. All of it may be called from its thread, for which the class is made.
class TJob : public TProgress {
public:
  /// How far the job is. It is told with an unexpected error, so that people can name it.
  int StepNumber = 0;

  bool Step(int64_t done, int64_t total) override;
  void Say(std::string_view text) override;
  std::stop_token Stop() const override { return stop_; }

  /// These wait for the person. They count as closed when the job is stopped meanwhile.
  TAnswer Ask(const TQuestion &question);
  bool AskCredentials(TCredentials &credentials);
  /// Runs a function there and waits for what it gives. None when the job is stopped: then it isn't run, and what
  /// belongs to the job's owner may be gone.
  template <class TReply> std::optional<TReply> OnInterface(std::function<TReply()> function);
  /// The same without waiting.
  void Tell(std::function<void()> function);
  /// Ends the job with a message for the person.
  [[noreturn]] void Fail(const std::string &message);

private:
  friend class TJobs;
  TJob(TJobs &jobs, std::shared_ptr<TJobEntry> entry, std::stop_token stop);
  void ReportProgress();
  void HandleException(const std::exception &error);
  void Post(std::function<void()> function);

  TJobs &jobs_;
  std::shared_ptr<TJobEntry> entry_;
  std::stop_token stop_;
};

class TJobHandle {
public:
  TJobHandle() = default;
  TJobHandle(TJobHandle &&) = default;
  TJobHandle &operator=(TJobHandle &&other) noexcept;
  ~TJobHandle() { Drop(); }

  /// The job ends as soon as it can, through its OnEnd.
  void Cancel() const;
  bool Running() const { return !entry_.expired(); }
  /// Stops it without a further callback.
  void Drop();
  /// Leaves it to itself.
  void Detach() { entry_.reset(); }

private:
  friend class TJobs;
  explicit TJobHandle(const std::shared_ptr<TJobEntry> &entry) : entry_(entry) {}
  std::weak_ptr<TJobEntry> entry_;
};

template <class TResult> struct TJobCallbacks {
  /// Always comes, also after an error, with the result as far as it got.
  std::function<void(TResult &)> OnEnd = {};
  TJobProgress OnProgress = {};
};

class TJobs : public QObject {
public:
  /// `ask` is used on the interface thread, on which this object lives.
  explicit TJobs(TAsk &ask);
  ~TJobs() override;

  template <class TResult>
  [[nodiscard]] TJobHandle Start(std::function<void(TJob &, TResult &)> work, TJobCallbacks<TResult> callbacks) {
    const auto result = std::make_shared<TResult>();
    return Start([work = std::move(work), result](TJob &job) { work(job, *result); },
                 [onEnd = std::move(callbacks.OnEnd), result] {
                   if (onEnd) onEnd(*result);
                 },
                 std::move(callbacks.OnProgress));
  }

private:
  friend class TJob;
  TJobHandle Start(std::function<void(TJob &)> work, std::function<void()> onEnd, TJobProgress onProgress);
  void Post(std::function<void()> call);
  void End(const std::shared_ptr<TJobEntry> &entry);
  TAsk &ask_;
  std::vector<std::shared_ptr<TJobEntry>> entries_;
};

template <class TReply> std::optional<TReply> TJob::OnInterface(std::function<TReply()> function) {
  struct TWaiting {
    std::mutex mutex;
    std::condition_variable_any answered;
    std::optional<TReply> reply;
  };
  const auto waiting = std::make_shared<TWaiting>();
  Tell([waiting, function = std::move(function)] {
    TReply reply = function();
    const std::lock_guard lock(waiting->mutex);
    waiting->reply = std::move(reply);
    waiting->answered.notify_all();
  });
  std::unique_lock lock(waiting->mutex);
  waiting->answered.wait(lock, stop_, [&] { return waiting->reply.has_value(); });
  return waiting->reply;
}
