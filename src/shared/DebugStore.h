// Records of the latest sends, for finding out later what went wrong: one ZIP file for each send in
// "DBG/Sessions/" of the application-data folder. Off unless "Options.Ini" [HOT] "MemNbSessions" says how many
// are kept. The records hold addresses of recipients, so only the person can read them.
#pragma once
#include <string>
#include <string_view>

class TDebugStore {
public:
  explicit TDebugStore(const std::string &applicationData);
  ~TDebugStore() { DeleteDataForDebugIfNecessary(); }
  TDebugStore(const TDebugStore &) = delete;
  TDebugStore &operator=(const TDebugStore &) = delete;

  /// Opens a record before a send; `mode` is part of its name ("send", "test", "preview").
  void MemDataForDebugIfNecessary(std::string_view mode);
  bool IsOpen() const { return open_; }
  /// Both do nothing while no record is open.
  void AddStream(const std::string &name, std::string_view content);
  void AddLine(std::string_view line);
  /// Completes the record after the send.
  void StoreDataForDebugIfNecessary(bool ok);
  /// Forgets the record of a send that was given up before it began.
  void DeleteDataForDebugIfNecessary();

private:
  void DropOldest(size_t kept);
  std::string applicationData_, sessions_, current_, name_, report_;
  bool open_ = false;
};
