// Pictures that a message takes in with its conditional contents and its signature. They lie on this machine and travel
// inside the message, those of a content only to the people who read it.
#pragma once
#include "message/MessageSnapshot.h"
#include <string>
#include <vector>

struct TContentPicture {
  std::string Address; // "file:///..."
  /// The contents that show it, by the indexes of reference and content; none when everybody sees it.
  std::vector<std::pair<int, int>> ShownBy;
};

/// In the HTML version; of contents that the message uses, also by way of another.
std::vector<TContentPicture> ContentPictures(const TMessageSnapshot &campaign);
