// A share of a test, which goes away and comes back as it was. Where the test may not mount anything it is skipped.
#pragma once
#include "support/TemporaryFolder.h"
#include <stdexcept>
#include <string>
#include <sys/mount.h>

class TShare {
public:
  /// Shown in `place`, an empty folder.
  explicit TShare(const std::string &place) : place_(place) { Return(); }
  ~TShare() { Leave(); }
  TShare(const TShare &) = delete;
  TShare &operator=(const TShare &) = delete;

  static bool IsPossible() {
    const TTemporaryFolder folder;
    return mount(folder.Path().c_str(), folder.Path().c_str(), nullptr, MS_BIND, nullptr) == 0 &&
           umount2(folder.Path().c_str(), MNT_DETACH) == 0;
  }

  /// Files that are open stay so, as when a cable is pulled out.
  void Leave() {
    if (isThere_ && umount2(place_.c_str(), MNT_DETACH) == 0) isThere_ = false;
  }
  void Return() {
    if (isThere_) return;
    if (mount(server_.Path().c_str(), place_.c_str(), nullptr, MS_BIND, nullptr) != 0)
      throw std::runtime_error("no mount at " + place_);
    isThere_ = true;
  }
  /// What the server holds, also while nobody here sees it.
  const std::string &Server() const { return server_.Path(); }

private:
  const TTemporaryFolder server_{MemoryDisk()};
  const std::string place_;
  bool isThere_ = false;
};
