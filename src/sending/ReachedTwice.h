// Where a tool copies campaigns between computers, two of them may send the same one side by side, or two with the same message,
// before either sees what the other has written. As soon as their records lie together, everybody who got the message twice is
// named: in a message, once on each computer, and in the history.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

class TSession;

struct TReachedTwice {
  std::string Campaign;             // its id
  std::vector<std::string> Records; // the folders of its own, and of those of others with a message of it
  int64_t Size = 0;                 // of these: what is known holds until they grow
  std::vector<std::string> People;  // keys
};
/// For any thread. The campaign lies in the first folder; `known`: what the last look has found. Throws EFileError.
TReachedTwice FindReachedTwice(const std::vector<std::string> &campaignsFolders, const std::string &campaign,
                               const TReachedTwice &known = {});

/// Of the open campaign. True when the history tells something new.
bool TellReachedTwice(TSession &session, const TReachedTwice &found);
