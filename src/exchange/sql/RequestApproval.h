// Requests that came with somebody else's campaign. They run with this person's own connection, and no setting of the server
// keeps one that wants to change something from doing so: whoever hasn't written a request sees all of it before it runs
// here for the first time, also for a preview.
//
// The same request in a campaign from elsewhere would write to this person's customers, and tell whoever wrote its links what
// stands beside them: it is asked about once more, for that campaign and the columns that come. Its copies ask nothing.
#pragma once
#include "data/AutoUpdateListInfos.h"
#include "shared/Ask.h"
#include <string>

/// The person has typed or seen this request: it may run from now on.
void ApproveRequest(const std::string &applicationData, const TAutoUpdateListInfos &infos);
bool IsApproved(const std::string &applicationData, const TAutoUpdateListInfos &infos);
/// Asks unless it is approved. A list that came from another database until now is asked about each time: a connection
/// leads elsewhere when somebody has looked into something else with it.
bool MayRun(const std::string &applicationData, const TAutoUpdateListInfos &infos, TAsk &ask,
            const TDatabasePlace &former = {});
/// "shop @ db.example.com (anna)"
std::string TextOf(const TDatabasePlace &place);
