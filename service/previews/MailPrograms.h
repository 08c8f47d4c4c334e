// The real programs that show a message as its readers see it, and how each is brought to show nothing else. Those that
// aren't installed are left out; the service's README lists them.
#pragma once
#include "service/previews/Pixels.h"
#include "service/previews/ShownMessage.h"
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

struct TMailProgram {
  /// As people know it, or a text of the service's pages.
  std::string Name;
  std::vector<std::string> Needs; // all of these programs
  /// None when the program couldn't show it.
  std::optional<TPixels> (*Photograph)(const TShownMessage &message, const std::stop_token &stop);

  bool IsThere() const;
};

/// All that this service knows, in the order in which they are shown.
std::span<const TMailProgram> MailPrograms();
