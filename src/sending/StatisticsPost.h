// What the online service learns after each session: how many messages left, and of what kind. Its answer names the
// campaign for later posts.
#pragma once
#include "online/TrackingActions.h"
#include "sending/SendRegistration.h"
#include "session/Session.h"
#include <optional>
#include <string>

/// What other computers must know of a send: who has its message by now. None of a test.
struct TWrittenSend {
  TReportedSend Send;
  std::string Message; // by its name at the service; empty when nobody has it
};
std::optional<TWrittenSend> WrittenSend(const TSession &session, const TSendNumbers &numbers);
/// The fields of the post, as a form.
std::string StatisticsForm(const TSession &session, const TSendNumbers &numbers, int delivered, SendMode engine,
                           const std::optional<TWrittenSend> &written = {});
/// The campaign's id in "statid=...", none for any other answer.
std::optional<std::string> ReadStatisticsAnswer(const TTrackingAnswer &answer);
THttpPostInfos StatisticsRequest(const std::string &form);
