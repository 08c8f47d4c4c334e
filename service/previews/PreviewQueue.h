// Messages that people want to see in other mail programs. One after the other is shown by each of those, and its
// pictures wait in "Previews/<id>/" of the data folder:
//
//   Message.eml              until all pictures are made: it holds somebody's values
//   Captures.txt             the programs, a line for each; a line's number is the id of its picture. There since the
//                            message has had its turn
//   Cap_03.png Thumb_03.png  no longer than a week
//   Missing_03               the program couldn't show the message
//   Confirmed_03             the company's program has the small one
//   Closed
//
// A restart goes on with what waits. Any thread may call.
#pragma once
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>
#include <vector>

struct TMailProgram;

/// What programs understand; below Running it is over.
enum class PreviewState { Unknown = 0, Closed = 1, Waiting = 3, Running = 4 };

struct TPreviewCapture {
  std::string Name;
  int Id = -1; // while other messages come first
};

class TPreviewQueue {
public:
  /// `programs`: as they are installed here. They and `data` must stay.
  TPreviewQueue(const std::string &data, std::span<const TMailProgram> programs);
  ~TPreviewQueue() { Stop(); }
  /// Nobody waits for an answer any more.
  void Stop();

  /// Whether messages can be shown here at all.
  bool CanShow() const { return !Programs().empty(); }
  static std::string NewId();
  /// Takes a message as the platform gets it, with one recipient. Throws EBadUpload.
  void Add(const std::string &id, const std::string &archive);

  PreviewState State(const std::string &id) const;
  std::vector<TPreviewCapture> Captures(const std::string &id) const;
  /// Pictures that nobody has confirmed. Waits until all are made, no longer than `longest`.
  std::vector<int> Ready(const std::string &id, std::chrono::milliseconds longest) const;
  struct TPicture {
    std::string Png;
    bool IsMissing = false; // there will be none
  };
  enum class Size { Small, Full };
  TPicture Picture(const std::string &id, int capture, Size size) const;
  void Confirm(const std::string &id, int capture);
  /// Its pictures stay for a while.
  void Close(const std::string &id);
  void End(const std::string &id);

private:
  void FindPrograms(std::span<const TMailProgram> programs);
  /// Those that can be used. Waits until that is known, soon after the start.
  const std::vector<const TMailProgram *> &Programs() const;
  std::string Folder(const std::string &id) const;
  std::string File(const std::string &id, const char *kind, int capture) const;
  bool IsMade(const std::string &id, int capture) const;
  void Run(const std::stop_token &stop);
  void Show(const std::string &id, const std::stop_token &stop);
  void DeleteOld() const;

  const std::string folder_;
  std::vector<const TMailProgram *> programs_; // doesn't change once it is known
  bool areProgramsKnown_ = false;
  mutable std::mutex mutex_;
  mutable std::condition_variable_any changed_;
  std::deque<std::string> waiting_; // the first one is being shown
  std::stop_source ended_;
  std::stop_source message_; // ends the work on the message that is being shown
  std::jthread thread_;
};
