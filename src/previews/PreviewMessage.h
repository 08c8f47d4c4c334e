// The message as it travels to the service that shows it: built for the routing platform, with one recipient. It holds
// copies of all it needs, so a worker may keep it.
#pragma once
#include "message/MessageSnapshot.h"
#include "routing/RoutingPlatform.h"
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <vector>

class TRow;
class TSession;

/// Whom the message is shown for.
struct TPreviewReader {
  std::vector<std::string> Fields; // in column order
  int RowIndex = -1;               // from 1; -1: a test address that isn't in the list
};

/// The row with the first good address from this one on, or from the first one without it. Without any such row the first
/// test address, which gets all texts that only some people read.
TPreviewReader GetPreviewLine(const TSession &session, const TRow &chosen);

struct TPreviewMessage {
  TMessageSnapshot Message;
  TPreviewReader Reader;
  std::string JobDescription;
  bool Authenticated = false;
  std::string ApplicationData = {}; // keeps a record there when people asked for it

  /// False when it didn't arrive. Throws what building a message throws.
  bool Submit(const std::string &id, TRoutingPlatform &platform, const TRoutingPlatform::TOnProgress &onProgress,
              const std::stop_token &stop);
};
