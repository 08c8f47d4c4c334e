// Who has unsubscribed by a link to the sender's own page. A click is all that tells of it here, and programs that check
// mails click as well: TUnsubscribeClicks judges by the person's other clicks, as the program does that fetches the results.
#pragma once
#include "shared/Database.h"

/// Puts those who have into the table of unsubscriptions. To be called before hits are deleted, and before somebody relies
/// on that table.
void JudgeOwnUnsubscriptions(TDatabase &database);
