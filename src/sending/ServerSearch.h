// Looks for the mail server of a planned send when its time has come: a laptop that has just woken has no network yet.
#pragma once
#include "message/SmtpSetup.h"
#include "sending/smtp/ServerAnswer.h"
#include <chrono>
#include <functional>
#include <stop_token>
#include <string>

struct TServerSearch {
  std::string Error;      // empty when the server was there
  bool IsRefusal = false; // for good
  MendAt Place = MendAt::Nowhere;
  bool WasAway = false; // at first
};

/// Blocks until the server answers, for `patience` at most, with a longer pause after each try. One that `isKnown` to take
/// this login may refuse it for a while; else another try could lock the account. Meanwhile `onAway` is told what is wrong and
/// when the next try comes, on this thread: see TSPAM::OnAway.
TServerSearch FindMailServer(const TSmtpSetup &smtp, bool isKnown, std::chrono::seconds patience,
                             std::chrono::milliseconds pause, const std::stop_token &stop,
                             const std::function<void(const std::string &text, MendAt place)> &onAway);
