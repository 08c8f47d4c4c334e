// After a merge the files of the open campaign know more than the program does.
#pragma once

class TAsk;
class TCampaign;
class TRecipients;

/// Reads the list and the counts of the links again, a long one behind a window with progress; other changes that weren't
/// saved stay. Throws ETovarelle when that
/// fails: then no campaign is open any more, since saving the old list would lose the new marks.
void TakeMergedResults(TCampaign &campaign, TRecipients &recipients, TAsk &ask);
