// On a full disk a send stops. What it has to tell then, the list and its history, still finds its place: this room is free
// again as soon as the run has ended.
#pragma once
#include <string>

class TKeptRoom {
public:
  /// None where the disk can't keep any.
  explicit TKeptRoom(const std::string &campaignFolder);
  ~TKeptRoom();
  TKeptRoom(const TKeptRoom &) = delete;
  TKeptRoom &operator=(const TKeptRoom &) = delete;

private:
  const int handle_; // of a file without a name: it ends with the program
};
