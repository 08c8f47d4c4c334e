// Publishes a campaign's web copy: the message as a page on the person's site, with what it shows and the values of the
// recipients.
#pragma once
#include "sending/RecipientWalk.h"
#include "session/Session.h"
#include <memory>

struct TWebCopyRequest {
  const TTestAddresses &Tests;
  bool IsTest = false;
  std::shared_ptr<const TRowlists> Lists = {}; // who isn't written to
};

/// Empty when it is whole on the site, else why not. Throws what stops a message from being built.
std::string PublishWebCopy(TSession &session, const TWebCopyRequest &request);
