// What the files of a campaign's message and settings held when this program read or wrote them last. Two programs may
// have one campaign open: who saves later must not write over what the other one has saved without asking.
//
// The list of recipients has a watch of its own (TDataList::GetChangedFromDisk), and what sends and tracking count by
// themselves is nobody's text.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

class TSeenFiles {
public:
  enum TPart : unsigned { Message = 1, Header = 2, Settings = 4, Contents = 8 };

  static TSeenFiles In(const std::string &folder);
  /// The parts that hold something else there; 0 for none.
  unsigned ChangesTo(const TSeenFiles &other) const;
  unsigned ChangesIn(const std::string &folder) const { return ChangesTo(In(folder)); }
  /// Somebody wrote there, perhaps the same. Costs no more than a look at the clock of each file.
  bool AreTouched(const std::string &folder) const;

private:
  static constexpr size_t Count = 6;
  std::array<int64_t, Count> times_{};
  std::array<size_t, Count> hashes_{};
};

/// While one exists no other program replaces the files of the campaign. A folder that can't be locked is used all the
/// same: some network drives know no locks.
class TFolderLock {
public:
  explicit TFolderLock(const std::string &folder);
  ~TFolderLock();
  TFolderLock(const TFolderLock &) = delete;
  TFolderLock &operator=(const TFolderLock &) = delete;

private:
  int handle_;
};
