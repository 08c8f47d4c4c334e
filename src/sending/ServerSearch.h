// Looks for the mail server of a planned send when its time has come: a laptop that has just woken has no network yet.
#pragma once
#include "message/SmtpSetup.h"
#include "sending/smtp/ServerAnswer.h"
#include <chrono>
#include <stop_token>
#include <string>

struct TServerSearch {
  std::string Error;      // empty when the server was there
  bool IsRefusal = false; // for good: another try could lock the account
  MendAt Place = MendAt::Nowhere;
};

/// Blocks until the server answers, for `patience` at most.
TServerSearch FindMailServer(const TSmtpSetup &smtp, std::chrono::seconds patience, std::chrono::milliseconds pause,
                             const std::stop_token &stop);
