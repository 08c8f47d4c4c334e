// The files that are sent with the message. Each lies in the campaign's folder "Attached", under its own name or a free one
// when another of the message bears that; a save drops those that no entry names any more.
#pragma once
#include "campaign/MessageContent.h"
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct TAttachment {
  std::string File, Name;
  std::string Place;            // its folder; empty for the campaign's own
  std::optional<int64_t> Bytes; // none without the file
};
std::vector<TAttachment> Attachments(const TMessageContent &content);

/// Copies the files into the campaign and adds them to the message. Gives what went wrong, a line for each file that
/// was left out.
std::vector<std::string> Attach(TMessageContent &content, const std::vector<std::string> &files);
void Detach(TMessageContent &content, size_t index);
