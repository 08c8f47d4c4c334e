// Who has unsubscribed, and by which campaign: kept for good, while hits go when a program has fetched them. Programs with
// blacklists of their own ask what is new here, and the platform asks before each message.
//
// Each entry has a number that grows, see Life.h.
#pragma once
#include "shared/Database.h"
#include <cstdint>
#include <string>
#include <string_view>

/// Who says no while a campaign waits gets none of it, though the clock was set back since that came: never before.
int64_t NotBeforeOpenSessions(TDatabase &database, int64_t time);
/// `campaign`: its id, or empty when nobody knows it any more.
void NoteSaidNo(TDatabase &database, std::string_view campaign, std::string_view recipient, int64_t time);
/// "time TAB recipient TAB campaign" of the entries behind number `last`, which becomes that of the last one given. The time
/// is in seconds since 1970.
std::string ReadSaidNo(TDatabase &database, int64_t &last);

/// Clicks on links to senders' own pages are all that tells of those who unsubscribe there, and programs that check mails
/// click as well. TUnsubscribeClicks judges by the person's other clicks, as the program does that fetches the results.
/// To be called before hits are deleted, and before somebody relies on what is known.
enum class Judgement {
  Waits, // for the rest of clicks that have just begun; until then the platform leaves these people out
  Final  // their hits go now
};
void JudgeOwnUnsubscriptions(TDatabase &database, Judgement judgement);
