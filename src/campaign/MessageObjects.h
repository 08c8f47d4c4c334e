// The pictures, style sheets and other objects of the message as a person looks at them: where each comes from, how
// large it is, and whether it travels inside the message.
#pragma once
#include "campaign/MessageContent.h"
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct TMessageObject {
  std::string Address;
  bool IsEmbedded = false;
  bool CanSwitch = false;       // a file of this machine always travels, one with merge fields never can
  bool IsOutside = false;       // on the web
  std::string Name, Place;      // the place of a file of the campaign is empty
  std::string File;             // its bytes on this machine; an outside object has none before it was fetched
  std::optional<int64_t> Bytes; // none without the file

  enum TPreview { None, Picture, Text };
  TPreview Preview() const;
};

/// In the order of the content's list.
std::vector<TMessageObject> MessageObjects(const TMessageContent &content);
