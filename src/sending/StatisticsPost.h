// What the online service learns after each session: how many messages left, and of what kind. Its answer names the
// campaign for later posts.
#pragma once
#include "online/TrackingActions.h"
#include "sending/SendRegistration.h"
#include "session/Session.h"
#include <optional>
#include <string>

/// The fields of the post, as a form.
std::string StatisticsForm(const TSession &session, const TSendNumbers &numbers, int delivered, SendMode engine);
/// The campaign's id in "statid=...", none for any other answer.
std::optional<std::string> ReadStatisticsAnswer(const TTrackingAnswer &answer);
THttpPostInfos StatisticsRequest(const std::string &form);
