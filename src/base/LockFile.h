// A small file by which programs tell each other that something is in use, from computer to computer too: whoever has it
// locked, until he lets go or his program ends. Nothing else is kept in it, and it goes with the last who holds it.
//
//   const TLockFile sending(folder, ".sending", TLockFile::Kind::Alone);
//   if (sending.IsTaken()) somebody else has it
//
// Folders can't be locked themselves: network drives give a lock only to who has opened a file for writing.
#pragma once
#include <chrono>
#include <string>
#include <string_view>

class TLockFile {
public:
  enum class Kind { Alone, Shared };
  /// Waits so long for others to let go. The name must be one that IsLockFile knows.
  TLockFile(const std::string &folder, const std::string &name, Kind kind, std::chrono::milliseconds patience = {});
  ~TLockFile();
  TLockFile(const TLockFile &) = delete;
  TLockFile &operator=(const TLockFile &) = delete;

  /// False also when the folder is missing or can't be written to, or its disk knows no locks.
  bool IsHeld() const { return handle_ >= 0; }
  /// Somebody else has it.
  bool IsTaken() const { return isTaken_; }

private:
  bool IsInPlace() const;
  void Take(int kind, std::chrono::milliseconds patience);
  bool TryAlone() const;

  const std::string name_;
  int folder_ = -1, handle_ = -1;
  bool isTaken_ = false;
};

/// No part of a folder's content.
bool IsLockFile(std::string_view name);
