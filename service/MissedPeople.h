// Whom a session hasn't surely reached, read from its files before they go.
#pragma once
#include "service/DeliveryRecord.h"
#include "service/SessionStore.h"
#include <optional>
#include <string>
#include <string_view>

/// `lines`: the file of recipients. Where the session may have been sent on elsewhere, nobody knows about those who wait.
TMissedPeople MissedPeople(const TDeliveryRecord &record, std::string_view lines, int64_t recipients,
                           bool sentOnElsewhere = false);
/// Of a session that waits for an answer since a restore. None when nobody knows who has got it.
std::optional<TMissedPeople> MissedPeople(const std::string &data, const TSessionRow &session);
/// Who would get it now, as far as its files tell.
int64_t CountWaiting(const std::string &data, const TSessionRow &session);
/// The answer is that it doesn't leave, or there was none. Deletes its files. False when it was answered.
bool GiveUp(TSessionStore &store, const std::string &data, const std::string &id);
