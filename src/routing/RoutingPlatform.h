// The routing platform as the program sees it: a peer that takes a whole campaign and delivers it. Calls block, so they
// are made on workers; the stop ends them at once. THttpRoutingPlatform is the real one, tests bring one of their own.
//
// A session goes by its routing id, which the account service gives. The platform delivers an id once, however often it
// is uploaded, and begins only when it was asked to confirm the upload. So whoever got no answer can always find out,
// days later, what became of the people in it.
#pragma once
#include "shared/Dates.h"
#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

/// Form fields in their order.
using TJobFields = std::vector<std::pair<std::string, std::string>>;

struct TRoutingSubmission {
  std::string Id;
  std::string File; // the archive
  std::string Name; // how it is called there
  TJobFields Fields;
};

enum class RoutingVerdict : uint8_t {
  NoAnswer,  // nobody knows what became of it
  NotFound,  // the platform has no such upload so far
  Confirmed, // it delivers, or will at the scheduled time
  Refused,   // nobody gets it, now or later
  Begun,     // it is leaving
  Over,      // it has left
  Held,      // it waits: the platform was restored, and programs must tell it who has said no
  Asking,    // its owner must say whether it leaves
  InDoubt    // it is over, and the platform doesn't know whether everybody has got it
};

/// What the clock of a platform shows: UTC, or the time where it stands.
struct TPlatformClock {
  TDateTime Now; // none when it doesn't tell
  bool IsUtc = false;
};

struct TSessionOver {
  int64_t Seconds = 0; // since then
  std::vector<std::string> LeftOut = {};
};

class TRoutingPlatform {
public:
  virtual ~TRoutingPlatform() = default;

  using TOnProgress = std::function<void(int64_t sent, int64_t total)>;
  /// False when the archive didn't arrive as a whole, as far as this side knows.
  virtual bool Submit(const TRoutingSubmission &submission, const TOnProgress &onProgress, std::stop_token stop) = 0;
  /// Asks what the platform thinks of the upload, and has it deliver.
  virtual RoutingVerdict Confirm(const std::string &id, const TJobFields &fields, std::stop_token stop) = 0;
  /// Refused when it worked: then nobody gets anything, not even of an upload that is still on its way. Confirmed when it
  /// is too late, and the session stays as it is.
  enum class TakeBack : uint8_t {
    Unconfirmed, // only what the platform hasn't confirmed: to find out what became of it
    NotBegun     // all that hasn't begun to leave: the person wants to stop it
  };
  virtual RoutingVerdict Withdraw(const std::string &id, TakeBack what, std::stop_token stop) = 0;
  /// These people don't get the session any more. Confirmed when that is sure: once it has Begun, some may have got it.
  /// Over or Refused when there is nothing left to do.
  virtual RoutingVerdict LeaveOut(const std::string &id, const std::vector<std::string> &addresses,
                                  std::stop_token stop) = 0;
  /// Where its owner says whether a session leaves that is Asking. Empty when the platform doesn't tell.
  virtual std::string AnswerPage(const std::string &id, std::stop_token stop) = 0;
  /// Who perhaps hasn't got a session that is InDoubt. Empty when the platform doesn't tell.
  virtual std::vector<std::string> Doubtful(const std::string &id, std::stop_token stop) = 0;
  /// How a session went that is Over or InDoubt. None without an answer.
  virtual std::optional<TSessionOver> HowItWent(const std::string &id, std::stop_token stop) = 0;
  virtual TPlatformClock ServerDate(std::stop_token stop) = 0;
};
